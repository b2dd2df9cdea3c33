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
      volume_mod_(gui.loop.clock, 1, 1 / MUTE_DURATION_SEC),
      random_(runtime::PRNG::seededBy(*gui.application.clock)) {}

Jukebox::~Jukebox() {
  if (!started_) return;
  gui_.loop.task.stop(thread_id_);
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
  thread_id_ = gui_.loop.task.thread([this] { return update(); });
}

void Jukebox::mute() {
  if (started_ && !stopping_) volume_mod_.setTarget(0);
}
void Jukebox::unmute() {
  if (started_ && !stopping_) volume_mod_.setTarget(1);
}
void Jukebox::stop() {
  if (!started_ || stopping_) return;
  volume_mod_.setTarget(0);
  stopping_ = true;
}

// Called once a frame. Returns false when the music has ended.
bool Jukebox::update() {
  if (stopping_ && volume_mod_.value() == 0) {
    if (active_music_chan_) gui_.sounds.TerminateChannel(std::exchange(active_music_chan_, nullptr));
    started_ = stopping_ = false;
    return false;
  }
  if (active_music_chan_) {
    gui_.sounds.SetChannelVolume(active_music_chan_, core::discretize(currentVolume(), 0.01));
  }
  return true;
}

double Jukebox::currentVolume() { return started_ ? volume_mod_.value() * max_volume_ : 0; }

// Choosing tracks and loops

Jukebox::Track Jukebox::takeNext() {
  std::ranges::rotate(tracks_, tracks_.begin() + 1);
  return tracks_.back();
}

void Jukebox::playTrack(Track track) {
  const std::size_t loops = track.size();
  now_ = {std::move(track), std::vector<int>(loops), {}};
  playLoop();
}

void Jukebox::playLoop() {
  if (stopping_) return;
  const std::size_t loop = chooseLoop();
  ++now_.usage[loop];
  int repeats = max_loop_repeats_ > 0 ? static_cast<int>(random_.Inclusive(max_loop_repeats_)) : 0;
  // If there is only one loop, the mixer repeats it, since restarting it here would leave a gap of one frame.
  if (tracks_.size() == 1 && now_.loops.size() == 1) repeats = gui::SoundManager::endless;
  active_music_chan_ =
      gui_.sounds.PlayMusic(now_.loops[loop], currentVolume(), repeats, [this] { loopEnded(); });
}

void Jukebox::loopEnded() {
  active_music_chan_ = nullptr;
  if (now_.next) return playTrack(std::move(*now_.next));
  const int played = std::accumulate(now_.usage.begin(), now_.usage.end(), 0);
  if (played >= 5 * static_cast<int>(now_.loops.size()) && random_.Exclusive(100) < 30) {
    now_.next = takeNext();
  }
  playLoop();
}

// Loops that have been played less are more likely.
std::size_t Jukebox::chooseLoop() {
  if (now_.usage[0] == 0) return 0;
  const double total = std::accumulate(now_.usage.begin(), now_.usage.end(), 0);
  std::vector<std::size_t> left(now_.loops.size()), order;
  std::iota(left.begin(), left.end(), 0);
  while (!left.empty()) {
    const auto drawn = left.begin() + random_.Exclusive(static_cast<std::uint32_t>(left.size()));
    order.push_back(*drawn);
    left.erase(drawn);
  }
  for (const std::size_t loop : order) {
    const int chance = static_cast<int>(100 * (1 - now_.usage[loop] / total));
    if (static_cast<int>(random_.Exclusive(100)) < chance) return loop;
  }
  return order.front();
}

}  // namespace lobby
