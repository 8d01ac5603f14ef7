#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/tls.h"

// The operator's rendezvous server, which keeps a group's messages for those who are not online. It speaks lines of
// fields between "|", over TLS. Every call waits for the server.
namespace syncing::hole_punch {

struct GroupMessage {
  std::string id;
  std::string sender;
  std::string ciphertext_b64;
  std::string nonce_b64;
};

class RendezvousClient {
 public:
  RendezvousClient(std::string client_id, std::string group, std::string token);

  std::vector<std::string> servers;  // "host:port", tried in order
  std::string email;
  std::chrono::milliseconds patience = std::chrono::seconds(10);

  // Registers in the group, at the first server that accepts; the address under which that server sees us.
  base::Result<base::tls::Address> connect();
  void disconnect();

  // These two connect where that has not happened. The id of the message, or "REPLAY" when the server had it already.
  base::Result<std::string> offline_store_group(const std::string& ciphertext_b64, const std::string& nonce_b64);
  base::Result<std::vector<GroupMessage>> offline_fetch();

 private:
  base::Result<base::tls::Address> connect_single(const std::string& server, const std::string& registration);
  base::Result<> send(const std::string& line);
  // For commands that are answered by one line; that line, trimmed.
  base::Result<std::string> send_cmd(const std::string& line);
  // With its line feed; empty at the end of the stream.
  base::Result<std::string> read_answer_line();

  std::string client_id_;
  std::string group_;
  std::string token_;
  std::optional<base::tls::Stream> stream_;
  std::string unread_;
};

}  // namespace syncing::hole_punch
