#include "runtime/canvas.h"

#include <algorithm>
#include <cmath>

#include "runtime/filter.h"

namespace runtime {

namespace {

// Returns how often a picture must be halved before it is drawn. Of two reduced copies, the larger one is
// chosen, because it looks sharper. If width and height are scaled differently, the smaller scale counts.
// `pixelSize` is the size of the picture's pixels, in units of the object.
int halvingsFor(const Matrix& toStage, double pixelSize) {
  const double squaredScaleX = toStage.a * toStage.a + toStage.b * toStage.b;
  const double squaredScaleY = toStage.c * toStage.c + toStage.d * toStage.d;
  const double squaredScale = std::min(squaredScaleX, squaredScaleY);
  // The stage's area per pixel of the picture. Each halving makes it four times as large.
  double pixelArea = squaredScale * pixelSize * pixelSize;

  constexpr double quarter = 0.2501;  // with tolerance for rounding errors
  constexpr int mostHalvings = 12;
  int halvings = 0;
  while (pixelArea < quarter && halvings < mostHalvings) {
    pixelArea *= 4;
    ++halvings;
  }
  return halvings;
}

// The box that the texture's pixels fill, in units of the object. Empty edges may have been cut off: if two
// columns of pixels are missing on the left, `frame().x` is -2, and the box begins two pixels farther right.
Rectangle boxOfPixels(const Texture& texture) {
  const Rectangle& region = texture.region();
  const Rectangle& frame = texture.frame();
  const double pixelSize = 1 / texture.scale();
  return {.x = -frame.x * pixelSize,
          .y = -frame.y * pixelSize,
          .width = region.width * pixelSize,
          .height = region.height * pixelSize};
}

// Whether the quad is completely on one side of the clip, so that it can't be seen.
bool isOutside(const Frame::Quad& quad, const Frame::Box& clip) {
  using Corner = Frame::Corner;
  const auto isLeft = [&](const Corner& corner) { return corner.x <= clip.left; };
  const auto isRight = [&](const Corner& corner) { return corner.x >= clip.right; };
  const auto isAbove = [&](const Corner& corner) { return corner.y <= clip.top; };
  const auto isBelow = [&](const Corner& corner) { return corner.y >= clip.bottom; };
  return std::ranges::all_of(quad, isLeft) || std::ranges::all_of(quad, isRight) ||
         std::ranges::all_of(quad, isAbove) || std::ranges::all_of(quad, isBelow);
}

// Whether the quad can be drawn. Any invalid number in the object's place or size affects at least one of
// these opposite corners.
bool isFinite(const Frame::Quad& quad) {
  const Frame::Corner& topLeft = quad[0];
  const Frame::Corner& bottomRight = quad[3];
  return std::isfinite(topLeft.x + topLeft.y + bottomRight.x + bottomRight.y);
}

// Whether the quad hides the whole box. Always false for rotated quads, and for infinite ones, which aren't
// drawn.
bool covers(const Frame::Quad& quad, const Frame::Box& box) {
  const auto& [topLeft, topRight, bottomLeft, bottomRight] = quad;
  const bool isUpright = topLeft.y == topRight.y && topLeft.x == bottomLeft.x;
  if (!isUpright || !isFinite(quad)) return false;

  // If the quad is mirrored, its first corner is on the right or at the bottom.
  const float left = std::min(topLeft.x, bottomRight.x);
  const float right = std::max(topLeft.x, bottomRight.x);
  const float top = std::min(topLeft.y, bottomRight.y);
  const float bottom = std::max(topLeft.y, bottomRight.y);
  return left <= box.left && right >= box.right && top <= box.top && bottom >= box.bottom;
}

Rectangle grown(const Rectangle& box, double marginX, double marginY) {
  return {box.x - marginX, box.y - marginY, box.width + 2 * marginX, box.height + 2 * marginY};
}

// A quad for a filter's effect, which reads a layer instead of a page.
Frame::Quad effectQuad(const Rectangle& stageBox) { return makeQuad(/*place=*/{}, stageBox, /*part=*/{}); }

// The texture coordinates (u, v) of the middle of a picture with only one pixel
std::array<float, 2> middleOf(const TexturePages::Place& pixel) {
  return {pixel.x + 0.5F * pixel.pixelWidth, pixel.y + 0.5F * pixel.pixelHeight};
}

Frame::Batch::Blend blendFor(BlendMode mode) {
  if (mode == BlendMode::screen) return Frame::Batch::screen;
  if (mode == BlendMode::multiply) return Frame::Batch::multiply;
  return Frame::Batch::normal;  // also for `add`, since quads with alpha 0 are added to the background
}

// The length of the cross product of two sides
double parallelogramArea(const Frame::Quad& quad) {
  const Frame::Corner& corner = quad[0];
  const Frame::Corner& right = quad[1];
  const Frame::Corner& down = quad[2];
  return std::abs((right.x - corner.x) * (down.y - corner.y) - (right.y - corner.y) * (down.x - corner.x));
}

// Returns the part of a displacement's map that is behind the result, in pixels of the map's picture. The
// result begins `reachX` to the left of the filtered object, and `reachY` above it.
Rectangle partOfMap(const Displacement& filter, const Rectangle& resultBox, double reachX, double reachY) {
  const Texture& map = *filter.map;
  // From the map's top left corner, which is at `mapOffset`, to that of the result, in units of the object
  const Point mapToResult{-reachX - filter.mapOffset.x, -reachY - filter.mapOffset.y};
  return {.x = map.region().x + mapToResult.x * map.scale(),
          .y = map.region().y + mapToResult.y * map.scale(),
          .width = resultBox.width * map.scale(),
          .height = resultBox.height * map.scale()};
}

}  // namespace

Canvas::Canvas(TexturePages& pages)
    : pages_(pages),
      white_(std::make_shared<Texture>(std::make_shared<Picture>(1, 1, /*white*/ 0xFFFFFFFF))) {}

bool Canvas::collect(const DisplayObject& root, const Matrix& place, int width, int height,
                     const Background* background) {
  std::swap(frame_, previousFrame_);  // the frame before the previous one is overwritten
  frame_.clear(/*target=*/{0, 0, width, height});
  state_ = {.toStage = place};
  layer_ = 0;
  if (background) fillTarget(*background, width, height);
  drawFiltered(root, root.filters);
  return !frame_.looksLike(previousFrame_);
}

// Covers the whole target with a colour or a texture, behind everything else.
void Canvas::fillTarget(const Background& background, int width, int height) {
  // Without a texture, the white pixel is drawn in the background's colour.
  const TexturePages::Place& whitePixel = pages_.findOrUpload(*white_);
  const auto [u, v] = middleOf(whitePixel);
  unsigned page = whitePixel.page;
  std::array<float, 4> part{u, v, u, v};  // left, top, right, bottom
  if (background.texture) {
    page = background.texture;
    part = {0, 0, 1, 1};  // all of it
  }
  frame_.beginBatch({.blend = Batch::opaque, .page = {page, Page::sharp}});

  // The texture is as large as the target. If it is shifted to the left or upwards, further copies of it fill
  // the space on the right and below.
  for (const int left : {-background.left, width - background.left}) {
    for (const int top : {-background.top, height - background.top}) {
      const bool isOutsideTarget = left >= width || top >= height;
      if (isOutsideTarget) continue;
      const Rectangle box{double(left), double(top), double(width), double(height)};
      // If the version differs from the previous frame's, the renderer draws the quad again.
      Quad quad = makeQuad(/*place=*/{}, box, part, background.contentVersion);
      setColors(quad, background.color, /*alpha=*/1);
      frame_.add(quad);
    }
  }
}

// Draws a child of the current object, with its own place, colours and filters.
void Canvas::draw(const DisplayObject& child) {
  const bool isVisible = child.visible && child.alpha > 0;
  if (!isVisible) return;

  const State outer = state_;
  state_.toStage = outer.toStage * child.matrix();
  state_.alpha = outer.alpha * static_cast<float>(std::min(child.alpha, 1.0));
  if (child.blendMode != BlendMode::inherit) state_.blendMode = child.blendMode;
  const bool hasShine = child.shine != Color{0, 0, 0};  // a colour that is added to each pixel
  if (hasShine) {
    recolor({/*factor=*/child.color, /*added=*/child.shine});  // combines them with the outer colour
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
    quad[i] = {.x = float(corner.x), .y = float(corner.y), .u = u, .v = v};
  }

  // A single pixel looks the same whether the page is smoothed or not. So the quad uses the setting of the
  // last batch, which allows it to join that batch.
  Page page{whitePixel.page, Page::smooth};
  if (!frame_.batches().empty()) {
    const Page& lastPage = frame_.batches().back().page;
    if (lastPage.name == page.name) page.sampling = lastPage.sampling;
  }
  add(quad, {.color = color, .alpha = alpha, .page = page});
}

// Adds a quad that shows the texture. `place` maps the texture to the space of the current object.
void Canvas::draw(const Texture& texture, const Matrix& place, Color color, bool smoothing, float alpha) {
  const Rectangle region = texture.region();
  if (region.empty()) return;

  // If the picture is shown much smaller, a reduced copy is drawn, whose size was halved once or more.
  const Matrix toStage = state_.toStage * place;
  const double pixelSize = 1 / texture.scale();
  const int halvings = smoothing ? halvingsFor(toStage, pixelSize) : 0;
  const TexturePages::Place& picture = pages_.findOrUpload(texture, halvings);

  // Without smoothing, a pixel of the stage may lie exactly between two pixels of the picture. This small
  // shift makes the choice between them definite. Otherwise rounding errors could change it in parts of a
  // frame that are redrawn separately.
  const double shift = smoothing ? 0 : 0.01;
  const Rectangle shiftedRegion{region.x + shift, region.y + shift, region.width, region.height};
  const std::array<float, 4> part = picture.coordinatesOf(shiftedRegion);
  const Quad quad = makeQuad(toStage, boxOfPixels(texture), part, picture.contentVersion);

  // If the picture hides everything that was drawn before, that needn't be drawn at all.
  const bool hidesAllBefore =
      picture.isOpaque && alpha == 1 && isDrawnPlainly() && covers(quad, frame_.clip(Frame::wholeTarget));
  if (hidesAllBefore) frame_.removeQuads();
  const Page page{picture.page, smoothing ? Page::smooth : Page::sharp};
  add(quad, {.color = color, .alpha = alpha, .page = page, .isOpaque = hidesAllBefore});
}

// Whether the current object has no transparency, clip, blend mode, shine or filter.
bool Canvas::isDrawnPlainly() const {
  const bool isFilterInput = layer_ != 0;
  const bool isClipped = state_.clip != Frame::wholeTarget;
  if (isFilterInput || isClipped || state_.isRecolored()) return false;
  return state_.alpha == 1 && state_.blendMode == BlendMode::normal;
}

double Canvas::pixelsPerUnit() const {
  const Matrix& toStage = state_.toStage;
  const double pixelsPerSquareUnit = std::abs(toStage.a * toStage.d - toStage.b * toStage.c);
  return std::sqrt(pixelsPerSquareUnit);
}

// Clips

void Canvas::clip(const Rectangle& box) { setClip(state_.toStage.boundsOf(box), state_.clip); }

// Clips what is drawn from now on to a box of the stage, and to the outer clip.
void Canvas::setClip(const Rectangle& box, int outerClip) {
  const Frame::Box limits = frame_.clip(outerClip);
  const auto rounded = [](double edge, int least, int most) {
    const double limited = std::clamp<double>(edge, least, most);
    return static_cast<int>(std::lround(limited));
  };
  Frame::Box clip;
  clip.left = rounded(box.x, limits.left, limits.right);
  clip.top = rounded(box.y, limits.top, limits.bottom);
  clip.right = rounded(box.right(), clip.left, limits.right);
  clip.bottom = rounded(box.bottom(), clip.top, limits.bottom);
  state_.clip = frame_.findOrAdd(clip);
}

// Filters

// Draws the child with these filters. The last one is applied to what a recursive call draws with the others.
void Canvas::drawFiltered(const DisplayObject& child, Filters filters) {
  if (filters.empty()) return child.draw(*this);

  const Filter& lastFilter = *filters.back();
  const Filters earlierFilters = filters.first(filters.size() - 1);
  if (const auto* color = dynamic_cast<const ColorFilter*>(&lastFilter)) {
    drawRecolored(child, *color, earlierFilters);
  } else if (const auto* glow = dynamic_cast<const Glow*>(&lastFilter)) {
    drawGlowing(child, *glow, earlierFilters);
  } else if (const auto* displacement = dynamic_cast<const Displacement*>(&lastFilter)) {
    drawDisplaced(child, *displacement, earlierFilters);
  } else {
    drawFiltered(child, earlierFilters);
  }
}

// Draws the child with a colour filter, by changing the current state. `draw` restores the state afterwards.
void Canvas::drawRecolored(const DisplayObject& child, const ColorFilter& filter, Filters earlierFilters) {
  // Filters are handled from the last to the first. `recolor` places each before those that are already set,
  // so in the end the first filter is applied first.
  recolor(Recoloring(filter.matrix));
  constexpr int alphaFactor = 18;  // index of the only number in the matrix that changes alpha
  state_.alpha *= static_cast<float>(filter.matrix[alphaFactor]);
  drawFiltered(child, earlierFilters);
}

// Applies `first` to what is drawn from now on, then the current colour, and then the current recolouring.
void Canvas::recolor(const Recoloring& first) {
  constexpr Color nothing{0, 0, 0};
  Recoloring following{/*factor=*/state_.color, /*added=*/nothing};
  if (state_.isRecolored()) following = following.followedBy(frame_.recolorings()[state_.recoloring]);
  state_.color = {};  // white, since the recolouring contains its factors now
  state_.recoloring = frame_.findOrAdd(first.followedBy(following));
}

// Clears the layer inside the box, and calls `drawContent` to draw into it. The rest of the layer may still
// contain other objects, so the box must cover everything that the filter reads.
void Canvas::drawInLayer(int layer, const Rectangle& box, auto drawContent) {
  const State outerState = state_;
  const int outerLayer = layer_;
  // Colours, the blend mode and the outer clip are left out here. They are applied when the filter's result
  // is drawn.
  state_ = {.toStage = outerState.toStage};
  setClip(box, /*outerClip=*/Frame::wholeTarget);
  layer_ = layer;
  frame_.beginBatch({.layer = layer, .clip = state_.clip, .effect = {.kind = Effect::clear}});
  drawContent();

  layer_ = outerLayer;
  state_ = outerState;
}

// Draws the child into a layer, where the next filter reads it. Returns false if nothing was drawn.
bool Canvas::drawFilterInput(const DisplayObject& child, Filters filters, int layer, const Rectangle& box) {
  const Frame::End endBefore = frame_.end();
  const auto drawChild = [&] {
    const Frame::Box& clip = frame_.clip(state_.clip);  // the part of `box` that is on the stage
    const bool isOnStage = clip.left < clip.right && clip.top < clip.bottom;
    if (isOnStage) drawFiltered(child, filters);
  };
  drawInLayer(layer, box, drawChild);

  const bool hasContent = frame_.numQuads() > endBefore.numQuads;
  if (!hasContent) frame_.removeAfter(endBefore);  // also removes the batch that clears the layer
  return hasContent;
}

// Draws the child into a layer, and then shows the layer distorted: each pixel is read from a place that is
// scaleX * (red - 0.5) to the right and scaleY * (green - 0.5) below, with red and green of the filter's map.
void Canvas::drawDisplaced(const DisplayObject& child, const Displacement& filter, Filters earlierFilters) {
  if (!filter.map) return drawFiltered(child, earlierFilters);
  const std::optional<Rectangle> childBox = child.contentBounds(/*toSpace=*/{});
  if (!childBox) return;

  // Pixels move by up to this distance. So the result is larger than the object, and reads pixels that are up
  // to this distance outside of the result. Smooth sampling reads one more pixel.
  const double reachX = std::abs(filter.scaleX) / 2;
  const double reachY = std::abs(filter.scaleY) / 2;
  const Rectangle resultBox = grown(*childBox, reachX, reachY);
  const Rectangle boxToRead = grown(resultBox, reachX, reachY);
  const Matrix& toStage = state_.toStage;
  const Rectangle stageBoxToRead = grown(toStage.boundsOf(boxToRead), 1, 1);
  const int childLayer = layer_ + 1;
  const bool hasContent = drawFilterInput(child, earlierFilters, childLayer, stageBoxToRead);
  if (!hasContent) return;

  const TexturePages::Place& map = pages_.findOrUpload(*filter.map);
  // The shifts are the distances (scaleX, 0) and (0, scaleY) of the object, in pixels of the stage.
  const Effect effect{.kind = Effect::displacement,
                      .inputLayer = childLayer,
                      .map = map.coordinatesOf(filter.map->region()),
                      .shiftForRed = {float(toStage.a * filter.scaleX), float(toStage.b * filter.scaleX)},
                      .shiftForGreen = {float(toStage.c * filter.scaleY), float(toStage.d * filter.scaleY)}};
  const Rectangle mapBehindResult = partOfMap(filter, resultBox, reachX, reachY);
  const Quad quad = makeQuad(toStage, resultBox, map.coordinatesOf(mapBehindResult), map.contentVersion);
  add(quad, {.page = {map.page, Page::smooth}, .effect = effect});
}

// Draws the child with a glow. Its shape is blurred horizontally into a second layer, and that layer is
// blurred vertically when it is drawn behind the child.
void Canvas::drawGlowing(const DisplayObject& child, const Glow& glow, Filters earlierFilters) {
  const Matrix& toStage = state_.toStage;
  const std::optional<Rectangle> childBox = child.contentBounds(toStage);
  if (!childBox) return;

  // The blur in pixels of the stage. `hypot` returns the pixels per unit of the child, across and down.
  const auto blurX = static_cast<float>(glow.blurX * std::hypot(toStage.a, toStage.b));
  const auto blurY = static_cast<float>(glow.blurY * std::hypot(toStage.c, toStage.d));
  const float reachX = blurX / 2;  // the blur mixes pixels up to this distance
  const float reachY = blurY / 2;
  const Rectangle blurBox = grown(*childBox, reachX, reachY);
  const Rectangle boxToRead = grown(blurBox, reachX + 1, reachY + 1);  // smooth sampling reads one more
  const int childLayer = layer_ + 1;
  const int blurredLayer = layer_ + 2;
  const bool hasContent = drawFilterInput(child, earlierFilters, childLayer, boxToRead);
  if (!hasContent) return;

  drawInLayer(blurredLayer, boxToRead, [&] {
    const Effect horizontalBlur{.kind = Effect::blur, .inputLayer = childLayer, .blurLength = {.x = blurX}};
    add(effectQuad(blurBox), {.effect = horizontalBlur});
  });
  drawGlow(glow, blurredLayer, blurBox, blurY);

  // Draws the child itself in front of its glow. A displacement by 0 only copies its layer.
  const Effect copy{.kind = Effect::displacement, .inputLayer = childLayer};
  add(effectQuad(blurBox), {.effect = copy});
}

// Draws the layer in the glow's colour, blurred vertically by `blurY` pixels.
void Canvas::drawGlow(const Glow& glow, int blurredLayer, const Rectangle& blurBox, float blurY) {
  // How far the glow is shifted, in pixels of the stage. Subtracting the mapped point (0, 0) removes the
  // child's own position. The shader subtracts the offset again, because the layer's content isn't shifted.
  const Point offset = state_.toStage * glow.offset - state_.toStage * Point{};
  const Rectangle glowBox{blurBox.x + offset.x, blurBox.y + offset.y, blurBox.width, blurBox.height};
  const Effect verticalBlur{.kind = Effect::blur,
                            .inputLayer = blurredLayer,
                            .blurOffset = {float(offset.x), float(offset.y)},
                            .blurLength = {.y = blurY},
                            .blurStrength = float(glow.strength)};
  add(effectQuad(glowBox), {.color = Color(glow.color), .alpha = float(glow.alpha), .effect = verticalBlur});
}

// Adds a quad, which is already in its place on the stage, with the current object's looks.
void Canvas::add(Quad quad, const Paint& paint) {
  if (!isFinite(quad) || isOutside(quad, frame_.clip(state_.clip))) return;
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
  bool joinsLastBatch = !frame_.batches().empty() && frame_.batches().back().acceptsQuadsOf(batch);
  const bool isPlainInRecolored =
      joinsLastBatch && !batch.isRecolored() && frame_.batches().back().isRecolored();
  if (isPlainInRecolored) {
    plainAreaInARow_ += parallelogramArea(quad);
    joinsLastBatch = plainAreaInARow_ < largestPlainArea;
  } else {
    plainAreaInARow_ = 0;
  }
  if (!joinsLastBatch) frame_.beginBatch(batch);
  frame_.add(quad);
}

// Sets the quad's colour to the current object's colour, multiplied by `color`. Like the colours of the
// pages, it is premultiplied.
void Canvas::setColors(Quad& quad, Color color, float alpha) const {
  // Additive quads get alpha 0, so that they don't cover the background to which they are added. Recolouring
  // still needs the real alpha, so the shader sets it to 0 afterwards.
  const bool isAdditive = state_.blendMode == BlendMode::add;
  const bool losesAlpha = isAdditive && state_.isRecolored();
  const float quadAlpha = isAdditive && !losesAlpha ? 0 : alpha;
  const Color product = state_.color * color;
  for (Frame::Corner& corner : quad) {
    corner.red = product.red * alpha;
    corner.green = product.green * alpha;
    corner.blue = product.blue * alpha;
    corner.alpha = quadAlpha;
    corner.recoloring = state_.recoloringNumber();
    corner.losesAlpha = losesAlpha;
  }
}

}  // namespace runtime
