// The player puts his decks together. What he has changed is saved when he leaves, or when the game leaves
// the front: a phone may end it there.
#pragma once

#include "lobby/navigator.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
struct InventoryCardSKU;

class DeckEditor {
 public:
  explicit DeckEditor(Client& client);
  void showDeck(DeckCategory category, const Navigator::Done& on_close);

 private:
  void onCard(const InventoryCardSKU& card, bool out_of_league);
  void onMissingSpecialCard();
  void showLockedRecipe(const InventoryCardSKU& card);
  void openShop();
  void save(std::function<void()> on_saved);
  void saveUnseen();
  void leaveForBattles();

  Client& client_;
  runtime::Listener deactivated_;
};

}  // namespace lobby
