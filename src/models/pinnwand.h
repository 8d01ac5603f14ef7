#pragma once

#include <string>
#include <tuple>

#include "base/record.h"

namespace models::pinnwand {

// An offer or a request on the notice board, written here or fetched from its server.
struct PinnwandEntry {
  std::string id;    // "pinn-…" when written here, else the server's
  std::string type;  // "biete" or "suche"
  std::string category;
  std::string title;
  std::string description;
  std::string location;
  std::string contact_name;
  std::string contact_email;
  std::string contact_phone;
  std::string contact_website;
  std::string created_at;  // "2024-05-01T12:00:00.000Z", which sorts as text
  std::string server_id;   // empty until the server has accepted it

  bool operator==(const PinnwandEntry&) const = default;

  static constexpr const char* record_name = "PinnwandEntry";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &PinnwandEntry::id),
                      field("type", &PinnwandEntry::type),
                      field("category", &PinnwandEntry::category),
                      field("title", &PinnwandEntry::title),
                      field("description", &PinnwandEntry::description),
                      field("location", &PinnwandEntry::location),
                      field("contact_name", &PinnwandEntry::contact_name),
                      field("contact_email", &PinnwandEntry::contact_email),
                      field("contact_phone", &PinnwandEntry::contact_phone),
                      field("contact_website", &PinnwandEntry::contact_website),
                      field("created_at", &PinnwandEntry::created_at),
                      field("server_id", &PinnwandEntry::server_id)};
  }
};

}  // namespace models::pinnwand
