#include "ui/shared/qr_code.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include <fmt/format.h>
#include <qrencode.h>

#include "base/dates.h"
#include "base/log.h"
#include "service_addresses.h"
#include "ui/kit/page.h"
#include "ui/kit/windows.h"

using namespace ui::kit;

namespace ui::qr_code {
namespace {

constexpr int margin = 4;  // modules

struct Release {
  void operator()(QRcode* code) const { QRcode_free(code); }
};
using Code = std::unique_ptr<QRcode, Release>;

base::Result<Code> encode(const std::string& text) {
  if (text.empty()) return base::fail("QR-Code hat 0 Module (leerer Token?)");
  Code code(QRcode_encodeString(text.c_str(), 0, QR_ECLEVEL_M, QR_MODE_8, 1));
  if (!code) return base::fail(fmt::format("QR-Code-Encoding: {}", std::strerror(errno)));
  return code;
}

template <class Paint>
void for_each_dark_module(const QRcode& code, Paint&& paint) {
  for (int row = 0; row < code.width; ++row)
    for (int column = 0; column < code.width; ++column)
      if (code.data[row * code.width + column] & 1) paint(column, row);
}

Label& in_the_middle(Label& label) {
  label.set_xalign(0.5);
  label.set_halign(Gtk::Align::FILL);
  label.set_justify(Gtk::Justification::CENTER);
  return label;
}

Item picture_of(const std::string& token) {
  const auto drawn = draw(token);
  if (!drawn) {
    base::log::warning("[QR-Code] Generierung fehlgeschlagen: " + drawn.error().text);
    return in_the_middle(text("QR-Code-Fehler:\n" + drawn.error().text));
  }
  auto& picture = make<Gtk::Picture>(*drawn);
  picture.set_size_request(300, 300);
  return tall(picture);
}

class TokenSheet : public Gtk::PrintOperation {
 public:
  static Glib::RefPtr<TokenSheet> create(Code code, const std::string& token, const std::string& kind,
                                         const std::string& name) {
    auto sheet = Glib::make_refptr_for_instance<TokenSheet>(new TokenSheet);
    sheet->code_ = std::move(code);
    sheet->token_ = token;
    sheet->title_ = kind + ": " + name;
    sheet->set_n_pages(1);
    return sheet;
  }

 protected:
  void on_draw_page(const Glib::RefPtr<Gtk::PrintContext>& context, int) override {
    const auto cairo = context->get_cairo_context();
    const double width = context->get_width(), height = context->get_height();
    cairo->set_source_rgb(1, 1, 1);
    cairo->paint();
    const auto write = [&](double x, double y, const char* font, double size, bool bold, const std::string& text) {
      cairo->select_font_face(font, Cairo::ToyFontFace::Slant::NORMAL,
                              bold ? Cairo::ToyFontFace::Weight::BOLD : Cairo::ToyFontFace::Weight::NORMAL);
      cairo->set_font_size(size);
      cairo->move_to(x, y);
      cairo->show_text(text);
    };
    cairo->set_source_rgb(0, 0, 0);
    write(40, 45, "Sans", 22, true, "Kestrowandelin – P2P-Sync-Token");
    write(40, 68, "Sans", 13, false, title_);

    const double side = std::min(width - 80, 180.0), module = side / code_->width;
    for_each_dark_module(*code_, [&](int column, int row) {
      cairo->rectangle((width - side) / 2 + column * module, 100 + row * module, module, module);
    });
    cairo->fill();
    write(40, side + 140, "Monospace", 14, false, "Token:");
    write(40, side + 160, "Monospace", 14, false, token_);
    cairo->set_source_rgb(0.4, 0.4, 0.4);
    write(40, side + 188, "Sans", 9, false, "Ausgestellt am: " + base::dates::shown(base::dates::today()));
    write(40, height - 25, "Sans", 9, false,
          fmt::format("Kestrowandelin – https://{}", service_addresses::product_domain));
  }

