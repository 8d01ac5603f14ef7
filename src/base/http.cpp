#include "base/http.h"

#include <cstdlib>
#include <memory>

#include <curl/curl.h>
#include <fmt/format.h>

#include "base/percent.h"
#include "base/text.h"

namespace base::http {
namespace {

template <auto release>
struct Release {
  template <class Handle>
  void operator()(Handle* handle) const {
    release(handle);
  }
};
using Curl = std::unique_ptr<CURL, Release<curl_easy_cleanup>>;
using Url = std::unique_ptr<CURLU, Release<curl_url_cleanup>>;
using Text = std::unique_ptr<char, Release<curl_free>>;
using Headers = std::unique_ptr<curl_slist, Release<curl_slist_free_all>>;

struct Origin {
  std::string scheme, host, port;
  bool operator==(const Origin&) const = default;
};

Origin origin_of(const std::string& address) {
  const Url url(curl_url());
  if (curl_url_set(url.get(), CURLUPART_URL, address.c_str(), 0) != CURLUE_OK) return {};
  const auto part = [&](CURLUPart which) {
    char* found = nullptr;
    const CURLUcode outcome = curl_url_get(url.get(), which, &found, CURLU_DEFAULT_PORT);
    return outcome == CURLUE_OK ? std::string(Text(found).get()) : std::string();
  };
  return {part(CURLUPART_SCHEME), part(CURLUPART_HOST), part(CURLUPART_PORT)};
}

struct Phrase {
  long status;
  const char* text;
};

constexpr Phrase phrases[] = {{100, "Continue"},
                              {101, "Switching Protocols"},
                              {102, "Processing"},
                              {103, "Early Hints"},
                              {200, "OK"},
                              {201, "Created"},
                              {202, "Accepted"},
                              {203, "Non-Authoritative Information"},
                              {204, "No Content"},
                              {205, "Reset Content"},
                              {206, "Partial Content"},
                              {207, "Multi-Status"},
                              {208, "Already Reported"},
                              {226, "IM Used"},
                              {300, "Multiple Choices"},
                              {301, "Moved Permanently"},
                              {302, "Found"},
                              {303, "See Other"},
                              {304, "Not Modified"},
                              {305, "Use Proxy"},
                              {307, "Temporary Redirect"},
                              {308, "Permanent Redirect"},
                              {400, "Bad Request"},
                              {401, "Unauthorized"},
                              {402, "Payment Required"},
                              {403, "Forbidden"},
                              {404, "Not Found"},
                              {405, "Method Not Allowed"},
                              {406, "Not Acceptable"},
                              {407, "Proxy Authentication Required"},
                              {408, "Request Timeout"},
                              {409, "Conflict"},
                              {410, "Gone"},
                              {411, "Length Required"},
                              {412, "Precondition Failed"},
                              {413, "Payload Too Large"},
                              {414, "URI Too Long"},
                              {415, "Unsupported Media Type"},
                              {416, "Range Not Satisfiable"},
                              {417, "Expectation Failed"},
                              {421, "Misdirected Request"},
                              {422, "Unprocessable Entity"},
                              {423, "Locked"},
                              {424, "Failed Dependency"},
                              {425, "Too Early"},
                              {426, "Upgrade Required"},
                              {428, "Precondition Required"},
                              {429, "Too Many Requests"},
                              {431, "Request Header Fields Too Large"},
                              {451, "Unavailable For Legal Reasons"},
                              {500, "Internal Server Error"},
                              {501, "Not Implemented"},
                              {502, "Bad Gateway"},
                              {503, "Service Unavailable"},
                              {504, "Gateway Timeout"},
                              {505, "HTTP Version Not Supported"},
                              {506, "Variant Also Negotiates"},
                              {507, "Insufficient Storage"},
                              {508, "Loop Detected"},
                              {510, "Not Extended"},
                              {511, "Network Authentication Required"}};

thread_local std::stop_token asked_to_stop;

struct Body {
  std::string& bytes;
  std::size_t largest;
  bool too_large = false;
};

std::size_t append(const char* bytes, std::size_t, std::size_t count, void* target) {
  Body& body = *static_cast<Body*>(target);
  body.too_large = count > body.largest - body.bytes.size();
  if (body.too_large) return 0;
  body.bytes.append(bytes, count);
  return count;
}

}  // namespace

Result<Response> send(const Request& request) {
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
  const Curl curl(ready == CURLE_OK ? curl_easy_init() : nullptr);
  if (!curl) return fail("HTTP nicht verfügbar");
  const std::string host = host_of(request.url);
  if (host.empty()) return fail(fmt::format("Ungültige Adresse: {}", request.url));
  if (host.ends_with(".invalid")) return fail(fmt::format("Kein Server eingerichtet: {}", host));

  Headers headers;
  for (const std::string& header : request.headers) {
    if (header.find_first_of("\r\n") != std::string::npos) return fail("Zeilenumbruch in einer Kopfzeile");
    curl_slist* longer = curl_slist_append(headers.get(), header.c_str());
    static_cast<void>(headers.release());
    headers.reset(longer);
  }
  Response response;
  Body body{response.body, request.largest_answer};
  char reason[CURL_ERROR_SIZE] = "";
  const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(curl.get(), option, value); };
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
  set(CURLOPT_HTTPHEADER, headers.get());
  if (!request.body.empty() || request.method == "POST") {
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
    set(CURLOPT_POSTFIELDS, request.body.c_str());
  }
  set(CURLOPT_TIMEOUT_MS, static_cast<long>(request.timeout.count()));
  if (const char* authorities = std::getenv("SSL_CERT_FILE")) set(CURLOPT_CAINFO, authorities);  // as OpenSSL does
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_NOPROGRESS, 0L);
  set(
      CURLOPT_XFERINFOFUNCTION,
      +[](void*, curl_off_t, curl_off_t, curl_off_t, curl_off_t) -> int { return asked_to_stop.stop_requested(); });
  set(CURLOPT_QUICK_EXIT, 1L);  // else looking up a name goes on when the request has long ended
  set(CURLOPT_ERRORBUFFER, &reason[0]);
  set(CURLOPT_WRITEFUNCTION, append);
  set(CURLOPT_WRITEDATA, &body);
  const CURLcode outcome = curl_easy_perform(curl.get());
  curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &response.status);
  long sent = 0;
  curl_easy_getinfo(curl.get(), CURLINFO_REQUEST_SIZE, &sent);
  const int begun = response.status >= 200 ? static_cast<int>(response.status)  // 1xx only announces an answer
                    : sent > 0             ? unanswered
                                           : 0;
  if (body.too_large) return fail(fmt::format("Antwort größer als {} Bytes", body.largest), begun);
  if (outcome != CURLE_OK) return fail(*reason ? reason : curl_easy_strerror(outcome), begun);
  const char* redirect = nullptr;
  curl_easy_getinfo(curl.get(), CURLINFO_REDIRECT_URL, &redirect);
  if (redirect) response.redirect = redirect;
  return response;
}

