// The battle's sounds, by name and under one switch.
#pragma once

#include <string>
#include <vector>

#include "runtime/mixer.h"

namespace battle {

class Game;

class SoundManager {
 public:
  explicit SoundManager(Game& game) : game_(game) {}
  ~SoundManager() { Clear(); }

  void PlaySound(const std::string& name, double volume = 1);  // silent to its end while sounds are off
  void SwitchSoundVolume(bool on);                             // every playing sound
  void Clear();                                                // stops them

 private:
  Game& game_;
  std::vector<runtime::SoundChannelPtr> channels_;
};

}  // namespace battle
