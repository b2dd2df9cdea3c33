// Hears what a game plays on a clock that is turned by hand, and measures it.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "decoder.h"
#include "runtime/application.h"

// Perceived loudness in LUFS: the mean power of what isn't silence, weighted as ears do.
double loudness(const std::vector<Decoder::Pair>& samples);
// The loudest tenth of a second, for single sounds
double loudestMoment(const std::vector<Decoder::Pair>& samples);
// What is left on a phone's speaker, which passes over everything below 300 Hz
std::vector<Decoder::Pair> onPhone(std::vector<Decoder::Pair> samples);

// All that was heard of a game, or of several in turn
class Mix {
 public:
  explicit Mix(const Decoder& decoder) : decoder_(decoder) {}

  using Samples = std::vector<Decoder::Pair>;
  struct Heard {
    int times = 0;
    double volume = 0;  // the highest that it was played at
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
  const std::size_t first_;  // sample of the mix
  std::vector<Playing> playing_;
  runtime::Listener frames_;
};
