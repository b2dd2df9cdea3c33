#include "bridge/four_quadrants.h"

namespace bridge {

FourQuadrants::FourQuadrants(const runtime::TexturePtr& texture, runtime::Rgb tint) {
  for (const int sideX : {-1, 1}) {    // left, right
    for (const int sideY : {-1, 1}) {  // top, bottom
      auto& quadrant = make<runtime::Image>(texture);
      quadrants_.push_back(&quadrant);
      if (!texture) continue;

      // The texture shows the upper left quadrant. The others are mirrored by a negative scale.
      quadrant.scaleX = -sideX;
      quadrant.scaleY = -sideY;
      quadrant.x = sideX * (texture->width() - 1);  // one pixel less, so that the quadrants overlap
      quadrant.y = sideY * (texture->height() - 1);
    }
  }
  setTint(tint);
}

void FourQuadrants::setTexture(const runtime::TexturePtr& texture) {
  for (runtime::Image* quadrant : quadrants_) quadrant->texture = texture;
}

void FourQuadrants::setTint(runtime::Rgb tint) {
  for (runtime::Image* quadrant : quadrants_) quadrant->tint = tint;
}

}  // namespace bridge
