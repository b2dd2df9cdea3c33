#include "sound.h"

#include <array>
#include <cstdint>
#include <fstream>
#include <random>

namespace {

constexpr double PEAK = 0.8;                 // highest amplitude; the game plays sounds at half volume
constexpr double LOUDNESS_OF_SOUND = 0.185;  // loudness to which the loudest twentieth of a second is scaled
constexpr double FADE = 0.003;               // seconds in which both ends fade, to prevent clicks

constexpr double HIGHEST_PITCH = 0.45 * SAMPLE_RATE;  // close to the highest that samples can represent

using Layer = SoundRecipe::Layer;
using Samples = std::vector<double>;

// Random numbers, which are the same in each run
class Chance {
 public:
  explicit Chance(const std::string& seed) {
    std::seed_seq sequence(seed.begin(), seed.end());
    generator_.seed(sequence);
  }
  // A random number from -1 to 1, evenly distributed.
  double deviation() { return generator_() / 2147483648.0 - 1; }  // the generator returns 0 to 2^32 - 1

 private:
  std::mt19937 generator_;
};

// Returns a layer's strength at a time: it rises smoothly, stays at 1, and fades. Inlined, since it is called
// for each sample.
inline double strengthAt(const Layer& layer, double time, double ringingTime) {
  if (time < layer.attack) {
    const double progress = time / layer.attack;
    return std::pow(std::sin(progress * TURN / 4), 2);
  }
  const double fadingTime = std::max(0.0, time - layer.attack - layer.hold);
  return std::exp(-4.6 * fadingTime / ringingTime);  // 1 at first, and a hundredth after the ringing time
}

// Returns a layer's pitch at a time. It glides from `pitch` to `endPitch` while the layer sounds.
inline double pitchAt(const Layer& layer, double time) {
  const double duration = layer.attack + layer.hold + layer.ringingTime;
  const double progress = std::min(1.0, time / duration);
  return layer.pitch * std::pow(layer.endPitch / layer.pitch, progress);
}

// Adds the tones of a struck body, each as a sine wave.
void addBody(Samples& samples, const Layer& layer, Chance& chance) {
  const size_t first = static_cast<size_t>(layer.start / SAMPLE_TIME);
  for (const SoundRecipe::Partial& partial : layer.partials) {
    const double ringingTime = layer.ringingTime * partial.ringingRatio;
    double phase = chance.deviation();  // in turns; starts at random
    for (size_t i = first; i < samples.size(); ++i) {
      const double time = (i - first) * SAMPLE_TIME;
      const double pitch = pitchAt(layer, time) * partial.pitchRatio;
      phase += pitch * SAMPLE_TIME;
      if (pitch > HIGHEST_PITCH) break;  // samples can't represent it
      const double strength = strengthAt(layer, time, ringingTime);
      samples[i] += layer.level * partial.strength * strength * std::sin(TURN * phase);
    }
  }
}

// A band-pass filter that may be retuned from sample to sample.
class BandPass {
 public:
  // Returns the setting of the filter for this pitch, in hertz.
  static double tuningFor(double pitch) { return std::tan(pitch * SAMPLE_TIME * TURN / 2); }

  // Filters the next sample, with the formulas of a state-variable filter with trapezoidal integration.
  // `relativeWidth` is the width of the band divided by its pitch.
  double filter(double input, double tuning, double relativeWidth) {
    const double gain = 1 / (1 + tuning * (tuning + relativeWidth));
    const double band = gain * (bandState_ + tuning * (input - lowState_));  // frequencies around the pitch
    const double low = lowState_ + tuning * band;                            // those below it
    bandState_ = 2 * band - bandState_;
    lowState_ = 2 * low - lowState_;
    return relativeWidth * band;
  }

