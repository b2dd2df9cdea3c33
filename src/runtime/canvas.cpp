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
int halvingsFor(const Matrix& toStage, double pixelSize) {
  const double squaredScaleX = toStage.a * toStage.a + toStage.b * toStage.b;
  const double squaredScaleY = toStage.c * toStage.c + toStage.d * toStage.d;
  constexpr double quarter = 0.2501;  // with tolerance for rounding errors
  constexpr int most = 12;
  // The stage's area per pixel of the picture. Each halving makes it four times as large.
  double pixelArea = std::min(squaredScaleX, squaredScaleY) * pixelSize * pixelSize;
  int halvings = 0;
  while (pixelArea < quarter && halvings < most) {
    pixelArea *= 4;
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

// Whether the quad hides the whole box. Always false for rotated quads.
bool covers(const Frame::Quad& quad, const Frame::Box& box) {
  const auto& [topLeft, topRight, bottomLeft, bottomRight] = quad;
  const bool isUpright = topLeft.y == topRight.y && topLeft.x == bottomLeft.x;
  return isUpright &&  // but maybe mirrored
         std::min(topLeft.x, bottomRight.x) <= box.left && std::max(topLeft.x, bottomRight.x) >= box.right &&
         std::min(topLeft.y, bottomRight.y) <= box.top && std::max(topLeft.y, bottomRight.y) >= box.bottom;
}

bool isSame(const Frame::Quad& one, const Frame::Quad& other) {
  return std::memcmp(&one, &other, sizeof one) == 0;
}

// Returns the value's index in the list, after adding it if it is new.
template <class Value>
int findOrAdd(std::vector<Value>& list, const Value& value) {
  const auto found = std::find(list.begin(), list.end(), value);
  if (found != list.end()) return static_cast<int>(found - list.begin());
  list.push_back(value);
  return static_cast<int>(list.size()) - 1;
}

Rectangle grown(const Rectangle& box, double marginX, double marginY) {
  return {box.x - marginX, box.y - marginY, box.width + 2 * marginX, box.height + 2 * marginY};
}

// Contains the matrix's rows for red, green and blue, without their factors for alpha. `drawFiltered` applies
// the row for alpha.
Frame::Recoloring recoloringOf(const ColorMatrix& matrix) {
  Frame::Recoloring recoloring;
  for (int row = 0; row < 3; ++row) {
    const double* const factors = &matrix[5 * row];
    const double offset = factors[4] / 255;
    recoloring[row] = {float(factors[0]), float(factors[1]), float(factors[2]), float(offset)};
  }
  return recoloring;
}

// A quad for a filter's effect, which reads a layer instead of a page.
Frame::Quad effectQuad(const Rectangle& stageBox) { return makeQuad({}, stageBox, {}); }

// Multiplies each pixel by the first colour and adds the second one.
Frame::Recoloring recoloringOf(Color factor, Color added) {
  return {
      {{factor.red, 0, 0, added.red}, {0, factor.green, 0, added.green}, {0, 0, factor.blue, added.blue}}};
}

constexpr Rectangle middleOfPixel{0.5, 0.5, 0, 0};  // all of a white quad is drawn with this part of `white_`

}  // namespace

Canvas::Canvas(TexturePages& pages)
    : pages_(pages),
      white_(std::make_shared<Texture>(std::make_shared<Picture>(1, 1, /*white*/ 0xFFFFFFFF))) {}

bool Canvas::collect(const DisplayObject& root, const Matrix& place, int width, int height,
                     const Background* background) {
  std::swap(frame_, previousFrame_);  // reuses the memory of the frame before
  frame_.clear();
  frame_.clips.push_back({0, 0, width, height});
  state_ = {};
  state_.toStage = place;
  layer_ = 0;
  if (background) fill(*background, width, height);
  drawFiltered(root, /*numFilters=*/root.filters.size());

  return frame_.numQuads != previousFrame_.numQuads || frame_.batches != previousFrame_.batches ||
         frame_.clips != previousFrame_.clips || frame_.recolorings != previousFrame_.recolorings ||
         !std::equal(frame_.quads.begin(), frame_.quads.begin() + frame_.numQuads,
                     previousFrame_.quads.begin(), isSame);
}

void Canvas::fill(const Background& background, int width, int height) {
  const TexturePages::Place& whitePixel = pages_.findOrUpload(*white_);
  constexpr std::array<float, 4> wholeTexture{0, 0, 1, 1};
  const auto coordinates = background.texture ? wholeTexture : whitePixel.coordinatesOf(middleOfPixel);
  const unsigned page = background.texture ? background.texture : whitePixel.page;
  frame_.open({.blend = Batch::opaque, .page = {page, Page::sharp}});
  // Since the texture wraps around, up to four copies of it are needed to fill the target.
  for (const int x : {-background.left, width - background.left}) {
    for (const int y : {-background.top, height - background.top}) {
      if (x >= width || y >= height) continue;  // outside the target
      const Rectangle box{double(x), double(y), double(width), double(height)};
      // With another version, the quad differs from the previous frame's, and is drawn again.
      Quad quad = makeQuad({}, box, coordinates, background.contentVersion);
      for (Frame::Corner& corner : quad) {
        corner.red = background.color.red;
        corner.green = background.color.green;
        corner.blue = background.color.blue;
      }
      frame_.add(quad);
    }
  }
}

void Canvas::draw(const DisplayObject& child) {
  if (!child.visible || !(child.alpha > 0)) return;
  const State outer = state_;
  state_.toStage = outer.toStage * child.matrix();
  state_.alpha = outer.alpha * static_cast<float>(std::min(child.alpha, 1.0));
  if (child.blendMode != BlendMode::inherit) state_.blendMode = child.blendMode;
  const bool hasShine = child.shine != Color{0, 0, 0};
  if (hasShine) {
    recolor(recoloringOf(child.color, child.shine));  // combines them with the outer colour
  } else {
    state_.color = outer.color * child.color;
  }
  drawFiltered(child, /*numFilters=*/child.filters.size());
  state_ = outer;
}

void Canvas::fill(const std::array<Point, 4>& corners, Color color, float alpha) {
  const TexturePages::Place& whitePixel = pages_.findOrUpload(*white_);
  const auto [u, v, right, bottom] = whitePixel.coordinatesOf(middleOfPixel);  // a point
  Quad quad;
  for (int i = 0; i < 4; ++i) {
    const Point corner = state_.toStage * corners[i];
    quad[i] = {float(corner.x), float(corner.y), u, v};
  }
  // A single pixel looks the same with any sampling. That of the last batch allows the quad to join it.
  const bool isOnLastPage = !frame_.batches.empty() && frame_.batches.back().page.name == whitePixel.page;
  const Page::Sampling sampling = isOnLastPage ? frame_.batches.back().page.sampling : Page::smooth;
  add(quad, {.color = color, .alpha = alpha, .page = {whitePixel.page, sampling}});
}

void Canvas::draw(const Texture& texture, const Matrix& place, Color color, bool smoothing, float alpha) {
  const Rectangle region = texture.region();
  if (region.empty()) return;
  const double pixelSize = 1 / texture.scale();
  // The object's origin is the corner of the texture's frame, whose position is relative to the region.
  const Rectangle box{-texture.frame().x * pixelSize, -texture.frame().y * pixelSize,
                      region.width * pixelSize, region.height * pixelSize};
  const Matrix toStage = state_.toStage * place;
  const int halvings = smoothing ? halvingsFor(toStage, pixelSize) : 0;
  const TexturePages::Place& picture = pages_.findOrUpload(texture, halvings);
  // Without smoothing, a pixel of the stage may lie exactly between two pixels of the picture. This small
  // shift makes the choice between them definite. Otherwise rounding errors could change it in parts of a
  // frame that are redrawn separately.
  const double shift = smoothing ? 0 : 0.01;
  const auto part = picture.coordinatesOf({region.x + shift, region.y + shift, region.width, region.height});
  const Quad quad = makeQuad(toStage, box, part, picture.uploadNumber);

  const bool hidesAllBefore =
      picture.isOpaque && alpha == 1 && isDrawnUnchanged() && covers(quad, frame_.clips[state_.clip]);
  if (hidesAllBefore) {  // so it isn't needed
    frame_.numQuads = 0;
    frame_.batches.clear();
  }
  const Page::Sampling sampling = smoothing ? Page::smooth : Page::sharp;
  add(quad, {.color = color, .alpha = alpha, .page = {picture.page, sampling}});
  if (hidesAllBefore) frame_.batches.back().blend = Batch::opaque;  // the only batch, which `add` has opened
}

bool Canvas::isDrawnUnchanged() const {
  return layer_ == 0 && state_.clip == Frame::wholeTarget && state_.alpha == 1 && state_.recoloring < 0 &&
         (state_.blendMode == BlendMode::inherit || state_.blendMode == BlendMode::normal);
}

double Canvas::pixelsPerUnit() const {
  return std::sqrt(std::abs(state_.toStage.a * state_.toStage.d - state_.toStage.b * state_.toStage.c));
}

// Clips

void Canvas::clip(const Rectangle& box) { setClip(state_.toStage.boundsOf(box), state_.clip); }

void Canvas::setClip(const Rectangle& box, int outerClip) {
  const Frame::Box limits = frame_.clips[outerClip];
  const auto rounded = [](double edge, int least, int most) {
    return static_cast<int>(std::lround(std::clamp<double>(edge, least, most)));
  };
  Frame::Box clip{rounded(box.x, limits.left, limits.right), rounded(box.y, limits.top, limits.bottom), 0, 0};
  clip.right = rounded(box.right(), clip.left, limits.right);
  clip.bottom = rounded(box.bottom(), clip.top, limits.bottom);
  state_.clip = findOrAdd(frame_.clips, clip);
}

// Filters

// Applies the last of these filters to what a recursive call draws with the others.
void Canvas::drawFiltered(const DisplayObject& child, std::size_t numFilters) {
  if (numFilters == 0) {
    child.draw(*this);
    return;
  }
  const std::size_t numOthers = numFilters - 1;
  const Filter& filter = *child.filters[numOthers];
  if (const auto* color = dynamic_cast<const ColorFilter*>(&filter)) {
    constexpr int alphaFactor = 18;  // its index in the matrix
    // What the recursive call draws is recoloured by its own filters first, and then by this one.
    recolor(recoloringOf(color->matrix));
    state_.alpha *= static_cast<float>(color->matrix[alphaFactor]);
    drawFiltered(child, numOthers);
  } else if (const auto* glow = dynamic_cast<const Glow*>(&filter)) {
    drawGlowing(child, *glow, numOthers);
  } else if (const auto* displacement = dynamic_cast<const Displacement*>(&filter);
             displacement && displacement->map) {
    drawDisplaced(child, *displacement, numOthers);
  } else {
    drawFiltered(child, numOthers);
  }
}

// When a quad is drawn, its colour is multiplied first and recoloured afterwards. Since `inner` must be
// applied before both, all three are combined into one recolouring.
void Canvas::recolor(const Frame::Recoloring& inner) {
  constexpr Frame::Recoloring unchanged{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};
  const Frame::Recoloring outer = state_.recoloring < 0 ? unchanged : frame_.recolorings[state_.recoloring];
  const float factors[] = {state_.color.red, state_.color.green, state_.color.blue};
  constexpr int alphaColumn = 3;
  Frame::Recoloring combined;  // a matrix product, in which the right factor is applied first
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 4; ++column) {
      float& sum = combined[row][column];
      sum = column == alphaColumn ? outer[row][alphaColumn] : 0;
      for (int i = 0; i < 3; ++i) sum += outer[row][i] * factors[i] * inner[i][column];
    }
  }
  state_.color = {};  // white, since the recolouring contains its factors now
  state_.recoloring = findOrAdd(frame_.recolorings, combined);
}

