#include "ui/pages/settings.h"

#include <map>

#include "business/admin/flatpak_info.h"
#include "business/billing/iban.h"
#include "db/config_db.h"
#include "db/settings_db.h"
#include "gkv/absender.h"
#include "service_addresses.h"
#include "ui/kit/enter.h"
#include "ui/kit/kept_fields.h"
#include "ui/kit/kit.h"
#include "ui/kit/standing.h"
#include "ui/look/icons.h"
#include "ui/look/styles.h"
#include "ui/pages/news.h"
#include "version.h"

namespace ui::settings {
namespace {

using namespace kit;
using db::config_db::ConfigDb;
using db::settings_db::SettingsDb;

constexpr char single_user_key[] = "single_user_mode";
constexpr char iban_key[] = "company_iban";

struct Setting {
  std::string caption;
  std::string key;
  std::string if_empty = {};
};

struct Section {
  std::string title;
  std::vector<Setting> fields;
};

Section sender_profile() {
  Section section{"Absenderprofil (GKV)"};
  for (const auto& setting : gkv::absender::einstellungen)
    section.fields.push_back({std::string(setting.label) + ":", setting.key, gkv::absender::Absender().*setting.feld});
  return section;
}

std::vector<Section> sections() {
  return {{"Unternehmen",
           {{"Name des Pflegedienstes:", "company_name"},
            {"Straße:", "company_street"},
            {"Hausnummer:", "company_street_number"},
            {"PLZ:", "company_postal_code"},
            {"Stadt:", "company_city"},
            {"Telefon:", "company_phone"},
            {"E-Mail:", "company_email"},
            {"Webseite:", "company_website"}}},
          {"Bankverbindung",
           {{"Kontoinhaber:", "company_account_holder"},
            {"IBAN:", iban_key},
            {"BIC:", "company_bic"},
            {"Bank:", "company_bank_name"}}},
          {"Steuern & IDs", {{"Steuernummer:", "company_tax_id"}, {"Pflegedienst-ID:", "company_care_institution_id"}}},
          sender_profile(),
          {"System",
           {{"Backup-Verzeichnis:", "backup_directory"},
            {"Auto-Backup-Intervall (h):", "auto_backup_interval_hours"},
            {"TI-Mock-Basisordner (KIM/ePA):", "ti_mock_path"}}}};
}

Item sandbox() {
  if (!news::running_in_flatpak()) return nullptr;
  const auto info = business::flatpak_info::read();
  const auto value = [](const std::string& told) -> Item { return text(told.empty() ? "–" : told); };
  return column({heading("Flatpak & Sandbox"),
                 captioned_grid({{"Installation:", value("Flatpak (Sandbox)")},
                                 {"App-Version:", value(version::number)},
                                 {"Flatpak-Version:", value(info.version)},
                                 {"Runtime:", value(info.runtime)},
                                 {"App-Datenordner:", value(info.data_folder)}}),
                 text(fmt::format("Die App läuft in einer Flatpak-Sandbox: Direkter Zugriff auf das System ist "
                                  "eingeschränkt, alle Daten liegen unter dem App-Datenordner (Sandbox-isoliert). "
                                  "Updates kommen über die Flatpak-Quelle auf {}.",
                                  service_addresses::product_domain))});
}

class SettingsPage : public Page {
 public:
  SettingsPage() : Page("Einstellungen", "Allgemeine Einstellungen für Ihr Kestrowandelin.") {
    append_to(
        form_,
        {entries(), heading("Updates"),
         text("Die Pipe-Cleaner-Testversion prüft keine Updates, damit sie nicht durch die stabile Version ersetzt "
              "wird."),
         sandbox(), captioned("Einzelbenutzer-Modus (Benutzer-Auswahl überspringen)", single_user_),
         heading("Datenbank"),
         text("Ältere Versionen haben bei der Installation Testdaten (fiktive Mitarbeiter, Patienten und "
              "Kostenträger) angelegt. Dieser Button entfernt genau diese Testdaten – Ihre echten Daten bleiben "
              "unberührt."),
         button("Demo-Daten entfernen", on(&SettingsPage::remove_demo_data))});
    add({status_, as_form(scrolled(form_), save_), separator(),
         row({save_.suggested(), button("Zurücksetzen", on(&SettingsPage::put_back)), spacer(),
              button("Über Kestrowandelin", on(&SettingsPage::show_about))})});
  }

