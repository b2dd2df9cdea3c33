// What display objects draw on.
#pragma once

#include <array>

#include "runtime/display_object.h"
#include "runtime/frame.h"
#include "runtime/texture_pages.h"

namespace runtime {

struct Displacement;
struct Glow;

// Makes frames, which the renderer hands to the graphics chip.
class Canvas {
 public:
  // For display objects: everything is drawn in the space of the object that is drawn now, with its alpha,
  // colours and blend mode.
  void draw(const DisplayObject& child);
  // The texture's frame has its top left corner at the origin of `place`.
  void draw(const Texture& texture, const Matrix& place = {}, Color color = {}, bool smoothing = true,
            float alpha = 1);
  // Corners as in Frame::Quad
  void fill(const std::array<Point, 4>& corners, Color color, float alpha);
  // What else the object draws; the box is upright on the stage, even in a turned object.
  void clip(const Rectangle& box);

  double pixelsPerUnit() const;  // of the stage, where the object is drawn now

  // For the renderer

  // Fills the target beneath everything else: a colour, or a texture as large as the target.
  struct Ground {
    Color color;
    unsigned texture = 0;   // 0: none
    int version = 0;        // of what the texture shows
    int left = 0, top = 0;  // the texture's place in the target's corner; it goes on from its other end
  };

  explicit Canvas(TexturePages& pages);

  // Only the root's content counts, not its own place, alpha and colour. `place` leads from its space to the
  // target. Gives whether anything differs from the last time.
  bool collect(const DisplayObject& root, const Matrix& place, int width, int height,
               const Ground* ground = nullptr);
  const Frame& now() const { return now_; }
  const Frame& last() const { return last_; }

 private:
  using Quad = Frame::Quad;
  using Page = Frame::Page;
  using Batch = Frame::Batch;
  using Effect = Frame::Effect;

  struct State {
    Matrix place;
    Color color;
    float alpha = 1;
    BlendMode blendMode = BlendMode::normal;
    int recoloring = -1, clip = 0;
  };

  void fill(const Ground& ground, int width, int height);
  bool isPlain() const;                           // what is drawn now comes to the target as it is
  void setClip(const Rectangle& box, int outer);  // on the stage, within that of the list
  // With the first of the child's filters
  void drawFiltered(const DisplayObject& child, std::size_t numFilters);
  void openLayer(int layer, const Rectangle& box);
  bool drawIntoLayer(const DisplayObject& child, std::size_t numFilters, const Rectangle& box);
  void drawDisplaced(const DisplayObject& child, const Displacement& filter, std::size_t numFilters);
  void drawGlowing(const DisplayObject& child, const Glow& glow, std::size_t numFilters);
  void recolor(const Frame::Recoloring& inner);
  void add(Quad quad, Color color, float alpha, Page page, const Effect& effect);
  bool joins(const Batch& batch, const Quad& quad);  // the last one

  TexturePages& pages_;
  const TexturePtr white_;
  State state_;
  int layer_ = 0;
  double plainPixels_ = 0;  // in a recoloured batch, since its last recoloured quad
  Frame now_, last_;
};

}  // namespace runtime
