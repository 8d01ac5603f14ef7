#include "business/care/plan_words.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"

namespace business::plan_words {
namespace {

struct Row {
  Means means;
  double number;
  const char* words;
};

constexpr Row table[] = {
    {Means::part_of_day, 0,
     "morgens morgends morgen morg mrg mgs früh frühe frühs frühmorgens frühstück vormittags vormittag aufstehen "
     "aufwachen"},
    {Means::part_of_day, 1, "mittags mittag mitt nachmittags nachmittag"},
    {Means::part_of_day, 2, "abends abend abens abds abd abendbrot spät"},
    {Means::part_of_day, 3, "nachts nacht zn nachtruhe mitternacht"},
    {Means::bedtime, 3, "schlafengehen schlafengehn schlafen bett zubettgehen bettgehen einschlafen"},
    {Means::o_clock, 0, "uhr"},

    {Means::weekday, 0, "montag montags mo"},
    {Means::weekday, 1, "dienstag dienstags di"},
    {Means::weekday, 2, "mittwoch mittwochs mittw mi"},
    {Means::weekday, 3, "donnerstag donnerstags don do"},
    {Means::weekday, 4, "freitag freitags fr"},
    {Means::weekday, 5, "samstag samstags sonnabend sonnabends sa"},
    {Means::weekday, 6, "sonntag sonntags so"},
    {Means::weekend, 0, "wochenende wochenenden we"},

    {Means::rhythm, 1, "täglich tägl tgl tägig"},
    {Means::rhythm, 7, "wöchentlich wöchentl wöchtl wöch wchtl wtl wö"},
    {Means::rhythm, 14, "zweiwöchentlich vierzehntägig"},
    {Means::rhythm, 28, "monatlich monatl mtl vierwöchentlich"},
    {Means::rhythm, 84, "vierteljährlich"},
    {Means::rhythm, 168, "halbjährlich halbjährl"},
    {Means::rhythm, 336, "jährlich"},
    {Means::days, 1, "tag tage tagen tg d"},
    {Means::days, 7, "woche wochen wo wch w"},
    {Means::days, 28, "monat monate monaten monats"},
    {Means::days, 84, "quartal"},
    {Means::days, 336, "jahr jahre jahren"},
    {Means::hours, 0, "stunde stunden std h"},
    {Means::hours, 1, "stündlich stündl stdl"},
    {Means::minutes, 0, "minute minuten min"},
    {Means::every, 0, "alle jd jede jeden jeder jedes jedem"},
    {Means::times, 0, "x × mal"},

    {Means::number, 0.5, "halbe halben halb"},
    {Means::number, 1, "ein eine einen ganze ganzen"},
    {Means::number, 2, "zwei zweite zweiten"},
    {Means::number, 3, "drei dritte dritten"},
    {Means::number, 4, "vier vierten"},
    {Means::unit, 1, "tablette tabletten tbl tabl tab filmtablette filmtabletten filmtabl filmtbl kautablette"},
    {Means::unit, 1, "retardtablette retardtabletten retardtabl retardtbl dragee dragees drg"},
    {Means::unit, 1, "kapsel kapseln kaps kps retardkapsel retardkapseln retardkaps retardkps"},
    {Means::unit, 1, "tropfen tr trpf gtt beutel btl hub hübe hüben sprühstoß sprühstöße"},
    {Means::unit, 1, "stück stck stk zäpfchen supp messlöffel teelöffel tl phiole"},
    {Means::unit, 2, "ie e einheit einheiten"},
    {Means::unit, 3, "spritze spritzen fertigspritze fs injektion amp ampulle ampullen"},
    {Means::unit, patch, "pflaster pfl tts"},
    {Means::unit, 5, "mg"},
    {Means::unit, 6, "µg mcg"},
    {Means::unit, 7, "g"},
    {Means::unit, 8, "ml"},
    {Means::device, 2, "pen fertigpen"},

    {Means::meals, 0, "mahlzeiten hmz präprandial"},
    {Means::meal, 0, "mahlzeit essen"},

    {Means::demand, 0, "bedarf bedarfsfall bedarfsweise bedarfsmedikation reserve bed bb nötig"},
    {Means::condition, 0, "bei b wenn wenns falls"},
    {Means::complaint, 0, "schmerz schmerzen migräne krämpfen fieber atemnot luftnot husten juckreiz schwindel"},
    {Means::complaint, 0, "übelkeit erbrechen verstopfung durchfall unruhe angst"},
    {Means::complaint, 0, "schlaflosigkeit schlafstörung schlafstörungen rr blutdruck"},
    {Means::more, 0, "mehr zusätzlich zusätzl extra auch nochmal"},
    {Means::without, 0, "nicht außer ausser ohne"},
    {Means::at_most, 0, "max maximal höchstens statt"},
    {Means::instead, 0, "sondern jetzt nur"},
    {Means::from_to, 0, "ab bis vom von seit"},
    {Means::beyond, 0, "über unter à"},
    {Means::leaves_out, 0,
     "pause pausiert pausieren abgesetzt ausgesetzt stop stopp gestoppt ruht aussetzen weglassen"},
    {Means::leaves_out, 0, "absetzen beendet entfällt unterbrochen einnahmepause therapiepause dann"},
    {Means::leaves_out, 0,
     "dialyse dialysetagen dialysefrei dialysefreie dialysefreien ja nein werktags gerade geraden ungerade ungeraden "
     "alternierend wochendosis einmalig einmalige einmalgabe"},
    {Means::otherwise, 0, "sonst ansonsten dazwischen"},
    {Means::otherwise, 1, "übrige übrigen andere anderen restliche restlichen restl"},
    {Means::remark, 0, "hinweis hinweise"},
    {Means::unknown, 0, "nichts aufmachen mittig freytag morgan"},  // and no slips for "nachts", "Freitag", …

    {Means::joint, 0, "und u sowie plus"},
    {Means::nothing, 0, "für zu zum zur vor vorm nach nachm n beim im in ins am an auf aus mit um gegen"},
    {Means::nothing, 0, "der die das den dem des je jeweils pro per ca circa etwa oder noch dienst"},
    {Means::nothing, 0, "lang fest immer regelmäßig einschl einschließlich bitte achtung wichtig laut lt möglich"},
    {Means::nothing, 0, "starken starker starkem syst mmhg c"},  // "bei starken Schmerzen"
    {Means::nothing, 0, "nüchtern viel glas wasser leitungswasser duschen kauen schlucken unzerkaut"},
    {Means::give, 0, "geben nehmen einnehmen verabreichen"},
    {Means::nothing, 0, "auftragen anwenden einreiben eincremen dünn"},
    {Means::nothing, 0, "injizieren inhalieren kleben"},
    {Means::change, 0, "wechseln wechsel abwechselnd"},
    {Means::nothing, 0, "sc im iv po sl oral subkutan auge augen ohr nase nasenloch bauch"},
    {Means::nothing, 0, "rechts links re li bds beide beidseits"},
    {Means::nothing, 0, "haupt film retard kopf brust rücken gelenk"},  // "Hauptmahlzeit", "Kopfschmerzen"
};

// What stands for a simpler sign, or for a blank.
constexpr std::pair<std::string_view, char> signs[] = {
    {"–", '-'},      {"—", '-'}, {"\u2010", '-'}, {"\u2011", '-'}, {"\u2212", '-'}, {"\u00A0", ' '},
    {"\u202F", ' '}, {"≥", '>'}, {"≤", '<'},      {"„", ' '},      {"“", ' '},      {"”", ' '},
    {"»", ' '},      {"«", ' '}, {"°", ' '},      {"\t", ' '}};
constexpr std::pair<std::string_view, double> fractions[] = {{"½", 1. / 2}, {"¼", 1. / 4}, {"¾", 3. / 4},
                                                             {"⅓", 1. / 3}, {"⅔", 2. / 3}, {"Ø", 0}};

using Letters = std::vector<std::string_view>;  // each may have several bytes
Letters letters_of(std::string_view word) {
  Letters letters;
  for (std::size_t at = 0, end; at < word.size(); at = end) {
    for (end = at + 1; end < word.size() && (word[end] & 0xC0) == 0x80;) ++end;
    letters.push_back(word.substr(at, end - at));
  }
  return letters;
}

std::string with_spelt_umlauts(std::string word) {
  for (const auto& [umlaut, letters] : {std::pair{"ä", "ae"}, std::pair{"ö", "oe"}, std::pair{"ü", "ue"}})
    word = base::text::replace_all(std::move(word), umlaut, letters);
  return word;
}

struct Vocabulary {
  std::unordered_map<std::string, Word> words;
  std::vector<std::pair<Letters, Word>> easily_mistyped;  // in the order of the table

