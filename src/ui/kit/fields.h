#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/dates.h"
#include "base/enums.h"
#include "base/result.h"
#include "ui/kit/exceptions.h"
#include "ui/kit/layout.h"

// Fields that know their type, for forms and pages alike. What cannot be read is said, with the field's name from its
// caption. What the program puts into a field never counts as a person's choice.
namespace ui::kit {

class TextField : public Gtk::Entry, public Named {
 public:
  // With a number of characters it is that narrow; without, as wide as its place.
  explicit TextField(const std::string& placeholder = "", int characters = 0);

  // What the program fills in or empties cannot be undone.
  void set_text(const Glib::ustring& text);
  void set(const std::string& text) { set_text(text); }
  std::string typed() const { return get_text().raw(); }
  std::string trimmed() const;
  std::optional<std::string> if_filled() const;  // trimmed, and nothing where that is empty

  // A sentence of its own for what cannot be read, in place of the field's name and the usual request.
  TextField& refusing(const std::string& sentence);
  TextField& on_enter(sigc::slot<void()> work);

 protected:
  tl::unexpected<base::Error> refusal(const std::string& request) const;

 private:
  std::string refusal_;
};

// For what nobody but the typing person shall know. It shows dots, and a screen reader, which asks for `get_text`, gets
// no more than those.
class SecretField : public Gtk::PasswordEntry, public Named {
 public:
  explicit SecretField(const std::string& placeholder = "");
  void set(const std::string& text) { set_text(text); }
  std::string typed() const;
  std::string trimmed() const;
  SecretField& revealing();  // with a button that shows it

 private:
  Glib::ustring get_text_vfunc() const override;
};

// For a number, such as an id or a part of a date, which is replaced more often than mended: the first click into the
// field selects all of it, as Tab does, and so does a double click. A later click places the cursor.
class DigitsField : public TextField {
 public:
  explicit DigitsField(const std::string& placeholder = "", int characters = 0);
};

// `value` refuses an empty field, `optional_value` reads it as nothing.
template <class Value, class Field = DigitsField>
class TypedField : public Field {
 public:
  using Field::Field;
  virtual base::Result<Value> value() const = 0;
  base::Result<std::optional<Value>> optional_value() const {
    if (this->trimmed().empty()) return std::nullopt;
    return value().map([](const Value& read) { return std::optional(read); });
  }
};

// Whoever types "1.500" as a sum does not mean 1.50 €. Only rates, such as a price per minute, have more decimals.
enum class Money { sum, rate };

// Euros, with a comma or a point, finite and not negative.
class AmountField : public TypedField<double> {
 public:
  explicit AmountField(const std::string& placeholder = "", Money kind = Money::sum)
      : TypedField(placeholder, 10), kind_(kind) {}
  // With two decimals, and all others that it has.
  void set(std::optional<double> amount);
  base::Result<double> value() const override;

 private:
  Money kind_;
};

class NumberField : public TypedField<int> {
 public:
  explicit NumberField(const std::string& placeholder = "", int least = 0, int most = std::numeric_limits<int>::max())
      : TypedField(placeholder, 6), least_(least), most_(most) {}
  void set(std::optional<int> number);
  base::Result<int> value() const override;

 private:
  int least_, most_;
};

// "7.3.2024" or "2024-03-07". A field that takes either shows the first.
enum class DateForm { german, iso, either };

class DateField : public TypedField<base::dates::Date, TextField> {
 public:
  explicit DateField(const std::string& placeholder = "", DateForm form = DateForm::german)
      : TypedField(placeholder, 12), form_(form) {}
  void set(std::optional<base::dates::Date> day);
  base::Result<base::dates::Date> value() const override;

 private:
  DateForm form_;
};

// "8:30", "08:30", "8.30", "8,30" from the number pad, "830", or "8" for the full hour.
class TimeField : public TypedField<base::dates::Time> {
 public:
  explicit TimeField(const std::string& placeholder = "") : TypedField(placeholder, 6) {}
  base::Result<base::dates::Time> value() const override;
};

// A number between two bounds, with buttons for a step up and down. Without digits it is a whole one.
class SpinField : public Gtk::SpinButton, public Named {
 public:
  SpinField(double least, double most, double step = 1, unsigned digits = 0);
  void set(double number);
  // What it shows, also while that is still being typed. A unit may follow the number, and an empty field is 0 where
  // the bounds begin there.
  base::Result<double> value() const;

 private:
  std::optional<double> read() const;
};

// Calls back once a person has typed, not for every step in between.
class SearchField : public TextField {
 public:
  SearchField(const std::string& placeholder, sigc::slot<void()> search);
  void clear();