  // While they cannot be read, nothing can be saved: empty fields would replace what is stored.
  void refill() override {
    const bool loaded = status_.report(load(), {}, "Fehler beim Laden der Einstellungen: ");
    form_.set_sensitive(loaded);
    save_.set_sensitive(loaded);
  }

 private:
  Item entries() {
    std::vector<Items> rows;
    for (const Section& section : sections()) {
      rows.push_back({heading(section.title)});
      for (const auto& [name, key, if_empty] : section.fields) {
        TextField* field = fields_[key] = &make<TextField>(if_empty);
        kept_.add(key, *field);
        rows.push_back({caption(name, field), wide(field)});
      }
    }
    return grid(rows);
  }

  Result<> load() {
    return attempt([&] {
      kept_.refill(take(with_store<SettingsDb>([this](const SettingsDb& settings) {
        return attempt([&] {
          KeptFields::Texts stored;
          for (const auto& [key, field] : fields_) stored[key] = take(settings.get(key)).value_or("");
          return stored;
        });
      })));
      const auto mode = take(with_store(&ConfigDb::get, single_user_key));
      const bool untouched = single_user_.value() == stored_single_user_;
      stored_single_user_ = mode == "true" || mode == "1";
      if (untouched) single_user_.set(stored_single_user_);
    });
  }

  void put_back() {
    kept_.let_go();
    stored_single_user_ = single_user_.value();
    refill();
  }

  // Only what was changed here: another window may have stored something else meanwhile.
  void save() {
    if (!standing::allows(standing::Step::store)) return;
    KeptFields::Texts changed = kept_.changed();
    // It goes onto every letter, and a wrong one brings no money.
    const auto iban = changed.find(iban_key);
    if (iban != changed.end()) {
      auto sound = business::iban::grouped(iban->second);
      if (!sound) return show_message(this, "Die Einstellungen wurden nicht gespeichert", sound.error().text);
      iban->second = std::move(*sound);
    }
    const auto saved = with_store(&SettingsDb::set_all, changed, kept_.read()).and_then([&]() -> Result<> {
      if (iban != changed.end()) fields_[iban_key]->set(iban->second);
      kept_.let_go();
      if (single_user_.value() == stored_single_user_) return {};
      return with_store(&ConfigDb::set_bool, single_user_key, single_user_.value());
    });
    if (!saved) return show_message(this, "Fehler beim Speichern der Einstellungen", saved.error().text);
    stored_single_user_ = single_user_.value();
    show_message(this, "Einstellungen gespeichert", "Die Änderungen wurden übernommen." + refused_by_insurers());
  }

  // Said now, or it would only come out when the month's invoices are to be sent.
  std::string refused_by_insurers() {
    std::string refused;
    for (const auto& setting : gkv::absender::einstellungen)
      if (const auto fits = gkv::absender::eingabe_pruefen(setting, fields_[setting.key]->typed()); !fits)
        refused += "\n• " + fits.error().text;
    return refused.empty() ? "" : "\n\nMit diesem Absenderprofil scheitert jede Übermittlung an die Kassen:" + refused;
  }

  // Every start removes them, so none are left by the time that somebody can ask.
  void remove_demo_data() {
    std::string counts = fmt::format("Entfernt:\n{:20}0", "  Patienten:");
    for (const char* kind : {"Mitarbeiter:", "Kostenträger:", "Verordnungen:", "Pflegeleistungen:"})
      counts += fmt::format("\n{:18}0", kind);
    show_message(this, "Demo-Daten entfernt", counts);
  }

  void show_about() {
    auto* about = new Gtk::AboutDialog;
    about->set_program_name("Kestrowandelin");
    about->set_logo(icons::icon_texture(styles::logo, 128, ""));
    about->set_version(version::number);
    about->set_transient_for(dynamic_cast<Gtk::Window&>(*get_root()));
    about->set_modal();
    windows::present(about);
  }

  bool stored_single_user_ = false;  // as last read or saved
  std::map<std::string, TextField*> fields_;
  KeptFields kept_;
  StatusLine status_;
  Gtk::Box& form_ = column({});
  Switch single_user_;
  Button save_{"Einstellungen speichern", on(&SettingsPage::save)};
};

}  // namespace

kit::Page* create_settings_page(const app_state::AppState&) { return &kit::make<SettingsPage>(); }

}  // namespace ui::settings
