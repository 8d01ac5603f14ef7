#include "business/telematics/ti_texts.h"
#include "ui/pages/ti_admin/tabs.h"
#include "ui/shared/patient_drop_down.h"

namespace ui::ti_admin {
namespace {

using namespace ui::kit;

// Asks one thing about a patient, and prints the answer.
class QueryTab : public Tab {
 public:
  using Query = Result<std::string> (*)(const KonnektorAdapter&, std::int64_t patient_id);

  QueryTab(Backend& backend, const std::string& label, Query query)
      : Tab(backend), query_(query), ask_(label, on(&QueryTab::ask)) {
    add({row({captioned("Patient:", patients_.on_change(on(&QueryTab::forget))), ask_.suggested()}), output_});
  }

  // Where the patients cannot be read, the drop-down says so itself.
  void refill() override {
    const auto before = patients_.patient();
    static_cast<void>(patients_.refill());
    if (patients_.patient() != before) forget();
  }

 private:
  void ask() {
    const auto patient = patients_.value("Bitte einen Patienten auswählen.");
    if (!patient) return tell(patient.error().text);
    backend_.request(
        {patients_, ask_},
        [query = query_, id = *patient](const KonnektorAdapter& adapter) { return query(adapter, id); },
        on(&QueryTab::print));
  }

  void forget() { output_.set(""); }

  void print(const Result<std::string>& answer) { output_.set(answer ? *answer : "Fehler:\n" + answer.error().text); }

  Query query_;
  patient_drop_down::PatientDropDown patients_{{"(bitte wählen)", patient_drop_down::with_number}};
  Button ask_;
  Output output_;
};

std::vector<std::string> insured(const models::ti::VsdmData& data) { return {data.insurance_id}; }
template <class Record>
std::vector<std::string> insured(const std::vector<Record>& records) {
  std::vector<std::string> numbers;
  for (const Record& record : records) numbers.push_back(record.patient_insurance_id);
  return numbers;
}

template <auto query>
Result<std::string> reported(const KonnektorAdapter& adapter, std::int64_t patient_id) {
  return (adapter.*query)(patient_id).map([&](const auto& answer) {
    return business::ti_texts::warning(patient_id, insured(answer)) + business::ti_texts::report(answer);
  });
}

}  // namespace

Tab& create_vsdm_tab(Backend& backend) {
  return make<QueryTab>(backend, "VSDM abfragen", reported<&KonnektorAdapter::query_vsdm>);
}
Tab& create_eau_tab(Backend& backend) {
  return make<QueryTab>(backend, "eAU abfragen", reported<&KonnektorAdapter::query_eau>);
}
Tab& create_erezpt_tab(Backend& backend) {
  return make<QueryTab>(backend, "eRezept abfragen", reported<&KonnektorAdapter::query_erezept>);
}

}  // namespace ui::ti_admin
