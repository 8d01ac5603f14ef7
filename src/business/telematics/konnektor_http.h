#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/http.h"
#include "business/telematics/kim.h"
#include "business/telematics/ti_abstraction.h"

namespace business::konnektor_http {

using namespace ti_abstraction;

// Names the gateway, before the configuration does.
inline constexpr char gateway_variable[] = "KX_TI_GATEWAY_URL";

// The back end that speaks to a gateway in front of the connector: JSON, and XML for what goes out by KIM.
class KonnektorHttpAdapter final : public KonnektorAdapter {
 public:
  explicit KonnektorHttpAdapter(TiConfig config, std::chrono::milliseconds timeout = std::chrono::seconds(20));

  std::string backend_name() const override { return "Gematik-HTTP"; }
  Result<Status> get_status() const override;
  Result<> test_connection() const override;

  // Where the gateway fails, the last answer for the patient's insurance number, with the time when it came.
  Result<VsdmData> query_vsdm(std::int64_t patient_id) const override;
  Result<std::vector<EauRecord>> query_eau(std::int64_t patient_id) const override;
  Result<std::vector<ERezeptRecord>> query_erezept(std::int64_t patient_id) const override;

  Result<std::string> send_kim_message(const std::string& sender, const std::string& recipient,
                                       const std::string& subject, const std::string& body) const override;
  Result<std::string> send_kim_nursing_report(const std::string& sender, const std::string& recipient,
                                              std::int64_t patient_id) const override;
  Result<std::vector<KimMessage>> receive_kim_messages() const override;

  Result<std::string> upload_epa_document(const std::string& patient_id, const std::string& document_type,
                                          const std::string& content, const Metadata& metadata) const override;
  Result<std::string> upload_epa_care_bundle(std::int64_t patient_id) const override;
  Result<std::vector<EpaDocument>> query_epa_documents(const std::string& patient_id) const override;

 private:
  // The body of a successful answer.
  Result<std::string> exchange(const char* path, const base::http::Query& query, base::http::Request request) const;
  template <class Records>
  Result<Records> query_patient(const char* path, std::int64_t patient_id) const;

  struct Envelope {
    std::string id;
    std::string xml;
  };
  using Content = std::vector<std::string>;
  static Envelope seal(kim::KimMessage message);
  Result<std::string> send_envelope(kim::KimMessage message) const;

  TiConfig config_;
  std::string base_url_;
  std::chrono::milliseconds timeout_;
  mutable std::mutex guard_;
  mutable std::map<Content, Envelope> unanswered_;  // those that may have arrived
};

// The id in a gateway's answer: one of the members that gateways use for it, or the whole of a plain text.
std::string extract_id(std::string_view answer);

}  // namespace business::konnektor_http
