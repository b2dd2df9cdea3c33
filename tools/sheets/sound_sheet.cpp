#include "sound_sheet.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdio>
#include <numbers>

#include "decoder.h"

namespace {

constexpr double rate = SAMPLE_RATE;
constexpr double lowest = 50, highest = 16000;  // frequencies of a spectrum, in hertz
constexpr std::size_t window = 4096;            // samples whose spectrum is computed at once
using Samples = std::vector<float>;

// Reads a sound file and returns the mean of both channels.
Samples read(const Decoder& decoder, const std::filesystem::path& file) {
  Samples samples;
  for (const auto& [left, right] : decoder.read(file)) samples.push_back((left + right) / 2);
  return samples;
}

double decibels(double amplitude) { return 20 * std::log10(std::max(amplitude, 1e-6)); }

// A fast Fourier transform. The number of values must be a power of two.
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
    const auto rotated = std::polar(1.0, -2 * std::numbers::pi * double(i) / double(count)) * odd[i];
    values[i] = even[i] + rotated;
    values[i + count / 2] = even[i] - rotated;
  }
}

// Returns the power at each frequency, relative to the others.
std::vector<double> spectrum(const Samples& samples) {
  std::vector<double> power(window / 2);
  constexpr std::size_t mostWindows = 400;  // saves time: in long music, the windows are further apart
  const std::size_t step = std::max(window / 2, samples.size() / mostWindows);
  // A sound shorter than the window is padded with silence.
  for (std::size_t first = 0; first == 0 || first + window <= samples.size(); first += step) {
    std::vector<std::complex<double>> part(window);
    for (std::size_t i = 0; i < window && first + i < samples.size(); ++i) {
      const double fade = std::pow(std::sin(std::numbers::pi * double(i) / window), 2);  // towards both ends
      part[i] = samples[first + i] * fade;
    }
    fourierTransform(part);
    for (std::size_t i = 0; i < power.size(); ++i) power[i] += std::norm(part[i]);
  }
  return power;
}

void drawWave(Canvas& sheet, const Samples& samples, double x, double y, int width, double height) {
  for (int column = 0; column < width; ++column) {
    const std::size_t from = samples.size() * column / width, to = samples.size() * (column + 1) / width;
    float minimum = 0, maximum = 0;
    for (std::size_t i = from; i < to; ++i) {
      minimum = std::min(minimum, samples[i]);
      maximum = std::max(maximum, samples[i]);
    }
    const double top = y + height / 2 * (1 - maximum), length = height / 2 * (maximum - minimum);
    sheet.bar(x + column, top, 1, std::max(1.0, length), 0xECB23E);
  }
}

// Draws a sound's spectrum, with frequencies above 6 kHz in red. Their scale is logarithmic, and the full
// height is 72 dB.
void drawSpectrum(Canvas& sheet, const Samples& samples, double x, double y, int width, double height) {
  const std::vector<double> power = spectrum(samples);
  const double strongest = *std::ranges::max_element(power);
  const auto frequencyAt = [&](int column) {
    return lowest * std::pow(highest / lowest, double(column) / width);
  };
  const auto indexAt = [&](int column) {  // in `power`
    return static_cast<std::size_t>(frequencyAt(column) / rate * window);
  };
  for (int column = 0; column < width; ++column) {
    const std::size_t first = indexAt(column), end = std::max(first + 1, indexAt(column + 1));
    double columnPower = 0;
    for (std::size_t i = first; i < end; ++i) columnPower = std::max(columnPower, power[i]);
    const double level = decibels(std::sqrt(columnPower / strongest));  // 0 or less
    const double barHeight = height * std::clamp(1 + level / 72, 0.0, 1.0);
    const unsigned colour = frequencyAt(column) > 6000 ? 0xC8402A : 0x5AA0D8;
    sheet.bar(x + column, y + height - barHeight, 1, barHeight, colour);
  }
}

}  // namespace

void drawSounds(Canvas& sheet, const std::vector<std::filesystem::path>& sounds) {
  const Decoder decoder;
  for (int i = 0; const auto& file : sounds) {
    const double x = i % soundsPerRow * soundWidth + 8, y = i / soundsPerRow * soundHeight + 6.0;
    const Samples samples = read(decoder, file);
    drawWave(sheet, samples, x, y, 160, 80);
    drawSpectrum(sheet, samples, x + 166, y, 120, 80);
    char label[100];
    std::snprintf(label, sizeof label, "%s  %.0f ms  %.0f dB", file.stem().c_str(),
                  samples.size() / rate * 1000, decibels(loudness(samples)));
    sheet.label(label, x, y + 96);
    ++i;
  }
}

void drawMusic(Canvas& sheet, const std::vector<std::filesystem::path>& pieces) {
  const Decoder decoder;
  for (double y = 6; const auto& file : pieces) {
    const Samples samples = read(decoder, file);
    drawWave(sheet, samples, 8, y, 1300, pieceHeight - 30);
    drawSpectrum(sheet, samples, 1330, y, 460, pieceHeight - 30);
    char label[100];
    std::snprintf(label, sizeof label, "%s  %.0f s  loudest second %.0f dB", file.stem().c_str(),
                  samples.size() / rate, decibels(loudness(samples, 1)));
    sheet.label(label, 8, y + pieceHeight - 14);
    y += pieceHeight;
  }
}
