#include "runtime/canvas.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "runtime/filter.h"

namespace runtime {

namespace {

// A box in the space of `place`, showing a part of a page.
Canvas::Quad makeQuad(const Matrix& place, const Rectangle& box, const std::array<float, 4>& part,
                      int upload = 0) {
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
               1,
               0,
               upload};
  }
  return quad;
}

// Reduced pictures look sharper when taken from a size larger than they are shown.
int halvingsFor(const Matrix& toStage, double pixel) {
  const double width = toStage.a * toStage.a + toStage.b * toStage.b;
  const double height = toStage.c * toStage.c + toStage.d * toStage.d;
  constexpr double quarter = 0.2501;  // of the area, or hardly more
  constexpr int most = 12;
  int halvings = 0;
  for (double area = std::min(width, height) * pixel * pixel; area < quarter && halvings < most; area *= 4) {
    ++halvings;
  }
  return halvings;
}

bool isOutside(const Canvas::Quad& quad, const Canvas::Clip& clip) {
  const auto all = [&](auto&& test) { return std::all_of(quad.begin(), quad.end(), test); };
  return all([&](const auto& corner) { return corner.x <= clip.left; }) ||
         all([&](const auto& corner) { return corner.x >= clip.right; }) ||
         all([&](const auto& corner) { return corner.y <= clip.top; }) ||
         all([&](const auto& corner) { return corner.y >= clip.bottom; });
}

bool isSame(const Canvas::Quad& one, const Canvas::Quad& other) {
  return std::memcmp(&one, &other, sizeof one) == 0;
}

// Where the value stands in the list, which it joins if it is new.
template <class Value>
int indexIn(std::vector<Value>& list, const Value& value) {
  const auto found = std::find(list.begin(), list.end(), value);
  if (found != list.end()) return static_cast<int>(found - list.begin());
  list.push_back(value);
  return static_cast<int>(list.size()) - 1;
}

Rectangle grown(const Rectangle& box, double x, double y) {
  return {box.x - x, box.y - y, box.width + 2 * x, box.height + 2 * y};
}

Canvas::Recoloring recoloringOf(const ColorMatrix& matrix) {
  Canvas::Recoloring recoloring;
  for (int row = 0; row < 3; ++row) {
    const double* factors = &matrix[5 * row];
    recoloring[row] = {float(factors[0]), float(factors[1]), float(factors[2]), float(factors[4] / 255)};
  }
  return recoloring;
}

}  // namespace

Canvas::Canvas(TexturePages& pages)
    : pages_(pages), white_(std::make_shared<Texture>(std::make_shared<Picture>(1, 1, ~0u))) {}

bool Canvas::collect(const DisplayObject& root, const Matrix& place, int width, int height) {
  std::swap(now_, last_);
  now_.batches.clear();
  now_.recolorings.clear();
  now_.clips.clear();
  now_.numQuads = 0;
  state_ = {};
  state_.place = place;
  layer_ = 0;
  whole_ = {0, 0, width, height};
  drawFiltered(root, root.filters.size());
  return now_.numQuads != last_.numQuads || now_.batches != last_.batches || now_.clips != last_.clips ||
         now_.recolorings != last_.recolorings ||
         !std::equal(now_.quads.begin(), now_.quads.begin() + now_.numQuads, last_.quads.begin(), isSame);
}

void Canvas::draw(const DisplayObject& child) {
  if (!child.visible || !(child.alpha > 0)) return;
  const State outer = state_;
  state_.place = outer.place * child.matrix();
  state_.alpha = outer.alpha * static_cast<float>(std::min(child.alpha, 1.0));
  if (child.shine == Color{0, 0, 0}) {
    state_.color = outer.color * child.color;
  } else {
    const Color &color = child.color, &shine = child.shine;
    recolor(
        {{{color.red, 0, 0, shine.red}, {0, color.green, 0, shine.green}, {0, 0, color.blue, shine.blue}}});
  }
  if (child.blendMode != BlendMode::inherit) state_.blendMode = child.blendMode;
  drawFiltered(child, child.filters.size());
  state_ = outer;
}

void Canvas::fill(const std::array<Point, 4>& corners, Color color, float alpha) {
  const TexturePages::Place& page = pages_.find(*white_);
  const auto middle = page.part({0.5, 0.5, 0, 0});
  Quad quad;
  for (int i = 0; i < 4; ++i) {
    const Point corner = state_.place * corners[i];
    quad[i] = {float(corner.x), float(corner.y), middle[0], middle[1], 1, 1, 1, 1, 0, 0};
  }
  const bool joins = !now_.batches.empty() && now_.batches.back().page.name == page.page;
  add(quad, color, alpha, {page.page, joins ? now_.batches.back().page.sampling : Page::smooth}, {});
}

