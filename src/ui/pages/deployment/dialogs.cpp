#include "ui/pages/deployment/dialogs.h"

#include "business/planning/deployment_list.h"
#include "db/deployment_db.h"
#include "db/staff_db.h"
#include "db/visit_db.h"
#include "ui/kit/kit.h"
#include "ui/shared/person_field.h"

namespace ui::deployment {
namespace {

using namespace kit;
using business::deployment_list::question_about_past;
using db::deployment_db::DeploymentDb;
using db::visit_db::VisitDb;
using person_field::PersonField;

// Who left the service comes to no new visit.
PersonField::Names members(std::optional<std::int64_t> stored) {
  return with_store(&db::staff_db::StaffDb::get_rows).map([&](const std::vector<models::staff::StaffRow>& all) {
    Choices<std::int64_t> names = {{0, "– Mitarbeiter –"}};
    const models::person::Namesakes namesakes(all);
    for (const auto& member : all)
      if (member.active || member.id == stored)
        names.emplace_back(member.id, namesakes.told_apart(models::person::listed_name(member), member.id) +
                                          (member.active ? "" : " (inaktiv)"));
    return names;
  });
}

// "8:30" is stored as "08:30", or it would stand after "10:00". What is no time of day stays as it was typed.
std::string time_in(const TimeField& field) {
  const auto time = field.value();
  return time ? base::dates::format(*time) : field.typed();
}

// A visit until midnight may end at "24:00", typed in as many ways as any other time.
std::string end_in(const TimeField& field) {
  const std::string typed = field.trimmed();
  const bool midnight = typed == "24" || typed == "2400" || typed == "24.00" || typed == "24:00";
  return midnight ? "00:00" : time_in(field);
}

class DeploymentForm : public FormWindow {
 public:
  DeploymentForm(Gtk::Widget* owner, const std::optional<DeploymentRow>& listed)
      : FormWindow(owner, listed ? "Einsatz bearbeiten" : "Einsatz planen", "Speichern", {500}),
        stored_(read_again(listed.value_or(DeploymentRow()), &DeploymentDb::row_of)) {
    add({patient_, member_});
    add_row({{"Datum (YYYY-MM-DD):", date_}, {"Startzeit (HH:MM):", start_}, {"Endzeit (HH:MM):", end_}});
    add_row({{"Wegezeit (Min):", travel_}, {"Pause (Min):", break_}});
    add_fields({{"Notizen:", notes_}});
    if (!listed) return;
    patient_.set(stored_.patient_id);
    member_.set(stored_.staff_id);
    date_.set_text(stored_.service_date);
    start_.set_text(stored_.start_time);
    end_.set_text(stored_.end_time);
    travel_.set(stored_.travel_time_minutes);
    break_.set(stored_.break_time_minutes);
    notes_.set(stored_.notes);
  }

  base::dates::Date day() const { return date_.value().value(); }
  std::string told() const {
    return fmt::format("{} am {}, {} – {}", patient_.name(), base::dates::format(day()), time_in(start_), end_in(end_));
  }

 private:
  Result<> store() override {
    const std::int64_t patient = take(patient_.value());
    const models::deployment::Deployment visit{.id = stored_.id,
                                               .staff_id = take(member_.value()),
                                               .patient_id = patient,
                                               .service_date = take(date_.value()),
                                               .start_time = time_in(start_),
                                               .end_time = end_in(end_),
                                               .notes = notes_.typed(),
                                               .travel_time_minutes = take(travel_.optional_value()).value_or(0),
                                               .break_time_minutes = take(break_.optional_value()).value_or(0)};
    const std::string day = base::dates::format(visit.service_date);
    if (const auto question = question_about_past(day); question && day != stored_.service_date)
      confirm({*question, "", "Ja", "Nein"});
    return with_store(&DeploymentDb::save, visit, stored_);
  }

  const DeploymentRow stored_;
  PersonField patient_{"Patienten-ID", person_field::patients()};
  PersonField member_{"Mitarbeiter-ID", members(stored_.staff_id)};
  DateField date_{"", DateForm::iso};
  TimeField start_, end_;
  NumberField travel_, break_;
  TextField notes_;
};

class ConfirmForm : public FormWindow {
 public:
  ConfirmForm(Gtk::Widget* owner, const DeploymentRow& visit, const std::string& patient, const std::string& user)
      : FormWindow(owner, "Besuch bestätigen", "Besuch bestätigen"), visit_(visit) {
    add({text(rich("<b>Patient:</b> {}\n<b>Mitarbeiter:</b> {}\n<b>Datum:</b> {}\n<b>Zeit:</b> {} – {}", patient,
                   visit.staff_name, visit.service_date, visit.start_time, visit.end_time)),
         separator()});
    add_fields({{"Bestätigt von:", confirmed_by_}, {"Notizen:", notes_}});
    confirmed_by_.set(user.empty() ? visit.staff_name : user);
    const auto earlier = with_store(&VisitDb::confirmation_of, visit.id);
    if (!status_.report(earlier, {}, {}) || !*earlier) return;
    earlier_ = *earlier;
    if (earlier_->visit_date != visit.service_date || earlier_->patient_id != visit.patient_id) return;
    // What somebody else took back was a mistake, such as the spouse's visit.
    if (visit.status != models::deployment::done && earlier_->confirmed_by != user) return;
    confirmed_by_.set(earlier_->confirmed_by);
    notes_.set(earlier_->notes);
  }

 private:
  Result<> store() override {
    return with_store(&VisitDb::confirm,
                      models::visit::VisitConfirmation{.deployment_id = visit_.id,
                                                       .patient_id = visit_.patient_id,
                                                       .patient_name = visit_.patient_name,
                                                       .staff_id = visit_.staff_id,
                                                       .staff_name = visit_.staff_name,
                                                       .visit_date = visit_.service_date,
                                                       .start_time = visit_.start_time,
                                                       .end_time = visit_.end_time,
                                                       .confirmed_by = confirmed_by_.typed(),
                                                       .notes = notes_.typed()},
                      earlier_, visit_.status);
  }

  DeploymentRow visit_;
  std::optional<models::visit::VisitConfirmation> earlier_;
  TextField confirmed_by_, notes_;
};

}  // namespace

void show_deployment_dialog(Gtk::Widget* owner, const std::optional<DeploymentRow>& visit,
                            sigc::slot<void(base::dates::Date, const std::string&)> stored) {
  auto& form = windows::open<DeploymentForm>(owner, visit);
  form.signal_stored().connect([&form, stored] { stored(form.day(), form.told()); });
}

void show_visit_confirm_dialog(Gtk::Widget* owner, const DeploymentRow& visit, const std::string& patient,
                               const std::string& user, sigc::slot<void()> closed) {
  windows::open<ConfirmForm>(owner, visit, patient, user).signal_hide().connect(std::move(closed));
}

}  // namespace ui::deployment