// Draws into this layer from now on, after clearing it inside the box. The rest of the layer may still
// contain other objects, so the box must cover everything that the filter reads.
void Canvas::openLayer(int layer, const Rectangle& box) {
  const Matrix toStage = state_.toStage;
  state_ = {};
  state_.toStage = toStage;
  setClip(box, Frame::wholeTarget);
  layer_ = layer;
  frame_.open({.layer = layer, .clip = state_.clip});
}

// Draws the child into the next layer, for a filter that reads it there. Returns false if nothing was drawn.
bool Canvas::drawIntoLayer(const DisplayObject& child, std::size_t numFilters, const Rectangle& box) {
  const State outerState = state_;
  const int outerLayer = layer_;
  const std::size_t numBatchesBefore = frame_.batches.size();
  openLayer(outerLayer + 1, box);
  const Frame::Box& clip = frame_.clips[state_.clip];
  const bool isOnStage = clip.left < clip.right && clip.top < clip.bottom;
  if (isOnStage) drawFiltered(child, numFilters);
  layer_ = outerLayer;
  state_ = outerState;

  // The first new batch only clears the layer.
  const bool hasContent = frame_.batches.size() > numBatchesBefore + 1;
  if (!hasContent) frame_.batches.resize(numBatchesBefore);
  return hasContent;
}

