#include "runtime/mixer.h"

#include <SDL_audio.h>
#include <gmock/gmock.h>

#include <cstdlib>
#include <fstream>
#include <thread>

namespace runtime {

using testing::ElementsAre;

struct MixerTest : testing::Test {
  MixerTest() {
    std::string name = testing::TempDir() + "mixerXXXXXX";
    folder = mkdtemp(name.data());
  }
  ~MixerTest() override { std::filesystem::remove_all(folder); }

  // A constant level in the device's own format: 44100 pairs of 16-bit samples a second.
  SoundPtr makeSound(double seconds, std::int16_t level) const {
    const auto size = static_cast<std::uint32_t>(seconds * 44100) * 4;
    std::ofstream file(folder / "sound.wav", std::ios::binary);
    const auto number = [&](std::uint32_t value, int bytes) {
      for (int i = 0; i < bytes; ++i) file.put(static_cast<char>(value >> 8 * i));
    };
    file << "RIFF";
    number(36 + size, 4);
    file << "WAVEfmt ";
    number(16, 4);
    number(1, 2);
    number(2, 2);
    number(44100, 4);
    number(44100 * 4, 4);
    number(4, 2);
    number(16, 2);
    file << "data";
    number(size, 4);
    for (std::uint32_t i = 0; i < size / 2; ++i) number(static_cast<std::uint16_t>(level), 2);
    file.close();
    return Sound::load(folder / "sound.wav");
  }

  // An MP3 file with 100 silent frames
  SoundPtr makeMusic() const {
    std::ofstream file(folder / "music.mp3", std::ios::binary);
    for (int i = 0; i < 100; ++i) file << "\xFF\xFB\x90\x04" + std::string(413, '\0');
    file.close();
    return Sound::load(folder / "music.mp3");
  }