 private:
  Code code_;
  std::string token_, title_;
};

}  // namespace

base::Result<Glib::RefPtr<Gdk::Pixbuf>> draw(const std::string& text) {
  const auto code = encode(text);
  if (!code) return tl::unexpected(code.error());
  const int module = std::max(1, 400 / (*code)->width);
  const int side = ((*code)->width + 2 * margin) * module;
  const auto picture = Gdk::Pixbuf::create(Gdk::Colorspace::RGB, false, 8, side, side);
  picture->fill(0xffffffff);
  for_each_dark_module(**code, [&](int column, int row) {
    Gdk::Pixbuf::create_subpixbuf(picture, (column + margin) * module, (row + margin) * module, module, module)
        ->fill(0);
  });
  return picture;
}

void show_qr_code_window(const std::string& token, const std::string& title, const std::string& explanation,
                         const std::string& name) {
  auto* window = new windows::Dialog(nullptr, title, {480});
  window->set_resizable(false);
  // Whoever types it off would take a hyphen at the end of a line for a part of it.
  const Text unhyphenated = rich("<span insert_hyphens='false'>{}</span>", token);
  window->add({in_the_middle(text(rich("<span size='x-large' weight='bold'>{} – QR-Code</span>", title))),
               in_the_middle(text(explanation)), picture_of(token),
               styled(in_the_middle(text(unhyphenated)), "qr-token"),
               in_the_middle(hint("Token durch Berühren markieren und kopieren (Strg+C)"))});
  Button& close = window->close_button();
  window->add_buttons({button("Drucken", [=] { print_qr_token(token, title, name.empty() ? title : name); }), close});
  window->set_focus(close);
  windows::present(window);
}

void show_user_token_qr(const std::string& token, const std::string& name) {
  show_qr_code_window(token, "Benutzer-Token",
                      "Dieser QR-Code enthält Ihren persönlichen Sync-Token.\n"
                      "Teilen Sie diesen Code mit anderen Kestrowandelin-\n"
                      "Instanzen, um die P2P-Synchronisation einzurichten.\n\n"
                      "Nur Geräte mit demselben Token können kommunizieren.\n"
                      "Benutzer: " +
                          name,
                      name);
}

void show_group_token_qr(const std::string& token) {
  show_qr_code_window(token, "Gruppen-Token",
                      "Dieser QR-Code enthält Ihren Gruppen-Token.\n"
                      "Alle Geräte mit demselben Gruppen-Token können\n"
                      "Daten miteinander synchronisieren.\n\n"
                      "Der Gruppen-Token isoliert die Synchronisation\n"
                      "auf Ihre Gruppe – andere Gruppen sind nicht sichtbar.");
}

void show_staff_token_qr(const std::string& token, const std::string& name) {
  show_qr_code_window(token, "Mitarbeiter-Token",
                      "Dieser QR-Code enthält den Sync-Token des Mitarbeiters.\n"
                      "Mit diesem Token kann der Mitarbeiter (Smartphone/PC)\n"
                      "Daten mit dem Kestrowandelin-Server synchronisieren.\n\n"
                      "Mitarbeiter: " +
                          name,
                      name);
}

void show_patient_token_qr(const std::string& token, const std::string& name) {
  show_qr_code_window(token, "Patienten-Token",
                      "Dieser QR-Code enthält den Sync-Token des Patienten.\n"
                      "Mit diesem Token kann der Patient (oder sein Smartphone)\n"
                      "direkt mit dem Pflegedienst kommunizieren.\n\n"
                      "Patient: " +
                          name,
                      name);
}

void print_qr_token(const std::string& token, const std::string& kind, const std::string& name) {
  auto code = encode(token);
  if (!code) {
    base::log::warning("[QR-Druck] QR-Code-Encoding fehlgeschlagen: " + code.error().text);
    return;
  }
  const auto sheet = TokenSheet::create(std::move(*code), token, kind, name);
  const auto app = std::dynamic_pointer_cast<Gtk::Application>(Gio::Application::get_default());
  Gtk::Window* window = app ? app->get_active_window() : nullptr;
  constexpr auto with_dialog = Gtk::PrintOperation::Action::PRINT_DIALOG;
  try {
    // On its own, the dialog could come to lie behind the window.
    window ? sheet->run(with_dialog, *window) : sheet->run(with_dialog);
  } catch (const Glib::Error& error) {
    windows::show_message(nullptr, "Drucken fehlgeschlagen", error.what());
  }
}

}  // namespace ui::qr_code
