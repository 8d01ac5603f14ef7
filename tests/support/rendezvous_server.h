#pragma once

#include <arpa/inet.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include <fmt/format.h>
#include <openssl/ssl.h>

namespace support {

// A rendezvous server on this machine, which the program under test uses and trusts. It keeps what is stored and
// hands it to whoever fetches, unless it was told another answer.
class RendezvousServer {
 public:
  explicit RendezvousServer(const std::filesystem::path& folder, const std::string& certified = "IP:127.0.0.1") {
    signal(SIGPIPE, SIG_IGN);
    const std::string pem = (folder / "rendezvous.pem").string(), key = (folder / "rendezvous.key").string();
    const std::string make = fmt::format(
        "openssl req -x509 -newkey ed25519 -nodes -subj /CN=test -addext subjectAltName={} -out '{}' -keyout '{}' "
        "2>/dev/null",
        certified, pem, key);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    auto* name = reinterpret_cast<sockaddr*>(&address);
    if (system(make.c_str()) != 0 || !SSL_CTX_use_certificate_file(context_.get(), pem.c_str(), SSL_FILETYPE_PEM) ||
        !SSL_CTX_use_PrivateKey_file(context_.get(), key.c_str(), SSL_FILETYPE_PEM) ||
        bind(listener_, name, size) != 0 || listen(listener_, 16) != 0 || getsockname(listener_, name, &size) != 0)
      abort();
    port_ = ntohs(address.sin_port);
    setenv("SSL_CERT_FILE", pem.c_str(), 1);
    setenv("KX_RENDEZVOUS_SERVER", fmt::format("127.0.0.1:{}", port_).c_str(), 1);
    thread_ = std::thread([this] { serve(); });
  }
  ~RendezvousServer() {
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
    close(listener_);
  }

  int port() const { return port_; }
  // These very bytes for a command word. After bytes that do not end a line, it hangs up without a goodbye.
  void answer(const std::string& command, const std::string& bytes) {
    const std::lock_guard lock(guard_);
    answers_[command] = bytes;
  }
  // "ciphertext|nonce", as if somebody had stored it.
  void keep(const std::string& message) {
    const std::lock_guard lock(guard_);
    kept_.push_back(message);
  }
  std::vector<std::string> lines() const {
    const std::lock_guard lock(guard_);
    return lines_;
  }
  // Nothing is answered as long as this lock is held.
  std::unique_lock<std::mutex> hold_back() const { return std::unique_lock(guard_); }

 private:
  std::string reply_to(const std::string& line) {
    const std::lock_guard lock(guard_);
    lines_.push_back(line);
    const std::string command = line.substr(0, line.find('|'));
    if (answers_.contains(command)) return answers_[command];
    if (command == "REGISTER") return "OK|192.0.2.7|4711\r\n";
    if (command == "OFFLINE_STORE_GROUP") {
      kept_.push_back(line.substr(command.size() + 1));
      return fmt::format("STORED|m{}\n", kept_.size());
    }
    std::string all;
    for (std::size_t at = 0; at < kept_.size(); ++at) all += fmt::format("MESSAGE|m{}|x|{}\n", at + 1, kept_[at]);
    return all + "FETCH_DONE\n";
  }

  void serve() {
    for (int peer; (peer = accept(listener_, nullptr, nullptr)) >= 0; close(peer)) {
      const std::unique_ptr<SSL, void (*)(SSL*)> ssl(SSL_new(context_.get()), SSL_free);
      if (!SSL_set_fd(ssl.get(), peer) || SSL_accept(ssl.get()) != 1) continue;
      std::string line;
      for (char byte; SSL_read(ssl.get(), &byte, 1) == 1;) {
        if (byte != '\n') {
          line += byte;
          continue;
        }
        const std::string reply = reply_to(std::exchange(line, ""));
        if (!reply.empty()) SSL_write(ssl.get(), reply.data(), static_cast<int>(reply.size()));
        if (!reply.ends_with('\n')) break;
      }
    }
  }

  std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)> context_{SSL_CTX_new(TLS_server_method()), SSL_CTX_free};
  int listener_ = socket(AF_INET, SOCK_STREAM, 0);
  int port_ = 0;
  mutable std::mutex guard_;
  std::map<std::string, std::string> answers_;
  std::vector<std::string> kept_, lines_;
  std::thread thread_;
};

}  // namespace support
