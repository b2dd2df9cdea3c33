// Converts old databases, which have no table of clans: each member's record contains its own copy of the
// clan.
#pragma once

#include <map>
#include <string>

#include "runtime/record.h"

namespace server {

class Database;

// Removes the copies from the players' records, and returns a record for each clan, by `Clan::keyOf` its tag.
// It is made from the first member's copy.
std::map<std::string, runtime::Record> moveClansOutOfPlayers(Database& database, double unixTime);

}  // namespace server
