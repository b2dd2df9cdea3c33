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
  std::optional<std::vector<std::string>> hand;  // card ids; not set before FillHand

  int startHealth() const;
  void ResetHealth();
  void ChangeHealth(int by);  // never below 0; notifies the HUD
  void FillHand();            // from the session, the replay or the deck; removes its cards from the deck
  const CardInfo* GetCardFromDeck();  // draws a random card into the hand; null if there is none
  void ReturnCardToDeck(const CardInfo& info);
  void RemoveCardFromDeck(int kind, const std::string& id);  // one copy, if there is any
  void Clear();

 private:
  void DrawHand();  // a random one, for a duel in the developers' harness

  Game& game_;
  const int team_;
  std::optional<decltype(DECK)> DECK_BASE;  // the deck when the hand was first filled
};

}  // namespace battle
