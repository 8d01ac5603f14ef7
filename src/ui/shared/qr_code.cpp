#include "ui/shared/qr_code.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include <fmt/format.h>
#include <qrencode.h>

#include "base/dates.h"
#include "base/log.h"
#include "ui/kit/windows.h"

namespace ui::qr_code {
namespace {

constexpr char site[] = "https://kestrowandelin.example";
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

class QrWindow : public Gtk::Window {
 public:
  QrWindow(const std::string& text, const std::string& title, const std::string& explanation) {
    set_title(markup::readable(title));
    set_modal();
    set_resizable(false);
    set_default_size(480, 560);
    content_.set_margin(16);
    add_label("")->set_markup(
        fmt::format("<span size='x-large' weight='bold'>{} – QR-Code</span>", markup::escaped(title)));
    Gtk::Label* explained = add_label(markup::readable(explanation));
    explained->set_max_width_chars(50);
    explained->set_justify(Gtk::Justification::CENTER);
    add_picture(text);
    Gtk::Label* token = add_label("");
    token->set_selectable();
    token->set_wrap_mode(Pango::WrapMode::CHAR);
    token->set_max_width_chars(40);
    token->add_css_class("qr-token");
    token->set_text(markup::readable(text));
    add_label("Token durch Berühren markieren und kopieren (Strg+C)")->add_css_class("dim-label");

    auto& buttons = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 12);
    buttons.set_halign(Gtk::Align::CENTER);
    auto& print = *Gtk::make_managed<Gtk::Button>("Drucken");
    print.signal_clicked().connect([text, title] { print_qr_token(text, title, title); });
    auto& close_button = *Gtk::make_managed<Gtk::Button>("Schließen");
    close_button.signal_clicked().connect(sigc::mem_fun(*this, &QrWindow::close));
    buttons.append(print);
    buttons.append(close_button);
    content_.append(buttons);
    set_child(content_);
    close_button.grab_focus();  // else the token's text has it, and looks selected
  }

 private:
  Gtk::Label* add_label(const std::string& text) {
    auto* label = Gtk::make_managed<Gtk::Label>(text);
    label->set_halign(Gtk::Align::CENTER);
    label->set_wrap();
    label->set_wrap_mode(Pango::WrapMode::WORD_CHAR);
    content_.append(*label);
    return label;
  }

  void add_picture(const std::string& text) {
    const auto drawn = draw(text);
    if (!drawn) {
      base::log::warning("[QR-Code] Generierung fehlgeschlagen: " + drawn.error().text);
      add_label("QR-Code-Fehler:\n" + drawn.error().text);
      return;
    }
    auto& picture = *Gtk::make_managed<Gtk::Picture>(*drawn);
    picture.set_size_request(300, 300);
    picture.set_halign(Gtk::Align::CENTER);
    picture.set_valign(Gtk::Align::CENTER);
    content_.append(picture);
  }

  Gtk::Box content_{Gtk::Orientation::VERTICAL, 12};
};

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
    write(40, height - 25, "Sans", 9, false, std::string("Kestrowandelin – ") + site);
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

void show_qr_code_window(const std::string& text, const std::string& title, const std::string& explanation) {
  windows::open<QrWindow>(text, title, explanation);
}

void show_user_token_qr(const std::string& token, const std::string& name) {
  show_qr_code_window(token, "Benutzer-Token",
                      "Dieser QR-Code enthält Ihren persönlichen Sync-Token.\n"
                      "Teilen Sie diesen Code mit anderen Kestrowandelin-\n"
                      "Instanzen, um die P2P-Synchronisation einzurichten.\n\n"
                      "Nur Geräte mit demselben Token können kommunizieren.\n"
                      "Benutzer: " +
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
                          name);
}

void show_patient_token_qr(const std::string& token, const std::string& name) {
  show_qr_code_window(token, "Patienten-Token",
                      "Dieser QR-Code enthält den Sync-Token des Patienten.\n"
                      "Mit diesem Token kann der Patient (oder sein Smartphone)\n"
                      "direkt mit dem Pflegedienst kommunizieren.\n\n"
                      "Patient: " +
                          name);
}

void print_qr_token(const std::string& token, const std::string& kind, const std::string& name) {
  auto code = encode(token);
  if (!code) {
    base::log::warning("[QR-Druck] QR-Code-Encoding fehlgeschlagen: " + code.error().text);
    return;
  }
  const auto sheet = TokenSheet::create(std::move(*code), token, kind, name);
  try {
    sheet->run(Gtk::PrintOperation::Action::PRINT_DIALOG);
  } catch (const Glib::Error& error) {
    windows::show_message(nullptr, "Drucken fehlgeschlagen", error.what());
  }
}

}  // namespace ui::qr_code
