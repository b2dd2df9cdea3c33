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
#include "lobby/screens/screen.h"

namespace lobby {

// The list is planned as rows. Only the rows in view have card holders, which are reused during scrolling.
// Each frame updates the holders whose card has changed, so that changes needn't be reported.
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

  // For lessons. Pointers into the list are valid until the category changes; their rows always have holders.
  DisplayObject& wg_pad = child("wg_title.wg_pad");
  DisplayObject *first_unit_card_slot = nullptr, *first_fused_card = nullptr, *first_row_header = nullptr,
                *first_special_card_append_button = nullptr, *final_special_card_increase_button = nullptr;

 private:
  static constexpr std::size_t columns = 4, most_groups = 5;
  using Cards = std::vector<const InventoryCardSKU*>;  // null for an empty place
  struct Row {
    double y;
    std::array<const InventoryCardSKU*, columns> cards;
    bool is_for_lesson = false;  // then it has holders even outside the view
  };
  // All that a holder shows of its card
  struct Look {
    bool portrait_loaded = false, owned = false, out_of_league = false, black = false, improvable = false,
         fusible = false, recipe_known = false;
    std::uint32_t copies_in_deck = 0, copies_owned = 0, limit_bonus = 0, level = 0, skill = 0, shards = 0;
    bool operator==(const Look&) const = default;
  };
  struct Holder {
    explicit Holder(std::shared_ptr<Symbol> holder) : card(std::move(holder)) {}
    std::shared_ptr<Symbol> card;
    DisplayObject &wg_selection_frame = card->child("wg_selection_frame"),
                  &wg_exclamation = card->child("wg_exclamation"),
                  &wg_upgrade_icon = card->child("wg_upgrade_icon"),
                  &wg_card_place = card->child("wg_card_place"), &wg_level_pad = card->child("wg_level_pad"),
                  &wg_limit_pad = card->child("wg_limit_pad");
    Button &btn_increase = card->child("btn_increase"), &btn_decrease = card->child("btn_decrease");
    TextField &lbl_name = card->child("lbl_name"), &lbl_level = card->child("lbl_level"),
              &lbl_limit = card->child("lbl_limit");
    const InventoryCardSKU* sku = nullptr;
    Look look = {};
  };
  struct RowWidget {
    const Row* row = nullptr;  // the row that it shows; null if the widget is free
    std::vector<Holder> holders;
  };

  // Planning the rows of the list

  void reconstruct();
  void addGroups();
  void addFamilies(const Cards& tierless_units);
  void addGroup(const core::Text& note, std::uint32_t tier, const Cards& cards);
  void setRatings(TextField& lbl_rating, std::uint32_t tier);
  Cards sortElementalCards(const Cards& cards) const;
  void replacePages();
  void findLessonTargets();
  const InventoryCardSKU* cardForLesson() const;
  const InventoryCardSKU* firstMissingFusedCard() const;

  // The rows in view

  void rebindScroller();
  void createRowWidgets(double view_height);
  bool isNeeded(const Row& row) const;
  void placeRows();
  bool isShown(const Row& row) const;
  RowWidget& freeWidget();
  void showRow(RowWidget& widget, const Row& row);
  void loadPortrait(const InventoryCardSKU& card);
  Holder* holderOf(const InventoryCardSKU* card);

  // Single cards

  Look lookAt(const InventoryCardSKU& card) const;
  void lookAtMissingFused(Look& look, const InventoryUnitCardSKU& card) const;
  void fillupCardHolder(Holder& holder, const InventoryCardSKU& card, const Look& look);
  void fillupMissingFused(Holder& holder, const Look& look);
  void replaceIcon(Holder& holder, const InventoryCardSKU& card, const Look& look);
  void tap(const DisplayObject& touched);
  void increaseOrDecrease(Holder& holder, int delta);

  void highlightPage();
  void updateDeckInfo();
  void updateFlashes();

  ItemIcons* icons_ = nullptr;
  std::set<std::string> loaded_portraits_;  // by card id
  SessionGetter session_;
  CardTap display_card_info_fn_;
  std::function<void(const InventoryCardSKU&)> display_special_card_notice_fn_;
  DeckCategory active_cat_ = DeckCategory::NUM_CATEGORIES;  // no category yet

  std::vector<Row> rows_;
  std::vector<double> relative_page_starts_;  // as fractions of total_height_
  double total_height_ = 0, screen_height_ = bounds().height;
  std::size_t group_count_ = 0;

  gui::Panel& wg_strips_ = child("wg_strips");
  Symbol& wg_title_ = child("wg_title");
  DisplayObject& wg_navigation_bar_ = child("wg_navigation_bar");
  struct Limit {
    TextField& label;
    runtime::Rgb color = 0xFFFFFF;
    double flash = 0;  // how strongly it still flashes red, from 1 to 0
  };
  Limit* reachedLimit(const InventoryCardSKU& card);
  Limit total_limit_{child("wg_title.lbl_deck_total")}, unit_limit_{child("wg_title.lbl_deck_units")},
      special_limit_{child("wg_title.lbl_deck_specials")};

  const std::shared_ptr<runtime::Container> wg_scrollpad_ = std::make_shared<runtime::Container>(),
                                            wg_list_ = std::make_shared<runtime::Container>();
  runtime::Shape &view_drag_area_, &list_drag_area_;
  std::vector<std::shared_ptr<Symbol>> headers_;
  std::vector<RowWidget> row_widgets_;
  ScrollController scroll_ctrl_;
  TapHandler taps_;
  std::shared_ptr<PageNavigationWidget> wg_pages_;
  const std::shared_ptr<runtime::Filter> filter_desat_, filter_missing_fused_, filter_known_recipe_;
};

}  // namespace lobby
