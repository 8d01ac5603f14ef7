#include <gtest/gtest.h>

#include "support/screen.h"
#include "ui/kit/kit.h"
#include "ui/look/drawings.h"

using namespace ui;
using namespace ui::kit;

namespace {

std::string told(Gtk::Widget& widget, GtkAccessibleProperty property) {
  // GTK has no other way to read it: where the text is not the expected one, it returns that.
  char* text = gtk_test_accessible_check_property(GTK_ACCESSIBLE(widget.gobj()), property, "");
  return text ? Glib::convert_return_gchar_ptr_to_stdstring(text) : "";
}
std::string name_of(Gtk::Widget& widget) { return told(widget, GTK_ACCESSIBLE_PROPERTY_LABEL); }

// What a screen reader is told of the widget with the keyboard: the label that names it.
std::string label_of_focus(const Gtk::Window& window) {
  Gtk::Widget* focus = Glib::wrap(gtk_window_get_focus(const_cast<GtkWindow*>(window.gobj())));
  if (GTK_IS_TEXT(focus->gobj())) focus = focus->get_parent();
  for (Gtk::Label* label : support::Screen::all<Gtk::Label>())
    if (char* other = gtk_test_accessible_check_relation(GTK_ACCESSIBLE(focus->gobj()),
                                                         GTK_ACCESSIBLE_RELATION_LABELLED_BY, label->gobj(), nullptr))
      g_free(other);
    else
      return label->get_text();
  return name_of(*focus);
}

struct Person {
  int id;
  std::string name;
};

}  // namespace

TEST(Speech, NamesWhateverHasTheKeyboard) {
  support::Screen screen;
  TextField alone("Suche"), captioned_one("maria.muster");
  SecretField secret("Passwort");
  Choice<int> choice({{1, "Krüger, Eva"}, {2, "Weiß, Jörg"}});
  choice.select(2);
  auto& window = windows::open<Gtk::Window>();
  const std::vector<std::pair<Gtk::Widget*, std::string>> cases = {
      {&link_button("Krüger, Eva", {}), "Krüger, Eva"},
      {&button(drawings::person, "Neuer Patient", {}), "Neuer Patient"},
      {&button("Speichern", {}), "Speichern"},
      {&icon_button(drawings::cross, "Schließen", {}), "Schließen"},
      {&alone, "Suche"},
      {&captioned_one, "Name:"},
      {&secret, "Passwort"},
      {&choice, "Weiß, Jörg"}};
  Gtk::Box& all = column({});
  for (const auto& [widget, name] : cases)
    all.append(widget == &captioned_one ? captioned("Name:", captioned_one) : *widget);
  window.set_child(all);
  screen.settle();
  for (const auto& [widget, name] : cases) {
    widget->grab_focus();
    EXPECT_EQ(label_of_focus(window), name);
  }
  EXPECT_EQ(name_of(choice), "Auswahl") << "GTK would say the name of its class";
  window.unset_child();
  window.close();
}

TEST(Speech, TellsWhoseButtonItIsAndWhatIsChosen) {
  support::Screen screen;
  const auto card = [](const Person& person) -> Item { return row({text(person.name), button("Löschen", {})}); };
  const std::vector<Person> people = {{1, "Eva Krüger"}, {2, "Jörg Weiß"}};
  CardList<Person> list(card), selectable(card);
  selectable.make_selectable();
  Tabs tabs;
  tabs.with({{"SGB V", list}, {"SGB XI", selectable}});
  StatusLine status;
  auto& window = windows::open<Gtk::Window>();
  window.set_child(column({status, tabs}));
  for (auto* each : {&list, &selectable}) each->fill(people, "");
  screen.settle();

  EXPECT_EQ(name_of(tabs), "SGB V");
  Gtk::Widget* remove = screen.find("Löschen", 2);
  remove->grab_focus();
  Gtk::Widget* around = remove;
  while (!around->has_css_class("list-card")) around = around->get_parent();
  EXPECT_EQ(name_of(*around), "Jörg Weiß");

  remove->set_tooltip_text("Für immer");
  status.done("Gespeichert.");
  screen.settle();
  EXPECT_EQ(told(*remove, GTK_ACCESSIBLE_PROPERTY_DESCRIPTION), "Für immer") << "its own again, once that was said";

  tabs.set_current_page(1);
  selectable.turn_to(2);
  screen.settle();
  EXPECT_EQ(name_of(tabs), "SGB XI");
  EXPECT_EQ(name_of(*screen.all<Gtk::ScrolledWindow>().back()), "Jörg Weiß");

  show_message(&window, "Hinweis", "Bitte zuerst eine Rechnung anklicken.");
  screen.settle();
  EXPECT_EQ(told(*screen.find("OK"), GTK_ACCESSIBLE_PROPERTY_DESCRIPTION),
            "Hinweis Bitte zuerst eine Rechnung anklicken.");
  screen.click("OK");
  window.unset_child();
  window.close();
}
