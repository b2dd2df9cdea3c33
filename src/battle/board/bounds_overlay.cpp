#include "battle/board/bounds_overlay.h"

#include "battle/board/scene.h"
#include "battle/game.h"

namespace battle {

BoundsOverlay::BoundsOverlay()
    : redPixel_(std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(1, 1, 0xFFFF0000))) {
  visible = touchable = false;
}

void BoundsOverlay::Update(const Game& game) {
  if (!visible) return;
  if (framesToWait_ > 0) {
    --framesToWait_;
    return;
  }
  framesToWait_ = 10;
  removeChildren();
  for (const Entity* entity : game.scene.entityList()) {
    if (entity->stage() && !entity->notForDebugRender) Outline(entity->getBounds(this));
  }
}

void BoundsOverlay::Outline(const runtime::Rectangle& bounds) {
  const runtime::Rectangle top{bounds.x, bounds.y, bounds.width, 1};
  const runtime::Rectangle bottom{bounds.x, bounds.bottom() - 1, bounds.width, 1};
  const runtime::Rectangle left{bounds.x, bounds.y, 1, bounds.height};
  const runtime::Rectangle right{bounds.right() - 1, bounds.y, 1, bounds.height};
  for (const runtime::Rectangle& side : {top, bottom, left, right}) {
    auto& line = make<runtime::Image>(redPixel_);
    line.setPosition({side.x, side.y});
    line.scaleX = side.width;
    line.scaleY = side.height;
  }
}

}  // namespace battle
