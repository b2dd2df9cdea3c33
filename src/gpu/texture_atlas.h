// An atlas: many pictures on one texture, found by name. They can also be the frames of an animation.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/frame_layout.h"
#include "core/playback.h"
#include "gpu/managed_texture.h"

namespace gpu {

// A frame's rectangle, relative to the point where it is drawn, and its part of the texture
struct BakedAtlasElement {
  runtime::Rectangle baseFrameRect, base_frame_uv;
  int atlas_id = 0;  // the frame's index
};

class TextureAtlas {
 public:
  // `config` is a table in the text format of core::FrameLayout.
  TextureAtlas(TexturePtr texture, std::string_view config)
      : texture(std::move(texture)),
        layout_(config, {double(this->texture->width), double(this->texture->height)}, /*named=*/true) {}

  const TexturePtr texture;
  int elements_num() const { return layout_.numFrames(); }
  int element(const std::string& filename) const { return layout_.element(filename); }  // 0 if unknown

  // These return a frame's area on the texture: the first one as fractions of the texture's size, the second
  // one in pixels.
  const runtime::Rectangle& currentFrameTexCoords(int frame) const { return layout_.texture(frame); }
  struct TexRect {
    runtime::Rectangle rectangle;
    runtime::Point offset;  // offset from the first frame, see core::FrameLayout
  };
  TexRect extractCurrentFrameTexRect(int frame) const {
    const runtime::Rectangle& uv = layout_.texture(frame);  // from 0 to 1
    const double lastColumn = texture->width - 1;
    const double lastRow = texture->height - 1;
    runtime::Rectangle pixels;
    pixels.x = uv.x * lastColumn;
    pixels.y = uv.y * lastRow;
    pixels.width = uv.width * lastColumn;
    pixels.height = uv.height * lastRow;
    return {pixels, layout_.offset(frame)};
  }

  // `rectangle` is where the whole picture is drawn, including empty edges that the atlas leaves out.
  BakedAtlasElement element(int frame, const runtime::Rectangle& rectangle) const {
    return {layout_.place(frame, rectangle), layout_.texture(frame), frame};
  }
  // For a picture that is drawn as a square around the origin
  BakedAtlasElement element(const std::string& filename, double size) const {
    const int frame = element(filename);
    const runtime::Rectangle aroundOrigin{-size / 2, -size / 2, size, size};
    return element(frame, aroundOrigin);
  }

 private:
  const core::FrameLayout layout_;
};

// Plays all pictures of an atlas, one after another.
class AtlasBasedAnimation {
 public:
  AtlasBasedAnimation(const core::GameClock& clock, const TextureAtlas& atlas, double duration,
                      double frameSize)
      : texture(atlas.texture), playback(clock, atlas.elements_num(), duration) {
    const runtime::Rectangle aroundOrigin{-frameSize / 2, -frameSize / 2, frameSize, frameSize};
    for (int i = 0; i < atlas.elements_num(); ++i) frames_.push_back(atlas.element(i, aroundOrigin));
  }

  const TexturePtr texture;
  core::FrameBasedPlayback playback;
  const BakedAtlasElement& frame(int index) const { return frames_.at(index); }
  const BakedAtlasElement& currentFrame() { return frame(playback.currentFrame()); }

 private:
  std::vector<BakedAtlasElement> frames_;
};

}  // namespace gpu
