/*
 * Turns the server's deck texts into presets and collects the player's changes for the way back.
 * Reading first drops cards that the catalogue lacks, then notes the selected index as saved.
 * After that, the delta holds just the altered decks and a changed selection. The same delta has
 * to come back to markDecksSaved, because its contents decide what stops counting as unsaved.
 */
#include "lobby/data/deck_owner.h"

#include <nlohmann/json.hpp>

#include "lobby/data/item_owner.h"
#include "lobby/data/records.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/user_keys.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member, runtime::Record;

DeckOwner::DeckOwner(const AllItemsDatabase& items)
    : items_(&items), decks_{DeckPreset(items), DeckPreset(items), DeckPreset(items)} {}

void DeckOwner::readDecks(const Record& data, Faults& faults, runtime::Log& log) {
  for (std::uint32_t i = 0; i < num_decks; ++i) {
    const std::string key = "deck" + std::to_string(i + 1);
    const Record& deck = member(data, key);
    if (!deck.is_string()) continue;
    faults.addIfThrows("user, " + key, [&] {
      const std::string known_cards = withoutUnknownCards(runtime::toText(deck), log);
      decks_[i].deserialize(known_cards);
    });
  }
  faults.addIfThrows("user, curr_deck_preset",
                     [&] { switchCurrentDeck(unsignedIn(data, UserKey::CURR_DECK_PRESET)); });
  // The selection just read is the server's own, so it must not show up as a change in the next
  // delta.
  saved_index_ = current_index_;
}

// Decks are texts such as "c_red_monk:2;d_red_arrow:1".
std::string DeckOwner::withoutUnknownCards(const std::string& deck, runtime::Log& log) const {
  // With an unknown card "x", "c_red_monk:2;x:1" becomes "c_red_monk:2".
  std::vector<std::string> known_entries;
  for (const std::string& entry : runtime::split(deck, ";")) {
    const std::size_t colon = entry.find(':');
    const bool is_malformed = colon == std::string::npos;
    if (is_malformed) {
      known_entries.push_back(entry);  // stays, so that reading the deck reports it
      continue;
    }
    const std::string id = entry.substr(0, colon);
    const bool is_known = items_->find<InventoryCardSKU>(id);
    if (is_known) {
      known_entries.push_back(entry);
    } else {
      log.once("a deck holds an unknown card: " + entry);
    }
  }
  return runtime::join(known_entries, ";");
}

void DeckOwner::keepUnsavedChanges(const DeckOwner& former, const ItemOwner& owned_items) {
  for (std::size_t i = 0; i < num_decks; ++i) {
    const DeckPreset& former_deck = former.decks_[i];
    if (!former_deck.altered()) continue;
    decks_[i] = former_deck;
    // Walks the former deck, not the copy from which cards are removed.
    for (const auto& [id, copies] : former_deck.allIds()) {
      const bool is_still_owned = owned_items.inventoryCard(id);
      if (!is_still_owned) decks_[i].setCardsNumber(id, 0);
    }
  }
  // `saved_index_` keeps the newly read value. If the player had switched from 0 to 2 and the new
  // data says 1, deck 2 stays selected and is still sent.
  const bool is_choice_unsaved = former.current_index_ != former.saved_index_;
  if (is_choice_unsaved) current_index_ = former.current_index_;
}

void DeckOwner::removeFromDecks(const std::string& card) {
  for (DeckPreset& deck : decks_) deck.setCardsNumber(card, 0);
}

void DeckOwner::switchCurrentDeck(std::uint32_t index) {
  ASSERT(index < num_decks, std::to_string(index).c_str());
  current_index_ = index;
}

// The name of a deck in "deck.save"
static std::string deckKey(std::uint32_t index) { return "deck_preset" + std::to_string(index + 1); }

// The record stays null until the first key is assigned. Deck keys count from 1 but the selection
// counts from 0: the deck at index 2 is "deck_preset3", and selecting it sends 2.
Record DeckOwner::serializeDeckPresetsDelta() const {
  Record delta;
  for (std::uint32_t i = 0; i < num_decks; ++i) {
    const DeckPreset& deck = decks_[i];
    if (deck.altered()) delta[deckKey(i)] = deck.serialize();
  }
  const bool is_choice_unsaved = current_index_ != saved_index_;
  if (is_choice_unsaved) delta["curr_deck_preset"] = current_index_;
  return delta;
}

void DeckOwner::markDecksSaved(const Record& sent) {
  for (std::uint32_t i = 0; i < num_decks; ++i) {
    DeckPreset& deck = decks_[i];
    const Record& sent_deck = member(sent, deckKey(i));
    // A deck that has changed since the request was sent still counts as unsaved.
    const bool is_unchanged = sent_deck == deck.serialize();
    if (is_unchanged) deck.markSaved();
  }
  const Record& sent_index = member(sent, "curr_deck_preset");
  // Takes the index that was sent, not the current one. If 1 was sent and the player has since
  // switched to 2, the next delta contains 2.
  if (!sent_index.is_null()) saved_index_ = runtime::toUnsigned(sent_index);
}

}  // namespace lobby
