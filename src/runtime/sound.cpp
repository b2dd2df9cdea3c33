#include "runtime/sound.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_mixer.h>

#include <algorithm>
#include <mutex>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "runtime/bytes.h"
#include "runtime/file.h"
#include "runtime/sound_device.h"

namespace runtime {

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

// Locks the device, because SDL_mixer also removes the chunk from the device's channels.
static void freeChunk(Mix_Chunk* chunk) {
  const std::scoped_lock lock(SoundDevice::changes);
  Mix_FreeChunk(chunk);
}

// Opens a device that plays nothing, which the driver "dummy" provides. Called while no other device is open.
static void openSilentDevice() {
  constexpr const char* silentDriver = "dummy";
  const bool hasDriver = SDL_WasInit(SDL_INIT_AUDIO) != 0;  // of a SoundDevice that has found no device
  SDL_SetHintWithPriority(SDL_HINT_AUDIODRIVER, silentDriver, SDL_HINT_OVERRIDE);
  SDL_InitSubSystem(SDL_INIT_AUDIO);           // starts the silent driver, unless there is one already
  if (hasDriver) SDL_AudioInit(silentDriver);  // replaces it; the SoundDevice starts another one later
  SDL_ResetHint(SDL_HINT_AUDIODRIVER);         // last, because newer versions of SDL_AudioInit also set it

  constexpr int samplesPerBuffer = 64;  // few, because closing the device waits for them
  Mix_OpenAudio(SoundDevice::samplesPerSecond, AUDIO_S16SYS, SoundDevice::numSpeakers, samplesPerBuffer);
}

// The length in seconds of a sound that isn't a WAV file. SDL_mixer can only measure it while a device is
// open, so this opens a silent one if necessary.
static double measuredLength(const std::string& bytes) {
  const std::scoped_lock lock(SoundDevice::changes);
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

// Returns the samples from `start` (seconds) on. They aren't copied.
static Mix_Chunk* restOf(const Mix_Chunk& chunk, double start) {
  constexpr int bytesPerSample = 2 * SoundDevice::numSpeakers;
  const Uint32 numBytes = chunk.alen;
  const double numSamples = numBytes / double{bytesPerSample};
  const double numSkipped = std::min(start * SoundDevice::samplesPerSecond, numSamples);
  const Uint32 skippedBytes = static_cast<Uint32>(numSkipped) * bytesPerSample;
  return Mix_QuickLoad_RAW(chunk.abuf + skippedBytes, numBytes - skippedBytes);
}

std::shared_ptr<Mix_Chunk> Sound::samplesFrom(double start) const {
  if (!samples_) {
    Mix_Chunk* const chunk = Mix_LoadWAV_RW(streamOf(bytes_), /*freesrc=*/1);
    samples_ = std::shared_ptr<Mix_Chunk>(chunk, freeChunk);
    if (!samples_) return nullptr;
    std::string().swap(bytes_);  // frees the memory
  }
  if (start > 0) return std::shared_ptr<Mix_Chunk>(restOf(*samples_, start), freeChunk);
  return samples_;
}

}  // namespace runtime
