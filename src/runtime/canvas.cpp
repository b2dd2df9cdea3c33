#include "runtime/canvas.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "runtime/filter.h"

namespace runtime {

namespace {

// A box in the space of `place`, showing a part of a page.
Canvas::Quad makeQuad(const Matrix& place, const Rectangle& box, const std::array<float, 4>& part) {
  const Point corner = place * Point{box.x, box.y};
  const auto x = static_cast<float>(corner.x), y = static_cast<float>(corner.y);
  const auto rightX = static_cast<float>(place.a * box.width),
             rightY = static_cast<float>(place.b * box.width);
  const auto downX = static_cast<float>(place.c * box.height),
             downY = static_cast<float>(place.d * box.height);
  Canvas::Quad quad;
  for (int i = 0; i < 4; ++i) {
    const bool right = i & 1, down = i & 2;
    quad[i] = {x + right * rightX + down * downX,
               y + right * rightY + down * downY,
               part[right ? 2 : 0],
               part[down ? 3 : 1],
               1,
               1,
               1,
               1};
  }
  return quad;
}

}  // namespace

bool Canvas::collect(const DisplayObject& root) {
  std::swap(batches_, lastBatches_);
  batches_.clear();
  numQuads_ = 0;
  changed_ = false;
  state_ = {};
  layer_ = 0;
  draw(root);
  return changed_ || batches_ != lastBatches_;
}

void Canvas::draw(const DisplayObject& child) {
  if (!child.visible || !(child.alpha > 0)) return;
  const State outer = state_;
  state_.place = outer.place * child.matrix();
  state_.color = outer.color * child.color;
  state_.alpha = outer.alpha * static_cast<float>(std::min(child.alpha, 1.0));
  if (child.blendMode != BlendMode::inherit) state_.blendMode = child.blendMode;
  if (child.filter && child.filter->map) {
    drawFiltered(child);
  } else {
    child.draw(*this);
  }
  state_ = outer;
}

void Canvas::draw(const Texture& texture, const Matrix& place, Color color, bool smoothing, float alpha) {
  const Rectangle& region = texture.region();
  if (region.empty()) return;
  const TexturePages::Place& page = pages_.find(texture);
  const double unit = 1 / texture.scale();
  const Rectangle box{-texture.frame().x * unit, -texture.frame().y * unit, region.width * unit,
                      region.height * unit};
  const Matrix toStage = state_.place * place;
  const Page::Sampling sampling = smoothing ? samplingOf(toStage, box, unit, page.page) : Page::sharp;
  add(makeQuad(toStage, box, page.part(region)), color, alpha, {page.page, sampling});
}

double Canvas::pixelsPerUnit() const {
  return std::sqrt(std::abs(state_.place.a * state_.place.d - state_.place.b * state_.place.c));
}

Canvas::Page::Sampling Canvas::samplingOf(const Matrix& toStage, const Rectangle& box, double pixel,
                                          unsigned page) const {
  const double width = toStage.a * toStage.a + toStage.b * toStage.b;
  const double height = toStage.c * toStage.c + toStage.d * toStage.d;
  if (std::min(width, height) * pixel * pixel < 0.5) return Page::reduced;
  // Looks the same either way. A batch less is worth more than the faster way, unless there is much to fill.
  constexpr double much = 128 * 128;
  const bool joins = !batches_.empty() && batches_.back().page == Page{page, Page::reduced};
  return joins && std::sqrt(width * height) * box.width * box.height < much ? Page::reduced : Page::smooth;
}

void Canvas::drawFiltered(const DisplayObject& child) {
  const State state = state_;
  const std::size_t before = batches_.size();
  ++layer_;
  state_ = {};
  state_.place = state.place;
  child.draw(*this);
  --layer_;
  state_ = state;
  const auto bounds = child.contentBounds({});
  if (!bounds || batches_.size() == before) return;

  // The map lies over the object's top left corner.
  const Filter& filter = *child.filter;
  const Texture& map = *filter.map;
  const TexturePages::Place& page = pages_.find(map);
  const double reachX = std::abs(filter.scaleX) / 2, reachY = std::abs(filter.scaleY) / 2;
  const Rectangle box{bounds->x - reachX, bounds->y - reachY, bounds->width + 2 * reachX,
                      bounds->height + 2 * reachY};
  const Rectangle onMap{map.region().x - (reachX + filter.mapOffset.x) * map.scale(),
                        map.region().y - (reachY + filter.mapOffset.y) * map.scale(), box.width * map.scale(),
                        box.height * map.scale()};
  const auto shift = [](double value) { return static_cast<float>(value); };
  add(makeQuad(state.place, box, page.part(onMap)), {}, 1, {page.page, Page::smooth},
      Displacement{page.part(map.region()),
                   {shift(state.place.a * filter.scaleX), shift(state.place.b * filter.scaleX),
                    shift(state.place.c * filter.scaleY), shift(state.place.d * filter.scaleY)}});
}

void Canvas::add(Quad quad, Color color, float alpha, Page page,
                 const std::optional<Displacement>& displacement) {
  if (!std::isfinite(quad[0].x + quad[0].y + quad[3].x + quad[3].y)) return;
  alpha *= state_.alpha;
  for (Corner& corner : quad) {
    corner.red = state_.color.red * color.red * alpha;
    corner.green = state_.color.green * color.green * alpha;
    corner.blue = state_.color.blue * color.blue * alpha;
    // Without alpha of its own, a quad adds its light and covers nothing.
    corner.alpha = state_.blendMode == BlendMode::add ? 0 : alpha;
  }
  const bool screen = state_.blendMode == BlendMode::screen;
  const Batch* last = batches_.empty() ? nullptr : &batches_.back();
  if (!last || last->page != page || last->screen != screen || last->layer != layer_ || displacement ||
      last->displacement) {
    batches_.push_back({static_cast<int>(numQuads_), 0, layer_, screen, page, displacement});
  }
  ++batches_.back().numQuads;
  if (numQuads_ == quads_.size()) quads_.resize(std::max<std::size_t>(256, 2 * numQuads_));
  Quad& place = quads_[numQuads_++];
  if (std::memcmp(&place, &quad, sizeof quad) != 0) {
    place = quad;
    changed_ = true;
  }
}

}  // namespace runtime
