#include "ui/pages/site_config.h"

#include "api/site_client.h"
#include "api/site_reminders.h"
#include "base/http.h"
#include "service_addresses.h"
#include "ui/kit/enter.h"
#include "ui/kit/excerpt.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
namespace site = api::site_client;

namespace ui::site_config {
namespace {

constexpr char no_matches[] =
    "Noch keine Treffer. Legen Sie auf der Pinnwand einen „Suche“- oder „Biete“-Eintrag an – sobald ein passender "
    "Gegenpart erscheint, erhalten Sie eine Benachrichtigung.";

Text connected_as(const site::SiteMember& member) {
  const std::string organisation = excerpt(member.organisation);
  const bool organised = !organisation.empty();
  return rich(
      "<span color='green'>Verbunden</span> als <b>{}</b> ({}{})<span size='small' color='gray'>\n"
      "Status: {} · Konto: {}\nOrt: {} {} · Org.: {}</span>",
      member.name.empty() ? "Mitglied" : excerpt(member.name), excerpt(member.email),
      organised ? ", " + organisation : "", excerpt(member.status),
      std::string(member.email_verified ? "verifiziert" : "warte auf Verifikation"), excerpt(member.ort),
      excerpt(member.plz), organised ? organisation : "–");
}

Item match_card(const site::SiteMatch& match) {
  namespace dates = base::dates;
  const std::string day =
      dates::from_unix(match.created) ? dates::shown(dates::day_of(dates::local(match.created))) : "";
  return text(rich("{} <b>{}</b> — <span color='gray'>{}</span> · {} · <span color='cyan'>{:.1f} km</span>",
                   match.type == "biete" ? colored("cyan", "Biete") : colored("red", "Suche"), excerpt(match.title),
                   excerpt(match.location), day, match.km));
}

class SiteConfigPage : public Page {
 public:
  SiteConfigPage()
      : Page("Website", "Verbinden Sie die Software mit Ihrem Kestrowandelin-Mitgliedskonto auf " +
                            base::http::host_of(service_addresses::website()) +
                            ".\nDer Passkey kommt bei der Registrierung per E-Mail – es gibt kein Passwort.") {
    storing_ = passkey_.signal_changed().connect(on(&SiteConfigPage::store_passkey));
    matches_.fit_rows();
    matches_.show_notice(no_matches);
    kind_.on_change(on(&SiteConfigPage::show_preview, ""));
    show_preview("Body: ");
    add({scrolled(column(
        {framed("Website-Passkey",
                {hint("Passkey (Kontoschlüssel aus der Registrierungs-Mail) eingeben. Er wird nur lokal in der "
                      "Kestrowandelin-Datenbank gespeichert – niemals auf anderen Geräten geteilt."),
                 passkey_, connection_,
                 row({connect_.suggested(), disconnect_,
                      with_tooltip(reset_, "Erzeugt serverseitig einen neuen Passkey; Mail kommt.")})}),
         framed("Treffer auf der Pinnwand",
                {hint("Treffer für Ihre eigenen Pinnwand-Einträge: gleiche Kategorie, entgegengesetzter Typ "
                      "(biete/suche), freigegeben, nicht abgelaufen und im 50-km-Umfeld. Die Software prüft alle 5 "
                      "Minuten im Hintergrund und meldet neue Treffer als Desktop-Benachrichtigung. Kontaktangaben des "
                      "Gegenübers bleiben im Treffer-Tooltip verborgen (Datenschutz)."),
                 matches_, refresh_}),
         framed(
             "E-Mail-Relay",
             {hint("Versendet Erinnerungen über Kestrowandelin (no-reply). Für Mitarbeiter die E-Mail ausstehend aus "
                   "den Modulen Personal (staff.email), für Rechnungen Kostenträger (payer.contact_email). Für den "
                   "Versand ist der Admin-Token der Pinnwand-Moderation auf der Website konfiguriert."),
              as_form(row({wide(recipient_), kind_}), send_, AtEnd::lead), preview_, row({send_, relayed_})})},
        Gap::wide))});
  }

