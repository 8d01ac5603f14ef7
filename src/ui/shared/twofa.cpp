#include "ui/shared/twofa.h"

#include "ui/kit/background.h"
#include "ui/kit/windows.h"

namespace ui::twofa {
namespace {

using base::fail;
using base::Result;
using syncing::twofa::ChallengeResponse;
using syncing::twofa::TwoFaClient;
using Ended = sigc::slot<void(const Result<>&)>;

// One try: whatever is confirmed or closed ends the dialog, and a new try needs a new challenge.
class CodeDialog : public Gtk::Window {
 public:
  CodeDialog(Gtk::Window& parent, const std::string& text, const TwoFaClient& client,
             const ChallengeResponse& challenge, Ended ended)
      : client_(client), challenge_(challenge), ended_(std::move(ended)) {
    set_title("2FA-Code eingeben");
    set_modal();
    set_transient_for(parent);
    signal_close_request().connect(
        [this] {
          std::exchange(ended_, Ended())(fail("Dialog nicht beendet"));
          return false;
        },
        false);

    auto& message = *Gtk::make_managed<Gtk::Label>(text);
    message.set_wrap();
    message.set_max_width_chars(60);
    message.set_margin(12);
    message.set_margin_bottom(8);
    code_.set_placeholder_text("000000");
    code_.set_max_length(6);
    code_.set_input_purpose(Gtk::InputPurpose::DIGITS);
    code_.set_margin(12);
    code_.set_margin_top(0);
    code_.signal_activate().connect(sigc::mem_fun(*this, &CodeDialog::confirm));

    auto& buttons = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
    buttons.set_halign(Gtk::Align::END);
    buttons.set_margin(12);
    auto& cancel = *Gtk::make_managed<Gtk::Button>("Abbrechen");
    cancel.signal_clicked().connect([this] { end(fail("2FA abgebrochen")); });
    confirm_.add_css_class("suggested-action");
    confirm_.signal_clicked().connect(sigc::mem_fun(*this, &CodeDialog::confirm));
    buttons.append(cancel);
    buttons.append(confirm_);

    auto& content = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL);
    content.append(message);
    content.append(code_);
    content.append(buttons);
    set_child(content);
  }

 private:
  void confirm() {
    const std::string code = code_.get_text();
    if (code.size() != 6) return end(fail("2FA abgebrochen"));
    unset_focus();
    code_.set_sensitive(false);
    confirm_.set_sensitive(false);
    background::run(
        *this, [client = client_, challenge = challenge_, code] { return client.verify(challenge, code); },
        sigc::mem_fun(*this, &CodeDialog::end));
  }

  void end(const Result<>& outcome) {
    const Ended ended = std::exchange(ended_, Ended());
    close();
    ended(outcome);
  }

  TwoFaClient client_;
  ChallengeResponse challenge_;
  Ended ended_;
  Gtk::Entry code_;
  Gtk::Button confirm_{"Bestätigen"};
};

void show_code_dialog(Gtk::Window& parent, const TwoFaClient& client, const ChallengeResponse& challenge,
                      const Ended& ended) {
  windows::open<CodeDialog>(parent, challenge.message + "\n\nBitte gib den 6-stelligen Code ein:", client, challenge,
                            ended);
}

void show_totp_dialog(Gtk::Window& parent, const TwoFaClient& client, const ChallengeResponse& challenge,
                      const Ended& ended) {
  windows::open<CodeDialog>(
      parent, "Bitte öffne deine Authenticator-App und gib den aktuellen 6-stelligen TOTP-Code ein:", client, challenge,
      ended);
}

}  // namespace

void prompt_2fa_dialog(Gtk::Window& parent, const TwoFaClient& client, Ended ended) {
  background::run(
      parent, [client] { return client.request_challenge(); },
      [&parent, client, ended = std::move(ended)](const Result<std::optional<ChallengeResponse>>& challenge) {
        if (!challenge)
          ended(tl::unexpected(challenge.error()));
        else if (!*challenge)
          ended({});
        else if ((*challenge)->totp_required)
          show_totp_dialog(parent, client, **challenge, ended);
        else
          show_code_dialog(parent, client, **challenge, ended);
      });
}

}  // namespace ui::twofa
