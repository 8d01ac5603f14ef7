#include "ui/pages/sync_config/sections.h"

#include "base/text.h"
#include "data_dir.h"
#include "db/user_db.h"
#include "service_addresses.h"
#include "sync/key_rotation.h"
#include "sync/twofa.h"
#include "ui/kit/excerpt.h"
#include "ui/kit/kit.h"
#include "ui/look/drawings.h"
#include "ui/shared/qr_code.h"

using namespace ui::kit;
using models::user::User;
using syncing::twofa::TwoFaClient;

namespace ui::sync_config {
namespace {

class KeyRotation : public View {
 public:
  explicit KeyRotation(const User& user) : token_(user.sync_token.value_or("")), name_(user.username) {
    add({framed(
        "Schlüsselrotation",
        {hint("Erneuern Sie den AES-256-Verschlüsselungsschlüssel für die Sync-Kommunikation. Der alte Schlüssel "
              "bleibt in der Historie erhalten, damit alte Nachrichten noch lesbar sind. Der neue Schlüssel wird "
              "an alle autorisierten Geräte verteilt (sobald diese online sind)."),
         key_, rotate_})});
  }

  void refill() override { key_.say(syncing::key_rotation::describe_key()); }

 private:
  void confirm() {
    auto* dialog = new Dialog(this, "Schlüsselrotation bestätigen", {480});
    dialog->add(
        {heading("Schlüsselrotation durchführen?"),
         text("Der aktuelle Verschlüsselungsschlüssel für die P2P-Synchronisation wird durch einen neuen ersetzt. "
              "Der alte Schlüssel bleibt in der Historie erhalten, damit alte Nachrichten noch lesbar sind.\n\n"
              "Alle autorisierten Geräte erhalten den neuen Schlüssel beim nächsten Sync-Vorgang (sofern sie "
              "online sind). Solange ein Gerät den neuen Schlüssel nicht erhalten hat, kann es keine neuen "
              "Nachrichten mehr entschlüsseln.\n\nMöchten Sie fortfahren?")});
    dialog->add_buttons({dialog->close_button("Abbrechen"),
                         button("Rotation durchführen", on(&KeyRotation::rotate, dialog)).suggested()});
    windows::present(dialog);
  }

  void rotate(Dialog* confirmation) {
    confirmation->close();
    background::run(
        *this, {{rotate_}, &key_, "Rotiere…"},
        [token = token_, name = name_] {
          return syncing::key_rotation::rotate_encryption_key_local(data_dir::db_path(), token, name);
        },
        [this](const Result<std::string>& id) {
          key_.report(
              id,
              rich("Schlüsselrotation erfolgreich! Neue key_id: <tt>{}</tt>", base::text::first(id.value_or(""), 8)),
              "Schlüsselrotation fehlgeschlagen: ");
        });
  }

  std::string token_, name_;
  StatusLine key_;
  Button& rotate_ = button(circular_arrow, "Schlüssel jetzt rotieren", on(&KeyRotation::confirm));
};

class TwoFaPanel : public View {
 public:
  explicit TwoFaPanel(std::optional<User> user) : user_(std::move(user)) {
    status_.say(colored("gray", "2FA-Status wird geprüft…"));
    show_state(false);
    add({framed("Zwei-Faktor-Authentifizierung (2FA)",
                {hint("Erhöhen Sie die Sicherheit Ihres Sync-Kontos, indem Sie einen zweiten Faktor (TOTP, SMS oder "
                      "Telegram) aktivieren. Den Dienst betreibt Kestrowandelin unter " +
                      address_ + "."),
                 unasked_, status_, text(rich("2FA-Server: <span color='cyan' weight='bold'>{}</span>", address_)),
                 buttons_})});
  }

  // Whoever switches a factor on counts on being asked for it.
  void refill() override {
    unasked_.clear();
    const auto stored =
        user_ ? with_store(&db::user_db::UserDb::get_user_by_id, user_->id).value_or(std::nullopt) : std::nullopt;
    if (!stored) return;
    std::vector<std::string> missing;
    if (stored->sync_token.value_or("").empty()) missing.emplace_back("ein Sync-Token");
    if (!stored->password_hash) missing.emplace_back("ein Passwort");
    if (!missing.empty())
      unasked_.warn("Die Anmeldung fragt bei Ihrem Konto nicht nach dem zweiten Faktor. Ihm fehlt " +
                    base::text::join(missing, " und ") + ".");
  }

 private:
  // One request at a time, so that no older answer overwrites a newer one.
  template <class Value, class Then>
  void request(Result<Value> (TwoFaClient::*call)() const, Then then) {
    if (!user_) return status_.failed("Kein Benutzer angemeldet.");
    background::run(
        *this, {{buttons_}, &status_, "Frage den 2FA-Server …"},
        [client = TwoFaClient(address_, user_->username), call] { return (client.*call)(); },
        [this, then](const Result<Value>& outcome) {
          if (!outcome) return status_.failed(excerpt(outcome.error().text, 300));
          if constexpr (std::is_void_v<Value>)
            then();
          else
            then(*outcome);
        });
  }

  void show_state(bool enabled) {
    enabled_ = enabled;
    switch_.set_child(
        *icons::icon_label(drawings::padlock(true), 16, icon_color, enabled ? "2FA deaktivieren" : "2FA aktivieren"));
  }

  void check() {
    request(&TwoFaClient::overview, [this](const syncing::twofa::Overview& found) {
      show_state(found.enabled);
      found.enabled ? status_.done(excerpt(found.text)) : status_.warn(found.text);
    });
  }

  void set_up() {
    request(&TwoFaClient::set_up_totp, [this](const std::optional<std::string>& uri) {
      if (uri)
        qr_code::show_qr_code_window(
            *uri, "TOTP-Seed für Authenticator-App",
            "Scanne diesen QR-Code mit deiner Authenticator-App (z. B. Google Authenticator, Authy, Aegis).");
      const char* next = enabled_ ? "." : " und klicke auf \"2FA aktivieren\".";
      status_.done(std::string("TOTP eingerichtet! Scanne den QR-Code mit deiner Authenticator-App") + next);
    });
  }

  void switch_over() {
    request(enabled_ ? &TwoFaClient::deactivate : &TwoFaClient::activate, [this] {
      show_state(!enabled_);
      enabled_ ? status_.done("2FA aktiviert (TOTP)") : status_.warn("2FA deaktiviert");
    });
  }

  std::optional<User> user_;
  std::string address_ = service_addresses::twofa();
  bool enabled_ = false;  // as far as the service has said
  StatusLine unasked_, status_;
  Button switch_{"", on(&TwoFaPanel::switch_over)};
  Gtk::Box& buttons_ = row({button(circular_arrow, "Status prüfen", on(&TwoFaPanel::check)),
                            button(phone, "TOTP einrichten", on(&TwoFaPanel::set_up)), switch_});
};

}  // namespace

View& key_rotation(const User& administrator) { return make<KeyRotation>(administrator); }
View& twofa_panel(const std::optional<User>& user) { return make<TwoFaPanel>(user); }

}  // namespace ui::sync_config
