#include <gtest/gtest.h>

#include "support/hand.h"
#include "support/screen.h"
#include "ui/kit/columns.h"
#include "ui/kit/counted_cards.h"
#include "ui/kit/kit.h"
#include "ui/kit/presses.h"

using namespace ui::kit;
using namespace std::chrono_literals;

namespace {

struct Entry {
  int id;
  std::string name;
};

struct NameButton : Gtk::Button {
  void show_record(const Entry& entry) { set_label(entry.name); }
};

struct Table : RecordList<Entry> {
  Table() { add_column<NameButton>("NAME"); }
};

// Of three heights.
struct Pile : CardList<Entry> {
  Pile()
      : CardList([](const Entry& entry) -> Item {
          return row({button(entry.name, {}), text(std::string(static_cast<std::size_t>(entry.id % 3) * 2, '\n'))});
        }) {}
};

template <class Kind>
struct LongList : testing::Test {
  LongList() {
    window.set_child(list);
    window.set_default_size(400, 400);
    ui::presses::watch(window.gobj());
    window.present();
    screen.settle();
  }
  void show(int count, int without = -1) {
    std::vector<Entry> entries;
    for (int id = 0; id < count; ++id)
      if (id != without) entries.push_back({id, fmt::format("Eintrag {}.", id)});
    list.fill(entries, "Keine Einträge.");
    screen.settle();
  }
  void scroll_to(double place) {
    screen.all<Gtk::ScrolledWindow>().back()->get_vadjustment()->set_value(place);
    screen.settle();
  }
  std::string focused() {
    const auto* pressed = dynamic_cast<Gtk::Button*>(window.get_focus());
    return pressed ? pressed->get_label().raw() : "";
  }
  Gtk::Button* find(const std::string& name) {
    for (Gtk::Button* each : screen.all<Gtk::Button>())
      if (each->get_label().raw() == name) return each;
    return nullptr;
  }
  bool in_sight(const std::string& name) {
    return screen.until([&] {
      double left = 0, top = -1;
      Gtk::Button* found = find(name);
      return found && found->translate_coordinates(window, 0, 0, left, top) && top >= 0 && top < window.get_height();
    });
  }

  void press(guint key) {
    const auto controllers = screen.all<Gtk::ScrolledWindow>().back()->observe_controllers();
    gboolean used = false;
    for (guint each = 0; each < controllers->get_n_items() && !used; ++each)
      if (const auto keys = controllers->get_object(each); GTK_IS_EVENT_CONTROLLER_KEY(keys->gobj()))
        g_signal_emit_by_name(keys->gobj(), "key-pressed", key, 0u, 0, &used);
    screen.settle();
  }

  support::Screen screen;
  Kind list;
  Gtk::Window window;
};

using Kinds = testing::Types<Table, Pile>;
TYPED_TEST_SUITE(LongList, Kinds, testing::internal::DefaultNameGenerator);

}  // namespace

