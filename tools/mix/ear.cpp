/*
 * Rebuilds the audio of a running game as samples and rates loudness in decibels. On each frame,
 * Ear extends the two tracks of a shared Mix to the time of the game's clock, then adds the next
 * stretch of every playing channel at its current volume. The measuring functions don't depend on
 * this: they filter a copy of the samples, cut it into overlapping sections and compare the power
 * of these. An Ear appends to what its Mix already holds, so games can be recorded one after
 * another.
 */
#include "ear.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

using Samples = Mix::Samples;

// A second-order filter for both channels
class Filter {
 public:
  Filter(double b0, double b1, double b2, double a0, double a1, double a2)
      : b_{b0 / a0, b1 / a0, b2 / a0}, a_{a1 / a0, a2 / a0} {}

  // Each side starts with an empty history, so no state is left between calls and one static
  // filter can serve them all.
  void apply(Samples& samples) const {
    for (float Decoder::Pair::*side : {&Decoder::Pair::left, &Decoder::Pair::right}) {
      double in1 = 0, in2 = 0, out1 = 0, out2 = 0;
      for (Decoder::Pair& pair : samples) {
        const double in = pair.*side;
        const double out = b_[0] * in + b_[1] * in1 + b_[2] * in2 - a_[0] * out1 - a_[1] * out2;
        in2 = std::exchange(in1, in);
        out2 = std::exchange(out1, out);
        pair.*side = static_cast<float>(out);
      }
    }
  }

 private:
  double b_[3], a_[2];
};

double warped(double frequency) { return std::tan(std::numbers::pi * frequency / SAMPLE_RATE); }

// The factors 1, -2, 1 add up to 0, which removes a constant offset.
Filter highPass(double frequency, double quality) {
  const double k = warped(frequency);
  return {1, -2, 1, 1 + k / quality + k * k, 2 * (k * k - 1), 1 - k / quality + k * k};
}

// Raises frequencies above 1.5 kHz by 4 dB, as a listener's head does.
Filter headShelf() {
  const double k = warped(1682), quality = 0.707, high = std::pow(10, 4 / 20.), band = std::sqrt(high);
  return {high + band * k / quality + k * k, 2 * (k * k - high), high - band * k / quality + k * k,
          1 + k / quality + k * k,           2 * (k * k - 1),    1 - k / quality + k * k};
}

// The power of overlapping sections of the given length. Each begins a quarter of this length after the
// previous one.
std::vector<double> powers(Samples samples, double seconds) {
  static const Filter head = headShelf(), body = highPass(38, 0.5);
  head.apply(samples);
  body.apply(samples);
  const auto length = static_cast<std::size_t>(seconds * SAMPLE_RATE);
  // Short input is lengthened to one section, so the result is never empty; loudestMoment needs
  // this for its maximum.
  samples.resize(std::max(samples.size(), length));
  std::vector<double> result;
  // With 0.4 s, a section begins every 0.1 s, so 0.5 s of sound gives two. A rest that doesn't
  // fill a section is left out.
  for (std::size_t first = 0; first + length <= samples.size(); first += length / 4) {
    double sum = 0;
    for (std::size_t i = first; i < first + length; ++i)
      sum += samples[i].left * samples[i].left + samples[i].right * samples[i].right;
    result.push_back(sum / static_cast<double>(length));
  }
  return result;
}

// The lower limit keeps silence finite, at about -120.7.
double inUnits(double power) { return -0.691 + 10 * std::log10(std::max(power, 1e-12)); }

// Averages powers, not decibels. Returns 0 if no section is above `least`.
double meanAbove(const std::vector<double>& powers, double least) {
  double sum = 0;
  int count = 0;
  for (const double power : powers) {
    if (inUnits(power) <= least) continue;
    sum += power;
    ++count;
  }
  return count ? sum / count : 0;
}

}  // namespace

// With half the sections at -20 and half at -60, the first mean is about -23. The limit is then
// -33, which drops the quiet half, and the result is -20.
double loudness(const Samples& samples) {
  const std::vector<double> all = powers(samples, 0.4);
  return inUnits(meanAbove(all, inUnits(meanAbove(all, -70)) - 10));
}

double loudestMoment(const Samples& samples) { return inUnits(std::ranges::max(powers(samples, 0.1))); }

Samples onPhone(Samples samples) {
  // Each pass takes 3 dB at 300 Hz, and the second doubles the slope below.
  static const Filter speaker = highPass(300, 0.707);
  speaker.apply(samples);
  speaker.apply(samples);
  return samples;
}

const Samples& Mix::recorded(const std::string& file) {
  const auto [known, isNew] = recorded_.try_emplace(file);
  if (isNew) known->second = decoder_.read(file);
  return known->second;
}

Ear::Ear(Mix& mix, runtime::Application& application)
    : mix_(mix),
      application_(application),
      begin_(application.clock->milliseconds()),
      first_(mix.effects.size()) {
  frames_ = application.stage.frame.add([this](double) { recordFrame(); });
}

// Adds what was played since the last frame.
void Ear::recordFrame() {
  const double seconds = (application_.clock->milliseconds() - begin_) / 1000;
  // Counted from the beginning and not from the previous frame, so rounding errors don't add up.
  const std::size_t from = mix_.effects.size(),
                    now = first_ + static_cast<std::size_t>(seconds * SAMPLE_RATE);
  mix_.effects.resize(std::max(from, now));
  // Equal lengths keep an index at the same moment in both tracks.
  mix_.music.resize(mix_.effects.size());
  std::erase_if(playing_, [](const Playing& place) { return !place.channel->playing(); });
  for (const auto& channel : application_.mixer.playing()) {
    if (std::ranges::find(playing_, channel, &Playing::channel) == playing_.end())
      playing_.push_back({channel, 0});
  }
  for (Playing& place : playing_) {
    const runtime::SoundChannel& channel = *place.channel;
    const std::string& file = channel.sound().name();
    const Samples& samples = mix_.recorded(file);
    const double volume = channel.volume() * application_.mixer.level();
    Mix::Heard& heard = mix_.sounds[file];
    // `at` isn't wrapped when a sound repeats, so starting over doesn't count as another time.
    if (place.at == 0) ++heard.times;
    heard.volume = std::max(heard.volume, volume);
    // Panning only lowers the far side: volume 0.4 and panning 0.5 give 0.2 left and 0.4 right.
    const double left = volume * std::min(1., 1 - channel.panning()),
                 right = volume * std::min(1., 1 + channel.panning());
    Samples& mixed = file.find("/music/") == std::string::npos ? mix_.effects : mix_.music;
    for (std::size_t i = from; i < mixed.size(); ++i, ++place.at) {
      const Decoder::Pair& sample = samples[place.at % samples.size()];
      mixed[i].left += static_cast<float>(left * sample.left);
      mixed[i].right += static_cast<float>(right * sample.right);
    }
  }
}
