#include <gtest/gtest.h>

#include "gkv/asn1.h"
#include "gkv/cms_sign.h"
#include "gkv/latin1.h"
#include "support/bytes.h"
#include "support/shell.h"

using namespace gkv::asn1;
using namespace gkv::cms_sign;
using support::bytes;
using support::refusal;

TEST(Latin1, CodesEveryByteAndCountsCharactersUpToAForeignOne) {
  std::string all;
  for (int byte = 0; byte < 256; ++byte) all += static_cast<char>(byte);
  EXPECT_EQ(gkv::latin1::encode(gkv::latin1::decode(all)).value(), all);
  EXPECT_EQ(gkv::latin1::decode(bytes("47 72 FC DF 65 A7")), "Grüße§");
  EXPECT_EQ(refusal(gkv::latin1::encode("ääx€b")),
            "Das Zeichen '€' an Position 3 ist im Zeichensatz ISO-8859-1 nicht darstellbar.");
  EXPECT_FALSE(gkv::latin1::encode("a\xC3"));
}

TEST(Der, WritesTheShortestForms) {
  const std::pair<std::string, const char*> cases[] = {
      {octet(std::string(127, 'x')).substr(0, 2), "04 7F"},
      {octet(std::string(128, 'x')).substr(0, 3), "04 81 80"},
      {octet(std::string(65536, 'x')).substr(0, 5), "04 83 01 00 00"},
      {der_integer(bytes("00")), "02 01 00"},
      {der_integer(bytes("00 00 05")), "02 01 05"},
      {der_integer(bytes("8F 01")), "02 03 00 8F 01"},
      {der_integer(bytes("00 8F")), "02 02 00 8F"},
      {der_oid("2.16.840.1.101.3.4.2.1"), "06 09 60 86 48 01 65 03 04 02 01"},
      {der_oid("1..2.x.3"), "06 02 2A 03"},
      {der_oid("5.1"), "06 00"},
      {signed_attrs_set(std::string(32, '\0')).substr(0, 46),
       "31 4B 30 18 06 09 2A864886F70D010903 31 0B 06 09 2A864886F70D010701 "
       "30 2F 06 09 2A864886F70D010904 31 22 04 20 00"}};
  for (const auto& [written, expected] : cases) EXPECT_EQ(written, bytes(expected)) << expected;
}

TEST(Der, SaysWhatIsWrongWithAnElement) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "Zertifikat fehlt: bei Byte 0 liegt nichts mehr"},
      {"30", "Zertifikat: es fehlt das Längenfeld"},
      {"30 85", "Zertifikat: unzulässige Längencodierung, Einleitungsbyte 0x85 verspricht 5 Längenteile"},
      {"30 82 01", "Zertifikat: das Längenfeld ist abgeschnitten"},
      {"30 84 FFFFFFFF 00", "Zertifikat kürzer als deklariert: 4294967295 Bytes angekündigt, 1 vorhanden"},
      {"30 01 30 00", "Zertifikat kürzer als deklariert: 0 Bytes angekündigt, 0 vorhanden"},
      {"30 00", "Zertifikat trägt keinen tbsCertificate-Block"},
      {"30 08 30 06 A000 0200 3000", "tbsCertificate trägt kein Serial-Zertifikat"},
      {"30 08 30 06 0200 3000 0400", "Issuer trägt keinen X500-Namen"},
      {"30 08 30 06 0200 3000 3000", "(no error)"}};
  for (const auto& [der, expected] : cases) EXPECT_EQ(refusal(identity_from_certificate(bytes(der))), expected);
  EXPECT_EQ(bit_string_inhalt({.inhalt = bytes("00 AB CD")}).value(), bytes("AB CD"));
  EXPECT_EQ(refusal(bit_string_inhalt({.inhalt = bytes("03 AB")})),
            "BIT STRING trägt 3 überflüssige Bits — erwartet wurden null");
}

TEST(Der, ReadsBothFormsOfTime) {
  const std::tuple<std::uint8_t, const char*, const char*> cases[] = {
      {tag::utc_time, "491231235959Z", "2049-12-31 23:59:59"},
      {tag::utc_time, " 500101000000Z", "1950-01-01 00:00:00"},
      {tag::generalized_time, "20510203040506.789Z", "2051-02-03 04:05:06"},
      {tag::utc_time, "4912312359590", ""},
      {tag::generalized_time, "20510231040506Z", ""},
      {tag::generalized_time, "2051", ""},
      {tag::octet_string, "20510203040506Z", ""}};
  for (const auto& [kind, text, expected] : cases)
    EXPECT_EQ(zeit_aus_der({.tag = kind, .inhalt = text}), base::dates::parse_datetime(expected)) << text;
}

TEST(Der, NamesTheSignerOfACertificateAndSurvivesDamagedOnes) {
  const std::string certificate =
      support::shell(
          "openssl req -x509 -newkey ed25519 -nodes -keyout /dev/null -subj /CN=Dienst -set_serial 0x8A01 -outform DER "
          "2>/dev/null")
          .output;
  const SignerIdentity signer = identity_from_certificate(certificate).value();
  EXPECT_EQ(signer.serial, bytes("00 8A 01"));
  EXPECT_EQ(signer.issuer, bytes("30 11 31 0F 30 0D 06 03 55 04 03 0C 06") + "Dienst");

  support::for_each_damaged(certificate, 5000, [&](std::string_view damaged) {
    EXPECT_TRUE(!identity_from_certificate(damaged) || damaged.size() == certificate.size());
    const auto walk = [&](const auto& deeper, const DerElement& element) -> void {
      ASSERT_LE(element.ende(), damaged.size());
      static_cast<void>(std::tuple(zeit_aus_der(element), bit_string_inhalt(element)));
      if (const auto inner = elemente(damaged, element, "Element"))
        for (const DerElement& child : *inner) deeper(deeper, child);
    };
    if (const auto outer = obj(damaged, 0, damaged.size(), "Element")) walk(walk, *outer);
  });
}
