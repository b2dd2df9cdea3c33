// The two functions by which the lobby opens and closes a battle in the battle module.
#pragma once

#include "bridge/lobby_connection.h"
#include "runtime/application.h"

namespace bridge {

inline constexpr int battleInterfaceVersion = 1;
inline constexpr const char* battleModuleName = "battle";

// Starts a battle in the display container and gives a handle to it, or none for another version.
// Session and lobby must outlive the battle.
using CreateBattle = void*(int interfaceVersion, runtime::Application&, runtime::Container& display,
                           LobbyConnection& lobby, const Session& session);
// May be called inside any command of the battle itself. The module can be closed after the turn in which the
// battle was destroyed.
using DestroyBattle = void(void* battle);

inline constexpr const char* createBattleName = "createBattle";
inline constexpr const char* destroyBattleName = "destroyBattle";

}  // namespace bridge
