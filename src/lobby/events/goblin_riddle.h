// A goblin's riddle, from the question to the prize for the correct answer.
#pragma once

#include <cstdint>
#include <vector>

#include "lobby/dialogs/dialog_riddle.h"
#include "runtime/log.h"
#include "runtime/prng.h"
#include "runtime/record.h"

namespace lobby {

class Client;

// Reads the riddles of one language. Broken ones are left out and logged.
std::vector<Riddle> readRiddles(const runtime::Record& list, runtime::Log& log);

// Asks the player the riddle. `element` is that of the goblin, and of the card whose shards can be won. `rng`
// shuffles the answers.
void showGoblinRiddle(Client& client, std::uint32_t element, const Riddle& riddle, runtime::PRNG& rng);

}  // namespace lobby
