// What display objects draw on.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "runtime/display_object.h"
#include "runtime/texture_pages.h"

namespace runtime {

struct Displacement;
struct Glow;

// Collects quads in batches, which the renderer hands to the graphics chip.
class Canvas {
 public:
  // For display objects: everything is drawn in the space of the object that is drawn now, with its alpha,
  // colours and blend mode.
  void draw(const DisplayObject& child);
  // The texture's frame has its top left corner at the origin of `place`.
  void draw(const Texture& texture, const Matrix& place = {}, Color color = {}, bool smoothing = true,
            float alpha = 1);
  // Corners as in Quad
  void fill(const std::array<Point, 4>& corners, Color color, float alpha);
  void clip(
      const Rectangle& box);  // what else the object draws; upright on the stage, even in a turned object

  double pixelsPerUnit() const;  // of the stage, where the object is drawn now

  // For the renderer
  struct Corner {
    float x, y;                     // in pixels of the stage
    float u, v;                     // in the page
    float red, green, blue, alpha;  // multiply the premultiplied colours of the page
    int recoloring;                 // comes then: a place in the batch's block; see Recoloring
    int upload;                     // of the picture, so that the next one in its place is told from it
  };
  using Quad = std::array<Corner, 4>;  // top left, top right, bottom left, bottom right

  struct Page {
    unsigned name = 0;
    enum Sampling : unsigned { sharp, smooth } sampling = sharp;
    bool operator==(const Page&) const = default;
  };
  // Makes red, green and blue out of all four premultiplied channels. Corners count them from 1 within their
  // block; 0 changes nothing, and below 0 the result adds its light and covers nothing.
  using Recoloring = std::array<std::array<float, 4>, 3>;
  static constexpr int blockSize = 64;  // what every driver takes at once
  // In pixels of the stage
  struct Clip {
    int left, top, right, bottom;
    bool operator==(const Clip&) const = default;
  };
  // Draws what has been collected in a layer, see Batch.
  struct Effect {
    enum Kind { none, displacement, blur } kind = none;
    int source = 0;              // the layer
    std::array<float, 4> map{};  // left, top, right, bottom of a displacement's map in its page
    // A displacement's shift from a full red (x, y) and a full green (x, y); a blur's reach (x, y) and
    // strength. In pixels of the stage.
    std::array<float, 4> amount{};
    bool operator==(const Effect&) const = default;
  };
  struct Batch {
    int firstQuad = 0, numQuads = 0;
    int layer = 0;  // 0 is the target itself, filters draw in the next ones
    enum Blend { normal, screen, multiply } blend = normal;  // what adds is normal with alpha 0
    Page page = {};
    int block = -1, clip = -1;  // of recolorings, and of the list below; -1: none
    Effect effect = {};
    bool operator==(const Batch&) const = default;
    bool opensLayer() const { return numQuads == 0; }  // which is empty then, within the clip
    bool drawsLike(const Batch& other) const;          // apart from its quads, and where it is clipped
    bool takes(const Batch& next) const;               // its quads can be drawn with these
  };

  explicit Canvas(TexturePages& pages);

  // Only the root's content counts, not its own place, alpha and colour. `place` leads from its space to the
  // target. Gives whether anything differs from the last time.
  bool collect(const DisplayObject& root, const Matrix& place, int width, int height);
  // So many quads are as they were the last time: from the first one on, or up to the last ones but for those
  // that are skipped. The latter can be drawn apart from what lies beneath them.
  enum End { below, above };
  int sameQuads(End end, int skipped = 0) const;
  // Adds boxes that together hold those quads. They show a page as large as the target.
  void cover(int firstQuad, int endQuad, std::vector<Quad>& boxes);

  const std::vector<Quad>& quads() const { return now_.quads; }  // the first numQuads are drawn
  int numQuads() const { return now_.numQuads; }
  const std::vector<Batch>& batches() const { return now_.batches; }
  std::span<const Recoloring> recolorings(const Batch& batch) const;
  Clip clip(const Batch& batch) const;

 private:
  struct State {
    Matrix place;
    Color color;
    float alpha = 1;
    BlendMode blendMode = BlendMode::normal;
    int recoloring = -1, clip = -1;
  };
  struct Frame {
    std::vector<Quad> quads;  // those beyond the last batch's are left over from earlier
    int numQuads = 0;
    std::vector<Batch> batches;
    std::vector<Recoloring> recolorings;
    std::vector<Clip> clips;
  };

  void setClip(const Rectangle& box, int outer);  // on the stage, within that of the list
  // With the first of the child's filters
  void drawFiltered(const DisplayObject& child, std::size_t numFilters);
  void openLayer(int layer, const Rectangle& box);
  bool drawIntoLayer(const DisplayObject& child, std::size_t numFilters, const Rectangle& box);
  void drawDisplaced(const DisplayObject& child, const Displacement& filter, std::size_t numFilters);
  void drawGlowing(const DisplayObject& child, const Glow& glow, std::size_t numFilters);
  void recolor(const Recoloring& inner);
  void add(Quad quad, Color color, float alpha, Page page, const Effect& effect);
  bool joins(const Batch& batch, const Quad& quad);  // the last one

  TexturePages& pages_;
  const TexturePtr white_;
  State state_;
  int layer_ = 0;
  double plainPixels_ = 0;  // in a recoloured batch, since its last recoloured quad
  Frame now_, last_;
  Clip whole_{};
  std::vector<char> covered_;  // cells of the target, while boxes are made
};

}  // namespace runtime
