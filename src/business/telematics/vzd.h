#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

// The directory service, which knows who has which Telematik-ID.
namespace business::vzd {

struct VzdEntry {
  std::string telematik_id;
  std::string display_name;
  std::string organization;
  std::string domain_id;
  std::string entry_type;
  std::string street;
  std::string postal_code;
  std::string city;
};

class VzdClient {
 public:
  static base::Result<VzdClient> create(std::string_view base_url);

  // The entry with exactly that id.
  base::Result<std::optional<VzdEntry>> lookup(const std::string& telematik_id) const;

 private:
  explicit VzdClient(std::string base_url) : base_url_(std::move(base_url)) {}

  std::string base_url_;
};

}  // namespace business::vzd
