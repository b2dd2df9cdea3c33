#include "runtime/mixer.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_mixer.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace runtime {

// The length as the file's header gives it; 0 for anything but a WAV file.
static double lengthOf(const std::vector<std::uint8_t>& wav) {
  const auto number = [&](std::size_t position) {
    std::uint32_t value = 0;
    for (int i = 3; i >= 0; --i) value = value << 8 | wav[position + i];
    return value;
  };
  const auto is = [&](std::size_t position, const char* word) {
    return std::memcmp(wav.data() + position, word, 4) == 0;
  };
  if (wav.size() < 12 || !is(0, "RIFF") || !is(8, "WAVE")) return 0;
  double bytesPerSecond = 0;
  for (std::size_t chunk = 12; chunk + 8 <= wav.size();) {
    const std::size_t size = number(chunk + 4), rest = wav.size() - chunk - 8;
    if (is(chunk, "fmt ") && rest >= 16) bytesPerSecond = number(chunk + 16);
    if (is(chunk, "data")) {
      return bytesPerSecond > 0 ? static_cast<double>(std::min(size, rest)) / bytesPerSecond : 0;
    }
    chunk += 8 + size + size % 2;
  }
  return 0;
}

std::shared_ptr<const Sound> Sound::load(const std::filesystem::path& wav) {
  std::ifstream file(wav, std::ios::binary);
  auto sound = std::make_shared<Sound>();
  sound->bytes_.assign(std::istreambuf_iterator<char>(file), {});
  sound->seconds_ = lengthOf(sound->bytes_);
  if (sound->seconds_ <= 0) throw std::runtime_error(wav.string() + ": not a readable WAV file");
  return sound;
}

void SoundChannel::setVolume(double volume) {
  volume_ = volume;
  if (playing_ && device_ >= 0) mixer_->gains_[device_] = static_cast<float>(volume);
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
  device_ = SDL_InitSubSystem(SDL_INIT_AUDIO) == 0 &&
            Mix_OpenAudioDevice(44100, AUDIO_S16SYS, 2, 1024, nullptr, 0) == 0;
  if (device_) Mix_AllocateChannels(channels);
}

Mixer::~Mixer() {
  while (!playing_.empty()) SoundChannelPtr(playing_.back())->stop();
  if (!device_) return;
  Mix_CloseAudio();
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

// The library's own volume ends at the recorded level.
static void amplify(int, void* stream, int bytes, void* gain) {
  const float factor = *static_cast<const std::atomic<float>*>(gain);
  auto* samples = static_cast<std::int16_t*>(stream);
  for (int i = 0; i < bytes / 2; ++i) {
    samples[i] =
        static_cast<std::int16_t>(std::clamp(static_cast<float>(samples[i]) * factor, -32768.f, 32767.f));
  }
}

SoundChannelPtr Mixer::play(SoundPtr sound, double volume) {
  if (!sound || playing_.size() >= channels) return nullptr;
  auto channel = std::make_shared<SoundChannel>();
  channel->mixer_ = this;
  channel->endsAt_ = clock_.milliseconds() + sound->seconds() * 1000;
  if (device_) {
    if (!sound->chunk_) {
      SDL_RWops* file = SDL_RWFromConstMem(sound->bytes_.data(), static_cast<int>(sound->bytes_.size()));
      sound->chunk_ = std::shared_ptr<Mix_Chunk>(Mix_LoadWAV_RW(file, 1), Mix_FreeChunk);
    }
    // One that has ended by itself keeps its place until its completion is told.
    int free = 0;
    while (std::any_of(playing_.begin(), playing_.end(),
                       [&](const auto& other) { return other->device_ == free; })) {
      ++free;
    }
    if (auto* chunk = static_cast<Mix_Chunk*>(sound->chunk_.get())) {
      gains_[free] = static_cast<float>(volume);
      Mix_RegisterEffect(free, amplify, nullptr, &gains_[free]);
      channel->device_ = Mix_PlayChannel(free, chunk, 0);
    }
  }
  channel->volume_ = volume;
  channel->sound_ = std::move(sound);
  playing_.push_back(channel);
  return channel;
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