 private:
  double lowState_ = 0, bandState_ = 0;
};

// Adds white noise in a frequency band around the layer's pitch.
void addNoise(Samples& samples, const Layer& layer, Chance& chance) {
  std::array<BandPass, 2> filters;                       // the second one makes the band's limits sharper
  const double limitRatio = std::exp2(layer.bandwidth);  // the band's upper limit divided by its lower one
  const double relativeWidth = (limitRatio - 1) / std::sqrt(limitRatio);  // width / pitch in the middle
  const size_t first = static_cast<size_t>(layer.start / SAMPLE_TIME);
  for (size_t i = first; i < samples.size(); ++i) {
    const double time = (i - first) * SAMPLE_TIME;
    const double pitch = std::min(pitchAt(layer, time), HIGHEST_PITCH);
    // Wide bands contain more of the noise than narrow ones. The factor makes all of them equally loud.
    const double widthInHertz = pitch * relativeWidth;
    double sample = chance.deviation() * std::sqrt(SAMPLE_RATE / widthInHertz);
    const double tuning = BandPass::tuningFor(pitch);
    for (BandPass& bandPass : filters) sample = bandPass.filter(sample, tuning, relativeWidth);
    const double strength = strengthAt(layer, time, layer.ringingTime);
    samples[i] += layer.level * strength * sample;
  }
}

// Adds the reverberation of a small panelled room: a few soft echoes that grow denser.
void addRoom(Samples& samples) {
  Samples echoes(samples.size());
  for (const double seconds : {0.0113, 0.0171, 0.0237, 0.0293}) {
    const size_t delay = static_cast<size_t>(seconds / SAMPLE_TIME);
    Samples withEchoes = samples;  // each echo is repeated after the same delay
    double softened = 0;           // without high frequencies
    for (size_t i = delay; i < withEchoes.size(); ++i) {
      softened += 0.35 * (withEchoes[i - delay] - softened);
      withEchoes[i] += 0.55 * softened;
      echoes[i] += 0.55 * softened;
    }
  }
  for (size_t i = 0; i < samples.size(); ++i) samples[i] += 0.25 * echoes[i];
}

// Scales the sound to the common loudness, and limits its peaks softly. Since that makes it quieter, the gain
// is corrected several times.
void normalize(Samples& samples) {
  const Samples original = samples;
  double gain = LOUDNESS_OF_SOUND / loudness(original);
  for (int round = 0; round < 8; ++round) {
    for (size_t i = 0; i < samples.size(); ++i) {
      const double amplified = gain * original[i];
      samples[i] = PEAK * std::tanh(amplified / PEAK);  // hardly changes small values, and never exceeds PEAK
    }
    gain *= LOUDNESS_OF_SOUND / loudness(samples);
  }
}

// Returns a randomly changed layer, for one of the times that it is played. Deviations are from -1 to 1.
Layer varied(const Layer& layer, double pitchOfTake, Chance& chance) {
  Layer result = layer;
  const bool isRepeated = layer.times > 1;
  if (isRepeated) {
    result.start += layer.period * std::abs(chance.deviation());
    result.level *= 0.6 + 0.4 * chance.deviation();  // at least 0.2, at most 1
  }
  const double octaves = layer.pitchVariation * chance.deviation();
  const double pitchFactor = pitchOfTake * std::exp2(octaves);
  result.pitch *= pitchFactor;
  result.endPitch *= pitchFactor;
  return result;
}

// Returns the samples of the finished sound. Both ends fade, because they would click otherwise.
std::vector<float> withFadedEnds(const Samples& samples, double volume) {
  std::vector<float> result(samples.size());
  for (size_t i = 0; i < samples.size(); ++i) {
    const size_t samplesToEnd = samples.size() - 1 - i;
    const double fadeIn = i * SAMPLE_TIME / FADE;              // 0 at the beginning, 1 after the fade
    const double fadeOut = samplesToEnd * SAMPLE_TIME / FADE;  // 0 at the end
    const double strength = std::min({1.0, fadeIn, fadeOut});
    result[i] = static_cast<float>(samples[i] * strength * volume);
  }
  return result;
}

}  // namespace

std::vector<float> makeSound(const SoundRecipe& recipe, int take) {
  constexpr double pitches[] = {1, 0.95, 1.05};  // of the takes, compared to the first one
  const double pitchOfTake = pitches[take % std::size(pitches)];
  std::string seed = recipe.name;
  if (take > 0) seed += std::to_string(take);
  Chance chance(seed);

  Samples samples(static_cast<size_t>(recipe.length / SAMPLE_TIME));
  for (const Layer& layer : recipe.layers) {
    for (int i = 0; i < layer.times; ++i) {
      const Layer variant = varied(layer, pitchOfTake, chance);
      const bool isNoise = variant.partials.empty();
      if (isNoise) {
        addNoise(samples, variant, chance);
      } else {
        addBody(samples, variant, chance);
      }
    }
  }
  addRoom(samples);
  if (loudness(samples) <= 0) throw std::runtime_error(recipe.name + ": the sound is silent");
  normalize(samples);
  return withFadedEnds(samples, recipe.volume);
}

void writeSound(const std::vector<float>& samples, const std::filesystem::path& file) {
  std::ofstream out(file, std::ios::binary);
  const auto write = [&](uint32_t value, int numBytes) {  // the lowest byte first
    for (int i = 0; i < numBytes; ++i) out.put(static_cast<char>(value >> 8 * i));
  };
  constexpr int CHANNELS = 1;
  constexpr int BYTES_PER_SAMPLE = 2;
  constexpr int UNCOMPRESSED = 1;
  const uint32_t size = static_cast<uint32_t>(samples.size() * BYTES_PER_SAMPLE);
  out << "RIFF";
  write(36 + size, 4);  // bytes that follow
  out << "WAVEfmt ";
  write(16, 4);  // bytes until "data"
  write(UNCOMPRESSED, 2);
  write(CHANNELS, 2);
  write(SAMPLE_RATE, 4);
  write(SAMPLE_RATE * BYTES_PER_SAMPLE, 4);
  write(BYTES_PER_SAMPLE, 2);
  write(8 * BYTES_PER_SAMPLE, 2);
  out << "data";
  write(size, 4);
  for (const float sample : samples) {
    const long value = std::lround(sample * 32767);  // converts -1 to 1 into 16 bits
    write(static_cast<uint16_t>(value), 2);
  }
  if (!out) throw std::runtime_error(file.string() + ": can't be written");
}
