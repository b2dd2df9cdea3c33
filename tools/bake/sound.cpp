#include "sound.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <fstream>
#include <numbers>
#include <random>

namespace {

constexpr double PEAK = 0.8;                 // highest amplitude; the game plays sounds at half volume
constexpr double LOUDNESS_OF_SOUND = 0.185;  // loudness to which the loudest twentieth of a second is scaled
constexpr double RAMP = 0.003;               // seconds in which both ends fade, to prevent clicks

using Layer = SoundRecipe::Layer;
using Samples = std::vector<double>;

class Chance {
 public:
  explicit Chance(const std::string& name) {
    std::seed_seq seed(name.begin(), name.end());
    generator_.seed(seed);
  }
  // A random number from -1 to 1, evenly distributed.
  double operator()() { return generator_() / 2147483648.0 - 1; }

 private:
  std::mt19937 generator_;
};

double envelope(const Layer& layer, double time, double ring) {
  if (time < layer.attack) return std::pow(std::sin(time / layer.attack * TURN / 4), 2);
  return std::exp(-4.6 * std::max(0.0, time - layer.attack - layer.hold) / ring);
}

// Returns a layer's pitch at a time. It glides from `pitch` to `endPitch` while the layer sounds.
double pitchAt(const Layer& layer, double time) {
  const double part = std::min(1.0, time / (layer.attack + layer.hold + layer.ring));
  return layer.pitch * std::pow(layer.endPitch / layer.pitch, part);
}

void addBody(Samples& samples, const Layer& layer, Chance& chance) {
  const size_t first = static_cast<size_t>(layer.at / STEP);
  for (const SoundRecipe::Partial& partial : layer.partials) {
    double phase = chance();
    for (size_t i = first; i < samples.size(); ++i) {
      const double time = (i - first) * STEP, pitch = pitchAt(layer, time) * partial.ratio;
      phase += pitch * STEP;
      if (pitch > SAMPLE_RATE * 0.45) break;
      samples[i] += layer.level * partial.strength * envelope(layer, time, layer.ring * partial.ring) *
                    std::sin(TURN * phase);
    }
  }
}

// A band-pass filter that may be retuned from sample to sample.
class BandPass {
 public:
  double operator()(double input, double tangent, double damping) {
    const double a = 1 / (1 + tangent * (tangent + damping)), rest = input - low_;
    const double band = a * (band_ + tangent * rest), low = low_ + tangent * band;
    band_ = 2 * band - band_;
    low_ = 2 * low - low_;
    return damping * band;
  }

 private:
  double low_ = 0, band_ = 0;
};

// Adds white noise in a frequency band that follows the layer's pitch. It is as loud as a struck body,
// however wide the band is.
void addNoise(Samples& samples, const Layer& layer, Chance& chance) {
  std::array<BandPass, 2> filters;
  const double damping = (std::exp2(layer.width) - 1) / std::sqrt(std::exp2(layer.width));
  const size_t first = static_cast<size_t>(layer.at / STEP);
  for (size_t i = first; i < samples.size(); ++i) {
    const double time = (i - first) * STEP, pitch = std::min(pitchAt(layer, time), 0.45 * SAMPLE_RATE);
    double sample = chance() * std::sqrt(SAMPLE_RATE / (pitch * damping));
    for (BandPass& filter : filters) sample = filter(sample, std::tan(pitch * STEP * TURN / 2), damping);
    samples[i] += layer.level * envelope(layer, time, layer.ring) * sample;
  }
}

// Adds the reverberation of a small panelled room: a few soft echoes that grow denser.
void addRoom(Samples& samples) {
  Samples wet(samples.size());
  for (const double delay : {0.0113, 0.0171, 0.0237, 0.0293}) {
    const size_t distance = static_cast<size_t>(delay / STEP);
    Samples line = samples;
    double soft = 0;
    for (size_t i = distance; i < line.size(); ++i) {
      soft += 0.35 * (line[i - distance] - soft);
      line[i] += 0.55 * soft;
      wet[i] += 0.55 * soft;
    }
  }
  for (size_t i = 0; i < samples.size(); ++i) samples[i] += 0.25 * wet[i];
}

// Scales the sound to the common loudness, and limits its peaks softly.
void level(Samples& samples) {
  const Samples original = samples;
  double gain = LOUDNESS_OF_SOUND / loudness(original);
  for (int round = 0; round < 8; ++round) {
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = PEAK * std::tanh(gain * original[i] / PEAK);
    gain *= LOUDNESS_OF_SOUND / loudness(samples);
  }
}

}  // namespace

std::vector<float> makeSound(const SoundRecipe& recipe, int take) {
  constexpr double pitches[] = {1, 0.95, 1.05};
  const double pitch = pitches[take % std::size(pitches)];
  Samples samples(static_cast<size_t>(recipe.length / STEP));
  Chance chance(take ? recipe.name + std::to_string(take) : recipe.name);
  for (const Layer& layer : recipe.layers)
    for (int i = 0; i < layer.times; ++i) {
      Layer one = layer;
      if (layer.times > 1) {
        one.at += layer.over * std::abs(chance());
        one.level *= 0.6 + 0.4 * chance();
      }
      const double shift = pitch * std::exp2(layer.vary * chance());
      one.pitch *= shift;
      one.endPitch *= shift;
      one.partials.empty() ? addNoise(samples, one, chance) : addBody(samples, one, chance);
    }
  addRoom(samples);
  if (loudness(samples) <= 0) throw std::runtime_error(recipe.name + ": the sound is silent");
  level(samples);

  std::vector<float> result(samples.size());
  for (size_t i = 0; i < samples.size(); ++i) {
    const double ramp = std::min({1.0, i * STEP / RAMP, (samples.size() - 1 - i) * STEP / RAMP});
    result[i] = static_cast<float>(samples[i] * ramp * recipe.volume);
  }
  return result;
}

void writeSound(const std::vector<float>& samples, const std::filesystem::path& file) {
  std::ofstream out(file, std::ios::binary);
  const auto number = [&](uint32_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) out.put(static_cast<char>(value >> 8 * i));
  };
  const uint32_t size = static_cast<uint32_t>(samples.size() * 2);
  out << "RIFF";
  number(36 + size, 4);
  out << "WAVEfmt ";
  number(16, 4);
  number(1, 2);  // uncompressed samples
  number(1, 2);  // one channel
  number(SAMPLE_RATE, 4);
  number(SAMPLE_RATE * 2, 4);
  number(2, 2);
  number(16, 2);
  out << "data";
  number(size, 4);
  for (const float sample : samples) number(static_cast<uint16_t>(std::lround(sample * 32767)), 2);
  if (!out) throw std::runtime_error(file.string() + ": can't be written");
}
