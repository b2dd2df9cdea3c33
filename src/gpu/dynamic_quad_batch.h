// Draws many pictures at once. A batch is filled again for each frame, but reuses its buffers.
#pragma once

#include <memory>
#include <vector>

#include "gpu/managed_context.h"
#include "gpu/texture_atlas.h"
#include "runtime/geometry.h"

namespace gpu {

class DynamicQuadBatch {
 public:
  struct Vertex {  // its attributes are those of XYZRHW_DIFFUSE_SPECULAR_TEX2
    float x, y, z = 1, w = 1;
    std::uint32_t diffuse, specular;  // bytes in memory: red, green, blue, alpha
    float u, v, u2 = 0, v2 = 0;
  };
  static constexpr std::uint32_t white = ~0u;

  explicit DynamicQuadBatch(ManagedContext3D& context) : context_(context) {}

  void clear() { vertices_.clear(); }
  void appendQuad(const BakedAtlasElement& sprite, runtime::Point place, std::uint32_t diffuse = white,
                  std::uint32_t specular = white) {
    const runtime::Matrix translation{.tx = place.x, .ty = place.y};
    appendTransformedQuad(sprite, translation, diffuse, specular);
  }
  void appendTransformedQuad(const BakedAtlasElement& sprite, const runtime::Matrix& place,
                             std::uint32_t diffuse = white, std::uint32_t specular = white);
  void drawTriangles();  // draws the quads in the order in which they were appended

  std::span<const Vertex> vertices() const { return vertices_; }
  runtime::Rectangle bounds() const;

 private:
  void reserve(std::size_t quads);

  ManagedContext3D& context_;
  std::vector<Vertex> vertices_;
  std::unique_ptr<ManagedVertexBuffer> vertexBuffer_;
  std::unique_ptr<ManagedIndexBuffer> indexBuffer_;
};

}  // namespace gpu
