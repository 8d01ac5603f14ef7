#include "ui/pages/ti_admin/backend.h"

namespace ui::ti_admin {
namespace {

using namespace ui::kit;
using namespace business::ti_abstraction;

// Stands in where the configuration cannot be read.
class MockFallback final : public KonnektorAdapter {
  using Id = std::int64_t;
  using String = const std::string&;

  static tl::unexpected<base::Error> refusal() { return fail("Konnte nicht geladen werden."); }

  std::string backend_name() const override { return "Unavailable"; }
  Result<Status> get_status() const override { return Status::error; }
  Result<> test_connection() const override { return fail("Konfiguration konnte nicht geladen werden."); }
  Result<VsdmData> query_vsdm(Id) const override { return refusal(); }
  Result<std::vector<EauRecord>> query_eau(Id) const override { return refusal(); }
  Result<std::vector<ERezeptRecord>> query_erezept(Id) const override { return refusal(); }
  Result<std::string> send_kim_message(String, String, String, String) const override { return refusal(); }
  Result<std::string> send_kim_nursing_report(String, String, Id) const override { return refusal(); }
  Result<std::vector<KimMessage>> receive_kim_messages() const override { return refusal(); }
  Result<std::string> upload_epa_document(String, String, String, const Metadata&) const override { return refusal(); }
  Result<std::string> upload_epa_care_bundle(Id) const override { return refusal(); }
  Result<std::vector<EpaDocument>> query_epa_documents(String) const override { return refusal(); }
};

// The word and the colour of each Status.
constexpr std::pair<const char*, const char*> states[] = {
    {"Getrennt", "#757575"}, {"Verbunden", "#2e7d32"}, {"Fehler", "#e01b24"}, {"Simulationsmodus", "#f57c00"}};

}  // namespace

Backend::Backend() { append_to(*this, {wide(status_), waiting_}); }

void Backend::load() { adapter_ = load_adapter().value_or(std::make_shared<MockFallback>()); }

void Backend::enqueue(const Items& locked, std::function<void()> start) {
  queue_.push_back(std::move(start));
  if (!running_) return start_next();
  for (const Item& item : locked) item.widget->set_sensitive(false);  // until the request has had its turn
}

void Backend::start_next() {
  running_ = !queue_.empty();
  if (!running_) return;
  const auto start = std::move(queue_.front());
  queue_.pop_front();
  start();
}

void Backend::update_status_bar() {
  if (std::exchange(asking_, true)) return;
  request(
      {}, [](const KonnektorAdapter& adapter) { return adapter.get_status(); }, on(&Backend::show_status));
}

void Backend::show_status(const Result<Status>& status) {
  asking_ = false;
  if (!status) return status_.set(colored("red", "Fehler: " + status.error().text));
  const auto [word, color] = states[static_cast<int>(*status)];
  status_.set(
      rich("<span size='large' foreground='{0}'>●</span> Status: <span foreground='{0}' weight='bold'>{1}</span>",
           color, word));
}

}  // namespace ui::ti_admin
