#include "ui/pages/sync_config/page.h"

#include "base/crypto.h"
#include "base/text.h"
#include "base/tls.h"
#include "db/config_db.h"
#include "service_addresses.h"
#include "sync/global_broadcast.h"
#include "sync/sync_settings.h"
#include "ui/kit/kit.h"
#include "ui/look/drawings.h"
#include "ui/pages/sync_config/sections.h"
#include "ui/shared/qr_code.h"
#include "ui/shared/twofa.h"

using namespace ui::kit;
using models::user::User;
namespace broadcast = syncing::global_broadcast;
namespace settings = syncing::sync_settings;

namespace ui::sync_config {
namespace {

const std::string die = icons::svg(
    R"(<rect x="2" y="2" width="20" height="20" rx="4" fill="currentColor"/><path stroke="#fff" stroke-width="3.4" )"
    R"(stroke-linecap="round" d="M7 7h.1M17 7h.1M12 12h.1M7 17h.1M17 17h.1"/>)");
const std::string plus = icons::svg(
    R"(<circle cx="12" cy="12" r="11" fill="currentColor"/><path stroke="#fff" stroke-width="2.6" d="M12 6v12M6 12h12"/>)");
const std::string triangle = icons::svg(R"(<path fill="currentColor" d="M6 3l15 9-15 9z"/>)");
const std::string square = icons::svg(R"(<path fill="currentColor" d="M5 5h14v14H5z"/>)");

constexpr char exchanges_nothing[] =
    "„Sync starten“ speichert seine Einstellungen, tauscht aber keine Daten aus. Es ersetzt kein Backup.";

std::string operator_host() { return base::tls::host_of(service_addresses::rendezvous()); }
Text token_text(const std::string& token) {
  return rich("<span color='cyan' font_family='monospace'>{}</span>", token);
}

Item guide() {
  return framed(
      {}, {row({icons::icon(drawings::globe, 18, icon_color), text("Handshake/Hole punching/Offline Cache Server"),
                text(rich("<span color='cyan' weight='bold'>{}</span>\n<span size='small' color='gray'>betrieben von "
                          "Kestrowandelin – nicht änderbar</span>",
                          service_addresses::rendezvous()))}),
           text(rich(R"(<span weight='bold' size='small'>Kurzanleitung:</span>
<span size='small'>1. Legen Sie einen <b>Gruppen-Token</b> fest (z.{0}B. „pflege-3f2a-91c4-b07e“)
2. Stellen Sie sicher, dass Ihr Benutzer <b>Sync-Berechtigung</b> hat (Admin → Benutzerverwaltung)
3. Teilen Sie anderen Geräten <b>Ihren Benutzer-Token</b> mit (siehe unten)
4. Fügen Sie die <b>Benutzer-Tokens der anderen Geräte</b> in die Liste unten ein
5. Geben Sie denselben Gruppen-Token auf allen Geräten ein
6. Starten Sie den Sync-Dienst auf jedem Gerät
7. Die Geräte verbinden sich automatisch über {1}

<b>Sicherheit:</b>
• <b>Registrierte Kunden-E-Mail + Sync-Token</b> – Nur freigeschaltete Konten
   dürfen den öffentlichen Cache nutzen
• <b>Gruppen-Token</b> – Nur Geräte mit demselben Token teilen Daten
• <b>Benutzer-Token (gegenseitig)</b> – Beide Seiten müssen die Tokens des jeweils
   anderen eingetragen haben, damit eine Verbindung zustande kommt
• <b>Rollenbasierter Sync</b> – Jeder Benutzer synchronisiert nur die
   Bereiche, für die er auch Zugriff hat (z.{0}B. kein Admin-Bereich für Pflegekraft)
• <b>Verschlüsselung</b> – Ende-zu-Ende (AES-256-GCM)

<b>Server:</b> Der Rendezvous-Server unter {1} wird von Kestrowandelin betrieben. Er vermittelt nur die Verbindung )"
                     "und speichert verschlüsselte Offline-Nachrichten zwischen.</span>",
                     std::string("\u202f"), operator_host()))});
}

Text about(const std::optional<User>& user) {
  if (!user)
    return colored("orange", "Kein Benutzer angemeldet. Bitte melden Sie sich an, um Sync zu verwenden.") + "\n" +
           colored("red", "Sync-Berechtigung: Nicht möglich (kein Login)");
  std::vector<std::string> roles;
  for (const auto& role : user->roles) roles.push_back(role.display_name);
  const std::string obstacles = settings::why_not_permitted(*user);
  return rich(
      "<b>{}</b> (<span color='gray'>{}</span>)\nRollen: {}\nSync-Token: {}\n{}", user->display_name, user->username,
      roles.empty() ? "keine" : base::text::join(roles, ", "),
      user->sync_token ? token_text(*user->sync_token) : colored("orange", "Kein Sync-Token zugewiesen"),
      obstacles.empty()
          ? colored("green", rich("Sync-Berechtigung: <b>Erteilt</b> (Rolle + Token gültig)"))
          : colored("red", rich("Sync-Berechtigung: <b>Nicht erteilt</b>\n<small>Grund: {}</small>", obstacles)));
}

Item own_token(const User& user) {
  const std::string token = user.sync_token.value_or(""), name = user.display_name;
  Gtk::Box& buttons =
      row({button(phone, "QR-Code anzeigen", [=] { qr_code::show_user_token_qr(token, name); }),
           button(drawings::printer, "Drucken", [=] { qr_code::print_qr_token(token, "Benutzer", name); })});
  buttons.set_sensitive(!token.empty());
  return row(
      {wide(text("Ihr eigener Token (anderen mitteilen): " + token_text(user.sync_token.value_or("Kein Token")))),
       buttons});
}

class SyncConfigPage : public Page {
 public:
  explicit SyncConfigPage(const app_state::AppState& state)
      : Page("P2P-Sync", "Richten Sie die P2P-Synchronisation zwischen mehreren Kestrowandelin-Instanzen ein.\n" +
                             std::string(exchanges_nothing)),
        user_(state.get_current_user()),
        rotation_(user_ && state.is_current_user_admin() ? &key_rotation(*user_) : nullptr) {
    email_.signal_changed().connect([this] { store(settings::account_email_key, email_.typed()); });
    groups_.view().get_buffer()->signal_changed().connect(on(&SyncConfigPage::store_groups));
    master_.on_change([this] { switched(broadcast::set_global_broadcast_enabled(master_.value()), true); });
    payers_.on_change([this] { switched(broadcast::set_section_enabled(payer_section, payers_.value()), false); });
    automatic_.set(true);
    authorized_.fit_rows();
    stop();
    add({unsaved_, scrolled(column({guide(), account(), group_tokens(), user_tokens(), broadcasting(), rotation_,
                                    framed({}, {service_, row({start_, stop_})}),
                                    framed("Bekannte Geräte (Peers)",
                                           {hint("Keine Peers gefunden. Starten Sie den Sync-Dienst, um Geräte mit "
                                                 "demselben Gruppen-Token in Ihrem Netzwerk zu entdecken.")}),
                                    twofa_},
                                   Gap::wide))});
  }

