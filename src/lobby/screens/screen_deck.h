// The deck editor: the player's three decks, and all cards of a category, by league or family. Opened by
// `Navigator::showDeck`.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "gui/page_navigation_widget.h"
#include "gui/panel.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/deck_limits.h"
#include "lobby/screens/deck_list.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_Deck : public Screen {
 public:
  explicit Screen_Deck(Gui& gui);
  std::optional<std::string_view> title() const override { return {}; }
  void layoutControls(double height) override;

  using CardTap = std::function<void(const InventoryCardSKU& card, bool out_of_league)>;
  // Starts with the player's current deck. `display_special_card_notice_fn` is only called for special cards
  // that the player lacks.
  void fillup(ItemIcons& icons, DeckList::SessionGetter session, CardTap display_card_info_fn,
              std::function<void(const InventoryCardSKU& card)> display_special_card_notice_fn);
  void setActivePreset(std::uint32_t index);
  void setActiveCategory(DeckCategory category);  // does nothing if it is already open
  DeckCategory activeCategory() const { return active_cat_; }
  void refreshActiveCategory();  // lists its cards again, at the same scroll position
  void scrollTo(double y) { list_.scrollTo(y); }
  void update();  // once a frame
  // Loads portraits for rows in or near the view, for about this long.
  void readPortraits(double milliseconds) { list_.readPortraits(milliseconds); }

  Button& btn_back = child("btn_back");
  Button& btn_help = child("wg_title.btn_help");
  Button& btn_units = child("btn_units");
  Button& btn_units2 = child("btn_units2");
  Button& btn_weapons = child("btn_weapons");
  Button& btn_spells = child("btn_spells");
  Button& btn_special = child("btn_special");
  // By DeckCategory
  const std::array<Button*, 5> btn_categories{&btn_units, &btn_units2, &btn_weapons, &btn_spells,
                                              &btn_special};
  std::array<Button*, 3> btn_presets = children("btn_preset");

  // For lessons. Pointers into the list are valid until the category changes, since their rows are always
  // shown. They are null if the category has no such card.
  DisplayObject& wg_pad = child("wg_title.wg_pad");
  DisplayObject* first_row_header = nullptr;
  DisplayObject* first_unit_card_slot = nullptr;
  DisplayObject* first_fused_card = nullptr;
  DisplayObject* first_special_card_append_button = nullptr;
  DisplayObject* final_special_card_increase_button = nullptr;

 private:
  void replacePages();
  void highlightPage();

  const InventoryCardSKU* cardForLesson(const DeckRows& rows) const;
  const InventoryCardSKU* firstMissingFusedCard(const DeckRows& rows) const;
  void findLessonTargets(const InventoryCardSKU* lesson_card);

  void tap(DeckCard& card, const DisplayObject& touched);
  void increaseOrDecrease(DeckCard& shown_card, int delta);

  DeckList::SessionGetter session_;
  CardTap display_card_info_fn_;
  std::function<void(const InventoryCardSKU&)> display_special_card_notice_fn_;
  DeckCategory active_cat_ = DeckCategory::NUM_CATEGORIES;  // no category yet

  gui::Panel& wg_strips_ = child("wg_strips");  // the list's background
  Symbol& wg_title_ = child("wg_title");
  DeckLimits limits_{wg_title_};
  DeckList list_;

  // The marks beside the list that lead to its groups
  DisplayObject& wg_navigation_bar_ = child("wg_navigation_bar");
  std::shared_ptr<PageNavigationWidget> wg_pages_;
  std::vector<double> relative_page_starts_;  // as fractions of the list's height
};

}  // namespace lobby
