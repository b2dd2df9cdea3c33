// One frame as the renderer draws it: quads, grouped in batches that are drawn alike.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "runtime/geometry.h"
#include "runtime/recoloring.h"

namespace runtime {

class Frame {
 public:
  // Quads

  struct Corner {
    float x, y;                                     // in pixels of the stage
    float u, v;                                     // texture coordinates on the page
    float red = 1, green = 1, blue = 1, alpha = 1;  // factors for the premultiplied colours of the page
    // The Recoloring that is applied after these factors: its number in the batch's block, from 1. 0: none
    std::int16_t recoloring = 0;
    std::int16_t losesAlpha = 0;  // 1: the recoloured pixels get alpha 0, see `isAdditive`
    int version = 0;              // isn't drawn; changes with the page's content, so that the frames differ

    // Whether the colours are added to those behind them. Alpha says how much of the background is covered,
    // and premultiplied colours are only larger than alpha if they are meant to brighten it.
    bool isAdditive() const { return losesAlpha == 1 || std::max({red, green, blue}) > alpha; }
  };
  using Quad = std::array<Corner, 4>;  // top left, top right, bottom left, bottom right

  // Batches

  struct Page {
    unsigned name = 0;  // OpenGL name of the texture
    enum Sampling : unsigned { sharp, smooth } sampling = sharp;
    bool operator==(const Page&) const = default;
  };
  // What a batch does, unless it just draws a page. Filters draw an object into a layer, and then draw the
  // changed content of this layer.
  struct Effect {
    struct Distance {  // in pixels of the stage
      float x = 0, y = 0;
      bool operator==(const Distance&) const = default;
    };
    enum Kind {
      none,
      clear,         // makes the batch's layer transparent within its clip; the batch has no quads
      displacement,  // draws the input layer, and shifts each pixel by a map, which is on the batch's page
      blur           // draws the blurred alpha of the input layer
    } kind = none;
    int inputLayer = 0;
    std::array<float, 4> map{};  // of a displacement, in texture coordinates: left, top, right, bottom
    Distance shiftForRed = {}, shiftForGreen = {};  // multiplied by the map's red and green, minus 0.5
    Distance blurOffset = {}, blurLength = {};
    float blurStrength = 1;
    bool operator==(const Effect&) const = default;
  };
  // All recolourings of a frame are divided into blocks of this size, and a batch uses only one block. Every
  // driver accepts this many in one batch.
  static constexpr int recoloringsPerBlock = 64;
  static constexpr int wholeTarget = 0;  // index of the first clip, which clips nothing
  struct Batch {
    int firstQuad = 0, numQuads = 0;
    int layer = 0;  // 0 is the target itself
    // BlendMode::add is drawn as `normal` with alpha 0.
    enum Blend { normal, screen, multiply, opaque } blend = normal;
    Page page = {};
    int recoloringBlock = -1;  // -1: not recoloured
    int clip = wholeTarget;    // index of the clip
    Effect effect = {};
    bool operator==(const Batch&) const = default;

    int endQuad() const { return firstQuad + numQuads; }
    bool isFilterInput() const { return layer > 0; }
    bool isFilterResult() const { return layer == 0 && effect.kind != Effect::none; }
    bool isRecolored() const { return recoloringBlock >= 0; }
    bool drawsLike(const Batch& other) const;      // whether everything but quads and clip is equal
    bool acceptsQuadsOf(const Batch& next) const;  // whether the quads of `next` can be added to this batch
  };
  struct Box {  // in pixels of the stage
    int left, top, right, bottom;
    bool operator==(const Box&) const = default;
  };

  // Building a frame

  void clear(const Box& target);       // starts an empty frame, whose first clip is the whole target
  void startLike(const Frame& other);  // starts an empty frame with the other's recolourings and clips
  int findOrAdd(const Box& clip);      // returns its index
  int findOrAdd(const Recoloring& recoloring);
  void beginBatch(Batch batch);  // starts a new batch, which has no quads yet
  void add(const Quad& quad);    // adds the quad to the last batch
  // Adds the quad to the last batch if that accepts it, otherwise to a new batch that is drawn like `like`.
  void addToBatchLike(const Batch& like, const Quad& quad);
  // Copy parts of a frame that has the same recolourings and clips.
  void append(const Frame& other, const Batch& batch);       // a batch with all its quads
  void appendQuads(const Frame& other, int first, int end);  // the quads from `first` up to `end`
  struct End {
    int numQuads;
    std::size_t numBatches;
  };
  End end() const { return {.numQuads = numQuads(), .numBatches = batches_.size()}; }
  void removeAfter(const End& end);  // removes what was added since `end` was read
  void removeQuads() { removeAfter({.numQuads = 0, .numBatches = 0}); }

  // Reading it

  int numQuads() const { return static_cast<int>(quads_.size()); }
  const std::vector<Quad>& quads() const { return quads_; }
  const std::vector<Batch>& batches() const { return batches_; }
  const Batch& batchOf(int quad) const { return batches_[batchIndices_[quad]]; }
  const Box& clipOf(const Batch& batch) const { return clips_[batch.clip]; }
  const Box& clip(int index) const { return clips_[index]; }
  Box boundsOf(int quad) const;  // bounding box of the quad, limited to its clip
  const std::vector<Recoloring>& recolorings() const { return recolorings_; }
  std::span<const Recoloring> recoloringsOf(const Batch& batch) const;  // its block; empty if it has none
  bool looksLike(const Frame& other) const;  // whether both frames contain the same

 private:
  std::vector<Quad> quads_;
  std::vector<int> batchIndices_;  // for each quad
  std::vector<Batch> batches_;
  std::vector<Recoloring> recolorings_;
  std::vector<Box> clips_;
};

// Makes a quad from a box that `place` maps to the stage. `part` contains the texture coordinates on the
// page: left, top, right, bottom. `version` is a number that changes with the page's content there.
Frame::Quad makeQuad(const Matrix& place, const Rectangle& box, const std::array<float, 4>& part,
                     int version = 0);

}  // namespace runtime
