#include "sound_recorder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace {

using Samples = Mix::Samples;

// A second-order (biquad) filter for both channels, made from an analogue one by the bilinear transform
class Filter {
 public:
  // `inputFactors` are those of the current sample and the previous two. The factors of earlier results are
  // the same for all filters with this frequency and quality.
  Filter(const std::array<double, 3>& inputFactors, double frequencyBeforeTransform, double quality)
      : b_(inputFactors) {
    // The textbook formulas, which divide all factors by a0
    const double k = frequencyBeforeTransform;
    const double a0 = 1 + k / quality + k * k;
    const double a1 = 2 * (k * k - 1);
    const double a2 = 1 - k / quality + k * k;
    for (double& factor : b_) factor /= a0;
    a_ = {a1 / a0, a2 / a0};
  }

  // Replaces the samples by the filtered ones.
  void apply(Samples& samples) const {
    // `side` is a pointer to a member, so `pair.*side` is `pair.left` at first, and then `pair.right`.
    for (float Decoder::Pair::*side : {&Decoder::Pair::left, &Decoder::Pair::right}) {
      double in1 = 0, in2 = 0;    // the previous two samples
      double out1 = 0, out2 = 0;  // the same, after the filter
      for (Decoder::Pair& pair : samples) {
        const double in = pair.*side;
        const double out = b_[0] * in + b_[1] * in1 + b_[2] * in2 - a_[0] * out1 - a_[1] * out2;
        in2 = in1;
        in1 = in;
        out2 = out1;
        out1 = out;
        pair.*side = static_cast<float>(out);
      }
    }
  }

 private:
  std::array<double, 3> b_;  // factors of the input, by their usual names
  std::array<double, 2> a_;  // factors of the previous two results
};

// The bilinear transform distorts frequencies. Returns the one that becomes this frequency.
double beforeTransform(double frequency) { return std::tan(std::numbers::pi * frequency / SAMPLE_RATE); }

// Returns a filter that removes frequencies below this one.
Filter highPass(double frequency, double quality) {
  constexpr std::array<double, 3> inputFactors{1, -2, 1};  // of the current sample and the previous two
  return {inputFactors, beforeTransform(frequency), quality};
}

// A high shelf, by its textbook formula: raises high frequencies by 4 dB, as a listener's head does.
Filter headShelf() {
  constexpr double middleOfSlope = 1682;  // Hz: about half of the 4 dB are reached there
  constexpr double quality = 0.707;
  const double k = beforeTransform(middleOfSlope);
  const double gain = std::pow(10, 4 / 20.);  // 4 dB
  const double root = std::sqrt(gain);
  const double b0 = gain + root * k / quality + k * k;
  const double b1 = 2 * (k * k - gain);
  const double b2 = gain - root * k / quality + k * k;
  return {{b0, b1, b2}, k, quality};
}

// Returns the power of overlapping sections of the given length, as a listener perceives it. Each begins a
// quarter of this length after the previous one.
std::vector<double> sectionPowers(Samples samples, double seconds) {
  static const Filter head = headShelf();
  static const Filter withoutLowTones = highPass(/*frequency=*/38, /*quality=*/0.5);
  head.apply(samples);
  withoutLowTones.apply(samples);

  const auto length = static_cast<std::size_t>(seconds * SAMPLE_RATE);
  const bool isShort = samples.size() < length;
  if (isShort) samples.resize(length);  // adds silence, so that there is at least one section
  std::vector<double> powers;
  for (std::size_t first = 0; first + length <= samples.size(); first += length / 4) {
    double sum = 0;
    for (std::size_t i = first; i < first + length; ++i)
      sum += samples[i].left * samples[i].left + samples[i].right * samples[i].right;
    powers.push_back(sum / static_cast<double>(length));
  }
  return powers;
}

// Converts a power into LUFS, the unit of the loudness standard ITU-R BS.1770, which defines the offset.
double inLufs(double power) {
  constexpr double offset = -0.691;
  const double audiblePower = std::max(power, 1e-12);  // 0 has no logarithm
  return offset + 10 * std::log10(audiblePower);
}

