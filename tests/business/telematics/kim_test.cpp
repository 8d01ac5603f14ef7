#include "business/telematics/kim.h"

#include <gtest/gtest.h>

#include "business/telematics/elnw.h"
#include "business/telematics/kim_crypto.h"
#include "business/telematics/ti_texts.h"
#include "support/certificates.h"
#include "support/data_folder.h"
#include "support/telematics.h"

namespace {

using namespace business;
using kim_crypto::KimSigningIdentity;
using support::KimCertificate;
using support::refusal;

TEST(KimEnvelope, HasTheFormThatGatewaysRead) {
  auto message = kim::KimMessage::create("1&", "2", "<it's>", "a\nb");
  EXPECT_EQ(message.message_id.size(), 28U);
  EXPECT_NE(message.message_id, kim::new_message_id()) << "a gateway would drop the second one";
  message.message_id = "urn:kiep:msg:000000003c3d001";
  message.create_time = "T";
  message.version = "";
  message.sender.name = "A & B";
  message.in_reply_to = "r";
  message.attachments = {{"a.txt", "text/plain", "hi"}};
  const std::string envelope = kim::build_kim_envelope_xml(message);
  EXPECT_EQ(envelope.substr(envelope.find("/kim/KIEV")), R"(/kim/KIEV">
    <kiep:KIMHeader>
        <kiep:Version>1.0</kiep:Version>
        <kiep:MessageID>urn:kiep:msg:000000003c3d001</kiep:MessageID>
        <kiep:Sender><kiep:Address><kiev:TelematikID>1&amp;</kiev:TelematikID><kiev:Name>A &amp; B</kiev:Name></kiep:Address></kiep:Sender>
        <kiep:Receiver><kiep:Address><kiev:TelematikID>2</kiev:TelematikID></kiep:Address></kiep:Receiver>
        <kiep:Subject>&lt;it&apos;s&gt;</kiep:Subject>
        <kiep:CreateTime>T</kiep:CreateTime>
        <kiep:Priority>normal</kiep:Priority>
    <kiep:InReplyTo>r</kiep:InReplyTo>
    </kiep:KIMHeader>
    <kiep:KIMEnvelope>
        <kiep:KIMEnvelopeHeader>
            <kiep:MessageID>urn:kiep:msg:000000003c3d001</kiep:MessageID>
            <kiev:DocumentType>general_textnachricht_1_0</kiev:DocumentType>
            <kiev:DocumentFormat>text_plain</kiev:DocumentFormat>
        </kiep:KIMEnvelopeHeader>
        <kiep:KIMEnvelopeBody>
        <kiep:KIMEnvelopeAttachment>
            <kiev:Filename>a.txt</kiev:Filename>
            <kiev:MimeType>text/plain</kiev:MimeType>
            <kiep:Data encoding="base64">aGk=</kiep:Data>
        </kiep:KIMEnvelopeAttachment>
        </kiep:KIMEnvelopeBody>
    </kiep:KIMEnvelope>
    <kiep:KIMData><![CDATA[Content-Type: multipart/signed; protocol="application/pkcs7-signature"; micalg=sha-256;
 boundary="kiep-urnkiepmsg000000003c3d001"

--kiep-urnkiepmsg000000003c3d001
Content-Type: text/plain; charset=utf-8
Content-Transfer-Encoding: 8bit

a
b
--kiep-urnkiepmsg000000003c3d001
Content-Type: application/pkcs7-signature
Content-Transfer-Encoding: base64

AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8=
--kiep-urnkiepmsg000000003c3d001--]]></kiep:KIMData>
</kiep:KIM>)");
}

TEST(KimIdentity, LoadsAKeyInEitherFormWithItsOwnCertificateOnly) {
  const support::DataFolder folder;
  const KimCertificate own(folder.path() / "own", "/O=Ohne Namen");
  const KimCertificate other(folder.path() / "other");
  const KimCertificate curved(folder.path() / "curved", "/CN=x", "-newkey ec -pkeyopt ec_paramgen_curve:P-256");
  const auto key_as = [&](const std::string& command) {
    return support::shell(fmt::format("openssl {} -in {} 2>/dev/null", command, own.key)).output;
  };
  const std::string certificate = base::files::read(own.certificate).value();

  const auto identity = KimSigningIdentity::from_pem(certificate, key_as("rsa -traditional")).value();
  EXPECT_EQ(identity.subject_cn(), std::nullopt);
  EXPECT_EQ(own.verified(identity.sign("").value().cms_base64), "");
  EXPECT_EQ(refusal(KimSigningIdentity::from_pem(certificate, key_as("pkcs8 -topk8 -passout pass:x"))),
            "PEM-Block 'RSA PRIVATE KEY' nicht gefunden");
  for (const std::string& foreign : {other.certificate, curved.certificate})
    EXPECT_EQ(refusal(KimSigningIdentity::from_pem_files(foreign, own.key)),
              "Zertifikat und privater Schlüssel gehören nicht zusammen.");
  EXPECT_TRUE(refusal(KimSigningIdentity::from_pem_files(own.certificate, curved.key))
                  .starts_with("Privater Schlüssel nicht lesbar"));
  EXPECT_TRUE(refusal(KimSigningIdentity::from_pem_files(own.certificate, "fehlt")).starts_with("Schlüssel fehlt: "));
  EXPECT_TRUE(
      refusal(KimSigningIdentity::from_pem("-----BEGIN CERTIFICATE-----MAA=-----END CERTIFICATE-----", key_as("pkey")))
          .starts_with("Zertifikat nicht lesbar: "));
}

TEST(KimIdentity, IsReadyWhileItsCertificateIsValid) {
  using Level = ti_texts::Readiness::Level;
  const support::DataFolder folder;
  const KimCertificate own(folder.path() / "own");
  const std::string printed =
      support::shell("openssl x509 -noout -enddate -dateopt iso_8601 -in " + own.certificate).output;
  const auto end = base::dates::parse_instant(printed.substr(9, 10) + "T" + printed.substr(20, 9)).value();
  const std::string day = base::dates::shown(*base::dates::parse_date(printed.substr(9, 10)));

  EXPECT_EQ(ti_texts::signature_readiness(end).text,
            "KIM-QES: QES konfiguriert & lesbar (CN: Pflege & Co, gültig bis " + day + ")");
  const auto later = ti_texts::signature_readiness(end + std::chrono::seconds(1));
  EXPECT_EQ(later.text, "KIM-QES: QES ABGELAUFEN am " + day + " (CN: Pflege & Co) — neues Zertifikat nötig");
  EXPECT_EQ(later.level, Level::broken);
  const auto earlier = ti_texts::signature_readiness(base::dates::now_utc() - std::chrono::hours(1));
  EXPECT_EQ(earlier.text,
            "KIM-QES: QES gilt erst ab " + base::dates::shown(base::dates::today()) + " (CN: Pflege & Co)");
  EXPECT_EQ(earlier.level, Level::broken);
  setenv("KX_KIM_KEY_PEM", "", 1);
  EXPECT_EQ(ti_texts::signature_readiness().level, Level::broken);
  unsetenv("KX_KIM_KEY_PEM");
  EXPECT_EQ(ti_texts::signature_readiness().level, Level::missing);
}

TEST(Elnw, IsHashedAndWrittenAsInsurersExpect) {
  auto proof = elnw::Elnw::create(-5, "2026-03-01", "Ende \"März\"", "a|b <it's> &amp;");
  EXPECT_EQ(proof.document_hash,
            base::crypto::sha256_hex("eLNW|patient=-5|zeitraum=2026-03-01..Ende \"März\"|patienten_bestaetigung=nein|"
                                     "bestaetigt_am=|verfahren=|einwilligung=|leistungen=a|b <it's> &amp;"));
  EXPECT_EQ(proof.id.size(), 22U);
  std::set<std::string> ids;
  for (int made = 0; made < 20; ++made) ids.insert(elnw::Elnw::new_id());
  EXPECT_EQ(ids.size(), 20U);
  proof = {"i", -5, "v", "\"b\"", "<it's> &amp;", "h", "n", true, "z", "m", "e", "sm", "sv", std::nullopt, "sz", "k"};
  EXPECT_EQ(elnw::to_xml(proof), R"(<?xml version="1.0" encoding="UTF-8"?>
<eLNW xmlns="urn:kx:elnw:1.0">
  <NachweisID>i</NachweisID>
  <PatientenID>-5</PatientenID>
  <Zeitraum von="v" bis="&quot;b&quot;"/>
  <Leistungen>&lt;it's&gt; &amp;amp;</Leistungen>
  <DokumentenHash algorithmus="SHA-256">h</DokumentenHash>
  <PatientenBestaetigung name="n" bestaetigt="true" zeitpunkt="z" verfahren="m" einwilligung="e"/>
  <Signatur verfahren="sm" zeitpunkt="sz" zertifikat="">sv</Signatur>
  <KIMNachrichtID>k</KIMNachrichtID>
</eLNW>)");
}

TEST(Elnw, IsNotSignedOrSentWithoutAWholeConfirmation) {
  const support::DataFolder folder;
  const KimCertificate own(folder.path() / "own");
  const auto identity = KimSigningIdentity::from_pem_files(own.certificate, own.key).value();
  const auto fresh = elnw::Elnw::create(1, "", "", "");
  auto proof = fresh;
  const std::pair<elnw::PatientConfirmation, std::string> cases[] = {
      {{" ", false, "", "", ""}, "Name der pflegebedürftigen Person fehlt"},
      {{"Eva", false, "", "", ""}, "Patientsbestätigung nicht erfasst – eLNW darf nicht signiert werden"},
      {{"Eva", true, " ", "", ""}, "Zeitpunkt der Patientenbestätigung fehlt"},
      {{"Eva", true, "z", "Video", ""},
       "Unbekanntes Bestätigungsverfahren 'Video' (erlaubt: persoenlich, telefonisch, video)"},
      {{"Eva", true, "z", "video", " "}, "Einwilligungserklärung fehlt"}};
  for (const auto& [confirmation, error] : cases)
    EXPECT_EQ(refusal(elnw::sign_elnw_with_confirmation(proof, identity, confirmation)), error);
  EXPECT_EQ(proof, fresh);
  EXPECT_EQ(refusal(elnw::send_via_kim(*ti_abstraction::load_adapter().value(), proof, "a", "b")),
            "eLNW ist nicht signiert");
}

TEST(Elnw, TakesConfirmationsFromAPhoneIntoAnOlderTable) {
  const support::DataFolder folder;
  ASSERT_TRUE(elnw::ElnwDb::open());
  folder.database().exec("ALTER TABLE elnw_nachweise DROP COLUMN patient_consent_text");
  auto store = elnw::ElnwDb::open().value();
  const elnw::Elnw untouched{.id = "b", .patient_id = 1, .period_from = "2026-10"};
  base::take(store.save({.id = "a", .patient_id = 1, .period_from = "2026-09", .signature_value = "alt"}));
  base::take(store.save(untouched));
  const elnw::Elnw sent{.id = "d", .patient_id = 2, .kim_message_id = "m-1"};
  base::take(store.save(sent));
  const auto take_over = [&](const std::string& text) {
    base::take(base::files::write(folder.path() / "review.json", text));
    return elnw::sync_phone_ses(store, folder.path() / "review.json").map([](const elnw::TakenOver& taken) {
      return fmt::format("{}, without {}, sent {}", taken.changed, taken.incomplete, taken.sent);
    });
  };
  const auto review = [](const char* id, bool confirmed, const char* name = "Eva") {
    return fmt::format(R"({{"item":{{"id":"{}","consent_text":"Wortlaut"}},"signature":{{"name":"{}",
        "confirmed_at":"z","method":"app","consent_text":" ","confirmed":{}}}}})",
                       id, name, confirmed);
  };
  EXPECT_TRUE(refusal(elnw::sync_phone_ses(store, "")).starts_with("SES-Datei nicht lesbar: "));
  EXPECT_EQ(take_over(" \n"), "0, without 0, sent 0");
  EXPECT_EQ(refusal(take_over("[" + review("b", true) + R"(,{"item":{"id":"a"}}])")),
            "SES-JSON ungültig: item: missing field `consent_text`");
  EXPECT_EQ(take_over(fmt::format(R"([{},{},{},{},{},{{"item":{{"id":"b","consent_text":""}}}}])", review("a", true),
                                  review("b", false), review("b", true, " "), review("c", true), review("d", true))),
            "1, without 1, sent 1");

  const auto proofs = store.list_by_patient(1).value();
  EXPECT_EQ(proofs.at(0), untouched);
  EXPECT_EQ(store.get("d").value(), sent);
  EXPECT_EQ(proofs.at(1).signature_value, "alt");
  EXPECT_EQ(proofs.at(1).document_hash,
            base::crypto::sha256_hex("eLNW|patient=1|zeitraum=2026-09..|patienten_bestaetigung=ja|bestaetigt_am=z|"
                                     "verfahren=app|einwilligung=Wortlaut|leistungen="));
}

}  // namespace
