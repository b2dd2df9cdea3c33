#include "lobby/screens/screen_deck.h"

#include <algorithm>
#include <cmath>

#include "core/colors.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/rules/card_rules.h"
#include "runtime/lists.h"
#include "runtime/shape.h"

namespace lobby {

using core::ColorMatrix, core::HexColor;
using runtime::Rectangle;

static constexpr Rectangle list_area{257, 180, 970, 0};  // the height depends on the display
static constexpr double header_height = 54, row_height = 240, column_step = 243, first_column = 12;

struct CardsOfCategory {
  std::uint32_t card_type;  // a CardCategoryType
  std::vector<std::uint32_t> tiers;
};
static const CardsOfCategory categories[] = {{CardCategoryType::UNIT, {1, 2, 3, 4, 5}},
                                             {CardCategoryType::UNIT, {CardTierType::NO_TIER}},
                                             {CardCategoryType::WEAPON, {1, 2, 3, 4, 5}},
                                             {CardCategoryType::SPELL, {1, 2, 3, 4, 5}},
                                             {CardCategoryType::SPECIAL, {CardTierType::NO_TIER}}};
static_assert(std::size(categories) == static_cast<std::size_t>(DeckCategory::NUM_CATEGORIES));

static std::shared_ptr<runtime::Filter> colorFilter(const ColorMatrix& matrix) {
  return std::make_shared<runtime::ColorFilter>(matrix.values());
}

Screen_Deck::Screen_Deck(Gui& gui)
    : Screen(gui, "asset_dlg_deck"),
      view_drag_area_(wg_scrollpad_->make<runtime::Shape>()),
      list_drag_area_(wg_list_->make<runtime::Shape>()),
      scroll_ctrl_(gui),
      taps_(*wg_list_, [this](DisplayObject& touched) { tap(touched); }),
      filter_desat_(colorFilter(ColorMatrix().adjustSaturation(0.1))),
      filter_missing_fused_(colorFilter(ColorMatrix().adjustSaturation(0.1).adjustBrightness(1.45))),
      filter_known_recipe_(colorFilter(ColorMatrix().adjustSaturation(0.5).adjustBrightness(5))) {
  // Creates headers for as many groups as a category can have. `reconstruct` shows those that are needed.
  for (std::size_t i = 0; i < most_groups; ++i) {
    const auto header = std::make_shared<Symbol>(gui, "asset_mc_deck_tier_header");
    header->x = 6;
    header->setUnaffectedByInteractions(true);
    wg_list_->addChild(header);
    headers_.push_back(header);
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
  updateDeckInfo();
  updateFlashes();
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

// Planning the rows of the list

// Plans the rows of the active category again. The caller then shows them with placeRows.
void Screen_Deck::reconstruct() {
  const std::uint32_t current_deck = session_().user.currentDeckIndex();
  for (std::uint32_t i = 0; i < btn_presets.size(); ++i) {
    btn_presets[i]->displayObject("wg_chosen").visible = i == current_deck;
  }

  for (RowWidget& widget : row_widgets_) widget.row = nullptr;  // they are reused for the new rows
  rows_.clear();
  group_count_ = 0;
  total_height_ = 0;
  addGroups();
  for (std::size_t i = 0; i < headers_.size(); ++i) headers_[i]->visible = i < group_count_;
  total_height_ += 0.7 * (screen_height_ - list_area.y);  // so that the last group can be scrolled further up

  replacePages();
  rebindScroller();
  findLessonTargets();
  updateDeckInfo();
}

// Adds the rows of the active category, a group for each tier.
void Screen_Deck::addGroups() {
  const GameSession& session = session_();
  const CardsOfCategory& category = categories[static_cast<std::size_t>(active_cat_)];
  for (const std::uint32_t tier : category.tiers) {
    Cards cards;
    for (const std::string& id : session.items.cards_by_tier[tier].retrieve(category.card_type)) {
      cards.push_back(session.items.find<InventoryCardSKU>(id));
    }

    const bool has_tier = tier != CardTierType::NO_TIER;
    if (has_tier) {
      if (!cards.empty()) addGroup(CardTierType::tier_names[tier], tier, sortElementalCards(cards));
    } else if (category.card_type == CardCategoryType::SPECIAL) {
      addGroup(CardTierType::tierless_name, tier, cards);  // all special cards are in one group
    } else {
      addFamilies(cards);  // units without a tier, such as the bosses
    }
  }
}

// Units without a tier get a group for each family, such as the bosses.
void Screen_Deck::addFamilies(const Cards& tierless_units) {
  for (const std::uint32_t subtier : CardSubtierType::SUPERUNIT_SUBTIERS) {
    Cards family;
    for (const InventoryCardSKU* card : tierless_units) {
      if (card->subtier == subtier) family.push_back(card);
    }
    addGroup(CardSubtierType::CategoryName(subtier), CardTierType::NO_TIER, sortElementalCards(family));
  }
}

// Creates the marks beside the list that lead to its groups.
void Screen_Deck::replacePages() {
  relative_page_starts_.clear();
  for (std::size_t group = 0; group < group_count_; ++group) {
    relative_page_starts_.push_back(headers_[group]->y / total_height_);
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

// Adds a header with this text, and below it the cards in rows of four.
void Screen_Deck::addGroup(const core::Text& note, std::uint32_t tier, const Cards& cards) {
  Symbol& header = *headers_.at(group_count_);
  ++group_count_;
  header.y = total_height_;
  header.textField("lbl_note").setText(gui.language.tr(note));
  setRatings(header.textField("lbl_rating"), tier);
  total_height_ += header_height;

  for (std::size_t first = 0; first < cards.size(); first += columns) {
    Row row{.y = total_height_, .cards = {}};
    for (std::size_t column = 0; column < columns; ++column) {
      const std::size_t index = first + column;
      if (index < cards.size()) row.cards[column] = cards[index];
    }
    rows_.push_back(row);
    total_height_ += row_height;
  }
}

// Returns the lowest rating with which players can use the cards of this tier.
static std::uint32_t firstRatingOf(const ServerVariables& variables, std::uint32_t tier) {
  if (tier <= 1) return 0;
  return ServerVariables::itemOrZero(variables.league_thresholds, tier - 2);  // the list begins with tier 2
}

// Shows the ratings with which players can use the cards of this tier, such as "1 000–2 000".
void Screen_Deck::setRatings(TextField& lbl_rating, std::uint32_t tier) {
  if (tier == CardTierType::NO_TIER) {
    lbl_rating.setText(gui.language.tr("любой", "any"));
    return;
  }

  const ServerVariables& variables = session_().server_vars;
  const std::string first = core::FormatPrice(firstRatingOf(variables, tier));
  const std::size_t last_tier = variables.league_thresholds.size() + 1;
  if (tier >= last_tier) {
    lbl_rating.setText(gui.language.tr("%1 и выше", "%1 and above", {first}));
  } else {
    const std::string first_of_next_tier = core::FormatPrice(firstRatingOf(variables, tier + 1));
    lbl_rating.setText(first + "–" + first_of_next_tier);
  }
}

// Sorts the cards into four columns, one for each element. Returns them row by row, with null for each empty
// place.
Screen_Deck::Cards Screen_Deck::sortElementalCards(const Cards& cards) const {
  std::array<Cards, CardElementType::MAX_ELEMENTS> by_element;
  for (const InventoryCardSKU* card : cards) {
    const auto& elemental = dynamic_cast<const InventoryElementalAffectedCardSKU&>(*card);
    by_element.at(elemental.element_type).push_back(card);
  }

  std::size_t rows = 0;  // as many as the longest column has
  for (const Cards& column : by_element) rows = std::max(rows, column.size());

  Cards sorted;
  for (std::size_t row = 0; row < rows; ++row) {
    for (const Cards& column : by_element) {
      const bool has_card = row < column.size();
      sorted.push_back(has_card ? column[row] : nullptr);
    }
  }
  return sorted;
}

// Finds the controls that lessons point at: those of the first card and of the card for lessons. Their rows
// get holders even outside the view, so that the pointers stay valid during scrolling.
void Screen_Deck::findLessonTargets() {
  // Marks the rows with these cards, so that they always get holders.
  const InventoryCardSKU* lesson_card = cardForLesson();
  for (Row& row : rows_) {
    const bool is_first = &row == &rows_.front();
    const bool has_lesson_card = lesson_card && runtime::holds(row.cards, lesson_card);
    row.is_for_lesson = is_first || has_lesson_card;
  }
  placeRows();  // fills the holders that are looked up below

  first_row_header = headers_.front().get();
  first_unit_card_slot = nullptr;
  first_fused_card = nullptr;
  first_special_card_append_button = nullptr;
  final_special_card_increase_button = nullptr;
  Holder* first_holder = rows_.empty() ? nullptr : holderOf(rows_.front().cards[0]);
  Holder* lesson_holder = holderOf(lesson_card);

  const bool shows_specials = active_cat_ == DeckCategory::SPECIAL;
  if (!shows_specials) {
    if (first_holder) first_unit_card_slot = first_holder->card.get();
    if (lesson_holder) first_fused_card = lesson_holder->card.get();
    return;
  }

  // The lesson about special cards first points at the plus of a missing card, which leads to the shop ...
  if (first_holder) first_special_card_append_button = &first_holder->btn_increase;
  // ... and after the purchase at the plus that adds the tutorial card to the deck.
  const bool is_bought = lesson_holder && session_().user.inventoryCard(lesson_card->id);
  if (is_bought) final_special_card_increase_button = &lesson_holder->btn_increase;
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
  for (const Row& row : rows_) {
    for (const InventoryCardSKU* card : row.cards) {
      if (!card || !card->fused) continue;
      const bool is_missing = !session_().user.inventoryCard(card->id);
      if (is_missing) return card;
    }
  }
  return nullptr;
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
  createRowWidgets(view_height);  // a higher view shows more rows
}

// Creates as many widgets as can be needed at the same time. They are reused during scrolling.
void Screen_Deck::createRowWidgets(double view_height) {
  const std::size_t in_view = static_cast<std::size_t>(view_height / row_height);
  constexpr std::size_t partly_in_or_near_view = 5;
  constexpr std::size_t for_lessons = 3;  // see findLessonTargets
  const std::size_t needed = in_view + partly_in_or_near_view + for_lessons;
  while (row_widgets_.size() < needed) {
    RowWidget& widget = row_widgets_.emplace_back();
    for (std::size_t i = 0; i < columns; ++i) {
      const auto card = std::make_shared<Symbol>(gui, "asset_mc_deck_card");
      card->x = first_column + column_step * static_cast<double>(i);
      card->visible = false;
      wg_list_->addChild(card);
      widget.holders.emplace_back(card);
    }
  }
}

// A row needs holders if it or an adjacent row is in view.
bool Screen_Deck::isNeeded(const Row& row) const {
  if (row.is_for_lesson) return true;
  const double view_top = scroll_ctrl_.scrollPosition().y;
  const double view_bottom = view_top + screen_height_ - list_area.y;
  const double end_of_next_row = row.y + 2 * row_height;
  const double start_of_previous_row = row.y - row_height;
  return end_of_next_row > view_top && start_of_previous_row < view_bottom;
}

// Shows all rows that are needed now, with the current state of their cards.
void Screen_Deck::placeRows() {
  if (!session_) return;  // before the first `fillup`

  // Updates the widgets that are in use, and frees those whose row has been scrolled away.
  for (RowWidget& widget : row_widgets_) {
    if (widget.row && !isNeeded(*widget.row)) widget.row = nullptr;
    if (widget.row) showRow(widget, *widget.row);
  }

  // Shows the rows that have been scrolled into view.
  for (const Row& row : rows_) {
    if (isNeeded(row) && !isShown(row)) showRow(freeWidget(), row);
  }

  // Hides the widgets that are free now.
  for (RowWidget& widget : row_widgets_) {
    if (widget.row) continue;
    for (Holder& holder : widget.holders) holder.card->visible = false;
  }
}

bool Screen_Deck::isShown(const Row& row) const {
  for (const RowWidget& widget : row_widgets_) {
    if (widget.row == &row) return true;
  }
  return false;
}

Screen_Deck::RowWidget& Screen_Deck::freeWidget() {
  const auto widget = std::ranges::find(row_widgets_, nullptr, &RowWidget::row);
  ASSERT(widget != row_widgets_.end(), "there are too few holders");
  return *widget;
}

// Loads a few portraits at a time, including those that will be scrolled in next. Loading all at once would
// block the game for many frames.
bool Screen_Deck::readPortraits(double milliseconds) {
  const runtime::Clock& clock = *gui.application.clock;
  const double start = clock.milliseconds();
  const double view_top = scroll_ctrl_.scrollPosition().y;
  const double view_bottom = view_top + screen_height_ - list_area.y;
  for (const double distance : {0.0, 3 * row_height}) {  // first the rows in view, then those near it
    for (const Row& row : rows_) {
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

// Updates those of the row's holders whose card has changed.
void Screen_Deck::showRow(RowWidget& widget, const Row& row) {
  widget.row = &row;
  for (std::size_t i = 0; i < columns; ++i) {
    Holder& holder = widget.holders[i];
    const InventoryCardSKU* card = row.cards[i];  // null for an empty place
    holder.card->visible = card != nullptr;
    holder.card->y = row.y;
    if (!card) continue;

    const Look look = lookAt(*card);
    const bool is_up_to_date = holder.sku == card && holder.look == look;
    if (!is_up_to_date) fillupCardHolder(holder, *card, look);
  }
}

// Returns null if no holder shows the card, or if `card` is null.
Screen_Deck::Holder* Screen_Deck::holderOf(const InventoryCardSKU* card) {
  if (!card) return nullptr;
  for (RowWidget& widget : row_widgets_) {
    if (!widget.row) continue;  // not in use
    for (Holder& holder : widget.holders) {
      const bool shows_card = holder.card->visible && holder.sku == card;
      if (shows_card) return &holder;
    }
  }
  return nullptr;
}

// Single cards

// Returns the current state of the card, as its holder has to show it.
Screen_Deck::Look Screen_Deck::lookAt(const InventoryCardSKU& card) const {
  GameSession& session = session_();
  User& user = session.user;
  const InventoryCard* item = user.inventoryCard(card.id);  // null if the player lacks the card
  const std::uint32_t highest_tier = user.league() + 1;     // leagues count from 0, tiers from 1
  const bool needs_portrait = gui.application.draws();      // false if the game runs without a display

  Look look;
  look.portrait_loaded = !needs_portrait || loaded_portraits_.contains(card.id);
  look.owned = item != nullptr;
  look.out_of_league = card.tier > highest_tier;
  if (item) {
    const auto* unit = dynamic_cast<const InventoryUnitCard*>(item);
    const auto* special = dynamic_cast<const InventorySpecialCard*>(item);
    if (!look.out_of_league) look.copies_in_deck = user.currentDeck().getCardsNumber(card.id);
    look.limit_bonus = item->limit_bonus;
    look.level = item->level;
    look.copies_owned = item->amount;
    look.skill = unit ? unit->fused_skill_level : 0;
    look.black = special && special->black;  // a card that duels don't use up
    look.improvable = !look.out_of_league && upgradeAvailable(session, *item);
  } else if (card.fused) {
    lookAtMissingFused(look, dynamic_cast<const InventoryUnitCardSKU&>(card));
  }
  return look;
}

// For a fused card that the player lacks: adds whether it can be made now, and from how many shards.
void Screen_Deck::lookAtMissingFused(Look& look, const InventoryUnitCardSKU& card) const {
  const User& user = session_().user;
  // Cards of the second fusion can only be made after their recipe has been found.
  const bool needs_recipe = card.subtier == CardSubtierType::SUBTIER_FUSE2;
  look.recipe_known = needs_recipe && runtime::holds(user.knownFuse2Recipes(), card.id);
  const bool is_allowed = !look.out_of_league && (!needs_recipe || look.recipe_known);
  look.fusible = is_allowed && user.fuseRecipeApplicable(card);

  if (card.tierless()) {  // other cards have no shards
    const InventoryItem* shards = user.inventoryGenericItem(card.card_shard_id);
    look.shards = shards ? shards->amount : 0;
  }
}

// Shows the card in this holder: its picture, its level, how many copies the deck contains, and the buttons
// that change this number.
void Screen_Deck::fillupCardHolder(Holder& holder, const InventoryCardSKU& card, const Look& look) {
  holder.sku = &card;
  holder.look = look;
  const bool is_special = dynamic_cast<const InventorySpecialCardSKU*>(&card);
  const bool is_usable = look.owned && !look.out_of_league;
  const std::uint32_t limit = card.limit + look.limit_bonus;  // how many copies the deck may contain
  replaceIcon(holder, card, look);

  // Of the cards that the player lacks, only fused and special ones can be tapped.
  const bool is_disabled = !look.owned && !card.fused && !is_special;
  holder.card->filters.clear();
  if (is_disabled) holder.card->filters.push_back(filter_desat_);
  holder.card->setUnaffectedByInteractions(is_disabled);

  const bool is_in_deck = look.copies_in_deck > 0;
  holder.wg_selection_frame.visible = is_in_deck;
  holder.btn_decrease.visible = is_usable && is_in_deck;
  const bool can_add = is_usable && look.copies_in_deck < limit;
  const bool opens_notice = is_special && !look.owned;  // about the missing card
  holder.btn_increase.visible = can_add || opens_notice;

  constexpr runtime::Rgb grey = 0xBDBDBD;
  holder.lbl_name.setText(card.name);
  holder.lbl_name.setColor(look.out_of_league ? grey : HexColor::WHITE);
  holder.lbl_limit.visible = holder.wg_limit_pad.visible = true;
  holder.lbl_limit.setText(std::to_string(look.copies_in_deck) + "/" + std::to_string(limit));
  holder.lbl_limit.setColor(look.limit_bonus > 0 ? HexColor::YELLOW : HexColor::WHITE);
  holder.lbl_level.visible = holder.wg_level_pad.visible = is_usable && !is_special;
  holder.lbl_level.setText(CardLevelCaption(gui.language, static_cast<int>(look.level)));

  holder.wg_upgrade_icon.visible = look.improvable;
  holder.wg_exclamation.visible = look.fusible;
  if (card.fused && !look.owned) fillupMissingFused(holder, look);
}

// Shows the card's picture. It is grey if the player's league is too low for the card.
void Screen_Deck::replaceIcon(Holder& holder, const InventoryCardSKU& card, const Look& look) {
  const Rectangle place = holder.wg_card_place.getBounds(holder.card.get());
  ItemIcons::Icon icon;
  if (look.portrait_loaded) {
    const InventoryCard* item = look.owned ? session_().user.inventoryCard(card.id) : nullptr;
    icon = icons_->createIcon(card, place.width, place.height, item);
  } else {
    icon = std::make_shared<runtime::Container>();  // empty until readPortraits has loaded the portrait
  }
  if (look.out_of_league) icon->filters.push_back(filter_desat_);
  holder.card->replaceChildUnder(icon, "wg_icon", holder.wg_level_pad, place.center().x, place.center().y);
}

// For a fused card that the player lacks: shows its shards instead of a limit, and whether its recipe is
// known.
void Screen_Deck::fillupMissingFused(Holder& holder, const Look& look) {
  DisplayObject& icon = holder.card->displayObject("wg_icon");
  if (!look.out_of_league) icon.filters = {look.recipe_known ? filter_known_recipe_ : filter_missing_fused_};
  holder.wg_upgrade_icon.visible = look.recipe_known;

  const bool is_made_of_shards = holder.sku->tierless();  // other cards are fused from two cards
  holder.lbl_limit.visible = holder.wg_limit_pad.visible = is_made_of_shards;
  const std::string shards = std::to_string(look.shards);
  const std::string required = std::to_string(session_().server_vars.CONQUEST_CARD_SHARDS_REQUIRED);
  holder.lbl_limit.setText(shards + "/" + required);
  holder.lbl_limit.setColor(HexColor::RED);  // too few shards, otherwise the player would have the card
}

// Called when the player taps something in the list: a button of a card, or the card itself.
void Screen_Deck::tap(const DisplayObject& touched) {
  for (RowWidget& widget : row_widgets_) {
    for (Holder& holder : widget.holders) {
      const bool is_touched = widget.row && holder.card->contains(touched);
      if (!is_touched) continue;

      if (&touched == &holder.btn_increase) {
        increaseOrDecrease(holder, 1);
      } else if (&touched == &holder.btn_decrease) {
        increaseOrDecrease(holder, -1);
      } else {
        gui.sounds.Play("gui_click_hard");
        display_card_info_fn_(*holder.sku, holder.look.out_of_league);
      }
      return;
    }
  }
}

// Adds a copy of the card to the deck (`delta` is 1), or removes one (-1).
void Screen_Deck::increaseOrDecrease(Holder& holder, int delta) {
  const InventoryCardSKU& card = *holder.sku;
  const bool is_missing_special_card = !holder.look.owned;  // other missing cards have no buttons
  if (is_missing_special_card) {
    display_special_card_notice_fn_(card);
    return;
  }
  Limit* reached_limit = delta > 0 ? reachedLimit(card) : nullptr;
  if (reached_limit) {
    reached_limit->flash = 1;  // updateFlashes lets it fade
    gui.sounds.Play("gui_cancel");
    return;
  }

  DeckPreset& deck = session_().user.currentDeck();
  const int count = static_cast<int>(deck.getCardsNumber(card.id)) + delta;
  ASSERT(count >= 0, card.id.c_str());
  deck.setCardsNumber(card.id, static_cast<std::uint32_t>(count));
  fillupCardHolder(holder, card, lookAt(card));
  updateDeckInfo();

  // If the last tap has hidden its button, another quick tap would open the card.
  const Button& tapped = delta > 0 ? holder.btn_increase : holder.btn_decrease;
  if (!tapped.visible) gui.pauseRepeatedTaps();
  gui.sounds.Play("gui_click");
}

// Returns the limit that prevents adding another copy of the card to the deck, or null if there is none.
Screen_Deck::Limit* Screen_Deck::reachedLimit(const InventoryCardSKU& card) {
  const DeckPreset& deck = session_().user.currentDeck();
  const bool is_special = dynamic_cast<const InventorySpecialCardSKU*>(&card);
  if (is_special) {
    const bool is_full = deck.special_cards_num() >= DeckPreset::MAX_EXTRA_SPECIAL_CARDS;
    return is_full ? &special_limit_ : nullptr;
  }

  const bool is_unit = dynamic_cast<const InventoryUnitCardSKU*>(&card);
  if (is_unit && deck.unit_cards_num() >= DeckPreset::MAX_UNIT_CARDS) return &unit_limit_;
  if (deck.total_base_cards_num() >= DeckPreset::MAX_BASE_CARDS) return &total_limit_;
  return nullptr;
}

// Shows how many cards the deck contains, such as "18/20". Complete parts are green.
void Screen_Deck::updateDeckInfo() {
  const DeckPreset& deck = session_().user.currentDeck();
  const auto show_count = [](Limit& limit, std::uint32_t count, std::uint32_t highest) {
    constexpr runtime::Rgb green = 0x9BE64F;
    limit.color = count == highest ? green : HexColor::WHITE;
    limit.label.setText(std::to_string(count) + "/" + std::to_string(highest));
    limit.label.setColor(limit.color);
  };
  show_count(total_limit_, deck.total_base_cards_num(), DeckPreset::MAX_BASE_CARDS);
  show_count(unit_limit_, deck.unit_cards_num(), DeckPreset::MAX_UNIT_CARDS);
  show_count(special_limit_, deck.special_cards_num(), DeckPreset::MAX_EXTRA_SPECIAL_CARDS);
}

// Lets the limits that the player has tried to exceed flash red, weaker and weaker.
void Screen_Deck::updateFlashes() {
  constexpr runtime::Rgb red = 0xFF3B30;
  constexpr double loss_per_second = 1.5;
  // From 0 to 3. Above 1, the limit is fully red for a moment.
  const double pulse = 1.5 * (1 + std::sin(10 * gui.loop.clock.now()));
  for (Limit* limit : {&total_limit_, &unit_limit_, &special_limit_}) {
    limit->flash *= std::max(0.0, 1 - loss_per_second * gui.loop.lastFrameTime());
    const double redness = std::min(1.0, limit->flash * pulse);
    limit->label.setColor(runtime::mix(limit->color, red, redness));
  }
}

}  // namespace lobby
