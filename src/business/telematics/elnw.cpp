#include "business/telematics/elnw.h"

#include <algorithm>
#include <cstdlib>

#include "base/crypto.h"
#include "base/files.h"
#include "base/http.h"
#include "base/json.h"
#include "base/text.h"
#include "business/telematics/patient_care.h"
#include "db/audit_db.h"

namespace business::elnw {
namespace {

using base::fail;
using base::field;
using base::prefixed;
using base::take;

struct PhoneSesItem {
  std::string id;
  std::string consent_text;

  static constexpr const char* record_name = "PhoneSesItem";
  static constexpr auto fields() {
    return std::tuple{field("id", &PhoneSesItem::id), field("consent_text", &PhoneSesItem::consent_text)};
  }
};

struct PhoneSesSignature : PatientConfirmation {
  static constexpr const char* record_name = "PhoneSesSignature";
  static constexpr auto fields() {
    using Own = PhoneSesSignature;
    return std::tuple{
        field<Own, std::string>("name", &Own::name), field<Own, std::string>("confirmed_at", &Own::confirmed_at),
        field<Own, std::string>("method", &Own::method), field<Own, std::string>("consent_text", &Own::consent_text),
        field<Own, bool>("confirmed", &Own::confirmed)};
  }
};

struct PhoneSesReview {
  PhoneSesItem item;
  std::optional<PhoneSesSignature> signature;

  static constexpr const char* record_name = "PhoneSesReview";
  static constexpr auto fields() {
    return std::tuple{field("item", &PhoneSesReview::item), field("signature", &PhoneSesReview::signature)};
  }
};

bool blank(std::string_view text) { return base::text::trim(text).empty(); }

Result<> check(const PatientConfirmation& confirmation) {
  if (blank(confirmation.name)) return fail("Name der pflegebedürftigen Person fehlt");
  if (!confirmation.confirmed) return fail("Patientsbestätigung nicht erfasst – eLNW darf nicht signiert werden");
  if (blank(confirmation.confirmed_at)) return fail("Zeitpunkt der Patientenbestätigung fehlt");
  if (std::count(confirmation_methods.begin(), confirmation_methods.end(), confirmation.method) == 0)
    return fail(fmt::format("Unbekanntes Bestätigungsverfahren '{}' (erlaubt: persoenlich, telefonisch, video)",
                            confirmation.method));
  if (blank(confirmation.consent_text)) return fail("Einwilligungserklärung fehlt");
  return {};
}

// A month's name is an end, too, and stands nowhere in the calendar.
std::optional<base::dates::Date> day_in(const std::string& end) {
  const auto day = base::dates::parse_date(base::text::trim(end));
  return day ? day : base::dates::parse_shown(end);
}

Result<> check(const Elnw& proof) {
  if (blank(proof.period_from) || blank(proof.period_to)) return fail("Bitte Beginn und Ende des Zeitraums angeben.");
  const auto from = day_in(proof.period_from), to = day_in(proof.period_to);
  if (from && to && *to < *from) return fail("Das Ende des Zeitraums liegt vor dem Beginn.");
  if (blank(proof.service_summary)) return fail("Bitte die erbrachten Leistungen angeben.");
  return patient_care::patient(proof.patient_id).map([](const auto&) {});
}

void confirm(Elnw& proof, const PatientConfirmation& confirmation) {
  proof.patient_name = confirmation.name;
  proof.patient_confirmed = true;
  proof.patient_confirmed_at = confirmation.confirmed_at;
  proof.patient_confirmation_method = confirmation.method;
  proof.patient_consent_text = confirmation.consent_text;
  proof.document_hash = hash_document(canonical_text(proof));
}

// For the audit log.
std::string confirmation_of(const Elnw& proof) {
  return fmt::format("{}: {} | {} | {} | {}", proof.id, proof.patient_name, proof.patient_confirmed_at,
                     proof.patient_confirmation_method, proof.patient_consent_text);
}

Result<> sign_as_configured(Elnw& proof, const PatientConfirmation& confirmation) {
  const auto identity = kim_crypto::KimSigningIdentity::configured();
  if (!identity) return fail("KIM-QES-Zertifikat nicht konfiguriert (KX_KIM_CERT_PEM / KX_KIM_KEY_PEM)");
  if (!*identity) return fail(identity->error().text);
  return sign_elnw_with_confirmation(proof, **identity, confirmation);
}

Result<std::vector<PhoneSesReview>> read_reviews(const std::filesystem::path& file) {
  const auto text = base::files::read(file);
  if (!text) return fail("SES-Datei nicht lesbar: " + text.error().text);
  if (base::text::valid(*text) != *text) return fail("SES-Datei nicht lesbar: kein UTF-8");
  if (blank(*text)) return {};
  return prefixed("SES-JSON ungültig: ", base::json::parse_as<std::vector<PhoneSesReview>>(*text));
}

}  // namespace

std::string to_xml(const Elnw& proof) {
  const auto esc = [](std::string_view text) { return base::text::escape_xml(text, base::text::Apostrophe::kept); };
  return fmt::format(R"(<?xml version="1.0" encoding="UTF-8"?>
<eLNW xmlns="urn:kx:elnw:1.0">
  <NachweisID>{}</NachweisID>
  <PatientenID>{}</PatientenID>
  <Zeitraum von="{}" bis="{}"/>
  <Leistungen>{}</Leistungen>
  <DokumentenHash algorithmus="SHA-256">{}</DokumentenHash>
  <PatientenBestaetigung name="{}" bestaetigt="{}" zeitpunkt="{}" verfahren="{}" einwilligung="{}"/>
  <Signatur verfahren="{}" zeitpunkt="{}" zertifikat="{}">{}</Signatur>
  <KIMNachrichtID>{}</KIMNachrichtID>
</eLNW>)",
                     esc(proof.id), proof.patient_id, esc(proof.period_from), esc(proof.period_to),
                     esc(proof.service_summary), esc(proof.document_hash), esc(proof.patient_name),
                     proof.patient_confirmed, esc(proof.patient_confirmed_at), esc(proof.patient_confirmation_method),
                     esc(proof.patient_consent_text), esc(proof.signature_method), esc(proof.signed_at),
                     esc(proof.signer_certificate.value_or("")), esc(proof.signature_value), esc(proof.kim_message_id));
}

