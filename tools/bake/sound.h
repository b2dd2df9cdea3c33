// From a recipe to a sound file.
#pragma once

#include <filesystem>
#include <vector>

#include "recipes.h"

constexpr int SAMPLE_RATE = 44100;

// Plays a recipe: all sounds come out equally loud, with peaks of at most -8 dB.
std::vector<float> makeSound(const SoundRecipe& recipe);

// As 16-bit mono WAV.
void writeSound(const std::vector<float>& samples, const std::filesystem::path& file);
