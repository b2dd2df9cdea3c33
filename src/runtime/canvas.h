// What display objects draw on.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "runtime/display_object.h"
#include "runtime/texture_pages.h"

namespace runtime {

// Collects quads in batches, which the renderer hands to the graphics chip.
class Canvas {
 public:
  // For display objects: everything is drawn in the space of the object that is drawn now, with its alpha,
  // colour and blend mode.
  void draw(const DisplayObject& child);
  // The texture's frame has its top left corner at the origin of `place`.
  void draw(const Texture& texture, const Matrix& place = {}, Color color = {}, bool smoothing = true,
            float alpha = 1);

  double pixelsPerUnit() const;  // of the stage, where the object is drawn now

  // For the renderer
  struct Corner {
    float x, y;                     // in pixels of the stage
    float u, v;                     // in the page
    float red, green, blue, alpha;  // multiply the premultiplied colours of the page
  };
  using Quad = std::array<Corner, 4>;  // top left, top right, bottom left, bottom right

  struct Page {
    unsigned name = 0;
    enum Sampling : unsigned { sharp, smooth, reduced };  // reduced looks into smaller sizes too
    Sampling sampling = sharp;
    bool operator==(const Page&) const = default;
  };
  // Moves the pixels of the layer above, see Filter.
  struct Displacement {
    std::array<float, 4> map;    // left, top, right, bottom of the map in its page
    std::array<float, 4> shift;  // in pixels of the stage, from a full red (x, y) and a full green (x, y)
    bool operator==(const Displacement&) const = default;
  };
  struct Batch {
    int firstQuad = 0, numQuads = 0;
    int layer = 0;        // 0 is the target itself; each filter around an object opens the next one
    bool screen = false;  // otherwise normal; "add" is normal with alpha 0
    Page page;
    std::optional<Displacement> displacement;
    bool operator==(const Batch&) const = default;
  };

  explicit Canvas(TexturePages& pages) : pages_(pages) {}

  bool collect(const DisplayObject& root);                   // whether anything differs from the last time
  const std::vector<Quad>& quads() const { return quads_; }  // the first numQuads are drawn
  std::size_t numQuads() const { return numQuads_; }
  const std::vector<Batch>& batches() const { return batches_; }

 private:
  struct State {
    Matrix place;
    Color color;
    float alpha = 1;
    BlendMode blendMode = BlendMode::normal;
  };

  void drawFiltered(const DisplayObject& child);
  Page::Sampling samplingOf(const Matrix& toStage, const Rectangle& box, double pixel, unsigned page) const;
  void add(Quad quad, Color color, float alpha, Page page,
           const std::optional<Displacement>& displacement = {});

  TexturePages& pages_;
  State state_;
  int layer_ = 0;
  // Quads beyond those of the last batch are left over from earlier: each new one is compared with the one
  // that lay in its place.
  std::vector<Quad> quads_;
  std::size_t numQuads_ = 0;
  bool changed_ = false;
  std::vector<Batch> batches_, lastBatches_;
};

}  // namespace runtime
