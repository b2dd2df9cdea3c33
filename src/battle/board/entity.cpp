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

// Returns the area of a triangle with sides of these lengths, truncated to an integer (Heron's formula).
std::int64_t triangleArea(std::int64_t a, std::int64_t b, std::int64_t c) {
  const std::int64_t halfPerimeter = (a + b + c) / 2;
  const std::int64_t squaredArea =
      halfPerimeter * (halfPerimeter - a) * (halfPerimeter - b) * (halfPerimeter - c);
  if (squaredArea <= 0) return 0;  // the lengths are truncated, so they may not form a triangle
  const double area = std::sqrt(static_cast<double>(squaredArea));
  return static_cast<std::int64_t>(area);
}

// Returns whether a tap at this point hits the diamond of a cell, whose centre is at (0, 0). Together with
// the diamond's sides, the point forms four triangles. If it is inside, they cover exactly the diamond; if it
// is outside, their total area is larger. All lengths are truncated, so that taps up to 10 pixels outside
// still count. The simpler |x| + |y| wouldn't have this tolerance.
bool isInDiamond(runtime::Point point) {
  constexpr int half = Game::MORV_SIZE / 2;  // distance from the centre to a corner
  constexpr runtime::Point corners[] = {{0, -half}, {half, 0}, {0, half}, {-half, 0}};
  constexpr auto side = static_cast<std::int64_t>(half * std::numbers::sqrt2);  // its length, truncated
  constexpr std::int64_t diamondArea = 2 * half * half;
  std::int64_t areaOfTriangles = 0;
  for (int i = 0; i < 4; ++i) {
    const runtime::Point corner = corners[i];
    const runtime::Point nextCorner = corners[(i + 1) % 4];
    const int toCorner = FMath::Dist(point.x, point.y, corner.x, corner.y);
    const int toNextCorner = FMath::Dist(point.x, point.y, nextCorner.x, nextCorner.y);
    areaOfTriangles += triangleArea(toCorner, toNextCorner, side);
  }
  return areaOfTriangles <= diamondArea;
}

}  // namespace

Entity::Entity(Game& game, double x, double y) : game(game), id(game.entitiesMade++) { setPosition({x, y}); }

std::string Entity::toString() const {
  const std::string className = runtime::nameOf(typeid(*this));
  return className + "_" + std::to_string(id);
}

void Entity::setUpdatable(bool updatable) {
  if (updatable) {
    game.scene.AddToUpdate(*this);
  } else {
    game.scene.RemoveFromUpdate(*this);
  }
  updatable_ = updatable;
}

void Entity::Added() { isRemoved_ = false; }

void Entity::Removed() {
  if (!keepsChildrenWhenRemoved()) {
    removedChildren_.insert(removedChildren_.end(), children().begin(), children().end());
    removeChildren();
  }
  isRemoved_ = true;
}

bool Entity::HitTest(int mx, int my) const {
  const runtime::Rectangle bounds = getBounds(stage());
  if (mx <= bounds.x || mx >= bounds.right()) return false;
  if (my <= bounds.y || my >= bounds.bottom()) return false;

  const bool isDiamond = isMorvShape;
  if (!isDiamond) return true;
  const runtime::Point pointOnStage{double(mx), double(my)};
  return isInDiamond(globalToLocal(pointOnStage));
}

// Reusable entities

void IRecycle::Added() {
  Entity::Added();
  bRecycled = false;
}

void IRecycle::Recycle() {
  if (bRecycled) return;  // it is in the pool already
  game.CACHE.pools[poolName].push_back(this);
  bRecycled = true;
  setUpdatable(false);
  visible = false;
}

}  // namespace battle
