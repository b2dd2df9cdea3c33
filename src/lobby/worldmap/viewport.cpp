#include "lobby/worldmap/viewport.h"

#include <algorithm>

#include "core/numbers.h"

namespace lobby {

double Viewport::scale() const {
  if (!application_.device.isPhone()) return zoom.value_or(1);
  const double dotsPerInch = application_.device.dotsPerInch;
  const double stageHeight = core::PixelsToCentimeters(application_.stage.stageHeight(), dotsPerInch);
  const double tileHeight = core::remap(stageHeight, 5, 14, 0.8, 1.7);
  return std::max(tileHeight / core::PixelsToCentimeters(TILE_HEIGHT_ws, dotsPerInch), zoom.value_or(0));
}

runtime::Point Viewport::toWorld(runtime::Point stage_point) const {
  const runtime::Point middle{application_.stage.stageWidth() / 2., application_.stage.stageHeight() / 2.};
  return target + (stage_point - middle) * (1 / scale());
}

runtime::Rectangle Viewport::shown() const {
  const runtime::Point corner = toWorld({0, 0});
  return {corner.x, corner.y, 2 * (target.x - corner.x), 2 * (target.y - corner.y)};
}

}  // namespace lobby
