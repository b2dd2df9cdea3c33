#include "runtime/canvas.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "runtime/filter.h"

namespace runtime {

namespace {

// Returns how often a picture must be halved before it is drawn. Of two reduced copies, the larger one is
// chosen, because it looks sharper. If width and height are scaled differently, the smaller scale counts.
int halvingsFor(const Matrix& toStage, double pixelSize) {
  const double squaredScaleX = toStage.a * toStage.a + toStage.b * toStage.b;
  const double squaredScaleY = toStage.c * toStage.c + toStage.d * toStage.d;
  constexpr double quarter = 0.2501;  // with tolerance for rounding errors
  constexpr int most = 12;
  // The stage's area per pixel of the picture. Each halving makes it four times as large.
  double pixelArea = std::min(squaredScaleX, squaredScaleY) * pixelSize * pixelSize;
  int halvings = 0;
  for (; pixelArea < quarter && halvings < most; ++halvings) pixelArea *= 4;
  return halvings;
}

// The box that the texture's pixels fill, in units of the object. Empty edges may have been cut off: if two
// columns of pixels are missing on the left, `frame().x` is -2, and the box begins two pixels farther right.
Rectangle boxOfPixels(const Texture& texture) {
  const Rectangle &region = texture.region(), &frame = texture.frame();
  const double pixelSize = 1 / texture.scale();
  return {-frame.x * pixelSize, -frame.y * pixelSize, region.width * pixelSize, region.height * pixelSize};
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

// Contains the matrix's rows for red, green and blue, without their factors for alpha.
Frame::Recoloring recoloringWithoutAlpha(const ColorMatrix& matrix) {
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

// Multiplies each pixel by `factor` and then adds `added`.
Frame::Recoloring recoloringOf(Color factor, Color added = {0, 0, 0}) {
  return {
      {{factor.red, 0, 0, added.red}, {0, factor.green, 0, added.green}, {0, 0, factor.blue, added.blue}}};
}

// Returns a recolouring that has the effect of `first`, followed by `second`. This is the matrix product
// `second` * `first`, where `first` has a fourth row (0, 0, 0, 1), which isn't stored: alpha doesn't change.
Frame::Recoloring combined(const Frame::Recoloring& first, const Frame::Recoloring& second) {
  constexpr int alphaColumn = 3;
  Frame::Recoloring product;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 4; ++column) {
      float& sum = product[row][column];
      sum = column == alphaColumn ? second[row][alphaColumn] : 0;  // the share of the fourth row
      for (int i = 0; i < 3; ++i) sum += second[row][i] * first[i][column];
    }
  }
  return product;
}

// The texture coordinates (u, v) of the middle of a picture with only one pixel
std::array<float, 2> middleOf(const TexturePages::Place& pixel) {
  return {pixel.x + 0.5F * pixel.pixelWidth, pixel.y + 0.5F * pixel.pixelHeight};
}

Frame::Batch::Blend blendFor(BlendMode mode) {
  if (mode == BlendMode::screen) return Frame::Batch::screen;
  if (mode == BlendMode::multiply) return Frame::Batch::multiply;
  return Frame::Batch::normal;  // also for `add`, whose quads have alpha 0
}

double parallelogramArea(const Frame::Quad& quad) {
  const Frame::Corner &corner = quad[0], &right = quad[1], &down = quad[2];
  return std::abs((right.x - corner.x) * (down.y - corner.y) - (right.y - corner.y) * (down.x - corner.x));
}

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
  drawFiltered(root, root.filters);

