#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// A KIM message that goes out, and the envelope in which the gateway takes it.
namespace business::kim {

struct KimAddress {
  std::string telematik_id;
  std::optional<std::string> name;
};

struct KimAttachment {
  std::string filename;
  std::string mime_type;
  std::string data;
};

struct KimSignature {
  std::string cms_base64;
  std::optional<std::string> content_digest;  // SHA-256 of what was signed, hexadecimal
  std::optional<std::string> signer_cn;

  // What stands in a message until it is signed.
  static KimSignature placeholder();
};

struct KimMessage {
  std::string message_id;
  std::string version = "1.0";
  KimAddress sender;
  KimAddress receiver;
  std::string subject;
  std::string create_time;
  std::string priority = "normal";
  std::optional<std::string> in_reply_to;
  std::string document_type = "general_textnachricht_1_0";
  std::string document_format = "text_plain";
  std::string body;
  std::vector<KimAttachment> attachments;
  KimSignature signature = KimSignature::placeholder();

  static KimMessage create(std::string sender, std::string receiver, std::string subject, std::string body);
};

// Made by chance, so that no two messages share one, wherever they are written: gateways drop what repeats an id.
std::string new_message_id();

std::string build_kim_envelope_xml(const KimMessage& message);

struct CareReportLine {
  std::string date;
  std::string service;
  std::int32_t minutes = 0;
};

KimMessage build_care_report_kim(const std::string& sender, const std::string& receiver,
                                 const std::string& patient_name, const std::string& insurance_id,
                                 const std::string& care_level, const std::string& insurance_name,
                                 const std::vector<CareReportLine>& lines, const std::string& signature);

}  // namespace business::kim