Result<> sign_elnw_with_confirmation(Elnw& proof, const kim_crypto::KimSigningIdentity& identity,
                                     const PatientConfirmation& confirmation) {
  if (auto complete = check(confirmation); !complete) return complete;
  confirm(proof, confirmation);
  proof.patient_name = base::text::trim(confirmation.name);
  // The hash is signed as its 64 characters, not as the 32 bytes that they stand for.
  return identity.sign(proof.document_hash).map([&](const kim::KimSignature& signature) {
    proof.signature_method = "QES-CMS-SHA256";
    proof.signature_value = signature.cms_base64;
    proof.signer_certificate = signature.signer_cn;
    proof.signed_at = base::stamp::now();
  });
}

Result<std::string> send_via_kim(const KonnektorAdapter& adapter, Elnw& proof, const std::string& sender,
                                 const std::string& recipient) {
  if (!proof.is_signed()) return fail("eLNW ist nicht signiert");
  const std::string subject = fmt::format("eLNW {} ({} – {})", proof.id, proof.period_from, proof.period_to);
  auto id = adapter.send_kim_message(sender, recipient, subject, to_xml(proof));
  if (id) proof.kim_message_id = *id;
  return id;
}

Result<ElnwDb> open_store() { return prefixed("eLNW-Datenbank nicht verfügbar: ", ElnwDb::open()); }

Result<std::string> issue(const KonnektorAdapter& adapter, Elnw& proof, const PatientConfirmation& confirmation,
                          const std::string& recipient) {
  if (blank(recipient)) return fail("Bitte Empfänger-Telematik-ID angeben.");
  if (const auto complete = check(proof); !complete) return tl::unexpected(complete.error());
  return db::attempt([&] {
    ElnwDb store = take(open_store());
    Elnw sent = proof;
    if (!sent.is_signed()) {
      // Another program, or this one before the clock was set back, may have used the millisecond.
      while (take(store.get(sent.id), "Speichern: ")) sent.id = Elnw::new_id();
      take(sign_as_configured(sent, confirmation), "Signatur: ");
    }
    const std::string sender = ti_abstraction::TiEngine::get_config().value_or(models::ti::TiConfig()).telematik_id;
    if (blank(sender)) throw base::Failure({"Telematik-ID des Pflegedienstes in der TI-Konfiguration fehlt."});
    const auto id = send_via_kim(adapter, sent, sender, recipient);
    if (!id && id.error().code == base::http::unanswered) proof = sent;
    take(id, "KIM-Versand: ");
    const auto saved = store.save(sent);
    return saved ? "" : "Speichern: " + saved.error().text;
  });
}

std::filesystem::path phone_ses_path() {
  const char* named = std::getenv("KX_PHONE_ELNW_FILE");
  return named ? named : "elnw/elnw_review.json";
}

bool is_changed_since_signing(const Elnw& proof) {
  if (!proof.is_signed()) return false;
  const std::string signature = base::crypto::base64_decode(proof.signature_value).value_or("");
  return signature.find(proof.document_hash) == std::string::npos;  // what it signed is inside it
}

Result<TakenOver> sync_phone_ses(ElnwDb& store, const std::filesystem::path& file) {
  return db::attempt([&] {
    TakenOver taken;
    for (auto& [item, signature] : take(read_reviews(file))) {
      if (!signature || !signature->confirmed) continue;
      auto proof = take(store.get(item.id), fmt::format("eLNW '{}' nicht ladbar: ", item.id));
      if (!proof) continue;
      if (proof->is_signed() || !proof->kim_message_id.empty()) {
        ++taken.sent;
        continue;
      }
      if (blank(signature->consent_text)) signature->consent_text = item.consent_text;
      if (blank(signature->name) || blank(signature->confirmed_at) || blank(signature->consent_text)) {
        ++taken.incomplete;
        continue;
      }
      const std::string before = confirmation_of(*proof);
      confirm(*proof, *signature);
      take(store.save(*proof), fmt::format("eLNW '{}' nicht speicherbar: ", item.id));
      if (const std::string now = confirmation_of(*proof); now != before)
        db::log_audit("ses_taken_over", "elnw", proof->patient_id, "phone", before, now);
      ++taken.changed;
    }
    return taken;
  });
}

}  // namespace business::elnw
