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

static constexpr int samplesPerSecond = 44100;
static constexpr int numSpeakers = 2;

// The length in seconds from the file's header; 0 if it isn't a WAV file. Such a file consists of chunks: a
// name of four letters, a size, and the content.
static double lengthOfWav(std::string_view file) {
  const bool isWav = file.size() >= 12 && file.starts_with("RIFF") && file.substr(8, 4) == "WAVE";
  if (!isWav) return 0;

  double bytesPerSecond = 0;
  ByteReader reader(file.substr(12));  // the chunks begin after "RIFF", a size and "WAVE"
  while (reader.left() >= 8) {         // the length of a chunk's name and size
    const std::string_view name = reader.take(4);
    const std::size_t statedSize = reader.read<std::uint32_t>();
    const std::size_t size = std::min(statedSize, reader.left());  // smaller if the file is truncated
    const bool isSamples = name == "data";
    if (isSamples) {
      const bool hasFormat = bytesPerSecond > 0;
      return hasFormat ? static_cast<double>(size) / bytesPerSecond : 0;
    }

    const std::size_t paddedSize = statedSize + statedSize % 2;  // chunks begin at even positions
    const std::string_view content = reader.take(std::min(paddedSize, reader.left()));
    const bool isFormat = name == "fmt " && size >= 16;
    if (isFormat) {
      ByteReader formatReader(content.substr(8));  // skips the encoding, the speakers and the sample rate
      bytesPerSecond = formatReader.read<std::uint32_t>();
    }
  }
  return 0;
}

// Lets SDL read these bytes like a file. They must outlive the stream.
static SDL_RWops* streamOf(const std::string& bytes) {
  return SDL_RWFromConstMem(bytes.data(), static_cast<int>(bytes.size()));
}

// SDL_mixer has one device for the whole process. This is locked while the device is opened or closed.
static std::mutex deviceChanges;

// Locks the device, because SDL_mixer also removes the chunk from the device's channels.
static void freeChunk(Mix_Chunk* chunk) {
  const std::scoped_lock lock(deviceChanges);
  Mix_FreeChunk(chunk);
}

// Opens a device that plays nothing, because SDL_mixer needs one to measure a sound.
// Called while no other device is open.
static void openSilentDevice() {
  SDL_SetHintWithPriority(SDL_HINT_AUDIODRIVER, "dummy", SDL_HINT_OVERRIDE);
  SDL_InitSubSystem(SDL_INIT_AUDIO);  // starts this driver, unless a mixer has already started another one
  SDL_AudioInit("dummy");             // replaces the mixer's driver, which has found no device
  SDL_ResetHint(SDL_HINT_AUDIODRIVER);
  constexpr int samplesPerBuffer = 64;  // few, because closing the device waits for them
  Mix_OpenAudio(samplesPerSecond, AUDIO_S16SYS, numSpeakers, samplesPerBuffer);
}

