#pragma once

#include <optional>
#include <string>

#include <gtkmm.h>

#include "base/dates.h"
#include "models/deployment.h"

namespace ui::deployment {

using models::deployment::DeploymentRow;

// Plans a new visit, or changes the given one. `stored` hears the day on which it is now, and who is visited when.
void show_deployment_dialog(Gtk::Widget* owner, const std::optional<DeploymentRow>& visit,
                            sigc::slot<void(base::dates::Date, const std::string&)> stored);
// `patient` is her name as the list shows it, and `user` whoever is logged in, or nobody. The confirmation may be
// refused because the visit is no longer as the list shows it, so `closed` is called in any case.
void show_visit_confirm_dialog(Gtk::Widget* owner, const DeploymentRow& visit, const std::string& patient,
                               const std::string& user, sigc::slot<void()> closed);

}  // namespace ui::deployment
