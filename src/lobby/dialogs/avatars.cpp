#include "lobby/dialogs/avatars.h"

#include <filesystem>

#include "gui/gui.h"
#include "platform/static_config.h"
#include "runtime/image.h"

namespace lobby {

using runtime::Picture;
using runtime::PicturePtr;

static constexpr char name[] = "wg_avatar", packaged[] = "default://";
static constexpr int size = 200, iconSize = 39, iconMargin = 4;

static PicturePtr pictureOf(Gui& gui, const std::string& picture) {
  const runtime::TexturePtr texture = gui.picture(picture);
  return texture ? texture->picture() : nullptr;
}

// Null if there is no such file. The address may come from another player, so only plain file names are
// accepted, no paths.
static PicturePtr loadPackaged(Gui& gui, const std::string& folder, const std::string& file) {
  if (file != std::filesystem::path(file).filename()) return nullptr;
  try {
    return Picture::load(gui.application.file(folder + "/" + file));
  } catch (const std::runtime_error& error) {
    gui.application.log.once(error.what());
    return nullptr;
  }
}

static std::shared_ptr<runtime::Image> show(const PicturePtr& picture, double width, double height) {
  const auto image =
      std::make_shared<runtime::Image>(picture ? std::make_shared<runtime::Texture>(picture) : nullptr);
  image->name = name;
  image->hitByPixels = true;
  image->setWidth(width);
  image->setHeight(height);
  return image;
}

// Adds a dark glow and a shadow, so that the avatar stands out from whatever is below it
static PicturePtr withShadow(const Picture& avatar) {
  constexpr int blur = 4, fall = 3;
  const auto soft = avatar.scaled(size / blur, size / blur)->scaled(size, size);
  // Turns the copy into a black silhouette with half of the avatar's opacity.
  for (int i = 0; i < size * size; ++i) soft->pixels()[i] = (soft->pixels()[i] >> 25) << 24;
  const auto shaded = std::make_shared<Picture>(size, size);
  shaded->draw(*soft, fall, fall);
  shaded->draw(*soft, 0, 0);
  shaded->draw(avatar, 0, 0);
  return shaded;
}

// Cuts a photo to the shape of the default picture. Only its middle is scaled, since other players' photos
// may be extremely wide or high.
static PicturePtr cut(const Picture& photo, const PicturePtr& shape) {
  const int side = std::min(photo.width(), photo.height());
  Picture middle(side, side);
  middle.copy(photo, (side - photo.width()) / 2, (side - photo.height()) / 2);
  const PicturePtr avatar = middle.scaled(size, size);
  if (!shape) return avatar;
  const auto mask = shape->scaled(size, size);
  for (int i = 0; i < size * size; ++i) {
    Picture::Pixel& pixel = avatar->pixels()[i];
    pixel = (pixel & 0xFFFFFF) | ((pixel >> 24) * (mask->pixels()[i] >> 24) / 255) << 24;
  }
  return withShadow(*avatar);
}

static PicturePtr withIcon(Gui& gui, const PicturePtr& avatar, std::uint32_t loginplatform, bool mirrored) {
  const PicturePtr icon =
      pictureOf(gui, std::string(platform::StaticConfig::loginplatformIcon(loginplatform)));
  if (!icon) return avatar;
  const auto marked = std::make_shared<Picture>(*avatar);
  const PicturePtr fitted = icon->scaled(iconSize, iconSize);
  marked->draw(mirrored ? *fitted->mirrored() : *fitted, iconMargin, iconMargin);
  return marked;
}

std::shared_ptr<runtime::DisplayObject> createTriangleAvatarWidget(Gui& gui, const std::string& url,
                                                                   std::uint32_t loginplatform, bool mirror,
                                                                   const AvatarCallback& on_load) {
  const auto tell = [on_load](const PicturePtr& picture) {
    if (on_load) on_load(picture);
  };
  const auto unknown = [&gui]() -> PicturePtr {  // a function, so that the picture is only scaled if needed
    const PicturePtr drawn = pictureOf(gui, "asset_bm_avatar_unknown");
    return drawn ? drawn->scaled(size, size) : nullptr;
  };
  if (url.empty() || url.starts_with(packaged)) {
    PicturePtr avatar =
        url.empty() ? nullptr : loadPackaged(gui, "default_avatars", url.substr(sizeof packaged - 1));
    avatar = avatar ? withIcon(gui, avatar, loginplatform, mirror) : unknown();
    tell(avatar);
    return show(avatar, size, size);
  }

  const auto widget = std::make_shared<runtime::Container>();
  widget->name = name;
  const auto loader = gui.images.GetInstance(url, size, size, 25, 15);
  widget->addChild(loader);
  std::weak_ptr<runtime::Container> place = widget;
  loader->onLoad([=, &gui](const PicturePtr& photo) {
    PicturePtr avatar = unknown();
    if (photo) {
      avatar = cut(*photo, avatar);
      avatar = withIcon(gui, mirror ? avatar->mirrored() : avatar, loginplatform, mirror);
    }
    if (const auto shown = place.lock()) {
      gui.application.release(shown->numChildren() > 0 ? shown->childAt(0).shared_from_this() : nullptr);
      shown->removeChildren();
      shown->addChild(show(avatar, size, size));
    }
    tell(avatar);
  });
  return widget;
}

std::shared_ptr<runtime::DisplayObject> createSquareAvatarWidget(Gui& gui, const std::string& url,
                                                                 double width, double height,
                                                                 const AvatarCallback& on_load) {
  const auto tell = [on_load](const PicturePtr& picture) {
    if (on_load) on_load(picture);
  };
  const PicturePtr unknown = pictureOf(gui, "asset_gui_default_avatar_png");
  if (url.empty() || url.starts_with(packaged)) {
    PicturePtr avatar =
        url.empty() ? nullptr : loadPackaged(gui, "square_avatars", url.substr(sizeof packaged - 1));
    if (!avatar) avatar = unknown;
    tell(avatar);
    return show(avatar, width, height);
  }
  const auto loader =
      gui.images.GetAvatarInstance({url}, width, height, 30, 20, ImageLoaderCache::AVATAR_SMALL_SIZE);
  loader->name = name;
  loader->onLoad([=](const PicturePtr& photo) { tell(photo ? photo : unknown); });
  return loader;
}

}  // namespace lobby
