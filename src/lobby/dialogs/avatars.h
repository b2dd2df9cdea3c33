// Players' pictures, by address: one from the net, one that ships with the game ("default://elf.png"), or
// none.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "lobby/dialogs/view.h"
#include "runtime/picture.h"

namespace lobby {

// Gets the finished picture, at once or later. One that is missing or broken becomes the default one.
using AvatarCallback = std::function<void(const runtime::PicturePtr& picture)>;

// 200 by 200, with the icon of the player's login platform in its corner. Named "wg_avatar".
std::shared_ptr<runtime::DisplayObject> createTriangleAvatarWidget(Gui& gui, const std::string& url,
                                                                   std::uint32_t loginplatform,
                                                                   bool mirror = false,
                                                                   const AvatarCallback& on_load = {});
std::shared_ptr<runtime::DisplayObject> createSquareAvatarWidget(Gui& gui, const std::string& url,
                                                                 double width, double height,
                                                                 const AvatarCallback& on_load = {});

}  // namespace lobby
