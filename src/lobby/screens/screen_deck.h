// The deck editor: the player's three decks, and all cards of a category, by league or family. Opened by
// `Navigator::showDeck`.
#pragma once

#include <functional>
#include <set>
#include <vector>

#include "gui/page_navigation_widget.h"
#include "gui/panel.h"
#include "gui/scroll_controller.h"
#include "gui/tap_handler.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/deck_card.h"
#include "lobby/screens/deck_limits.h"
#include "lobby/screens/deck_rows.h"
#include "lobby/screens/screen.h"
#include "runtime/shape.h"

namespace lobby {

// Only the rows in view have objects for their cards. These objects are reused during scrolling, and updated
// in each frame, so that changes of cards needn't be reported.
class Screen_Deck : public Screen {
 public:
  explicit Screen_Deck(Gui& gui);
  using SessionGetter = std::function<GameSession&()>;  // the current session, which each login replaces
  using CardTap = std::function<void(const InventoryCardSKU& card, bool out_of_league)>;
  // Starts with the player's current deck. `display_special_card_notice_fn` is only called for special cards
  // that the player lacks.
  void fillup(ItemIcons& icons, SessionGetter session, CardTap display_card_info_fn,
              std::function<void(const InventoryCardSKU& card)> display_special_card_notice_fn);
  void setActivePreset(std::uint32_t index);
  void setActiveCategory(DeckCategory category);
  DeckCategory activeCategory() const { return active_cat_; }
  void refreshActiveCategory();  // rebuilds the list at the same scroll position
  void scrollTo(double y) { scroll_ctrl_.scrollTo({0, y}); }
  void update();  // once a frame
  // Loads portraits for rows in or near the view, for about this long. Returns false if some are left.
  bool readPortraits(double milliseconds);
  void layoutControls(double height) override;
  std::optional<std::string_view> title() const override { return {}; }

  Button &btn_back = child("btn_back"), &btn_help = child("wg_title.btn_help");
  Button &btn_units = child("btn_units"), &btn_units2 = child("btn_units2"),
         &btn_weapons = child("btn_weapons"), &btn_spells = child("btn_spells"),
         &btn_special = child("btn_special");
  // By DeckCategory
  const std::array<Button*, 5> btn_categories{&btn_units, &btn_units2, &btn_weapons, &btn_spells,
                                              &btn_special};
  std::array<Button*, 3> btn_presets = children("btn_preset");

  // For lessons. Pointers into the list are valid until the category changes, since their rows are always
  // shown.
  DisplayObject& wg_pad = child("wg_title.wg_pad");
  DisplayObject *first_unit_card_slot = nullptr, *first_fused_card = nullptr, *first_row_header = nullptr,
                *first_special_card_append_button = nullptr, *final_special_card_increase_button = nullptr;

 private:
  using Row = DeckRows::Row;
  struct ShownRow {
    const Row* row = nullptr;  // null if the cards are free to be reused
    std::array<DeckCard*, DeckRows::columns> cards;
  };

  // The list
  void reconstruct();
  void showHeaders();
  std::string ratingsOf(std::uint32_t tier) const;
  void replacePages();
  void highlightPage();
  void rebindScroller();

  // The rows in view
  void createCards(double view_height);
  bool isNeeded(const Row& row) const;
  bool isForLesson(const Row& row) const;
  void placeRows();
  bool isShown(const Row& row) const;
  ShownRow& freeRow();
  void showRow(ShownRow& shown, const Row& row);
  void updateCard(DeckCard& shown_card, const InventoryCardSKU& card);
  void loadPortrait(const InventoryCardSKU& card);

  // Lessons
  void findLessonTargets();
  const InventoryCardSKU* cardForLesson() const;
  const InventoryCardSKU* firstMissingFusedCard() const;
  DeckCard* shownCard(const InventoryCardSKU* card) const;

  void tap(const DisplayObject& touched);
  void increaseOrDecrease(DeckCard& shown_card, int delta);

  ItemIcons* icons_ = nullptr;
  std::set<std::string> loaded_portraits_;  // by card id
  SessionGetter session_;
  CardTap display_card_info_fn_;
  std::function<void(const InventoryCardSKU&)> display_special_card_notice_fn_;
  DeckCategory active_cat_ = DeckCategory::NUM_CATEGORIES;  // no category yet

  DeckRows list_;
  const InventoryCardSKU* lesson_card_ = nullptr;  // see cardForLesson
  std::vector<double> relative_page_starts_;       // as fractions of total_height_
  double total_height_ = 0, screen_height_ = bounds().height;

  gui::Panel& wg_strips_ = child("wg_strips");
  Symbol& wg_title_ = child("wg_title");
  DisplayObject& wg_navigation_bar_ = child("wg_navigation_bar");
  DeckLimits limits_{wg_title_};
  const std::shared_ptr<runtime::Container> wg_scrollpad_ = std::make_shared<runtime::Container>(),
                                            wg_list_ = std::make_shared<runtime::Container>();
  runtime::Shape &view_drag_area_, &list_drag_area_;
  std::vector<Symbol*> headers_;
  std::vector<ShownRow> shown_rows_;
  ScrollController scroll_ctrl_;
  TapHandler taps_;
  std::shared_ptr<PageNavigationWidget> wg_pages_;
};

}  // namespace lobby
