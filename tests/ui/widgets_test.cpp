#include <gtest/gtest.h>

#include "support/screen.h"
#include "ui/kit/combo_box_compat.h"
#include "ui/look/icons.h"
#include "ui/kit/labels.h"
#include "ui/kit/raster.h"
#include "ui/kit/windows.h"

using namespace ui;

namespace {

// A form as pages have them, on the smallest thing that can be stored.
class NameForm : public windows::FormWindow {
 public:
  explicit NameForm(std::string& stored) : FormWindow(nullptr, "Name"), stored_name_(stored) {
    add_field("Vorname", name_);
  }

 private:
  base::Result<> store() override {
    if (name_.get_text().empty()) return base::fail("Vorname fehlt.");
    stored_name_ = name_.get_text().raw();
    return {};
  }

  Gtk::Entry name_;
  std::string& stored_name_;
};

}  // namespace

TEST(Form, ClosesOnlyWhenItWasStored) {
  support::Screen screen;
  std::string stored;
  int refilled = 0;
  windows::open<NameForm>(stored).signal_stored().connect([&] { ++refilled; });
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Vorname fehlt."));
  screen.type("Vorname", "Jörg & Co");
  screen.click("Speichern");
  EXPECT_EQ(stored, "Jörg & Co");
  EXPECT_EQ(refilled, 1);
  EXPECT_TRUE(screen.windows().empty());

  for (const bool escape : {false, true}) {
    windows::open<NameForm>(stored);
    screen.type("Vorname", "Eva");
    if (escape)
      EXPECT_TRUE(screen.press_escape()) << "nobody else may hear of the key, since the window goes";
    else
      screen.click("Abbrechen");
    EXPECT_EQ(stored, "Jörg & Co");
    EXPECT_TRUE(screen.windows().empty());
  }
}

TEST(Window, GoesWithEverythingItRegisteredOnceItIsClosed) {
  support::Screen screen;
  sigc::signal<void()> changed;
  auto& window = windows::open<Gtk::Window>();
  int refilled = 0;
  changed.connect(sigc::track_object([&] { ++refilled; }, window));
  window.close();
  screen.settle();
  changed.emit();
  EXPECT_EQ(refilled, 0);
}

TEST(Question, WorksOnlyWhenItIsConfirmed) {
  support::Screen screen;
  int worked = 0;
  for (const char* answer : {"Cancel", "OK"}) {
    windows::ask_to_delete(nullptr, "<b>Groß & Klein</b> löschen?", [&] { ++worked; });
    EXPECT_TRUE(screen.shows("<b>Groß & Klein</b> löschen?"));
    screen.click(answer);
    EXPECT_TRUE(screen.windows().empty());
  }
  EXPECT_EQ(worked, 1);
}

TEST(Labels, CutAndEscapeByCharacters) {
  EXPECT_EQ(utils::auswahl_als_text("Grüße", 4, 1), "rüß");
  EXPECT_EQ(utils::auswahl_als_text("Grüße", 2, 99), "üße");
  EXPECT_EQ(utils::auswahl_als_text("Grüße", 3, 3), std::nullopt);
  EXPECT_EQ(utils::auswahl_als_text("Grüße", 5, 7), std::nullopt);
  EXPECT_EQ(utils::escape_markup("a<b & \"c\">"), "a&lt;b &amp; \"c\"&gt;");
}

TEST(Labels, AreSelectableOutsideButtons) {
  support::Screen screen;
  Gtk::Box page;
  auto& free = *Gtk::make_managed<Gtk::Label>("Nummer: A123");
  auto& button = *Gtk::make_managed<Gtk::Button>("Drucken");
  auto& entry = *Gtk::make_managed<Gtk::Entry>();
  entry.set_placeholder_text("Suche");
  page.append(free);
  page.append(button);
  page.append(entry);
  utils::make_labels_selectable(page);
  EXPECT_TRUE(free.get_selectable());
  EXPECT_FALSE(free.get_can_focus()) << "Tab passes it by";
  EXPECT_FALSE(dynamic_cast<Gtk::Label*>(button.get_child())->get_selectable());
  EXPECT_FALSE(dynamic_cast<Gtk::Label*>(entry.get_first_child()->get_first_child())->get_selectable())
      << "a click on the placeholder is meant for the entry";
}