// Returns the mean of those powers that are louder than the threshold in LUFS.
double meanAbove(const std::vector<double>& powers, double threshold) {
  double sum = 0;
  int count = 0;
  for (const double power : powers) {
    if (inLufs(power) <= threshold) continue;
    sum += power;
    ++count;
  }
  if (count == 0) return 0;
  return sum / count;
}

}  // namespace

double loudness(const Samples& samples) {
  const std::vector<double> powers = sectionPowers(samples, /*seconds=*/0.4);
  constexpr double silence = -70;  // LUFS
  const double loudnessWithPauses = inLufs(meanAbove(powers, silence));
  // Sections that are 10 dB quieter are pauses.
  const double pause = loudnessWithPauses - 10;
  return inLufs(meanAbove(powers, pause));
}

double loudestMoment(const Samples& samples) {
  const std::vector<double> powers = sectionPowers(samples, /*seconds=*/0.1);
  return inLufs(std::ranges::max(powers));
}

Samples onPhone(Samples samples) {
  static const Filter speaker = highPass(/*frequency=*/300, /*quality=*/0.707);
  speaker.apply(samples);
  speaker.apply(samples);  // the second time makes its limit sharper
  return samples;
}

const Samples& Mix::samplesOf(const std::string& file) {
  const bool isDecoded = decoded_.contains(file);
  if (!isDecoded) decoded_[file] = decoder_.read(file);
  return decoded_.at(file);
}

// Adds all sounds of the game to the mix from now on, after those that it already contains.
SoundRecorder::SoundRecorder(Mix& mix, runtime::Application& application)
    : mix_(mix),
      application_(application),
      startTime_(application.clock->milliseconds()),
      startSample_(mix.effects.size()) {
  frames_ = application.stage.frame.add([this](double) { recordFrame(); });
}

// Called in each frame of the game. Adds what was played since the last one.
void SoundRecorder::recordFrame() {
  const double seconds = (application_.clock->milliseconds() - startTime_) / 1000;
  const std::size_t first = mix_.effects.size();  // the first sample of this frame
  const std::size_t end = startSample_ + static_cast<std::size_t>(seconds * SAMPLE_RATE);
  const std::size_t newSize = std::max(first, end);  // the mix never gets shorter
  mix_.effects.resize(newSize);
  mix_.music.resize(newSize);

  updatePlaying();
  for (Playing& sound : playing_) {
    const std::string& file = sound.channel->sound().name();
    const double volume = sound.channel->volume() * application_.mixer.level();
    Mix::Played& played = mix_.sounds[file];
    const bool begins = sound.nextSample == 0;
    if (begins) ++played.times;
    played.volume = std::max(played.volume, volume);

    const bool isMusic = file.find("/music/") != std::string::npos;
    Samples& mixed = isMusic ? mix_.music : mix_.effects;
    addTo(mixed, first, sound, volume);
  }
}

// Removes sounds that have ended, and adds those that have begun since the last frame.
void SoundRecorder::updatePlaying() {
  std::erase_if(playing_, [](const Playing& sound) { return !sound.channel->playing(); });
  for (const auto& channel : application_.mixer.playing()) {
    const bool isNew = std::ranges::find(playing_, channel, &Playing::channel) == playing_.end();
    if (isNew) playing_.push_back({.channel = channel, .nextSample = 0});
  }
}

// Adds a sound to the samples from `first` on. Sounds are repeated until their channel ends.
void SoundRecorder::addTo(Samples& mixed, std::size_t first, Playing& sound, double volume) {
  const runtime::SoundChannel& channel = *sound.channel;
  const Samples& samples = mix_.samplesOf(channel.sound().name());
  // The panning is from -1 (left) to 1 (right). It only makes the other side quieter.
  const double left = volume * std::min(1., 1 - channel.panning());
  const double right = volume * std::min(1., 1 + channel.panning());
  for (std::size_t i = first; i < mixed.size(); ++i) {
    const Decoder::Pair& sample = samples[sound.nextSample % samples.size()];
    mixed[i].left += static_cast<float>(left * sample.left);
    mixed[i].right += static_cast<float>(right * sample.right);
    ++sound.nextSample;
  }
}
