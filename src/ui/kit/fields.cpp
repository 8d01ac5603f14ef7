#include "ui/kit/fields.h"

#include <cstring>
#include <memory>
#include <ranges>

#include "base/numbers.h"
#include "base/text.h"
#include "ui/kit/choose_by_keys.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/labels.h"

namespace ui::kit {
namespace {

bool has_endless_word(std::string_view text) {
  std::size_t word = 0;
  return std::ranges::any_of(text,
                             [&](char byte) { return (word = byte == ' ' || byte == '\n' ? 0 : word + 1) > 2000; });
}

// Before a program changes a text. With a selected text GTK gives up X11's selection, hears of that late, and then
// takes it for the loss of whatever was selected since.
template <class Field>
void unselect(Field& field) {
  int from = 0, to = 0;
  if (field.get_selection_bounds(from, to)) field.get_primary_clipboard()->set_text("");
}

// GTK offers to undo whatever changed a field.
template <class Field, class Fill>
void fill(Field& field, const Fill& work) {
  unselect(field);
  field.set_enable_undo(false);
  work();
  field.set_enable_undo();
}
bool is_filling(const Gtk::Editable& field) { return !field.get_enable_undo(); }

// Where a field does not, the wheel scrolls what is around it.
void obey_wheel(Gtk::Widget& field, bool obey) {
  const auto controllers = field.observe_controllers();
  for (guint place = 0; place < controllers->get_n_items(); ++place)
    if (const auto wheel = std::dynamic_pointer_cast<Gtk::EventControllerScroll>(controllers->get_object(place)))
      wheel->set_propagation_phase(obey ? Gtk::PropagationPhase::BUBBLE : Gtk::PropagationPhase::NONE);
}

// GTK would take a pasted line break into the line. What is stored stays as it is.
void keep_in_one_line(GtkEditable* field, const char* added, int size, int* place, gpointer) {
  std::string line(added, size < 0 ? std::strlen(added) : static_cast<std::size_t>(size));
  if (line.find_first_of("\r\n") == line.npos || !gtk_editable_get_enable_undo(field)) return;
  line = base::text::replace_all(line, "\r\n", "\n");
  std::ranges::replace_if(
      line, [](char byte) { return byte == '\r' || byte == '\n'; }, ' ');
  g_signal_stop_emission_by_name(field, "insert-text");
  gtk_editable_insert_text(field, line.data(), static_cast<int>(line.size()), place);
}

// Selects the whole text at the first press into a field, and at every second one of a double click. What it returns is
// whether somebody is at work in the text, so that a press places the cursor.
template <class Field>
std::shared_ptr<bool> select_by_press(Field& field) {
  const auto at_work = std::make_shared<bool>(false);
  const auto press = Gtk::GestureClick::create();
  press->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  press->signal_pressed().connect([&field, at_work, gesture = press.get()](int count, double x, double y) {
    Gtk::Widget* pressed = field.pick(x, y, Gtk::PickFlags::INSENSITIVE);
    while (pressed && pressed != &field && !dynamic_cast<Gtk::Button*>(pressed)) pressed = pressed->get_parent();
    const bool on_text = !pressed || pressed == &field;
    if (on_text && count == 1 && *at_work) return;
    field.grab_focus();
    field.select_region(0, -1);
    *at_work = on_text;
    // GTK would go on to place the cursor, or to select a word.
    if (on_text) gesture->set_state(Gtk::EventSequenceState::CLAIMED);
  });
  field.add_controller(press);
  const auto keyboard = Gtk::EventControllerFocus::create();
  keyboard->signal_leave().connect([at_work] { *at_work = false; });
  field.add_controller(keyboard);
  field.signal_changed().connect([&field, at_work] { *at_work = !is_filling(field); });
  return at_work;
}

}  // namespace

using base::Result;
using base::dates::Date;
using base::dates::Time;

TextField::TextField(const std::string& placeholder, int characters) {
  if (!placeholder.empty()) set_placeholder_text(placeholder);
  set_valign(Gtk::Align::CENTER);
  utils::grab_focus_on_click(*this);
  g_signal_connect(gtk_editable_get_delegate(Gtk::Editable::gobj()), "insert-text", G_CALLBACK(keep_in_one_line),
                   nullptr);
  if (characters == 0) {
    set_width_chars(12);  // the least that a crowded row leaves it
    return;
  }
  // A placeholder may be all that names the field.
  const int width = std::max(characters, static_cast<int>(base::text::length(placeholder)));
  set_width_chars(width);
  set_max_width_chars(width);
  set_halign(Gtk::Align::START);
}

void TextField::set_text(const Glib::ustring& text) {
  fill(*this, [&] { Gtk::Entry::set_text(text); });
}

std::string TextField::trimmed() const { return std::string(base::text::trim(typed())); }

std::optional<std::string> TextField::if_filled() const {
  return trimmed().empty() ? std::nullopt : std::optional(trimmed());
}

TextField& TextField::refusing(const std::string& sentence) {
  refusal_ = sentence;
  return *this;
}

TextField& TextField::on_enter(sigc::slot<void()> work) {
  signal_activate().connect(std::move(work));
  return *this;
}

tl::unexpected<base::Error> TextField::refusal(const std::string& request) const {
  return base::fail(refusal_.empty() ? named(request) : refusal_);
}

SecretField::SecretField(const std::string& placeholder) {
  property_placeholder_text() = placeholder;
  set_valign(Gtk::Align::CENTER);
  g_signal_connect(gtk_editable_get_delegate(Gtk::Editable::gobj()), "insert-text", G_CALLBACK(keep_in_one_line),
                   nullptr);
  // GTK would tell a screen reader each letter that comes or goes.
  const auto keyboard = Gtk::EventControllerFocus::create();
  keyboard->signal_enter().connect([this] {
    if (void* told = g_object_get_data(G_OBJECT(gobj()), "accessible-text-data"))
      g_signal_handlers_disconnect_by_data(gtk_editable_get_delegate(Gtk::Editable::gobj()), told);
  });
  add_controller(keyboard);
}

std::string SecretField::typed() const {
  return gtk_editable_get_text(gtk_editable_get_delegate(const_cast<GtkEditable*>(Gtk::Editable::gobj())));
}

Glib::ustring SecretField::get_text_vfunc() const { return Glib::ustring(base::text::length(typed()), '*'); }

std::string SecretField::trimmed() const { return std::string(base::text::trim(typed())); }

SecretField& SecretField::revealing() {
  set_show_peek_icon();
  return *this;
}

DigitsField::DigitsField(const std::string& placeholder, int characters) : TextField(placeholder, characters) {
  select_by_press(*this);
}

void AmountField::set(std::optional<double> amount) {
  if (!amount) return set_text("");
  const std::string cents = fmt::format("{:.2f}", *amount);
  set_text(base::numbers::parse<double>(cents) == amount ? cents : base::numbers::shortest(*amount));
}

Result<double> AmountField::value() const {
  const bool sum = kind_ == Money::sum;
  const auto amount = sum ? base::numbers::parse_euros(typed()) : base::numbers::parse_amount(typed());
  if (!amount || *amount < 0)
    return refusal(sum ? "Bitte geben Sie einen Betrag ohne Tausenderpunkt ein, zum Beispiel 1500,50."
                       : "Bitte geben Sie einen Betrag ein, zum Beispiel 0,80.");
  return *amount + 0.0;  // "-0" is 0
}

void NumberField::set(std::optional<int> number) { set_text(number ? fmt::to_string(*number) : ""); }

Result<int> NumberField::value() const {
  const auto number = base::numbers::parse<int>(trimmed());
  if (number && *number >= least_ && *number <= most_) return *number;
  const std::string range = most_ == std::numeric_limits<int>::max() ? fmt::format("ab {}", least_)
                                                                     : fmt::format("von {} bis {}", least_, most_);
  return refusal("Bitte geben Sie eine ganze Zahl " + range + " ein.");
}

void DateField::set(std::optional<Date> day) {
  set_text(!day ? "" : form_ == DateForm::iso ? base::dates::format(*day) : base::dates::shown(*day));
}

Result<Date> DateField::value() const {
  if (const auto day = base::dates::parse_shown(typed()); day && form_ != DateForm::iso) return *day;
  if (const auto day = base::dates::parse_date(trimmed()); day && form_ != DateForm::german) return *day;
  return refusal(
      fmt::format("Bitte geben Sie ein Datum wie {} ein.", form_ == DateForm::iso ? "2026-12-31" : "31.12.2026"));
}

Result<Time> TimeField::value() const {
  std::string typed = base::text::replace_all(base::text::replace_all(trimmed(), ",", ":"), ".", ":");
  // In a hurry, "7" and "730" are typed.
  if (!typed.empty() && typed.size() <= 4 && typed.find_first_not_of("0123456789") == std::string::npos)
    typed.size() <= 2 ? typed += ":00" : typed.insert(typed.size() - 2, ":");
  if (const auto time = base::dates::parse_time(fmt::format("{:0>5}", typed)); time && typed.size() >= 4) return *time;
  return refusal("Bitte geben Sie eine Uhrzeit wie 08:30 ein.");
}

SpinField::SpinField(double least, double most, double step, unsigned digits)
    : Gtk::SpinButton(Gtk::Adjustment::create(least, least, most, step, 10 * step), step, digits) {
  set_halign(Gtk::Align::START);
  set_valign(Gtk::Align::CENTER);
  // GTK would read only the desktop's own decimal mark, and make a bound of anything else. What was typed stays until a
  // button or an arrow key changes the number.
  signal_input().connect(
      [this](double& number) {
        number = read().value_or(get_value());
        return 1;
      },
      false);
  signal_output().connect(
      [this] {
        const auto typed = read();
        const bool stays = !is_filling(*this) && (!typed || *typed == get_value());
        if (!stays) unselect(*this);
        return stays;
      },
      false);
  const auto at_work = select_by_press(*this);
  signal_value_changed().connect([this, at_work] {
    if (!keyboard::is_in(*this)) return;
    select_region(0, -1);
    *at_work = false;
  });
  // Whoever scrolls a page must not change the numbers that pass below the pointer.
  obey_wheel(*this, false);
  set(least);
}

void SpinField::set(double number) {
  fill(*this, [&] { set_value(number); });
}

Result<double> SpinField::value() const {
  if (const auto number = read()) return *number;
  return base::fail(
      named(fmt::format("Bitte geben Sie eine {} von {} bis {} ein.", get_digits() == 0 ? "ganze Zahl" : "Zahl",
                        get_adjustment()->get_lower(), get_adjustment()->get_upper())));
}

std::optional<double> SpinField::read() const {
  const std::string typed(base::text::trim(get_text().raw()));
  const double least = get_adjustment()->get_lower(), most = get_adjustment()->get_upper();
  if (typed.empty()) return least == 0 ? std::optional(0.0) : std::nullopt;
  const std::string digits = typed.substr(0, typed.find_first_not_of("0123456789.,+-"));
  // "120 / 80" and "1½" are more than a number and its unit.
  const Glib::ustring unit = typed.substr(digits.size());
  if (std::any_of(unit.begin(), unit.end(),
                  [](gunichar sign) { return Glib::Unicode::isalnum(sign) && !Glib::Unicode::isalpha(sign); }))
    return std::nullopt;
  // Nor are "8o", "1oo" and "8p" a number and its unit: a finger has slipped.
  const auto word_end = std::find_if_not(unit.begin(), unit.end(), &Glib::Unicode::isalpha);
  if (word_end != unit.begin() && std::all_of(unit.begin(), word_end, [&](gunichar sign) { return sign == unit[0]; }))
    return std::nullopt;
  std::optional<double> number = base::numbers::parse_amount(digits);
  if (get_digits() == 0) number = base::numbers::parse<int>(digits);
  return number && *number >= least && *number <= most ? number : std::nullopt;
}

SearchField::SearchField(const std::string& placeholder, sigc::slot<void()> search)
    : TextField(placeholder), search_(std::move(search)) {
  add_css_class("hud-search");
  set_hexpand();
  // Typing over a marked text changes the entry twice.
  signal_changed().connect([this] {
    waiting_.disconnect();
    waiting_ = Glib::signal_idle().connect(sigc::bind_return(search_, false), Glib::PRIORITY_HIGH_IDLE);
  });
}

void SearchField::clear() {
  set_text("");
  waiting_.disconnect();
}

NoteField::NoteField(int lines) {
  constexpr int line_height = 20;
  view_.set_wrap_mode(Gtk::WrapMode::WORD_CHAR);
  // To wrap a word of 100 kB takes Pango seconds or minutes, and what is being edited cannot be cut short: it scrolls.
  watching_words_ = view_.get_buffer()->signal_changed().connect(sigc::track_object(
      [this] { view_.set_wrap_mode(has_endless_word(typed()) ? Gtk::WrapMode::NONE : Gtk::WrapMode::WORD_CHAR); },
      *this));
  view_.set_accepts_tab(false);
  set_child(view_);
  set_min_content_height(lines * line_height + static_cast<int>(Gap::wide));
  // GTK would keep the wheel also where the whole text is in sight, and a form full of notes would not scroll.
  const auto position = get_vadjustment();
  position->signal_changed().connect(sigc::track_object(
      [this, position = position.get()] { obey_wheel(*this, position->get_upper() > position->get_page_size()); },
      *this));
}

std::string NoteField::trimmed() const { return std::string(base::text::trim(typed())); }

Output::Output(int lines) : NoteField(lines) {
  watching_words_.disconnect();  // what it shows has no endless words
  view().set_editable(false);
  view().set_cursor_visible(false);
  view().set_monospace();
  set_vexpand();
}

void Output::set(const std::string& text) {
  NoteField::set("");
  waiting_ = text;
  if (show_more()) Glib::signal_idle().connect(sigc::mem_fun(*this, &Output::show_more));
}

// Some lines at a time: a report of megabytes would hold the window. Whether something is left.
bool Output::show_more() {
  const std::size_t end = waiting_.find('\n', 64'000);
  const auto buffer = view().get_buffer();
  buffer->insert(buffer->end(), markup::readable(std::string_view(waiting_).substr(0, end)));
  waiting_.erase(0, end);
  return !waiting_.empty();
}

void Output::add_line(const std::string& line) {
  while (!waiting_.empty()) show_more();
  const auto buffer = view().get_buffer();
  buffer->insert(buffer->end(), (buffer->get_char_count() == 0 ? "" : "\n") + markup::readable(line));
  buffer->place_cursor(buffer->end());
  view().scroll_to(buffer->get_insert());
}

namespace {

// In characters: room for any of the shorter texts, so that choosing one moves nothing that stands beside it.
int usual_width(const std::vector<std::string>& texts) {
  constexpr std::size_t shorter = 22, sample = 50;
  std::size_t width = 0;
  for (const std::string& text : texts | std::views::take(sample)) width = std::max(width, base::text::length(text));
  return static_cast<int>(std::min(width, shorter));
}

// Lists some thousand texts in place of all from that place on, since a hundred thousand at once would hold the window.
// False once the last one is there.
bool list_portion(Gtk::DropDown& drop_down, const std::vector<std::string>& texts, guint from) {
  std::vector<Glib::ustring> shown;
  for (std::size_t place = from; place < texts.size() && shown.size() < 5000; ++place)
    shown.push_back(base::text::first(markup::readable(texts[place]), 120));
  const auto list = std::dynamic_pointer_cast<Gtk::StringList>(drop_down.get_model());
  list->splice(from, list->get_n_items() - from, shown);
  return list->get_n_items() < texts.size();
}

Gtk::Widget* rows_in(Gtk::Widget& widget) {
  if (GTK_IS_LIST_VIEW(widget.gobj())) return &widget;
  for (Gtk::Widget* child = widget.get_first_child(); child; child = child->get_next_sibling())
    if (Gtk::Widget* rows = rows_in(*child)) return rows;
  return nullptr;
}

}  // namespace

ChoiceOfTexts::ChoiceOfTexts() : Gtk::DropDown(std::vector<Glib::ustring>()) {
  set_valign(Gtk::Align::CENTER);
  // A very long chosen text is cut short, before it pushes the buttons of its window off the screen.
  static constexpr int widest = 50;  // characters
  const auto narrow_text = Gtk::SignalListItemFactory::create();
  narrow_text->signal_setup().connect([](const Glib::RefPtr<Gtk::ListItem>& item) {
    auto& label = *Gtk::make_managed<Gtk::Label>();
    label.set_ellipsize(Pango::EllipsizeMode::MIDDLE);  // the end may tell two of one name apart
    label.set_max_width_chars(widest);
    label.set_xalign(0);
    item->set_child(label);
  });
  narrow_text->signal_bind().connect(sigc::track_object(
      [this](const Glib::RefPtr<Gtk::ListItem>& item) {
        const auto text = std::dynamic_pointer_cast<Gtk::StringObject>(item->get_item())->get_string();
        auto& label = *static_cast<Gtk::Label*>(item->get_child());
        label.set_text(text);
        label.set_width_chars(std::clamp(static_cast<int>(text.length()), usual_width(texts_), widest));
      },
      *this));
  set_list_factory(get_factory());
  set_factory(narrow_text);
  // GTK would make two hundred rows for the list, which most people never open. It has no entries until then.
  if (auto* rows = dynamic_cast<Gtk::ListView*>(rows_in(*get_last_child()))) {
    get_first_child()->signal_state_flags_changed().connect(sigc::track_object(
        [this, rows, entries = rows->get_model()](Gtk::StateFlags) {
          const bool opened = (get_first_child()->get_state_flags() & Gtk::StateFlags::CHECKED) != Gtk::StateFlags();
          if (!opened) return;
          utils::bring_into_sight(*this);
          rows->set_model(entries);
        },
        *this));
    rows->set_model({});
    choose_by_keys(*this, *rows, [this](const std::string& letters) {
      const auto meant = base::entries::meant_by(letters, texts_);
      if (meant) list_until(meant->place);
      return meant;
    });
  }

  property_selected().signal_changed().connect([this] {
    // GTK may tell of other entries only afterwards, when the selection is the known one again.
    if (!setting_ && std::exchange(known_, get_selected()) != get_selected())
      exceptions::watch_over([this] { chosen_.emit(); });
  });
}

void ChoiceOfTexts::show_texts(std::vector<std::string> texts, std::size_t selected) {
  // A list that loses its rows while it closes does not take the keyboard when it opens again. A choice often refills
  // its page, so only a change may cost the rows.
  if (texts != texts_) {
    texts_ = std::move(texts);
    setting_ = true;
    list_portion(*this, texts_, 0);
    const auto go_on = [this] { return list_portion(*this, texts_, get_model()->get_n_items()); };
    if (get_model()->get_n_items() < texts_.size()) Glib::signal_idle().connect(sigc::track_object(go_on, *this));
  }
  select_place(selected);
}

void ChoiceOfTexts::select_place(std::size_t place) {
  setting_ = true;
  list_until(place);
  if (place < texts_.size()) set_selected(static_cast<guint>(place));
  known_ = get_selected();
  setting_ = false;
}

void ChoiceOfTexts::list_until(std::size_t place) {
  while (place >= get_model()->get_n_items() && list_portion(*this, texts_, get_model()->get_n_items())) continue;
}

Choices<std::string> choices_of(const std::vector<std::string>& texts) {
  Choices<std::string> choices;
  for (const std::string& entry : texts) choices.emplace_back(entry, entry);
  return choices;
}

}  // namespace ui::kit
