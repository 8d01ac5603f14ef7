#include "sync/hole_punch.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "service_addresses.h"

namespace syncing::hole_punch {
namespace {

using base::fail;
using base::Result;
using base::tls::Address;
using base::tls::Stream;

constexpr std::size_t longest_line = 2 << 20;
constexpr std::size_t largest_fetch = 64 << 20;

// The protocol cannot escape anything: a bar in a field would forge the next field, a line break the next command.
Result<std::string> line_of(const std::vector<std::string>& fields) {
  for (const std::string& field : fields)
    if (field.find_first_of("|\r\n") != std::string::npos)
      return fail("Ungültiges Zeichen („|“ oder Zeilenumbruch) in den Angaben für den Server");
  return base::text::join(fields, "|");
}

Result<Stream> open(const std::string& server, std::chrono::milliseconds patience) {
  const auto addresses = base::tls::resolve(server);
  if (!addresses) return fail(fmt::format("Ungültige Server-Adresse '{}': {}", server, addresses.error().text));
  std::string why = fmt::format("Server-Adresse '{}' löste zu keiner IP-Adresse auf", server);
  for (const Address& address : *addresses) {
    auto stream = Stream::connect(address, patience);
    if (stream) return stream->handshake(base::tls::host_of(server)).map([&] { return std::move(*stream); });
    why = fmt::format("Server-Verbindung fehlgeschlagen ({}): {}", address.text(), stream.error().text);
  }
  return fail(why);
}

Result<Address> public_address_in(const std::string& answer) {
  const std::vector<std::string> fields = base::text::split(answer, '|');
  if (fields[0] == "ERROR") return fail("Server-Fehler: " + (fields.size() > 1 ? fields[1] : "?"));
  if (fields[0] != "OK" || fields.size() < 3) return fail("Unbekannte Server-Antwort: " + answer);
  const auto port = base::numbers::parse<std::uint16_t>(fields[2]);
  if (!port) return fail("Ungültiger Port in Server-Antwort");
  const auto addresses = base::tls::resolve(fmt::format("{}:{}", fields[1], *port));
  if (!addresses) return fail("Ungültige öffentliche Adresse: " + addresses.error().text);
  if (addresses->empty())
    return fail(fmt::format("Öffentliche Adresse '{}:{}' löste zu keiner IP auf", fields[1], *port));
  base::log::information("[Sync/Punch] TLS-registriert – Öffentliche Adresse: " + addresses->front().text());
  return addresses->front();
}

}  // namespace

RendezvousClient::RendezvousClient(std::string client_id, std::string group, std::string token)
    : servers{service_addresses::rendezvous()},
      client_id_(std::move(client_id)),
      group_(std::move(group)),
      token_(std::move(token)) {}

Result<Address> RendezvousClient::connect() {
  // The port is 0, since nothing listens here.
  const auto registration =
      line_of({"REGISTER", client_id_, "Kestrowandelin-Global", "0", group_, token_, "global", email});
  if (!registration) return tl::unexpected(registration.error());
  Result<Address> registered = fail("Nicht verbunden");
  for (const std::string& server : servers) {
    registered = connect_single(server, *registration);
    if (registered) {
      base::log::information(fmt::format("[Sync/Punch] Verbunden über Cache/Rendezvous '{}'", server));
      break;
    }
    disconnect();
    base::log::information(fmt::format("[Sync/Punch] Server '{}' nicht erreichbar ({}), nächste Adresse", server,
                                       registered.error().text));
  }
  return registered;
}

Result<Address> RendezvousClient::connect_single(const std::string& server, const std::string& registration) {
  auto stream = open(server, patience);
  if (!stream) return tl::unexpected(stream.error());
  stream_.emplace(std::move(*stream));
  return send_cmd(registration).and_then(public_address_in);
}

void RendezvousClient::disconnect() { stream_.reset(); }

Result<std::string> RendezvousClient::offline_store_group(const std::string& ciphertext_b64,
                                                          const std::string& nonce_b64) {
  return line_of({"OFFLINE_STORE_GROUP", ciphertext_b64, nonce_b64})
      .and_then([this](const std::string& line) { return send_cmd(line); })
      .and_then([](const std::string& answer) -> Result<std::string> {
        const std::vector<std::string> fields = base::text::split(answer, '|');
        if (fields[0] == "STORED" && fields.size() > 1) return fields[1];
        if (fields[0] == "REPLAY") return fields[0];
        return fail("Group-Store fehlgeschlagen: " + answer);
      });
}

Result<std::vector<GroupMessage>> RendezvousClient::offline_fetch() {
  if (auto sent = send("OFFLINE_FETCH"); !sent) return tl::unexpected(sent.error());
  std::vector<GroupMessage> messages;
  for (std::size_t received = 0; received <= largest_fetch;) {
    const auto line = read_answer_line();
    if (!line) return tl::unexpected(line.error());
    const std::string_view answer = base::text::trim(*line);
    if (line->empty() || answer == "FETCH_DONE") return messages;
    received += line->size() + sizeof(GroupMessage);
    const std::vector<std::string> fields = base::text::split(answer, '|');
    if (fields[0] == "MESSAGE" && fields.size() >= 5) messages.push_back({fields[1], fields[2], fields[3], fields[4]});
  }
  return fail("Server-Antwort zu groß");
}

Result<> RendezvousClient::send(const std::string& line) {
  if (!stream_)
    if (auto connected = connect(); !connected) return tl::unexpected(connected.error());
  unread_.clear();  // whatever followed the last answer is no answer to this
  return base::prefixed("Senden: ", stream_->write(line + '\n'));
}

Result<std::string> RendezvousClient::send_cmd(const std::string& line) {
  return send(line).and_then([this] { return read_answer_line(); }).map([](const std::string& answer) {
    return std::string(base::text::trim(answer));
  });
}

Result<std::string> RendezvousClient::read_answer_line() {
  std::size_t feed = unread_.find('\n');
  while (feed == std::string::npos && unread_.size() <= longest_line) {
    const auto more = stream_->read();
    if (!more) return more;
    if (more->empty()) break;
    unread_ += *more;
    feed = unread_.find('\n', unread_.size() - more->size());
  }
  const std::string line = unread_.substr(0, feed == std::string::npos ? feed : feed + 1);
  unread_.erase(0, line.size());
  if (line.size() > longest_line) return fail("Server-Antwort zu groß");
  if (base::text::valid(line) != line) return fail("Server-Antwort ist kein gültiges UTF-8");
  return line;
}

}  // namespace syncing::hole_punch
