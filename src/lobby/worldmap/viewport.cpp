#include "lobby/worldmap/viewport.h"

#include <algorithm>

#include "core/numbers.h"
#include "core/screen_lengths.h"

namespace lobby {

double Viewport::scale() const {
  if (!application_.device.isPhone()) return scale_to_fit.value_or(1);

  // In centimetres. Tiles are 0.8 high if the stage's height is 5, growing to 1.7 if it is 14 or more.
  const double dots_per_inch = application_.device.dotsPerInch;
  const double stage_height = core::PixelsToCentimeters(application_.stage.stageHeight(), dots_per_inch);
  const double tile_height = core::remap(stage_height, 5, 14, 0.8, 1.7);
  const double tile_height_at_scale1 = core::PixelsToCentimeters(TILE_HEIGHT_ws, dots_per_inch);
  const double scale_for_fingers = tile_height / tile_height_at_scale1;
  return std::max(scale_for_fingers, scale_to_fit.value_or(0));
}

runtime::Point Viewport::toWorld(runtime::Point stage_point) const {
  const runtime::Stage& stage = application_.stage;
  const runtime::Point stage_center{stage.stageWidth() / 2., stage.stageHeight() / 2.};
  const runtime::Point from_center = stage_point - stage_center;  // in pixels
  return target + from_center * (1 / scale());
}

runtime::Rectangle Viewport::shown() const {
  const runtime::Point top_left = toWorld({0, 0});
  const runtime::Point half_size = target - top_left;  // since the target is in the middle
  return {top_left.x, top_left.y, 2 * half_size.x, 2 * half_size.y};
}

}  // namespace lobby
