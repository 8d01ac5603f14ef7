#include "base/tls.h"

#include <gio/gio.h>

#include <cerrno>
#include <functional>

#include <fmt/format.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "base/http.h"
#include "base/numbers.h"
#include "base/text.h"

namespace base::tls {
namespace {

template <class Object>
using Owned = std::unique_ptr<Object, void (*)(void*)>;

// One call into GIO: it is cancelled when the thread is asked to stop, and has a place for its error.
class Call {
 public:
  ~Call() { g_clear_error(&error_); }

  GCancellable* cancellable() const { return cancellable_.get(); }
  GError** error() { return &error_; }
  tl::unexpected<Error> failure() const { return fail(error_->message); }

 private:
  Owned<GCancellable> cancellable_{g_cancellable_new(), g_object_unref};
  std::stop_callback<std::function<void()>> on_stop_{http::stop_token(),
                                                     [this] { g_cancellable_cancel(cancellable()); }};
  GError* error_ = nullptr;
};

std::string openssl_reason() {
  const char* reason = ERR_reason_error_string(ERR_get_error());
  return reason ? reason : "Verbindung abgebrochen";
}

}  // namespace

std::string Address::text() const {
  return ip.find(':') == std::string::npos ? fmt::format("{}:{}", ip, port) : fmt::format("[{}]:{}", ip, port);
}

std::string host_of(std::string_view server) {
  std::string_view host = text::trim(server.substr(0, server.rfind(':')));
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  return std::string(host);
}

Result<std::vector<Address>> resolve(std::string_view server) {
  const std::size_t colon = server.rfind(':');
  const auto port = numbers::parse<std::uint16_t>(colon == server.npos ? "" : server.substr(colon + 1));
  if (!port) return fail("kein gültiger Port");
  const std::string host = host_of(server);
  if (host.empty() || host.ends_with(".invalid")) return fail("Kein Server eingerichtet");
  Call call;
  const Owned<GResolver> resolver(g_resolver_get_default(), g_object_unref);
  GList* found = g_resolver_lookup_by_name(resolver.get(), host.c_str(), call.cancellable(), call.error());
  if (!found) return call.failure();
  std::vector<Address> addresses;
  for (const GList* one = found; one; one = one->next) {
    const Owned<char> ip(g_inet_address_to_string(G_INET_ADDRESS(one->data)), g_free);
    addresses.push_back({ip.get(), *port});
  }
  g_resolver_free_addresses(found);
  return addresses;
}

struct Stream::Parts {
  std::chrono::microseconds patience;
  Owned<GSocket> socket{nullptr, g_object_unref};
  std::unique_ptr<SSL, void (*)(SSL*)> ssl{nullptr, SSL_free};

  Result<> wait_for(GIOCondition condition) const {
    Call call;
    if (!g_socket_condition_timed_wait(socket.get(), condition, patience.count(), call.cancellable(), call.error()))
      return call.failure();
    return {};
  }

