#include "lobby/screens/deck_list.h"

#include <algorithm>

#include "core/colors.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"

namespace lobby {

using core::HexColor;
using runtime::Rectangle;

static constexpr double list_width = 970;
static constexpr double row_height = DeckRows::row_height;

DeckList::DeckList(Gui& gui, double view_height, CardTap on_tap)
    : gui_(gui),
      on_tap_(std::move(on_tap)),
      view_height_(view_height),
      scroll_ctrl_(gui),
      taps_(*wg_list_, [this](runtime::DisplayObject& touched) { tap(touched); }) {
  // Creates as many headers as a category can have. `showHeaders` shows those that are needed.
  constexpr std::size_t most_headers = 5;
  for (std::size_t i = 0; i < most_headers; ++i) {
    Symbol& header = wg_list_->make<Symbol>(gui, "asset_mc_deck_tier_header");
    header.x = 6;
    header.setUnaffectedByInteractions(true);
    headers_.push_back(&header);
  }

  wg_scrollpad->addChild(wg_list_);
  constexpr double unknown_height = 1;  // until rebindScroller is called
  scroll_ctrl_.addScrollControl(*wg_list_, *wg_scrollpad, Rectangle{0, 0, list_width, unknown_height});
  scroll_ctrl_.wheelScrollingMagnitude = 30;
}

void DeckList::setSession(ItemIcons& icons, SessionGetter session) {
  icons_ = &icons;
  session_ = std::move(session);
}

void DeckList::reconstruct(DeckRows rows, const InventoryCardSKU* lesson_card) {
  for (ShownRow& shown : shown_rows_) shown.row = nullptr;  // their cards are reused for the new rows
  rows_ = std::move(rows);
  lesson_card_ = lesson_card;
  // Adds some space, so that the last group can be scrolled further up.
  height_ = rows_.height() + 0.7 * view_height_;
  showHeaders(session_().server_vars);
  rebindScroller();
  update();
}

void DeckList::showHeaders(const ServerVariables& variables) {
  for (Symbol* header : headers_) header->visible = false;
  for (std::size_t i = 0; i < rows_.headers().size(); ++i) {
    const DeckRows::Header& header = rows_.headers()[i];
    Symbol& shown_header = *headers_.at(i);
    shown_header.visible = true;
    shown_header.y = header.y;
    shown_header.textField("lbl_note").setText(gui_.language.tr(header.caption));
    shown_header.textField("lbl_rating").setText(ratingsOf(variables, header.tier));
  }
}

// Returns the lowest rating with which players can use the cards of this tier.
static std::uint32_t firstRatingOf(const ServerVariables& variables, std::uint32_t tier) {
  if (tier <= 1) return 0;
  return ServerVariables::itemOrZero(variables.league_thresholds, tier - 2);  // the list begins with tier 2
}

// Returns the ratings with which players can use the cards of this tier, such as "1 000–2 000".
std::string DeckList::ratingsOf(const ServerVariables& variables, std::uint32_t tier) const {
  if (tier == CardTierType::NO_TIER) return std::string(gui_.language.tr("любой", "any"));

  const std::string first = core::FormatPrice(firstRatingOf(variables, tier));
  const std::size_t last_tier = variables.league_thresholds.size() + 1;
  if (tier >= last_tier) return gui_.language.tr("%1 и выше", "%1 and above", {first});
  const std::string first_of_next_tier = core::FormatPrice(firstRatingOf(variables, tier + 1));
  return first + "–" + first_of_next_tier;
}

// Scrolling

void DeckList::setViewHeight(double height) {
  view_height_ = std::max(height, 1.0);
  rebindScroller();
  update();
}

// Adapts the scroller to the heights of the view and the list. Keeps the scroll position as far as
// possible.
void DeckList::rebindScroller() {
  const double most_scrolled = std::max(height_ - view_height_, 0.0);
  const double scrolled = std::min(scrollPosition(), most_scrolled);
  const Rectangle view{0, 0, list_width, view_height_};
  const Rectangle list{0, 0, list_width, height_};

  // Invisible rectangles let the player drag the list between its cards, too: one fills the view, the other
  // scrolls with the list.
  constexpr double transparent = 0;
  view_drag_area_.clear();
  view_drag_area_.rectangle(view, HexColor::BLACK, transparent);
  const Rectangle& larger = height_ > view_height_ ? list : view;
  list_drag_area_.clear();
  list_drag_area_.rectangle(larger, HexColor::BLACK, transparent);

  scroll_ctrl_.setContainerViewport(view);
  scroll_ctrl_.setContentRect(list);
  scroll_ctrl_.scrollTo({0, scrolled});
  createCards();  // a higher view shows more rows
}

// Creates objects for as many rows as can be needed at the same time. They are reused during scrolling.
void DeckList::createCards() {
  const std::size_t in_view = static_cast<std::size_t>(view_height_ / row_height);
  constexpr std::size_t partly_in_or_near_view = 5;
  constexpr std::size_t for_lessons = 3;  // see isForLesson
  const std::size_t needed = in_view + partly_in_or_near_view + for_lessons;
  while (shown_rows_.size() < needed) {
    ShownRow& shown = shown_rows_.emplace_back();
    for (std::size_t i = 0; i < shown.cards.size(); ++i) {
      constexpr double first_column = 12, column_step = 243;
      DeckCard& card = wg_list_->make<DeckCard>(gui_);
      card.x = first_column + column_step * static_cast<double>(i);
      card.visible = false;
      shown.cards[i] = &card;
    }
  }
}

// The rows in view

// A row has to be shown if it or an adjacent row is in view.
bool DeckList::isNeeded(const Row& row) const {
  if (isForLesson(row)) return true;
  const double view_top = scrollPosition();
  const double view_bottom = view_top + view_height_;
  const double end_of_next_row = row.y + 2 * row_height;
  const double start_of_previous_row = row.y - row_height;
  return end_of_next_row > view_top && start_of_previous_row < view_bottom;
}

bool DeckList::isForLesson(const Row& row) const {
  const bool is_first = &row == &rows_.rows().front();
  return is_first || (lesson_card_ && runtime::holds(row.cards, lesson_card_));
}

// Shows all rows that are needed now, with the current state of their cards.
void DeckList::update() {
  // Updates the rows that are shown, and frees those that have been scrolled away.
  for (ShownRow& shown : shown_rows_) {
    if (shown.row && !isNeeded(*shown.row)) shown.row = nullptr;
    if (shown.row) showRow(shown, *shown.row);
  }

  // Shows the rows that have been scrolled into view.
  for (const Row& row : rows_.rows()) {
    if (isNeeded(row) && !isShown(row)) showRow(freeRow(), row);
  }

  // Hides the cards that are free now.
  for (const ShownRow& shown : shown_rows_) {
    if (shown.row) continue;
    for (DeckCard* card : shown.cards) card->visible = false;
  }
}

bool DeckList::isShown(const Row& row) const {
  return std::ranges::find(shown_rows_, &row, &ShownRow::row) != shown_rows_.end();
}

DeckList::ShownRow& DeckList::freeRow() {
  const auto free = std::ranges::find(shown_rows_, nullptr, &ShownRow::row);
  ASSERT(free != shown_rows_.end(), "there are too few objects for cards");
  return *free;
}

// Shows the cards of the row in their current state.
void DeckList::showRow(ShownRow& shown, const Row& row) {
  const bool needs_portraits = gui_.application.draws();  // false without a display
  shown.row = &row;
  for (std::size_t i = 0; i < row.cards.size(); ++i) {
    DeckCard& shown_card = *shown.cards[i];
    const InventoryCardSKU* card = row.cards[i];  // null for an empty place
    shown_card.visible = card != nullptr;
    shown_card.y = row.y;
    if (!card) continue;
    const bool is_portrait_loaded = !needs_portraits || loaded_portraits_.contains(card->id);
    shown_card.update(*icons_, session_(), *card, is_portrait_loaded);
  }
}

DeckCard* DeckList::shownCard(const InventoryCardSKU* card) const {
  if (!card) return nullptr;
  for (const ShownRow& shown : shown_rows_) {
    if (!shown.row) continue;
    for (DeckCard* shown_card : shown.cards) {
      if (shown_card->visible && shown_card->card() == card) return shown_card;
    }
  }
  return nullptr;
}

// Called when the player taps something in the list: a button of a card, or the card itself.
void DeckList::tap(const runtime::DisplayObject& touched) {
  for (const ShownRow& shown : shown_rows_) {
    for (DeckCard* card : shown.cards) {
      const bool is_touched = shown.row && card->contains(touched);
      if (is_touched) return on_tap_(*card, touched);
    }
  }
}

// Portraits

// Loads a few portraits at a time, including those that will be scrolled in next. Loading all at once would
// block the game for many frames.
void DeckList::readPortraits(double milliseconds) {
  const runtime::Clock& clock = *gui_.application.clock;
  const double start = clock.milliseconds();
  const double view_top = scrollPosition();
  const double view_bottom = view_top + view_height_;
  for (const double distance : {0.0, 3 * row_height}) {  // first the rows in view, then those near it
    for (const Row& row : rows_.rows()) {
      const bool is_far_above = row.y + row_height < view_top - distance;
      const bool is_far_below = row.y > view_bottom + distance;
      if (is_far_above || is_far_below) continue;
      for (const InventoryCardSKU* card : row.cards) {
        if (!card || loaded_portraits_.contains(card->id)) continue;
        loadPortrait(*card);
        const double passed = clock.milliseconds() - start;
        if (passed > milliseconds) return;
      }
    }
  }
}

// Accessing the pixels decodes the picture. Its memory can be freed again later, since the access is const.
static void decodeNow(const runtime::Picture& picture) { picture.pixels(); }

// Decodes the card's picture now, so that this doesn't delay the frame in which it is first drawn.
void DeckList::loadPortrait(const InventoryCardSKU& card) {
  loaded_portraits_.insert(card.id);
  const runtime::TexturePtr portrait = gui_.picture(card.id);  // null if the card has no picture
  const bool will_be_drawn = portrait && gui_.application.draws();
  if (will_be_drawn) decodeNow(*portrait->picture());
}

}  // namespace lobby
