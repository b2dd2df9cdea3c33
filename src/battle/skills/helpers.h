// What the rules of skills and special cards share.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "battle/card_info.h"
#include "battle/cards/card_cell.h"
#include "battle/done.h"
#include "battle/game.h"
#include "runtime/prng.h"

namespace battle {

class CardObjectSpell;
class CardObjectUnit;

// Draws one, or none from an empty list. The order must be the same in both modules of a duel: by
// &CardCell::id, &CardObject::parentCellID or &CardObject::rank.
template <class T, class Order>
T* Pick(Game& game, std::vector<T*> candidates, Order order) {
  if (candidates.empty()) return nullptr;
  std::ranges::sort(candidates, {}, order);
  return candidates[game.prng->Inclusive(static_cast<std::uint32_t>(candidates.size() - 1))];
}

// The free ones among these cells that lie within reach of a cell and, if an element is named, admit it.
std::vector<CardCell*> FreeCells(const std::vector<CardCell*>& among, const CardCell& near,
                                 const std::string& element = "");

// Moves a unit smoothly and visibly. It takes the cell as it sets off.
void Glide(CardObjectUnit& unit, CardCell& cell, Done arrived);

// A fresh unit of the same card and side, without a skill, that glides from a point to its cell.
CardObjectUnit& SendCopy(const CardObjectUnit& original, runtime::Point from, CardCell& cell, Done arrived);

// A spell that no hand has held: face up, in its cell at once. It takes effect in the next spell step.
CardObjectSpell& MakeSpell(Game& game, const char* card, CardCell& cell, int team, int power);

// What lasts on a unit
void Freeze(CardObjectUnit& unit);  // it can't attack until the fourth pass from now
void Shield(CardObjectUnit& unit);  // it survives one more hit

// A beaten unit stays on its cell after all. It costs its side a health like one that falls.
void KeepOnBoard(CardObjectUnit& unit);

// A unit takes the shape of another: a fresh card on its side and its cell, with the upgrades of both. It has
// a skill if the other still has one. The first unit is left without a cell.
CardObjectUnit& TakeShape(CardObjectUnit& unit, const CardObjectUnit& other);

// Back to a hand. On its way the card has left its cell; a unit has lost its links and what lasts one pass.
// The hand's newest card makes room for it.
void FlyToHand(CardObject& card, int team, Done arrived);  // to the place of the newest card
void MakeRoomInHand(Game& game, int team);                 // the newest card goes back into the deck
struct Remake {
  bool withSkill = false;
  const Corners* corners = nullptr;  // come along with its upgrades; none: both are those of a new card
};
void PutIntoHand(CardObject& card, int team, const Remake& remake = {});  // and takes it off the board

}  // namespace battle
