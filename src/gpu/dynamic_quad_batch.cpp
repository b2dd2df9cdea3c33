#include "gpu/dynamic_quad_batch.h"

#include <algorithm>
#include <bit>

#include "runtime/log.h"

namespace gpu {

static constexpr std::size_t mostQuads = 65535 / 4;  // limited because indices have 16 bits

void DynamicQuadBatch::appendTransformedQuad(const BakedAtlasElement& sprite, const runtime::Matrix& place,
                                             std::uint32_t diffuse, std::uint32_t specular) {
  const runtime::Rectangle &box = sprite.base_frame_rect, &texture = sprite.base_frame_uv;
  const auto append = [&](double x, double y, double u, double v) {
    const runtime::Point corner = place * runtime::Point{x, y};
    vertices_.push_back({.x = float(corner.x),
                         .y = float(corner.y),
                         .diffuse = diffuse,
                         .specular = specular,
                         .u = float(u),
                         .v = float(v)});
  };
  append(box.x, box.y, texture.x, texture.y);
  append(box.x, box.bottom(), texture.x, texture.bottom());
  append(box.right(), box.bottom(), texture.right(), texture.bottom());
  append(box.right(), box.y, texture.right(), texture.y);
}

runtime::Rectangle DynamicQuadBatch::bounds() const {
  if (vertices_.empty()) return {};
  const auto [left, right] = std::ranges::minmax(vertices_, {}, &Vertex::x);
  const auto [top, bottom] = std::ranges::minmax(vertices_, {}, &Vertex::y);
  return {left.x, top.y, right.x - left.x, bottom.y - top.y};
}

void DynamicQuadBatch::reserve(std::size_t quads) {
  if (vertexBuffer_ && vertexBuffer_->elementsNumber() >= 4 * quads) return;
  ASSERT(quads <= mostQuads, "too many pictures in one batch");
  const std::size_t room = std::clamp<std::size_t>(std::bit_ceil(quads), 64, mostQuads);
  vertexBuffer_ = std::make_unique<ManagedVertexBuffer>(
      context_, KnownVertexDeclarations::XYZRHW_DIFFUSE_SPECULAR_TEX2, 4 * room, true);
  indexBuffer_ = std::make_unique<ManagedIndexBuffer>(context_, 6 * room, false);
  std::vector<std::uint16_t> indices;
  for (std::size_t first = 0; first < 4 * room; first += 4) {
    for (const int corner : {0, 1, 3, 3, 1, 2}) indices.push_back(static_cast<std::uint16_t>(first + corner));
  }
  indexBuffer_->fillup(0, std::as_bytes(std::span(indices)));
}

void DynamicQuadBatch::drawTriangles() {
  static_assert(sizeof(Vertex) == KnownVertexDeclarations::XYZRHW_DIFFUSE_SPECULAR_TEX2.vertexSizeInBytes());
  if (vertices_.empty()) return;
  reserve(vertices_.size() / 4);
  vertexBuffer_->fillup(0, std::as_bytes(std::span(vertices_)));
  context_.DrawTriangles(*vertexBuffer_, *indexBuffer_, 0, vertices_.size() / 2);
}

}  // namespace gpu
