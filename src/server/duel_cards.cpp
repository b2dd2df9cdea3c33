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

// Whether the effect of another card may have put this one into a hand or deck: some cards return others from
// the board to the hand of either side, and skills may create spells.
bool DuelCards::mayComeFromEffect(const std::string& card) const {
  return played_.contains(card) || (!played_.empty() && runtime::holds(items_.spell_cards, card));
}

void DuelCards::pass(int side, const std::string& card, const std::string& drawn) {
  auto& [hand, deck] = sides_[side];
  rejectUnless(card.empty() || hand.contains(card) || mayComeFromEffect(card),
               "the card isn't in the player's hand");
  // When an effect adds a card to a full hand, the newest card there goes back to the deck. The server isn't
  // notified of effects, so `hand` still contains that card when it is drawn again.
  const bool mayBeInDeck = deck.contains(drawn) || hand.contains(drawn) || mayComeFromEffect(drawn);
  rejectUnless(drawn.empty() || mayBeInDeck, "the card isn't in the player's deck");

  removeOne(hand, card);
  const bool wasInDeck = removeOne(deck, drawn);
  // Otherwise `hand` still contains the card, or the card may come from an effect and can be played anyway.
  if (wasInDeck) hand.insert(drawn);
}

void DuelCards::play(int side, const std::string& card, const std::string& drawn) {
  rejectUnless(!card.empty(), "no card");
  pass(side, card, drawn);  // replaces it in the hand
  played_.insert(card);
}

}  // namespace server