 private:
  sigc::slot<void()> search_;
  sigc::connection waiting_;
};

// Several lines of text. Tab leaves it.
class NoteField : public Gtk::ScrolledWindow {
 public:
  explicit NoteField(int lines = 4);
  void set(const std::string& text) { view_.get_buffer()->set_text(text); }
  std::string typed() const { return view_.get_buffer()->get_text().raw(); }
  std::string trimmed() const;
  Gtk::TextView& view() { return view_; }

 protected:
  sigc::connection watching_words_;

 private:
  Gtk::TextView view_;
};

// A report or a log, to be read and copied. It takes the height that is left.
class Output : public NoteField {
 public:
  explicit Output(int lines = 6);
  void set(const std::string& text);
  void add_line(const std::string& line);

 private:
  bool show_more();

  std::string waiting_;
};

// A switch or a check box.
template <class Widget>
class TwoStates : public Widget {
 public:
  template <class... Caption>
  explicit TwoStates(const Caption&... caption) : Widget(caption...) {
    this->set_halign(Gtk::Align::START);
    this->set_valign(Gtk::Align::CENTER);
    this->property_active().signal_changed().connect([this] {
      if (std::exchange(known_, value()) != value()) exceptions::watch_over([this] { changed_.emit(); });
    });
  }
  bool value() const { return this->get_active(); }
  void set(bool on) {
    known_ = on;
    this->set_active(on);
  }
  TwoStates& on_change(sigc::slot<void()> work) {
    changed_.connect(std::move(work));
    return *this;
  }

 private:
  bool known_ = false;
  sigc::signal<void()> changed_;
};
using Switch = TwoStates<Gtk::Switch>;
using Check = TwoStates<Gtk::CheckButton>;

// What a Choice is, whatever its values are.
class ChoiceOfTexts : public Gtk::DropDown, public Named {
 protected:
  ChoiceOfTexts();
  const std::vector<std::string>& texts() const { return texts_; }
  void show_texts(std::vector<std::string> texts, std::size_t selected);
  void select_place(std::size_t place);

  sigc::signal<void()> chosen_;

 private:
  void list_until(std::size_t place);

  std::vector<std::string> texts_;
  guint known_ = GTK_INVALID_LIST_POSITION;
  bool setting_ = false;
};

template <class Value>
using Choices = std::vector<std::pair<Value, std::string>>;

// Texts that stand for themselves, and the labels of an enumeration.
Choices<std::string> choices_of(const std::vector<std::string>& texts);
template <base::enums::Tabled Enum>
Choices<Enum> choices_of() {
  Choices<Enum> choices;
  for (const auto& entry : base::enums::all<Enum>) choices.emplace_back(entry.value, entry.label);
  return choices;
}

// A drop-down of values, each with its text. An entry such as "Alle" is an empty optional among the values.
template <class Value>
class Choice : public ChoiceOfTexts {
 public:
  Choice() = default;
  explicit Choice(Choices<Value> choices) { offer(std::move(choices)); }

  // Other entries. The chosen value stays where it is among them; else it is the first.
  void offer(Choices<Value> choices) {
    const std::optional<Value> before = chosen();
    values_.clear();
    values_.reserve(choices.size());
    std::vector<std::string> offered;
    offered.reserve(choices.size());
    for (auto& [value, text] : choices) {
      values_.push_back(std::move(value));
      offered.push_back(std::move(text));
    }
    show_texts(std::move(offered), before ? place_of(*before).value_or(0) : 0);
  }
  // False, and nothing changes, where the value is not offered.
  bool select(const Value& value) {
    const auto place = place_of(value);
    if (place) select_place(*place);
    return place.has_value();
  }
  // For what is stored: it becomes a further entry where it is not offered, so that saving does not replace it.
  void select_stored(const Value& value, const std::string& text) {
    if (select(value)) return;
    std::vector<std::string> more = texts();
    more.push_back(text);
    values_.push_back(value);
    show_texts(std::move(more), values_.size() - 1);
  }

  // Nothing only where nothing is offered.
  std::optional<Value> chosen() const {
    if (get_selected() >= values_.size()) return std::nullopt;
    return std::optional<Value>(std::in_place, values_[get_selected()]);
  }
  base::Result<Value> value() const {
    if (const auto found = chosen()) return *found;
    return base::fail(named("Bitte treffen Sie eine Auswahl."));
  }
  std::string text() const { return chosen() ? texts()[get_selected()] : ""; }
  Choice& on_change(sigc::slot<void()> work) {
    chosen_.connect(std::move(work));
    return *this;
  }

 private:
  std::optional<std::size_t> place_of(const Value& value) const {
    const auto found = std::ranges::find(values_, value);
    if (found == values_.end()) return std::nullopt;
    return static_cast<std::size_t>(found - values_.begin());
  }

  std::vector<Value> values_;
};

}  // namespace ui::kit