  // Repeats a step of OpenSSL until the socket lets it through; 0 at the end of the stream.
  Result<int> finish(const std::function<int(SSL*)>& step) const {
    if (!ssl) return fail("Nicht verbunden");
    while (!http::stop_token().stop_requested()) {
      ERR_clear_error();
      errno = 0;
      const int outcome = step(ssl.get());
      if (outcome > 0) return outcome;
      const int why = SSL_get_error(ssl.get(), outcome);
      if (why == SSL_ERROR_ZERO_RETURN) return 0;
      if (why == SSL_ERROR_SYSCALL && errno != 0) return fail(g_strerror(errno));
      if (why != SSL_ERROR_WANT_READ && why != SSL_ERROR_WANT_WRITE) return fail(openssl_reason());
      if (auto ready = wait_for(why == SSL_ERROR_WANT_READ ? G_IO_IN : G_IO_OUT); !ready)
        return tl::unexpected(ready.error());
    }
    return fail("Abgebrochen");
  }
};

Stream::Stream(std::unique_ptr<Parts> parts) : parts_(std::move(parts)) {}
Stream::Stream(Stream&&) noexcept = default;
Stream& Stream::operator=(Stream&&) noexcept = default;

Stream::~Stream() {
  // The goodbye, without waiting for the peer's.
  if (parts_ && parts_->ssl && SSL_is_init_finished(parts_->ssl.get())) SSL_shutdown(parts_->ssl.get());
  ERR_clear_error();
}

Result<Stream> Stream::connect(const Address& address, std::chrono::milliseconds patience) {
  const Owned<GSocketAddress> peer(g_inet_socket_address_new_from_string(address.ip.c_str(), address.port),
                                   g_object_unref);
  if (!peer) return fail("keine IP-Adresse");
  auto parts = std::make_unique<Parts>(Parts{patience});
  Call call;
  parts->socket.reset(
      g_socket_new(g_socket_address_get_family(peer.get()), G_SOCKET_TYPE_STREAM, G_SOCKET_PROTOCOL_TCP, call.error()));
  GSocket* socket = parts->socket.get();
  if (!socket) return call.failure();
  g_socket_set_blocking(socket, false);
  if (!g_socket_connect(socket, peer.get(), nullptr, call.error())) {
    if (!g_error_matches(*call.error(), G_IO_ERROR, G_IO_ERROR_PENDING)) return call.failure();
    g_clear_error(call.error());
    if (auto ready = parts->wait_for(G_IO_OUT); !ready) return tl::unexpected(ready.error());
    if (!g_socket_check_connect_result(socket, call.error())) return call.failure();
  }
  return Stream(std::move(parts));
}

Result<> Stream::handshake(const std::string& host) {
  const std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
  if (context && SSL_CTX_set_default_verify_paths(context.get())) parts_->ssl.reset(SSL_new(context.get()));
  SSL* ssl = parts_->ssl.get();
  // A name is also sent, so that the server can choose its certificate; an IP address may not be.
  const auto expect_host = [&] {
    return g_hostname_is_ip_address(host.c_str())
               ? X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl), host.c_str()) == 1
               : !host.empty() && SSL_set1_host(ssl, host.c_str()) && SSL_set_tlsext_host_name(ssl, host.c_str());
  };
  if (!ssl || !SSL_set_min_proto_version(ssl, TLS1_2_VERSION) || !expect_host() ||
      !SSL_set_fd(ssl, g_socket_get_fd(parts_->socket.get()))) {
    parts_->ssl.reset();
    return fail("TLS-Connocker: " + openssl_reason());
  }
  SSL_set_verify(ssl, SSL_VERIFY_PEER, nullptr);
  SSL_set_options(ssl, SSL_OP_IGNORE_UNEXPECTED_EOF);
  const Result<int> done = parts_->finish(SSL_connect);
  if (done.value_or(0) > 0) return {};
  const long verdict = SSL_get_verify_result(ssl);
  parts_->ssl.reset();
  return fail(fmt::format("TLS-Handshake fehlgeschlagen: {}", verdict != X509_V_OK
                                                                  ? X509_verify_cert_error_string(verdict)
                                                              : done ? "Verbindung abgebrochen"
                                                                     : done.error().text));
}

Result<> Stream::write(std::string_view bytes) {
  std::size_t written = 0;
  const auto done = parts_->finish([&](SSL* ssl) { return SSL_write_ex(ssl, bytes.data(), bytes.size(), &written); });
  if (!done) return tl::unexpected(done.error());
  if (written != bytes.size()) return fail("Verbindung abgebrochen");
  return {};
}

Result<std::string> Stream::read() {
  char bytes[8192];
  return parts_->finish([&](SSL* ssl) { return SSL_read(ssl, bytes, sizeof bytes); }).map([&](int count) {
    return std::string(bytes, static_cast<std::size_t>(count));
  });
}

}  // namespace base::tls
