// One frame as the renderer paints it: quads, in batches that are drawn alike.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "runtime/geometry.h"

namespace runtime {

struct Frame {
  struct Corner {
    float x, y;                                     // in pixels of the stage
    float u, v;                                     // in the page
    float red = 1, green = 1, blue = 1, alpha = 1;  // multiply the premultiplied colours of the page
    int recoloring = 0;  // comes then: a place in the batch's block; see Recoloring
    int upload = 0;      // of the picture, so that the next one in its place is told from it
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
  struct Box {
    int left, top, right, bottom;
    bool operator==(const Box&) const = default;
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
    enum Blend { normal, screen, multiply, opaque } blend = normal;  // what adds is normal with alpha 0
    Page page = {};
    int block = -1;  // of recolorings; -1: none
    int clip = 0;    // in the frame's list
    Effect effect = {};
    bool operator==(const Batch&) const = default;
    bool opensLayer() const { return numQuads == 0; }  // which is empty then, within the clip
    bool drawsLike(const Batch& other) const;          // apart from its quads, and where it is clipped
    bool takes(const Batch& next) const;               // its quads can be drawn with these
  };

  // What is painted
  std::vector<Quad> quads;  // those from numQuads on are left over from earlier
  int numQuads = 0;
  std::vector<int> owners;  // the batch of each quad
  std::vector<Batch> batches;
  std::vector<Recoloring> recolorings;
  std::vector<Box> clips;  // the first one is the whole target

  // Building
  void clear();
  void begin(const Frame& like);                        // empty, with its colours and clips
  void open(Batch batch);                               // without quads as yet
  void add(const Quad& quad);                           // to the last batch
  void add(const Quad& quad, const Batch& like);        // to one like that
  void append(const Frame& other, int first, int end);  // quads of a frame like that, with their batches

  const Batch& batchOf(int quad) const { return batches[owners[quad]]; }
  Box boundsOf(int quad) const;  // within its clip
  std::span<const Recoloring> recoloringsOf(const Batch& batch) const;
};

// A box in the space of `place`, showing a part of a page.
Frame::Quad makeQuad(const Matrix& place, const Rectangle& box, const std::array<float, 4>& part,
                     int upload = 0);

}  // namespace runtime
