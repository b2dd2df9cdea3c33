// Name plates and avatars of both players, which the lobby draws for a battle.
#pragma once

#include <string>

#include "runtime/picture.h"
#include "runtime/typeface.h"

namespace host {

// The opponent's pictures are mirrored, because the battle shows that whole side mirrored.
enum class Side { player, opponent };
runtime::PicturePtr drawNamePlate(const runtime::Typeface& typeface, const std::string& name, Side side);
runtime::PicturePtr drawAvatar(const runtime::Picture& portrait, Side side);

}  // namespace host
