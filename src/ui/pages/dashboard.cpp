#include "ui/pages/dashboard.h"

#include <string>

#include <fmt/format.h>

#include "ui/look/icons.h"
#include "ui/shared/patient_chooser.h"
#include "ui/shared/profile_chooser.h"
#include "ui/kit/hover.h"
#include "ui/kit/images.h"
#include "ui/kit/labels.h"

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

Gtk::Label* line(const std::string& markup) {
  auto* label = Gtk::make_managed<Gtk::Label>();
  label->set_markup(markup);
  label->set_halign(Gtk::Align::START);
  label->set_xalign(0);
  label->set_wrap();
  return label;
}

Gtk::Label* mail_line(const char* address) {
  Gtk::Label* label = line(fmt::format("<small>{}</small>", address));
  label->add_css_class("mail-address");
  return label;
}

class Dashboard : public Gtk::Box {
 public:
  Dashboard(const AppState& state, const sidebar::SidebarButtons& buttons)
      : Gtk::Box(Gtk::Orientation::VERTICAL), state_(state) {
    set_margin_start(8);
    set_margin_end(8);
    set_margin_bottom(12);
    add_brand();
    add_controls(buttons);
    auto& separator = *Gtk::make_managed<Gtk::Separator>();
    separator.set_margin_top(4);
    separator.set_margin_bottom(4);
    append(separator);
    add_contact();
    add_picture();
  }

 private:
  void add_brand() {
    auto& row = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 12);
    row.set_halign(Gtk::Align::CENTER);
    row.set_margin_top(8);
    row.set_margin_bottom(6);
    row.append(*utils::load_logo_image(80));
    row.append(*utils::brand_label(65536));
    append(row);
  }

  void add_controls(const sidebar::SidebarButtons& buttons) {
    auto& profile = *Gtk::make_managed<Gtk::Button>();
    auto& profile_name = *Gtk::make_managed<Gtk::Label>("Ansichtsprofil");
    profile.set_child(profile_name);
    profile.set_valign(Gtk::Align::START);
    profile.set_margin_top(4);
    state_.register_ansicht_label(profile_name);
    profile_chooser::attach(profile, buttons, state_);

    auto& patient = *Gtk::make_managed<Gtk::Button>("GlobalPatient");
    patient.set_valign(Gtk::Align::START);
    patient.set_margin_top(4);
    dynamic_cast<Gtk::Label&>(*patient.get_child()).set_ellipsize(Pango::EllipsizeMode::END);
    state_.register_dashboard_global_patient_button(patient);
    patient_chooser::attach(patient, state_);

    auto& actions = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 12);
    actions.set_halign(Gtk::Align::CENTER);
    actions.set_margin_top(4);
    for (const QuickAction& action : quick_actions)
      if (state_.may_open(action.page)) actions.append(*action_button(action));

    auto& row = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 10);
    row.set_margin_top(2);
    row.set_margin_bottom(12);
    row.append(profile);
    row.append(patient);
    row.append(actions);
    append(row);
  }

  Gtk::Button* action_button(const QuickAction& action) {
    auto* button = Gtk::make_managed<Gtk::Button>();
    button->set_child(*icons::icon_label(icons::svg(action.shapes), 16, "#e0e0e0", action.label));
    button->signal_clicked().connect([state = state_, page = action.page] { state.navigate(page); });
    return button;
  }

  void add_contact() {
    auto& heading = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 10);
    heading.set_halign(Gtk::Align::START);
    heading.append(*line("<b>Sponsor:</b>"));
    heading.append(*line(fmt::format("<span size='medium' weight='bold'>{}</span>", contact::sponsor)));

    auto& block = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 5);
    block.set_halign(Gtk::Align::CENTER);
    block.append(heading);
    for (const char* text : {contact::description, contact::area, contact::address, contact::telephone})
      block.append(*line(fmt::format("<small>{}</small>", text)));
    block.append(*mail_line(contact::mail));
    block.append(*line("<small><b>Technischer Support:</b></small>"));
    block.append(*mail_line(contact::support_mail));
    append(block);
  }

  void add_picture() {
    Gtk::Image* picture = utils::load_image("picture/Kestrowandelin-front-page.png", 400);
    if (!picture) return;
    Gtk::Overlay& shown = *utils::setup_image_glitch_overlay(*picture);
    shown.set_halign(Gtk::Align::CENTER);
    append(shown);
  }

  const AppState state_;
};

}  // namespace

Gtk::Widget* create_dashboard_page(const AppState& state, const sidebar::SidebarButtons& buttons) {
  return Gtk::make_managed<Dashboard>(state, buttons);
}

}  // namespace ui::dashboard