  Vocabulary() {
    for (const Row& row : table)
      for (const std::string& word : base::text::split(row.words, ' ')) {
        add(word, row);
        add(with_spelt_umlauts(word), row);
      }
  }

 private:
  void add(const std::string& word, const Row& row) {
    const auto [entry, is_new] = words.emplace(word, Word{.means = row.means, .number = row.number});
    constexpr std::array some{Means::weekday, Means::part_of_day, Means::rhythm, Means::demand};
    Letters letters = letters_of(entry->first);
    if (is_new && std::ranges::count(some, row.means) && letters.size() >= 6)
      easily_mistyped.emplace_back(std::move(letters), entry->second);
  }
};
const Vocabulary& vocabulary() {
  static const Vocabulary all;
  return all;
}

Word look_up(std::string_view word) {
  const auto& words = vocabulary().words;
  const auto found = words.find(std::string(word));
  return found == words.end() ? Word() : found->second;
}

// "Mitwoch", "Montaag" and "Mantag", whose first and last letters are right, and "Freitga", where neighbours have
// changed places.
bool is_slip(const Letters& typed, const Letters& meant) {
  const auto [at, other] = std::ranges::mismatch(typed, meant);
  const auto agree_behind = [&, at = at, other = other](int letters, int others) {
    return typed.end() - at >= letters && meant.end() - other >= others &&
           std::equal(at + letters, typed.end(), other + others, meant.end());
  };
  if (agree_behind(2, 2) && at[0] == other[1] && at[1] == other[0]) return true;
  return typed.front() == meant.front() && typed.back() == meant.back() &&
         (agree_behind(0, 1) || agree_behind(1, 0) || agree_behind(1, 1));
}

Word look_up_slip(const std::string& word) {
  const Letters typed = letters_of(word);
  if (typed.size() < 5 || vocabulary().words.contains(word)) return {};
  const auto& all = vocabulary().easily_mistyped;
  const auto found = std::ranges::find_if(all, [&](const auto& one) { return is_slip(typed, one.first); });
  return found == all.end() ? Word() : found->second;
}

bool is_digit(std::string_view text, std::size_t at = 0) {
  return at < text.size() && text[at] >= '0' && text[at] <= '9';
}

const auto* entry_at(std::string_view text, const auto& entries) {
  const auto* entry = std::ranges::find_if(entries, [&](const auto& one) { return text.starts_with(one.first); });
  return entry == std::end(entries) ? nullptr : entry;
}

std::size_t letters_at(std::string_view text) {
  const auto is_letter = [](std::string_view rest) {
    const char c = rest.front();
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
           ((c & 0x80) && !entry_at(rest, signs) && !entry_at(rest, fractions));
  };
  std::size_t letters = 0;
  while (letters < text.size() && is_letter(text.substr(letters))) ++letters;
  return letters;
}

// "8", "08:30" and "8.30"
std::optional<int> minutes_of(std::string_view time) {
  const std::size_t end = std::min(time.find_first_of(":."), time.size());
  const auto hour = base::numbers::parse<int>(time.substr(0, end));
  const auto minute = end == time.size() ? 0 : base::numbers::parse<int>(time.substr(end + 1));
  const bool has_two_digits = end == time.size() || end + 3 == time.size();
  if (!hour || !minute || !has_two_digits || *hour > 24 || *minute > 59) return std::nullopt;
  return (*hour * 60 + *minute) % (24 * 60);
}

class Lexer {
 public:
  Lexer(std::string_view text, std::string_view name) : rest_(text), name_(name) {
    while (!rest_.empty())
      if (const std::size_t letters = letters_at(rest_))
        take_word(letters);
      else if (is_digit(rest_) || entry_at(rest_, fractions))
        take_number();
      else
        take_sign();
    find_times();
    find_letters();
  }

