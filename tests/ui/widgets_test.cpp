#include <gtest/gtest.h>

#include "base/files.h"
#include "support/hand.h"
#include "support/screen.h"
#include "ui/kit/kit.h"
#include "ui/kit/labels.h"
#include "ui/kit/photo.h"
#include "ui/kit/raster.h"
#include "ui/look/icons.h"

using namespace ui;
using namespace ui::kit;

namespace {

// A form as pages have them, on the smallest thing that can be stored.
class NameForm : public windows::FormWindow {
 public:
  explicit NameForm(std::string& stored) : FormWindow(nullptr, "Name"), stored_name_(stored) {
    add_fields({{"Vorname", name_}});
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

TEST(Dialog, GrowsWithWhatItShowsAndScrollsOnlyWhereTheScreenEnds) {
  support::Screen screen;
  support::Hand hand;
  auto& dialog = windows::open<windows::Dialog>(nullptr, "Lang");
  dialog.add_buttons({dialog.close_button()});
  const auto add = [&](int fields) {
    while (fields-- > 0) dialog.add({make<TextField>()});
    screen.settle();
    return dialog.get_height();
  };
  const int before = add(1);
  EXPECT_GE(add(9), before + 9 * 20);
  const auto content = screen.all<Gtk::ScrolledWindow>().at(0)->get_vadjustment();
  EXPECT_EQ(content->get_page_size(), content->get_upper());

  add(50);
  screen.all<TextField>().back()->grab_focus();
  const double end = content->get_upper() - content->get_page_size() - 20;
  EXPECT_TRUE(screen.until([&] { return content->get_value() > end; })) << "it scrolls to where the keyboard is";
  hand.click(*screen.all<TextField>().back());

  auto& note = make<NoteField>(2);
  dialog.add({note});
  screen.settle();
  content->set_value(content->get_upper());
  const double bottom = content->get_value();
  note.set(std::string(20, '\n'));
  hand.wheel(note, 1);
  EXPECT_GT(note.get_vadjustment()->get_value(), 0);
  note.set("kurz");
  hand.wheel(note, -1);
  EXPECT_LT(content->get_value(), bottom) << "a short note scrolls what is around it";
  hand.click("Schließen");
  EXPECT_TRUE(screen.windows().empty());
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

TEST(Message, TriesNoOtherWidthForAParagraph) {
  support::Screen screen;
  std::string paragraph;
  for (int word = 0; word < 100; ++word) paragraph += "Pflege ";
  windows::show_message(nullptr, "Hinweis", paragraph);
  Gtk::Widget* text = support::Screen::all<Gtk::MessageDialog>().front()->get_message_area()->get_last_child();
  int least = 0, natural = 0, baseline = 0;
  text->measure(Gtk::Orientation::HORIZONTAL, -1, least, natural, baseline, baseline);
  EXPECT_EQ(least, natural);
  screen.click("OK");
}

TEST(Labels, CutAndEscapeByCharacters) {
  EXPECT_EQ(utils::auswahl_als_text("Grüße", 4, 1), "rüß");
  EXPECT_EQ(utils::auswahl_als_text("Grüße", 2, 99), "üße");
  EXPECT_EQ(utils::auswahl_als_text("Grüße", 3, 3), std::nullopt);
  EXPECT_EQ(utils::auswahl_als_text("Grüße", 5, 7), std::nullopt);
  EXPECT_EQ(rich("<b>{:<4}</b>{:.2f}{}", "ä&", 1.5, bold("<")).markup(), "<b>ä&amp;  </b>1.50<b>&lt;</b>");
  support::Screen screen;
  EXPECT_EQ(Label(std::string(100'000, 'x') + " \x01" + "Ende").get_text().raw(), std::string(300, 'x') + "… Ende");
  NoteField note;
  note.set(std::string(100'000, 'x'));
  EXPECT_EQ(note.typed().size(), 100'000u);
  EXPECT_EQ(note.view().get_wrap_mode(), Gtk::WrapMode::NONE) << "to wrap it would freeze the form";
}

TEST(Labels, TellAQuarterFromAHalf) {
  support::Screen screen;
  const auto height = [](const char* shown) {
    return Label(shown).get_layout()->get_pixel_logical_extents().get_height();
  };
  EXPECT_GT(height("¼"), height("1"));
  EXPECT_EQ(Label("¼ & ½").get_text(), "¼ & ½");
}

TEST(Labels, AreSelectableOutsideButtons) {
  support::Screen screen;
  Label& free = text("Nummer: A123");
  Gtk::Button& pressed = link_button("Drucken", {});
  Gtk::Window window;
  window.set_child(row({free, pressed}));
  window.present();
  screen.settle();
  for (Gtk::Widget* pointed_at : {static_cast<Gtk::Widget*>(&free), pressed.get_child()})
    pointed_at->set_state_flags(Gtk::StateFlags::PRELIGHT, false);
  EXPECT_TRUE(free.get_selectable());
  EXPECT_FALSE(free.get_can_focus()) << "Tab passes it by";
  EXPECT_FALSE(dynamic_cast<Gtk::Label*>(pressed.get_child())->get_selectable());
}

TEST(Output, ShowsALongReportWholeAndInOrder) {
  support::Screen screen;
  std::string report = "Hinweise";
  for (int line = 0; line < 20'000; ++line) report += "\nPrüfung " + std::to_string(line);
  Output output;
  output.set("Ein früherer Bericht\n" + report);
  output.set(report);
  EXPECT_TRUE(screen.until([&] { return output.typed() == report; }));
  output.set(report);
  output.add_line("Ende");
  screen.settle();
  EXPECT_TRUE(output.typed() == report + "\nEnde");
}

TEST(TextTable, PutsTheColonIntoItsColumn) {
  EXPECT_EQ(utils::raster_label("Name", "Meier", 10), "Name ... : Meier");
  EXPECT_EQ(utils::raster_label("Name", "Meier", 7), "Name  : Meier");
  EXPECT_EQ(utils::raster_kv("", "Diagnosen", "F03", 28), " Diagnosen ............... : F03");
}

TEST(DropDown, TellsOnlyOfWhatAPersonChose) {
  support::Screen screen;
  Choice<int> level({{1, "Pflegegrad 1"}, {2, "Pflegegrad 2"}});
  int chosen = 0;
  Gtk::Window window;
  window.set_child(captioned("Grad:", level.on_change([&] { ++chosen; })));
  window.present();
  screen.choose("Grad:", "Pflegegrad 2");
  level.offer({{0, "keiner"}, {1, "Pflegegrad 1"}, {2, "Pflegegrad 2"}});
  EXPECT_EQ(level.chosen(), 2);
  EXPECT_FALSE(level.select(7));
  level.select_stored(7, "Stufe 7");
  screen.settle();
  EXPECT_EQ(level.chosen(), 7);
  EXPECT_EQ(chosen, 1);
  level.offer({});
  EXPECT_EQ(level.value().error().text, "Grad: Bitte treffen Sie eine Auswahl.");
}

TEST(Fields, NameWhatTheyCannotRead) {
  support::Screen screen;
  AmountField amount;
  TimeField time;
  Gtk::Window window;
  window.set_child(captioned_grid({{"Betrag (€):", amount}, {"Beginn", time}}));
  EXPECT_EQ(amount.optional_value().value(), std::nullopt);
  for (const char* nonsense : {"", "nan", "1e3", "-1", "1.500,50"}) {
    amount.set_text(nonsense);
    EXPECT_TRUE(amount.value().error().text.starts_with("Betrag: ")) << nonsense;
  }
  for (const auto& [typed, read] : {std::pair{"8:30", "08:30"},
                                    {"9.30", "09:30"},
                                    {"16,00", "16:00"},
                                    {"730", "07:30"},
                                    {"2215", "22:15"},
                                    {"7", "07:00"},
                                    {":30", ""},
                                    {"24:00", ""},
                                    {"30", ""},
                                    {"12345", ""}}) {
    time.set_text(typed);
    EXPECT_EQ(time.value().map([](base::dates::Time value) { return base::dates::format(value); }).value_or(""), read)
        << typed;
  }
}

TEST(NumberWithButtons, IsReadAsTypedOrNamedWithItsRange) {
  support::Screen screen;
  SpinField temperature(0, 45, 0.1, 1), pulse(0, 300), hours(1, 24);
  Gtk::Window window;
  window.set_child(captioned_grid({{"Temperatur", temperature}, {"Puls", pulse}, {"Stunden", hours}}));
  window.present();
  const std::string no_temperature = "Temperatur: Bitte geben Sie eine Zahl von 0 bis 45 ein.",
                    no_pulse = "Puls: Bitte geben Sie eine ganze Zahl von 0 bis 300 ein.",
                    no_hours = "Stunden: Bitte geben Sie eine ganze Zahl von 1 bis 24 ein.";
  struct Case {
    SpinField& field;
    const char* typed;
    std::variant<double, std::string> read;
  };
  for (const auto& [field, typed, read] : std::vector<Case>{{temperature, "36,9", 36.9},
                                                            {temperature, "37.25", 37.25},
                                                            {temperature, "39,5 °C", 39.5},
                                                            {temperature, "", 0.0},
                                                            {temperature, "395", no_temperature},
                                                            {temperature, "warm", no_temperature},
                                                            {temperature, "37½", no_temperature},
                                                            {temperature, "39,5°C", 39.5},
                                                            {temperature, "8p", no_temperature},
                                                            {pulse, "72/min", 72.0},
                                                            {pulse, "72bpm", 72.0},
                                                            {pulse, "8o", no_pulse},
                                                            {pulse, "1oo /min", no_pulse},
                                                            {pulse, "7,8", no_pulse},
                                                            {pulse, "1.000", no_pulse},
                                                            {pulse, "135/125", no_pulse},
                                                            {pulse, "880", no_pulse},
                                                            {hours, "24 h", 24.0},
                                                            {hours, "", no_hours}}) {
    field.set_text(typed);
    for (const bool left : {false, true}) {
      if (left) field.update();  // as GTK does when the keyboard goes
      const auto value = field.value();
      EXPECT_TRUE(value ? read == decltype(read)(*value) : read == decltype(read)(value.error().text))
          << typed << (left ? " after leaving" : "");
      EXPECT_EQ(field.get_text(), typed);
    }
  }
  temperature.set(36.9);
  for (int step = 0; step < 6; ++step) temperature.spin(Gtk::SpinType::STEP_FORWARD, 0.1);
  EXPECT_EQ(temperature.value(), 37.5) << "whatever tenths add up to";
}

TEST(Fields, ShareARowWithoutAComplaintOfGtk) {
  support::Screen screen;
  Gtk::Window window;
  window.set_child(column(
      {row({row({text("Eins zwei"), make<TextField>()}), text("drei vier"), make<TextField>(), make<SpinField>(0, 9),
            button("Los", {}), make<Choice<int>>(), make<Check>("Ja"), make<Switch>(), link_button("Mehr", {})})}));
  window.present();
  EXPECT_TRUE(screen.shows("Mehr"));
}

TEST(FileChooser, HandsOverWhatWasChosen) {
  support::Screen screen;
  Gtk::Window window;
  window.present();
  const auto folder = screen.folder.path() / "Ablage";
  ASSERT_TRUE(base::files::make_folder(folder) && base::files::write(folder / "alt.txt", ""));
  using Kind = FileRequest::Kind;
  for (const auto& [kind, file] :
       {std::pair{Kind::open, folder / "alt.txt"}, {Kind::save, folder / "neu.txt"}, {Kind::folder, folder}}) {
    std::filesystem::path chosen;
    choose_file(&window, {kind, "Datei"}, [&](const std::filesystem::path& answer) { chosen = answer; });
    screen.choose_file(file);
    EXPECT_EQ(chosen, file);
  }
}

TEST(DropDown, KeepsItsWindowOnTheScreen) {
  support::Screen screen;
  Gtk::Window window;
  window.set_child(make<Choice<std::string>>(choices_of({std::string(300, 'm')})));
  window.present();
  screen.settle();
  EXPECT_LT(window.get_width(), 1280);
}

// On Wayland, GTK ends the program where a menu points at what is out of sight.
TEST(Menus, BringWhatTheyHangOnIntoSight) {
  support::Screen screen;
  Gtk::Window window;
  auto& menu = make<Gtk::Popover>();
  Button& more = button("Mehr", {});
  utils::attach_popover(more, menu);
  auto& choice = make<Choice<std::string>>(choices_of({"eins", "zwei"}));
  auto& high = make<Gtk::Box>();
  high.set_size_request(-1, 5000);
  Gtk::ScrolledWindow scrolled;
  scrolled.set_child(column({more, choice, high}));
  window.set_child(scrolled);
  window.present();
  const auto scroll_away = [&] {
    screen.settle();
    scrolled.get_vadjustment()->set_value(4000);
    screen.settle();
  };
  scroll_away();
  g_signal_emit_by_name(more.gobj(), "clicked");
  EXPECT_LT(scrolled.get_vadjustment()->get_value(), 200);
  menu.popdown();
  scroll_away();
  choice.activate();
  EXPECT_TRUE(screen.until([&] { return scrolled.get_vadjustment()->get_value() < 200; }));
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

TEST(Photo, IsReadOnlyWhereThatIsSureToEnd) {
  const support::Screen screen;
  using namespace std::string_literals;
  const std::string drawing = R"(<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>)";
  const std::string sides = "\0\0\x4e\x20\0\0\x4e\x20"s;  // 20,000 each
  const std::string phone =
      "\0\0\0\x18"
      "ftypheic\0\0\0\0mif1heic\0\0\0\x14ispe\0\0\0\0"s;
  constexpr char drawn[] = "Die Datei ist eine Zeichnung, kein Foto.", large[] = "Das Bild hat mehr als 200 Megapixel.";
  // The name says nothing.
  const std::pair<std::string, std::string> cases[] = {{drawing, drawn},
                                                       {"<?xml version='1.0'?>\n<!-- -->" + drawing, drawn},
                                                       {"\0\0\0\x47idat"s + drawing, drawn},
                                                       {"P5 20000 20000 255\n" + std::string(99, ' '), large},
                                                       {phone + sides, large},
                                                       {"P5 3 1 255\n   ", ""},
                                                       {"no picture", ""}};
  const std::string file = screen.folder.path() / "photo.png";
  for (const auto& [bytes, refusal] : cases) {
    base::take(base::files::write(file, bytes));
    const auto copy = upright_copy(file);
    EXPECT_EQ(copy ? "" : copy.error().text, refusal) << bytes;
    const Photo shown(48, file);
    screen.finish_work();
    if (!refusal.empty()) {
      EXPECT_EQ(shown.get_tooltip_text().raw(), "Foto nicht lesbar: " + refusal) << bytes;
    }
  }
}

TEST(ListPhoto, IsReadAfterThoseBeforeItAndOnlyWhileItIsShown) {
  const support::Screen screen;
  const auto file = [&](const char* name) { return (screen.folder.path() / name).string(); };
  const auto write = [&](const char* name) { base::take(base::files::write(file(name), "P5 3 1 255\n   ")); };
  const auto is_read = [](const ListPhoto& photo) { return photo.get_paintable()->get_intrinsic_height() == 16; };
  write("gone"), write("first"), write("hidden");
  base::take(base::files::write(file("broken"), "no picture"));
  auto& gone = make<ListPhoto>(48, file("gone"));
  ListPhoto broken(48, file("broken")), first(48, file("first")), hidden(48, file("hidden")), last(48, file("last"));
  first.property_paintable().signal_changed().connect([&] {
    if (is_read(first)) write("last");  // if that had been begun before, it would have found nothing
  });
  Gtk::Box& list = column({gone, broken, first, hidden, last});
  Gtk::Window window;
  window.set_child(list);
  window.present();
  list.remove(gone);  // while it is read
  hidden.set_visible(false);
  EXPECT_TRUE(screen.until([&] { return is_read(last); })) << last.get_tooltip_text();
  EXPECT_TRUE(broken.get_has_tooltip());
  EXPECT_FALSE(is_read(hidden));
  hidden.set_visible();
  EXPECT_TRUE(screen.until([&] { return is_read(hidden); }));
}

TEST(LongChoice, KeepsAChoiceFarDownAndListsEverythingAfterAWhile) {
  support::Screen screen;
  ui::kit::Choices<int> many;
  for (int number = 0; number < 18'000; ++number) many.emplace_back(number, std::to_string(number));
  ui::kit::Choice<int> field(many);
  field.select(7'000);
  many.erase(many.begin());
  field.offer(many);
  EXPECT_EQ(field.chosen(), 7'000);
  EXPECT_TRUE(screen.until([&] { return field.get_model()->get_n_items() == many.size(); }, std::chrono::seconds(60)));
  EXPECT_EQ(field.chosen(), 7'000);
}
