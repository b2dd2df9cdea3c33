// Both the lobby and the game server sign a duel's commands, to find those that were garbled or forged.
#pragma once

#include <string>
#include <vector>

#include "runtime/record.h"

namespace core {

// Over texts, numbers, booleans and nulls, in their order. The duel's id comes first and its salt last.
std::string calcSignature(const std::vector<runtime::Record>& values);

}  // namespace core
