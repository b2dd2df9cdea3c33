// server.json's model players, such as "rich". New players begin as copies of one, and tests play as others.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

// All these functions get the contents of server.json as `file`.

// Returns a model player, with the record of its clan.
runtime::Record modelPlayer(const runtime::Record& file, const std::string& name);
// The same without the clan. If the model is "like" another one, it has all values of that one except for its
// own: {"like": "rich", "session": {"superuser": "1"}} is the model "rich" as a superuser.
runtime::Record modelMergedWithBase(const runtime::Record& file, const std::string& name);
// Returns the record of a player who registers now, and begins like this model.
runtime::Record newPlayerLike(const runtime::Record& file, const std::string& model, double unixTime);

// Replaces relative dates such as {"days_ago": 30} by Unix times. With relative dates the file never gets
// old.
void replaceRelativeDates(runtime::Record& record, double unixTime);

}  // namespace server
