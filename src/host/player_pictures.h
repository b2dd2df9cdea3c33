// The pictures of the two players that the lobby draws for a battle.
#pragma once

#include <string>

#include "runtime/bitmap_font.h"
#include "runtime/picture.h"

namespace host {

// The opponent's are mirrored: the battle shows that side mirrored as a whole.
runtime::PicturePtr drawNamePlate(const runtime::BitmapFont& font, const std::string& name, bool mirrored);
runtime::PicturePtr drawAvatar(const runtime::Picture& portrait, bool mirrored);

}  // namespace host