void Canvas::drawDisplaced(const DisplayObject& child, const Displacement& filter, std::size_t numFilters) {
  const auto bounds = child.contentBounds({});
  if (!bounds) return;
  // Pixels move by up to this distance. So the result is larger than the object, and reads pixels that are up
  // to this distance outside of the result.
  const double reachX = std::abs(filter.scaleX) / 2, reachY = std::abs(filter.scaleY) / 2;
  const Rectangle box = grown(*bounds, reachX, reachY);
  const Rectangle stageBoxToRead = state_.toStage.boundsOf(grown(box, reachX, reachY));
  if (!drawIntoLayer(child, numFilters, grown(stageBoxToRead, 1, 1))) return;

  // The same box in pixels of the map, whose top left corner is at the object's, moved by `mapOffset`.
  const Texture& map = *filter.map;
  const TexturePages::Place& picture = pages_.findOrUpload(map);
  const Rectangle region = map.region();
  const Rectangle boxOnMap{region.x - (reachX + filter.mapOffset.x) * map.scale(),
                           region.y - (reachY + filter.mapOffset.y) * map.scale(), box.width * map.scale(),
                           box.height * map.scale()};
  const Matrix& toStage = state_.toStage;
  // The shift on the stage is given for full red (x, y) and for full green (x, y).
  const Effect effect{.kind = Effect::displacement,
                      .source = layer_ + 1,
                      .mapOrOffset = picture.coordinatesOf(region),
                      .shiftOrReach = {float(toStage.a * filter.scaleX), float(toStage.b * filter.scaleX),
                                       float(toStage.c * filter.scaleY), float(toStage.d * filter.scaleY)}};
  add(makeQuad(toStage, box, picture.coordinatesOf(boxOnMap), picture.uploadNumber),
      {.page = {picture.page, Page::smooth}, .effect = effect});
}

