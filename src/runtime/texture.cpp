#include "runtime/texture.h"

#include <algorithm>

#include "runtime/log.h"

namespace runtime {

Texture::Texture(PicturePtr picture, double scale, bool mipmaps)
    : picture_(std::move(picture)), scale_(scale), mipmaps_(mipmaps) {
  ASSERT(picture_ != nullptr, "a texture needs a picture");
  region_ = {0, 0, double(picture_->width()), double(picture_->height())};
  frame_ = region_;  // the texture is shown without an empty margin
}

Texture::Texture(const Texture& whole, Rectangle region, Rectangle frame)
    : picture_(whole.picture_), frame_(frame), scale_(whole.scale_), mipmaps_(whole.mipmaps_) {
  // Limits the region to the whole texture, because the picture may contain other textures around it.
  const Rectangle& area = whole.region_;
  region_.x = area.x + std::clamp(region.x, 0.0, area.width);
  region_.y = area.y + std::clamp(region.y, 0.0, area.height);
  region_.width = std::clamp(region.width, 0.0, area.right() - region_.x);
  region_.height = std::clamp(region.height, 0.0, area.bottom() - region_.y);
  // The frame is the box in which the region is shown, relative to the region.
  if (frame_.empty()) frame_ = {0, 0, region_.width, region_.height};
}

void TextureAtlas::add(const std::string& name, Rectangle region, Rectangle frame) {
  parts_[name] = std::make_shared<Texture>(whole_, region, frame);
}

TexturePtr TextureAtlas::get(const std::string& name) const {
  const auto part = parts_.find(name);
  return part == parts_.end() ? nullptr : part->second;
}

std::vector<TexturePtr> TextureAtlas::getAll(const std::string& prefix) const {
  std::vector<TexturePtr> result;
  // The names are sorted, so those with the prefix follow each other.
  for (auto part = parts_.lower_bound(prefix); part != parts_.end(); ++part) {
    const auto& [name, texture] = *part;
    if (!name.starts_with(prefix)) break;
    result.push_back(texture);
  }
  return result;
}

}  // namespace runtime