void Canvas::draw(const Texture& texture, const Matrix& place, Color color, bool smoothing, float alpha) {
  const Rectangle region = texture.region();
  if (region.empty()) return;
  const double unit = 1 / texture.scale();
  const Rectangle box{-texture.frame().x * unit, -texture.frame().y * unit, region.width * unit,
                      region.height * unit};
  const Matrix toStage = state_.place * place;
  const TexturePages::Place& page = pages_.find(texture, smoothing ? halvingsFor(toStage, unit) : 0);
  add(makeQuad(toStage, box, page.part(region), page.upload), color, alpha,
      {page.page, smoothing ? Page::smooth : Page::sharp}, {});
}

double Canvas::pixelsPerUnit() const {
  return std::sqrt(std::abs(state_.place.a * state_.place.d - state_.place.b * state_.place.c));
}

// Clips

void Canvas::clip(const Rectangle& box) { setClip(state_.place.boundsOf(box), state_.clip); }

void Canvas::setClip(const Rectangle& box, int outer) {
  const Clip limits = outer < 0 ? whole_ : now_.clips[outer];
  const auto edge = [](double value, int low, int high) {
    return static_cast<int>(std::lround(std::clamp<double>(value, low, high)));
  };
  Clip clip{edge(box.x, limits.left, limits.right), edge(box.y, limits.top, limits.bottom), 0, 0};
  clip.right = edge(box.right(), clip.left, limits.right);
  clip.bottom = edge(box.bottom(), clip.top, limits.bottom);
  state_.clip = indexIn(now_.clips, clip);
}

std::span<const Canvas::Recoloring> Canvas::recolorings(const Batch& batch) const {
  if (batch.block < 0) return {};
  const std::span all(now_.recolorings);
  const std::size_t first = static_cast<std::size_t>(batch.block) * blockSize;
  return all.subspan(first, std::min<std::size_t>(blockSize, all.size() - first));
}

Canvas::Clip Canvas::clip(const Batch& batch) const {
  return batch.clip < 0 ? whole_ : now_.clips[batch.clip];
}

// What stays

int Canvas::sameQuads(End end, int skipped) const {
  const auto batchOf = [end](const Frame& frame, std::size_t i) -> const Batch& {
    return frame.batches[end == below ? i : frame.batches.size() - 1 - i];
  };
  const auto quadOf = [end](const Frame& frame, const Batch& batch, int i) -> const Quad& {
    return frame.quads[batch.firstQuad + (end == below ? i : batch.numQuads - 1 - i)];
  };
  const auto clipOf = [this](const Frame& frame, const Batch& batch) {
    return batch.clip < 0 ? whole_ : frame.clips[batch.clip];
  };
  const bool sameColors = now_.recolorings == last_.recolorings;
  int passed = 0, count = 0;
  for (std::size_t i = 0; i < std::min(now_.batches.size(), last_.batches.size()); ++i) {
    const Batch &batch = batchOf(now_, i), &before = batchOf(last_, i);
    const bool isPlain = batch.layer == 0 && batch.effect.kind == Effect::none;
    int quads = std::min(std::max(skipped - passed, 0), batch.numQuads);
    if (passed < skipped && !isPlain) break;  // the work of a filter isn't cut in two
    if (quads == 0 || quads < batch.numQuads) {
      if (!batch.drawsLike(before) || clipOf(now_, batch) != clipOf(last_, before)) break;
      if (batch.block >= 0 && !sameColors) break;
      const bool mixes = batch.layer == 0 && batch.blend != Batch::normal;
      if (end == above && mixes) break;  // with what lies beneath
      const int most = std::min(batch.numQuads, before.numQuads);
      while (quads < most && isSame(quadOf(now_, batch, quads), quadOf(last_, before, quads))) ++quads;
    }
    passed += quads;
    if (isPlain) count = std::max(passed - skipped, 0);
    if (quads < batch.numQuads || batch.numQuads != before.numQuads) break;
  }
  return count;
}