  std::vector<Word> words;

 private:
  void take(std::size_t size, Means means, double number) {
    words.push_back({rest_.substr(0, size), means, number});
    rest_.remove_prefix(size);
  }

  void take_sign() {
    const auto* other = entry_at(rest_, signs);
    const char sign = other ? other->second : rest_.front();
    const std::size_t size = other ? other->first.size() : 1;
    sign == ' ' ? rest_.remove_prefix(size) : take(size, Means::sign, sign);
  }

  // "1,5", "20.000", "½", "1½" and "1/2", but also "8:30", "5.1." and "05.01.2027"
  void take_number() {
    std::size_t size = 0;
    while (is_digit(rest_, size) ||
           (is_digit(rest_, size + 1) && std::string_view(".,:").find(rest_[size]) != std::string::npos))
      ++size;
    std::string digits(rest_.substr(0, size));
    if (is_date(digits)) return take(size, Means::date, 0);
    if (const auto point = digits.find('.'); point != std::string::npos && size - point == 4) digits.erase(point, 1);
    double number = base::numbers::parse_amount(digits).value_or(0);
    if (const auto* fraction = entry_at(rest_.substr(size), fractions)) {
      number += fraction->second;
      size += fraction->first.size();
    } else if (is_fraction(size)) {
      number /= rest_[size + 1] - '0';
      size += 2;
    }
    take(size, Means::number, std::min(number, 1e6));  // so that its days still fit into an int
  }
  // "05.01.2027" and "5.1.", but not "18.30."
  bool is_date(const std::string& digits) const {
    const auto parts = base::text::split(digits, '.');
    return parts.size() == 3 || (parts.size() == 2 && rest_.substr(digits.size()).starts_with('.') &&
                                 base::numbers::parse<int>(parts[1]).value_or(13) <= 12);
  }
  // "1/2", but not "1/24", "4/2" and "1/2/1"
  bool is_fraction(std::size_t size) const {
    return size == 1 && rest_.substr(1).starts_with('/') && is_digit(rest_, 2) && rest_[0] < rest_[2] &&
           !is_digit(rest_, 3) && !rest_.substr(3).starts_with('/') && (words.empty() || !words.back().is('/'));
  }

