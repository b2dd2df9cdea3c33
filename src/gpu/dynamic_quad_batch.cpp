#include "gpu/dynamic_quad_batch.h"

#include <algorithm>
#include <array>
#include <bit>

#include "runtime/log.h"

namespace gpu {

static constexpr std::size_t mostQuads = 65535 / 4;  // limited because indices have 16 bits

// Appends the corners in this order: top left, bottom left, bottom right, top right.
void DynamicQuadBatch::appendTransformedQuad(const BakedAtlasElement& sprite, const runtime::Matrix& place,
                                             std::uint32_t diffuse, std::uint32_t specular) {
  const auto appendCorner = [&](double x, double y, double u, double v) {
    const runtime::Point corner = place * runtime::Point{x, y};
    vertices_.push_back({.x = float(corner.x),
                         .y = float(corner.y),
                         .diffuse = diffuse,
                         .specular = specular,
                         .u = float(u),
                         .v = float(v)});
  };
  const runtime::Rectangle& box = sprite.baseFrameRect;
  const runtime::Rectangle& texture = sprite.base_frame_uv;  // the sprite's part of the texture
  appendCorner(box.x, box.y, texture.x, texture.y);
  appendCorner(box.x, box.bottom(), texture.x, texture.bottom());
  appendCorner(box.right(), box.bottom(), texture.right(), texture.bottom());
  appendCorner(box.right(), box.y, texture.right(), texture.y);
}

// Returns the smallest rectangle around all quads.
runtime::Rectangle DynamicQuadBatch::bounds() const {
  if (vertices_.empty()) return {};
  const auto [leftmost, rightmost] = std::ranges::minmax(vertices_, {}, &Vertex::x);
  const auto [highest, lowest] = std::ranges::minmax(vertices_, {}, &Vertex::y);
  const float width = rightmost.x - leftmost.x;
  const float height = lowest.y - highest.y;
  return {leftmost.x, highest.y, width, height};
}

// Creates larger buffers if the current ones are too small for this number of quads.
void DynamicQuadBatch::reserve(std::size_t quads) {
  const std::size_t numVertices = 4 * quads;
  const bool isLargeEnough = vertexBuffer_ && vertexBuffer_->elementsNumber() >= numVertices;
  if (isLargeEnough) return;

  ASSERT(quads <= mostQuads, "too many pictures in one batch");
  // The next power of two leaves room for later frames with more quads.
  const std::size_t capacity = std::clamp<std::size_t>(std::bit_ceil(quads), 64, mostQuads);
  vertexBuffer_ = std::make_unique<ManagedVertexBuffer>(
      context_, KnownVertexDeclarations::XYZRHW_DIFFUSE_SPECULAR_TEX2, 4 * capacity, /*is_dynamic=*/true);

  // The indices stay the same for all frames: each quad consists of two triangles. Its corners are numbered
  // as `appendTransformedQuad` appends them.
  constexpr std::array cornersOfTriangles{0, 1, 3, 3, 1, 2};
  std::vector<std::uint16_t> indices;
  for (std::size_t quad = 0; quad < capacity; ++quad) {
    for (const int corner : cornersOfTriangles) {
      indices.push_back(static_cast<std::uint16_t>(4 * quad + corner));
    }
  }
  indexBuffer_ = std::make_unique<ManagedIndexBuffer>(context_, indices.size());
  indexBuffer_->fillup(/*offset_bytes=*/0, std::as_bytes(std::span(indices)));
}

void DynamicQuadBatch::drawTriangles() {
  static_assert(sizeof(Vertex) == KnownVertexDeclarations::XYZRHW_DIFFUSE_SPECULAR_TEX2.vertexSizeInBytes());
  if (vertices_.empty()) return;
  const std::size_t numQuads = vertices_.size() / 4;
  reserve(numQuads);
  vertexBuffer_->fillup(/*offset_bytes=*/0, std::as_bytes(std::span(vertices_)));
  context_.DrawTriangles(*vertexBuffer_, *indexBuffer_, /*first_index=*/0, /*num_tris=*/2 * numQuads);
}

}  // namespace gpu
