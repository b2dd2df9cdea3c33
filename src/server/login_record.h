// The record that players get when they log in: their own data, and the configuration of the game, which is
// the same for all. Its parts are JSON texts. Remote servers compress them; clients understand both.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

// `file` is assets/data/server.json. `player` has the records "user" and "session"; values missing in its
// session are taken from the file's "session". If "reg_date" is missing, as in the file's model players, the
// player registered "age_days" ago.
runtime::Record loginRecord(const runtime::Record& file, const runtime::Record& player,
                            const std::string& qvuid, double unixTime);

// The same with compressed parts. `packedConfig` is the result of `packConfig`, which is slow, and only
// needed once for all players.
runtime::Record packedLoginRecord(const runtime::Record& file, const runtime::Record& player,
                                  const std::string& qvuid, double unixTime, const std::string& packedConfig);
std::string packConfig(const runtime::Record& file);

}  // namespace server
