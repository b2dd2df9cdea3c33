// Replays of finished duels.
#pragma once

#include <filesystem>
#include <string>

#include "lobby/battles/battle_data.h"
#include "runtime/record.h"

namespace lobby {

class Client;

// Converts the server's record of a duel to the form that the battle module reads. Fields that already have
// this form are left unchanged. If the record is broken, throws an error that says what is wrong.
runtime::RecordPtr parseAndPrepareDuelForReplay(const AllItemsDatabase& items, const std::string& uuid,
                                                const std::string& duel_json);
// Returns the battle that plays this record. Throws an error if it is broken.
BattleData replayOf(const AllItemsDatabase& items, const runtime::RecordPtr& replay_content);

// Plays a record that `parseAndPrepareDuelForReplay` has returned. Throws an error if it is broken.
void launchReplay(Client& client, const runtime::RecordPtr& replay_content);
// Plays a replay from a file, which may also contain the server's whole answer. A broken file is only logged.
void launchReplay(Client& client, const std::filesystem::path& file);

}  // namespace lobby
