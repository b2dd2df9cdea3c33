// The record that players get when they log in
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

// `file` is assets/data/server.json. `player` has the records "user" and "session"; values missing in its
// session are taken from the file's "session". If "reg_date" is missing, as in the file's model players, the
// player registered "age_days" ago. If `packedConfig` is given, the other records are compressed, too, as
// remote servers send them.
runtime::Record loginRecord(const runtime::Record& file, const runtime::Record& player,
                            const std::string& qvuid, double unixTime, const std::string& packedConfig = "");
// The compressed configuration for clients, which is the same for all players
std::string packedConfig(const runtime::Record& file);

// Returns one of the file's model players, with the record of its clan.
runtime::Record modelPlayer(const runtime::Record& file, const std::string& name);
// The same without the clan. If the model is "like" another one, it has all values of that one except for its
// own: {"like": "rich", "session": {"superuser": "1"}} is the model "rich" as a superuser.
runtime::Record modelMergedWithBase(const runtime::Record& file, const std::string& name);

// Replaces relative dates such as {"days_ago": 30} by Unix times. With relative dates the file never gets
// old.
void replaceRelativeDates(runtime::Record& record, double unixTime);

}  // namespace server
