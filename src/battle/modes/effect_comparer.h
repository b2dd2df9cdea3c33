// An effect between two neighbouring units that shows how their facing corners are compared.
#pragma once

#include "battle/board/entity.h"
#include "runtime/image.h"
#include "runtime/text_field.h"

namespace battle {

class CardObjectUnit;

// Two neighbours of different sides, and the corners with which they face each other.
struct Comparison {
  CardObjectUnit* me = nullptr;        // the winner
  CardObjectUnit* opposite = nullptr;  // the loser
  int myParam = 0, enemyParam = 0;     // the values of the two corners
  int myIndex = 0, enemyIndex = 0;     // their directions, see CardCell::Direction
};

class EffectComparer : public IRecycle {
 public:
  explicit EffectComparer(Game& game);

  Comparison data;
  void Hit();  // breaks the loser's corner

  void Setup() override;
  void Update(double seconds) override;

 private:
  struct Corner {
    runtime::Image* whole = nullptr;
    runtime::Image* broken = nullptr;
    runtime::TextField* value = nullptr;
    runtime::Image* glow = nullptr;
  };
  enum class Side { below, above };
  void Build(Corner& corner, Side side);
  runtime::Image& AddPicture(runtime::Container& group, const char* name);
  void ShowUnbroken(Corner& corner, int value);
  bool isWinnerOnBoard() const;

  runtime::Container* corners_ = nullptr;
  Corner winnersCorner_, losersCorner_;
  int winnersCellID_ = 0;
  bool isHit_ = false;
};

}  // namespace battle