  std::filesystem::path folder;
  ManualClock clock;
  Log log;
  Errors errors{log};
};

TEST_F(MixerTest, SoundsEndAfterTheirUsualTimeWithoutADevice) {
  Mixer mixer(clock, errors, false);
  const SoundPtr sound = makeSound(0.5, 0);
  std::vector<std::string> notes;
  const auto play = [&](const std::string& name) {
    const SoundChannelPtr channel = mixer.play(sound);
    channel->completion = [&notes, name] { notes.push_back(name); };
    return channel;
  };
  const auto first = play("first"), stopped = play("stopped");
  clock.advance(100);
  const auto second = play("second");
  stopped->stop();
  stopped->stop();
  clock.advance(400);
  mixer.completeFinished();
  EXPECT_THAT(notes, ElementsAre("first"));
  first->stop();
  clock.advance(100);
  mixer.completeFinished();
  EXPECT_THAT(notes, ElementsAre("first", "second"));

  EXPECT_EQ(mixer.play(nullptr), nullptr);
  for (int i = 0; i < Mixer::maxChannels; ++i) EXPECT_NE(mixer.play(sound), nullptr);
  EXPECT_EQ(mixer.play(sound), nullptr);
}

TEST_F(MixerTest, RepeatedSoundsAndMp3FilesHaveTheRightLengthWithoutADevice) {
  // Measures the length while no device can be opened, and again without a mixer.
  setenv("SDL_AUDIODRIVER", "disk", 1);
  setenv("SDL_DISKAUDIOFILE", (folder / "absent/played").c_str(), 1);
  {
    const Mixer broken(clock, errors, true);
    EXPECT_TRUE(broken.silent());
    EXPECT_NEAR(makeMusic()->seconds(), 100 * 1152 / 44100., 0.05);
  }
  unsetenv("SDL_AUDIODRIVER");
  EXPECT_NEAR(makeMusic()->seconds(), 100 * 1152 / 44100., 0.05);

  Mixer mixer(clock, errors, false);
  const SoundChannelPtr channel = mixer.play(makeSound(1, 0), 1, 2, 0.25);
  for (const auto& [time, plays] : {std::pair(2200, true), std::pair(100, false)}) {
    clock.advance(time);
    mixer.completeFinished();
    EXPECT_EQ(channel->playing(), plays);
  }
}

// SDL's "disk" device writes the sound to a file.
TEST_F(MixerTest, VolumePanningAndLevelSetTheLoudnessOfEachSide) {
  setenv("SDL_AUDIODRIVER", "disk", 1);
  setenv("SDL_DISKAUDIOFILE", (folder / "played").c_str(), 1);
  int completed = 0;
  {
    Mixer mixer(clock, errors, true);
    ASSERT_FALSE(mixer.silent());
    constexpr SDL_AudioDeviceID first = 2;
    SDL_LockAudioDevice(first);  // pauses playback until everything is set
    const SoundChannelPtr channel = mixer.play(makeSound(0.1, 1000), 10, 1, 0.05);
    channel->setPanning(-0.75);
    mixer.setLevel(0.5);
    SDL_UnlockAudioDevice(first);
    channel->completion = [&] { ++completed; };
    for (int i = 0; i < 500 && completed == 0; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      mixer.completeFinished();
    }
  }
  unsetenv("SDL_AUDIODRIVER");
  EXPECT_EQ(completed, 1);
  std::ifstream file(folder / "played", std::ios::binary);
  std::int16_t pair[2], left = 0, right = 0;
  int heard = 0;
  while (file.read(reinterpret_cast<char*>(pair), sizeof pair)) {
    left = std::max(left, pair[0]);
    right = std::max(right, pair[1]);
    heard += pair[0] != 0;
  }
  EXPECT_EQ(left, 5000);
  EXPECT_EQ(right, 1250);
  EXPECT_EQ(heard, 4410) << "the second half of the sound is played twice";
}

// For example after headphones were unplugged, or if the sound server starts after the game.
TEST_F(MixerTest, SoundsContinueWhenADeviceIsAvailableAgain) {
  setenv("SDL_AUDIODRIVER", "disk", 1);
  for (const std::string& first : {std::string("/dev/full"), (folder / "absent/played").string()}) {
    const std::filesystem::path next = folder / "next";
    setenv("SDL_DISKAUDIOFILE", first.c_str(), 1);
    bool completed = false;
    {
      Mixer mixer(clock, errors, true);
      const SoundChannelPtr music = mixer.play(makeSound(0.1, 1000), 1, 1000),
                            voice = mixer.play(makeSound(6, 2000));
      voice->completion = [&] { completed = true; };
      const auto until = [&](const auto& done) {
        for (int i = 0; i < 1000 && !done(); ++i) {
          std::this_thread::sleep_for(std::chrono::milliseconds(5));
          mixer.completeFinished();
        }
        return done();
      };
      EXPECT_TRUE(until([&] { return mixer.silent(); }));
      makeMusic();  // measuring its length opens a silent device, unless the lost one is still open
      setenv("SDL_DISKAUDIOFILE", next.c_str(), 1);
      clock.advance(5900);
      EXPECT_TRUE(until([&] { return !mixer.silent(); }));
      EXPECT_FALSE(completed);
      EXPECT_TRUE(until([&] { return completed; })) << "the voice continues with its last tenth of a second";
      EXPECT_TRUE(music->playing());
    }
    std::ifstream file(next, std::ios::binary);
    int heard[3] = {};  // numbers of samples with only music, only the voice, and both
    for (std::int16_t pair[2]; file.read(reinterpret_cast<char*>(pair), sizeof pair);) {
      if (pair[0] > 0) ++heard[pair[0] / 1000 - 1];
    }
    EXPECT_GT(heard[0] + heard[2], 4410) << "the music repeats";
    EXPECT_NEAR(heard[1] + heard[2], 4410, 50);
  }
  unsetenv("SDL_AUDIODRIVER");
}

TEST_F(MixerTest, LoadingABrokenOrMissingSoundThrows) {
  std::ofstream(folder / "text.wav") << "RIFF of nothing";
  EXPECT_THROW(Sound::load(folder / "text.wav"), std::runtime_error);
  EXPECT_THROW(Sound::load(folder / "absent.wav"), std::runtime_error);
}

}  // namespace runtime
