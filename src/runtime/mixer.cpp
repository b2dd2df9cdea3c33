#include "runtime/mixer.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_mixer.h>

#include <algorithm>
#include <stdexcept>
#include <string_view>

#include "runtime/bytes.h"
#include "runtime/file.h"

namespace runtime {

// The length as the file's header gives it; 0 for anything but a WAV file.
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

// The library knows the others, but only while it has a device, for which a silent one will do.
static double lengthOf(const std::string& bytes) {
  const bool silent = Mix_QuerySpec(nullptr, nullptr, nullptr) == 0;
  if (silent) {
    SDL_SetHintWithPriority(SDL_HINT_AUDIODRIVER, "dummy", SDL_HINT_OVERRIDE);
    SDL_InitSubSystem(SDL_INIT_AUDIO);
    SDL_ResetHint(SDL_HINT_AUDIODRIVER);
    SDL_AudioInit("dummy");     // a mixer that found no device still holds another driver
    constexpr int atOnce = 64;  // samples; closing waits for them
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
  if (self != mixer_->playing_.end()) mixer_->playing_.erase(self);  // perhaps the end of this object
}

Mixer::Mixer(const Clock& clock, Errors& errors, bool device)
    : clock_(clock), errors_(errors), device_(device) {
  if (!device_) return;
  // Stays started without a device, too: ending it takes a tenth of a second.
  started_ = SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
  device_ = started_ && Mix_OpenAudioDevice(44100, AUDIO_S16SYS, 2, 1024, nullptr, 0) == 0;
  if (device_) Mix_AllocateChannels(channels);
}

Mixer::~Mixer() {
  while (!playing_.empty()) SoundChannelPtr(playing_.back())->stop();
  if (device_) Mix_CloseAudio();
  if (started_) SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

// The library's own volume ends at the recorded level.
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
  channel->endsAt_ =
      clock_.milliseconds() + std::max(0., sound->seconds() - start) * 1000 * (1. + std::max(0, repeats));
  if (device_) {
    if (!sound->chunk_) {
      sound->chunk_ = std::shared_ptr<Mix_Chunk>(Mix_LoadWAV_RW(open(sound->bytes_), 1), Mix_FreeChunk);
      if (sound->chunk_) std::string().swap(sound->bytes_);
    }
    auto* chunk = static_cast<Mix_Chunk*>(sound->chunk_.get());
    if (chunk && start > 0) {
      const auto skipped = static_cast<Uint32>(std::min(start * 44100, chunk->alen / 4.)) * 4;
      chunk = Mix_QuickLoad_RAW(chunk->abuf + skipped, chunk->alen - skipped);
      channel->part_ = std::shared_ptr<Mix_Chunk>(chunk, Mix_FreeChunk);
    }
    // One that has ended by itself keeps its place until its completion is told.
    int free = 0;
    while (std::any_of(playing_.begin(), playing_.end(),
                       [&](const auto& other) { return other->device_ == free; })) {
      ++free;
    }
    if (chunk) {
      channel->device_ = free;
      channel->apply();
      Mix_RegisterEffect(free, amplify, nullptr, &gains_[free]);
      channel->device_ = Mix_PlayChannel(free, chunk, repeats);
    }
  }
  channel->sound_ = std::move(sound);
  playing_.push_back(channel);
  return channel;
}

void Mixer::setLevel(double level) {
  level_ = level;
  for (const auto& channel : playing_) channel->apply();
}

void Mixer::completeFinished() {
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
