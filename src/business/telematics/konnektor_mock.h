#pragma once

#include <filesystem>

#include "business/telematics/ti_abstraction.h"

namespace business::konnektor_mock {

using namespace ti_abstraction;

// The back end that works at once and reaches nobody. It answers from the patients' master data and with samples, and
// files what is sent in the folders "kim_messages" and "epa_documents".
class MockKonnektorAdapter final : public KonnektorAdapter {
 public:
  explicit MockKonnektorAdapter(const std::filesystem::path& folder)
      : messages_(folder / "kim_messages"), documents_(folder / "epa_documents") {}

  std::string backend_name() const override { return "Mock"; }
  Result<Status> get_status() const override { return Status::simulation; }
  Result<> test_connection() const override;

  Result<VsdmData> query_vsdm(std::int64_t patient_id) const override;
  Result<std::vector<EauRecord>> query_eau(std::int64_t patient_id) const override;
  Result<std::vector<ERezeptRecord>> query_erezept(std::int64_t patient_id) const override;

  Result<std::string> send_kim_message(const std::string& sender, const std::string& recipient,
                                       const std::string& subject, const std::string& body) const override;
  Result<std::string> send_kim_nursing_report(const std::string& sender, const std::string& recipient,
                                              std::int64_t patient_id) const override;
  // What was sent. Messages and documents come oldest first.
  Result<std::vector<KimMessage>> receive_kim_messages() const override;

  Result<std::string> upload_epa_document(const std::string& patient_id, const std::string& document_type,
                                          const std::string& content, const Metadata& metadata) const override;
  Result<std::string> upload_epa_care_bundle(std::int64_t patient_id) const override;
  Result<std::vector<EpaDocument>> query_epa_documents(const std::string& patient_id) const override;

 private:
  std::filesystem::path messages_;
  std::filesystem::path documents_;
};

}  // namespace business::konnektor_mock
