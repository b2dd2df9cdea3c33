#include "lobby/worldmap/viewport.h"

#include <algorithm>

#include "core/numbers.h"

namespace lobby {

double Viewport::scale() const {
  if (!application_.device.isPhone()) return scale_to_fit.value_or(1);

  // In centimetres. Tiles are 0.8 high if the stage's height is 5, growing to 1.7 if it is 14 or more.
  const double dotsPerInch = application_.device.dotsPerInch;
  const double stageHeight = core::PixelsToCentimeters(application_.stage.stageHeight(), dotsPerInch);
  const double tileHeight = core::remap(stageHeight, 5, 14, 0.8, 1.7);
  const double tileHeightAtScale1 = core::PixelsToCentimeters(TILE_HEIGHT_ws, dotsPerInch);
  const double scaleForFingers = tileHeight / tileHeightAtScale1;
  return std::max(scaleForFingers, scale_to_fit.value_or(0));
}

runtime::Point Viewport::toWorld(runtime::Point stage_point) const {
  const runtime::Stage& stage = application_.stage;
  const runtime::Point stageCenter{stage.stageWidth() / 2., stage.stageHeight() / 2.};
  const runtime::Point fromCenter = stage_point - stageCenter;  // in pixels
  return target + fromCenter * (1 / scale());
}

runtime::Rectangle Viewport::shown() const {
  const runtime::Point topLeft = toWorld({0, 0});
  const runtime::Point halfSize = target - topLeft;  // since the target is in the middle
  return {topLeft.x, topLeft.y, 2 * halfSize.x, 2 * halfSize.y};
}

}  // namespace lobby
