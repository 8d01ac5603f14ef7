#pragma once

#include <cstdint>
#include <string>
#include <tuple>
#include <vector>

#include "base/http.h"
#include "base/record.h"
#include "base/result.h"

// The operator's notice-board server. Every request reads the settings anew and waits for its answer.
namespace syncing::pinnwand_api {

// The question that the server asks before it accepts posts.
struct CaptchaChallenge {
  std::string question;
  std::string token;

  static constexpr const char* record_name = "CaptchaChallenge";
  static constexpr auto fields() {
    return std::tuple{base::field("question", &CaptchaChallenge::question),
                      base::field("token", &CaptchaChallenge::token)};
  }
};

struct ServerPost {
  std::string id;
  std::string title;
  std::string body;
  std::string category;
  std::string contact;       // an e-mail address
  std::int64_t created = 0;  // seconds since 1970
  std::int64_t expires = 0;
  std::string status;  // "pending" while it waits for a decision
  std::string type;
  std::string location;
  std::string contact_name;
  std::string contact_phone;
  std::string contact_website;

  static constexpr const char* record_name = "ServerPost";
  static constexpr auto fields() {
    using base::field;
    using enum base::Absent;
    return std::tuple{field("id", &ServerPost::id),
                      field("title", &ServerPost::title),
                      field("body", &ServerPost::body),
                      field("category", &ServerPost::category),
                      field("contact", &ServerPost::contact, defaulted),
                      field("created", &ServerPost::created),
                      field("expires", &ServerPost::expires, defaulted),
                      field("status", &ServerPost::status, defaulted),
                      field("type", &ServerPost::type, defaulted),
                      field("location", &ServerPost::location, defaulted),
                      field("contact_name", &ServerPost::contact_name, defaulted),
                      field("contact_phone", &ServerPost::contact_phone, defaulted),
                      field("contact_website", &ServerPost::contact_website, defaulted)};
  }
};

struct NewPost {
  std::string title;
  std::string body;
  std::string category;
  std::string type;
  std::string location;
  std::string contact;
  std::string contact_name;
  std::string contact_phone;
  std::string contact_website;
  std::string website;  // stays empty: only robots fill it in
  std::string captcha_token;
  std::string captcha_answer;

  static constexpr const char* record_name = "NewPost";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("title", &NewPost::title),
                      field("body", &NewPost::body),
                      field("category", &NewPost::category),
                      field("type", &NewPost::type),
                      field("location", &NewPost::location),
                      field("contact", &NewPost::contact),
                      field("contact_name", &NewPost::contact_name),
                      field("contact_phone", &NewPost::contact_phone),
                      field("contact_website", &NewPost::contact_website),
                      field("website", &NewPost::website),
                      field("captcha_token", &NewPost::captcha_token),
                      field("captcha_answer", &NewPost::captcha_answer)};
  }
};

// The address that the configuration holds under the key, or the operator's own where there is none.
std::string address_under(const std::string& key);

std::string server_url();
base::Result<> set_server_url(const std::string& url);
std::string admin_token();
base::Result<> set_admin_token(const std::string& token);

// Sends a request the way the operator's web server wants it, for the website as well. A body is JSON.
base::Result<base::http::Response> client(base::http::Request request);

base::Result<CaptchaChallenge> fetch_captcha();
base::Result<std::vector<ServerPost>> fetch_approved();
// The id of the new post; empty where the server accepted it without naming one.
base::Result<std::string> publish(const NewPost& post);

// These two need the administrator's token. A decision is "approve" or "reject".
base::Result<std::vector<ServerPost>> fetch_all();
base::Result<> moderate(const std::string& post_id, const std::string& decision);

}  // namespace syncing::pinnwand_api
