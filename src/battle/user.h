// One side of the battle: the player, the health, and the cards in the deck and in the hand.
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
  using Deck = std::array<std::vector<const CardInfo*>, CardInfo::NUM_KINDS>;  // one entry per copy of a card
  using Hand = std::vector<std::string>;                                       // names of cards

  User(Game& game, int team);  // with the name and rating of the session

  // The player
  const std::string& name() const { return name_; }
  int rating() const { return rating_; }
  unsigned playerID() const { return playerID_; }  // only used in the developers' harness
  // Upgrades add to a card's values, and a unit's skill is only active if it is listed.
  const bridge::Grinds& grinds() const { return GRINDS; }
  const std::vector<std::string>& skills() const { return skills_; }
  void ImproveCards(const bridge::Grinds& upgrades, const std::vector<std::string>& skilledUnits);
  void TakePlayerOfReplay();  // replaces name, rating, upgrades, skills and hand with those of the record
  void TakePlayerOfHarness(unsigned playerID, const Hand& hand);

  // Health; not set in battles without health
  const std::optional<int>& health() const { return health_; }
  int startHealth() const;
  void ResetHealth();
  void ChangeHealth(int by);  // keeps the health at 0 or more; notifies the HUD

  // Cards that aren't in the hand, by CardInfo::Kind. Their order matters, since it decides which cards are
  // drawn at random.
  const Deck& deck() const { return DECK; }
  void AddToDeck(const CardInfo& card, int copies);
  void ReturnCardToDeck(const CardInfo& card) { AddToDeck(card, /*copies=*/1); }
  void RemoveCardFromDeck(const CardInfo& card);  // removes one copy, if there is any

  const std::optional<Hand>& hand() const { return hand_; }  // not set in battles without hands
  void FillHand();  // begins the battle: moves the first hand out of the deck
  // Moves a card from the deck to the hand: `wanted`, even if the deck doesn't contain it, or a random one if
  // it is null. Returns null if the deck has no suitable card.
  const CardInfo* GetCardFromDeck(const CardInfo* wanted = nullptr);
  void RemoveFromHand(int index);
  void Clear();  // called at the teardown

 private:
  using Category = std::vector<const CardInfo*>;  // all cards of one kind in the deck
  void MoveDeckToHand();
  void DrawHand();
  void TakeOutOfDeck(const Hand& names);
  const CardInfo* DrawFrom(Category& cardsOfKind);

  Game& game_;
  const int team_;
  std::string name_;
  int rating_;
  unsigned playerID_ = 0;
  std::optional<int> health_;
  // The cards that the player owns have names in capitals.
  bridge::Grinds GRINDS;          // upgrades
  Deck DECK;                      // without the hand
  std::optional<Deck> DECK_BASE;  // with the first hand; not set before FillHand
  std::vector<std::string> skills_;
  std::optional<Hand> firstHand_;  // of replays and the developers' harness; others have that of the session
  std::optional<Hand> hand_;
};

}  // namespace battle