  void take_word(std::size_t size) {
    const std::string word = base::text::lower(rest_.substr(0, size));
    Word known = look_up(word);
    if (known.means == Means::unknown && word == name_) known.means = Means::nothing;
    if (known.means == Means::unknown && word.size() == size)
      if (const std::size_t first = first_of_two(word)) {
        take_word(first);
        return take_word(size - first);
      }
    if (known.means == Means::unknown) known = look_up_slip(word);
    // "3/d." and "7 d.", but not "n. d. Essen"
    const bool is_day = !words.empty() && (words.back().is('/') || words.back().means == Means::number);
    if (word == "d" && rest_.substr(size).starts_with('.') && !is_day) known.means = Means::nothing;
    // The dash of "14-tägig" and "2-mal" is none between two doses.
    const bool has_dash = size > 1 && words.size() > 1 && words.back().is('-') && words.back().end() == rest_.data() &&
                          words.end()[-2].means == Means::number && words.end()[-2].end() == words.back().typed.data();
    if (has_dash) words.pop_back();
    take(size, known.means, known.number);
    words.back().has_dash = has_dash;
    join_letters();
  }

  // How long the first one is, or 0.
  std::size_t first_of_two(std::string_view word) const {
    if (word.starts_with('x') && word.size() > 1 && !words.empty() && words.back().means == Means::number) return 1;
    constexpr std::size_t shortest = 3;
    for (std::size_t end = shortest; end + shortest <= word.size(); ++end)
      if (look_up(word.substr(0, end)).means != Means::unknown && look_up(word.substr(end)).means != Means::unknown)
        return end;
    return 0;
  }

  // "b. B.", "z.N." and "s.c." stand in the table as words of two letters, but "s.o." is no Sunday and "w.o." no week.
  void join_letters() {
    if (words.size() < 3) return;
    const Word &first = words.end()[-3], &second = words.back();
    if (first.typed.size() != 1 || !words.end()[-2].is('.') || second.typed.size() != 1) return;
    Word both = look_up(base::text::lower(first.typed) + base::text::lower(second.typed));
    if (both.means == Means::unknown) return;
    constexpr std::array abbreviations{Means::weekday, Means::weekend, Means::days, Means::rhythm};
    if (std::ranges::count(abbreviations, both.means)) both.means = Means::nothing;
    both.typed = {first.typed.data(), second.end()};
    words.resize(words.size() - 3);
    words.push_back(both);
  }

