#include "ui/pages/dashboard.h"

#include "ui/kit/hover.h"
#include "ui/kit/images.h"
#include "ui/kit/kit.h"
#include "ui/look/icons.h"
#include "ui/pages/deployment/page.h"
#include "ui/shared/patient_chooser.h"
#include "ui/shared/profile_chooser.h"

using namespace ui::kit;
using app_state::AppState;

namespace ui::dashboard {
namespace {

// Whom users turn to. The values stand for an operator's own: the domains, the telephone number and the postal code are
// reserved for examples or unassigned, so that they reach nobody.
namespace contact {
constexpr char sponsor[] = "Pflegedienst Beispielhausen";
constexpr char description[] = "Ambulante Pflege, Betreuung und Beratung zu Hause";
constexpr char area[] = "Einsatzgebiet: Beispielhausen und Umgebung";
constexpr char address[] = "Musterstraße 1\n00000 Beispielhausen";
constexpr char telephone[] = "Tel. 030 23125 000";
constexpr char mail[] = "kontakt@pflegedienst.example";
constexpr char support_mail[] = "support@kestrowandelin.example";
}  // namespace contact

struct QuickAction {
  const char* label;
  const char* page;
  const char* shapes;
};

constexpr QuickAction quick_actions[] = {
    {"Neuer Patient", "patients",
     R"(<circle cx="12" cy="12" r="11" fill="currentColor"/>)"
     R"(<path d="M12 6.5v11M6.5 12h11" stroke="#fff" stroke-width="2.6" stroke-linecap="round"/>)"},
    {"Heutige Einsätze", "deployment",
     R"(<rect x="4" y="4" width="16" height="18" rx="2" fill="currentColor"/>)"
     R"(<rect x="8" y="1.5" width="8" height="5" rx="1.5" fill="currentColor"/>)"
     R"(<path d="M8 12h8M8 16.5h8" stroke="#fff" stroke-width="2" stroke-linecap="round"/>)"},
    {"Neue Rechnung", "billing",
     R"(<path d="M5 2h9l5 5v15H5z" fill="currentColor"/><path d="M14 2v5h5z" fill="#fff" fill-opacity="0.6"/>)"
     R"(<path d="M8 11h8M8 14.5h8M8 18h5" stroke="#fff" stroke-width="1.6" stroke-linecap="round"/>)"},
};

Item contact_block() {
  using namespace contact;
  return column({row({text(bold("Sponsor:")), text(bold(sponsor))}), text(small(description)), text(small(area)),
                 text(small(address)), text(small(telephone)), styled(text(small(mail)), "mail-address"),
                 text(small(bold("Technischer Support:"))), styled(text(small(support_mail)), "mail-address")},
                Gap::tight);
}

// As large as the logo beside it, also with large letters: it would be wider than the page.
int brand_size() {
  const int dpi = Gtk::Settings::get_default()->property_gtk_xft_dpi().get_value();
  return static_cast<int>(65536.0 * 96 * PANGO_SCALE / (dpi > 0 ? dpi : 96 * PANGO_SCALE));
}

class Dashboard : public Page {
 public:
  explicit Dashboard(const AppState& state) {
    Items controls = {profile_chooser::profile_button(state), patient_chooser::global_patient_button(state)};
    for (const QuickAction& action : quick_actions) {
      if (!state.may_open(action.page)) continue;
      controls.push_back(button(icons::svg(action.shapes), action.label, [state, page = std::string(action.page)] {
        page == "deployment" ? deployment::open_today(state) : state.navigate(page);
      }));
    }
    Gtk::Image* picture = utils::load_image("picture/Kestrowandelin-front-page.png", 400);
    Gtk::Box& all = column({centered(row({utils::load_logo_image(80), utils::brand_label(brand_size())}, Gap::wide)),
                            centered(row(controls)), centered(framed({}, {contact_block()})),
                            picture ? &centered(utils::setup_image_glitch_overlay(*picture)) : nullptr},
                           Gap::wide);
    add({tall(row({})), all, tall(row({}))});
  }
};

}  // namespace

Page* create_dashboard_page(const AppState& state) { return &make<Dashboard>(state); }

}  // namespace ui::dashboard
