// Name plates and avatars of both players, which the lobby draws for a battle.
#pragma once

#include <string>

#include "runtime/picture.h"
#include "runtime/typeface.h"

namespace host {

// Set `mirrored` for the opponent, because the battle shows that whole side mirrored.
runtime::PicturePtr drawNamePlate(const runtime::Typeface& typeface, const std::string& name, bool mirrored);
runtime::PicturePtr drawAvatar(const runtime::Picture& portrait, bool mirrored);

}  // namespace host