void Canvas::cover(int firstQuad, int endQuad, std::vector<Quad>& boxes) {
  constexpr int side = 32;
  const int columns = whole_.right / side + 1, rows = whole_.bottom / side + 1;
  covered_.assign(static_cast<std::size_t>(columns) * rows, false);
  for (const Batch& batch : now_.batches) {
    if (batch.layer > 0) continue;
    const Clip limits = clip(batch);
    for (int i = std::max(firstQuad, batch.firstQuad);
         i < std::min(endQuad, batch.firstQuad + batch.numQuads); ++i) {
      const Quad& quad = now_.quads[i];
      const auto [left, right] = std::ranges::minmax(quad, {}, &Corner::x);
      const auto [top, bottom] = std::ranges::minmax(quad, {}, &Corner::y);
      const auto cellAt = [](float place, int least, int most) {
        return static_cast<int>(std::clamp(place, float(least), float(most))) / side;
      };
      const int first = cellAt(left.x, limits.left, limits.right),
                last = cellAt(right.x, limits.left, limits.right);
      for (int row = cellAt(top.y, limits.top, limits.bottom);
           row <= cellAt(bottom.y, limits.top, limits.bottom); ++row) {
        std::fill_n(covered_.begin() + row * columns + first, last - first + 1, true);
      }
    }
  }
  const float width = whole_.right, height = whole_.bottom;
  for (int row = 0; row < rows; ++row) {
    const auto line = covered_.begin() + row * columns, end = line + columns;
    for (auto from = std::find(line, end, true), to = from; from != end; from = std::find(to, end, true)) {
      to = std::find(from, end, false);
      const Rectangle box{double(from - line) * side, double(row) * side, double(to - from) * side, side};
      boxes.push_back(makeQuad({}, box,
                               {float(box.x) / width, float(box.y) / height, float(box.right()) / width,
                                float(box.bottom()) / height}));
    }
  }
}

// Filters

void Canvas::drawFiltered(const DisplayObject& child, std::size_t numFilters) {
  if (numFilters == 0) return child.draw(*this);
  const Filter& filter = *child.filters[--numFilters];
  if (const auto* color = dynamic_cast<const ColorFilter*>(&filter)) {
    recolor(recoloringOf(color->matrix));
    state_.alpha *= static_cast<float>(color->matrix[18]);
    drawFiltered(child, numFilters);
  } else if (const auto* glow = dynamic_cast<const Glow*>(&filter)) {
    drawGlowing(child, *glow, numFilters);
  } else if (const auto* displacement = dynamic_cast<const Displacement*>(&filter);
             displacement && displacement->map) {
    drawDisplaced(child, *displacement, numFilters);
  } else {
    drawFiltered(child, numFilters);
  }
}

// Colours are multiplied first, then recoloured: whatever is to come before both becomes a part of them.
void Canvas::recolor(const Recoloring& inner) {
  constexpr Recoloring unchanged{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};
  const Recoloring outer = state_.recoloring < 0 ? unchanged : now_.recolorings[state_.recoloring];
  const float factors[] = {state_.color.red, state_.color.green, state_.color.blue};
  Recoloring both;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 4; ++column) {
      both[row][column] = column == 3 ? outer[row][3] : 0;
      for (int i = 0; i < 3; ++i) both[row][column] += outer[row][i] * factors[i] * inner[i][column];
    }
  }
  state_.color = {};
  state_.recoloring = indexIn(now_.recolorings, both);
}

// What is drawn now goes there. Beyond the box the layer still holds what others drew, so the box has to
// cover all that the filter looks at.
void Canvas::openLayer(int layer, const Rectangle& box) {
  const Matrix place = state_.place;
  state_ = {};
  state_.place = place;
  setClip(box, -1);
  layer_ = layer;
  now_.batches.push_back({.firstQuad = now_.numQuads, .layer = layer, .clip = state_.clip});
}

bool Canvas::drawIntoLayer(const DisplayObject& child, std::size_t numFilters, const Rectangle& box) {
  const State outer = state_;
  const std::size_t before = now_.batches.size();
  openLayer(layer_ + 1, box);
  const Clip& clip = now_.clips[state_.clip];
  if (clip.left < clip.right && clip.top < clip.bottom) drawFiltered(child, numFilters);
  --layer_;
  state_ = outer;
  const bool drew = now_.batches.size() > before + 1;
  if (!drew) now_.batches.resize(before);
  return drew;
}

void Canvas::drawDisplaced(const DisplayObject& child, const Displacement& filter, std::size_t numFilters) {
  const auto bounds = child.contentBounds({});
  if (!bounds) return;
  const double reachX = std::abs(filter.scaleX) / 2, reachY = std::abs(filter.scaleY) / 2;
  const Rectangle box = grown(*bounds, reachX, reachY);
  const Rectangle source = state_.place.boundsOf(grown(box, reachX, reachY));
  if (!drawIntoLayer(child, numFilters, grown(source, 1, 1))) return;

  // The map lies over the object's top left corner.
  const Texture& map = *filter.map;
  const TexturePages::Place& page = pages_.find(map);
  const Rectangle region = map.region();
  const Rectangle onMap{region.x - (reachX + filter.mapOffset.x) * map.scale(),
                        region.y - (reachY + filter.mapOffset.y) * map.scale(), box.width * map.scale(),
                        box.height * map.scale()};
  const auto shift = [](double value) { return static_cast<float>(value); };
  add(makeQuad(state_.place, box, page.part(onMap), page.upload), {}, 1, {page.page, Page::smooth},
      {Effect::displacement,
       layer_ + 1,
       page.part(region),
       {shift(state_.place.a * filter.scaleX), shift(state_.place.b * filter.scaleX),
        shift(state_.place.c * filter.scaleY), shift(state_.place.d * filter.scaleY)}});
}

