// The canvas on which display objects draw themselves.
#pragma once

#include <array>
#include <span>

#include "runtime/display_object.h"
#include "runtime/frame.h"
#include "runtime/texture_pages.h"

namespace runtime {

struct ColorFilter;
struct Displacement;
struct Glow;

// Collects everything that is drawn into frames, which the renderer draws on the GPU.
class Canvas {
 public:
  // For display objects. Everything is drawn in the space of the object that is being drawn, with its alpha,
  // colours and blend mode.
  void draw(const DisplayObject& child);
  // Draws a texture. `place` maps its frame, whose top left corner is (0, 0), to the space of the object that
  // is being drawn.
  void draw(const Texture& texture, const Matrix& place = {}, Color color = {}, bool smoothing = true,
            float alpha = 1);
  // Fills a quadrilateral. Its corners are in this order: top left, top right, bottom left, bottom right.
  void fill(const std::array<Point, 4>& corners, Color color, float alpha);
  // Clips the rest of what the object draws, to the axis-aligned bounds that the box has on the stage.
  void clip(const Rectangle& box);

  double pixelsPerUnit() const;  // pixels of the stage per unit of the object that is being drawn

  // For the renderer

  // Fills the whole target: a colour, or a texture as large as the target.
  struct Background {
    Color color;
    unsigned texture = 0;    // OpenGL name; 0: only the colour is shown
    int contentVersion = 0;  // changes with the texture's content
    // The point of the texture that is shown in the target's top left corner. The texture wraps around.
    int left = 0, top = 0;
  };

  explicit Canvas(TexturePages& pages);

  // Collects the root's content, without the root's own transformation, alpha and colour. `place` maps the
  // root's space to the target. Returns whether anything differs from the previous frame.
  bool collect(const DisplayObject& root, const Matrix& place, int width, int height,
               const Background* background = nullptr);
  const Frame& frame() const { return frame_; }
  const Frame& previousFrame() const { return previousFrame_; }

 private:
  using Quad = Frame::Quad;
  using Page = Frame::Page;
  using Batch = Frame::Batch;
  using Effect = Frame::Effect;
  using Filters = std::span<const std::shared_ptr<Filter>>;  // applied in this order

  // How the current object is drawn
  struct State {
    Matrix toStage;
    Color color = {};
    float alpha = 1;
    BlendMode blendMode = BlendMode::normal;
    int recoloring = -1;  // index in the frame's list; -1: none
    int clip = 0;         // index in the frame's list
    bool isRecolored() const { return recoloring >= 0; }
    // For each batch, the shader takes one block of the list. Numbers in a block are counted from 1; 0: none.
    int recoloringBlock() const { return isRecolored() ? recoloring / Frame::recoloringsPerBlock : -1; }
    std::int16_t recoloringNumber() const {
      if (!isRecolored()) return 0;
      return static_cast<std::int16_t>(recoloring % Frame::recoloringsPerBlock + 1);
    }
  };
  struct Paint {  // how a quad is drawn
    Color color = {};
    float alpha = 1;
    Page page = {};
    Effect effect = {};
    bool isOpaque = false;  // replaces what is behind it, without blending
  };

  void fillTarget(const Background& background, int width, int height);
  bool isDrawnPlainly() const;
  void setClip(const Rectangle& box, int outerClip);
  void drawFiltered(const DisplayObject& child, Filters filters);
  void drawInLayer(int layer, const Rectangle& box, auto drawContent);
  bool drawFilterInput(const DisplayObject& child, Filters filters, int layer, const Rectangle& box);
  void drawRecolored(const DisplayObject& child, const ColorFilter& filter, Filters earlierFilters);
  void drawDisplaced(const DisplayObject& child, const Displacement& filter, Filters earlierFilters);
  void drawGlowing(const DisplayObject& child, const Glow& glow, Filters earlierFilters);
  void drawGlow(const Glow& glow, int blurredLayer, const Rectangle& blurBox, float blurY);
  void recolor(const Recoloring& first);
  void add(Quad quad, const Paint& paint);
  void setColors(Quad& quad, Color color, float alpha) const;
  void addToBatch(const Quad& quad, const Batch& batch);

  TexturePages& pages_;
  const TexturePtr white_;
  State state_;
  int layer_ = 0;
  double plainAreaInARow_ = 0;  // of the plain quads at the end of a recoloured batch
  Frame frame_, previousFrame_;
};

}  // namespace runtime
