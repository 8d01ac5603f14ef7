#pragma once

#include <string>
#include <utility>
#include <vector>

#include <gtkmm.h>

// The short flicker in the product's colours when the pointer comes onto a widget. It plays once, and at the latest
// when the pointer leaves, the widget looks as before.
namespace ui::utils {

// What is shown one after the other, and for how many milliseconds.
using GlitchFrames = std::vector<std::pair<std::string, unsigned>>;

// For a label with plain text. In the frames, which are markup, "{label}" stands for that text.
void setup_glitch_effect(Gtk::Label& label, const GlitchFrames& frames);

// For a label with markup, to which it returns. The frames are whole markup texts.
void setup_glitch_effect_markup(Gtk::Label& label, const std::string& markup, const GlitchFrames& frames);

// The product's name in its two colours, with the effect. The size is Pango's.
Gtk::Label* brand_label(int size);

// Tints a picture. The overlay that is returned takes the picture's place.
Gtk::Overlay* setup_image_glitch_overlay(Gtk::Widget& picture);

}  // namespace ui::utils