// The object's shape is blurred across into a second layer, and downwards from there.
void Canvas::drawGlowing(const DisplayObject& child, const Glow& glow, std::size_t numFilters) {
  const Matrix& place = state_.place;
  const auto bounds = child.contentBounds(place);
  if (!bounds) return;
  const auto blurX = static_cast<float>(glow.blurX * std::hypot(place.a, place.b));
  const auto blurY = static_cast<float>(glow.blurY * std::hypot(place.c, place.d));
  const Rectangle box = grown(*bounds, blurX / 2, blurY / 2);
  const Rectangle source = grown(box, blurX / 2 + 1, blurY / 2 + 1);
  if (!drawIntoLayer(child, numFilters, source)) return;

  const State outer = state_;
  openLayer(layer_ + 2, source);
  add(makeQuad({}, box, {}), {}, 1, {}, {Effect::blur, layer_ - 1, {}, {blurX, 0, 1}});
  layer_ -= 2;
  state_ = outer;

  const Point offset = place * glow.offset - place * Point{};
  const Rectangle moved{box.x + offset.x, box.y + offset.y, box.width, box.height};
  add(makeQuad({}, moved, {}), Color(glow.color), static_cast<float>(glow.alpha), {},
      {Effect::blur,
       layer_ + 2,
       {static_cast<float>(offset.x), static_cast<float>(offset.y)},
       {0, blurY, static_cast<float>(glow.strength)}});
  add(makeQuad({}, box, {}), {}, 1, {}, {Effect::displacement, layer_ + 1});
}

bool Canvas::Batch::drawsLike(const Batch& other) const {
  return page == other.page && layer == other.layer && blend == other.blend && block == other.block &&
         effect == other.effect;
}

bool Canvas::Batch::takes(const Batch& next) const {
  return page == next.page && layer == next.layer && blend == next.blend && clip == next.clip &&
         (block == next.block || next.block < 0) && effect.kind == Effect::none &&
         next.effect.kind == Effect::none;
}

// Plain quads cost more among recoloured ones, but two more batches cost as much as so many pixels of them.
bool Canvas::joins(const Batch& batch, const Quad& quad) {
  constexpr double much = 200 * 200;
  if (now_.batches.empty() || !now_.batches.back().takes(batch)) return false;
  if (now_.batches.back().block == batch.block) {
    plainPixels_ = 0;
    return true;
  }
  const Corner &corner = quad[0], &right = quad[1], &down = quad[2];
  plainPixels_ +=
      std::abs((right.x - corner.x) * (down.y - corner.y) - (right.y - corner.y) * (down.x - corner.x));
  return plainPixels_ < much;
}

void Canvas::add(Quad quad, Color color, float alpha, Page page, const Effect& effect) {
  if (!std::isfinite(quad[0].x + quad[0].y + quad[3].x + quad[3].y)) return;
  if (state_.clip >= 0 && isOutside(quad, now_.clips[state_.clip])) return;
  const bool adds = state_.blendMode == BlendMode::add, isRecolored = state_.recoloring >= 0;
  const int recoloring = isRecolored ? state_.recoloring % blockSize + 1 : 0;
  alpha *= state_.alpha;
  for (Corner& corner : quad) {
    corner.red = state_.color.red * color.red * alpha;
    corner.green = state_.color.green * color.green * alpha;
    corner.blue = state_.color.blue * color.blue * alpha;
    // Without alpha of its own, a quad adds its light and covers nothing. Recolouring needs the alpha first.
    corner.alpha = adds && !isRecolored ? 0 : alpha;
    corner.recoloring = adds ? -recoloring : recoloring;
  }
  Batch batch{.firstQuad = now_.numQuads,
              .layer = layer_,
              .blend = state_.blendMode == BlendMode::screen     ? Batch::screen
                       : state_.blendMode == BlendMode::multiply ? Batch::multiply
                                                                 : Batch::normal,
              .page = page,
              .block = isRecolored ? state_.recoloring / blockSize : -1,
              .clip = state_.clip,
              .effect = effect};
  auto& batches = now_.batches;
  if (!joins(batch, quad)) {
    batches.push_back(batch);
    plainPixels_ = 0;
  }
  ++batches.back().numQuads;
  auto& quads = now_.quads;
  if (now_.numQuads == static_cast<int>(quads.size()))
    quads.resize(std::max<std::size_t>(256, 2 * quads.size()));
  quads[now_.numQuads++] = quad;
}

}  // namespace runtime
