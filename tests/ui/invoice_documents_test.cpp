#include <gtest/gtest.h>

#include "base/files.h"
#include "db/invoice_db.h"
#include "support/patients.h"
#include "support/screen.h"
#include "support/stand_in.h"

using base::take;

TEST(InvoiceDocumentButtons, EachWritesItsFileAndHandsItToTheDesktop) {
  support::Screen screen;
  take(db::with_store(&db::patient_db::PatientDb::insert, support::patient("Klein")));
  const auto first = base::dates::today().year() / base::dates::today().month() / 1;
  take(db::with_store(&db::invoice_db::InvoiceDb::insert,
                      models::invoice::Invoice{.patient_id = 1,
                                               .patient_name = "A B",
                                               .invoice_number = "R 1",
                                               .category = "SGB V",
                                               .status = models::invoice::InvoiceStatus::Gesendet,
                                               .period_start = first,
                                               .period_end = first + date::months(1)}));
  const std::filesystem::path folder = screen.folder.path(), opened = folder / "opened";
  support::stand_in(folder / "xdg-open", "printf '%s\\n' \"$@\" >> " + opened.string());

  screen.open("billing");
  screen.click("Rechnungsbrief (PDF)");
  EXPECT_TRUE(screen.shows("Bitte zuerst eine Rechnung aus der Liste anklicken."));
  screen.click("OK");
  screen.click("R 1 | A B");

  const std::string within = folder.string() + "/";
  const struct {
    const char *button, *title;
    std::string target;
  } cases[] = {
      {"Ausgewählte als PDF", "PDF erstellt", ""},
      {"Alle als PDF exportieren", "1 von 1 Rechnungen exportiert.", ""},
      {"Rechnungsbrief (PDF)", "PDF geöffnet", within + "BillingLetters/Rechnung_R_1_A_B.pdf"},
      {"Zahlungserinnerung (PDF)", "PDF geöffnet", within + "BillingLetters/Erinnerung_R_1_A_B.pdf"},
      {"Für E-Mail exportieren", "E-Mail exportiert", "mailto:?subject=Rechnung%20R%201%20-%20A%20B&body=Sehr"},
      {"DATEV-Export (Steuerberater)", "DATEV-Export erstellt", within + "DATEV_Export/DATEV_Export_2"},
      {"E-Rechnung ZUGFeRD (PDF)", "ZUGFeRD-Rechnung erstellt", within + "E_Rechnung/ZUGFeRD_R_1_2"}};
  for (const auto& each : cases) {
    std::filesystem::remove(opened);
    screen.click(each.button);
    screen.finish_work();
    EXPECT_TRUE(screen.shows(each.title)) << each.button;
    screen.click("OK");
    const auto handed_over = [&] {
      const std::string target = base::files::read(opened).value_or("");
      return each.target.empty() ? target.empty() : target.starts_with(each.target);
    };
    EXPECT_TRUE(screen.until(handed_over)) << each.button;
  }

  // Two clicks, with no time for the work to end between them.
  for (Gtk::Button* button : screen.all<Gtk::Button>()) {
    if (button->get_label() != "Ausgewählte als PDF") continue;
    for (int click = 0; click < 2 && button->is_sensitive(); ++click) g_signal_emit_by_name(button->gobj(), "clicked");
  }
  screen.finish_work();
  screen.click("OK");
  EXPECT_FALSE(screen.shows("PDF erstellt"));
}
