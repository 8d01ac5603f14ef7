#pragma once

#include <array>
#include <filesystem>
#include <string>

#include "base/stamp.h"
#include "business/telematics/kim_crypto.h"
#include "business/telematics/ti_abstraction.h"
#include "db/elnw_db.h"

// The way of a proof of service: the patient confirms it, the care service signs it, the insurer gets it by KIM.
namespace business::elnw {

using base::Result;
using db::elnw_db::ElnwDb;
using models::elnw::canonical_text;
using models::elnw::Elnw;
using models::elnw::hash_document;
using ti_abstraction::KonnektorAdapter;

inline constexpr std::array confirmation_methods{"persoenlich", "telefonisch", "video"};

// The patient's simple electronic signature.
struct PatientConfirmation {
  std::string name;
  bool confirmed = false;
  std::string confirmed_at = base::stamp::now();
  std::string method = confirmation_methods[0];
  std::string consent_text =
      "Ich bestätige, dass die aufgeführten Leistungen im angegebenen Zeitraum erbracht wurden und stimme der "
      "Übermittlung des Leistungsnachweises an meine Pflegekasse zu.";
};

std::string to_xml(const Elnw& proof);

// Takes a complete confirmation into the proof and its hash, and signs the hash.
Result<> sign_elnw_with_confirmation(Elnw& proof, const kim_crypto::KimSigningIdentity& identity,
                                     const PatientConfirmation& confirmation);
// Gives the message's id, which the proof has too from then on.
Result<std::string> send_via_kim(const KonnektorAdapter& adapter, Elnw& proof, const std::string& sender,
                                 const std::string& recipient);

Result<ElnwDb> open_store();

// The whole way for a new proof of a stored patient, with the configured certificate and Telematik-ID. Only what was
// sent is stored. An error names its step. A proof that may have arrived comes back signed, and is sent as it is when
// it is issued again. The text is what went wrong once it had been sent, and empty where all went well.
Result<std::string> issue(const KonnektorAdapter& adapter, Elnw& proof, const PatientConfirmation& confirmation,
                          const std::string& recipient);

// The file into which a phone writes confirmations, and taking them into the stored drafts, which get a new hash. The
// audit log keeps what they said before. What was signed or sent stays as the insurer knows it.
std::filesystem::path phone_ses_path();
struct TakenOver {
  int changed = 0;     // drafts
  int sent = 0;        // confirmations of what was sent already
  int incomplete = 0;  // confirmations without name, time or consent, which nobody could sign
};
Result<TakenOver> sync_phone_ses(ElnwDb& store, const std::filesystem::path& file);

// Whether the signature belongs to what the proof said earlier.
bool is_changed_since_signing(const Elnw& proof);

}  // namespace business::elnw
