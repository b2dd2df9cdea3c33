#include "server/duel_cards.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/deck_preset.h"
#include "runtime/lists.h"
#include "server/refusal.h"

using runtime::Record;

namespace server {

// Removes one copy of the card. Returns false if there is none.
static bool removeOneCopy(std::multiset<std::string>& cards, const std::string& card) {
  const auto found = cards.find(card);
  if (found == cards.end()) return false;
  cards.erase(found);
  return true;
}

// Reads both decks, and moves the cards that were dealt at the beginning from them to the hands.
DuelCards::DuelCards(const lobby::AllItemsDatabase& items, const Record& battle) : items_(items) {
  for (std::size_t i = 0; i < sides_.size(); ++i) {
    Side& side = sides_[i];
    const Record& player = battle[runtime::toText(battle["players"][i])];
    lobby::DeckPreset deck(items);
    deck.deserialize(runtime::toText(player["deck"]));
    for (const auto& [card, copies] : deck.allIds()) {
      for (std::uint32_t copy = 0; copy < copies; ++copy) side.deck.insert(card);
    }
    for (const Record& dealtCard : player["hand"]) {
      const std::string card = runtime::toText(dealtCard);
      side.presumedHand.insert(card);
      removeOneCopy(side.deck, card);
    }
  }
}

// Whether the effect of another card may have put this one into a hand or deck: some cards return others from
// the board to the hand of either side, and skills may create spells.
bool DuelCards::mayComeFromEffect(const std::string& card) const {
  const bool mayHaveReturned = played_.contains(card);
  const bool mayBeCreated = !played_.empty() && runtime::holds(items_.spell_cards, card);
  return mayHaveReturned || mayBeCreated;
}

void DuelCards::pass(int side, const std::string& card, const std::string& drawn) {
  auto& [presumedHand, deck] = sides_[side];
  const bool mayBeInHand = presumedHand.contains(card) || mayComeFromEffect(card);
  rejectUnless(card.empty() || mayBeInHand, "the card isn't in the player's hand");
  // If an effect adds a card to a full hand, the newest card there returns to the deck, and may be drawn
  // again. The server isn't notified of this, so `presumedHand` still contains that card.
  const bool mayBeInDeck = deck.contains(drawn) || presumedHand.contains(drawn) || mayComeFromEffect(drawn);
  rejectUnless(drawn.empty() || mayBeInDeck, "the card isn't in the player's deck");

  removeOneCopy(presumedHand, card);
  const bool wasInDeck = removeOneCopy(deck, drawn);
  if (wasInDeck) presumedHand.insert(drawn);  // others are in it already, or are accepted as from an effect
}

void DuelCards::play(int side, const std::string& card, const std::string& drawn) {
  rejectUnless(!card.empty(), "no card");
  pass(side, card, drawn);  // replaces it in the hand
  played_.insert(card);
}

}  // namespace server
