// The lobby signs the commands of duels and the results of raids, so that the game server can reject those
// that were garbled or forged.
#pragma once

#include <string>
#include <vector>

#include "runtime/record.h"

namespace core {

// Depends on the order of the values, which are strings, numbers, booleans or nulls. The salt of the duel or
// raid comes last.
std::string calcSignature(const std::vector<runtime::Record>& values);

}  // namespace core
