#include "ui/kit/keyboard.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "support/hand.h"
#include "support/screen.h"
#include "ui/kit/enter.h"
#include "ui/kit/kit.h"
#include "ui/shell/login/login.h"

using namespace ui::kit;
using support::Screen;
using ui::keyboard::is_in;

namespace {

struct Keyboard : testing::Test {
  static Gtk::Window& window() { return *Screen::windows().back(); }

  // GTK has no way to make up a key press. Those who listen on its way to the focus hear of it directly.
  static void press(guint key) {
    std::vector<Gtk::Widget*> way;
    for (Gtk::Widget* widget = window().get_focus(); widget; widget = widget->get_parent()) way.push_back(widget);
    if (way.empty()) way.push_back(&window());
    gboolean taken = false;
    for (auto widget = way.rbegin(); widget != way.rend() && !taken; ++widget) {
      const auto controllers = (*widget)->observe_controllers();
      for (guint place = 0; place < controllers->get_n_items() && !taken; ++place)
        if (const auto keys = std::dynamic_pointer_cast<Gtk::EventControllerKey>(controllers->get_object(place));
            keys && keys->get_propagation_phase() == Gtk::PropagationPhase::CAPTURE && keys->get_name().empty())
          g_signal_emit_by_name(keys->gobj(), "key-pressed", key, 0u, 0, &taken);
    }
    if (!taken && key == GDK_KEY_Tab) g_signal_emit_by_name(window().gobj(), "move-focus", GTK_DIR_TAB_FORWARD);
    Screen::settle();
  }

  Screen screen;
};

struct TwoPages : FormWindow {
  explicit TwoPages(std::string& kept) : FormWindow(nullptr, "Zwei Seiten"), kept_(kept) {
    add_page("first", "Vorn");
    add({name});
    add_page("second", "Hinten");
    add({active});
  }
  Result<> store() override {
    kept_ = name.typed() + (active.value() ? " aktiv" : "");
    return {};
  }

  TextField name{"Name"};
  Check active{"Aktiv"};
  std::string& kept_;
};

struct Form : FormWindow {
  explicit Form(std::string& kept) : FormWindow(nullptr, "Formular"), kept_(kept) {
    add_fields({{"Name:", name}, {"Stunden:", hours}, {"Aktiv:", on}, {"Notizen:", note}, {"Ort:", place}});
    add({tick});
    set_focus(name);
  }
  Result<> store() override {
    kept_ = fmt::format("{}|{}|{}|{}|{}|{}", name.typed(), take(hours.value()), on.value(), note.typed(), place.typed(),
                        tick.value());
    return {};
  }

  TextField name, place;
  SpinField hours{0, 23};
  Switch on;
  NoteField note{2};
  Check tick{"Sync"};
  std::string& kept_;
};

}  // namespace

TEST_F(Keyboard, EnterGoesWhereTabGoesAndSendsAFormOnlyFromItsEnd) {
  support::Hand hand;
  std::string kept;
  auto& form = ui::windows::open<Form>(kept);
  screen.settle();
  hand.type("Adam");
  for (Gtk::Widget* next : std::initializer_list<Gtk::Widget*>{&form.hours, &form.on, &form.note}) {
    hand.key("Return");
    EXPECT_TRUE(is_in(*next));
  }
  hand.type("eins");
  hand.key("Return");
  hand.type("zwei");
  hand.key("Tab");
  for (const char* field : {"Ort:", "Sync"}) {
    EXPECT_EQ(kept, "") << field;
    hand.key("Return");
  }
  EXPECT_EQ(kept, "Adam|0|false|eins\nzwei||false");
}

TEST_F(Keyboard, EnterTurnsAFormsPagesAndSendsItWithItsTick) {
  std::string kept;
  auto& form = ui::windows::open<TwoPages>(kept);
  screen.type("Name", "Adam");
  form.name.grab_focus();
  press(GDK_KEY_Return);
  ASSERT_EQ(kept, "");
  ASSERT_TRUE(is_in(form.active));
  for (const bool shown : {true, false}) form.set_focus_visible(shown);  // as GTK does, at the key and a little later
  EXPECT_TRUE(form.get_focus_visible());
  screen.click("Aktiv");
  press(GDK_KEY_Return);
  EXPECT_EQ(kept, "Adam aktiv");
}

