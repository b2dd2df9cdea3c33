// Finished duels, watched again.
#pragma once

#include <filesystem>
#include <string>

#include "lobby/battles/battle_data.h"
#include "runtime/record.h"

namespace lobby {

class Client;

// Completes the server's record of a duel as the battle module reads it. What is complete stays as it is.
// Throws what names the fault of a broken one.
runtime::RecordPtr parseAndPrepareDuelForReplay(const AllItemsDatabase& items, const std::string& uuid,
                                                const std::string& duel_json);
BattleData replayOf(const AllItemsDatabase& items, const runtime::RecordPtr& replay_content);

void launchReplay(Client& client, const runtime::RecordPtr& replay_content);
// The file may hold the server's answer, too. A broken one is noted in the log.
void launchReplay(Client& client, const std::filesystem::path& file);

}  // namespace lobby