Result<Response> send_following(Request request) {
  using namespace std::chrono;
  const auto deadline = steady_clock::now() + request.timeout;
  for (int followed = 0;; ++followed) {
    Result<Response> answer = send(request);
    if (!answer || answer->redirect.empty() || followed == 10) return answer;
    const Origin from = origin_of(request.url), to = origin_of(answer->redirect);
    const bool repeat_whole = answer->status == 307 || answer->status == 308;
    if (from.scheme == "https" && to.scheme != "https") return answer;
    if (request.method != "GET" && !(repeat_whole && to == from)) return answer;
    if (to != from)
      std::erase_if(request.headers, [](const std::string& header) { return !header.starts_with("User-Agent:"); });
    request.url = answer->redirect;
    request.timeout = std::max(1ms, duration_cast<milliseconds>(deadline - steady_clock::now()));
  }
}

void end_requests_on(std::stop_token stop) { asked_to_stop = std::move(stop); }
std::stop_token stop_token() { return asked_to_stop; }

std::string host_of(const std::string& address) {
  const Origin origin = origin_of(address);
  return origin.scheme == "http" || origin.scheme == "https" ? origin.host : "";
}

std::string status_text(long status) {
  for (const Phrase& phrase : phrases)
    if (phrase.status == status) return fmt::format("{} {}", status, phrase.text);
  return fmt::format("{} <unknown status code>", status);
}

std::string encode(std::string_view text) { return percent::encode(text); }

std::string with_query(std::string address, const Query& query) {
  char separator = '?';
  for (const auto& [name, value] : query)
    address += std::exchange(separator, '&') + percent::encode_with_plus(name) + '=' + percent::encode_with_plus(value);
  return address;
}

std::string base_address(std::string_view typed) {
  typed = text::trim(typed);
  return std::string(typed.substr(0, typed.find_last_not_of('/') + 1));
}

}  // namespace base::http
