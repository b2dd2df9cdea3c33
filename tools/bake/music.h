// From a score in art/music to a piece of music.
#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <vector>

#include "recipes.h"

// Instruments play parts, one after the other. Times are in seconds, those of notes in beats.
struct Score {
  struct Instrument {
    std::vector<SoundRecipe::Partial> partials;  // a held note fades only in ring, after its length
    double attack = 0.004, ring = 1, level = 1;
    double pan = 0;     // from -1, left, to 1
    double breath = 0;  // noise at the note's pitch
    bool holds = false;
  };
  struct Note {
    size_t instrument;
    double at, length, pitch;
  };
  double tempo = 80;  // beats a minute
  double beats = 0;
  double tail = 1;   // seconds in which the last notes fade, before it begins again
  std::vector<Instrument> instruments;
  std::vector<Note> notes;
};

// Throws one error that lists every fault, such as wrong notes and voices of a part that end apart.
Score readScore(const std::filesystem::path& file);

// Left and right. It sets in from silence and rings out into it, up to the next beat.
using Stereo = std::array<std::vector<float>, 2>;
Stereo playScore(const Score& score);

void writeMusic(const Stereo& music, const std::filesystem::path& file);