// The length in seconds of a sound that isn't a WAV file. SDL_mixer can only measure it while a device is
// open, so this opens a silent one if necessary.
static double measuredLength(const std::string& bytes) {
  const std::scoped_lock lock(deviceChanges);
  const bool isDeviceOpen = Mix_QuerySpec(nullptr, nullptr, nullptr) != 0;
  if (!isDeviceOpen) openSilentDevice();
  double seconds = 0;
  Mix_Music* const music = Mix_LoadMUS_RW(streamOf(bytes), /*freesrc=*/1);
  if (music) {  // null if it isn't a readable sound
    seconds = Mix_MusicDuration(music);
    Mix_FreeMusic(music);
  }
  if (!isDeviceOpen) {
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
  if (sound->seconds_ <= 0) sound->seconds_ = measuredLength(sound->bytes_);  // it isn't a valid WAV file
  if (sound->seconds_ <= 0) throw std::runtime_error(name + ": not a readable sound");
  return sound;
}

void Sound::decodeSamples() const {
  if (chunk_) return;
  Mix_Chunk* const chunk = Mix_LoadWAV_RW(streamOf(bytes_), /*freesrc=*/1);
  chunk_ = std::shared_ptr<Mix_Chunk>(chunk, freeChunk);
  if (chunk_) std::string().swap(bytes_);  // frees the memory
}

void SoundChannel::setVolume(double volume) {
  volume_ = volume;
  applyVolume();
}

void SoundChannel::setPanning(double panning) {
  panning_ = std::clamp(panning, -1., 1.);
  applyVolume();
}

// Passes the volume of both speakers on to the audio thread.
void SoundChannel::applyVolume() const {
  const bool isOnDevice = deviceChannel_ >= 0;
  if (!playing_ || !isOnDevice) return;
  const double volume = volume_ * mixer_->level_;
  // Panning to the left makes the right speaker quieter, and the other way round.
  const double leftShare = std::min(1., 1 - panning_);
  const double rightShare = std::min(1., 1 + panning_);
  Mixer::Gain& gain = mixer_->gains_[deviceChannel_];
  gain.left = static_cast<float>(volume * leftShare);
  gain.right = static_cast<float>(volume * rightShare);
}

void SoundChannel::stop() {
  if (!playing_) return;
  playing_ = false;
  const bool isOnDevice = deviceChannel_ >= 0;
  if (isOnDevice) Mix_HaltChannel(deviceChannel_);

  auto& channels = mixer_->channels_;
  const auto isThis = [this](const auto& channel) { return channel.get() == this; };
  const auto self = std::ranges::find_if(channels, isThis);
  if (self != channels.end()) channels.erase(self);  // may destroy this object
}

// `wantsDevice` is false if sounds should only take their time, without being heard.
Mixer::Mixer(const Clock& clock, Errors& errors, bool wantsDevice)
    : clock_(clock), errors_(errors), wantsDevice_(wantsDevice) {
  if (!wantsDevice_) return;
  isDeviceWorking_ = openDevice();
  lastAttemptAt_ = clock_.milliseconds();
}

Mixer::~Mixer() {
  while (!channels_.empty()) {
    const SoundChannelPtr channel = channels_.back();  // a copy, because `stop` removes it from the list
    channel->stop();
  }
  if (openAttempt_.valid()) openAttempt_.wait();  // its thread uses this object
  stopAudio();
}

// The device

static int numListedDevices() { return SDL_GetNumAudioDevices(/*iscapture=*/0); }

// Closes the device, if one is open, and stops SDL's audio.
void Mixer::stopAudio() {
  if (isDeviceOpen_) Mix_CloseAudio();
  if (isAudioStarted_) SDL_QuitSubSystem(SDL_INIT_AUDIO);
  isDeviceOpen_ = false;
  isAudioStarted_ = false;
}

// Closes a lost device, and opens another one. Returns false if there is none. Audio then stays started until
// the next attempt, because stopping it takes 0.1 s.
bool Mixer::openDevice() {
  const std::scoped_lock lock(deviceChanges);
  const bool wasAudioStarted = isAudioStarted_;  // by an earlier attempt
  stopAudio();  // so that SDL chooses its driver again, since another one may have a device now
  isAudioStarted_ = SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
  if (!isAudioStarted_) return false;

  // Some drivers never list their devices, so the first attempt ignores the list. Later ones need it, because
  // drivers log a lot when opening fails.
  const bool isFirstAttempt = !wasAudioStarted;
  if (!isFirstAttempt && numListedDevices() == 0) return false;

  constexpr int samplesPerBuffer = 1024;
  constexpr const char* defaultDevice = nullptr;
  const int result = Mix_OpenAudioDevice(samplesPerSecond, AUDIO_S16SYS, numSpeakers, samplesPerBuffer,
                                         defaultDevice, /*allowed_changes=*/0);
  isDeviceOpen_ = result == 0;
  if (!isDeviceOpen_) return false;
  Mix_AllocateChannels(maxChannels);
  wasDeviceListed_ = numListedDevices() > 0;  // `isDeviceLost` checks whether it still is
  return true;
}

// Returns whether the open device was lost, for example unplugged. SDL 2 stops such a device. But newer
// systems run SDL 2 on top of SDL 3, which only removes it from the list of devices.
bool Mixer::isDeviceLost() const {
  static constexpr SDL_AudioDeviceID firstDevice = 2;  // SDL reserves 1 for an older interface
  const bool isStopped = SDL_GetAudioDeviceStatus(firstDevice) == SDL_AUDIO_STOPPED;
  if (isStopped) return true;
  return wasDeviceListed_ && numListedDevices() == 0;
}

// Opens a device if it was lost or missing, for example because headphones were unplugged or the sound server
// started after the game. Called in each turn, while `openAttempt_` may still be running.
void Mixer::replaceLostDevice() {
  const bool isOpening = openAttempt_.valid();
  if (isOpening) {
    const bool isOpened = finishOpening();
    if (!isOpened) return;
  }
  if (isDeviceWorking_ && isDeviceLost()) {
    isDeviceWorking_ = false;
    for (const auto& channel : channels_) channel->deviceChannel_ = -1;  // they continue silently
  }
  if (isDeviceWorking_) return;

  constexpr double pause = 5000;  // milliseconds between two attempts
  const double now = clock_.milliseconds();
  if (now < lastAttemptAt_ + pause) return;
  lastAttemptAt_ = now;
  openAttempt_ = std::async(std::launch::async, [this] { return openDevice(); });
}

// Continues the sounds once the new device is open. Returns false if opening it has failed or isn't over yet.
bool Mixer::finishOpening() {
  const std::future_status status = openAttempt_.wait_for(std::chrono::seconds(0));
  const bool isAttemptOver = status == std::future_status::ready;
  if (!isAttemptOver) return false;
  isDeviceWorking_ = openAttempt_.get();
  if (!isDeviceWorking_) return false;
  for (const auto& channel : channels_) resume(*channel);
  return true;
}

// Called by the audio thread for each part of a sound. Applies volume and panning to the samples, because
// SDL_mixer can't play sounds louder than recorded.
void Mixer::amplify(int, void* stream, int bytes, void* gain) {
  const auto& [left, right] = *static_cast<const Mixer::Gain*>(gain);
  const float factors[] = {left, right};
  auto* samples = static_cast<std::int16_t*>(stream);  // for the left and the right speaker in turn
  const int numSamples = bytes / 2;
  for (int i = 0; i < numSamples; ++i) {
    const float amplified = static_cast<float>(samples[i]) * factors[i % 2];
    samples[i] = static_cast<std::int16_t>(std::clamp(amplified, -32768.f, 32767.f));
  }
}

SoundChannelPtr Mixer::play(SoundPtr sound, double volume, int repeats, double start) {
  if (!sound || channels_.size() >= maxChannels) return nullptr;
  auto channel = std::make_shared<SoundChannel>();
  channel->mixer_ = this;
  channel->volume_ = volume;
  channel->sound_ = std::move(sound);
  begin(*channel, start, std::max(0, repeats));
  channels_.push_back(channel);
  return channel;
}

// Plays the sound from `start` (seconds) on. Without a device it is silent, but ends after the same time.
void Mixer::begin(SoundChannel& channel, double start, int repeats) {
  channel.start_ = start;
  channel.repeats_ = repeats;
  const double milliseconds = std::max(0., channel.sound().seconds() - start) * 1000;
  const double timesPlayed = 1. + repeats;  // the first time and the repeats
  channel.begunAt_ = clock_.milliseconds();
  channel.endsAt_ = channel.begunAt_ + milliseconds * timesPlayed;
  if (isDeviceWorking_) playOnDevice(channel);
}

// Returns the samples from `start` (seconds) on. They aren't copied, so `chunk` must exist as long as the
// result.
static std::shared_ptr<Mix_Chunk> samplesFrom(const Mix_Chunk& chunk, double start) {
  constexpr int bytesPerSample = 2 * numSpeakers;
  const Uint32 numBytes = chunk.alen;
  const double numSamples = numBytes / double{bytesPerSample};
  const double numSkipped = std::min(start * samplesPerSecond, numSamples);
  const Uint32 skippedBytes = static_cast<Uint32>(numSkipped) * bytesPerSample;
  Mix_Chunk* const rest = Mix_QuickLoad_RAW(chunk.abuf + skippedBytes, numBytes - skippedBytes);
  return {rest, freeChunk};
}

// Starts the sound on a free channel of the device. If that fails, the sound stays silent.
void Mixer::playOnDevice(SoundChannel& channel) {
  const Sound& sound = channel.sound();
  sound.decodeSamples();
  auto* samples = static_cast<Mix_Chunk*>(sound.chunk_.get());
  if (!samples) return;  // they can't be decoded
  if (channel.start_ > 0) {
    channel.samplesFromStart_ = samplesFrom(*samples, channel.start_);
    samples = static_cast<Mix_Chunk*>(channel.samplesFromStart_.get());
  }
  const int number = freeDeviceChannel();
  channel.deviceChannel_ = number;
  channel.applyVolume();  // sets `gains_[number]`
  constexpr Mix_EffectDone_t onEnd = nullptr;
  // SDL_mixer removes the effect when the channel ends.
  Mix_RegisterEffect(number, amplify, onEnd, &gains_[number]);
  const bool isPlaying = Mix_PlayChannel(number, samples, channel.repeats_) >= 0;
  if (!isPlaying) channel.deviceChannel_ = -1;  // it continues silently
}

// Returns the number of a free SDL channel. The channel of a finished sound isn't free before the sound's
// completion is called.
int Mixer::freeDeviceChannel() const {
  std::array<bool, maxChannels> isTaken{};  // by number
  for (const auto& channel : channels_) {
    const bool isOnDevice = channel->deviceChannel_ >= 0;
    if (isOnDevice) isTaken[channel->deviceChannel_] = true;
  }
  int number = 0;
  while (isTaken[number]) ++number;  // ends, because `play` limits the number of sounds
  return number;
}

// Continues a sound on a new device. If repeats are left, the current repeat starts again from its beginning.
// Otherwise the sound continues where it would be without the interruption.
void Mixer::resume(SoundChannel& channel) {
  const double now = clock_.milliseconds();
  if (now >= channel.endsAt_) return;
  const double length = channel.sound().seconds() - channel.start_;  // of each repeat
  const double secondsPassed = (now - channel.begunAt_) / 1000;
  const double repeatsPassed = std::floor(secondsPassed / length);
  if (repeatsPassed < channel.repeats_) {
    const int repeatsLeft = channel.repeats_ - static_cast<int>(repeatsPassed);
    begin(channel, channel.start_, repeatsLeft);
  } else {
    const double position = channel.start_ + secondsPassed - repeatsPassed * length;
    begin(channel, position, /*repeats=*/0);
  }
}

void Mixer::setLevel(double level) {
  level_ = level;
  for (const auto& channel : channels_) channel->applyVolume();
}

// Silent sounds, which aren't played on a device, end when their time is over.
bool Mixer::isFinished(const SoundChannel& channel) const {
  const bool isOnDevice = channel.deviceChannel_ >= 0;
  if (isOnDevice) return !Mix_Playing(channel.deviceChannel_);
  return clock_.milliseconds() >= channel.endsAt_;
}

void Mixer::completeFinished() {
  if (wantsDevice_) replaceLostDevice();
  std::size_t i = 0;
  while (i < channels_.size()) {
    const SoundChannelPtr channel = channels_[i];  // a copy, because it is removed from the list below
    if (!isFinished(*channel)) {
      ++i;
      continue;
    }
    channels_.erase(channels_.begin() + static_cast<std::ptrdiff_t>(i));  // the next one moves to this index
    channel->playing_ = false;
    const auto completion = channel->completion;  // a copy, because the call may replace it
    if (completion) errors_.guard(completion);
  }
}

}  // namespace runtime
