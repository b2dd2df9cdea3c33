// The lobby signs the commands of duels and the results of raids, so that the game server can reject those
// that were garbled or forged.
#pragma once

#include <string>
#include <vector>

#include "runtime/record.h"

namespace core {

// Returns the signature of the values, which are strings, numbers, booleans or nulls. Their order matters:
// the salt of the duel or raid has to be the last one.
std::string calcSignature(const std::vector<runtime::Record>& values);

}  // namespace core
