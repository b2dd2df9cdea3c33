// One frame as the renderer draws it: quads, grouped in batches that are drawn alike.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "runtime/geometry.h"
#include "runtime/recoloring.h"

namespace runtime {

struct Frame {
  struct Corner {
    float x, y;                                     // in pixels of the stage
    float u, v;                                     // texture coordinates on the page
    float red = 1, green = 1, blue = 1, alpha = 1;  // factors for the premultiplied colours of the page
    // Which Recoloring is applied after these factors: its number in the block of the batch, counted from 1.
    // If it is negative, the result is added to the colours behind it. 0: none
    int recoloring = 0;
    int version = 0;  // isn't drawn; changes with the page's content, so that the frames differ
  };
  using Quad = std::array<Corner, 4>;  // top left, top right, bottom left, bottom right

  struct Page {
    unsigned name = 0;
    enum Sampling : unsigned { sharp, smooth } sampling = sharp;
    bool operator==(const Page&) const = default;
  };
  // All recolourings of a frame are divided into blocks of this size, and a batch uses only one block. Every
  // driver accepts this many in one batch.
  static constexpr int recoloringsPerBlock = 64;
  // In pixels of the stage
  struct Box {
    int left, top, right, bottom;
    bool operator==(const Box&) const = default;
  };
  // A filter's effect: the batch doesn't draw a page, but the changed content of another layer.
  struct Effect {
    struct Distance {  // in pixels of the stage
      float x = 0, y = 0;
      bool operator==(const Distance&) const = default;
    };
    enum Kind { none, displacement, blur } kind = none;
    int inputLayer = 0;          // the layer that it reads
    std::array<float, 4> map{};  // of a displacement, in texture coordinates: left, top, right, bottom
    Distance shiftForRed = {}, shiftForGreen = {};  // multiplied by the map's red and green, minus 0.5
    Distance blurOffset = {}, blurLength = {};
    float blurStrength = 1;
    bool operator==(const Effect&) const = default;
  };
  static constexpr int wholeTarget = 0;  // index of the first clip, which clips nothing
  // For a filter, the first batches draw its input into layers, and the next ones its result into the target.
  struct Batch {
    int firstQuad = 0, numQuads = 0;
    int layer = 0;  // 0 is the target itself
    // BlendMode::add is drawn as `normal` with alpha 0.
    enum Blend { normal, screen, multiply, opaque } blend = normal;
    Page page = {};
    int recoloringBlock = -1;  // -1: not recoloured
    int clip = wholeTarget;    // index in `clips` of the frame
    Effect effect = {};
    bool operator==(const Batch&) const = default;
    bool isFilterInput() const { return layer > 0; }
    bool isFilterResult() const { return layer == 0 && effect.kind != Effect::none; }
    bool isRecolored() const { return recoloringBlock >= 0; }
    bool clearsLayer() const { return numQuads == 0; }  // without quads, it clears the layer within its clip
    bool drawsLike(const Batch& other) const;           // whether everything but quads and clip is equal
    bool acceptsQuadsOf(const Batch& next) const;  // whether the quads of `next` can be added to this batch
  };

  // What is drawn
  std::vector<Quad> quads;  // only the first numQuads are valid; the others are left over from earlier frames
  int numQuads = 0;
  std::vector<int> owners;  // index of each quad's batch
  std::vector<Batch> batches;
  std::vector<Recoloring> recolorings;
  std::vector<Box> clips;  // the first one is the whole target

  // Building a frame
  void clear();                        // makes the frame empty
  void removeQuads();                  // with their batches
  void startLike(const Frame& other);  // starts an empty frame with the other's recolourings and clips
  void beginBatch(Batch batch);        // starts a new batch, which has no quads yet
  void add(const Quad& quad);          // adds the quad to the last batch
  // Adds the quad to the last batch if that accepts it, otherwise to a new batch that is drawn like `like`.
  void addToBatchLike(const Batch& like, const Quad& quad);
  struct End {
    int numQuads;
    std::size_t numBatches;
  };
  End end() const { return {.numQuads = numQuads, .numBatches = batches.size()}; }
  void removeAfter(const End& end);  // removes what was added since `end` was read
  // Copies the quads from `first` up to `end`, with their batches. Recolourings and clips must be the same.
  void appendQuads(const Frame& other, int first, int end);

  const Batch& batchOf(int quad) const { return batches[owners[quad]]; }
  Box boundsOf(int quad) const;  // bounding box of the quad, limited to its clip
  // Returns the block of recolourings that the batch uses; empty if the batch isn't recoloured.
  std::span<const Recoloring> recoloringsOf(const Batch& batch) const;
};

// Makes a quad from a box that `place` maps to the stage. `part` contains the texture coordinates on the
// page: left, top, right, bottom. `version` is a number that changes with the page's content there.
Frame::Quad makeQuad(const Matrix& place, const Rectangle& box, const std::array<float, 4>& part,
                     int version = 0);

}  // namespace runtime
