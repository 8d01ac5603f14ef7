#include "ui/kit/hover.h"

#include <fmt/format.h>

#include "base/text.h"
#include "ui/look/markup.h"

namespace ui::utils {
namespace {

// One widget's effect. It belongs to the widget like every controller, so that nothing of it runs when that is gone.
class Glitch : public Gtk::EventControllerMotion {
 public:
  using Show = sigc::slot<void(const std::string&)>;
  using Rest = sigc::slot<void()>;

  static void add_to(Gtk::Widget& widget, const GlitchFrames& frames, Show show, Rest rest) {
    widget.add_controller(Glib::make_refptr_for_instance(new Glitch(frames, std::move(show), std::move(rest))));
  }

 private:
  Glitch(const GlitchFrames& frames, Show show, Rest rest)
      : frames_(frames), show_(std::move(show)), rest_(std::move(rest)) {
    signal_enter().connect(sigc::hide(sigc::hide(sigc::mem_fun(*this, &Glitch::start))));
    signal_leave().connect(sigc::mem_fun(*this, &Glitch::stop));
  }

  void start() {
    next_.disconnect();
    play(0);
  }

  void stop() {
    next_.disconnect();
    rest_();
  }

  bool play(std::size_t place) {
    if (place == frames_.size()) {
      rest_();
    } else {
      const auto& [frame, milliseconds] = frames_[place];
      show_(frame);
      next_ = Glib::signal_timeout().connect(sigc::bind(sigc::mem_fun(*this, &Glitch::play), place + 1), milliseconds);
    }
    return false;
  }

  GlitchFrames frames_;
  Show show_;
  Rest rest_;
  sigc::connection next_;
};

const GlitchFrames tints = {{"glitch-overlay-bg", 60},
                            {"glitch-overlay-bg-1", 50},
                            {"glitch-overlay-bg-2", 70},
                            {"glitch-overlay-bg-3", 55},
                            {"glitch-overlay-bg-4", 65}};

}  // namespace

void setup_glitch_effect(Gtk::Label& label, const GlitchFrames& frames) {
  // The label is asked for its text each time: it may get another one while the pointer is on it.
  Glitch::add_to(
      label, frames,
      [&label](const std::string& frame) {
        label.set_markup(base::text::replace_all(frame, "{label}", ui::markup::escaped(label.get_text().raw())));
      },
      [&label] { label.set_text(label.get_text()); });
}

void setup_glitch_effect_markup(Gtk::Label& label, const std::string& markup, const GlitchFrames& frames) {
  Glitch::add_to(
      label, frames, [&label](const std::string& frame) { label.set_markup(frame); },
      [&label, markup] { label.set_markup(markup); });
}

Gtk::Label* brand_label(int size) {
  const auto part = [size](const char* text, const char* look) {
    return fmt::format("<span size='{}' weight='bold' {}>{}</span>", size, look, text);
  };
  const auto whole = [&](const char* look) { return part("KESTROWANDELIN", look); };
  const std::string brand = part("KESTRO", "foreground='#1a73e8'") + part("WANDELIN", "foreground='#ff003c'");
  auto* label = Gtk::make_managed<Gtk::Label>();
  label->set_markup(brand);
  label->add_css_class("brand-label");
  setup_glitch_effect_markup(*label, brand,
                             {{whole("foreground='#ff003c'"), 60},
                              {whole("foreground='#1a73e8' strikethrough='true'"), 50},
                              {whole("foreground='#00f0ff'"), 70},
                              {whole("foreground='#1a73e8'"), 55},
                              {whole("foreground='#ff003c'"), 65}});
  return label;
}

Gtk::Overlay* setup_image_glitch_overlay(Gtk::Widget& picture) {
  auto& layer = *Gtk::make_managed<Gtk::Box>();
  layer.set_expand();
  layer.set_opacity(0);
  layer.set_can_target(false);  // else the tint itself would take the pointer off the picture
  auto* overlay = Gtk::make_managed<Gtk::Overlay>();
  overlay->set_child(picture);
  overlay->add_overlay(layer);
  Glitch::add_to(
      picture, tints,
      [&layer](const std::string& style) {
        layer.set_css_classes({style});
        layer.set_opacity(0.25);
      },
      [&layer] { layer.set_opacity(0); });
  return overlay;
}

}  // namespace ui::utils
