// One side's deck, hand, upgrades and health.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "battle/card_info.h"
#include "bridge/session.h"

namespace battle {

class Game;

class User {
 public:
  User(Game& game, int team);

  std::string name;
  int rating = 0;
  unsigned playerID = 0;      // only used in the developers' harness
  std::optional<int> health;  // not set in battles without health

  // Cards by CardInfo::Kind
  std::array<std::vector<const CardInfo*>, 4> DECK;  // cards that aren't in the hand, one entry per copy
  bridge::Grinds GRINDS;
  std::vector<std::string> skills;               // units whose skill is active
  std::optional<std::vector<std::string>> hand;  // card ids; set by Main or FillHand

  int startHealth() const;
  void ResetHealth();
  void ChangeHealth(int by);  // keeps the health at 0 or more; notifies the HUD
  // Fills the hand from the session, the replay or the deck, and removes its cards from the deck.
  void FillHand();
  // Draws a random card into the hand. Returns null if the deck has no suitable card.
  const CardInfo* GetCardFromDeck();
  void ReturnCardToDeck(const CardInfo& info);
  void RemoveCardFromDeck(int kind, const std::string& id);  // removes one copy, if there is any
  void Clear();

 private:
  using Category = std::vector<const CardInfo*>;  // all cards of one kind in the deck
  void DrawHand();
  void MoveDeckToHand();
  void RemoveLastCopy(const std::string& id);
  const CardInfo* DrawFrom(Category& cardsOfKind);

  Game& game_;
  const int team_;
  std::optional<decltype(DECK)> DECK_BASE;  // the complete deck, before the hand was drawn from it
};

}  // namespace battle
