#include "base/crypto.h"

#include <fstream>

#include <gtest/gtest.h>

#include "support/bytes.h"
#include "support/data_folder.h"
#include "support/shell.h"

using namespace base::crypto;
using support::bytes;
using support::refusal;

TEST(Crypto, ReadsOnlyTheOneSpellingOfBase64) {
  for (const auto& [plain, text] : {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"\xFB\xFF\xFE", "+//+"}}) {
    EXPECT_EQ(base64_encode(plain), text);
    EXPECT_EQ(base64_decode(text).value(), plain);
  }
  for (const char* text : {"Zg", "Zg=", "Zh==", "Zg==Zg==", "Zm8=\n", "Z*8=", "====", "Z"})
    EXPECT_FALSE(base64_decode(text)) << text;
}

TEST(Crypto, FindsThePemBlockOfALabel) {
  EXPECT_EQ(pem_decode("Text\n-----BEGIN A-----\r\nZm 9v\r\nYg==\n-----END A-----\n-----BEGIN A-----", "A").value(),
            "foob");
  EXPECT_EQ(refusal(pem_decode("-----BEGIN B A-----Zg==-----END B A-----", "A")), "PEM-Block 'A' nicht gefunden");
  EXPECT_EQ(refusal(pem_decode("-----END A----------BEGIN A-----Zg==", "A")), "PEM-Block 'A' nicht abgeschlossen");
  EXPECT_TRUE(refusal(pem_decode("-----BEGIN A-----Zg=-----END A-----", "A")).starts_with("PEM-Base64 ungültig: "));
  EXPECT_TRUE(refusal(pem_decode("\xFF", "A")).starts_with("PEM ist kein UTF-8: "));
}

TEST(Crypto, SealsWithGcmAsPublishedAndNoticesEveryChange) {
  const std::string key(32, '\0'), nonce(12, '\0'), plain(16, '\0');
  const std::string sealed = bytes("cea7403d4d606b6e074ec5d3baf39d18 d0d1c8a799996bf0265b98b5d48ab919");
  EXPECT_EQ(aes_gcm_encrypt(key, nonce, plain).value(), sealed);
  EXPECT_EQ(aes_gcm_encrypt(key, nonce, {}).value(), bytes("530f8afbc74536b9a963b4f1c4cb738b"));
  EXPECT_EQ(aes_gcm_decrypt(key, nonce, sealed).value(), plain);
  support::for_each_damaged(sealed, 50, [&](std::string_view damaged) {
    EXPECT_EQ(aes_gcm_decrypt(key, nonce, damaged).has_value(), damaged == sealed);
  });
  EXPECT_FALSE(aes_gcm_encrypt("short", nonce, plain));
  EXPECT_FALSE(aes_gcm_decrypt(key, "short", sealed));
}

TEST(Crypto, RsaKeysAndSignaturesAreThoseOfOpenssl) {
  const support::DataFolder folder;
  const auto openssl = [&](const std::string& arguments) {
    return support::shell("cd " + folder.path().string() + " && openssl " + arguments + " 2>/dev/null").output;
  };
  const RsaPrivateKey key = RsaPrivateKey::generate().value();
  std::ofstream(folder.path() / "key.pem") << key.pkcs1_pem().value();
  const std::string public_pem = key.public_key().pkcs1_pem().value();
  EXPECT_EQ(public_pem, openssl("rsa -in key.pem -RSAPublicKey_out"));
  EXPECT_EQ(key.sign_sha256("").value(), openssl("dgst -sha256 -sign key.pem /dev/null"));

  const std::string public_der = pem_decode(public_pem, "RSA PUBLIC KEY").value();
  const RsaPublicKey public_key = RsaPublicKey::from_pkcs1(public_der).value();
  EXPECT_EQ(public_key.bits(), 2048u);
  for (const std::string& der : {pem_decode(*key.pkcs1_pem(), "RSA PRIVATE KEY").value(),
                                 openssl("pkcs8 -topk8 -nocrypt -in key.pem -outform DER")})
    EXPECT_TRUE(RsaPrivateKey::from_der(der).value().public_key() == public_key);
  EXPECT_FALSE(RsaPrivateKey::generate(1024)->public_key() == public_key);
  EXPECT_FALSE(RsaPublicKey::from_pkcs1(openssl("rsa -in key.pem -pubout -outform DER")));
  EXPECT_FALSE(RsaPublicKey::from_pkcs1(public_der + "x"));
  EXPECT_FALSE(RsaPrivateKey::from_der(pem_decode(openssl("genpkey -algorithm ed25519"), "PRIVATE KEY").value()));

  // With the exponent 1, "encrypted" bytes would be the plain ones.
  const std::string weak = bytes("30 82 01 08") + public_der.substr(4, 261) + bytes("02 01 01");
  EXPECT_EQ(refusal(RsaPublicKey::from_pkcs1(weak).value().encrypt("x", RsaPublicKey::Padding::pkcs1)),
            "unbrauchbarer Exponent");

  support::for_each_damaged(public_pem, 2000, [&](std::string_view damaged) {
    const auto read = pem_decode(damaged, "RSA PUBLIC KEY").and_then(RsaPublicKey::from_pkcs1);
    EXPECT_TRUE(!read || damaged.size() + 1 >= public_pem.size());
  });
  support::for_each_damaged(public_der, 500, [&](std::string_view damaged) {
    const auto read = RsaPublicKey::from_pkcs1(damaged);
    EXPECT_TRUE(!read || damaged.size() == public_der.size());
    if (read) static_cast<void>(read->encrypt("x", RsaPublicKey::Padding::pkcs1));
  });
}
