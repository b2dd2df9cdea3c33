#include "battle/board/entity.h"

#include <cmath>
#include <cstdint>
#include <numbers>

#include "battle/board/scene.h"
#include "battle/fmath.h"
#include "battle/game.h"
#include "runtime/type_name.h"

namespace battle {

namespace {

// Returns the area of a triangle with these sides, truncated to an integer.
std::int64_t triangleArea(std::int64_t a, std::int64_t b, std::int64_t c) {
  const std::int64_t halfPerimeter = (a + b + c) / 2;
  const std::int64_t squaredArea =
      halfPerimeter * (halfPerimeter - a) * (halfPerimeter - b) * (halfPerimeter - c);
  return squaredArea > 0 ? static_cast<std::int64_t>(std::sqrt(static_cast<double>(squaredArea))) : 0;
}

// Returns whether the point is inside the diamond of a cell, whose centre is at (0, 0). Together with the
// diamond's sides, the point forms four triangles. If it is inside, they cover exactly the diamond; if it is
// outside, their total area is larger. All lengths are truncated, which makes the edge slightly ragged. This
// is intended, because it decides which taps hit.
bool isInDiamond(runtime::Point point) {
  constexpr int cellSize = Game::MORV_SIZE, half = cellSize / 2;
  constexpr runtime::Point corners[] = {{0, -half}, {half, 0}, {0, half}, {-half, 0}};
  constexpr auto side = static_cast<std::int64_t>(half * std::numbers::sqrt2);  // truncated
  constexpr std::int64_t diamondArea = 2 * half * half;
  std::int64_t areaOfTriangles = 0;
  for (int i = 0; i < 4; ++i) {
    const runtime::Point corner = corners[i], nextCorner = corners[(i + 1) % 4];
    areaOfTriangles += triangleArea(FMath::Dist(point.x, point.y, corner.x, corner.y),
                                    FMath::Dist(point.x, point.y, nextCorner.x, nextCorner.y), side);
  }
  return areaOfTriangles <= diamondArea;
}

}  // namespace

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
  const bool returnsToPool = bRecycled;
  if (!returnsToPool) {
    // Others may still point to the children, so they aren't destroyed yet.
    formerChildren_.insert(formerChildren_.end(), children().begin(), children().end());
    removeChildren();
  }
  isRemoved = true;
}

bool Entity::HitTest(int mx, int my) const {
  const runtime::Rectangle bounds = getBounds(stage());
  if (mx <= bounds.x || mx >= bounds.right() || my <= bounds.y || my >= bounds.bottom()) return false;
  const bool isDiamond = isMorvShape;
  return !isDiamond || isInDiamond(globalToLocal({double(mx), double(my)}));
}

void IRecycle::Recycle() {
  if (bRecycled) return;
  game.CACHE.pools[poolName].push_back(this);
  bRecycled = true;
  setUpdatable(false);
  visible = false;
}

}  // namespace battle