  // What the last check found stays true as long as the passkey stays the same.
  void refill() override {
    const std::string stored = site::passkey();
    if (std::exchange(filled_, true) && stored == passkey_.trimmed()) return;
    show_passkey(stored);
    connection_.alert(stored.empty() ? "Nicht verbunden – Passkey eingeben oder Mitglied werden auf " +
                                           base::http::host_of(site::site_url()) + "."
                                     : "Passkey gespeichert – Button „Verbinden / Prüfen“ drücken.");
  }

 private:
  // One request, during which its button says that it is at work.
  template <class Work, class Then>
  void request(Button& pressed, const char* busy, Work work, Then then) {
    const Glib::ustring idle = pressed.get_label();
    pressed.set_label(busy);
    background::run(*this, {{pressed}}, work, [&pressed, idle, then](auto outcome) {
      pressed.set_label(idle);
      then(std::move(outcome));
    });
  }

  void show_passkey(const std::string& passkey) {
    storing_.block();
    passkey_.set(passkey);
    storing_.unblock();
  }

  void store_passkey() {
    if (const auto outcome = site::set_passkey(passkey_.typed()); !outcome)
      connection_.failed("Passkey nicht gespeichert: " + outcome.error().text);
  }

  void check() {
    request(connect_, "Prüfe…", site::get_me,
            [this, asked = passkey_.trimmed()](const Result<site::SiteMember>& member) {
              if (asked != passkey_.trimmed()) return;  // the answer is about a passkey that has gone
              member ? connection_.say(connected_as(*member)) : connection_.failed(member.error().text);
            });
  }

  void forget_passkey() {
    if (!connection_.report(site::disconnect())) return;
    show_passkey("");
    connection_.alert("Getrennt – Passkey wurde aus der lokalen Datenbank entfernt.");
  }

  void reset() {
    request(reset_, "Anfrage…", site::token_reset, [this](const Result<std::string>& said) {
      said ? connection_.warn(*said) : connection_.failed(said.error().text);
    });
  }

  void load_matches() {
    request(refresh_, "Lade…", site::get_matches, [this](Result<std::vector<site::SiteMatch>> matches) {
      matches_.fill(std::move(matches), no_matches, "");
    });
  }

  void show_preview(const char* before_body) {
    const auto [subject, body] = api::site_reminders::relay_text(*kind_.chosen(), "<ID>");
    preview_.set(fmt::format("Betreff: {}\n\n{}{}", subject, before_body, body));
  }

  void send() {
    relayed_.clear();
    request(
        send_, "Sendet…",
        [kind = *kind_.chosen(), to = recipient_.trimmed()] { return api::site_reminders::send(kind, to); },
        [this](const Result<std::string>& said) { relayed_.report(said, said.value_or(""), ""); });
  }

  SecretField passkey_{"Passkey eingeben (32 hex-Zeichen, z. B. a1b2c3…)"};
  sigc::connection storing_;
  bool filled_ = false;
  StatusLine connection_, relayed_;
  Button connect_{"Verbinden / Prüfen", on(&SiteConfigPage::check)};
  Button disconnect_{"Trennen", on(&SiteConfigPage::forget_passkey)};
  Button reset_{"Passkey neu anfordern", on(&SiteConfigPage::reset)};
  CardList<site::SiteMatch> matches_{match_card};
  Button refresh_{"Treffer aktualisieren", on(&SiteConfigPage::load_matches)};
  TextField recipient_{"Empfänger-E-Mail (aus Modul kopieren)"};
  Choice<std::string> kind_{Choices<std::string>{{"termin", "Terminerinnerung (Mitarbeiter)"},
                                                 {"rechnung", "Rechnungserinnerung (Kostenträger)"}}};
  Label preview_;
  Button send_{"Jetzt senden", on(&SiteConfigPage::send)};
};

}  // namespace

Page* create_site_config_page(const app_state::AppState&) { return &make<SiteConfigPage>(); }

}  // namespace ui::site_config