TEST_F(Keyboard, EnterLeadsPastButtonsAndThroughDropDownsToWhatStoresTheFields) {
  support::Hand hand;
  TextField name("Name"), place("Ort");
  Choice<int> settled({{1, "Eva"}, {2, "Ida"}}), level({{1, "niedrig"}, {2, "hoch"}}), last({{1, "früh"}, {2, "spät"}});
  mark_settled(settled, true);
  std::string stored;
  Button store("Aufnehmen", [&] {
    stored += fmt::format("{} {} {} {};", name.typed(), *level.chosen(), place.typed(), *last.chosen());
    name.set("");
    place.set("");
  });
  Gtk::Box& with_drop_down = column({name, button("Suchen", [&] { stored += "gesucht;"; }), settled, level, place});
  auto& window = ui::windows::open<Gtk::Window>();
  window.set_child(column({as_form(with_drop_down, store), as_form(last, store), store}));
  screen.settle();
  hand.click("Name");
  hand.type("Adam");
  hand.key("Return");
  hand.key("Down");
  hand.key("Return");
  ASSERT_TRUE(is_in(place));
  hand.type("Ulm");
  hand.key("Return");
  EXPECT_EQ(stored, "Adam 2 Ulm 1;");
  EXPECT_TRUE(is_in(name));

  // The Enter that takes an entry does nothing else. The next one stores, however soon it comes.
  hand.click(last);
  hand.key("Down");
  hand.key("Return");
  EXPECT_EQ(last.chosen(), 2);
  EXPECT_TRUE(is_in(store));
  EXPECT_EQ(stored, "Adam 2 Ulm 1;");
  hand.key("Return");
  EXPECT_EQ(stored, "Adam 2 Ulm 1; 2  2;");
}

TEST_F(Keyboard, EnterOnlyLeadsToWhatSends) {
  support::Hand hand;
  TextField recipient("Empfänger");
  int sent = 0;
  Button send("Senden", [&] { ++sent; });
  auto& window = ui::windows::open<Gtk::Window>();
  window.set_child(column({as_form(recipient, send, AtEnd::lead), send}));
  screen.settle();
  hand.click("Empfänger");
  hand.key("Return");
  EXPECT_TRUE(is_in(send));
  EXPECT_EQ(sent, 0);
}

TEST_F(Keyboard, ArrowsChooseWithinAGroupOfTicksAndChangeNoSingleOne) {
  support::Hand hand;
  Check active("Aktiv"), statutory("Gesetzlich"), other("Privat");
  other.set_group(statutory);
  auto& window = ui::windows::open<Gtk::Window>();
  window.set_child(column({active, statutory, other}));
  screen.settle();
  active.grab_focus();
  for (const char* arrow : {"Down", "Up", "Left", "Right", "KP_Down", "ctrl+Down"}) {
    hand.key(arrow);
    EXPECT_FALSE(active.value()) << arrow;
  }
  hand.key("space");
  EXPECT_TRUE(active.value());
  hand.key("Tab");
  hand.key("Down");
  EXPECT_TRUE(other.value());
  hand.key("Up");
  EXPECT_TRUE(statutory.value());
}

TEST_F(Keyboard, StaysOnAClickedTab) {
  support::Hand hand;
  int billed = 0;
  TextField month("Monat");
  Tabs tabs;
  tabs.with({{"SGB V", column({text("Leer")})}, {"Privat", column({button("Abrechnen", [&] { ++billed; })})}});
  auto& window = ui::windows::open<Gtk::Window>();
  window.set_child(column({month, tabs}));
  screen.settle();
  hand.click("Monat");
  hand.click("Privat");
  EXPECT_TRUE(tabs.has_focus());
  hand.pause();
  hand.key("Return");
  EXPECT_EQ(billed, 0);
}

TEST_F(Keyboard, GoesOnInThePageThatAKeyOpened) {
  screen.open("dashboard");
  Gtk::Stack& pages = *screen.all<Gtk::Stack>().front();
  press(GDK_KEY_Return);
  window().unset_focus();
  screen.open("payer");
  EXPECT_TRUE(is_in(*pages.get_visible_child()));
}

TEST_F(Keyboard, RestsBesideALockedButtonAndComesBackUnlessItWasLedElsewhere) {
  auto& dialog = ui::windows::open<Dialog>(nullptr, "Arbeit");
  Button &menu = button("Menü", {}), &pressed = button("Zweiter", {}), &next = button("Weiter", {});
  Gtk::Box& buttons = row({button("Erster", {}), pressed});
  dialog.add({row({menu, buttons, next})});
  screen.settle();
  const auto work = [&] {
    pressed.grab_focus();
    ui::background::run(
        dialog, {{buttons}}, [] { return Result<>(); }, [](const Result<>&) {});
  };
  work();
  screen.finish_work();
  EXPECT_TRUE(is_in(pressed));
  work();
  press(GDK_KEY_Tab);
  EXPECT_TRUE(is_in(next));
  screen.finish_work();
  EXPECT_TRUE(is_in(next));
  menu.grab_focus();
  press(GDK_KEY_Tab);
  EXPECT_TRUE(is_in(buttons)) << "where it rested, nothing can be pressed";
}

