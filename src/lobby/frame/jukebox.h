// Background music: tracks of one or more loops. It fades while other music plays.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/ease_number.h"
#include "gui/gui.h"
#include "runtime/prng.h"

namespace lobby {

class Jukebox {
 public:
  using Track = std::vector<runtime::SoundPtr>;  // the loops of a track; the first one is played first

  Jukebox(gui::Gui& gui, std::vector<Track> tracks, double desired_volume, unsigned max_loop_repeats = 0);
  ~Jukebox();

  // Plays a file of assets/music/. Returns null if the file is missing or broken.
  static std::unique_ptr<Jukebox> play(gui::Gui& gui, const std::string& file, double desired_volume);

  void start();
  void mute(), unmute();  // fade within two seconds; do nothing if no music is playing
  void stop();            // fades out and ends
  bool playing() const { return state_ != State::silent; }  // also while it fades out

 private:
  enum class State { silent, playing, ending };
  struct CurrentTrack {
    Track loops;
    std::vector<int> times_played;   // how often each loop has been started
    std::optional<Track> successor;  // set once the running loop is this track's last one
  };
  Track takeNext();
  void playTrack(Track track);
  void playLoop();
  void loopEnded();
  int countPlayedLoops() const;
  std::size_t chooseLoop();
  std::vector<std::size_t> shuffledLoops();
  bool update();
  double currentVolume();

  gui::Gui& gui_;
  std::vector<Track> tracks_;
  const double max_volume_;
  const unsigned max_loop_repeats_;
  core::EaseNumber fading_;  // factor of the volume; 0 while muted
  runtime::PRNG random_;
  CurrentTrack current_;
  State state_ = State::silent;
  std::string update_job_;  // name of the job that calls `update`
  gui::SoundManager::Channel active_music_chan_;
};

}  // namespace lobby
