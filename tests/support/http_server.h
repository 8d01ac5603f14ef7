#pragma once

#include <arpa/inet.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <unistd.h>

#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include <fmt/format.h>

namespace support {

// A web server on this machine, for the length of a test. It answers what it was told, and 404 to everything else.
class HttpServer {
 public:
  HttpServer() {
    setenv("no_proxy", "127.0.0.1", 1);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    auto* name = reinterpret_cast<sockaddr*>(&address);
    if (bind(listener_, name, size) != 0 || listen(listener_, 16) != 0 || getsockname(listener_, name, &size) != 0)
      abort();
    url_ = fmt::format("http://127.0.0.1:{}", ntohs(address.sin_port));
    thread_ = std::thread([this] { serve(); });
  }
  ~HttpServer() {
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
    close(listener_);
  }
  HttpServer(const HttpServer&) = delete;
  HttpServer& operator=(const HttpServer&) = delete;

  const std::string& url() const { return url_; }

  // answer("GET /api/v1/health", R"({"status":"ok"})")
  void answer(const std::string& request, const std::string& body, int status = 200) {
    const std::lock_guard lock(guard_);
    answers_[request] = {status, body};
  }
  // The same answer without an end: the body again and again, for as long as somebody listens.
  void answer_endlessly(const std::string& request, const std::string& body) {
    const std::lock_guard lock(guard_);
    answers_[request] = {200, body, true};
  }
  void redirect(const std::string& request, const std::string& to, int status = 302) {
    const std::lock_guard lock(guard_);
    answers_[request] = {.status = status, .headers = "Location: " + to + "\r\n"};
  }
  // The last request's first line and headers, each with its line end.
  std::string last_head() const {
    const std::lock_guard lock(guard_);
    return last_head_;
  }
  // Every request so far, as "POST /path body".
  std::vector<std::string> requests() const {
    const std::lock_guard lock(guard_);
    return requests_;
  }
  // Nothing is answered as long as this lock is held.
  std::unique_lock<std::mutex> hold_back() const { return std::unique_lock(guard_); }

 private:
  struct Answer {
    int status = 404;
    std::string body;
    bool endless = false;
    std::string headers;
  };

  void serve() {
    for (int peer; (peer = accept(listener_, nullptr, nullptr)) >= 0; close(peer)) {
      std::string request;
      std::size_t head = std::string::npos, body = 0;
      char part[4096];
      for (ssize_t size; head == std::string::npos || request.size() < head + 4 + body;) {
        if ((size = recv(peer, part, sizeof part, 0)) <= 0) break;
        request.append(part, static_cast<std::size_t>(size));
        head = request.find("\r\n\r\n");
        if (const auto at = request.find("Content-Length: "); at < head) body = std::stoul(request.substr(at + 16));
      }
      if (head == std::string::npos) continue;
      const std::string line = request.substr(0, request.find(" HTTP/"));
      const std::lock_guard lock(guard_);
      requests_.push_back(body ? line + " " + request.substr(head + 4) : line);
      last_head_ = request.substr(0, head + 2);
      const Answer& answer = answers_[line];
      const std::string length = answer.endless ? "" : fmt::format("Content-Length: {}\r\n", answer.body.size());
      const std::string reply = fmt::format("HTTP/1.1 {} x\r\n{}{}Connection: close\r\n\r\n{}", answer.status,
                                            answer.headers, length, answer.body);
      send(peer, reply.data(), reply.size(), MSG_NOSIGNAL);
      while (answer.endless && send(peer, answer.body.data(), answer.body.size(), MSG_NOSIGNAL) > 0) continue;
    }
  }

  int listener_ = socket(AF_INET, SOCK_STREAM, 0);
  std::string url_;
  mutable std::mutex guard_;
  std::map<std::string, Answer> answers_;
  std::vector<std::string> requests_;
  std::string last_head_;
  std::thread thread_;
};

}  // namespace support
