// A deck: card ids, and how many copies of each go into a battle.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "bridge/session.h"

namespace lobby {

class AllItemsDatabase;

class DeckPreset {
 public:
  static constexpr std::uint32_t MAX_UNIT_CARDS = 20;
  static constexpr std::uint32_t MAX_SUPPORT_CARDS = 12;  // spells and weapons
  static constexpr std::uint32_t MAX_EXTRA_SPECIAL_CARDS = 3;
  static constexpr std::uint32_t MAX_BASE_CARDS = MAX_UNIT_CARDS + MAX_SUPPORT_CARDS;
  using Cards = std::map<std::string, std::uint32_t, std::less<>>;

  explicit DeckPreset(const AllItemsDatabase& items) : items_(&items) {}

  std::uint32_t getCardsNumber(std::string_view id) const;
  void setCardsNumber(const std::string& id, std::uint32_t amount);  // 0 removes the card
  void appendCard(const std::string& id, std::uint32_t amount);

  // Numbers of copies. These, and the lists of ids below, throw if a card isn't in the catalogue.
  std::uint32_t unit_cards_num() const { return copiesOfKind(Kind::unit); }
  std::uint32_t support_cards_num() const { return copiesOfKind(Kind::support); }
  std::uint32_t special_cards_num() const { return copiesOfKind(Kind::special); }
  std::uint32_t total_base_cards_num() const { return unit_cards_num() + support_cards_num(); }
  bool complete() const {
    return unit_cards_num() == MAX_UNIT_CARDS && support_cards_num() == MAX_SUPPORT_CARDS;
  }

  const Cards& allIds() const { return cards_; }  // with their numbers of copies
  // Only the ids
  std::vector<std::string> allUnitCardIds() const { return idsOfKind(Kind::unit); }
  std::vector<std::string> allSupportCardIds() const { return idsOfKind(Kind::support); }
  std::vector<std::string> allSpecialCardIds() const { return idsOfKind(Kind::special); }

  // The format in which the server stores decks: each card's id and number of copies, as in
  // "c_red_monk:2;d_red_arrow:1"
  std::string serialize() const;
  // Sets the numbers of copies of these cards, and leaves the others unchanged. Throws if an entry is
  // malformed.
  void deserialize(std::string_view source);
  void reinit(std::string_view source);  // replaces the deck, which then counts as saved
  bool altered() const { return has_unsaved_changes_; }
  void markSaved() { has_unsaved_changes_ = false; }

  // Converts the deck, which may be another player's, to the format that battles use: the cards with their
  // numbers of copies, and what the levels of upgraded cards add to their values. `card_levels` contains the
  // levels by card id.
  std::pair<bridge::CardCounts, bridge::Grinds> extractGameplayForm(const Cards& card_levels) const;

 private:
  enum class Kind { unit, support, special };
  Kind kindOf(const std::string& id) const;
  std::uint32_t copiesOfKind(Kind kind) const;
  std::vector<std::string> idsOfKind(Kind kind) const;
  void setAmount(const std::string& id, std::uint32_t amount);

  const AllItemsDatabase* items_;
  Cards cards_;
  bool has_unsaved_changes_ = false;
};

}  // namespace lobby
