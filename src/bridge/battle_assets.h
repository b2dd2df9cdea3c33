// What a battle loads before it begins.
#pragma once

#include <memory>

#include "runtime/assets.h"

namespace bridge {

// The lobby keeps one and passes it to every battle: the first fills it, the others begin at once. Whoever
// wants the memory back empties it between two battles.
struct BattleAssets {
  std::shared_ptr<runtime::Assets> files;  // none: not loaded yet
  std::shared_ptr<const runtime::TextureAtlas> atlasCardsUW, atlasCardsDC;
};

// Made here and not in the battle module, which is gone after each battle.
std::shared_ptr<runtime::Assets> makeAssets(runtime::Application& application, bool mipmaps);

}  // namespace bridge
