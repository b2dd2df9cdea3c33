// Loads pictures from the net, each address only once for all views that show its picture.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <string>

#include "gui/image_loader_widget.h"

namespace gui {

class ImageLoaderCache {
 public:
  ImageLoaderCache(runtime::Application& application, runtime::HttpClient& client)
      : application_(application), client_(client) {}

  using Widget = std::shared_ptr<ImageLoaderWidget>;
  // Returns a widget that shows the picture as soon as it has loaded. Until then it shows a progress wheel of
  // this size, or nothing if the diameter is 0.
  Widget GetInstance(const std::string& imageUrl, double width, double height, double wheelOuterDiameter = 0,
                     double wheelInnerDiameter = 0);
  // Adds a picture, which then stays cached.
  void PrecacheImage(const std::string& imageUrl, const runtime::PicturePtr& picture);

  // Sizes of avatars. A profile has a separate address for each size, but any of them may be missing.
  enum AvatarSize { AVATAR_SMALL_SIZE, AVATAR_NORMAL_SIZE, AVATAR_BIG_SIZE };
  using AvatarAddresses = std::array<std::string, 3>;
  // Like `GetInstance`, for the picture of a player. If there is none, the widget shows the default avatar.
  Widget GetAvatarInstance(const AvatarAddresses& addresses, double width, double height,
                           double wheelOuterDiameter, double wheelInnerDiameter, AvatarSize size);

  std::string defaultAvatarUrl;  // for profiles without a picture, or whose picture can't be loaded

 private:
  struct Entry {
    std::string url;
    std::shared_ptr<RemotePicture> picture;
  };
  std::shared_ptr<RemotePicture> findOrLoad(const std::string& url);
  const std::string& avatarAddress(const AvatarAddresses& addresses, AvatarSize size) const;

  runtime::Application& application_;
  runtime::HttpClient& client_;
  std::deque<Entry> cache_;  // the oldest entry first
  std::map<std::string, std::shared_ptr<RemotePicture>> precache_;
};

}  // namespace gui
