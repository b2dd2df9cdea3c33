// Draws sounds and music as waveforms and spectra.
#pragma once

#include <filesystem>
#include <vector>

#include "canvas.h"

// Draws a waveform and a spectrum of each file, and prints its loudness: that of the loudest twentieth of a
// second of a sound, or of the loudest second of music. Low frequencies don't count, since small speakers
// can't play them.
void drawSounds(Canvas& sheet, const std::vector<std::filesystem::path>& sounds);
void drawMusic(Canvas& sheet, const std::vector<std::filesystem::path>& pieces);

constexpr int soundsPerRow = 6;
constexpr int soundWidth = 300;
constexpr int soundHeight = 110;
constexpr int pieceHeight = 150;