  // A number is a time of day where it has minutes, or an "Uhr" behind it or behind the next one: "8, 12 und 18 Uhr".
  void find_times() {
    bool is_listed = false;
    for (std::size_t at = words.size(); at-- > 0;) {
      Word& one = words[at];
      const Word next = at + 1 < words.size() ? words[at + 1] : Word{.means = Means::sign};
      if (one.means != Means::number) {
        // "um 8 u. um 20 Uhr"
        is_listed &= is_joint(one) || one.is('.') ||
                     (one.means == Means::nothing && at > 0 && (is_joint(words[at - 1]) || words[at - 1].is('.')));
        continue;
      }
      const auto time = minutes_of(one.typed);
      const bool is_hour = next.typed == "h" && !is_span(at);
      const bool has_minutes = one.typed.size() > 3 && next.means != Means::unit;
      is_listed = time && (next.means == Means::o_clock || (*time >= 5 * 60 && (is_hour || has_minutes || is_listed)));
      if (is_listed) one.means = Means::time, one.number = *time;
    }
  }
  static bool is_joint(const Word& one) {
    return one.means == Means::joint || one.is('-') || one.is(',') || one.is('/') || one.is('+');
  }
  // "alle 8 h", "nach 8 h", "9,5 mg/24 h" and "8 h nach …", but not "8h/20h"
  bool is_span(std::size_t at) const {
    if (at + 2 < words.size() && words[at + 2].means == Means::nothing) return true;
    if (at == 0) return false;
    const Word& before = words[at - 1];
    if (before.is('/')) return at < 3 || words[at - 2].typed != "h" || is_span(at - 3);
    return before.means == Means::every || base::text::same_letters(before.typed, "von") ||
           (before.means == Means::nothing && !base::text::same_letters(before.typed, "um"));
  }

  // "mo/mi/ab", "1 mo, 1 ab", "mo. + abds." and "fr. + abds." name parts of the day, but not "Mo, abends", "Fr +
  // abends" and "Di u. Mi + abends".
  void find_letters() {
    const auto is = [](const Word& one, const char* letters) { return base::text::same_letters(one.typed, letters); };
    const bool has_mo = std::ranges::any_of(words, [&](const Word& one) { return is(one, "mo"); });
    const auto may_be_part_of_day = [&](const Word& one) {
      return is(one, "mo") || is(one, "mi") || (one.typed == "fr" && !has_mo);
    };
    const bool has_clear_day = std::ranges::any_of(
        words, [&](const Word& one) { return one.means == Means::weekday && !may_be_part_of_day(one); });
    enum { nothing, part_of_day, joint } behind = nothing;
    Word* evening = nullptr;  // an "ab" that ends such a list, in which only amounts stand: "10 IE mo, 8 IE ab"
    const auto goes_on = [&](const Word& one) {
      constexpr std::array amounts{Means::part_of_day, Means::sign, Means::joint, Means::number, Means::times};
      return one.means == Means::nothing || one.is('.') ||
             (evening && (std::ranges::count(amounts, one.means) || (one.means == Means::unit && one.number != patch)));
    };
    for (std::size_t at = words.size(); at-- > 0;) {
      Word& one = words[at];
      if (behind == joint && may_be_part_of_day(one) && (evening || !has_clear_day)) {
        one.means = Means::part_of_day, one.number = is(one, "mi") ? 1 : 0;
        if (evening) evening->means = Means::part_of_day, evening->number = 2;
      }
      const std::size_t next = at + 1 < words.size() && words[at + 1].means == Means::number ? at + 2 : at + 1;
      if (is(one, "ab") && (next >= words.size() || words[next].means == Means::sign || is(words[next], "je")))
        behind = joint, evening = &one;
      else if (goes_on(one))
        continue;
      else if (one.means == Means::part_of_day)
        behind = part_of_day;
      else if (behind == part_of_day && (one.means == Means::joint || one.is('+') || one.is('/')))
        behind = joint;
      else
        behind = nothing, evening = nullptr;
    }
  }

  std::string_view rest_;
  const std::string_view name_;
};

}  // namespace

std::vector<Word> words_of(std::string_view text, std::string_view name) { return Lexer(text, name).words; }

}  // namespace business::plan_words
