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
  struct Heard {
    int times = 0;
    double volume = 0;  // the highest volume at which the file was played
  };
  Samples effects, music;
  std::map<std::string, Heard> sounds;  // by file
  const Samples& recorded(const std::string& file);

 private:
  const Decoder& decoder_;
  std::map<std::string, Samples> recorded_;
};

class Ear {
 public:
  Ear(Mix& mix, runtime::Application& application);

 private:
  void recordFrame();

  struct Playing {
    runtime::SoundChannelPtr channel;
    std::size_t at;
  };
  Mix& mix_;
  runtime::Application& application_;
  const double begin_;
  const std::size_t first_;  // the sample of the mix at which this game begins
  std::vector<Playing> playing_;
  runtime::Listener frames_;
};