// Draws the child with a glow. Its shape is blurred horizontally into a second layer, and that layer is
// blurred vertically when it is drawn behind the child.
void Canvas::drawGlowing(const DisplayObject& child, const Glow& glow, std::size_t numFilters) {
  const Matrix& toStage = state_.toStage;
  const auto bounds = child.contentBounds(toStage);
  if (!bounds) return;
  const auto blurX = static_cast<float>(glow.blurX * std::hypot(toStage.a, toStage.b));
  const auto blurY = static_cast<float>(glow.blurY * std::hypot(toStage.c, toStage.d));
  const Rectangle box = grown(*bounds, blurX / 2, blurY / 2);
  const Rectangle boxToRead = grown(box, blurX / 2 + 1, blurY / 2 + 1);
  if (!drawIntoLayer(child, numFilters, boxToRead)) return;

  const State outerState = state_;
  const int outerLayer = layer_, childLayer = outerLayer + 1, blurredLayer = outerLayer + 2;
  openLayer(blurredLayer, boxToRead);
  const Effect horizontalBlur{
      .kind = Effect::blur, .source = childLayer, .shiftOrReach = {blurX, /*blurY*/ 0, /*strength*/ 1}};
  add(effectQuad(box), {.effect = horizontalBlur});
  layer_ = outerLayer;
  state_ = outerState;

  const Point offset = toStage * glow.offset - toStage * Point{};  // as a distance on the stage
  const Rectangle glowBox{box.x + offset.x, box.y + offset.y, box.width, box.height};
  const Effect verticalBlur{.kind = Effect::blur,
                            .source = blurredLayer,
                            .mapOrOffset = {float(offset.x), float(offset.y)},
                            .shiftOrReach = {/*blurX*/ 0, blurY, float(glow.strength)}};
  add(effectQuad(glowBox), {.color = Color(glow.color), .alpha = float(glow.alpha), .effect = verticalBlur});

  // Draws the child itself in front of its glow. A displacement by 0 only copies its layer.
  add(effectQuad(box), {.effect = {.kind = Effect::displacement, .source = childLayer}});
}

