// The two functions by which the lobby opens and closes a battle in the battle module.
#pragma once

#include "bridge/battle_assets.h"
#include "bridge/lobby_connection.h"
#include "runtime/application.h"

namespace bridge {

// A checksum of the headers that lobby and module share. It differs if the two were built with different
// headers.
[[gnu::visibility("hidden")]] int battleInterfaceVersion();

inline constexpr const char* battleModuleName = "battle";

// Starts a battle in the display container. Returns a handle to it, or null if the module was built with
// other headers. Lobby, session and assets must exist until the end of the turn in which the battle is
// destroyed.
using CreateBattle = void*(int interfaceVersion, runtime::Application&, runtime::Container& display,
                           LobbyConnection& lobby, const Session& session, BattleAssets& assets);
// Destroys a battle. The lobby may call this while it handles any command of the battle, which then sends no
// more commands. The module can be closed in the same turn, see runtime::Module.
using DestroyBattle = void(void* battle);

inline constexpr const char* createBattleName = "createBattle";
inline constexpr const char* destroyBattleName = "destroyBattle";

}  // namespace bridge
