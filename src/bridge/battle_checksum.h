// Tells whether two games play the same battle.
#pragma once

namespace bridge {

// A checksum of everything that decides the course of a duel: cards, boards, and the code of battles. Only
// players whose games have the same checksum can meet. Unlike StaticConfig::GAMEPLAY_VERSION, nobody has to
// change it. It is the same on all systems, and never 0, which stands for older games that don't have it.
[[gnu::visibility("hidden")]] int battleChecksum();

}  // namespace bridge
