#include "sound_sheet.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdio>
#include <numbers>

#include "decoder.h"

namespace {

constexpr double rate = SAMPLE_RATE;
constexpr double lowest = 50;  // frequencies of a spectrum, in hertz
constexpr double highest = 16000;
constexpr std::size_t window = 4096;  // samples whose spectrum is computed at once
using Samples = std::vector<float>;

// Reads a sound file and returns the mean of both channels.
Samples read(const Decoder& decoder, const std::filesystem::path& file) {
  Samples samples;
  for (const auto& [left, right] : decoder.read(file)) samples.push_back((left + right) / 2);
  return samples;
}

double decibels(double amplitude) { return 20 * std::log10(std::max(amplitude, 1e-6)); }

// A fast Fourier transform, by its usual recursive formula. The number of values must be a power of two.
void fourierTransform(std::vector<std::complex<double>>& values) {
  const std::size_t count = values.size();
  if (count == 1) return;
  std::vector<std::complex<double>> even, odd;
  for (std::size_t i = 0; i < count; i += 2) {
    even.push_back(values[i]);
    odd.push_back(values[i + 1]);
  }
  fourierTransform(even);
  fourierTransform(odd);
  for (std::size_t i = 0; i < count / 2; ++i) {
    const double angle = -2 * std::numbers::pi * double(i) / double(count);
    const auto rotated = std::polar(1.0, angle) * odd[i];
    values[i] = even[i] + rotated;
    values[i + count / 2] = even[i] - rotated;
  }
}

// Returns the power of `window` samples from `first` on, at each frequency. Missing samples count as silence.
std::vector<double> powerOfWindow(const Samples& samples, std::size_t first) {
  std::vector<std::complex<double>> part(window);
  const std::size_t end = std::min(first + window, samples.size());
  for (std::size_t i = first; i < end; ++i) {
    const double progress = double(i - first) / window;
    const double strength = std::pow(std::sin(std::numbers::pi * progress), 2);  // 0 at both ends
    part[i - first] = samples[i] * strength;
  }
  fourierTransform(part);
  std::vector<double> power;
  for (std::size_t i = 0; i < window / 2; ++i)
    power.push_back(std::norm(part[i]));  // the other half mirrors it
  return power;
}

// Returns the power at each frequency, relative to the others.
std::vector<double> spectrum(const Samples& samples) {
  constexpr std::size_t mostWindows = 400;  // saves time: in long music, the windows are further apart
  const std::size_t step = std::max(window / 2, samples.size() / mostWindows);
  std::vector<double> power = powerOfWindow(samples, 0);  // the only window if the sound is short
  for (std::size_t first = step; first + window <= samples.size(); first += step) {
    const std::vector<double> added = powerOfWindow(samples, first);
    for (std::size_t i = 0; i < power.size(); ++i) power[i] += added[i];
  }
  return power;
}

// Draws a waveform. Each column shows the range of its samples.
void drawWave(Canvas& sheet, const Samples& samples, double x, double y, int width, double height) {
  for (int column = 0; column < width; ++column) {
    const std::size_t first = samples.size() * column / width;
    const std::size_t end = samples.size() * (column + 1) / width;
    float minimum = 0;
    float maximum = 0;
    for (std::size_t i = first; i < end; ++i) {
      minimum = std::min(minimum, samples[i]);
      maximum = std::max(maximum, samples[i]);
    }
    const double top = y + height / 2 * (1 - maximum);  // silence is in the middle of the height
    const double length = height / 2 * (maximum - minimum);
    const double barHeight = std::max(1.0, length);  // so that silence shows as a line
    sheet.bar(x + column, top, /*width=*/1, barHeight, 0xECB23E);
  }
}

// Draws a sound's spectrum, with frequencies above 6 kHz in red. Their scale is logarithmic, and the full
// height is 72 dB.
void drawSpectrum(Canvas& sheet, const Samples& samples, double x, double y, int width, double height) {
  const std::vector<double> power = spectrum(samples);
  const double strongest = *std::ranges::max_element(power);
  const auto frequencyAt = [&](int column) {
    const double progress = double(column) / width;
    return lowest * std::pow(highest / lowest, progress);
  };
  const auto indexAt = [&](int column) {  // in `power`
    return static_cast<std::size_t>(frequencyAt(column) / rate * window);
  };
  for (int column = 0; column < width; ++column) {
    const std::size_t first = indexAt(column);
    const std::size_t end = std::max(first + 1, indexAt(column + 1));  // at least one frequency
    double columnPower = 0;
    for (std::size_t i = first; i < end; ++i) columnPower = std::max(columnPower, power[i]);

    const double level = decibels(std::sqrt(columnPower / strongest));  // 0 or less
    const double barHeight = height * std::clamp(1 + level / 72, 0.0, 1.0);
    const bool isHigh = frequencyAt(column) > 6000;
    sheet.bar(x + column, y + height - barHeight, /*width=*/1, barHeight, isHigh ? 0xC8402A : 0x5AA0D8);
  }
}

}  // namespace

void drawSounds(Canvas& sheet, const std::vector<std::filesystem::path>& sounds) {
  const Decoder decoder;
  const int count = static_cast<int>(sounds.size());
  for (int i = 0; i < count; ++i) {
    const int column = i % soundsPerRow;
    const int row = i / soundsPerRow;
    const double x = column * soundWidth + 8;
    const double y = row * soundHeight + 6;
    const Samples samples = read(decoder, sounds[i]);
    drawWave(sheet, samples, x, y, /*width=*/160, /*height=*/80);
    drawSpectrum(sheet, samples, x + 166, y, /*width=*/120, /*height=*/80);

    const std::string name = sounds[i].stem().string();
    const double milliseconds = samples.size() / rate * 1000;
    char label[100];
    std::snprintf(label, sizeof label, "%s  %.0f ms  %.0f dB", name.c_str(), milliseconds,
                  decibels(loudness(samples)));
    sheet.label(label, x, y + 96);
  }
}

// Draws a waveform and a spectrum of each piece, one below the other.
void drawMusic(Canvas& sheet, const std::vector<std::filesystem::path>& pieces) {
  const Decoder decoder;
  double y = 6;
  for (const std::filesystem::path& file : pieces) {
    const Samples samples = read(decoder, file);
    drawWave(sheet, samples, /*x=*/8, y, /*width=*/1300, /*height=*/pieceHeight - 30);
    drawSpectrum(sheet, samples, /*x=*/1330, y, /*width=*/460, /*height=*/pieceHeight - 30);

    const std::string name = file.stem().string();
    const double seconds = samples.size() / rate;
    const double loudestSecond = decibels(loudness(samples, /*seconds=*/1));
    char label[100];
    std::snprintf(label, sizeof label, "%s  %.0f s  loudest second %.0f dB", name.c_str(), seconds,
                  loudestSecond);
    sheet.label(label, 8, y + pieceHeight - 14);
    y += pieceHeight;
  }
}
