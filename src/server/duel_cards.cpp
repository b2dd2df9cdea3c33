#include "server/duel_cards.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/deck_preset.h"
#include "runtime/lists.h"
#include "server/player.h"

using runtime::Record;

namespace server {

// Returns false if there is no such card.
static bool removeOne(std::multiset<std::string>& cards, const std::string& card) {
  const auto found = cards.find(card);
  if (found == cards.end()) return false;
  cards.erase(found);
  return true;
}

DuelCards::DuelCards(const lobby::AllItemsDatabase& items, const Record& battle) : items_(items) {
  for (std::size_t i = 0; i < sides_.size(); ++i) {
    Side& side = sides_[i];
    const Record& player = battle[runtime::toText(battle["players"][i])];
    lobby::DeckPreset deck(items);
    deck.deserialize(runtime::toText(player["deck"]));
    for (const auto& [card, copies] : deck.allIds()) {
      for (std::uint32_t copy = 0; copy < copies; ++copy) side.deck.insert(card);
    }
    for (const Record& card : player["hand"]) {
      side.hand.insert(runtime::toText(card));
      removeOne(side.deck, runtime::toText(card));
    }
  }
}

// Whether a card may be in a hand or deck although it was played. Some cards return others from the board to
// the hand of either side, and if that hand is full, its newest card goes back to the deck. Skills may also
// create spells that weren't in any hand before.
bool DuelCards::canComeBack(const std::string& card) const {
  return played_.contains(card) || (!played_.empty() && runtime::holds(items_.spell_cards, card));
}

void DuelCards::pass(int side, const std::string& card, const std::string& drawn) {
  auto& [hand, deck] = sides_[side];
  rejectUnless(card.empty() || hand.contains(card) || canComeBack(card),
               "the card isn't in the player's hand");
  // Cards may have gone back to the deck, from the hand or the board, without a message to the server.
  rejectUnless(drawn.empty() || deck.contains(drawn) || hand.contains(drawn) || canComeBack(drawn),
               "the card isn't in the player's deck");
  removeOne(hand, card);
  // A card that has come back isn't added: it is still in `hand`, or `canComeBack` lets it be played anyway.
  const bool wasInDeck = removeOne(deck, drawn);
  if (wasInDeck) hand.insert(drawn);
}

void DuelCards::play(int side, const std::string& card, const std::string& drawn) {
  rejectUnless(!card.empty(), "no card");
  pass(side, card, drawn);  // replaces it in the hand
  played_.insert(card);
}

}  // namespace server
