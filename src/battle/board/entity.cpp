#include "battle/board/entity.h"

#include <cmath>
#include <cstdint>

#include "battle/board/scene.h"
#include "battle/fmath.h"
#include "battle/game.h"
#include "runtime/type_name.h"

namespace battle {

Entity::Entity(Game& game, double x, double y) : game(game), id(game.entitiesMade++) { setPosition({x, y}); }

std::string Entity::toString() const { return runtime::nameOf(typeid(*this)) + "_" + std::to_string(id); }

void Entity::setUpdatable(bool updatable) {
  if (updatable) {
    game.scene.AddToUpdate(*this);
  } else {
    game.scene.RemoveFromUpdate(*this);
  }
  updatable_ = updatable;
}

void Entity::Added() { bRecycled = isRemoved = false; }

void Entity::Removed() {
  if (!bRecycled) {
    formerChildren_.insert(formerChildren_.end(), children().begin(), children().end());
    removeChildren();
  }
  isRemoved = true;
}

bool Entity::HitTest(int mx, int my) const {
  const runtime::Rectangle bounds = getBounds(stage());
  if (mx <= bounds.x || mx >= bounds.right() || my <= bounds.y || my >= bounds.bottom()) return false;
  if (!isMorvShape) return true;

  // The point is inside the diamond if the four triangles that it forms with the diamond's sides don't cover
  // more than the diamond's area. Truncating the distances makes the edge slightly ragged; this is intended,
  // because it decides which taps hit.
  constexpr int half = Game::MORV_SIZE / 2;
  constexpr runtime::Point corners[] = {{0, -half}, {half, 0}, {0, half}, {-half, 0}};
  constexpr std::int64_t side = 254;
  const runtime::Point point = globalToLocal({double(mx), double(my)});
  std::int64_t covered = 0;
  for (int i = 0; i < 4; ++i) {
    const runtime::Point one = corners[i], other = corners[(i + 1) % 4];
    const std::int64_t a = FMath::Dist(point.x, point.y, one.x, one.y);
    const std::int64_t b = FMath::Dist(point.x, point.y, other.x, other.y);
    const std::int64_t s = (a + b + side) / 2;
    const std::int64_t squared = s * (s - a) * (s - b) * (s - side);
    if (squared > 0) covered += static_cast<std::int64_t>(std::sqrt(static_cast<double>(squared)));
  }
  return covered <= 2 * half * half;
}

void IRecycle::Recycle() {
  if (bRecycled) return;
  game.CACHE.pools[poolName].push_back(this);
  bRecycled = true;
  setUpdatable(false);
  visible = false;
}

}  // namespace battle
