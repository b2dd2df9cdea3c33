// Makes music from the scores in art/music.
#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <vector>

#include "recipes.h"

// A piece of music. Its parts are played one after the other, each by several instruments. Times are in
// seconds, but those of notes in beats.
struct Score {
  struct Instrument {
    // The instrument's overtones. If `holds` is set, they only fade after the length of the note.
    std::vector<SoundRecipe::Partial> partials;
    double attack = 0.004, ring = 1, level = 1;
    double pan = 0;      // position from -1 (left) to 1 (right)
    double octave = 0;   // octaves by which it sounds higher than written
    double breath = 0;   // amount of noise at the note's pitch
    double pick = 0;     // strength of the knock of a finger or hammer when a note begins
    double vibrato = 0;  // depth in cents, reached about half a second after the note begins
    bool holds = false;
  };
  struct Note {
    size_t instrument;
    double at, length, pitch;
  };
  double tempo = 80;  // beats a minute
  double beats = 0;
  double room = 0.2;    // amount of reverberation
  double loudness = 0;  // relative to other pieces, in dB
  std::vector<Instrument> instruments;
  std::vector<Note> notes;
};

// Throws one error that lists every fault, such as wrong notes and voices that don't fit into their part.
Score readScore(const std::filesystem::path& file);

// Left and right channel. What rings at the end continues at the beginning, so that the music can repeat.
using Stereo = std::array<std::vector<float>, 2>;
Stereo playScore(const Score& score);

void writeMusic(const Stereo& music, const std::filesystem::path& file);
