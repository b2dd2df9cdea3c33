#include "lobby/screens/screen_deck.h"

#include <algorithm>

#include "core/color_matrix.h"
#include "core/colors.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "runtime/lists.h"
#include "runtime/shape.h"

namespace lobby {

using core::HexColor;
using runtime::Rectangle;

static constexpr Rectangle list_area{257, 180, 970, 0};  // the height depends on the display
static constexpr double row_height = DeckRows::row_height;

Screen_Deck::Screen_Deck(Gui& gui)
    : Screen(gui, "asset_dlg_deck"),
      view_drag_area_(wg_scrollpad_->make<runtime::Shape>()),
      list_drag_area_(wg_list_->make<runtime::Shape>()),
      scroll_ctrl_(gui),
      taps_(*wg_list_, [this](DisplayObject& touched) { tap(touched); }) {
  // Creates as many headers as a category can have. `showHeaders` shows those that are needed.
  constexpr std::size_t most_headers = 5;
  for (std::size_t i = 0; i < most_headers; ++i) {
    Symbol& header = wg_list_->make<Symbol>(gui, "asset_mc_deck_tier_header");
    header.x = 6;
    header.setUnaffectedByInteractions(true);
    headers_.push_back(&header);
  }

  // The scroll pad is the visible area, in which the list moves.
  wg_scrollpad_->addChild(wg_list_);
  addChildUnder(wg_scrollpad_, "wg_scrollpad", wg_title_, list_area.x, list_area.y);
  constexpr double unknown_height = 1;  // until rebindScroller is called
  const Rectangle view{0, 0, list_area.width, unknown_height};
  scroll_ctrl_.addScrollControl(*wg_list_, *wg_scrollpad_, view);
  scroll_ctrl_.wheelScrollingMagnitude = 60;

  for (std::uint32_t i = 0; i < btn_presets.size(); ++i) {
    btn_presets[i]->onClick([this, i] {
      const bool is_open = session_().user.currentDeckIndex() == i;
      if (!is_open) setActivePreset(i);
    });
  }
}

void Screen_Deck::fillup(ItemIcons& icons, SessionGetter session, CardTap display_card_info_fn,
                         std::function<void(const InventoryCardSKU&)> display_special_card_notice_fn) {
  icons_ = &icons;
  session_ = std::move(session);
  display_card_info_fn_ = std::move(display_card_info_fn);
  display_special_card_notice_fn_ = std::move(display_special_card_notice_fn);
  setActivePreset(session_().user.currentDeckIndex());
}

// Opens one of the player's three decks, and shows its units.
void Screen_Deck::setActivePreset(std::uint32_t index) {
  session_().user.switchCurrentDeck(index);
  active_cat_ = DeckCategory::NUM_CATEGORIES;  // none, so that the next call rebuilds the list
  setActiveCategory(DeckCategory::UNIT);
}

// Opens a category, such as that of spells, at the top of its list.
void Screen_Deck::setActiveCategory(DeckCategory category) {
  if (category == active_cat_) return;
  active_cat_ = category;
  const auto active_index = static_cast<std::size_t>(category);
  for (std::size_t i = 0; i < btn_categories.size(); ++i) {
    btn_categories[i]->displayObject("wg_chosen").visible = i == active_index;
  }
  reconstruct();
  scroll_ctrl_.scrollToOrigin();
  placeRows();
}

void Screen_Deck::refreshActiveCategory() {
  reconstruct();
  placeRows();
}

void Screen_Deck::update() {
  readPortraits(/*milliseconds=*/4);
  placeRows();
  limits_.updateDeckInfo(session_().user.currentDeck());
  limits_.updateFlashes();
  highlightPage();
}

// Highlights the mark of the last page that has been reached.
void Screen_Deck::highlightPage() {
  const double scrolled = scroll_ctrl_.scrollPosition().y / total_height_;  // 0 to 1, like the pages' starts
  int pages_reached = 0;
  for (const double start : relative_page_starts_) {
    const bool is_reached = scrolled > 0.98 * start;  // a little before the start
    if (is_reached) ++pages_reached;
  }
  // At the very top, not even the first page counts as reached, so the highlighted mark stays.
  if (pages_reached > 0) wg_pages_->hilightActiveButton(pages_reached - 1);
}

// Called when the screen opens, and when the display's size has changed. Extends the list to the bottom
// edge.
void Screen_Deck::layoutControls(double height) {
  screen_height_ = height;
  wg_strips_.resize({wg_strips_.size().x, height - wg_strips_.y});  // the list's background
  Screen::layoutControls(height);
  rebindScroller();
  placeRows();
}

// The list

// Lists the cards of the active category again. The caller then shows them with placeRows.
void Screen_Deck::reconstruct() {
  GameSession& session = session_();
  const std::uint32_t current_deck = session.user.currentDeckIndex();
  for (std::uint32_t i = 0; i < btn_presets.size(); ++i) {
    btn_presets[i]->displayObject("wg_chosen").visible = i == current_deck;
  }

  for (ShownRow& shown : shown_rows_) shown.row = nullptr;  // their cards are reused for the new rows
  list_ = DeckRows(session.items, active_cat_);
  // Adds some space, so that the last group can be scrolled further up.
  total_height_ = list_.height() + 0.7 * (screen_height_ - list_area.y);

  showHeaders();
  replacePages();
  rebindScroller();
  findLessonTargets();
  limits_.updateDeckInfo(session.user.currentDeck());
}

void Screen_Deck::showHeaders() {
  for (Symbol* header : headers_) header->visible = false;
  for (std::size_t i = 0; i < list_.headers().size(); ++i) {
    const DeckRows::Header& header = list_.headers()[i];
    Symbol& shown_header = *headers_.at(i);
    shown_header.visible = true;
    shown_header.y = header.y;
    shown_header.textField("lbl_note").setText(gui.language.tr(header.caption));
    shown_header.textField("lbl_rating").setText(ratingsOf(header.tier));
  }
}

// Returns the lowest rating with which players can use the cards of this tier.
static std::uint32_t firstRatingOf(const ServerVariables& variables, std::uint32_t tier) {
  if (tier <= 1) return 0;
  return ServerVariables::itemOrZero(variables.league_thresholds, tier - 2);  // the list begins with tier 2
}

// Returns the ratings with which players can use the cards of this tier, such as "1 000–2 000".
std::string Screen_Deck::ratingsOf(std::uint32_t tier) const {
  if (tier == CardTierType::NO_TIER) return std::string(gui.language.tr("любой", "any"));

  const ServerVariables& variables = session_().server_vars;
  const std::string first = core::FormatPrice(firstRatingOf(variables, tier));
  const std::size_t last_tier = variables.league_thresholds.size() + 1;
  if (tier >= last_tier) return gui.language.tr("%1 и выше", "%1 and above", {first});
  const std::string first_of_next_tier = core::FormatPrice(firstRatingOf(variables, tier + 1));
  return first + "–" + first_of_next_tier;
}

// Creates the marks beside the list that lead to its groups.
void Screen_Deck::replacePages() {
  relative_page_starts_.clear();
  for (const DeckRows::Header& header : list_.headers()) {
    relative_page_starts_.push_back(header.y / total_height_);
  }
  // Special cards are a single group, so a second mark leads to a place further down.
  constexpr double further_down = 0.35;
  if (active_cat_ == DeckCategory::SPECIAL) relative_page_starts_.push_back(further_down);

  const auto scroll_to_page = [this](double relative_start, int /*page*/) {
    scroll_ctrl_.scrollTo({0, relative_start * total_height_}, /*animated=*/true);
  };
  wg_pages_ = std::make_shared<PageNavigationWidget>(
      gui, wg_navigation_bar_, "asset_btn_navigation_mark", relative_page_starts_,
      PageNavigationWidget::Direction::vertical, scroll_to_page);
  replaceChild(wg_pages_, "wg_pages");
}

// The rows in view

// Adapts the scroller to the heights of the screen and the list. Keeps the scroll position as far as
// possible.
void Screen_Deck::rebindScroller() {
  const double view_height = std::max(screen_height_ - list_area.y, 1.0);
  const double most_scrolled = std::max(total_height_ - view_height, 0.0);
  const double scrolled = std::min(scroll_ctrl_.scrollPosition().y, most_scrolled);
  const Rectangle view{0, 0, list_area.width, view_height};
  const Rectangle list{0, 0, list_area.width, total_height_};

  // Invisible rectangles let the player drag the list between its cards, too: one fills the view, the other
  // scrolls with the list.
  constexpr double transparent = 0;
  view_drag_area_.clear();
  view_drag_area_.rectangle(view, HexColor::BLACK, transparent);
  const Rectangle& larger = total_height_ > view_height ? list : view;
  list_drag_area_.clear();
  list_drag_area_.rectangle(larger, HexColor::BLACK, transparent);

  scroll_ctrl_.setContainerViewport(view);
  scroll_ctrl_.setContentRect(list);
  scroll_ctrl_.scrollTo({0, scrolled});
  createCards(view_height);  // a higher view shows more rows
}

// Creates objects for as many rows as can be needed at the same time. They are reused during scrolling.
void Screen_Deck::createCards(double view_height) {
  const std::size_t in_view = static_cast<std::size_t>(view_height / row_height);
  constexpr std::size_t partly_in_or_near_view = 5;
  constexpr std::size_t for_lessons = 3;  // see isForLesson
  const std::size_t needed = in_view + partly_in_or_near_view + for_lessons;
  while (shown_rows_.size() < needed) {
    ShownRow& shown = shown_rows_.emplace_back();
    for (std::size_t i = 0; i < shown.cards.size(); ++i) {
      constexpr double first_column = 12, column_step = 243;
      DeckCard& card = wg_list_->make<DeckCard>(gui);
      card.x = first_column + column_step * static_cast<double>(i);
      card.visible = false;
      shown.cards[i] = &card;
    }
  }
}

// A row has to be shown if it or an adjacent row is in view.
bool Screen_Deck::isNeeded(const Row& row) const {
  if (isForLesson(row)) return true;
  const double view_top = scroll_ctrl_.scrollPosition().y;
  const double view_bottom = view_top + screen_height_ - list_area.y;
  const double end_of_next_row = row.y + 2 * row_height;
  const double start_of_previous_row = row.y - row_height;
  return end_of_next_row > view_top && start_of_previous_row < view_bottom;
}

// These rows are always shown, so that lessons can point at their cards even outside the view.
bool Screen_Deck::isForLesson(const Row& row) const {
  const bool is_first = &row == &list_.rows().front();
  return is_first || (lesson_card_ && runtime::holds(row.cards, lesson_card_));
}

// Shows all rows that are needed now, with the current state of their cards.
void Screen_Deck::placeRows() {
  if (!session_) return;  // before the first `fillup`

  // Updates the rows that are shown, and frees those that have been scrolled away.
  for (ShownRow& shown : shown_rows_) {
    if (shown.row && !isNeeded(*shown.row)) shown.row = nullptr;
    if (shown.row) showRow(shown, *shown.row);
  }

  // Shows the rows that have been scrolled into view.
  for (const Row& row : list_.rows()) {
    if (isNeeded(row) && !isShown(row)) showRow(freeRow(), row);
  }

  // Hides the cards that are free now.
  for (const ShownRow& shown : shown_rows_) {
    if (shown.row) continue;
    for (DeckCard* card : shown.cards) card->visible = false;
  }
}

bool Screen_Deck::isShown(const Row& row) const {
  return std::ranges::find(shown_rows_, &row, &ShownRow::row) != shown_rows_.end();
}

Screen_Deck::ShownRow& Screen_Deck::freeRow() {
  const auto free = std::ranges::find(shown_rows_, nullptr, &ShownRow::row);
  ASSERT(free != shown_rows_.end(), "there are too few objects for cards");
  return *free;
}

// Loads a few portraits at a time, including those that will be scrolled in next. Loading all at once would
// block the game for many frames.
bool Screen_Deck::readPortraits(double milliseconds) {
  const runtime::Clock& clock = *gui.application.clock;
  const double start = clock.milliseconds();
  const double view_top = scroll_ctrl_.scrollPosition().y;
  const double view_bottom = view_top + screen_height_ - list_area.y;
  for (const double distance : {0.0, 3 * row_height}) {  // first the rows in view, then those near it
    for (const Row& row : list_.rows()) {
      const bool is_far_above = row.y + row_height < view_top - distance;
      const bool is_far_below = row.y > view_bottom + distance;
      if (is_far_above || is_far_below) continue;
      for (const InventoryCardSKU* card : row.cards) {
        if (!card || loaded_portraits_.contains(card->id)) continue;
        loadPortrait(*card);
        const double passed = clock.milliseconds() - start;
        if (passed > milliseconds) return false;
      }
    }
  }
  return true;
}

// Accessing the pixels decodes the picture. Its memory can be freed again later, since the access is const.
static void decodeNow(const runtime::Picture& picture) { picture.pixels(); }

// Decodes the card's picture now, so that this doesn't delay the frame in which it is first drawn.
void Screen_Deck::loadPortrait(const InventoryCardSKU& card) {
  loaded_portraits_.insert(card.id);
  const runtime::TexturePtr portrait = gui.picture(card.id);  // null if the card has no picture
  const bool will_be_drawn = portrait && gui.application.draws();
  if (will_be_drawn) decodeNow(*portrait->picture());
}

// Shows the cards of the row in their current state.
void Screen_Deck::showRow(ShownRow& shown, const Row& row) {
  shown.row = &row;
  for (std::size_t i = 0; i < row.cards.size(); ++i) {
    DeckCard& shown_card = *shown.cards[i];
    const InventoryCardSKU* card = row.cards[i];  // null for an empty place
    shown_card.visible = card != nullptr;
    shown_card.y = row.y;
    if (card) updateCard(shown_card, *card);
  }
}

void Screen_Deck::updateCard(DeckCard& shown_card, const InventoryCardSKU& card) {
  const bool needs_portrait = gui.application.draws();  // false if the game runs without a display
  const bool is_portrait_loaded = !needs_portrait || loaded_portraits_.contains(card.id);
  shown_card.update(*icons_, session_(), card, is_portrait_loaded);
}

// Lessons

// Finds the controls that lessons point at: those of the first card and of the card for lessons.
void Screen_Deck::findLessonTargets() {
  lesson_card_ = cardForLesson();
  placeRows();  // shows the cards that are looked up below

  first_row_header = headers_.front();
  first_unit_card_slot = nullptr;
  first_fused_card = nullptr;
  first_special_card_append_button = nullptr;
  final_special_card_increase_button = nullptr;
  const bool is_empty = list_.rows().empty();
  DeckCard* first_card = is_empty ? nullptr : shownCard(list_.rows().front().cards[0]);
  DeckCard* lesson_card = shownCard(lesson_card_);

  const bool shows_specials = active_cat_ == DeckCategory::SPECIAL;
  if (!shows_specials) {
    first_unit_card_slot = first_card;
    first_fused_card = lesson_card;
    return;
  }

  // The lesson about special cards first points at the plus of a missing card, which leads to the shop ...
  if (first_card) first_special_card_append_button = &first_card->btn_increase;
  // ... and after the purchase at the plus that adds the tutorial card to the deck.
  const bool is_bought = lesson_card && session_().user.inventoryCard(lesson_card_->id);
  if (is_bought) final_special_card_increase_button = &lesson_card->btn_increase;
}

// Returns the card of the active category that a lesson points at; null if there is none.
const InventoryCardSKU* Screen_Deck::cardForLesson() const {
  const bool shows_specials = active_cat_ == DeckCategory::SPECIAL;
  if (shows_specials) {
    // In the lesson about special cards, the player gets this card and adds it to the deck.
    return session_().items.find<InventoryCardSKU>(AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL);
  }
  // The lesson about fused cards shows how to make one that the player doesn't have yet.
  return firstMissingFusedCard();
}

// Returns the first fused card in the list that the player lacks; null if there is none.
const InventoryCardSKU* Screen_Deck::firstMissingFusedCard() const {
  for (const Row& row : list_.rows()) {
    for (const InventoryCardSKU* card : row.cards) {
      if (!card || !card->fused) continue;
      const bool is_missing = !session_().user.inventoryCard(card->id);
      if (is_missing) return card;
    }
  }
  return nullptr;
}

// Returns the object that shows the card; null if there is none, or if `card` is null.
DeckCard* Screen_Deck::shownCard(const InventoryCardSKU* card) const {
  if (!card) return nullptr;
  for (const ShownRow& shown : shown_rows_) {
    if (!shown.row) continue;
    for (DeckCard* shown_card : shown.cards) {
      if (shown_card->visible && shown_card->card() == card) return shown_card;
    }
  }
  return nullptr;
}

// Taps

// Called when the player taps something in the list: a button of a card, or the card itself.
void Screen_Deck::tap(const DisplayObject& touched) {
  for (const ShownRow& shown : shown_rows_) {
    for (DeckCard* card : shown.cards) {
      const bool is_touched = shown.row && card->contains(touched);
      if (!is_touched) continue;

      if (&touched == &card->btn_increase) {
        increaseOrDecrease(*card, 1);
      } else if (&touched == &card->btn_decrease) {
        increaseOrDecrease(*card, -1);
      } else {
        gui.sounds.Play("gui_click_hard");
        display_card_info_fn_(*card->card(), card->isOutOfLeague());
      }
      return;
    }
  }
}

// Adds a copy of the card to the deck (`delta` is 1), or removes one (-1).
void Screen_Deck::increaseOrDecrease(DeckCard& shown_card, int delta) {
  const InventoryCardSKU& card = *shown_card.card();
  const bool is_missing_special_card = !shown_card.isOwned();  // other missing cards have no buttons
  if (is_missing_special_card) {
    display_special_card_notice_fn_(card);
    return;
  }
  DeckPreset& deck = session_().user.currentDeck();
  DeckLimits::Limit* reached_limit = delta > 0 ? limits_.reachedLimit(deck, card) : nullptr;
  if (reached_limit) {
    reached_limit->flash = 1;
    gui.sounds.Play("gui_cancel");
    return;
  }

  const int count = static_cast<int>(deck.getCardsNumber(card.id)) + delta;
  ASSERT(count >= 0, card.id.c_str());
  deck.setCardsNumber(card.id, static_cast<std::uint32_t>(count));
  updateCard(shown_card, card);
  limits_.updateDeckInfo(deck);

  // If the last tap has hidden its button, another quick tap would open the card.
  const Button& tapped = delta > 0 ? shown_card.btn_increase : shown_card.btn_decrease;
  if (!tapped.visible) gui.taps.pauseRepeated();
  gui.sounds.Play("gui_click");
}

}  // namespace lobby
