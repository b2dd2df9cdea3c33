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
  unsigned playerID = 0;      // in the developers' harness
  std::optional<int> health;  // none in battles without health

  // Cards by kind id
  std::array<std::vector<const CardInfo*>, 4> DECK;  // those not in the hand, one entry per copy
  bridge::Grinds GRINDS;
  std::vector<std::string> skills;               // units whose skill is active
  std::optional<std::vector<std::string>> hand;  // card ids; none until it is filled

  int startHealth() const;
  void ResetHealth();
  void ChangeHealth(int by);          // never below 0; the interface shows it
  void FillHand();                    // from the session, the replay or the deck; its cards leave the deck
  const CardInfo* GetCardFromDeck();  // draws one into the hand, or gives none
  void ReturnCardToDeck(const CardInfo& info);
  void RemoveCardFromDeck(int kind, const std::string& id);  // one copy, if there is any
  void Clear();

 private:
  void DrawHand();  // for a duel of the developers' harness

  Game& game_;
  const int team_;
  std::optional<decltype(DECK)> DECK_BASE;  // as it was when the hand was first filled
};

}  // namespace battle
