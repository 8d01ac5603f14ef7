#include "ui/pages/assessments.h"

using namespace ui::kit;

namespace {

struct NoticePage : Page {
  NoticePage(const std::string& title, const std::string& sentence) : Page(title, sentence) {}
};

}  // namespace

Page* ui::pflegegradantrag::create_pflegegradantrag_page(const app_state::AppState&) {
  return &make<NoticePage>(
      "Pflegegradantrag",
      "Diese Version füllt keinen Antrag auf einen Pflegegrad aus; das Formular gibt es bei der Pflegekasse.");
}

Page* ui::mdk_vorbereitung::create_mdk_vorbereitung_page(const app_state::AppState&) {
  return &make<NoticePage>("MDK-Vorbereitung",
                           "Diese Version führt nicht durch die Begutachtung und schätzt keinen Pflegegrad.");
}

Page* ui::quality_management::create_quality_management_page(const app_state::AppState&) {
  return &make<NoticePage>("Qualitätsmanagement",
                           "Diese Version führt keine Checklisten, Vorfallmeldungen oder Qualitätskennzahlen.");
}
