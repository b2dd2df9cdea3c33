// The battle's sounds, by name and under one switch.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "runtime/mixer.h"

namespace battle {

class Game;

class SoundManager {
 public:
  explicit SoundManager(Game& game) : game_(game) {}
  ~SoundManager() { Clear(); }

  // Silent to its end while sounds are off. Of several that begin together one is heard: more would only be
  // louder.
  void PlaySound(const std::string& name, double volume = 1);
  void SwitchSoundVolume(bool on);  // every playing sound
  void Clear();                     // stops them

 private:
  struct Played {
    double at = -1000;  // milliseconds
    int take = 0;
  };
  runtime::SoundPtr nextTake(const std::string& name, Played& played) const;

  Game& game_;
  std::map<std::string, Played> played_;
  std::vector<runtime::SoundChannelPtr> channels_;
};

}  // namespace battle
