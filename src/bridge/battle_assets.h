// The assets that a battle loads before it begins.
#pragma once

#include <memory>

#include "runtime/assets.h"

namespace bridge {

// The lobby passes the same object to every battle: the first battle loads everything, later ones start at
// once. To free the memory, clear it between two battles.
struct BattleAssets {
  std::shared_ptr<runtime::Assets> files;                   // null: not loaded yet
  std::shared_ptr<const runtime::TextureAtlas> unitAtlas;   // also for weapons
  std::shared_ptr<const runtime::TextureAtlas> spellAtlas;  // also for special cards
};

// Creates the object for `BattleAssets::files`. This mustn't be done in the battle module, because the module
// is unloaded after each battle and the assets aren't.
std::shared_ptr<runtime::Assets> makeAssets(runtime::Application& application, bool mipmaps);

}  // namespace bridge
