#include "lobby/frame/jukebox.h"

#include <filesystem>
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
  if (!playing()) return;
  gui_.loop.task.stop(update_job_);
  if (active_music_chan_) gui_.sounds.TerminateChannel(active_music_chan_);
}

std::unique_ptr<Jukebox> Jukebox::play(gui::Gui& gui, const std::string& file, double desired_volume) {
  const std::filesystem::path path = gui.application.files.path("assets/music/" + file);
  if (!exists(path)) return nullptr;
  runtime::SoundPtr music;  // stays null if the file is broken, which is logged
  gui.application.errors.guard([&] { music = runtime::Sound::load(path); });
  if (!music) return nullptr;

  const Track track{music};
  const std::vector<Track> tracks{track};
  auto jukebox = std::make_unique<Jukebox>(gui, tracks, desired_volume);
  jukebox->start();
  return jukebox;
}

void Jukebox::start() {
  ASSERT(!playing(), "the music is already playing");
  state_ = State::playing;
  playTrack(takeNext());
  update_job_ = gui_.loop.task.runEachFrame([this] { return update(); });
}

void Jukebox::mute() {
  if (state_ == State::playing) fading_.setTarget(0);
}
void Jukebox::unmute() {
  if (state_ == State::playing) fading_.setTarget(1);
}
void Jukebox::stop() {
  if (state_ != State::playing) return;
  fading_.setTarget(0);
  state_ = State::ending;
}

// Called once a frame. Returns false when the music has ended.
bool Jukebox::update() {
  const bool has_faded_out = state_ == State::ending && fading_.value() == 0;
  if (has_faded_out) {
    if (active_music_chan_) gui_.sounds.TerminateChannel(active_music_chan_);
    active_music_chan_ = nullptr;
    state_ = State::silent;
    return false;
  }
  if (active_music_chan_) {
    const double volume = core::discretize(currentVolume(), 0.01);  // in steps of 1 %
    gui_.sounds.SetChannelVolume(active_music_chan_, volume);
  }
  return true;
}

double Jukebox::currentVolume() {
  if (!playing()) return 0;
  return fading_.value() * max_volume_;
}

// Choosing tracks and loops

// Returns the first track and puts it at the end of the list, so that the tracks repeat in the same order.
Jukebox::Track Jukebox::takeNext() {
  const Track next = tracks_.front();
  tracks_.erase(tracks_.begin());
  tracks_.push_back(next);
  return next;
}

void Jukebox::playTrack(Track track) {
  const std::size_t loop_count = track.size();
  current_.loops = std::move(track);
  current_.times_played = std::vector<int>(loop_count);  // 0 for each loop
  current_.successor.reset();
  playLoop();
}

// Plays one of the current track's loops, and then calls `loopEnded`.
void Jukebox::playLoop() {
  if (state_ == State::ending) return;
  const std::size_t loop = chooseLoop();
  ++current_.times_played[loop];

  int repeats = 0;
  if (max_loop_repeats_ > 0) repeats = static_cast<int>(random_.Inclusive(max_loop_repeats_));
  const bool is_only_loop = tracks_.size() == 1 && current_.loops.size() == 1;
  // The mixer repeats a single loop, since restarting it here would leave a gap of one frame.
  if (is_only_loop) repeats = gui::SoundManager::endless;

  const auto on_end = [this] { loopEnded(); };
  active_music_chan_ = gui_.sounds.PlayMusic(current_.loops[loop], currentVolume(), repeats, on_end);
}

// Plays the next track if the loop was this track's last one. Otherwise plays another loop, and decides
// whether it will be the last.
void Jukebox::loopEnded() {
  active_music_chan_ = nullptr;
  if (current_.successor) return playTrack(*current_.successor);

  // On average, each loop is started five times. After that, the next loop may be the last one.
  constexpr int min_plays_per_loop = 5;
  const int min_plays = min_plays_per_loop * static_cast<int>(current_.loops.size());
  const bool may_end = countPlayedLoops() >= min_plays;
  if (may_end) {
    constexpr std::uint32_t chance_of_last_loop = 30;  // percent
    const std::uint32_t draw = random_.Exclusive(100);
    if (draw < chance_of_last_loop) current_.successor = takeNext();
  }
  playLoop();
}

// Returns how many loops of the current track have been started. One that was started twice counts twice.
int Jukebox::countPlayedLoops() const {
  int plays = 0;
  for (const int times_played : current_.times_played) plays += times_played;
  return plays;
}

// Returns the index of the loop to play. Each track begins with its first loop. After that, loops that have
// been played less are more likely.
std::size_t Jukebox::chooseLoop() {
  const std::vector<int>& times_played = current_.times_played;
  const bool is_track_new = times_played[0] == 0;
  if (is_track_new) return 0;

  const double plays = countPlayedLoops();
  const std::vector<std::size_t> candidates = shuffledLoops();
  for (const std::size_t loop : candidates) {
    const double share = times_played[loop] / plays;
    const int chance = static_cast<int>(100 * (1 - share));  // percent
    const int draw = static_cast<int>(random_.Exclusive(100));
    if (draw < chance) return loop;
  }
  return candidates.front();
}

// Returns the indexes of the track's loops in random order.
std::vector<std::size_t> Jukebox::shuffledLoops() {
  std::vector<std::size_t> remaining;
  for (std::size_t loop = 0; loop < current_.loops.size(); ++loop) remaining.push_back(loop);

  std::vector<std::size_t> shuffled;
  while (!remaining.empty()) {
    const std::uint32_t index = random_.Exclusive(static_cast<std::uint32_t>(remaining.size()));
    shuffled.push_back(remaining[index]);
    remaining.erase(remaining.begin() + index);
  }
  return shuffled;
}

}  // namespace lobby
