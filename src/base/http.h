#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"

namespace base::http {

struct Request {
  std::string method = "GET";
  std::string url;
  std::vector<std::string> headers = {};  // "Name: value"
  std::string body = {};
  std::chrono::milliseconds timeout = std::chrono::seconds(15);
  std::size_t largest_answer = 16 << 20;  // bytes of the body; a server that sends more is cut off
};

struct Response {
  long status = 0;
  std::string body;
  std::string redirect;  // the whole address that a 3xx answer points to
  bool ok() const { return status >= 200 && status <= 299; }
};

// The code of an error where the request went out and nothing came back: the server may have done what it was asked.
inline constexpr int unanswered = -1;

// Sends the request and waits for the answer. An answer with an error status is an answer; only a request that got
// none fails, and one whose answer broke off or was too large: that error's code is the answer's status. Addresses are
// http or https; hosts below ".invalid" exist nowhere and fail at once, without asking the network. Redirects are not
// followed, so no header ever reaches another host.
Result<Response> send(const Request& request);

// The same, following up to ten redirects as far as that is safe: a GET stays a GET and leaves every header but its
// user agent behind when it goes to another server; any other request is only repeated whole, at the same server;
// nothing goes from https to http. A redirect that is not followed is the answer.
Result<Response> send_following(Request request);

// From now on, the requests of the calling thread fail soon after it is asked to stop.
void end_requests_on(std::stop_token stop);
std::stop_token stop_token();

// Empty unless the address is one of the web.
std::string host_of(const std::string& address);

// A status as people read it: "404 Not Found".
std::string status_text(long status);

// The text as one segment of a path or one value of a query.
std::string encode(std::string_view text);

// The address with its query, encoded as forms do it: "…?name=Eva+M%C3%BCller&id=7". No pairs, no "?".
using Query = std::vector<std::pair<std::string, std::string>>;
std::string with_query(std::string address, const Query& query);

// A server's address as somebody typed it, ready for "/path": without blanks around it and slashes at its end.
std::string base_address(std::string_view typed);

}  // namespace base::http
