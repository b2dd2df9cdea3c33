#include "gui/image_loader_cache.h"

#include <algorithm>

namespace gui {

std::shared_ptr<RemotePicture> ImageLoaderCache::findOrLoad(const std::string& url) {
  const auto precached = precache_.find(url);
  if (precached != precache_.end()) return precached->second;
  const auto cached = std::ranges::find(cache_, url, &Entry::url);
  if (cached != cache_.end()) return cached->picture;

  constexpr std::size_t mostEntries = 31;
  // Widgets that show the removed picture keep it.
  if (cache_.size() == mostEntries) cache_.pop_front();
  cache_.push_back({url, std::make_shared<RemotePicture>(application_, client_, url)});
  return cache_.back().picture;
}

ImageLoaderCache::Widget ImageLoaderCache::GetInstance(const std::string& image_url, double width,
                                                       double height, double wheel_outer_diameter,
                                                       double wheel_inner_diameter) {
  return std::make_shared<ImageLoaderWidget>(application_, findOrLoad(image_url),
                                             runtime::Point{width, height}, wheel_outer_diameter,
                                             wheel_inner_diameter);
}

void ImageLoaderCache::PrecacheImage(const std::string& image_url, runtime::PicturePtr picture) {
  precache_[image_url] = std::make_shared<RemotePicture>(application_, client_, std::move(picture));
}

// Returns the address for this size, otherwise that of any other size or of the default avatar.
const std::string& ImageLoaderCache::avatarAddress(const AvatarAddresses& addresses, AvatarSize size) const {
  if (!addresses[size].empty()) return addresses[size];
  const auto otherSize =
      std::ranges::find_if(addresses, [](const std::string& address) { return !address.empty(); });
  return otherSize == addresses.end() ? default_avatar_url : *otherSize;
}

ImageLoaderCache::Widget ImageLoaderCache::GetAvatarInstance(const AvatarAddresses& addresses, double width,
                                                             double height, double wheel_outer_diameter,
                                                             double wheel_inner_diameter, AvatarSize size) {
  const Widget avatar =
      GetInstance(avatarAddress(addresses, size), width, height, wheel_outer_diameter, wheel_inner_diameter);
  // The widget outlives this callback, which is called only once. A default that fails isn't loaded again.
  avatar->onLoad([this, &widget = *avatar](const runtime::PicturePtr& picture) {
    const bool hasFailed = picture == nullptr;
    if (hasFailed && !default_avatar_url.empty()) widget.load(findOrLoad(default_avatar_url));
  });
  return avatar;
}

}  // namespace gui
