#include "ui/kit/hover.h"

#include <gtest/gtest.h>

#include "support/screen.h"

using namespace ui;

namespace {

void point_at(Gtk::Widget& widget, bool enter) {
  const auto controllers = widget.observe_controllers();
  for (guint place = 0; place < controllers->get_n_items(); ++place)
    if (const auto motion = std::dynamic_pointer_cast<Gtk::EventControllerMotion>(controllers->get_object(place))) {
      if (enter)
        g_signal_emit_by_name(motion->gobj(), "enter", 1.0, 1.0);
      else
        g_signal_emit_by_name(motion->gobj(), "leave");
    }
}

const utils::GlitchFrames frames = {{"<b>{label}</b>", 20}, {"<i>{label}</i>", 20}};

}  // namespace

TEST(Hover, PlaysOnceAndKeepsTheTextAsItIs) {
  support::Screen screen;
  Gtk::Label label("Müller & <Söhne>");
  utils::setup_glitch_effect(label, frames);
  point_at(label, true);
  EXPECT_EQ(label.get_label(), "<b>Müller &amp; &lt;Söhne&gt;</b>");
  EXPECT_EQ(label.get_text(), "Müller & <Söhne>");
  EXPECT_TRUE(screen.until([&] { return label.get_label().find("<i>") == 0; }));
  EXPECT_TRUE(screen.until([&] { return label.get_label() == "Müller & <Söhne>"; }));

  point_at(label, true);
  label.set_text("Patient: Eva");  // written from elsewhere meanwhile
  point_at(label, false);
  screen.settle();
  EXPECT_EQ(label.get_label(), "Patient: Eva");
}

TEST(Hover, ReturnsToMarkupAndEndsWithItsLabel) {
  support::Screen screen;
  auto label = std::make_unique<Gtk::Label>();
  label->set_markup("<u>Eva</u>");
  utils::setup_glitch_effect_markup(*label, "<u>Eva</u>", {{"<b>Eva</b>", 20}});
  point_at(*label, true);
  EXPECT_EQ(label->get_label(), "<b>Eva</b>");
  point_at(*label, false);
  EXPECT_EQ(label->get_label(), "<u>Eva</u>");
  point_at(*label, true);
  label.reset();
  screen.settle();
}

TEST(Hover, TintsAPictureWhileThePointerIsOnIt) {
  support::Screen screen;
  Gtk::Picture picture;
  Gtk::Box page;
  Gtk::Overlay* overlay = utils::setup_image_glitch_overlay(picture);
  page.append(*overlay);
  const Gtk::Widget& layer = *overlay->get_last_child();
  point_at(picture, true);
  EXPECT_NEAR(layer.get_opacity(), 0.25, 0.01);
  EXPECT_TRUE(screen.until([&] { return layer.has_css_class("glitch-overlay-bg-4"); }));
  EXPECT_TRUE(screen.until([&] { return layer.get_opacity() == 0; }));
  point_at(picture, true);
  point_at(picture, false);
  EXPECT_EQ(layer.get_opacity(), 0);
}
