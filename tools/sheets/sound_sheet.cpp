#include "sound_sheet.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdio>
#include <numbers>

#include "decoder.h"

namespace {

constexpr double rate = SAMPLE_RATE, lowest = 50, highest = 16000;
constexpr std::size_t window = 4096;
using Samples = std::vector<float>;

// Reads a sound file and returns the mean of both channels.
Samples read(const Decoder& decoder, const std::filesystem::path& file) {
  Samples samples;
  for (const auto& [left, right] : decoder.read(file)) samples.push_back((left + right) / 2);
  return samples;
}

double decibels(double part) { return 20 * std::log10(std::max(part, 1e-6)); }

void transform(std::vector<std::complex<double>>& values) {
  const std::size_t count = values.size();
  if (count == 1) return;
  std::vector<std::complex<double>> even, odd;
  for (std::size_t i = 0; i < count; i += 2) {
    even.push_back(values[i]);
    odd.push_back(values[i + 1]);
  }
  transform(even);
  transform(odd);
  for (std::size_t i = 0; i < count / 2; ++i) {
    const auto turned = std::polar(1.0, -2 * std::numbers::pi * double(i) / double(count)) * odd[i];
    values[i] = even[i] + turned;
    values[i + count / 2] = even[i] - turned;
  }
}

// Returns the mean power at each frequency.
std::vector<double> spectrum(const Samples& samples) {
  std::vector<double> power(window / 2);
  const std::size_t step = std::max(window / 2, samples.size() / 400);
  for (std::size_t first = 0; first == 0 || first + window <= samples.size(); first += step) {
    std::vector<std::complex<double>> part(window);
    for (std::size_t i = 0; i < window && first + i < samples.size(); ++i)
      part[i] = samples[first + i] * std::pow(std::sin(std::numbers::pi * double(i) / window), 2);
    transform(part);
    for (std::size_t i = 0; i < power.size(); ++i) power[i] += std::norm(part[i]);
  }
  return power;
}

void drawWave(Canvas& sheet, const Samples& samples, double x, double y, int width, double height) {
  for (int column = 0; column < width; ++column) {
    const std::size_t from = samples.size() * column / width, to = samples.size() * (column + 1) / width;
    float low = 0, high = 0;
    for (std::size_t i = from; i < to; ++i) {
      low = std::min(low, samples[i]);
      high = std::max(high, samples[i]);
    }
    sheet.bar(x + column, y + height / 2 * (1 - high), 1, std::max(1.0, height / 2 * (high - low)), 0xECB23E);
  }
}

// Draws a sound's spectrum. The frequency scale is logarithmic, and the full height is 72 dB.
void drawSpectrum(Canvas& sheet, const Samples& samples, double x, double y, int width, double height) {
  const std::vector<double> power = spectrum(samples);
  const double strongest = *std::ranges::max_element(power);
  for (int column = 0; column < width; ++column) {
    const auto bin = [&](double place) {
      return lowest * std::pow(highest / lowest, place / width) / rate * window;
    };
    double sum = 0;
    const auto first = static_cast<std::size_t>(bin(column));
    const std::size_t last = std::max(first + 1, static_cast<std::size_t>(bin(column + 1)));
    for (std::size_t i = first; i < last; ++i) sum = std::max(sum, power[i]);
    const double high = height * std::clamp(1 + decibels(std::sqrt(sum / strongest)) / 72, 0.0, 1.0);
    sheet.bar(x + column, y + height - high, 1, high,
              bin(column) / window * rate > 6000 ? 0xC8402A : 0x5AA0D8);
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
