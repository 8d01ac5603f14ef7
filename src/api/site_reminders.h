#pragma once

#include <string>

#include "base/result.h"

// The two reminders that the website mails for us. A kind is "rechnung"; every other stands for an appointment.
namespace api::site_reminders {

struct Mail {
  std::string subject;
  std::string body;
};

// Without an id, the body names none and the subject names the program.
Mail relay_text(const std::string& kind, const std::string& id = "");

// Waits for the website; what to tell the user.
base::Result<std::string> send(const std::string& kind, const std::string& recipient);

}  // namespace api::site_reminders
