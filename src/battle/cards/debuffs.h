// By how much spells weaken a unit. Each spell lowers all its corners, until the spell leaves the board.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "battle/card_info.h"
#include "battle/done.h"

namespace battle {

class CardObjectUnit;

class Debuffs {
 public:
  explicit Debuffs(CardObjectUnit& unit) : unit_(unit) {}

  // Called by a spell of this element. The corners fall after 500 ms, then `callback` is called.
  void Debuff(int value, const std::string& element, Done callback);
  void RemoveDebuff(int value, const std::string& element);  // called when the spell has left the board
  void RemoveAllDebuffs();                                   // frees the unit from all spells

  // By element: whether a spell of this element is weakening the unit
  const std::map<std::string, bool>& inflictedDebuffs() const { return inflictedDebuffs_; }
  // The amounts that spells have subtracted from the corners; not set if no spell has ever reached the unit
  const std::optional<Corners>& debuffValues() const { return debuffValues_; }

 private:
  void TakeEffect(int value);
  void LowerCorners(int value);

  CardObjectUnit& unit_;
  std::map<std::string, bool> inflictedDebuffs_;
  std::optional<Corners> debuffValues_;
};

}  // namespace battle