TEST_F(Keyboard, ChoosesInADropDownFromItsEntryOnWhereverTheMouseLies) {
  auto& dialog = ui::windows::open<Dialog>(nullptr, "Auswahl");
  Choices<int> entries;
  for (int number = 0; number < 1000; ++number) entries.emplace_back(number, std::to_string(number));
  auto& choice = make<Choice<int>>(entries);
  choice.select(700);
  dialog.add({choice});
  choice.grab_focus();
  support::Hand hand;
  hand.key("Return+Down");  // which comes before the list is drawn
  hand.key("Return");
  EXPECT_EQ(choice.chosen(), 701);
  choice.select(700);
  screen.click("700");
  ASSERT_TRUE(screen.until([&] { return dialog.get_focus() && dialog.get_focus()->get_prev_sibling(); }));
  Gtk::Widget* row = dialog.get_focus();
  // What the mouse does to the row under it.
  gtk_widget_activate_action(row->get_prev_sibling()->gobj(), "listitem.select", "(bb)", false, false);
  row->get_next_sibling()->grab_focus();
  hand.key("Return");
  EXPECT_EQ(choice.chosen(), 701);
  hand.pause();
  hand.key("Return+Down");
  hand.key("Return");
  EXPECT_EQ(choice.chosen(), 702);
}

TEST_F(Keyboard, LettersChooseInADropDownWhatTheyFitAlone) {
  support::Hand hand;
  auto& dialog = ui::windows::open<Dialog>(nullptr, "Auswahl");
  auto& patient = make<Choice<std::string>>(choices_of(
      {"-- Bitte wählen --", "Erna Brandt (ID 2)", "Gerda Brandt (ID 3)", "Otto Köhler (ID 4)", "Otto Meyer (ID 5)"}));
  auto& before = make<TextField>("Vorher");
  auto& after = make<TextField>("Nachher");
  dialog.add({before, patient, after});
  const auto type = [&](const char* letters, const char* keys) {
    hand.type(letters);
    for (const std::string& key : base::text::split(keys, ' ')) hand.key(key);
    return patient.text();
  };
  patient.grab_focus();
  EXPECT_EQ(type("gerda", "Tab"), "Gerda Brandt (ID 3)");
  EXPECT_TRUE(is_in(after));
  hand.key("shift+Tab");
  // Two fit, and then none: the list stays open and hears on.
  EXPECT_EQ(type("Otto", "Tab Return"), "Gerda Brandt (ID 3)");
  EXPECT_EQ(type("5", "Tab"), "Gerda Brandt (ID 3)");
  EXPECT_TRUE(is_in(patient));
  hand.key("BackSpace");
  EXPECT_EQ(type(" kö", "shift+Tab"), "Otto Köhler (ID 4)");
  EXPECT_TRUE(is_in(before));
  hand.key("Tab");
  EXPECT_EQ(type("e", "Escape"), "Otto Köhler (ID 4)");
  EXPECT_EQ(type("b", "Down Return"), "Erna Brandt (ID 2)");  // the arrow goes on from the first entry with a "B"
  EXPECT_EQ(type("ger", "BackSpace BackSpace BackSpace Return"), "Erna Brandt (ID 2)");
  hand.type("otto m");
  patient.offer(choices_of({"Otto Meyer (ID 5)", "Erna Brandt (ID 2)", "Otto Köhler (ID 4)"}));  // while it is open
  EXPECT_EQ(type("", "Return"), "Otto Meyer (ID 5)");
}

TEST_F(Keyboard, LettersInADropDownAlsoShowTheNextEntriesThatTheyMayFit) {
  support::Hand hand;
  std::vector<std::string> names(40, "Adam");
  for (const int place : {20, 21, 22}) names[place] = fmt::format("Müller {}", place);
  auto& patient = make<Choice<std::string>>(choices_of(names));
  ui::windows::open<Dialog>(nullptr, "Auswahl").add({patient});
  patient.grab_focus();
  hand.type("mül");
  const auto labels = screen.all<Gtk::Label>();
  const auto last = std::ranges::find(labels, "Müller 22", &Gtk::Label::get_text);
  ASSERT_NE(last, labels.end());
  Gtk::Widget& list = *(*last)->get_ancestor(GTK_TYPE_SCROLLED_WINDOW);
  double left = 0, top = 0;
  (*last)->translate_coordinates(list, 0, 0, left, top);
  EXPECT_LE(top + (*last)->get_height(), list.get_height());
}

TEST_F(Keyboard, TabChoosesNeitherAnAccountNorAProfileOnItsWay) {
  ui::login::show_user_picker(screen.app, screen.state, [] {});
  const auto lists = screen.all<Gtk::ListBox>();
  for (Gtk::ListBox* list : lists) list->select_row(*list->get_row_at_index(1));
  lists.at(0)->get_selected_row()->grab_focus();
  press(GDK_KEY_Tab);
  press(GDK_KEY_Tab);
  EXPECT_TRUE(is_in(*lists.at(1)));
  press(GDK_KEY_Tab);
  EXPECT_TRUE(is_in(*lists.at(0)));
  for (Gtk::ListBox* list : lists) EXPECT_EQ(list->get_selected_row()->get_index(), 1);
}
