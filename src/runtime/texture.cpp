#include "runtime/texture.h"

#include <algorithm>

#include "runtime/log.h"

namespace runtime {

Texture::Texture(PicturePtr picture, double scale, bool mipmaps)
    : picture_(std::move(picture)), scale_(scale), mipmaps_(mipmaps) {
  ASSERT(picture_ != nullptr, "a texture needs a picture");
  region_ = frame_ = {0, 0, double(picture_->width()), double(picture_->height())};
}

Texture::Texture(const Texture& whole, Rectangle region, Rectangle frame)
    : picture_(whole.picture_), frame_(frame), scale_(whole.scale_), mipmaps_(whole.mipmaps_) {
  // Limits the region to the whole texture, because the picture may contain other textures around it.
  const Rectangle& area = whole.region_;
  region_.x = area.x + std::clamp(region.x, 0.0, area.width);
  region_.y = area.y + std::clamp(region.y, 0.0, area.height);
  region_.width = std::clamp(region.width, 0.0, area.right() - region_.x);
  region_.height = std::clamp(region.height, 0.0, area.bottom() - region_.y);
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
  for (auto part = parts_.lower_bound(prefix); part != parts_.end() && part->first.starts_with(prefix);
       ++part) {
    result.push_back(part->second);
  }
  return result;
}

RectanglePacker::RectanglePacker(int width, int height, int padding)
    : width_(width), height_(height), padding_(padding) {}

void RectanglePacker::insert(int width, int height, int id) { boxes_.push_back({width, height, id}); }

// Skyline algorithm: places each box where its top edge is highest.
std::vector<int> RectanglePacker::pack() {
  struct Step {
    int x, y;  // from x to the next step, everything above y is occupied
  };
  // Each box has padding on its right and lower side. Boxes at the right and lower edge don't need it, so the
  // area is enlarged by one padding.
  const int right = width_ + padding_, bottom = height_ + padding_;
  std::vector<Step> skyline{{0, 0}};
  std::vector<int> leftOut;
  placed_.clear();
  std::stable_sort(boxes_.begin(), boxes_.end(), [](const Box& one, const Box& other) {
    return one.width != other.width ? one.width > other.width : one.height > other.height;
  });
  for (const Box& box : boxes_) {
    const int width = box.width + padding_, height = box.height + padding_;
    std::size_t best = skyline.size();
    int bestY = 0;
    for (std::size_t i = 0; i < skyline.size() && skyline[i].x + width <= right; ++i) {
      int y = 0;
      for (std::size_t j = i; j < skyline.size() && skyline[j].x < skyline[i].x + width; ++j) {
        y = std::max(y, skyline[j].y);
      }
      if (y + height <= bottom && (best == skyline.size() || y < bestY)) best = i, bestY = y;
    }
    if (best == skyline.size()) {
      leftOut.push_back(box.id);
      continue;
    }
    const int x = skyline[best].x, end = x + width;
    placed_[box.id] = {double(x), double(bestY), double(box.width), double(box.height)};
    auto after = skyline.begin() + best;
    int y = 0;
    while (after != skyline.end() && after->x < end) y = after++->y;
    const bool rest = end < right && (after == skyline.end() || after->x > end);
    after = skyline.erase(skyline.begin() + best, after);
    if (rest) after = skyline.insert(after, {end, y});
    skyline.insert(after, {x, bestY + height});
  }
  return leftOut;
}

Rectangle RectanglePacker::get(int id) const { return placed_.at(id); }

}  // namespace runtime
