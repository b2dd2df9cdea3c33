// The deck editor. Changes are saved when the player leaves it, and when the game goes to the background,
// where a phone may end it.
#pragma once

#include "lobby/navigator.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
class Screen_Deck;
struct InventoryCardSKU;

class DeckEditor {
 public:
  explicit DeckEditor(Client& client);
  void showDeck(DeckCategory category, const Navigator::Done& on_close);

 private:
  void setClickHandlers(Screen_Deck& screen);
  void explainDeck();
  void onCardClick(const InventoryCardSKU& card, bool out_of_league);
  void showHowToGet(const InventoryCardSKU& card);
  void showInfoWithoutActions(const InventoryCardSKU& card);
  void onMissingSpecialCardClick();
  void showLockedRecipe(const InventoryCardSKU& card);
  void openShop();
  void save(const std::function<void()>& on_saved);
  void explainRejectedDeck();
  void saveInBackground();
  void leaveForBattles();

  Client& client_;
  runtime::Listener deactivation_listener_;
};

}  // namespace lobby
