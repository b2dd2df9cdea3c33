// Recorded sounds.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

struct Mix_Chunk;  // samples, in SDL_mixer

namespace runtime {

// The content of a sound file. Its length is known at once, but its samples are only decoded when the sound
// is first played on a device.
class Sound {
 public:
  // WAV, MP3 and Ogg; throws std::runtime_error naming the file.
  static std::shared_ptr<const Sound> load(const std::filesystem::path& file);
  // As `load`, from the content of a file with this name.
  static std::shared_ptr<const Sound> decode(std::string bytes, const std::string& name);

  double seconds() const { return seconds_; }
  const std::string& name() const { return name_; }  // name of the file, if there is one

  // Returns the samples from `start` (seconds) to the end, or null if they can't be decoded. They are only
  // valid as long as this object exists.
  std::shared_ptr<Mix_Chunk> samplesFrom(double start) const;

 private:
  std::string name_;
  mutable std::string bytes_;  // the file's content; freed once the sound has been decoded
  double seconds_ = 0;
  mutable std::shared_ptr<Mix_Chunk> samples_;  // null until they are first needed
};
using SoundPtr = std::shared_ptr<const Sound>;

}  // namespace runtime