TEST(TextTable, DrawsLinesByCharacterWidth) {
  EXPECT_EQ(utils::raster_header_top({3, 5}), "┌───┬─────┐");
  EXPECT_EQ(utils::raster_separator({3, 5}), "├───┼─────┤");
  EXPECT_EQ(utils::raster_header_bottom({}), "└┘");
  EXPECT_EQ(utils::raster_table_row({{"Name", 6}, {"12", 4, false}}), "│Name  │  12│");
  EXPECT_EQ(utils::raster_table_row({{"Pflegegrad", 6}, {"Größe", 5}, {"x", 0}}), "│Pfleg…│Größe│…│");
  EXPECT_EQ(utils::raster_label("Name", "Meier", 10), "Name ... : Meier");
  EXPECT_EQ(utils::raster_label("Name", "Meier", 7), "Name  : Meier");
  EXPECT_EQ(utils::raster_kv("", "Diagnosen", "F03", 28), " Diagnosen ............... : F03");
  support::Screen screen;
  EXPECT_EQ(dynamic_cast<Gtk::Label*>(
                utils::create_ispf_column_header({{"Datum", 10}, {"Art", 3}, {"Bemerkung", 5}})->get_first_child())
                ->get_text(),
            "Datum      │ Art │ Bemer");
}

TEST(DropDown, KeepsIdsBesideItsTexts) {
  support::Screen screen;
  auto [combo, model] = combo_box_compat::combo_from_items({{"pg1", "Pflegegrad 1"}, {"pg2", "Pflegegrad 2"}});
  combo->set_selected(1);
  EXPECT_EQ(combo_box_compat::combo_active_text(*combo), "Pflegegrad 2");
  EXPECT_EQ(combo_box_compat::combo_active_id(*combo, model.ids), "pg2");
  combo_box_compat::combo_set_active_id(*combo, model.ids, "pg1");
  combo_box_compat::combo_set_active_id(*combo, model.ids, "PG2");
  EXPECT_EQ(combo_box_compat::combo_active_id(*combo, model.ids), "pg1");
  auto [empty, texts] = combo_box_compat::combo_from_texts({});
  EXPECT_EQ(combo_box_compat::combo_active_text(*empty), std::nullopt);
  EXPECT_EQ(combo_box_compat::combo_active_id(*empty, texts.ids), std::nullopt);
}

TEST(DropDown, KeepsItsWindowOnTheScreen) {
  support::Screen screen;
  Gtk::Window window;
  window.set_child(*combo_box_compat::combo_from_texts({std::string(300, 'm')}).first);
  window.present();
  screen.settle();
  EXPECT_LT(window.get_width(), 1280);
}

TEST(Icons, TakeTheColourOfTheirPlace) {
  support::Screen screen;
  const std::string square =
      R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"><rect width="4" height="4" fill="currentColor"/></svg>)";
  const auto drawn = icons::decode_svg(square, "#ff6b6b");
  ASSERT_TRUE(drawn);
  EXPECT_EQ(drawn->get_pixels()[0], 0xff);
  EXPECT_EQ(drawn->get_pixels()[1], 0x6b);
  EXPECT_FALSE(icons::decode_svg("no picture", "#fff"));
  EXPECT_EQ(icons::icon_texture(square, 16, "#fff")->get_width(), 16);
  Gtk::Image* later = icons::icon(square, 16, "#fff");
  Gtk::Box holder;
  holder.append(*later);
  EXPECT_TRUE(screen.until([&] { return later->get_paintable() != nullptr; }));
}