// Returns whether the quad can be added to the last batch. Plain quads are drawn more slowly in a recoloured
// batch, but a separate batch for them takes time, too. So a recoloured batch accepts several in a row until
// their total area is too large.
bool Canvas::joinsLastBatch(const Batch& batch, const Quad& quad) {
  constexpr double largestArea = 200 * 200;
  if (frame_.batches.empty() || !frame_.batches.back().acceptsQuadsOf(batch)) return false;
  const bool isPlainInRecoloredBatch =
      batch.recoloringBlock < 0 && frame_.batches.back().recoloringBlock >= 0;
  if (!isPlainInRecoloredBatch) {
    plainAreaSinceRecolored_ = 0;
    return true;
  }
  const Frame::Corner &corner = quad[0], &right = quad[1], &down = quad[2];
  plainAreaSinceRecolored_ +=
      std::abs((right.x - corner.x) * (down.y - corner.y) - (right.y - corner.y) * (down.x - corner.x));
  return plainAreaSinceRecolored_ < largestArea;
}

void Canvas::add(Quad quad, const Paint& paint) {
  const bool isFinite = std::isfinite(quad[0].x + quad[0].y + quad[3].x + quad[3].y);
  if (!isFinite || isOutside(quad, frame_.clips[state_.clip])) return;
  setColors(quad, paint.color, paint.alpha * state_.alpha);
  // A batch only uses the recolourings of one block.
  const bool isRecolored = state_.recoloring >= 0;
  const int recoloringBlock = isRecolored ? state_.recoloring / Frame::recoloringsPerBlock : -1;
  const Batch batch{.layer = layer_,
                    .blend = state_.blendMode == BlendMode::screen     ? Batch::screen
                             : state_.blendMode == BlendMode::multiply ? Batch::multiply
                                                                       : Batch::normal,
                    .page = paint.page,
                    .recoloringBlock = recoloringBlock,
                    .clip = state_.clip,
                    .effect = paint.effect};
  if (!joinsLastBatch(batch, quad)) {
    frame_.open(batch);
    plainAreaSinceRecolored_ = 0;  // for `joinsLastBatch`
  }
  frame_.add(quad);
}

// Sets the quad's colours and the number of its recolouring, which is counted from 1 in its block (0: none).
void Canvas::setColors(Quad& quad, Color color, float alpha) const {
  const bool isAdded = state_.blendMode == BlendMode::add, isRecolored = state_.recoloring >= 0;
  int recoloring = isRecolored ? state_.recoloring % Frame::recoloringsPerBlock + 1 : 0;
  float quadAlpha = alpha;
  if (isAdded && isRecolored) {
    // The shader computes the new colours from alpha. Then the negative number makes it set alpha to 0.
    recoloring = -recoloring;
  } else if (isAdded) {
    quadAlpha = 0;  // adds the colours to the background without covering it
  }
  for (Frame::Corner& corner : quad) {
    corner.red = state_.color.red * color.red * alpha;
    corner.green = state_.color.green * color.green * alpha;
    corner.blue = state_.color.blue * color.blue * alpha;
    corner.alpha = quadAlpha;
    corner.recoloring = recoloring;
  }
}

}  // namespace runtime
