#include "base/refusal.h"

#include <algorithm>
#include <array>

#include "base/json.h"
#include "base/text.h"

namespace base {
namespace {

using json::Json;
using json::member;
using json::text_of;

// An answer that all went well may say so: no error, or the error 0.
bool is_error(const Json& said) { return !said.empty() && said != false && said != 0 && said != ""; }

std::string first_of(std::initializer_list<std::string> reasons) {
  for (const std::string& reason : reasons)
    if (!text::trim(reason).empty()) return reason;
  return without_reason;
}

// In words, or as the status that the answer itself should have had.
bool is_refusing(const Json& status) {
  constexpr std::array words{"error", "fail", "failed", "rejected", "denied"};
  if (status.is_string()) return std::ranges::count(words, text::lower(text::trim(status.get<std::string>()))) > 0;
  return status.is_number() && status >= 400 && status <= 599;
}

std::optional<std::string> refusal_in_json(const Json& said) {
  if (text_of(said, "resourceType") == "OperationOutcome" && member(said, "issue").is_array())
    for (const Json& issue : member(said, "issue"))
      if (const std::string severity = text_of(issue, "severity"); severity == "error" || severity == "fatal")
        return first_of(
            {text_of(issue, "diagnostics"), text_of(member(issue, "details"), "text"), text_of(issue, "code")});
  const Json& errors = member(said, "errors");
  const Json& error = errors.is_array() && !errors.empty() ? errors[0] : member(said, "error");
  constexpr std::array consents{"success", "ok", "accepted", "valid", "verified"};
  const bool denies = said == false ||  // some answer with nothing else
                      std::ranges::any_of(consents, [&](const char* name) { return member(said, name) == false; });
  if (!is_error(error) && !is_error(errors) && !denies && !is_refusing(member(said, "status"))) return std::nullopt;
  return first_of({error.is_string() ? error.get<std::string>() : "", text_of(error, "message"),
                   text_of(said, "message"), text_of(said, "reason"), text_of(said, "detail"), text_of(said, "title")});
}

std::optional<std::string> refusal_in_text(const std::string& said) {
  const std::string read = text::lower(said);
  if (read.find("<html") != read.npos || read.find("<!doctype html") != read.npos)
    return "eine Webseite statt einer Quittung";  // a proxy's login, or a wrong address
  const bool is_soap_fault = read.find(":fault>") != read.npos || read.find("</fault>") != read.npos;
  // An XML document, with or without its declaration, that is nothing but an error.
  const std::string root = read.substr(read.starts_with("<?") ? std::min(read.find('<', 1), read.size()) : 0);
  const bool is_error_document = root.starts_with("<error>") || root.starts_with("<error ");
  if (read.starts_with("error") || read.starts_with("fehler") || is_soap_fault || is_error_document) return said;
  return std::nullopt;
}

}  // namespace

std::optional<std::string> refusal_in(std::string_view answer) {
  std::string said = text::valid(answer);  // a refusal may be written in Latin-1, which no JSON is
  if (said.starts_with("\uFEFF")) said.erase(0, 3);
  const auto parsed = json::parse(said);
  auto reason = parsed && !parsed->is_string()
                    ? refusal_in_json(*parsed)
                    : refusal_in_text(std::string(text::trim(parsed ? parsed->get<std::string>() : said)));
  constexpr std::size_t enough = 300;
  if (reason) reason = text::first(text::valid(*reason), enough);
  return reason;
}

}  // namespace base
