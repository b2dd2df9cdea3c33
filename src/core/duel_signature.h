// Both the lobby and the game server sign a duel's commands, to find those that were garbled or forged.
#pragma once

#include <string>
#include <vector>

#include "runtime/record.h"

namespace core {

// The values are strings, numbers, booleans and nulls, in this order: first the duel's id, last its salt.
std::string calcSignature(const std::vector<runtime::Record>& values);

}  // namespace core
