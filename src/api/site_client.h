#pragma once

#include <cstdint>
#include <string>
#include <tuple>
#include <vector>

#include "base/record.h"
#include "base/result.h"

// The member website. Every request reads the settings anew and waits for its answer; errors are meant for the user.
namespace api::site_client {

// The website also sends the member's preferences, which concern nobody here.
struct SiteMember {
  std::string id;
  std::string name;
  std::string street;
  std::string plz;
  std::string ort;
  std::string email;
  std::string phone;
  std::string organisation;
  std::string status;
  bool email_verified = false;

  static constexpr const char* record_name = "SiteMember";
  static constexpr auto fields() {
    using base::field;
    using enum base::Absent;
    return std::tuple{field("id", &SiteMember::id, defaulted),
                      field("name", &SiteMember::name, defaulted),
                      field("street", &SiteMember::street, defaulted),
                      field("plz", &SiteMember::plz, defaulted),
                      field("ort", &SiteMember::ort, defaulted),
                      field("email", &SiteMember::email, defaulted),
                      field("phone", &SiteMember::phone, defaulted),
                      field("organisation", &SiteMember::organisation, defaulted),
                      field("status", &SiteMember::status, defaulted),
                      field("email_verified", &SiteMember::email_verified, defaulted)};
  }
};

// Somebody else's post that fits one of our own.
struct SiteMatch {
  std::string post_id;  // ours
  std::string match_id;
  std::string title;
  std::string category;
  std::string type;
  std::string location;
  double km = 0;
  std::int64_t created = 0;  // seconds since 1970
  std::string link;

  static constexpr const char* record_name = "SiteMatch";
  static constexpr auto fields() {
    using base::field;
    using enum base::Absent;
    return std::tuple{
        field("post_id", &SiteMatch::post_id, defaulted), field("match_id", &SiteMatch::match_id, defaulted),
        field("title", &SiteMatch::title, defaulted),     field("category", &SiteMatch::category, defaulted),
        field("type", &SiteMatch::type, defaulted),       field("location", &SiteMatch::location, defaulted),
        field("km", &SiteMatch::km, defaulted),           field("created", &SiteMatch::created, defaulted),
        field("link", &SiteMatch::link, defaulted)};
  }
};

std::string site_url();

// Empty while the installation is not connected.
std::string passkey();
base::Result<> set_passkey(const std::string& typed);
base::Result<> disconnect();

std::string status_text(long status);

base::Result<SiteMember> get_me();
base::Result<std::vector<SiteMatch>> get_matches();
// Has a new passkey mailed, and says so. The stored one stays.
base::Result<std::string> token_reset();

// Has the website send an e-mail. This needs the notice board's administrator token, not the passkey.
base::Result<> relay(const std::string& subject, const std::string& text, const std::string& to,
                     const std::string& heading);
base::Result<> send_invoice_reminder(const std::string& to, const std::string& subject, const std::string& text);
base::Result<> send_appointment_reminder(const std::string& to, const std::string& subject, const std::string& text);

}  // namespace api::site_client
