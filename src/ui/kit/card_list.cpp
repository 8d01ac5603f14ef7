#include "ui/kit/card_list.h"

#include "ui/kit/keyboard.h"
#include "ui/kit/labels.h"
#include "ui/kit/speech.h"

namespace ui::kit {

Cards::Cards() {
  append_to(sheet_, {above_, below_});
  scroll(scrolled_, sheet_);
  sheet_.set_valign(Gtk::Align::START);
  const auto focus = Gtk::EventControllerFocus::create();
  resting_ = focus->property_is_focus().signal_changed().connect([this] { rests_since_ = g_get_monotonic_time(); });
  add_controller(focus);
  // From the list itself, GTK would go to its first or last card, which may lie beyond the edge, and from one that was
  // scrolled away, out of the list.
  keyboard::intercept(*this, [this](guint key) {
    const bool is_arrow = key == GDK_KEY_Down || key == GDK_KEY_Up;
    if (!(is_focus() || (!selectable_ && scrolled_.is_focus())) || (!is_arrow && key != GDK_KEY_Tab)) return false;
    // It is still meant for the drop-down of the card that has just gone, and would open the next one's.
    if (is_arrow && is_focus() && g_get_monotonic_time() - rests_since_ < 2 * G_USEC_PER_SEC) return true;
    const auto lead_into = [&](const auto& is_wanted) {
      return std::ranges::any_of(
          cards_, [&](Card* card) { return is_wanted(card) && card->child_focus(Gtk::DirectionType::TAB_FORWARD); });
    };
    const auto comes_next = [&](Card* card) {
      const char* name = known_name(*card->get_first_child());
      const bool lies_above = height_of(0, card->place + 1) <= scrolled_.get_vadjustment()->get_value();
      return name && next_rows_.contains(name) && !lies_above;
    };
    return (is_focus() && lead_into(comes_next)) || lead_into([&](Card* card) { return is_in_sight(card->place); });
  });
}

Cards::~Cards() { resting_.disconnect(); }

void Cards::rows_changed() {
  std::size_t worked_on = nowhere;
  for (const Card* card : cards_)
    if (keyboard::is_in(*card)) worked_on = card->place;
  awaited_ = cards_.empty() ? chosen_ : nowhere;  // a list that was empty opens at its chosen card
  heights_.resize(count_);
  remove_cards(0, 0);
  placed_page_ = 0;
  place_rows();
  if (worked_on == nowhere || count_ == 0 || (selectable_ && chosen_ == nowhere)) return;
  // The same record may stand elsewhere now; where it is gone, the next one takes the keyboard.
  const std::size_t place = chosen_ == nowhere ? std::min(worked_on, count_ - 1) : chosen_;
  if (place < cards_.front()->place || place > cards_.back()->place) bring_into_sight(place);
  Card& card = *cards_[place - cards_.front()->place];
  if (chosen_ == nowhere) speech::say(card, speech::text_in(card));  // else only the button would be said, as before
  utils::focus_in_place(card);
}

void Cards::bring_into_sight(std::size_t place) {
  const auto scroll = scrolled_.get_vadjustment();
  awaited_ = scroll->get_page_size() == 0 ? place : nowhere;
  if (awaited_ != nowhere || cards_.empty() || place < cards_.front()->place || place > cards_.back()->place)
    return place_from(place, 0);
  scroll->clamp_page(height_of(0, place), height_of(0, place + 1));  // no further than it takes
  place_rows();
}

void Cards::place_rows() {
  if (placing_) return;
  if (count_ == 0) {
    for (Gtk::Box* room : {&above_, &below_}) room->set_size_request(-1, 0);
    return set_rows_height(0);
  }
  if (awaited_ != nowhere) return bring_into_sight(awaited_);
  std::size_t anchor = 0;
  double hidden = scrolled_.get_vadjustment()->get_value();
  const double page = scrolled_.get_vadjustment()->get_page_size();
  // Other rows may have come above it, and where the list has grown, GTK scrolled back for want of room below.
  if (stands_at_top_ && page != placed_page_ && topmost_ < count_) return place_from(topmost_, 0);
  // The end is the end, however badly the heights before it were guessed.
  if (hidden > 0 && room_below() == 0 && hidden + page >= height_of(0, count_)) return place_from(count_ - 1, 0);
  for (; anchor + 1 < count_ && hidden > 0 && hidden >= height_of(anchor, anchor + 1); ++anchor)
    hidden -= height_of(anchor, anchor + 1);
  place_from(anchor, hidden);
}

// The anchor is the card at the upper edge, of which `hidden` pixels lie above it.
void Cards::place_from(std::size_t anchor, double hidden) {
  placing_ = true;
  if (!cards_.empty() && (anchor + 1 < cards_.front()->place || anchor > cards_.back()->place + 1)) remove_cards(0, 0);
  const double height = height_in_sight();
  std::size_t first = anchor, end = anchor;
  double filled = -hidden;
  do filled += show_card(end++);
  while (end < count_ && filled < height);
  while (first > 0 && filled < height) filled += show_card(--first);
  // One more at each edge, for the Tab key to go on to.
  if (end < count_) show_card(end++);
  if (first > 0) show_card(--first);
  remove_cards(first, end);

  above_.set_size_request(-1, height_of(0, first));
  below_.set_size_request(-1, height_of(end, count_) + room_below());
  set_rows_height(height_of(0, count_) + room_below());
  // Cards that were not as high as guessed must not move those in sight.
  const auto scroll = scrolled_.get_vadjustment();
  if (const double top = height_of(0, anchor) + hidden; top != scroll->get_value()) scroll->set_value(top);
  stands_at_top_ = anchor == topmost_ && hidden == 0;
  placed_page_ = scroll->get_page_size();
  mark_rows();
  placing_ = false;
}

// Makes the card of a place that has none, beside those that are there. Its height.
int Cards::show_card(std::size_t place) {
  const bool before = !cards_.empty() && place < cards_.front()->place;
  if (cards_.empty() || before || place > cards_.back()->place) {
    auto& card = *Gtk::make_managed<Card>();
    card.place = place;
    card.add_css_class("list-card");
    card.append(wide(make_card(place)));
    watch_row(card, card.place);
    sheet_.insert_child_after(card, before || cards_.empty() ? above_ : *cards_.back());
    cards_.insert(before ? cards_.begin() : cards_.end(), &card);
  }
  const Card& card = *cards_[place - cards_.front()->place];
  int least_width = 0, natural = 0, least = 0, baseline = 0;
  card.measure(Gtk::Orientation::HORIZONTAL, -1, least_width, natural, baseline, baseline);
  const int width = sheet_.get_width() > 0 ? sheet_.get_width() : natural;
  card.measure(Gtk::Orientation::VERTICAL, std::max(width, least_width), least, heights_[place], baseline, baseline);
  heights_[place] = std::max(heights_[place], 1);
  if (usual_height_ == 0) usual_height_ = heights_[place];
  return heights_[place];
}

void Cards::remove_cards(std::size_t keep_from, std::size_t keep_to) {
  std::vector<Card*> leaving;
  std::erase_if(cards_, [&](Card* card) {
    if (card->place >= keep_from && card->place < keep_to) return false;
    leaving.push_back(card);
    return true;
  });
  // The pointer or the keyboard that leaves a card may fill the list again.
  for (Card* card : leaving) {
    if (keyboard::is_in(*card)) hold_keyboard();
    card->place = nowhere;
    utils::retire(*card);
  }
}

int Cards::height_of(std::size_t from, std::size_t to) const {
  const int* height = heights_.data();
  int sum = 0;
  for (std::size_t place = from; place < to; ++place) sum += height[place] > 0 ? height[place] : usual_height_;
  return sum;
}

int Cards::room_below() const {
  if (topmost_ >= count_) return 0;
  return std::max(0, static_cast<int>(scrolled_.get_vadjustment()->get_page_size()) - height_of(topmost_, count_));
}

bool Cards::is_in_sight(const Gtk::Widget& in_card) const {
  return std::ranges::any_of(cards_,
                             [&](Card* card) { return in_card.is_ancestor(*card) && is_in_sight(card->place); });
}

bool Cards::is_in_sight(std::size_t place) const {
  const auto scroll = scrolled_.get_vadjustment();
  return height_of(0, place + 1) > scroll->get_value() &&
         height_of(0, place) < scroll->get_value() + scroll->get_page_size();
}

void Cards::mark_rows() {
  if (!selectable_) return;
  for (Card* card : cards_) mark(*card, card->place);
}

}  // namespace ui::kit
