#include "ui/shared/twofa.h"

#include "ui/kit/excerpt.h"
#include "ui/kit/kit.h"

using namespace ui::kit;

namespace ui::twofa {
namespace {

using syncing::twofa::ChallengeResponse;
using syncing::twofa::TwoFaClient;
using Ended = sigc::slot<void(const Result<>&)>;

// One try: whatever is confirmed or closed ends the dialog, and a new try needs a new challenge.
class CodeDialog : public Dialog {
 public:
  CodeDialog(Gtk::Window& parent, const std::string& request, const TwoFaClient& client,
             const ChallengeResponse& challenge, Ended ended)
      : Dialog(&parent, "2FA-Code eingeben"), client_(client), challenge_(challenge), ended_(std::move(ended)) {
    signal_close_request().connect(
        [this] {
          std::exchange(ended_, Ended())(fail("Dialog nicht beendet"));
          return false;
        },
        false);
    code_.set_max_length(6);
    code_.set_input_purpose(Gtk::InputPurpose::DIGITS);
    add({text(request), code_.on_enter(on(&CodeDialog::confirm))});
    add_buttons({button("Abbrechen", on(&CodeDialog::cancel)), confirm_.suggested()});
    set_focus(code_);
  }

 private:
  void cancel() { end(fail("2FA abgebrochen")); }

  void confirm() {
    const std::string code = code_.typed();
    if (code.size() != 6) return cancel();
    background::run(
        *this, {{code_, confirm_}},
        [client = client_, challenge = challenge_, code] { return client.verify(challenge, code); },
        on(&CodeDialog::end));
  }

  void end(const Result<>& outcome) {
    const Ended ended = std::exchange(ended_, Ended());
    close();
    ended(outcome);
  }

  TwoFaClient client_;
  ChallengeResponse challenge_;
  Ended ended_;
  TextField code_{"000000"};
  Button confirm_{"Bestätigen", on(&CodeDialog::confirm)};
};

void show_code_dialog(Gtk::Window& parent, const TwoFaClient& client, const ChallengeResponse& challenge,
                      const Ended& ended) {
  windows::open<CodeDialog>(
      parent, excerpt(challenge.message, 500, 5) + "\n\nBitte gib den 6-stelligen Code ein:", client, challenge, ended);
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
