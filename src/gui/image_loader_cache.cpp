#include "gui/image_loader_cache.h"

#include <algorithm>

namespace gui {

std::shared_ptr<RemotePicture> ImageLoaderCache::find(const std::string& url) {
  constexpr std::size_t mostEntries = 31;
  if (const auto known = precache_.find(url); known != precache_.end()) return known->second;
  const auto known = std::ranges::find(cache_, url, &Entry::url);
  if (known != cache_.end()) return known->picture;
  // Widgets that show the removed picture keep it.
  if (cache_.size() == mostEntries) cache_.pop_front();
  cache_.push_back({url, std::make_shared<RemotePicture>(application_, client_, url)});
  return cache_.back().picture;
}

ImageLoaderCache::Widget ImageLoaderCache::GetInstance(const std::string& image_url, double width,
                                                       double height, double wheel_outer_diameter,
                                                       double wheel_inner_diameter) {
  return std::make_shared<ImageLoaderWidget>(application_, find(image_url), runtime::Point{width, height},
                                             wheel_outer_diameter, wheel_inner_diameter);
}

void ImageLoaderCache::PrecacheImage(const std::string& image_url, runtime::PicturePtr picture) {
  precache_[image_url] = std::make_shared<RemotePicture>(application_, client_, std::move(picture));
}

ImageLoaderCache::Widget ImageLoaderCache::GetAvatarInstance(const AvatarAddresses& addresses, double width,
                                                             double height, double wheel_outer_diameter,
                                                             double wheel_inner_diameter, AvatarSize size) {
  const std::string* url = &addresses[size];
  if (url->empty()) {
    const auto any = std::ranges::find_if(addresses, [](const std::string& each) { return !each.empty(); });
    url = any == addresses.end() ? &default_avatar_url : &*any;
  }
  const Widget avatar = GetInstance(*url, width, height, wheel_outer_diameter, wheel_inner_diameter);
  avatar->onLoad([this, &shown = *avatar](const runtime::PicturePtr& picture) {
    if (!picture && !default_avatar_url.empty()) shown.load(find(default_avatar_url));
  });
  return avatar;
}

}  // namespace gui