  void refill() override {
    filling_ = true;
    email_.set(db::config_db::text_of(settings::account_email_key));
    groups_.set(db::config_db::text_of(settings::group_tokens_key));
    filling_ = false;
    show_switches();
    render_token_list();
    if (rotation_) rotation_->refill();
    twofa_.refill();
  }

 private:
  static constexpr auto payer_section = broadcast::BroadcastSection::Payer;

  Item account() {
    return framed(
        "Authentifizierter Benutzer",
        {text(about(user_)),
         grid({{hint("Geräte-ID"), text("dev-" + base::crypto::random_hex(8))},
               {hint("Verschlüsselung"), text("AES-256-GCM (automatisch)")}},
              Gap::tight),
         styled(caption("Registrierte Kunden-E-Mail", email_), "abschnitt"),
         hint("Der öffentliche Cache akzeptiert nur Clients, deren E-Mail-Adresse und Sync-Token beim Betreiber "
              "registriert sind. Tragen Sie die E-Mail Ihres Kundenkontos ein."),
         email_});
  }

  Item group_tokens() {
    return framed(
        {},
        {styled(caption("Gruppen-Token", groups_), "abschnitt"),
         hint("Nur Geräte mit demselben Token teilen Daten miteinander. Sie können mehrere Tokens eingeben (einen pro "
              "Zeile) – das Gerät synchronisiert dann mit allen Gruppen. Teilen Sie die Tokens mit den Personen, mit "
              "denen Sie synchronisieren möchten."),
         groups_,
         row({button(die, "Generieren", on(&SyncConfigPage::generate_group)),
              button(phone, "Gruppen-QR-Code anzeigen", on(&SyncConfigPage::show_group, false)),
              button(drawings::printer, "Gruppen-Token drucken", on(&SyncConfigPage::show_group, true))})});
  }

  Item user_tokens() {
    return framed(
        {},
        {styled(caption("Autorisierte Benutzer-Tokens", new_tokens_), "abschnitt"),
         hint("Fügen Sie hier die Benutzer-Tokens der anderen Geräte hinzu.\nNur Geräte, deren Token in dieser Liste "
              "steht, dürfen sich mit Ihnen synchronisieren.\nDer Sync kommt nur zustande, wenn beide Seiten die "
              "Tokens des jeweils anderen eingetragen haben (gegenseitige Autorisierung)."),
         user_ ? own_token(*user_) : nullptr, new_tokens_, button(plus, "Hinzufügen", on(&SyncConfigPage::authorize)),
         authorized_, row({icons::icon(circular_arrow, 16, icon_color), captioned("Automatischer Sync", automatic_)})});
  }