  return frame_.numQuads != previousFrame_.numQuads || frame_.batches != previousFrame_.batches ||
         frame_.clips != previousFrame_.clips || frame_.recolorings != previousFrame_.recolorings ||
         !std::equal(frame_.quads.begin(), frame_.quads.begin() + frame_.numQuads,
                     previousFrame_.quads.begin(), isSame);
}

void Canvas::fill(const Background& background, int width, int height) {
  const TexturePages::Place& whitePixel = pages_.findOrUpload(*white_);
  const auto [u, v] = middleOf(whitePixel);
  const std::array<float, 4> wholeTexture{0, 0, 1, 1}, whitePoint{u, v, u, v};
  const bool hasTexture = background.texture != 0;  // otherwise, the white pixel is drawn in the colour
  const unsigned page = hasTexture ? background.texture : whitePixel.page;
  frame_.open({.blend = Batch::opaque, .page = {page, Page::sharp}});
  // The texture is as large as the target. If it is shifted to the left or upwards, further copies of it fill
  // the space on the right and below.
  for (const int left : {-background.left, width - background.left}) {
    for (const int top : {-background.top, height - background.top}) {
      if (left >= width || top >= height) continue;  // outside the target
      const Rectangle box{double(left), double(top), double(width), double(height)};
      // If the version differs from the previous frame's, the renderer draws the quad again.
      Quad quad = makeQuad(Matrix{}, box, hasTexture ? wholeTexture : whitePoint, background.contentVersion);
      setColors(quad, background.color, /*alpha=*/1);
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
  drawFiltered(child, child.filters);
  state_ = outer;
}

void Canvas::fill(const std::array<Point, 4>& corners, Color color, float alpha) {
  const TexturePages::Place& whitePixel = pages_.findOrUpload(*white_);
  const auto [u, v] = middleOf(whitePixel);  // the same for all corners, so that the quad has one colour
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
  const Matrix toStage = state_.toStage * place;
  // If the picture is shown much smaller, a copy is drawn that has been reduced to half its size this often.
  const int halvings = smoothing ? halvingsFor(toStage, 1 / texture.scale()) : 0;
  const TexturePages::Place& picture = pages_.findOrUpload(texture, halvings);
  // Without smoothing, a pixel of the stage may lie exactly between two pixels of the picture. This small
  // shift makes the choice between them definite. Otherwise rounding errors could change it in parts of a
  // frame that are redrawn separately.
  const double shift = smoothing ? 0 : 0.01;
  const auto part = picture.coordinatesOf({region.x + shift, region.y + shift, region.width, region.height});
  const Quad quad = makeQuad(toStage, boxOfPixels(texture), part, picture.contentVersion);

  const bool hidesAllBefore = picture.isOpaque && alpha == 1 && hasNoAlphaClipOrEffect() &&
                              covers(quad, frame_.clips[Frame::wholeTarget]);
  if (hidesAllBefore) frame_.removeQuads();
  const Page::Sampling sampling = smoothing ? Page::smooth : Page::sharp;
  add(quad, {.color = color, .alpha = alpha, .page = {picture.page, sampling}, .isOpaque = hidesAllBefore});
}

bool Canvas::hasNoAlphaClipOrEffect() const {
  return layer_ == 0 && state_.clip == Frame::wholeTarget && state_.alpha == 1 && !state_.isRecolored() &&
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

// Applies the last of these filters to what a recursive call draws with the earlier ones.
void Canvas::drawFiltered(const DisplayObject& child, Filters filters) {
  if (filters.empty()) return child.draw(*this);
  const Filter& filter = *filters.back();
  const Filters earlierFilters = filters.first(filters.size() - 1);
  if (const auto* color = dynamic_cast<const ColorFilter*>(&filter)) {
    // Changes how the recursive call draws; `draw` restores the state after the child. Each new recolouring
    // is applied before those that are already set, so those of the earlier filters come first.
    recolor(recoloringWithoutAlpha(color->matrix));
    constexpr int alphaFactor = 18;  // index of the only number in the matrix that changes alpha
    state_.alpha *= static_cast<float>(color->matrix[alphaFactor]);
    drawFiltered(child, earlierFilters);
  } else if (const auto* glow = dynamic_cast<const Glow*>(&filter)) {
    drawGlowing(child, *glow, earlierFilters);
  } else if (const auto* displacement = dynamic_cast<const Displacement*>(&filter);
             displacement && displacement->map) {
    drawDisplaced(child, *displacement, earlierFilters);
  } else {
    drawFiltered(child, earlierFilters);
  }
}

// Applies `first` to what is drawn from now on, then the current colour, and then the current recolouring.
void Canvas::recolor(const Frame::Recoloring& first) {
  Frame::Recoloring next = recoloringOf(state_.color);
  if (state_.isRecolored()) next = combined(next, frame_.recolorings[state_.recoloring]);
  state_.color = {};  // white, since the recolouring contains its factors now
  state_.recoloring = findOrAdd(frame_.recolorings, combined(first, next));
}

// Clears the layer inside the box, and calls `drawContent` to draw into it. The rest of the layer may still
// contain other objects, so the box must cover everything that the filter reads.
void Canvas::drawInLayer(int layer, const Rectangle& box, auto drawContent) {
  const State outerState = state_;
  const int outerLayer = layer_;
  state_ = {.toStage = outerState.toStage};  // the rest is applied when the filter's result is drawn
  setClip(box, Frame::wholeTarget);
  layer_ = layer;
  frame_.open({.layer = layer, .clip = state_.clip});  // a batch without quads, which clears the layer
  drawContent();
  layer_ = outerLayer;
  state_ = outerState;
}

// Draws the child into a layer, where the next filter reads it. Returns false if nothing was drawn.
bool Canvas::drawFilterInput(const DisplayObject& child, Filters filters, int layer, const Rectangle& box) {
  const int numQuadsBefore = frame_.numQuads;
  const std::size_t numBatchesBefore = frame_.batches.size();
  drawInLayer(layer, box, [&] {
    const Frame::Box& clip = frame_.clips[state_.clip];
    const bool isOnStage = clip.left < clip.right && clip.top < clip.bottom;
    if (isOnStage) drawFiltered(child, filters);
  });
  const bool hasContent = frame_.numQuads > numQuadsBefore;
  if (!hasContent) frame_.batches.resize(numBatchesBefore);  // the layer needn't even be cleared
  return hasContent;
}

// Draws the child into a layer, and then shows the layer distorted: each pixel is read from a place that is
// scaleX * (red - 0.5) to the right and scaleY * (green - 0.5) below, with red and green of the filter's map.
void Canvas::drawDisplaced(const DisplayObject& child, const Displacement& filter, Filters earlierFilters) {
  const auto bounds = child.contentBounds({});
  if (!bounds) return;
  // Pixels move by up to this distance. So the result is larger than the object, and reads pixels that are up
  // to this distance outside of the result. Smooth sampling reads one more pixel.
  const double reachX = std::abs(filter.scaleX) / 2, reachY = std::abs(filter.scaleY) / 2;
  const Rectangle resultBox = grown(*bounds, reachX, reachY);
  const Matrix& toStage = state_.toStage;
  const Rectangle boxToRead = grown(toStage.boundsOf(grown(resultBox, reachX, reachY)), 1, 1);
  const int childLayer = layer_ + 1;
  if (!drawFilterInput(child, earlierFilters, childLayer, boxToRead)) return;

  // From the object's top left corner, the result begins at -reach, and the map at `mapOffset`.
  const Point mapToResult{-reachX - filter.mapOffset.x, -reachY - filter.mapOffset.y};
  const Texture& map = *filter.map;
  const Rectangle mapBox = map.region();  // in pixels of its picture, like `resultOnMap`
  const Rectangle resultOnMap{mapBox.x + mapToResult.x * map.scale(), mapBox.y + mapToResult.y * map.scale(),
                              resultBox.width * map.scale(), resultBox.height * map.scale()};
  const TexturePages::Place& mapPlace = pages_.findOrUpload(map);
  // The shifts are the distances (scaleX, 0) and (0, scaleY) of the object, in pixels of the stage.
  const Effect effect{.kind = Effect::displacement,
                      .inputLayer = childLayer,
                      .map = mapPlace.coordinatesOf(mapBox),
                      .shiftForRed = {float(toStage.a * filter.scaleX), float(toStage.b * filter.scaleX)},
                      .shiftForGreen = {float(toStage.c * filter.scaleY), float(toStage.d * filter.scaleY)}};
  add(makeQuad(toStage, resultBox, mapPlace.coordinatesOf(resultOnMap), mapPlace.contentVersion),
      {.page = {mapPlace.page, Page::smooth}, .effect = effect});
}

// Draws the child with a glow. Its shape is blurred horizontally into a second layer, and that layer is
// blurred vertically when it is drawn behind the child.
void Canvas::drawGlowing(const DisplayObject& child, const Glow& glow, Filters earlierFilters) {
  const Matrix& toStage = state_.toStage;
  const auto bounds = child.contentBounds(toStage);
  if (!bounds) return;
  const auto blurX = static_cast<float>(glow.blurX * std::hypot(toStage.a, toStage.b));
  const auto blurY = static_cast<float>(glow.blurY * std::hypot(toStage.c, toStage.d));
  const float reachX = blurX / 2, reachY = blurY / 2;  // the blur mixes pixels up to this distance
  const Rectangle blurBox = grown(*bounds, reachX, reachY);
  const Rectangle boxToRead = grown(blurBox, reachX + 1, reachY + 1);  // 1 more for smooth sampling
  const int childLayer = layer_ + 1, blurredLayer = layer_ + 2;
  if (!drawFilterInput(child, earlierFilters, childLayer, boxToRead)) return;

  drawInLayer(blurredLayer, boxToRead, [&] {
    const Effect horizontalBlur{.kind = Effect::blur, .inputLayer = childLayer, .blurLength = {.x = blurX}};
    add(effectQuad(blurBox), {.effect = horizontalBlur});
  });

  // The glow is drawn at this distance from the child. The shader subtracts it again to read the layer, where
  // the glow is still at the child's place.
  const Point offset = toStage * glow.offset - toStage * Point{};
  const Rectangle glowBox{blurBox.x + offset.x, blurBox.y + offset.y, blurBox.width, blurBox.height};
  const Effect verticalBlur{.kind = Effect::blur,
                            .inputLayer = blurredLayer,
                            .blurOffset = {float(offset.x), float(offset.y)},
                            .blurLength = {.y = blurY},
                            .blurStrength = float(glow.strength)};
  add(effectQuad(glowBox), {.color = Color(glow.color), .alpha = float(glow.alpha), .effect = verticalBlur});

  // Draws the child itself in front of its glow. A displacement by 0 only copies its layer.
  add(effectQuad(blurBox), {.effect = {.kind = Effect::displacement, .inputLayer = childLayer}});
}

void Canvas::add(Quad quad, const Paint& paint) {
  // Any invalid number in the object's place or size affects at least one of these opposite corners.
  const bool isFinite = std::isfinite(quad[0].x + quad[0].y + quad[3].x + quad[3].y);
  if (!isFinite || isOutside(quad, frame_.clips[state_.clip])) return;
  setColors(quad, paint.color, paint.alpha * state_.alpha);
  addToBatch(quad, {.layer = layer_,
                    .blend = paint.isOpaque ? Batch::opaque : blendFor(state_.blendMode),
                    .page = paint.page,
                    .recoloringBlock = state_.recoloringBlock(),  // the shader can't take all recolourings
                    .clip = state_.clip,
                    .effect = paint.effect});
}

// Adds the quad to the last batch if that is drawn like `batch`, otherwise begins `batch`. Plain quads are
// drawn more slowly in a recoloured batch, but a separate batch for them takes time, too. So a recoloured
// batch accepts several in a row until their total area is too large.
void Canvas::addToBatch(const Quad& quad, const Batch& batch) {
  constexpr double largestPlainArea = 200 * 200;  // in pixels
  bool joinsLastBatch = !frame_.batches.empty() && frame_.batches.back().acceptsQuadsOf(batch);
  const bool isPlainInRecolored =
      joinsLastBatch && !batch.isRecolored() && frame_.batches.back().isRecolored();
  if (isPlainInRecolored) {
    plainAreaInARow_ += parallelogramArea(quad);
    joinsLastBatch = plainAreaInARow_ < largestPlainArea;
  } else {
    plainAreaInARow_ = 0;
  }
  if (!joinsLastBatch) frame_.open(batch);
  frame_.add(quad);
}

void Canvas::setColors(Quad& quad, Color color, float alpha) const {
  // Additive quads get alpha 0, so that they don't cover the background to which they are added. Recolouring
  // still needs the real alpha. So its number is negative, which makes the shader set alpha to 0 afterwards.
  const bool isAdditive = state_.blendMode == BlendMode::add;
  const float quadAlpha = isAdditive && !state_.isRecolored() ? 0 : alpha;
  const int recoloring = isAdditive ? -state_.recoloringNumber() : state_.recoloringNumber();
  for (Frame::Corner& corner : quad) {
    corner.red = state_.color.red * color.red * alpha;
    corner.green = state_.color.green * color.green * alpha;
    corner.blue = state_.color.blue * color.blue * alpha;
    corner.alpha = quadAlpha;
    corner.recoloring = recoloring;
  }
}

}  // namespace runtime
