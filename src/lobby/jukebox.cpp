#include "lobby/jukebox.h"

#include <algorithm>
#include <filesystem>
#include <numeric>
#include <utility>

#include "core/numbers.h"

namespace lobby {

static constexpr double MUTE_DURATION_SEC = 2;

Jukebox::Jukebox(gui::Gui& gui, std::vector<Track> tracks, double desired_volume, unsigned max_loop_repeats)
    : gui_(gui),
      tracks_(std::move(tracks)),
      max_volume_(desired_volume),
      max_loop_repeats_(max_loop_repeats),
      fading_(gui.loop.clock, /*value=*/1, /*unitsPerSecond=*/1 / MUTE_DURATION_SEC),
      random_(runtime::PRNG::seededBy(*gui.application.clock)) {}

Jukebox::~Jukebox() {
  if (!started_) return;
  gui_.loop.task.stop(update_job_);
  if (active_music_chan_) gui_.sounds.TerminateChannel(active_music_chan_);
}

std::unique_ptr<Jukebox> Jukebox::play(gui::Gui& gui, const std::string& file, double desired_volume) {
  const std::filesystem::path path = gui.application.file("assets/music/" + file);
  if (!exists(path)) return nullptr;
  runtime::SoundPtr music;
  gui.application.errors.guard([&] { music = runtime::Sound::load(path); });
  if (!music) return nullptr;
  auto jukebox = std::make_unique<Jukebox>(gui, std::vector<Track>{{music}}, desired_volume);
  jukebox->start();
  return jukebox;
}

void Jukebox::start() {
  ASSERT(!started_ && !stopping_, "the music is already playing");
  started_ = true;
  playTrack(takeNext());
  update_job_ = gui_.loop.task.runEachFrame([this] { return update(); });
}

void Jukebox::mute() {
  if (started_ && !stopping_) fading_.setTarget(0);
}
void Jukebox::unmute() {
  if (started_ && !stopping_) fading_.setTarget(1);
}
void Jukebox::stop() {
  if (!started_ || stopping_) return;
  fading_.setTarget(0);
  stopping_ = true;
}

// Called once a frame. Returns false when the music has ended.
bool Jukebox::update() {
  if (stopping_ && fading_.value() == 0) {
    if (active_music_chan_) gui_.sounds.TerminateChannel(active_music_chan_);
    active_music_chan_ = nullptr;
    started_ = stopping_ = false;
    return false;
  }
  if (active_music_chan_) {
    gui_.sounds.SetChannelVolume(active_music_chan_, core::discretize(currentVolume(), 0.01));
  }
  return true;
}

double Jukebox::currentVolume() { return started_ ? fading_.value() * max_volume_ : 0; }

// Choosing tracks and loops

// Returns the first track and puts it at the end of the list, so that the tracks repeat in the same order.
Jukebox::Track Jukebox::takeNext() {
  std::ranges::rotate(tracks_, tracks_.begin() + 1);
  return tracks_.back();
}

void Jukebox::playTrack(Track track) {
  const std::size_t loop_count = track.size();
  current_ = {.loops = std::move(track), .times_played = std::vector<int>(loop_count), .successor = {}};
  playLoop();
}

void Jukebox::playLoop() {
  if (stopping_) return;
  const std::size_t loop = chooseLoop();
  ++current_.times_played[loop];
  int repeats = max_loop_repeats_ > 0 ? static_cast<int>(random_.Inclusive(max_loop_repeats_)) : 0;
  const bool is_only_loop = tracks_.size() == 1 && current_.loops.size() == 1;
  // The mixer repeats a single loop, since restarting it here would leave a gap of one frame.
  if (is_only_loop) repeats = gui::SoundManager::endless;
  active_music_chan_ =
      gui_.sounds.PlayMusic(current_.loops[loop], currentVolume(), repeats, [this] { loopEnded(); });
}

// Plays the next track if the loop was this track's last one. Otherwise plays another loop, and decides
// whether it will be the last.
void Jukebox::loopEnded() {
  active_music_chan_ = nullptr;
  if (current_.successor) return playTrack(std::move(*current_.successor));

  constexpr int min_plays_per_loop = 5;
  constexpr std::uint32_t chance_of_last_loop = 30;  // percent
  const std::vector<int>& times_played = current_.times_played;
  const int plays = std::accumulate(times_played.begin(), times_played.end(), 0);
  const bool may_end = plays >= min_plays_per_loop * static_cast<int>(current_.loops.size());
  if (may_end && random_.Exclusive(100) < chance_of_last_loop) current_.successor = takeNext();
  playLoop();
}

// Each track begins with its first loop. After that, loops that have been played less are more likely.
std::size_t Jukebox::chooseLoop() {
  const std::vector<int>& times_played = current_.times_played;
  if (times_played[0] == 0) return 0;
  const double plays = std::accumulate(times_played.begin(), times_played.end(), 0);
  const std::vector<std::size_t> candidates = shuffledLoops();
  for (const std::size_t loop : candidates) {
    const int chance = static_cast<int>(100 * (1 - times_played[loop] / plays));  // percent
    if (static_cast<int>(random_.Exclusive(100)) < chance) return loop;
  }
  return candidates.front();
}

// Returns the indexes of the track's loops in random order.
std::vector<std::size_t> Jukebox::shuffledLoops() {
  std::vector<std::size_t> remaining(current_.loops.size()), shuffled;
  std::iota(remaining.begin(), remaining.end(), 0);
  while (!remaining.empty()) {
    const auto drawn = remaining.begin() + random_.Exclusive(static_cast<std::uint32_t>(remaining.size()));
    shuffled.push_back(*drawn);
    remaining.erase(drawn);
  }
  return shuffled;
}

}  // namespace lobby
