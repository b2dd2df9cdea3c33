#include "battle/modes/effect_comparer.h"

#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double growth = 10, brokenCornerFading = 1, fading = 10;  // per second
constexpr double startScale = 0.1;
constexpr double valueDistance = 80;  // pixels from the line where the corners meet

}  // namespace

EffectComparer::EffectComparer(Game& game) : IRecycle(game) {}

// The corners meet at y = 0: one below this line, the other as its mirror image above. Setup turns them both.
void EffectComparer::Build(Corner& corner, Side side) {
  const int direction = side == Side::below ? 1 : -1;
  auto& pictures = corners_->make<runtime::Container>();
  pictures.scaleY = direction;  // -1 mirrors the pictures
  corner.glow = &AddPicture(pictures, "corner_best_glow");
  corner.glow->pivotY = 20;  // extends 20 pixels beyond the line
  corner.glow->blendMode = runtime::BlendMode::add;
  corner.whole = &AddPicture(pictures, "card_corner");
  corner.broken = &AddPicture(pictures, "card_corner_broken");

  constexpr double fontSize = 50, boxWidth = 100, boxHeight = 60;
  const auto style = runtime::TextField::Style::centered(fontSize, boxWidth, boxHeight);
  corner.value = &corners_->make<runtime::TextField>(game.font, /*text=*/"", style);
  corner.value->pivotX = boxWidth / 2;
  corner.value->pivotY = boxHeight / 2;
  corner.value->y = direction * valueDistance;  // outside of `pictures`, so that the text isn't mirrored
}

// Adds a picture whose upper edge is at y = 0. Horizontally, it is centred.
runtime::Image& EffectComparer::AddPicture(runtime::Container& group, const char* name) {
  const runtime::TexturePtr texture = game.cardTexture(CardInfo::ID_FIGHTER, name);
  auto& image = group.make<runtime::Image>(texture);
  image.center();
  image.pivotY = 0;
  return image;
}

// Called each time that the effect is used, when `data` has been set.
void EffectComparer::Setup() {
  const bool isFirstUse = corners_ == nullptr;
  if (isFirstUse) {
    corners_ = &make<runtime::Container>();
    Build(winnersCorner_, Side::below);
    Build(losersCorner_, Side::above);
  }

  const CardCell& winnersCell = *data.me->parentCell;
  const CardCell& losersCell = *data.opposite->parentCell;
  const runtime::Point middle = (winnersCell.position() + losersCell.position()) * 0.5;
  setPosition(middle);
  // Points the winner's corner at the loser: upwards for direction 0, then a quarter turn for each direction.
  corners_->rotation = data.myIndex * FMath::RAD * 90;
  ShowUnbroken(winnersCorner_, data.myParam);
  ShowUnbroken(losersCorner_, data.enemyParam);

  isHit_ = false;
  winnersCellID_ = winnersCell.id;
  alpha = 1;
  setScale(startScale);
  game.scene.Add(this, game.scene.CONTAINER_EFFECTS);
  setUpdatable(true);
  game.sounds.PlaySound("card_comparing_start");
}

// Shows a corner with this value, as it is before the hit.
void EffectComparer::ShowUnbroken(Corner& corner, int value) {
  corner.value->setText(std::to_string(value));
  corner.value->rotation = -corners_->rotation;  // keeps the value upright
  corner.value->alpha = 1;
  corner.whole->alpha = 1;
  corner.whole->visible = true;
  corner.broken->visible = false;
  corner.glow->visible = false;
}

void EffectComparer::Hit() {
  isHit_ = true;
  EffectCompareHit(game, position());
  game.sounds.PlaySound("card_comparing_hit");
  losersCorner_.whole->visible = false;
  losersCorner_.broken->visible = true;
  losersCorner_.broken->alpha = 1;
}

// False if a skill has already taken the winner off the board.
bool EffectComparer::isWinnerOnBoard() const {
  const std::vector<CardCell*>& cells = game.scene.unitCells;  // the raid replaces them between its rounds
  const bool doesCellExist = winnersCellID_ < static_cast<int>(cells.size());
  return doesCellExist && cells[winnersCellID_]->childCard == data.me;
}

// Called in each frame. The effect grows until the hit. Then the loser's broken corner fades slowly, and
// finally the rest quickly. If the winner has left the board, everything fades quickly.
void EffectComparer::Update(double seconds) {
  const double brokenAlpha = losersCorner_.broken->alpha;
  if (!isHit_) {
    const double scale = scaleX + growth * seconds;
    setScale(std::min(1.0, scale));
    const bool hasFullSize = scaleX == 1;
    winnersCorner_.glow->visible = hasFullSize;
  } else if (brokenAlpha > 0 && isWinnerOnBoard()) {
    const double newAlpha = std::max(0.0, brokenAlpha - brokenCornerFading * seconds);
    losersCorner_.broken->alpha = newAlpha;
    losersCorner_.value->alpha = newAlpha;
  } else {
    alpha -= fading * seconds;
    if (alpha <= 0) Recycle();  // the effect can be used again
  }
}

}  // namespace battle
