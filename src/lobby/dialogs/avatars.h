// Players' pictures, by address: from the internet, from the game's own files ("default://elf.png"), or empty
// for the default picture.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "lobby/dialogs/view.h"
#include "runtime/picture.h"

namespace lobby {

// Called with the finished picture, immediately or later. If the player's picture is missing or broken, this
// is the default picture.
using AvatarCallback = std::function<void(const runtime::PicturePtr& picture)>;

// Creates a widget named "wg_avatar", 200 by 200, with the icon of the player's login platform in its corner.
//
// `mirror` is for the opponent in a battle, which mirrors the whole avatar. Photos and icons are mirrored in
// advance, so that they look as usual there. The game's own portraits aren't, so they face the other way.
std::shared_ptr<runtime::DisplayObject> createTriangleAvatarWidget(Gui& gui, const std::string& url,
                                                                   std::uint32_t loginplatform,
                                                                   bool mirror = false,
                                                                   const AvatarCallback& on_load = {});
// Creates a widget named "wg_avatar" that shows the player's whole picture, without an icon.
std::shared_ptr<runtime::DisplayObject> createSquareAvatarWidget(Gui& gui, const std::string& url,
                                                                 double width, double height,
                                                                 const AvatarCallback& on_load = {});

}  // namespace lobby
