#include "runtime/mixer.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_mixer.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "runtime/bytes.h"
#include "runtime/file.h"

namespace runtime {

// The length in seconds from the file's header; 0 if it isn't a WAV file.
static double lengthOfWav(std::string_view file) {
  if (file.size() < 12 || !file.starts_with("RIFF") || file.substr(8, 4) != "WAVE") return 0;
  ByteReader reader(file.substr(12));
  double bytesPerSecond = 0;
  while (reader.left() >= 8) {
    const std::string_view name = reader.take(4);
    const std::size_t size = reader.read<std::uint32_t>(), rest = std::min(size, reader.left());
    if (name == "data") return bytesPerSecond > 0 ? static_cast<double>(rest) / bytesPerSecond : 0;
    const std::string_view chunk = reader.take(std::min(size + size % 2, reader.left()));
    if (name == "fmt " && rest >= 16) bytesPerSecond = ByteReader(chunk.substr(8)).read<std::uint32_t>();
  }
  return 0;
}

static SDL_RWops* open(const std::string& bytes) {
  return SDL_RWFromConstMem(bytes.data(), static_cast<int>(bytes.size()));
}

// SDL_mixer has one device for the whole process. This is locked while the device is opened or closed.
static std::mutex deviceChanges;

static void freeChunk(Mix_Chunk* chunk) {
  const std::scoped_lock lock(deviceChanges);
  Mix_FreeChunk(chunk);
}

// The length in seconds of a sound that isn't a WAV file. SDL_mixer can only measure it while a device is
// open, so this opens a silent one if necessary.
static double lengthOf(const std::string& bytes) {
  const std::scoped_lock lock(deviceChanges);
  const bool silent = Mix_QuerySpec(nullptr, nullptr, nullptr) == 0;
  if (silent) {
    SDL_SetHintWithPriority(SDL_HINT_AUDIODRIVER, "dummy", SDL_HINT_OVERRIDE);
    SDL_InitSubSystem(SDL_INIT_AUDIO);
    // A mixer without a device may have initialised SDL with another driver, which this replaces.
    SDL_AudioInit("dummy");
    SDL_ResetHint(SDL_HINT_AUDIODRIVER);
    constexpr int atOnce = 64;  // samples per buffer; few, because closing the device waits for them
    Mix_OpenAudio(44100, AUDIO_S16SYS, 2, atOnce);
  }
  std::unique_ptr<Mix_Music, void (*)(Mix_Music*)> music(Mix_LoadMUS_RW(open(bytes), 1), Mix_FreeMusic);
  const double seconds = music ? Mix_MusicDuration(music.get()) : 0;
  music.reset();
  if (silent) {
    Mix_CloseAudio();
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
  }
  return seconds;
}

SoundPtr Sound::load(const std::filesystem::path& file) { return decode(readFile(file), file.string()); }

SoundPtr Sound::decode(std::string bytes, const std::string& name) {
  auto sound = std::make_shared<Sound>();
  sound->name_ = name;
  sound->bytes_ = std::move(bytes);
  sound->seconds_ = lengthOfWav(sound->bytes_);
  if (sound->seconds_ <= 0) sound->seconds_ = lengthOf(sound->bytes_);
  if (sound->seconds_ <= 0) throw std::runtime_error(name + ": not a readable sound");
  return sound;
}

void SoundChannel::setVolume(double volume) {
  volume_ = volume;
  apply();
}

void SoundChannel::setPanning(double panning) {
  panning_ = std::clamp(panning, -1., 1.);
  apply();
}

void SoundChannel::apply() const {
  if (!playing_ || device_ < 0) return;
  const double gain = volume_ * mixer_->level_;
  mixer_->gains_[device_].left = static_cast<float>(gain * std::min(1., 1 - panning_));
  mixer_->gains_[device_].right = static_cast<float>(gain * std::min(1., 1 + panning_));
}

void SoundChannel::stop() {
  if (!playing_) return;
  playing_ = false;
  if (device_ >= 0) Mix_HaltChannel(device_);
  const auto self = std::find_if(mixer_->playing_.begin(), mixer_->playing_.end(),
                                 [&](const auto& channel) { return channel.get() == this; });
  if (self != mixer_->playing_.end()) mixer_->playing_.erase(self);  // may destroy this object
}

Mixer::Mixer(const Clock& clock, Errors& errors, bool device)
    : clock_(clock), errors_(errors), wantsDevice_(device) {
  if (!wantsDevice_) return;
  isOpen_ = openDevice();
  triedAt_ = clock_.milliseconds();
}

Mixer::~Mixer() {
  while (!playing_.empty()) SoundChannelPtr(playing_.back())->stop();
  if (opening_.valid()) isOpen_ = opening_.get();
  if (holdsDevice_) Mix_CloseAudio();
  if (started_) SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

// The device

bool Mixer::openDevice() {
  const std::scoped_lock lock(deviceChanges);
  const bool isFirst = !started_;
  if (std::exchange(holdsDevice_, false)) Mix_CloseAudio();
  // Restarts SDL's audio. It then chooses its driver again, since another one may have a device now.
  if (!isFirst) SDL_QuitSubSystem(SDL_INIT_AUDIO);
  // Stays initialised even without a device, because shutting down takes 0.1 s.
  started_ = SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
  // After the first attempt, only opens a device if there is one, because failures make drivers log a lot.
  if (!started_ || (!isFirst && SDL_GetNumAudioDevices(0) == 0)) return false;
  if (Mix_OpenAudioDevice(44100, AUDIO_S16SYS, 2, 1024, nullptr, 0) != 0) return false;
  Mix_AllocateChannels(channels);
  isListed_ = SDL_GetNumAudioDevices(0) > 0;
  return holdsDevice_ = true;
}

// Returns whether the open device was lost, for example unplugged. SDL 2 stops such a device. But newer
// systems run SDL 2 on top of SDL 3, which only removes it from the list of devices.
bool Mixer::lostDevice() const {
  static constexpr SDL_AudioDeviceID first = 2;
  return SDL_GetAudioDeviceStatus(first) == SDL_AUDIO_STOPPED ||
         (isListed_ && SDL_GetNumAudioDevices(0) == 0);
}

// Opens a device if it was lost or missing, for example because headphones were unplugged or the sound server
// started after the game.
void Mixer::keepDevice() {
  static constexpr double pause = 5000;  // milliseconds between two attempts
  const double now = clock_.milliseconds();
  if (opening_.valid()) {
    if (opening_.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
    isOpen_ = opening_.get();
    if (!isOpen_) return;
    for (const auto& channel : playing_) resume(*channel);
  }
  if (isOpen_ && lostDevice()) {
    isOpen_ = false;
    for (const auto& channel : playing_) channel->device_ = -1;
  }
  if (isOpen_ || now < triedAt_ + pause) return;
  triedAt_ = now;
  opening_ = std::async(std::launch::async, [this] { return openDevice(); });
}

// Applies volume and panning to the samples, because SDL_mixer can't play sounds louder than recorded.
void Mixer::amplify(int, void* stream, int bytes, void* gain) {
  const auto& [left, right] = *static_cast<const Mixer::Gain*>(gain);
  const float factors[] = {left, right};
  auto* samples = static_cast<std::int16_t*>(stream);
  for (int i = 0; i < bytes / 2; ++i) {
    samples[i] = static_cast<std::int16_t>(
        std::clamp(static_cast<float>(samples[i]) * factors[i % 2], -32768.f, 32767.f));
  }
}

SoundChannelPtr Mixer::play(SoundPtr sound, double volume, int repeats, double start) {
  if (!sound || playing_.size() >= channels) return nullptr;
  auto channel = std::make_shared<SoundChannel>();
  channel->mixer_ = this;
  channel->volume_ = volume;
  channel->sound_ = std::move(sound);
  begin(*channel, start, std::max(0, repeats));
  playing_.push_back(channel);
  return channel;
}

void Mixer::begin(SoundChannel& channel, double start, int repeats) {
  channel.start_ = start;
  channel.repeats_ = repeats;
  channel.begunAt_ = clock_.milliseconds();
  channel.endsAt_ =
      channel.begunAt_ + std::max(0., channel.sound().seconds() - start) * 1000 * (1. + repeats);
  if (isOpen_) playOnDevice(channel);
}

void Mixer::playOnDevice(SoundChannel& channel) {
  const Sound& sound = channel.sound();
  if (!sound.chunk_) {
    sound.chunk_ = std::shared_ptr<Mix_Chunk>(Mix_LoadWAV_RW(open(sound.bytes_), 1), freeChunk);
    if (sound.chunk_) std::string().swap(sound.bytes_);
  }
  auto* chunk = static_cast<Mix_Chunk*>(sound.chunk_.get());
  if (!chunk) return;
  if (channel.start_ > 0) {
    const auto skipped = static_cast<Uint32>(std::min(channel.start_ * 44100, chunk->alen / 4.)) * 4;
    chunk = Mix_QuickLoad_RAW(chunk->abuf + skipped, chunk->alen - skipped);
    channel.part_ = std::shared_ptr<Mix_Chunk>(chunk, freeChunk);
  }
  // Finds a free SDL channel. The channel of a finished sound isn't free before the sound's completion is
  // called.
  int free = 0;
  while (std::ranges::any_of(playing_, [&](const auto& other) { return other->device_ == free; })) ++free;
  channel.device_ = free;
  channel.apply();
  Mix_RegisterEffect(free, amplify, nullptr, &gains_[free]);
  channel.device_ = Mix_PlayChannel(free, chunk, channel.repeats_);
}

// Continues a sound on a new device. If repeats are left, the current repeat starts again from its beginning.
// Otherwise the sound continues where it would be without the interruption.
void Mixer::resume(SoundChannel& channel) {
  const double now = clock_.milliseconds();
  if (now >= channel.endsAt_) return;
  const double length = channel.sound().seconds() - channel.start_, passed = (now - channel.begunAt_) / 1000,
               rounds = std::floor(passed / length);
  if (rounds < channel.repeats_) {
    begin(channel, channel.start_, channel.repeats_ - static_cast<int>(rounds));
  } else {
    begin(channel, channel.start_ + passed - rounds * length, 0);
  }
}

void Mixer::setLevel(double level) {
  level_ = level;
  for (const auto& channel : playing_) channel->apply();
}

void Mixer::completeFinished() {
  if (wantsDevice_) keepDevice();
  for (std::size_t i = 0; i < playing_.size();) {
    const SoundChannelPtr channel = playing_[i];
    const bool plays =
        channel->device_ >= 0 ? Mix_Playing(channel->device_) : clock_.milliseconds() < channel->endsAt_;
    if (plays) {
      ++i;
      continue;
    }
    playing_.erase(playing_.begin() + static_cast<std::ptrdiff_t>(i));
    channel->playing_ = false;
    if (const auto completion = channel->completion) errors_.guard(completion);
  }
}

}  // namespace runtime