  Item broadcasting() {
    return framed(
        "Global Broadcasting",
        {hint("Teilen Sie Daten weltweit mit allen Kestrowandelin-Instanzen. Der globale Broadcast verwendet einen "
              "festen "
              "Token und ermoeglicht Funktionen wie automatische Updates ueber P2P. Die Pinnwand nutzt die PHP-API "
              "auf " +
              operator_host() + "."),
         row({icons::icon(drawings::globe, 16, icon_color), wide(caption("Global Broadcasting aktivieren", master_)),
              master_}),
         indented(row({wide(column({styled(caption("Kostenträger", payers_), "heading"),
                                    hint(small("Kostenträger-Daten (Krankenkassen, Beihilfestellen) weltweit teilen – "
                                               "spart Tipparbeit"))},
                                   Gap::none)),
                       payers_})),
         hint(small("Software-Updates werden direkt von " + operator_host() +
                    " geprüft – nicht über das P2P-Netzwerk. Die Einstellungen dafür finden Sie unter „Einstellungen → "
                    "Updates“."))});
  }

  Item token_card(const std::string& token) {
    return row({wide(text(token_text(token))),
                icon_button(drawings::cross, "Token entfernen", on(&SyncConfigPage::revoke, token))});
  }

  bool saved(const Result<>& outcome) { return unsaved_.report(outcome, {}, "Nicht gespeichert: "); }

  void store(const char* key, const std::string& value) {
    if (!filling_) saved(with_store(&db::config_db::ConfigDb::set, key, value));
  }
  void store_groups() { store(settings::group_tokens_key, groups_.typed()); }

  void generate_group() {
    filling_ = true;  // a text is replaced in two steps, and the first would store no tokens at all
    groups_.set(settings::with_new_group_token(groups_.typed()));
    filling_ = false;
    store_groups();
  }

  void show_switches() {
    master_.set(broadcast::is_global_broadcast_enabled());
    payers_.set(broadcast::is_section_enabled(payer_section));
  }
  // With the master switch, the payers begin or cease to be shared, and their switch must say so.
  void switched(const Result<>& outcome, bool master) {
    if (!saved(outcome) || master) show_switches();
  }

  void show_group(bool on_paper) {
    const auto tokens = base::text::listed(groups_.typed(), '\n');
    if (tokens.empty()) return;
    on_paper ? qr_code::print_qr_token(tokens[0], "Gruppen-Token", "Gruppe") : qr_code::show_group_token_qr(tokens[0]);
  }

  void render_token_list() {
    authorized_.fill(settings::authorized_tokens(),
                     "Noch keine Tokens autorisiert. Fügen Sie die Tokens der anderen Geräte oben hinzu.");
  }

  void authorize() {
    if (new_tokens_.trimmed().empty() || !saved(settings::authorize(new_tokens_.typed()))) return;
    new_tokens_.set("");
    render_token_list();
  }

  void revoke(const std::string& token) {
    if (saved(settings::revoke(token))) render_token_list();
  }

  void start() {
    const Result<std::string> running = settings::prepare_start(user_, groups_.typed());
    if (!service_.report(running, {}, "")) return;
    start_.set_sensitive(false);
    service_.busy("Zweiter Faktor wird geprüft …");
    background::run(
        *this, [user = *user_] { return Result<bool>(settings::needs_second_factor(user)); },
        on(&SyncConfigPage::ask_second_factor, *running));
  }

  void ask_second_factor(const std::string& running, const Result<bool>& needed) {
    if (!needed.value_or(true)) return begin(running, {});
    twofa::prompt_2fa_dialog(dynamic_cast<Gtk::Window&>(*get_root()), {service_addresses::twofa(), user_->username},
                             on(&SyncConfigPage::begin, running));
  }

  void begin(const std::string& running, const Result<>& second_factor) {
    if (!service_.report(second_factor, {}, "2FA-Fehler: ")) return offer(start_);
    service_.say(colored("blue", "Sync-Dienst wird gestartet…"));
    offer(stop_);
    starting_ = Glib::signal_timeout().connect(on(&SyncConfigPage::show_running, running), 500);
  }

  bool show_running(const std::string& running) {
    service_.done(running + "\n" + exchanges_nothing);
    return false;
  }

  void stop() {
    starting_.disconnect();
    service_.say(colored("gray", "Sync-Dienst gestoppt"));
    stop_.set_sensitive(false);
    offer(start_);
  }

  // The button that was pressed has lost the keyboard in being locked.
  void offer(Button& next) {
    next.set_sensitive();
    if (get_root() && !get_root()->get_focus()) next.grab_focus();
  }

  std::optional<User> user_;
  View* rotation_;  // for administrators only
  View& twofa_ = twofa_panel(user_);
  bool filling_ = false;
  StatusLine unsaved_, service_;
  TextField email_{"kunde@example.org"};
  NoteField groups_{3}, new_tokens_{3};
  CardList<std::string> authorized_{on(&SyncConfigPage::token_card)};
  Switch automatic_, master_, payers_;
  Button& start_ = button(triangle, "Sync starten", on(&SyncConfigPage::start));
  Button& stop_ = button(square, "Sync stoppen", on(&SyncConfigPage::stop));
  sigc::connection starting_;
};

}  // namespace

Page* create_sync_config_page(const app_state::AppState& state) { return &make<SyncConfigPage>(state); }

}  // namespace ui::sync_config
