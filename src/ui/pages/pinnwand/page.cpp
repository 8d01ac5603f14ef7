#include "ui/pages/pinnwand/page.h"

#include "db/key_values.h"
#include "db/pinnwand_db.h"
#include "service_addresses.h"
#include "sync/notice_board.h"
#include "ui/kit/enter.h"
#include "ui/kit/excerpt.h"
#include "ui/kit/kept_fields.h"
#include "ui/kit/kit.h"
#include "ui/look/drawings.h"
#include "ui/pages/pinnwand/categories.h"
#include "ui/pages/pinnwand/dialogs.h"

using namespace ui::kit;
using db::pinnwand_db::PinnwandDb;
using models::pinnwand::PinnwandEntry;
namespace board = syncing::notice_board;
namespace server = syncing::pinnwand_api;

namespace ui::pinnwand {
namespace {

constexpr char offer_color[] = "#00c853", request_color[] = "#00f0ff";
constexpr char envelope[] = R"(<path fill="currentColor" d="M2 5h20l-10 8zM2 7.5l10 8 10-8V19H2z"/>)";

// A category's heading, or one of the entries below it.
struct Line {
  const Category* category;
  std::optional<PinnwandEntry> entry;
};

Result<std::vector<Line>> read_lines() {
  return with_store(&PinnwandDb::load_listings).map([](const std::vector<PinnwandEntry>& entries) {
    std::vector<Line> lines;
    for (const Category& category : categories()) {
      lines.push_back({&category});
      for (const PinnwandEntry& entry : entries)
        if (entry.category == category.id) lines.push_back({&category, entry});
    }
    return lines;
  });
}

Label& create_badge_label(const char* color, const std::string& caption) {
  return text(colored(color, "●") + " " + caption).one_line();
}

Item category_grid() {
  auto& buttons = grid({}, Gap::tight);
  buttons.set_column_homogeneous();
  buttons.set_can_focus(false);  // they only show what there is: sixteen stops for Tab would lead nowhere
  int place = 0;
  for (const Category& category : categories()) {
    buttons.attach(styled(wide(button(icons::svg(category.shapes), category.label, {})), "pinnwand-cat-btn"), place % 4,
                   place / 4);
    ++place;
  }
  return buttons;
}

Item entry_card(const PinnwandEntry& entry) {
  const Text badge = entry.type == "biete" ? tag(offer_color, "[BIETE]") : tag(request_color, "[SUCHE]");
  return row({at_top(indented(text(small(badge)).one_line())),
              wide(column({text(bold(excerpt(entry.title))).one_line(100),
                           entry.description.empty() ? nullptr : &text(excerpt(entry.description, 2000, 12)),
                           hint(small(excerpt(entry.location))).one_line(100)},
                          Gap::none)),
              entry.contact_email.empty() ? nullptr
                                          : &icon_button(icons::svg(envelope), excerpt(entry.contact_email), [] {})});
}

class PinnwandPage : public Page {
 public:
  explicit PinnwandPage(const app_state::AppState& state)
      : Page("Pinnwand",
             "Pflegeeinrichtungen, WGs und Privatanbieter können hier freie Kapazitäten inserieren – Suchende "
             "veröffentlichen ihre Gesuche. Veröffentlicht wird über die PHP-API auf " +
                 base::http::host_of(service_addresses::website()) + "."),
        may_set_up_(state.may_open("sync_config")) {
    nothing_yet_.set_visible(false);
    // Whoever chooses the address is sent the stored token, so all of that is for those who set up the other servers.
    for (Gtk::Widget* each : std::initializer_list<Gtk::Widget*>{&url_, &token_, &save_, &put_back_, &moderate_})
      each->set_sensitive(may_set_up_);
    kept_.add(url_key, url_);
    if (may_set_up_) kept_.add(token_key, token_);  // a screen reader tells what is hidden
    add({category_grid(),
         row({new_button("+ Neuen Eintrag (Kategorie wählen)", on(&PinnwandPage::create, std::string())), spacer(),
              create_badge_label(offer_color, " Biete an"), create_badge_label(request_color, " Suche")},
             Gap::wide),
         nothing_yet_, lines_, separator(),
         as_form(row({icons::icon(drawings::globe, 18, icon_color), heading("Pinnwand-Server (PHP-API)").one_line(),
                      wide(with_tooltip(url_, "Basis-URL des Pinnwand-Servers")),
                      wide(with_tooltip(token_, "X-Admin-Token – muss mit ADMIN_TOKEN auf dem Server übereinstimmen")),
                      with_tooltip(save_, "Server-URL und Admin-Token speichern"),
                      with_tooltip(put_back_, "Zeigt wieder, was gespeichert ist")}),
                 save_),
         row({with_tooltip(load_, "Lädt alle freigegebenen Einträge von der PHP-API (GET /api/pinnwand)"),
              with_tooltip(publish_,
                           "Reicht alle lokal neu erstellten Einträge über die PHP-API ein (POST /api/pinnwand) – sie "
                           "erscheinen nach Freigabe"),
              with_tooltip(moderate_, "Einträge prüfen: freigeben oder ablehnen (Admin-Token nötig)")}),
         status_});
  }

