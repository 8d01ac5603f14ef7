#include "business/telematics/kim.h"

#include <glib.h>

#include <numeric>

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/dates.h"
#include "base/stamp.h"
#include "base/text.h"

namespace business::kim {
namespace {

using base::text::escape_xml;
using namespace fmt::literals;

// Only names the two namespaces; nothing is fetched from there.
constexpr char namespace_host[] = "https://kim.kestrowandelin.invalid";

std::string address_xml(const KimAddress& address) {
  return fmt::format("<kiep:Address><kiev:TelematikID>{}</kiev:TelematikID>{}</kiep:Address>",
                     escape_xml(address.telematik_id),
                     address.name ? "<kiev:Name>" + escape_xml(*address.name) + "</kiev:Name>" : "");
}

std::string attachment_xml(const KimAttachment& attachment) {
  return fmt::format(R"(
        <kiep:KIMEnvelopeAttachment>
            <kiev:Filename>{}</kiev:Filename>
            <kiev:MimeType>{}</kiev:MimeType>
            <kiep:Data encoding="base64">{}</kiep:Data>
        </kiep:KIMEnvelopeAttachment>)",
                     escape_xml(attachment.filename), escape_xml(attachment.mime_type),
                     base::crypto::base64_encode(attachment.data));
}

std::string build_mime_part(const KimMessage& message) {
  std::string boundary = "kiep-" + message.message_id;
  std::erase_if(boundary, [](char character) { return !g_ascii_isalnum(character) && character != '-'; });
  const auto& digest = message.signature.content_digest;
  return fmt::format(R"(Content-Type: multipart/signed; protocol="application/pkcs7-signature"; micalg=sha-256;
 boundary="{boundary}"

--{boundary}
Content-Type: text/plain; charset=utf-8
Content-Transfer-Encoding: 8bit

{body}
--{boundary}
Content-Type: application/pkcs7-signature
Content-Transfer-Encoding: base64
{digest}
{signature}
--{boundary}--)",
                     "boundary"_a = boundary, "body"_a = message.body,
                     "digest"_a = digest ? "X-Content-Digest: sha-256=" + *digest + "\n" : "",
                     "signature"_a = message.signature.cms_base64);
}

}  // namespace

KimSignature KimSignature::placeholder() {
  std::string bytes(32, '\0');
  std::iota(bytes.begin(), bytes.end(), '\0');
  return {base::crypto::base64_encode(bytes)};
}

KimMessage KimMessage::create(std::string sender, std::string receiver, std::string subject, std::string body) {
  return {.message_id = new_message_id(),
          .sender = {std::move(sender)},
          .receiver = {std::move(receiver)},
          .subject = std::move(subject),
          .create_time = base::stamp::now("Z"),
          .body = std::move(body)};
}

std::string new_message_id() {
  constexpr std::size_t digits = 15;
  return "urn:kiep:msg:" + base::crypto::random_hex(digits / 2 + 1).substr(0, digits);
}

std::string build_kim_envelope_xml(const KimMessage& message) {
  const auto or_else = [](const std::string& text, const std::string& otherwise) {
    return escape_xml(text.empty() ? otherwise : text);
  };
  const std::string reply =
      message.in_reply_to ? "\n    <kiep:InReplyTo>" + escape_xml(*message.in_reply_to) + "</kiep:InReplyTo>" : "";
  std::string attachments;
  for (const KimAttachment& attachment : message.attachments) attachments += attachment_xml(attachment);
  // "]]>" would end the section, so it is spread over two. A reader joins them, and gets the text that was signed.
  const std::string data = base::text::replace_all(build_mime_part(message), "]]>", "]]]]><![CDATA[>");

  return fmt::format(R"(<?xml version="1.0" encoding="UTF-8"?>
<kiep:KIM xmlns:kiep="{host}/kim/KIM" xmlns:kiev="{host}/kim/KIEV">
    <kiep:KIMHeader>
        <kiep:Version>{version}</kiep:Version>
        <kiep:MessageID>{id}</kiep:MessageID>
        <kiep:Sender>{sender}</kiep:Sender>
        <kiep:Receiver>{receiver}</kiep:Receiver>
        <kiep:Subject>{subject}</kiep:Subject>
        <kiep:CreateTime>{time}</kiep:CreateTime>
        <kiep:Priority>{priority}</kiep:Priority>{reply}
    </kiep:KIMHeader>
    <kiep:KIMEnvelope>
        <kiep:KIMEnvelopeHeader>
            <kiep:MessageID>{id}</kiep:MessageID>
            <kiev:DocumentType>{type}</kiev:DocumentType>
            <kiev:DocumentFormat>{format}</kiev:DocumentFormat>
        </kiep:KIMEnvelopeHeader>
        <kiep:KIMEnvelopeBody>{attachments}
        </kiep:KIMEnvelopeBody>
    </kiep:KIMEnvelope>
    <kiep:KIMData><![CDATA[{data}]]></kiep:KIMData>
</kiep:KIM>)",
                     "host"_a = namespace_host, "version"_a = or_else(message.version, "1.0"),
                     "id"_a = escape_xml(message.message_id), "sender"_a = address_xml(message.sender),
                     "receiver"_a = address_xml(message.receiver), "subject"_a = escape_xml(message.subject),
                     "time"_a = or_else(message.create_time, base::stamp::now("Z")),
                     "priority"_a = or_else(message.priority, "normal"), "reply"_a = reply,
                     "type"_a = escape_xml(message.document_type), "format"_a = escape_xml(message.document_format),
                     "attachments"_a = attachments, "data"_a = data);
}

KimMessage build_care_report_kim(const std::string& sender, const std::string& receiver,
                                 const std::string& patient_name, const std::string& insurance_id,
                                 const std::string& care_level, const std::string& insurance_name,
                                 const std::vector<CareReportLine>& lines, const std::string& signature) {
  std::string body = fmt::format(
      "Pflegebericht für {}\nVersicherten-ID: {}\nPflegegrad: {}\nKrankenkasse: {}\n\nErbrachte Leistungen:\n",
      patient_name, insurance_id, care_level, insurance_name);
  for (const CareReportLine& line : lines)
    body += fmt::format("  {} — {} ({} min)\n", line.date, line.service, line.minutes);
  body += "\nMit freundlichen Grüßen\n" + signature;

  const std::string today = base::dates::shown(base::dates::today());
  KimMessage report = KimMessage::create(sender, receiver, fmt::format("Pflegebericht {} vom {}", patient_name, today),
                                         std::move(body));
  report.document_type = "pflegedienst_bericht_1_0";
  return report;
}

}  // namespace business::kim
