// A card in the list of the deck editor: its picture, its level, how many copies the deck contains, and the
// buttons that change this number. During scrolling, it is reused for other cards.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class GameSession;
class User;

class DeckCard : public Symbol {
 public:
  explicit DeckCard(Gui& gui) : Symbol(gui, "asset_mc_deck_card") {}

  // Shows the current state of the card. This is called once a frame, and only changes what is outdated. The
  // portrait stays empty until it has been loaded.
  void update(ItemIcons& icons, GameSession& session, const InventoryCardSKU& card, bool is_portrait_loaded);
  const InventoryCardSKU* card() const { return card_; }  // null before the first `update`
  bool isOwned() const { return look_.owned; }
  bool isOutOfLeague() const { return look_.out_of_league; }  // the player's league is too low for it

  Button& btn_increase = child("btn_increase");
  Button& btn_decrease = child("btn_decrease");

 private:
  // All that is shown of the card
  struct Look {
    bool portrait_loaded = false;
    bool owned = false;
    bool out_of_league = false;

    // Of cards that the player owns
    std::uint32_t copies_in_deck = 0, copies_owned = 0, limit_bonus = 0, level = 0, skill = 0;
    bool black = false;  // a special card that duels don't use up
    bool improvable = false;

    // Of fused cards that the player lacks
    bool recipe_known = false;
    bool fusible = false;  // can be made now
    std::uint32_t shards = 0;

    bool operator==(const Look&) const = default;
  };
  static Look lookOf(const InventoryCardSKU& card, GameSession& session);
  static void addRecipe(Look& look, const InventoryUnitCardSKU& card, const GameSession& session);

  bool isMissingFused() const { return card_->fused && !look_.owned; }
  void fillupCardHolder(std::uint32_t required_shards);
  void showIcon(ItemIcons& icons, const User& user);
  std::uint32_t limit() const;
  void showCopies();
  void showShards(std::uint32_t required_shards);
  void updateButtons();

  const InventoryCardSKU* card_ = nullptr;
  Look look_;
  DisplayObject& wg_selection_frame_ = child("wg_selection_frame");
  DisplayObject& wg_exclamation_ = child("wg_exclamation");
  DisplayObject& wg_upgrade_icon_ = child("wg_upgrade_icon");
  DisplayObject& wg_card_place_ = child("wg_card_place");
  DisplayObject& wg_level_pad_ = child("wg_level_pad");
  DisplayObject& wg_limit_pad_ = child("wg_limit_pad");
  TextField& lbl_name_ = child("lbl_name");
  TextField& lbl_level_ = child("lbl_level");
  TextField& lbl_limit_ = child("lbl_limit");
};

}  // namespace lobby
