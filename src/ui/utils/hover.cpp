#include "ui/utils/hover.h"

#include "base/text.h"
#include "ui/utils/labels.h"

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

void install_tints() {
  static bool installed = false;
  const auto display = Gdk::Display::get_default();
  if (installed || !display) return;
  installed = true;
  const auto provider = Gtk::CssProvider::create();
  provider->load_from_data(
      ".glitch-overlay-bg, .glitch-overlay-bg-4 { background-color: #ff003c; }"
      ".glitch-overlay-bg-1, .glitch-overlay-bg-3 { background-color: #1a73e8; }"
      ".glitch-overlay-bg-2 { background-color: #00f0ff; }");
  Gtk::StyleContext::add_provider_for_display(display, provider, GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
}

}  // namespace

void setup_glitch_effect(Gtk::Label& label, const GlitchFrames& frames) {
  // The label is asked for its text each time: it may get another one while the pointer is on it.
  Glitch::add_to(
      label, frames,
      [&label](const std::string& frame) {
        label.set_markup(base::text::replace_all(frame, "{label}", escape_markup(label.get_text().raw())));
      },
      [&label] { label.set_text(label.get_text()); });
}

void setup_glitch_effect_markup(Gtk::Label& label, const std::string& markup, const GlitchFrames& frames) {
  Glitch::add_to(
      label, frames, [&label](const std::string& frame) { label.set_markup(frame); },
      [&label, markup] { label.set_markup(markup); });
}

Gtk::Overlay* setup_image_glitch_overlay(Gtk::Widget& picture) {
  install_tints();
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