  void refill() override {
    kept_.refill(stored_settings());
    refresh_listings();
  }

 private:
  static constexpr char url_key[] = "url", token_key[] = "token";

  static KeptFields::Texts stored_settings() {
    return {{url_key, server::server_url()}, {token_key, server::admin_token()}};
  }

  // On a worker, since the server decides how many there are.
  void refresh_listings() { background::run(*this, read_lines, on(&PinnwandPage::show_listings)); }

  void show_listings(Result<std::vector<Line>> lines) {
    nothing_yet_.set_visible(lines && lines->size() == categories().size());
    lines_.fill(std::move(lines), "");
  }

  Item card(const Line& line) {
    if (line.entry) return entry_card(*line.entry);
    return row({icons::icon(icons::svg(line.category->shapes), 18, icon_color), wide(heading(line.category->label)),
                button("+ Neuen Eintrag", on(&PinnwandPage::create, std::string(line.category->id)))});
  }

  void create(const std::string& category) {
    show_pinnwand_modal(*this, category).signal_stored().connect(on(&PinnwandPage::refresh_listings));
  }

  void save_settings() {
    const auto saved = attempt([this] {
      const auto stored = stored_settings(), changed = kept_.changed();
      for (const auto& [key, value] : changed)
        db::key_values::expect_as_read(stored.at(key), value, kept_.read().at(key));
      if (changed.contains(url_key)) take(server::set_server_url(url_.typed()));
      if (changed.contains(token_key)) take(server::set_admin_token(token_.typed()));
    });
    if (status_.report(saved, "Server-Einstellungen gespeichert", "Nicht gespeichert: ")) show_stored_settings();
  }

  void put_back_settings() {
    show_stored_settings();
    status_.clear();
  }

  void show_stored_settings() {
    kept_.let_go();
    kept_.refill(stored_settings());
  }

  void load() {
    background::run(*this, {{load_}, &status_, "Lade Einträge vom Server …"}, board::load_from_server,
                    [this](const Result<std::size_t>& count) {
                      status_.report(count, fmt::format("{} Einträge vom Server geladen", count.value_or(0)),
                                     "Laden fehlgeschlagen: ");
                      refresh_listings();
                    });
  }

  void publish() {
    background::run(*this, {{publish_}, &status_, "Hole Spam-Schutz (CAPTCHA) vom Server …"}, server::fetch_captcha,
                    [this](const Result<server::CaptchaChallenge>& challenge) {
                      if (!status_.report(challenge, {}, "CAPTCHA: ")) return;
                      if (const auto unsent = with_store(&PinnwandDb::load_unsent); status_.report(unsent))
                        show_publish_dialog(*this, unsent->size(), challenge->question,
                                            on(&PinnwandPage::submit, *challenge));
                    });
  }

  void submit(const server::CaptchaChallenge& challenge, const std::string& answer) {
    background::run(
        *this, {{}, &status_, "Reiche Einträge ein …"},
        [challenge, answer](const base::Progress& progress) {
          return board::publish_unsent(challenge, answer, progress);
        },
        on(&PinnwandPage::show_published));
  }

  void show_published(const Result<board::Published>& outcome) {
    if (!status_.report(outcome)) return;
    if (outcome->failed > 0)
      status_.warn(fmt::format("{} eingereicht, {} fehlgeschlagen (Details im Log)\n{}", outcome->stored,
                               outcome->failed, excerpt(outcome->first_failure, 300)));
    else
      status_.done(fmt::format("{} Einträge eingereicht – Freigabe über die Admin-Seite (admin.html) oder Moderation",
                               outcome->stored));
  }

  void moderate() {
    background::run(*this, {{moderate_}, &status_, "Lade Moderationsliste …"}, board::fetch_pending,
                    [this](Result<std::vector<server::ServerPost>> pending) {
                      if (!status_.report(pending, {}, "Moderation: ")) return;
                      if (pending->empty()) return status_.say("Keine Einträge warten auf Freigabe");
                      show_moderation_dialog(*this, status_, std::move(*pending));
                    });
  }

  bool may_set_up_;
  Label& nothing_yet_ = hint(
      "Noch keine Einträge vorhanden. Erstellen Sie den ersten Eintrag über den Button in der gewünschten Kategorie.");
  CardList<Line> lines_{on(&PinnwandPage::card)};
  TextField url_{service_addresses::website()};
  SecretField token_{"Admin-Token (für Moderation)"};  // with no button that reveals it: guests see this page too
  KeptFields kept_;
  Button& save_ = button("Speichern", on(&PinnwandPage::save_settings));
  Button& put_back_ = button("Zurücksetzen", on(&PinnwandPage::put_back_settings));
  Button load_{"Vom Server laden", on(&PinnwandPage::load)};
  Button publish_{"Auf Server veröffentlichen", on(&PinnwandPage::publish)};
  Button moderate_{"Moderation", on(&PinnwandPage::moderate)};
  StatusLine status_;
};

}  // namespace

Page* create_pinnwand_page(const app_state::AppState& state) { return &make<PinnwandPage>(state); }

}  // namespace ui::pinnwand
