// Makes sound files from recipes.
#pragma once

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <numbers>
#include <vector>

#include "recipes.h"

constexpr int SAMPLE_RATE = 44100;
constexpr double SAMPLE_TIME = 1.0 / SAMPLE_RATE;  // time between two samples, in seconds
constexpr double TURN = 2 * std::numbers::pi;

// Plays a recipe. All sounds are made equally loud, with peaks of at most -2 dB, before the recipe's volume
// is applied. Each take is a little higher or lower than the first.
std::vector<float> makeSound(const SoundRecipe& recipe, int take = 0);

// Writes a 16-bit mono WAV file.
void writeSound(const std::vector<float>& samples, const std::filesystem::path& file);

// The loudness of the loudest section of this length, without the low frequencies that small speakers and
// ears barely notice.
template <class Sample>
double loudness(const std::vector<Sample>& samples, double seconds = 0.05) {
  const auto window = static_cast<std::size_t>(SAMPLE_RATE * seconds);  // length of the section, in samples
  const double highPass = std::exp(-TURN * 200 / SAMPLE_RATE);          // weakens frequencies below 200 Hz
  double previousSample = 0;
  double filtered = 0;  // the current sample without low frequencies
  std::vector<double> squares(samples.size());
  double sumInWindow = 0;  // of the squares in the section that ends at the current sample
  double loudest = 0;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    filtered = highPass * (filtered + samples[i] - previousSample);
    previousSample = samples[i];
    squares[i] = filtered * filtered;
    sumInWindow += squares[i] - (i >= window ? squares[i - window] : 0);
    loudest = std::max(loudest, sumInWindow / static_cast<double>(window));
  }
  return std::sqrt(loudest);
}
