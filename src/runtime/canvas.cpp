#include "runtime/canvas.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "runtime/filter.h"

namespace runtime {

namespace {

// Returns how many times a picture must be halved before it is drawn. Between two of its reduced copies, the
// larger one is chosen, because it looks sharper. If width and height are scaled differently, the smaller
// scale counts.
int halvingsFor(const Matrix& toStage, double pixel) {
  const double width = toStage.a * toStage.a + toStage.b * toStage.b;
  const double height = toStage.c * toStage.c + toStage.d * toStage.d;
  constexpr double quarter = 0.2501;  // of the area, with tolerance for rounding errors
  constexpr int most = 12;
  int halvings = 0;
  for (double area = std::min(width, height) * pixel * pixel; area < quarter && halvings < most; area *= 4) {
    ++halvings;
  }
  return halvings;
}

bool isOutside(const Frame::Quad& quad, const Frame::Box& clip) {
  const auto all = [&](auto&& test) { return std::all_of(quad.begin(), quad.end(), test); };
  return all([&](const auto& corner) { return corner.x <= clip.left; }) ||
         all([&](const auto& corner) { return corner.x >= clip.right; }) ||
         all([&](const auto& corner) { return corner.y <= clip.top; }) ||
         all([&](const auto& corner) { return corner.y >= clip.bottom; });
}

bool covers(const Frame::Quad& quad, const Frame::Box& box) {
  const auto &first = quad[0], &last = quad[3];
  return first.y == quad[1].y && first.x == quad[2].x && std::min(first.x, last.x) <= box.left &&
         std::max(first.x, last.x) >= box.right && std::min(first.y, last.y) <= box.top &&
         std::max(first.y, last.y) >= box.bottom;
}

bool isSame(const Frame::Quad& one, const Frame::Quad& other) {
  return std::memcmp(&one, &other, sizeof one) == 0;
}

// The value's index in the list. Adds it if it is new.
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

Frame::Recoloring recoloringOf(const ColorMatrix& matrix) {
  Frame::Recoloring recoloring;
  for (int row = 0; row < 3; ++row) {
    const double* factors = &matrix[5 * row];
    recoloring[row] = {float(factors[0]), float(factors[1]), float(factors[2]), float(factors[4] / 255)};
  }
  return recoloring;
}

}  // namespace

Canvas::Canvas(TexturePages& pages)
    : pages_(pages), white_(std::make_shared<Texture>(std::make_shared<Picture>(1, 1, ~0u))) {}

bool Canvas::collect(const DisplayObject& root, const Matrix& place, int width, int height,
                     const Background* background) {
  std::swap(frame_, previousFrame_);
  frame_.clear();
  frame_.clips.push_back({0, 0, width, height});
  state_ = {};
  state_.place = place;
  layer_ = 0;
  if (background) fill(*background, width, height);
  drawFiltered(root, root.filters.size());
  return frame_.numQuads != previousFrame_.numQuads || frame_.batches != previousFrame_.batches ||
         frame_.clips != previousFrame_.clips || frame_.recolorings != previousFrame_.recolorings ||
         !std::equal(frame_.quads.begin(), frame_.quads.begin() + frame_.numQuads,
                     previousFrame_.quads.begin(), isSame);
}

void Canvas::fill(const Background& background, int width, int height) {
  const TexturePages::Place& white = pages_.findOrUpload(*white_);
  const auto part = background.texture ? std::array<float, 4>{0, 0, 1, 1} : white.part({0.5, 0.5, 0, 0});
  frame_.open(
      {.blend = Batch::opaque, .page = {background.texture ? background.texture : white.page, Page::sharp}});
  for (const int x : {-background.left, width - background.left}) {
    for (const int y : {-background.top, height - background.top}) {
      if (x >= width || y >= height) continue;
      Quad quad =
          makeQuad({}, {double(x), double(y), double(width), double(height)}, part, background.version);
      for (Frame::Corner& corner : quad) {
        corner.red = background.color.red, corner.green = background.color.green,
        corner.blue = background.color.blue;
      }
      frame_.add(quad);
    }
  }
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
  const TexturePages::Place& page = pages_.findOrUpload(*white_);
  const auto middle = page.part({0.5, 0.5, 0, 0});
  Quad quad;
  for (int i = 0; i < 4; ++i) {
    const Point corner = state_.place * corners[i];
    quad[i] = {float(corner.x), float(corner.y), middle[0], middle[1]};
  }
  const bool joins = !frame_.batches.empty() && frame_.batches.back().page.name == page.page;
  add(quad, color, alpha, {page.page, joins ? frame_.batches.back().page.sampling : Page::smooth}, {});
}

void Canvas::draw(const Texture& texture, const Matrix& place, Color color, bool smoothing, float alpha) {
  const Rectangle region = texture.region();
  if (region.empty()) return;
  const double unit = 1 / texture.scale();
  const Rectangle box{-texture.frame().x * unit, -texture.frame().y * unit, region.width * unit,
                      region.height * unit};
  const Matrix toStage = state_.place * place;
  const TexturePages::Place& page = pages_.findOrUpload(texture, smoothing ? halvingsFor(toStage, unit) : 0);
  // Without smoothing, a pixel of the stage may lie exactly between two pixels of the picture. This small
  // shift makes the choice between them definite. Otherwise rounding errors could change it in parts of a
  // frame that are redrawn separately.
  const double aside = smoothing ? 0 : 0.01;
  const auto part = page.part({region.x + aside, region.y + aside, region.width, region.height});
  const Quad quad = makeQuad(toStage, box, part, page.upload);
  const bool hidesAll = page.isOpaque && alpha == 1 && isPlain() && covers(quad, frame_.clips[state_.clip]);
  // Drops all earlier quads, since this texture hides them.
  if (hidesAll) frame_.numQuads = 0, frame_.batches.clear();
  add(quad, color, alpha, {page.page, smoothing ? Page::smooth : Page::sharp}, {});
  if (hidesAll) frame_.batches.back().blend = Batch::opaque;
}

bool Canvas::isPlain() const {
  return layer_ == 0 && state_.clip == 0 && state_.alpha == 1 && state_.recoloring < 0 &&
         (state_.blendMode == BlendMode::inherit || state_.blendMode == BlendMode::normal);
}

double Canvas::pixelsPerUnit() const {
  return std::sqrt(std::abs(state_.place.a * state_.place.d - state_.place.b * state_.place.c));
}

// Clips

void Canvas::clip(const Rectangle& box) { setClip(state_.place.boundsOf(box), state_.clip); }

void Canvas::setClip(const Rectangle& box, int outer) {
  const Frame::Box limits = frame_.clips[outer];
  const auto edge = [](double value, int low, int high) {
    return static_cast<int>(std::lround(std::clamp<double>(value, low, high)));
  };
  Frame::Box clip{edge(box.x, limits.left, limits.right), edge(box.y, limits.top, limits.bottom), 0, 0};
  clip.right = edge(box.right(), clip.left, limits.right);
  clip.bottom = edge(box.bottom(), clip.top, limits.bottom);
  state_.clip = indexIn(frame_.clips, clip);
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

// When a quad is drawn, its colour is multiplied first and recoloured afterwards. Since `inner` must be
// applied before both, all three are combined into one recolouring.
void Canvas::recolor(const Frame::Recoloring& inner) {
  constexpr Frame::Recoloring unchanged{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};
  const Frame::Recoloring outer = state_.recoloring < 0 ? unchanged : frame_.recolorings[state_.recoloring];
  const float factors[] = {state_.color.red, state_.color.green, state_.color.blue};
  Frame::Recoloring both;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 4; ++column) {
      both[row][column] = column == 3 ? outer[row][3] : 0;
      for (int i = 0; i < 3; ++i) both[row][column] += outer[row][i] * factors[i] * inner[i][column];
    }
  }
  state_.color = {};
  state_.recoloring = indexIn(frame_.recolorings, both);
}

