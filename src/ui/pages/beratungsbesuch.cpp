#include "ui/pages/beratungsbesuch.h"

#include "business/billing/beratung_fees.h"
#include "models/beratungsbesuch.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
using namespace business::beratung_fees;
using namespace models::beratungsbesuch;

namespace ui::beratungsbesuch {
namespace {

Text euros(const Fee& fee, bool by_video) { return rich("{:.2f} €", *fee_for(fee.state, published_year, by_video)); }

class ConsultationPage : public Page {
 public:
  ConsultationPage()
      : Page("Beratungsbesuch §37.3", "Diese Version plant, dokumentiert und berechnet keine Beratungsbesuche.") {
    fees_.add_text("BUNDESLAND", [](const Fee& fee) { return std::string(fee.state); });
    fees_.add_number("VOR ORT", [](const Fee& fee) { return euros(fee, false); });
    fees_.add_number("PER VIDEO", [](const Fee& fee) { return euros(fee, true); });
    fees_.add_text(
        "HINWEIS", [](const Fee& fee) { return std::string(fee.remark); }, 70);
    fees_.fit_rows();
    add({video_, heading(fmt::format("Vergütung {}", published_year)), fees_,
         hint("Für die übrigen Bundesländer ist kein Betrag hinterlegt.")});
  }

  void refill() override {
    const Result<> allowed = validate_video_consultation(base::dates::today());
    video_.set(allowed ? rich("Beratungsbesuche per Video sind bis zum <b>{}</b> zulässig.",
                              base::dates::shown(video_consultation_deadline()))
                       : Text(allowed.error().text));
    fees_.fill(fee_table(published_year), "Keine Beträge hinterlegt.");
  }

 private:
  Label video_;
  RecordList<Fee> fees_;
};

}  // namespace

Page* create_beratungsbesuch_page(const app_state::AppState&) { return &make<ConsultationPage>(); }

}  // namespace ui::beratungsbesuch
