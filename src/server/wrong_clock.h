// Corrects times that players' records contain because the system clock was ahead when they were saved.
// Otherwise a mine would stay busy, or a player's game clock stand still, until a date that may be years
// away.
#pragma once

#include "runtime/record.h"

namespace server {

// Whether a waiting time can't end so late. Both times are on the player's game clock.
bool isWaitTooLong(double end, double now);
// Resets the starts and ends of waiting times that can't be right. `user` is that part of a player's record.
void resetImpossibleWaits(runtime::Record& user, double now);
// If the last login is in the future, the clock was ahead, so all waiting times end earlier by the
// difference.
void shortenWaits(runtime::Record& user, double now);

// Moves a registration in the future to the present, because the player's game clock, which begins with it,
// would stand still until then. Returns false if the record is right, or if the present time is unknown.
bool correctRegistration(runtime::Record& player, double unixTime);

}  // namespace server
