#include "ui/kit/record_list.h"

#include <gtest/gtest.h>

#include "support/screen.h"

using ui::record_list::RecordList;

namespace {

struct Entry {
  int id;
  std::string name;
};

struct NameButton : Gtk::Button {
  void show_record(const Entry& entry) { set_label(entry.name); }
};

struct LongList : testing::Test {
  LongList() {
    list.add_column<NameButton>("NAME");
    window.set_child(list);
    window.set_default_size(400, 400);
    window.present();
    screen.settle();
    show(1000);
  }
  void show(int count, int without = -1) {
    std::vector<Entry> entries;
    for (int id = 0; id < count; ++id)
      if (id != without) entries.push_back({id, "Eintrag " + std::to_string(id)});
    list.show_records(entries);
    screen.settle();
  }
  void scroll_to(double place) {
    screen.all<Gtk::ScrolledWindow>().back()->get_vadjustment()->set_value(place);
    screen.settle();
  }
  std::string focused() {
    const auto* button = dynamic_cast<Gtk::Button*>(window.get_focus());
    return button ? button->get_label().raw() : "";
  }
  void focus(const std::string& name) {
    for (Gtk::Button* button : screen.all<Gtk::Button>())
      if (button->get_label().raw() == name) button->grab_focus();
  }

  support::Screen screen;
  RecordList<Entry> list;
  Gtk::Window window;
};

}  // namespace

TEST_F(LongList, HasWidgetsOnlyForWhatIsInSight) {
  EXPECT_TRUE(screen.shows("Eintrag 0"));
  EXPECT_LT(screen.all<Gtk::Button>().size(), 30u);
  scroll_to(1e9);
  EXPECT_TRUE(screen.shows("Eintrag 999"));
  window.set_default_size(400, 800);
  screen.settle();
  EXPECT_TRUE(screen.shows("Eintrag 980")) << "a taller window shows more";
  show(3);
  EXPECT_TRUE(screen.shows("Eintrag 0"));
  EXPECT_EQ(screen.all<Gtk::Button>().size(), 3u);
}

TEST_F(LongList, KeepsTheKeyboardOnItsRecord) {
  window.child_focus(Gtk::DirectionType::TAB_FORWARD);
  EXPECT_EQ(focused(), "Eintrag 0") << "the heading must let Tab pass";
  focus("Eintrag 5");
  show(1000, 2);
  EXPECT_EQ(focused(), "Eintrag 5");
  show(1000);
  show(1000, 5);
  EXPECT_EQ(focused(), "Eintrag 6") << "the next one, where that record is gone";
  scroll_to(5000);
  EXPECT_TRUE(screen.shows(focused())) << focused();
  EXPECT_NE(focused(), "Eintrag 6");
}
