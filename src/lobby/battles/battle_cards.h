// What a deck brings into a battle: the levels of its cards, and the hand with which its side begins.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "lobby/battles/battle_data.h"
#include "lobby/rules/deck_preset.h"
#include "runtime/prng.h"

namespace lobby {

// Returns the levels that the deck's cards have in the player's collection. Black cards have level 1, and
// golden ones none. The server calls levels "grinds".
CardLevels extract_server_grinds(const GameSession& session, const DeckPreset& deck);

constexpr std::size_t hand_size = 6;
// Draws a hand of three or four units; the other cards are spells and weapons. Cards are only repeated if the
// deck has fewer than four different units, or fewer than four different other cards.
std::vector<std::string> form_hand(const DeckPreset& deck, runtime::PRNG& chance);

}  // namespace lobby
