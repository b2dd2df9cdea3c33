// Records what a game plays on a manual clock, and measures its loudness.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "decoder.h"
#include "runtime/application.h"

// Perceived loudness in LUFS: the mean power without silent sections, weighted like human hearing
double loudness(const std::vector<Decoder::Pair>& samples);
// The loudness of the loudest tenth of a second, for single sounds
double loudestMoment(const std::vector<Decoder::Pair>& samples);
// Returns the sound as it comes from a phone's speaker, which plays nothing below 300 Hz.
std::vector<Decoder::Pair> onPhone(std::vector<Decoder::Pair> samples);

// All sound of a game, or of several games one after another
class Mix {
 public:
  explicit Mix(const Decoder& decoder) : decoder_(decoder) {}

  using Samples = std::vector<Decoder::Pair>;
  struct Played {
    int times = 0;
    double volume = 0;  // the highest volume at which the file was played
  };
  Samples effects, music;                             // of the same length
  std::map<std::string, Played> sounds;               // by file
  const Samples& samplesOf(const std::string& file);  // decodes the file when it is needed for the first time

 private:
  const Decoder& decoder_;
  std::map<std::string, Samples> decoded_;  // by file
};

// Adds everything that one game plays to a mix.
class SoundRecorder {
 public:
  SoundRecorder(Mix& mix, runtime::Application& application);

 private:
  struct Playing {
    runtime::SoundChannelPtr channel;
    std::size_t nextSample;  // of the sound, from which the next frame continues
  };
  void recordFrame();
  void updatePlaying();
  void addTo(Mix::Samples& mixed, std::size_t first, Playing& sound, double volume);

  Mix& mix_;
  runtime::Application& application_;
  const double startTime_;         // milliseconds
  const std::size_t startSample_;  // the sample of the mix at which this game begins
  std::vector<Playing> playing_;
  runtime::Listener frames_;
};
