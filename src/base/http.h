#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace base::http {

struct Request {
  std::string method = "GET";
  std::string url;
  std::vector<std::string> headers = {};  // "Name: value"
  std::string body = {};
  std::chrono::milliseconds timeout = std::chrono::seconds(15);
};

struct Response {
  long status = 0;
  std::string body;
  bool ok() const { return status >= 200 && status <= 299; }
};

// Sends the request and waits for the answer. An answer with an error status is an answer; only a request that got
// none fails. Hosts below ".invalid" exist nowhere and fail at once, without asking the network.
Result<Response> send(const Request& request);

// From now on, the requests of the calling thread fail soon after it is asked to stop.
void end_requests_on(std::stop_token stop);

// A status as people read it: "404 Not Found".
std::string status_text(long status);

// The text as one segment of a path or one value of a query.
std::string encode(std::string_view text);

}  // namespace base::http
