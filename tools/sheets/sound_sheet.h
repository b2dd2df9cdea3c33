// Sounds and music as they can be seen.
#pragma once

#include <filesystem>
#include <vector>

#include "canvas.h"

// Each as a waveform and a spectrum, with its loudness: that of its loudest twentieth of a second, of music
// its loudest second, without the deep tones that small speakers pass over.
void drawSounds(Canvas& sheet, const std::vector<std::filesystem::path>& sounds);
void drawMusic(Canvas& sheet, const std::vector<std::filesystem::path>& pieces);

constexpr int soundsPerRow = 6, soundWidth = 300, soundHeight = 110, pieceHeight = 150;