// Draws into this layer from now on, after clearing it inside the box. The rest of the layer may still
// contain other objects, so the box must cover everything that the filter reads.
void Canvas::openLayer(int layer, const Rectangle& box) {
  const Matrix place = state_.place;
  state_ = {};
  state_.place = place;
  setClip(box, 0);
  layer_ = layer;
  frame_.open({.layer = layer, .clip = state_.clip});
}

bool Canvas::drawIntoLayer(const DisplayObject& child, std::size_t numFilters, const Rectangle& box) {
  const State outer = state_;
  const std::size_t before = frame_.batches.size();
  openLayer(layer_ + 1, box);
  const Frame::Box& clip = frame_.clips[state_.clip];
  if (clip.left < clip.right && clip.top < clip.bottom) drawFiltered(child, numFilters);
  --layer_;
  state_ = outer;
  const bool drew = frame_.batches.size() > before + 1;
  if (!drew) frame_.batches.resize(before);
  return drew;
}

void Canvas::drawDisplaced(const DisplayObject& child, const Displacement& filter, std::size_t numFilters) {
  const auto bounds = child.contentBounds({});
  if (!bounds) return;
  const double reachX = std::abs(filter.scaleX) / 2, reachY = std::abs(filter.scaleY) / 2;
  const Rectangle box = grown(*bounds, reachX, reachY);
  const Rectangle source = state_.place.boundsOf(grown(box, reachX, reachY));
  if (!drawIntoLayer(child, numFilters, grown(source, 1, 1))) return;

  // Aligns the map's top left corner with the object's, moved by `mapOffset`.
  const Texture& map = *filter.map;
  const TexturePages::Place& page = pages_.findOrUpload(map);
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

// Draws the child with a glow. Its shape is blurred horizontally into a second layer, and that layer is
// blurred vertically when it is drawn behind the child.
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

// Returns whether the quad can be added to the last batch. Plain quads are drawn more slowly in a recoloured
// batch, but a separate batch for them takes time, too. So a recoloured batch accepts them until their total
// area is too large.
bool Canvas::joins(const Batch& batch, const Quad& quad) {
  constexpr double much = 200 * 200;
  if (frame_.batches.empty() || !frame_.batches.back().acceptsQuadsOf(batch)) return false;
  if (frame_.batches.back().recoloringBlock == batch.recoloringBlock) {
    plainPixels_ = 0;
    return true;
  }
  const Frame::Corner &corner = quad[0], &right = quad[1], &down = quad[2];
  plainPixels_ +=
      std::abs((right.x - corner.x) * (down.y - corner.y) - (right.y - corner.y) * (down.x - corner.x));
  return plainPixels_ < much;
}

void Canvas::add(Quad quad, Color color, float alpha, Page page, const Effect& effect) {
  if (!std::isfinite(quad[0].x + quad[0].y + quad[3].x + quad[3].y)) return;
  if (isOutside(quad, frame_.clips[state_.clip])) return;
  const bool adds = state_.blendMode == BlendMode::add, isRecolored = state_.recoloring >= 0;
  const int recoloring = isRecolored ? state_.recoloring % Frame::recoloringsPerBlock + 1 : 0;
  alpha *= state_.alpha;
  for (Frame::Corner& corner : quad) {
    corner.red = state_.color.red * color.red * alpha;
    corner.green = state_.color.green * color.green * alpha;
    corner.blue = state_.color.blue * color.blue * alpha;
    // Alpha 0 makes blending additive: the quad's colours are added to the background without covering it.
    // Recoloured quads keep their alpha, because the shader computes the new colours from it. Then the shader
    // sets alpha to 0.
    corner.alpha = adds && !isRecolored ? 0 : alpha;
    corner.recoloring = adds ? -recoloring : recoloring;
  }
  Batch batch{.layer = layer_,
              .blend = state_.blendMode == BlendMode::screen     ? Batch::screen
                       : state_.blendMode == BlendMode::multiply ? Batch::multiply
                                                                 : Batch::normal,
              .page = page,
              .recoloringBlock = isRecolored ? state_.recoloring / Frame::recoloringsPerBlock : -1,
              .clip = state_.clip,
              .effect = effect};
  if (!joins(batch, quad)) {
    frame_.open(batch);
    plainPixels_ = 0;
  }
  frame_.add(quad);
}

}  // namespace runtime
