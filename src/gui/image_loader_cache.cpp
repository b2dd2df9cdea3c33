#include "gui/image_loader_cache.h"

#include <algorithm>

namespace gui {

// Returns the picture of this address. If it isn't cached, begins to load it.
std::shared_ptr<RemotePicture> ImageLoaderCache::findOrLoad(const std::string& url) {
  const auto precached = precache_.find(url);
  if (precached != precache_.end()) return precached->second;
  const auto cached = std::ranges::find(cache_, url, &Entry::url);
  if (cached != cache_.end()) return cached->picture;

  constexpr std::size_t mostEntries = 31;
  const bool isFull = cache_.size() == mostEntries;
  if (isFull) cache_.pop_front();  // widgets that show the removed picture keep it
  const auto picture = std::make_shared<RemotePicture>(application_, client_, url);
  cache_.push_back({url, picture});
  return picture;
}

ImageLoaderCache::Widget ImageLoaderCache::GetInstance(const std::string& imageUrl, double width,
                                                       double height, double wheelOuterDiameter,
                                                       double wheelInnerDiameter) {
  const runtime::Point size{width, height};
  return std::make_shared<ImageLoaderWidget>(application_, findOrLoad(imageUrl), size, wheelOuterDiameter,
                                             wheelInnerDiameter);
}

void ImageLoaderCache::PrecacheImage(const std::string& imageUrl, const runtime::PicturePtr& picture) {
  precache_[imageUrl] = std::make_shared<RemotePicture>(picture);
}

// Returns the address for this size, otherwise that of any other size or of the default avatar.
const std::string& ImageLoaderCache::avatarAddress(const AvatarAddresses& addresses, AvatarSize size) const {
  if (!addresses[size].empty()) return addresses[size];
  for (const std::string& address : addresses) {
    if (!address.empty()) return address;
  }
  return defaultAvatarUrl;
}

ImageLoaderCache::Widget ImageLoaderCache::GetAvatarInstance(const AvatarAddresses& addresses, double width,
                                                             double height, double wheelOuterDiameter,
                                                             double wheelInnerDiameter, AvatarSize size) {
  const std::string& url = avatarAddress(addresses, size);
  const Widget avatar = GetInstance(url, width, height, wheelOuterDiameter, wheelInnerDiameter);
  // The widget owns this callback, so the reference to it stays valid. The callback is only called once, so a
  // default avatar that fails isn't loaded again.
  const auto showDefaultIfFailed = [this, &widget = *avatar](const runtime::PicturePtr& picture) {
    const bool hasFailed = picture == nullptr;
    if (hasFailed && !defaultAvatarUrl.empty()) widget.load(findOrLoad(defaultAvatarUrl));
  };
  avatar->onLoad(showDefaultIfFailed);
  return avatar;
}

}  // namespace gui
