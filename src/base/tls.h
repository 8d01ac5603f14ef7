#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// TLS on a plain TCP connection. Like a request of `base::http`, whatever waits here gives up when its thread is asked
// to stop.
namespace base::tls {

struct Address {
  std::string ip;
  std::uint16_t port = 0;

  std::string text() const;  // "192.0.2.1:80" or "[2001:db8::1]:80"
};

// The host of "host:port".
std::string host_of(std::string_view server);
Result<std::vector<Address>> resolve(std::string_view server);

class Stream {
 public:
  // Only TCP so far. `patience` limits this and every later wait for the peer.
  static Result<Stream> connect(const Address& address, std::chrono::milliseconds patience);
  Stream(Stream&&) noexcept;
  Stream& operator=(Stream&&) noexcept;
  ~Stream();

  // Succeeds only with a peer whose certificate names the host and comes from an authority that the system trusts.
  Result<> handshake(const std::string& host);

  Result<> write(std::string_view bytes);
  // The next bytes; none when the peer has closed, with or without a goodbye.
  Result<std::string> read();

 private:
  struct Parts;
  explicit Stream(std::unique_ptr<Parts> parts);

  std::unique_ptr<Parts> parts_;
};

}  // namespace base::tls
