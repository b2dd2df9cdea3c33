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

  // Makes a sound whose samples all have the same level, in the device's own format: 44100 pairs of 16-bit
  // samples a second, for the left and the right speaker.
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

  // Makes an MP3 file with 100 silent frames, which lasts `musicLength`.
  SoundPtr makeMusic() const {
    std::ofstream file(folder / "music.mp3", std::ios::binary);
    for (int i = 0; i < 100; ++i) file << "\xFF\xFB\x90\x04" + std::string(413, '\0');
    file.close();
    return Sound::load(folder / "music.mp3");
  }

  static constexpr double musicLength = 100 * 1152 / 44100.;  // seconds: an MP3 frame has 1152 samples

  std::filesystem::path folder;
  ManualClock clock;
  Log log;
  Errors errors{log};
};

TEST_F(MixerTest, SoundsEndAfterTheirUsualTimeWithoutADevice) {
  Mixer mixer(clock, errors, /*wantsDevice=*/false);
  const SoundPtr halfSecond = makeSound(0.5, /*level=*/0);
  std::vector<std::string> completedSounds;
  const auto play = [&](const std::string& name) {
    const SoundChannelPtr channel = mixer.play(halfSecond);
    channel->completion = [&completedSounds, name] { completedSounds.push_back(name); };
    return channel;
  };
  const auto first = play("first"), stopped = play("stopped");
  clock.advance(100);
  const auto second = play("second");
  stopped->stop();
  stopped->stop();  // must have no effect
  clock.advance(400);
  mixer.completeFinished();
  EXPECT_THAT(completedSounds, ElementsAre("first")) << "only this sound has been played for 500 ms";
  first->stop();  // must have no effect, since the sound has ended
  clock.advance(100);
  mixer.completeFinished();
  EXPECT_THAT(completedSounds, ElementsAre("first", "second"));

  // All channels are free again.
  EXPECT_EQ(mixer.play(nullptr), nullptr) << "there is no sound to play";
  for (int i = 0; i < Mixer::maxChannels; ++i) EXPECT_NE(mixer.play(halfSecond), nullptr);
  EXPECT_EQ(mixer.play(halfSecond), nullptr) << "no channel is free";
}

TEST_F(MixerTest, LengthOfAnMp3FileIsMeasuredWithoutADevice) {
  // SDL's "disk" device writes the sound to a file. It can't be opened if the file's folder is missing.
  setenv("SDL_AUDIODRIVER", "disk", 1);
  setenv("SDL_DISKAUDIOFILE", (folder / "absent/played").c_str(), 1);
  {
    const Mixer mixerWithoutDevice(clock, errors, /*wantsDevice=*/true);
    EXPECT_TRUE(mixerWithoutDevice.silent());
    EXPECT_NEAR(makeMusic()->seconds(), musicLength, 0.05);
  }
  unsetenv("SDL_AUDIODRIVER");
  EXPECT_NEAR(makeMusic()->seconds(), musicLength, 0.05) << "it should also be measured without a mixer";
}

TEST_F(MixerTest, RepeatedSoundEndsAfterItsLastRepeatWithoutADevice) {
  Mixer mixer(clock, errors, /*wantsDevice=*/false);
  const SoundPtr oneSecond = makeSound(1, /*level=*/0);
  // Plays the last 750 ms three times, which takes 2250 ms.
  const SoundChannelPtr channel = mixer.play(oneSecond, /*volume=*/1, /*repeats=*/2, /*start=*/0.25);
  clock.advance(2200);
  mixer.completeFinished();
  EXPECT_EQ(channel->playing(), true);
  clock.advance(100);
  mixer.completeFinished();
  EXPECT_EQ(channel->playing(), false);
}

