// The list of sounds, art/sounds/recipes.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

// A sound is made of layers: struck bodies and noise. Times are in seconds.
struct SoundRecipe {
  struct Partial {
    double pitchRatio, strength, ringingRatio;  // relative to pitch, loudness and ringing time of the body
  };
  struct Layer {
    std::vector<Partial> partials;  // the tones of a struck body; empty if the layer is noise
    double start = 0;
    double pitch = 440, endPitch = 440;
    double bandwidth = 1;                            // of noise, in octaves
    double attack = 0, hold = 0, ringingTime = 0.1;  // times to rise, to stay, and to fade to a hundredth
    double level = 1;
    int times = 1;              // how many times the layer is played, at random moments
    double period = 0;          // in which these moments are, from `start` on
    double pitchVariation = 0;  // random change of the pitch, by at most this many octaves
  };

  std::string name;
  std::string folder;  // below build/assets
  double length = 0;
  double volume = 1;  // relative to the common loudness
  int takes = 1;      // variants of a frequent sound, which the game plays in turn
  std::vector<Layer> layers;
  std::string cacheKey;  // the recipe's source; the sound is made again when this text changes
};

// Reads the three numbers of a partial, such as "1.5:0.3:0.8"; throws if the word is malformed.
SoundRecipe::Partial readPartial(const std::string& word);
double readNumber(const std::string& word);  // throws if the word is no number

// Reads art/sounds/recipes. Throws one error that lists every fault.
std::vector<SoundRecipe> readRecipes(const std::filesystem::path& file);
