#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"
#include "models/ti.h"

// The one interface between the telematics features and their back end.
namespace business::ti_abstraction {

using base::Result;
using models::ti::EauRecord;
using models::ti::ERezeptRecord;
using models::ti::TiConfig;
using models::ti::VsdmData;

enum class Status { disconnected, connected, error, simulation };

// A message that was received. One that goes out is a `kim::KimMessage`.
struct KimMessage {
  std::string id;
  std::string sender_telematik_id;
  std::string recipient_telematik_id;
  std::string subject;
  std::string body;
  std::string sent_at;
  bool is_read = false;
};

using Metadata = std::map<std::string, std::string>;

// A document in a patient's electronic record.
struct EpaDocument {
  std::string id;
  std::string patient_id;
  std::string document_type;
  std::string content;
  Metadata metadata;
  std::string uploaded_at;
};

struct C5Control {
  std::string id;
  std::string domain;
  std::string title;
  std::string note;
  bool fulfilled = false;
};

// A self-assessment by the BSI's catalogue of criteria.
struct C5Profile {
  std::string name;
  std::string cloud_type;
  std::string service_model;
  std::vector<C5Control> controls;

  static C5Profile default_kestrowandelin();
  double compliance_percentage() const;
};

// No call changes an adapter, so any thread may use it. All but the first and the last may wait for a network.
class KonnektorAdapter {
 public:
  virtual ~KonnektorAdapter() = default;

  virtual std::string backend_name() const = 0;
  virtual Result<Status> get_status() const = 0;
  virtual Result<> test_connection() const = 0;

  virtual Result<VsdmData> query_vsdm(std::int64_t patient_id) const = 0;
  virtual Result<std::vector<EauRecord>> query_eau(std::int64_t patient_id) const = 0;
  virtual Result<std::vector<ERezeptRecord>> query_erezept(std::int64_t patient_id) const = 0;

  // Sending and uploading give the id that the back end has for the message or document. An error whose code is
  // `base::http::unanswered` leaves open whether it arrived. Whoever then sends the same message again sends it with
  // the id that it had.
  virtual Result<std::string> send_kim_message(const std::string& sender, const std::string& recipient,
                                               const std::string& subject, const std::string& body) const = 0;
  virtual Result<std::string> send_kim_nursing_report(const std::string& sender, const std::string& recipient,
                                                      std::int64_t patient_id) const = 0;
  virtual Result<std::vector<KimMessage>> receive_kim_messages() const = 0;

  virtual Result<std::string> upload_epa_document(const std::string& patient_id, const std::string& document_type,
                                                  const std::string& content, const Metadata& metadata) const = 0;
  virtual Result<std::string> upload_epa_care_bundle(std::int64_t patient_id) const = 0;
  virtual Result<std::vector<EpaDocument>> query_epa_documents(const std::string& patient_id) const = 0;

  C5Profile get_c5_profile() const { return C5Profile::default_kestrowandelin(); }

  bool simulated() const { return backend_name() == "Mock"; }
};

using Adapter = std::shared_ptr<const KonnektorAdapter>;

// The stored configuration.
struct TiEngine {
  static Result<TiConfig> get_config();
  static Result<> save_config(const TiConfig& config, const TiConfig& read = {});
};

// The simulation or the gateway, as the configuration says now.
Result<Adapter> load_adapter();

}  // namespace business::ti_abstraction