// SDL's "disk" device writes the sound to a file, which is then compared.
TEST_F(MixerTest, VolumePanningAndLevelSetTheLoudnessOfEachSide) {
  setenv("SDL_AUDIODRIVER", "disk", 1);
  setenv("SDL_DISKAUDIOFILE", (folder / "played").c_str(), 1);
  int completed = 0;
  {
    Mixer mixer(clock, errors, /*wantsDevice=*/true);
    ASSERT_FALSE(mixer.silent());
    constexpr SDL_AudioDeviceID firstDevice = 2;  // SDL's number for the first device that was opened
    SDL_LockAudioDevice(firstDevice);             // pauses playback until everything is set
    const SoundPtr sound = makeSound(0.1, /*level=*/1000);  // the value of each sample
    // Volume and the mixer's level are factors: ten times as loud, then half of that.
    const SoundChannelPtr channel = mixer.play(sound, /*volume=*/10, /*repeats=*/1, /*start=*/0.05);
    channel->setPanning(-0.75);  // leaves a quarter of the volume on the right
    mixer.setLevel(0.5);
    SDL_UnlockAudioDevice(firstDevice);
    channel->completion = [&] { ++completed; };
    for (int i = 0; i < 500 && completed == 0; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      mixer.completeFinished();
    }
  }
  unsetenv("SDL_AUDIODRIVER");
  EXPECT_EQ(completed, 1);
  std::ifstream file(folder / "played", std::ios::binary);
  std::int16_t pair[2], loudestLeft = 0, loudestRight = 0;
  int numAudiblePairs = 0;
  while (file.read(reinterpret_cast<char*>(pair), sizeof pair)) {
    loudestLeft = std::max(loudestLeft, pair[0]);
    loudestRight = std::max(loudestRight, pair[1]);
    if (pair[0] != 0) ++numAudiblePairs;
  }
  // The sound's level, multiplied by its volume and by the mixer's level
  constexpr int loudness = 1000 * 10 / 2;
  EXPECT_EQ(loudestLeft, loudness);
  EXPECT_EQ(loudestRight, loudness / 4);
  EXPECT_EQ(numAudiblePairs, 2 * 44100 / 20) << "the second half of the sound (1/20 s) is played twice";
}

// For example after headphones were unplugged, or if the sound server starts after the game. SDL's "disk"
// device writes the sound to a file. It is lost if writing fails, and can't be opened if the folder is
// missing.
TEST_F(MixerTest, SoundsContinueWhenADeviceIsAvailableAgain) {
  setenv("SDL_AUDIODRIVER", "disk", 1);
  const std::string lostDevice = "/dev/full", missingDevice = folder / "absent/played";
  for (const std::string& firstDevice : {lostDevice, missingDevice}) {
    const std::filesystem::path newDevice = folder / "next";
    setenv("SDL_DISKAUDIOFILE", firstDevice.c_str(), 1);
    bool isVoiceCompleted = false;
    {
      Mixer mixer(clock, errors, /*wantsDevice=*/true);
      const SoundPtr tenthOfASecond = makeSound(0.1, /*level=*/1000);
      const SoundChannelPtr music = mixer.play(tenthOfASecond, /*volume=*/1, /*repeats=*/1000);
      const SoundPtr sixSeconds = makeSound(6, /*level=*/2000);
      const SoundChannelPtr voice = mixer.play(sixSeconds);
      voice->completion = [&] { isVoiceCompleted = true; };
      // Returns false if the condition isn't met within 5 s.
      const auto waitUntil = [&](const auto& condition) {
        for (int i = 0; i < 1000 && !condition(); ++i) {
          std::this_thread::sleep_for(std::chrono::milliseconds(5));
          mixer.completeFinished();
        }
        return condition();
      };
      EXPECT_TRUE(waitUntil([&] { return mixer.silent(); }));
      // Loading music briefly opens a silent device to measure the length, unless the lost one is still open.
      // The mixer must find the new device even after that.
      makeMusic();

      setenv("SDL_DISKAUDIOFILE", newDevice.c_str(), 1);
      clock.advance(5900);  // the mixer looks for a device every 5 s
      EXPECT_TRUE(waitUntil([&] { return !mixer.silent(); }));
      EXPECT_FALSE(isVoiceCompleted);
      EXPECT_TRUE(waitUntil([&] { return isVoiceCompleted; }))
          << "the voice continues with its last tenth of a second";
      EXPECT_TRUE(music->playing());
    }

    // The new device has played samples of level 1000 (only music), 2000 (only the voice) and 3000 (both).
    std::ifstream file(newDevice, std::ios::binary);
    int numSamples[4] = {};  // by level in thousands
    for (std::int16_t pair[2]; file.read(reinterpret_cast<char*>(pair), sizeof pair);) {
      if (pair[0] > 0) ++numSamples[pair[0] / 1000];
    }
    constexpr int onlyMusic = 1, onlyVoice = 2, both = 3;
    constexpr int samplesInATenth = 44100 / 10;
    EXPECT_GT(numSamples[onlyMusic] + numSamples[both], samplesInATenth) << "the music repeats";
    EXPECT_NEAR(numSamples[onlyVoice] + numSamples[both], samplesInATenth, 50)
        << "only the voice's last tenth of a second is left";
  }
  unsetenv("SDL_AUDIODRIVER");
}

TEST_F(MixerTest, LoadingABrokenOrMissingSoundThrows) {
  std::ofstream(folder / "text.wav") << "RIFF of nothing";
  EXPECT_THROW(Sound::load(folder / "text.wav"), std::runtime_error);
  EXPECT_THROW(Sound::load(folder / "absent.wav"), std::runtime_error);
}

}  // namespace runtime
