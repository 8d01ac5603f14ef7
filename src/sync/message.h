#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/enums.h"
#include "base/record.h"

// What installations send each other, as JSON inside the encryption. Times in numbers are seconds since 1970.
namespace syncing::message {

// A payer without its notes and agreement terms, which stay at home.
struct PayerData {
  std::int64_t id = 0;  // the publisher's own; it says nothing elsewhere
  std::string name;
  std::string ik_number;
  std::string art;
  std::optional<std::string> address;
  std::optional<std::string> postal_code;
  std::optional<std::string> city;
  std::optional<std::string> contact_person;
  std::optional<std::string> contact_email;
  std::optional<std::string> contact_phone;
  std::optional<std::string> contract_number;
  std::optional<std::string> billing_address;
  std::optional<std::string> billing_postal_code;
  std::optional<std::string> billing_city;
  bool active = false;
  std::string created_at;
  std::string updated_at;

  static constexpr const char* record_name = "PayerData";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &PayerData::id),
                      field("name", &PayerData::name),
                      field("ik_number", &PayerData::ik_number),
                      field("art", &PayerData::art),
                      field("address", &PayerData::address),
                      field("postal_code", &PayerData::postal_code),
                      field("city", &PayerData::city),
                      field("contact_person", &PayerData::contact_person),
                      field("contact_email", &PayerData::contact_email),
                      field("contact_phone", &PayerData::contact_phone),
                      field("contract_number", &PayerData::contract_number),
                      field("billing_address", &PayerData::billing_address),
                      field("billing_postal_code", &PayerData::billing_postal_code),
                      field("billing_city", &PayerData::billing_city),
                      field("active", &PayerData::active),
                      field("created_at", &PayerData::created_at),
                      field("updated_at", &PayerData::updated_at)};
  }
};

enum class PinnwandSyncAction { FullSync, Incremental };
constexpr auto table_of(PinnwandSyncAction) {
  using Row = base::enums::Row<PinnwandSyncAction>;
  return std::array{Row{PinnwandSyncAction::FullSync, "full_sync", "full_sync"},
                    Row{PinnwandSyncAction::Incremental, "incremental", "incremental"}};
}

struct PayerSyncPayload {
  std::vector<PayerData> payers;
  PinnwandSyncAction action = PinnwandSyncAction::Incremental;
  std::int64_t timestamp = 0;

  static constexpr const char* record_name = "PayerSyncPayload";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("payers", &PayerSyncPayload::payers), field("action", &PayerSyncPayload::action),
                      field("timestamp", &PayerSyncPayload::timestamp)};
  }
};

struct KeyRotationPayload {
  std::string new_key_id;
  std::string new_key_b64;
  std::string old_key_id;
  std::string rotated_by;
  std::int64_t rotated_at = 0;

  static constexpr const char* record_name = "KeyRotationPayload";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{
        field("new_key_id", &KeyRotationPayload::new_key_id), field("new_key_b64", &KeyRotationPayload::new_key_b64),
        field("old_key_id", &KeyRotationPayload::old_key_id), field("rotated_by", &KeyRotationPayload::rotated_by),
        field("rotated_at", &KeyRotationPayload::rotated_at)};
  }
};

}  // namespace syncing::message
