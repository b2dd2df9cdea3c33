#include "battle/board/bounds_overlay.h"

#include "battle/board/scene.h"
#include "battle/game.h"

namespace battle {

namespace {

runtime::TexturePtr singleRedPixel() {
  constexpr runtime::Picture::Pixel opaqueRed = 0xFFFF0000;
  const auto picture = std::make_shared<runtime::Picture>(/*width=*/1, /*height=*/1, opaqueRed);
  return std::make_shared<runtime::Texture>(picture);
}

}  // namespace

BoundsOverlay::BoundsOverlay() : redPixel_(singleRedPixel()) {
  visible = false;    // until a developer clicks the button for it
  touchable = false;  // taps reach what is behind the outlines
}

void BoundsOverlay::Update(const Game& game) {
  if (!visible) return;
  if (framesToWait_ > 0) {
    --framesToWait_;
    return;
  }
  framesToWait_ = 10;  // the next ten frames show the same outlines

  removeChildren();  // the old outlines
  for (const Entity* entity : game.scene.entityList()) {
    const bool isShown = entity->stage() != nullptr;
    const bool hasOutline = isShown && !entity->notForDebugRender;
    if (hasOutline) Outline(entity->getBounds(this));
  }
}

// Draws four lines, each a red pixel that is stretched.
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
