// The pictures of the two players that the lobby draws for a battle.
#pragma once

#include <string>

#include "runtime/picture.h"
#include "runtime/typeface.h"

namespace host {

// The opponent's are mirrored: the battle shows that side mirrored as a whole.
runtime::PicturePtr drawNamePlate(const runtime::Typeface& typeface, const std::string& name, bool mirrored);
runtime::PicturePtr drawAvatar(const runtime::Picture& portrait, bool mirrored);

}  // namespace host
