// Plays the battle's sounds by name, and switches them on or off.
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

  // While sounds are off, new ones are played at volume 0, so that they become audible when sounds are
  // switched on. If the same sound is started several times at once, it is only played once, because more
  // would only be louder.
  void PlaySound(const std::string& name, double volume = 1);
  void SwitchSoundVolume(bool on);  // applies to all sounds that are playing
  void Clear();                     // stops all sounds

 private:
  struct Played {
    double startTime = -1000;  // when the sound last started, in milliseconds
    int nextVariant = 0;
  };
  runtime::SoundPtr nextVariant(const std::string& name, Played& played) const;
  void Forget(const runtime::SoundChannel* channel);

  Game& game_;
  std::map<std::string, Played> played_;
  std::vector<runtime::SoundChannelPtr> channels_;
};

}  // namespace battle