TYPED_TEST(LongList, HasWidgetsOnlyForWhatIsInSight) {
  const auto buttons = [] { return support::Screen::all<Gtk::Button>().size(); };
  this->show(100'000);
  EXPECT_TRUE(this->in_sight("Eintrag 0."));
  EXPECT_LT(buttons(), 30u);
  this->scroll_to(1e9);
  EXPECT_TRUE(this->in_sight("Eintrag 99999."));
  this->window.set_default_size(400, 900);
  EXPECT_TRUE(this->in_sight("Eintrag 99992.")) << "a taller window shows more";
  this->list.turn_to(5000);
  EXPECT_TRUE(this->in_sight("Eintrag 5000."));
  this->show(3);
  EXPECT_TRUE(this->in_sight("Eintrag 0."));
  EXPECT_EQ(buttons(), 3u);
}

TYPED_TEST(LongList, KeepsTheKeyboardOnItsRecord) {
  this->show(1000);
  this->window.child_focus(Gtk::DirectionType::TAB_FORWARD);
  EXPECT_EQ(this->focused(), "Eintrag 0.") << "the heading must let Tab pass";
  this->find("Eintrag 4.")->grab_focus();
  this->show(1000, 2);
  EXPECT_EQ(this->focused(), "Eintrag 4.");
  this->show(1000);
  this->show(1000, 4);
  EXPECT_EQ(this->focused(), "Eintrag 5.") << "the next one, where that record is gone";
  this->scroll_to(5000);
  EXPECT_NE(this->focused(), "Eintrag 5.");
}

TYPED_TEST(LongList, PutsWhatIsNewBehindUntilThePointerLeaves) {
  const auto fill_with = [&](const std::string& names) {
    std::vector<Entry> entries;
    for (const char name : names) entries.push_back({name, std::string(1, name)});
    this->list.fill(entries, "");
    this->screen.settle();
  };
  const auto order = [&] {
    std::string names;
    for (const Entry& entry : this->list.records()) names += entry.name;
    return names;
  };
  fill_with("bcde");
  this->list.keep_order();
  fill_with("abde");
  EXPECT_EQ(order(), "bdea");
  this->list.keep_order();
  fill_with("aBde");
  EXPECT_EQ(order().substr(0, 2), "de");
  const auto leave = [&] {
    const auto controllers = this->list.observe_controllers();
    for (guint each = 0; each < controllers->get_n_items(); ++each)
      if (const auto motion = controllers->get_object(each); GTK_IS_EVENT_CONTROLLER_MOTION(motion->gobj()))
        g_signal_emit_by_name(motion->gobj(), "leave");
  };
  this->list.open_menu(*this->find("d"), {{"Menü", {}}});
  leave();
  this->screen.settle();
  EXPECT_TRUE(this->screen.shows("Menü")) << "the pointer went into it";
  this->screen.click("Menü");
  leave();
  EXPECT_EQ(order(), "aBde");
  this->list.keep_order();
  fill_with("0Bde");
  this->list.show_failure("Nicht lesbar.");
  leave();
  EXPECT_EQ(order(), "") << "rows from before would pass for what is stored";
  fill_with("0ade");
  EXPECT_EQ(order(), "0ade") << "opened again";
  this->list.keep_order();
  this->find("0")->signal_unmap().connect(leave);
  fill_with("abcde");
  EXPECT_EQ(support::Screen::all<Gtk::Button>().size(), 5u) << "a row that goes takes the pointer with it";
}

TYPED_TEST(LongList, RestsForAMomentWhereAPressRemovedARow) {
  support::Hand hand;
  int presses = 0;
  // Presses a row at once after a change that has removed that record, or none. A busy machine may be too late.
  const auto press_after = [&](int removed) {
    std::chrono::steady_clock::duration taken{1h};
    for (int attempt = 0; attempt < 20 && taken > 700ms; ++attempt) {
      this->show(5);
      hand.pause();
      this->list.keep_order();
      const auto changed = std::chrono::steady_clock::now();
      this->show(5, removed);
      Gtk::Button& row = *this->find("Eintrag 3.");
      presses = 0;
      row.signal_clicked().connect([&] { ++presses; });
      hand.click(row);
      taken = std::chrono::steady_clock::now() - changed;
    }
    return presses > 0;
  };
  EXPECT_TRUE(press_after(-1));
  EXPECT_FALSE(press_after(1)) << "it was meant for the row that had been there";
  hand.click("Eintrag 3.");
  EXPECT_GT(presses, 0);
}

TYPED_TEST(LongList, LeavesButtonsUnderAPointerThatRests) {
  support::Hand hand;
  Gtk::ScrolledWindow& scrolled = *this->screen.template all<Gtk::ScrolledWindow>().back();
  const auto scroll = scrolled.get_vadjustment();
  int count = 0;
  while (scroll->get_upper() <= scroll->get_page_size()) this->show(++count);
  const int width = scrolled.get_child()->get_width();
  hand.click("Eintrag 0.");
  this->list.keep_order();
  this->show(count - 1);
  EXPECT_EQ(scrolled.get_child()->get_width(), width) << "the scroll bar that is no longer needed keeps its place";
  this->screen.until([] { return false; }, 1s);
  bool pressed = false;
  this->find("Eintrag 0.")->signal_clicked().connect([&] { pressed = true; });
  hand.click_again();
  EXPECT_TRUE(pressed);

  // As after a second refusal, which looks like the first.
  pressed = false;
  for (const bool answered : {false, true}) {
    this->list.set_sensitive(answered);
    this->screen.settle();
  }
  this->list.rest();
  this->screen.until([] { return false; }, 1s);
  hand.click_again();
  EXPECT_TRUE(pressed);
}

TYPED_TEST(LongList, SelectsARecordAndNeverItsNeighbour) {
  this->list.make_selectable();
  this->show(1000);
  EXPECT_EQ(this->list.selected(), nullptr);
  this->screen.click("trag 3.");
  this->find("Eintrag 3.")->grab_focus();
  this->show(1000, 1);
  this->scroll_to(5000);
  ASSERT_NE(this->list.selected(), nullptr);
  EXPECT_EQ(this->list.selected()->id, 3) << "also when it is out of sight";
  this->scroll_to(0);
  this->find("Eintrag 3.")->grab_focus();
  this->show(1000, 3);
  EXPECT_EQ(this->list.selected(), nullptr) << "the next press would mark somebody else's invoice as paid";
}

TYPED_TEST(LongList, GoesOnFromWhereAPressRemovedTheSelectedRecord) {
  this->list.make_selectable();
  const auto next = [&](int removed, guint key) {
    this->show(10);
    this->list.turn_to(removed);
    this->list.keep_order();
    this->show(10, removed);
    this->press(key);
    return this->list.selected()->id;
  };
  EXPECT_EQ(next(4, GDK_KEY_Down), 5);
  EXPECT_EQ(next(4, GDK_KEY_Up), 3);
  EXPECT_EQ(next(0, GDK_KEY_Up), 1);
  for (const guint key : {GDK_KEY_Down, GDK_KEY_Up}) EXPECT_EQ(next(9, key), 8);
  this->list.turn_to(4);
  this->show(10, 4);
  this->press(GDK_KEY_Down);
  EXPECT_EQ(this->list.selected()->id, 0) << "filled otherwise, as by a search";
}

TYPED_TEST(LongList, HearsAKeyOnlyOnceNewRowsHaveTheirPlaces) {
  support::Hand hand;
  this->show(1000);
  this->list.turn_to(500);
  ASSERT_TRUE(this->in_sight("Eintrag 500."));
  this->find("Eintrag 500.")->grab_focus();
  this->list.fill(std::vector(this->list.records()), "");
  hand.key("Tab");
  EXPECT_EQ(this->focused(), "Eintrag 501.");
  EXPECT_TRUE(this->in_sight("Eintrag 501."));
}

TYPED_TEST(LongList, StaysWhereItIsWhenTheRecordWithTheKeyboardGoes) {
  this->show(1000);
  this->list.turn_to(500);
  ASSERT_TRUE(this->in_sight("Eintrag 500."));
  this->find("Eintrag 500.")->grab_focus();
  const auto scroll = support::Screen::all<Gtk::ScrolledWindow>().back()->get_vadjustment();
  const double before = scroll->get_value();
  Gtk::Window question;  // as before most deletions
  question.present();
  this->screen.until([&] { return !this->window.is_active(); }, std::chrono::seconds(1));
  this->show(1000, 500);
  EXPECT_FALSE(this->screen.until([&] { return scroll->get_value() < before - 100; }, std::chrono::milliseconds(400)));
  EXPECT_EQ(this->focused(), "Eintrag 501.");
}

TYPED_TEST(LongList, SelectsByArrowKeysButNotByTab) {
  this->list.make_selectable();
  this->show(1000);
  this->list.turn_to(500);
  for (int step = 0; step < 15; ++step) this->press(GDK_KEY_Up);
  this->press(GDK_KEY_Down);
  EXPECT_TRUE(this->in_sight("Eintrag 486."));
  for (int step = 0; step < 5; ++step) this->window.child_focus(Gtk::DirectionType::TAB_FORWARD);
  ASSERT_NE(this->list.selected(), nullptr);
  EXPECT_EQ(this->list.selected()->id, 486);
}

TYPED_TEST(LongList, TellsAFailureFromNone) {
  this->show(0);
  EXPECT_TRUE(this->screen.shows("Keine Einträge."));
  this->show(3);
  this->list.fill(fail("<gesperrt>"), "Keine Einträge.");
  EXPECT_TRUE(this->screen.shows("Fehler: <gesperrt>"));
  EXPECT_FALSE(this->screen.shows("Eintr"));
}

TEST(Columns, StandBelowTheirTitlesAndShareTheWidthOfTheWindow) {
  support::Screen screen;
  const std::string name = "Hannelore von der Heide-Oberländer";
  const Columns columns{{"ZEIT", 5}, {"NAME", 20}, {"NOTIZ", 20}};
  CardList<int> list([&](int) -> Item {
    return row({wide(columns.cells({"06:00", name, "Notiz"})), button("Löschen", {})});
  });
  Gtk::Window window;
  window.set_default_size(900, 300);
  window.set_child(column({columns.titles_of_list(), list}, Gap::none));
  window.present();
  const auto label_of = [&](const std::string& text) -> Gtk::Label& {
    const auto labels = screen.all<Gtk::Label>();
    return **std::ranges::find(labels, text, [](const Gtk::Label* label) { return label->get_text().raw(); });
  };
  const auto left = [&](const std::string& text) {
    double x = 0, y = 0;
    label_of(text).translate_coordinates(window, 0, 0, x, y);
    return x;
  };
  for (const std::size_t rows : {2u, 50u}) {  // without and with a scroll bar
    list.fill(std::vector<int>(rows), "");
    screen.settle();
    EXPECT_EQ(left("NAME"), left(name)) << rows;
    EXPECT_EQ(left("NOTIZ"), left("Notiz")) << rows;
    EXPECT_EQ(label_of(name).get_layout()->get_line_count(), 1) << rows;
  }

  window.set_default_size(420, 300);  // they wrap before the list scrolls sideways
  screen.settle();
  const auto sideways = screen.all<Gtk::ScrolledWindow>().front()->get_hadjustment();
  EXPECT_EQ(sideways->get_page_size(), sideways->get_upper());
  EXPECT_EQ(left("NOTIZ"), left("Notiz"));
}

TEST(CountedCards, LeaveNoRoomToScrollOnceThereAreNone) {
  support::Screen screen;
  CountedCards list([](std::size_t) -> Item { return text("Einsatz"); });
  Gtk::Window window;
  window.set_default_size(300, 200);
  window.set_child(list);
  window.present();
  const auto* bar = screen.all<Gtk::ScrolledWindow>().back()->get_vscrollbar();
  for (const std::size_t rows : {200u, 0u}) {
    list.open(rows, rows / 2);
    screen.settle();
    EXPECT_EQ(bar->get_child_visible(), rows > 0);
  }
}
