// What the game server tells a player who logs in.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

// `file` is assets/data/server.json. A player has the records "user" and "session"; what his session doesn't
// say, the file's own says. One without "reg_date" registered "age_days" ago; the file's players are such.
// With a packed config the other records come compressed, too, as a server far away sends them.
runtime::Record loginRecord(const runtime::Record& file, const runtime::Record& player,
                            const std::string& qvuid, double unixTime, const std::string& packedConfig = "");
std::string packedConfig(const runtime::Record& file);  // the same for everybody

// One of the file's players. What one that is "like" another doesn't say himself, that other one says.
runtime::Record modelPlayer(const runtime::Record& file, const std::string& name);
runtime::Record modelWithoutClan(const runtime::Record& file, const std::string& name);  // without his clan

// Dates stand in the file as {"days_ago": 30}, so that they never grow old.
void setDates(runtime::Record& record, double unixTime);

}  // namespace server
