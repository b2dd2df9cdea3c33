// A card in the list of the deck editor: its picture, its level, how many copies the deck contains, and the
// buttons that change this number. During scrolling, it is reused for other cards.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class GameSession;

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
    bool portrait_loaded = false, owned = false, out_of_league = false, black = false, improvable = false,
         fusible = false, recipe_known = false;
    std::uint32_t copies_in_deck = 0, copies_owned = 0, limit_bonus = 0, level = 0, skill = 0, shards = 0;
    bool operator==(const Look&) const = default;
  };
  static Look lookOf(const InventoryCardSKU& card, GameSession& session);
  static void addRecipe(Look& look, const InventoryUnitCardSKU& card, const GameSession& session);
  void fillupCardHolder(const GameSession& session);
  void fillupMissingFused(const GameSession& session);
  void replaceIcon(ItemIcons& icons, const GameSession& session);

  const InventoryCardSKU* card_ = nullptr;
  Look look_;
  DisplayObject &wg_selection_frame_ = child("wg_selection_frame"),
                &wg_exclamation_ = child("wg_exclamation"), &wg_upgrade_icon_ = child("wg_upgrade_icon"),
                &wg_card_place_ = child("wg_card_place"), &wg_level_pad_ = child("wg_level_pad"),
                &wg_limit_pad_ = child("wg_limit_pad");
  TextField &lbl_name_ = child("lbl_name"), &lbl_level_ = child("lbl_level"),
            &lbl_limit_ = child("lbl_limit");
};

}  // namespace lobby
