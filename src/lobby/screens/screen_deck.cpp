#include "lobby/screens/screen_deck.h"

#include <algorithm>

#include "gui/gui.h"

namespace lobby {

static constexpr double list_x = 257, list_y = 180;

Screen_Deck::Screen_Deck(Gui& gui)
    : Screen(gui, "asset_dlg_deck"),
      list_(gui, /*view_height=*/bounds().height - list_y,
            [this](DeckCard& card, const DisplayObject& touched) { tap(card, touched); }) {
  addChildUnder(list_.wg_scrollpad, "wg_scrollpad", wg_title_, list_x, list_y);
  for (std::uint32_t i = 0; i < btn_presets.size(); ++i) {
    btn_presets[i]->onClick([this, i] {
      const bool is_open = session_().user.currentDeckIndex() == i;
      if (!is_open) setActivePreset(i);
    });
  }
}

// Called when the screen opens, and when the display's size has changed. Extends the list to the bottom
// edge.
void Screen_Deck::layoutControls(double height) {
  wg_strips_.resize({wg_strips_.size().x, height - wg_strips_.y});
  Screen::layoutControls(height);
  list_.setViewHeight(height - list_y);
}

void Screen_Deck::fillup(ItemIcons& icons, DeckList::SessionGetter session, CardTap display_card_info_fn,
                         std::function<void(const InventoryCardSKU&)> display_special_card_notice_fn) {
  session_ = std::move(session);
  list_.setSession(icons, session_);
  display_card_info_fn_ = std::move(display_card_info_fn);
  display_special_card_notice_fn_ = std::move(display_special_card_notice_fn);
  active_cat_ = DeckCategory::NUM_CATEGORIES;  // none, so that the next call opens the list at its top
  setActiveCategory(DeckCategory::UNIT);
}

void Screen_Deck::update() {
  list_.readPortraits(/*milliseconds=*/4);
  list_.update();
  limits_.updateDeckInfo(session_().user.currentDeck());
  limits_.updateFlashes();
  highlightPage();
}

// Decks and categories

// Opens one of the player's three decks, with the same category and scroll position.
void Screen_Deck::setActivePreset(std::uint32_t index) {
  session_().user.switchCurrentDeck(index);
  refreshActiveCategory();
}

// Opens a category, such as that of spells, at the top of its list.
void Screen_Deck::setActiveCategory(DeckCategory category) {
  if (category == active_cat_) return;
  active_cat_ = category;
  const auto active_index = static_cast<std::size_t>(category);
  for (std::size_t i = 0; i < btn_categories.size(); ++i) {
    btn_categories[i]->displayObject("wg_chosen").visible = i == active_index;
  }
  refreshActiveCategory();
  list_.scrollTo(0);
  list_.update();  // shows the rows at the top
}

void Screen_Deck::refreshActiveCategory() {
  GameSession& session = session_();
  const std::uint32_t current_deck = session.user.currentDeckIndex();
  for (std::uint32_t i = 0; i < btn_presets.size(); ++i) {
    btn_presets[i]->displayObject("wg_chosen").visible = i == current_deck;
  }

  const DeckRows rows(session.items, active_cat_);
  const InventoryCardSKU* lesson_card = cardForLesson(rows);
  list_.reconstruct(rows, lesson_card);
  replacePages();
  findLessonTargets(lesson_card);
  limits_.updateDeckInfo(session.user.currentDeck());
}

// Pages

// Creates the marks beside the list that lead to its groups.
void Screen_Deck::replacePages() {
  relative_page_starts_.clear();
  for (const DeckRows::Header& header : list_.rows().headers()) {
    relative_page_starts_.push_back(header.y / list_.height());
  }
  // Special cards are a single group, so a second mark leads to a place further down.
  constexpr double further_down = 0.35;
  if (active_cat_ == DeckCategory::SPECIAL) relative_page_starts_.push_back(further_down);

  const auto scroll_to_page = [this](double relative_start, int /*page*/) {
    list_.scrollTo(relative_start * list_.height(), /*animated=*/true);
  };
  wg_pages_ = std::make_shared<PageNavigationWidget>(
      gui, wg_navigation_bar_, "asset_btn_navigation_mark", relative_page_starts_,
      PageNavigationWidget::Direction::vertical, scroll_to_page);
  replaceChild(wg_pages_, "wg_pages");
}

// Highlights the mark of the last page that has been reached.
void Screen_Deck::highlightPage() {
  const double scrolled = list_.scrollPosition() / list_.height();  // 0 to 1, like the pages' starts
  int pages_reached = 0;
  for (const double start : relative_page_starts_) {
    const bool is_reached = scrolled > 0.98 * start;  // a little before the start
    if (is_reached) ++pages_reached;
  }
  // At the very top, not even the first page counts as reached, so the highlighted mark stays.
  if (pages_reached > 0) wg_pages_->hilightActiveButton(pages_reached - 1);
}

// Lessons

// Returns the card of the active category that a lesson points at; null if there is none.
const InventoryCardSKU* Screen_Deck::cardForLesson(const DeckRows& rows) const {
  const bool shows_specials = active_cat_ == DeckCategory::SPECIAL;
  if (shows_specials) {
    // In the lesson about special cards, the player gets this card and adds it to the deck.
    return session_().items.find<InventoryCardSKU>(AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL);
  }
  // The lesson about fused cards shows how to make one that the player doesn't have yet.
  return firstMissingFusedCard(rows);
}

// Returns the first fused card in the list that the player lacks; null if there is none.
const InventoryCardSKU* Screen_Deck::firstMissingFusedCard(const DeckRows& rows) const {
  for (const DeckRows::Row& row : rows.rows()) {
    for (const InventoryCardSKU* card : row.cards) {
      if (!card || !card->fused) continue;
      const bool is_missing = !session_().user.inventoryCard(card->id);
      if (is_missing) return card;
    }
  }
  return nullptr;
}

// Finds the controls that lessons point at: those of the first card and of the card for lessons.
void Screen_Deck::findLessonTargets(const InventoryCardSKU* lesson_card) {
  first_row_header = &list_.firstHeader();
  first_unit_card_slot = nullptr;
  first_fused_card = nullptr;
  first_special_card_append_button = nullptr;
  final_special_card_increase_button = nullptr;
  const std::vector<DeckRows::Row>& rows = list_.rows().rows();
  DeckCard* first_card = rows.empty() ? nullptr : list_.shownCard(rows.front().cards[0]);
  DeckCard* shown_lesson_card = list_.shownCard(lesson_card);

  const bool shows_specials = active_cat_ == DeckCategory::SPECIAL;
  if (!shows_specials) {
    first_unit_card_slot = first_card;
    first_fused_card = shown_lesson_card;
    return;
  }

  // The lesson about special cards first points at the plus of a missing card, which leads to the shop ...
  if (first_card) first_special_card_append_button = &first_card->btn_increase;
  // ... and after the purchase at the plus that adds the tutorial card to the deck.
  const bool is_bought = shown_lesson_card && session_().user.inventoryCard(lesson_card->id);
  if (is_bought) final_special_card_increase_button = &shown_lesson_card->btn_increase;
}

// Taps

// Called when the player taps a card, or one of its buttons.
void Screen_Deck::tap(DeckCard& card, const DisplayObject& touched) {
  if (&touched == &card.btn_increase) {
    increaseOrDecrease(card, 1);
  } else if (&touched == &card.btn_decrease) {
    increaseOrDecrease(card, -1);
  } else {
    gui.sounds.Play("gui_click_hard");
    display_card_info_fn_(*card.card(), card.isOutOfLeague());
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
  list_.update();  // shows the new number
  limits_.updateDeckInfo(deck);

  // If the last tap has hidden its button, another quick tap would open the card.
  const Button& tapped = delta > 0 ? shown_card.btn_increase : shown_card.btn_decrease;
  if (!tapped.visible) gui.taps.pauseRepeated();
  gui.sounds.Play("gui_click");
}

}  // namespace lobby
