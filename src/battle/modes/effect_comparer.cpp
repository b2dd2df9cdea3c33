#include "battle/modes/effect_comparer.h"

#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double signGrowth = 10, breaking = 1, signFading = 10;  // per second
constexpr double startScale = 0.1;
constexpr double valueDistance = 80;  // pixels from the point where the corners meet

}  // namespace

EffectComparer::EffectComparer(Game& game) : IRecycle(game) {}

// `side` is 1 for the winner's corner, which points up from below, and -1 for the loser's.
void EffectComparer::Build(Corner& corner, int side) {
  auto& half = pair_->make<runtime::Container>();
  half.scaleY = side;
  const auto add = [&](const char* picture, double y) {
    auto& image = half.make<runtime::Image>(game.cardTexture(CardInfo::ID_FIGHTER, picture)).center();
    image.pivotY = y;
    return &image;
  };
  corner.glow = add("corner_best_glow", 20);
  corner.glow->blendMode = runtime::BlendMode::add;
  corner.whole = add("card_corner", 0);
  corner.broken = add("card_corner_broken", 0);
  corner.value =
      &pair_->make<runtime::TextField>(game.font, "", runtime::TextField::Style::centered(50, 100, 60));
  corner.value->pivotX = 50;
  corner.value->pivotY = 30;
  corner.value->y = side * valueDistance;
}

void EffectComparer::Setup() {
  if (!pair_) {
    pair_ = &make<runtime::Container>();
    Build(mine_, 1);
    Build(theirs_, -1);
  }
  const runtime::Point from = data.me->parentCell->position(), to = data.opposite->parentCell->position();
  setPosition((from + to) * 0.5);
  pair_->rotation = data.myIndex * FMath::RAD * 90;
  mine_.value->setText(std::to_string(data.myParam));
  theirs_.value->setText(std::to_string(data.enemyParam));
  for (Corner* corner : {&mine_, &theirs_}) {
    corner->value->rotation = -pair_->rotation;
    corner->whole->visible = true;
    corner->whole->alpha = corner->value->alpha = 1;
    corner->broken->visible = corner->glow->visible = false;
  }
  isHit_ = false;
  winnersCell_ = data.me->parentCell->id;
  alpha = 1;
  setScale(startScale);
  game.scene.Add(this, game.scene.CONTAINER_EFFECTS);
  setUpdatable(true);
  game.sounds.PlaySound("card_comparing_start");
}

void EffectComparer::Hit() {
  isHit_ = true;
  EffectCompareHit(game, position());
  game.sounds.PlaySound("card_comparing_hit");
  theirs_.whole->visible = false;
  theirs_.broken->visible = true;
  theirs_.broken->alpha = 1;
}

// False if a skill has already taken the winner off the board.
bool EffectComparer::winnerStands() const {
  const auto& cells = game.scene.unitCells;
  return winnersCell_ < static_cast<int>(cells.size()) && cells[winnersCell_]->childCard == data.me;
}

void EffectComparer::Update(double seconds) {
  if (!isHit_) {
    setScale(std::min(1.0, scaleX + signGrowth * seconds));
    mine_.glow->visible = scaleX == 1;
  } else if (theirs_.broken->alpha > 0 && winnerStands()) {
    theirs_.broken->alpha = theirs_.value->alpha = std::max(0.0, theirs_.broken->alpha - breaking * seconds);
  } else {
    alpha -= signFading * seconds;
    if (alpha <= 0) Recycle();
  }
}

}  // namespace battle
