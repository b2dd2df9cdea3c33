// Textures: the pictures, or parts of pictures, that images show.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "runtime/picture.h"

namespace runtime {

class Texture;
using TexturePtr = std::shared_ptr<const Texture>;

// The renderer copies a picture when it is first drawn. Later changes of its pixels aren't shown.
class Texture {
 public:
  // A scale of 0.5 means that the picture has half the size at which it is shown.
  explicit Texture(PicturePtr picture, double scale = 1, bool mipmaps = false);
  // A part of another texture, in pixels of the picture. With `frame` the part is placed in this larger,
  // otherwise empty box. Its position is relative to the region, so x and y are usually negative.
  Texture(const Texture& whole, Rectangle region, Rectangle frame = {});

  double width() const { return frame_.width / scale_; }
  double height() const { return frame_.height / scale_; }

  const PicturePtr& picture() const { return picture_; }
  const Rectangle& region() const { return region_; }
  const Rectangle& frame() const { return frame_; }
  double scale() const { return scale_; }
  // The point of the picture that is shown at this point of the texture; outside of `region` in empty margins
  Point pixelAt(Point at) const { return Point{region_.x + frame_.x, region_.y + frame_.y} + at * scale_; }
  bool mipmaps() const { return mipmaps_; }

 private:
  PicturePtr picture_;
  Rectangle region_, frame_;
  double scale_;
  bool mipmaps_;
};

// Named parts of one picture.
class TextureAtlas {
 public:
  explicit TextureAtlas(Texture whole) : whole_(std::move(whole)) {}

  void add(const std::string& name, Rectangle region, Rectangle frame = {});
  TexturePtr get(const std::string& name) const;                    // null for an unknown name
  std::vector<TexturePtr> getAll(const std::string& prefix) const;  // with this prefix, sorted by name
  const Texture& whole() const { return whole_; }

 private:
  Texture whole_;
  std::map<std::string, TexturePtr> parts_;
};

}  // namespace runtime
