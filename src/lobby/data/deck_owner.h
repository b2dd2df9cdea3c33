// A player's three decks, one of which is selected. Also knows which changes the server hasn't saved yet.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "lobby/rules/deck_preset.h"
#include "lobby/rules/faults.h"
#include "runtime/log.h"
#include "runtime/record.h"

namespace lobby {

class ItemOwner;

class DeckOwner {
 public:
  static constexpr std::uint32_t num_decks = 3;

  explicit DeckOwner(const AllItemsDatabase& items);
  DeckPreset& currentDeck() { return decks_[current_index_]; }
  std::uint32_t currentDeckIndex() const { return current_index_; }
  void switchCurrentDeck(std::uint32_t index);

  // The parameters for "deck.save", or null if there are no changes. Changes count as unsaved until
  // markDecksSaved.
  runtime::Record serializeDeckPresetsDelta() const;
  // Called when the server has saved the changes. `sent` are the parameters of this request.
  void markDecksSaved(const runtime::Record& sent);

 protected:
  // Reads the player's record, which was saved by the server. Broken decks are added to `faults`. Cards that
  // aren't in the catalogue are left out.
  void readDecks(const runtime::Record& data, Faults& faults, runtime::Log& log);
  // Takes over the changes that weren't saved before this player's newer data arrived, except for cards that
  // the player no longer owns.
  void keepUnsavedChanges(const DeckOwner& former, const ItemOwner& owned_items);
  void removeFromDecks(const std::string& card);

 private:
  std::string withoutUnknownCards(const std::string& deck, runtime::Log& log) const;

  const AllItemsDatabase* items_;
  std::array<DeckPreset, num_decks> decks_;
  std::uint32_t current_index_ = 0, saved_index_ = 0;
};

}  // namespace lobby
