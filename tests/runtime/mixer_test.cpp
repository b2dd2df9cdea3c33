#include "runtime/mixer.h"

#include <SDL_audio.h>
#include <SDL_stdinc.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <thread>

namespace runtime {

using testing::ElementsAre;

struct MixerTest : testing::Test {
  MixerTest() {
    std::string name = testing::TempDir() + "mixerXXXXXX";
    folder = mkdtemp(name.data());
  }
  ~MixerTest() override {
    useDefaultDevice();
    std::filesystem::remove_all(folder);
  }

  // Makes a sound whose samples all have the same value, in the device's own format: 44100 pairs of 16-bit
  // samples a second, for the left and the right speaker.
  SoundPtr makeSound(double seconds, std::int16_t sampleValue) const {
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
    for (std::uint32_t i = 0; i < size / 2; ++i) number(static_cast<std::uint16_t>(sampleValue), 2);
    file.close();
    return Sound::load(folder / "sound.wav");
  }
  SoundPtr makeSilence(double seconds) const { return makeSound(seconds, /*sampleValue=*/0); }

  // Loads an MP3 file with 100 silent frames, which lasts `musicLength`.
  SoundPtr loadMusic() const {
    std::ofstream file(folder / "music.mp3", std::ios::binary);
    for (int i = 0; i < 100; ++i) file << "\xFF\xFB\x90\x04" + std::string(413, '\0');
    file.close();
    return Sound::load(folder / "music.mp3");
  }

  // Mixers that are created afterwards write what they play to this file. If it can't be opened, there is no
  // device. If writing fails, the device is lost.
  static void playIntoFile(const std::filesystem::path& file) {
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", file.c_str(), 1);
  }
  const std::filesystem::path lostDevice = "/dev/full";  // can be opened, but writing fails
  std::filesystem::path missingDevice() const { return folder / "missing folder/played"; }
  static void useDefaultDevice() { unsetenv("SDL_AUDIODRIVER"); }
  struct SamplePair {
    std::int16_t left, right;
  };
  static std::vector<SamplePair> samplesIn(const std::filesystem::path& file) {
    std::ifstream stream(file, std::ios::binary);
    std::vector<SamplePair> samples;
    SamplePair pair{};
    while (stream.read(reinterpret_cast<char*>(&pair), sizeof pair)) samples.push_back(pair);
    return samples;
  }

  static int numAudible(const std::vector<SamplePair>& samples) { return numAtLeast(1, samples); }
  // Returns how many samples have this value or a higher one.
  static int numAtLeast(int value, const std::vector<SamplePair>& samples) {
    const auto isLoudEnough = [value](const SamplePair& sample) { return sample.left >= value; };
    return static_cast<int>(std::count_if(samples.begin(), samples.end(), isLoudEnough));
  }
  // Calls `play`, which starts a sound and returns its channel. Returns what a device has played when the
  // sound has ended.
  std::vector<SamplePair> samplesPlayedBy(const std::function<SoundChannelPtr(Mixer&)>& play) {
    playIntoFile(folder / "played");
    int timesCompleted = 0;
    {
      Mixer mixer(clock, errors, /*wantsDevice=*/true);
      EXPECT_FALSE(mixer.silent());
      constexpr SDL_AudioDeviceID firstDevice = 2;  // SDL's number for the first device that was opened
      SDL_LockAudioDevice(firstDevice);             // pauses playback until everything is set
      const SoundChannelPtr channel = play(mixer);
      channel->completion = [&] { ++timesCompleted; };
      SDL_UnlockAudioDevice(firstDevice);
      runUntil(mixer, [&] { return timesCompleted > 0; });
    }
    EXPECT_EQ(timesCompleted, 1);
    return samplesIn(folder / "played");
  }

  // Runs the mixer until the condition is met. Returns false if that takes longer than 5 s.
  static bool runUntil(Mixer& mixer, const std::function<bool()>& condition) {
    for (int i = 0; i < 1000 && !condition(); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      mixer.completeFinished();
    }
    return condition();
  }
  // Lets this time pass, and then completes the sounds that have ended.
  void runFor(Mixer& mixer, double milliseconds) {
    clock.advance(milliseconds);
    mixer.completeFinished();
  }

  static constexpr double musicLength = 100 * 1152 / 44100.;  // seconds: an MP3 frame has 1152 samples

  std::filesystem::path folder;
  ManualClock clock;
  Log log;
  Errors errors{log};
};

TEST_F(MixerTest, SoundsEndAfterTheirUsualTimeWithoutADevice) {
  Mixer mixer(clock, errors, /*wantsDevice=*/false);
  const SoundPtr halfSecond = makeSilence(/*seconds=*/0.5);
  std::vector<std::string> completedSounds;
  const auto play = [&](const std::string& name) {
    const SoundChannelPtr channel = mixer.play(halfSecond);
    channel->completion = [&completedSounds, name] { completedSounds.push_back(name); };
    return channel;
  };

  const SoundChannelPtr first = play("first"), stopped = play("stopped");
  clock.advance(100);
  const SoundChannelPtr second = play("second");
  stopped->stop();
  stopped->stop();  // must have no effect
  runFor(mixer, /*milliseconds=*/400);
  EXPECT_THAT(completedSounds, ElementsAre("first")) << "only this sound has been played for 500 ms";

  first->stop();  // must have no effect, since the sound has ended
  runFor(mixer, /*milliseconds=*/100);
  EXPECT_THAT(completedSounds, ElementsAre("first", "second"));
}

TEST_F(MixerTest, SoundIsOnlyPlayedIfAChannelIsFree) {
  Mixer mixer(clock, errors, /*wantsDevice=*/false);
  EXPECT_EQ(mixer.play(nullptr), nullptr) << "there is no sound to play";

  const SoundPtr halfSecond = makeSilence(/*seconds=*/0.5);
  const SoundChannelPtr ended = mixer.play(halfSecond), stopped = mixer.play(halfSecond);
  stopped->stop();
  stopped->stop();                      // must have no effect
  runFor(mixer, /*milliseconds=*/500);  // now all channels are free again
  ended->stop();                        // must have no effect
  for (int i = 0; i < Mixer::maxChannels; ++i) EXPECT_NE(mixer.play(halfSecond), nullptr);
  EXPECT_EQ(mixer.play(halfSecond), nullptr) << "no channel is free";
}

TEST_F(MixerTest, LengthOfAnMp3FileIsMeasuredWithoutADeviceOrAMixer) {
  playIntoFile(missingDevice());
  {
    const Mixer mixerWithoutDevice(clock, errors, /*wantsDevice=*/true);
    EXPECT_TRUE(mixerWithoutDevice.silent());
    EXPECT_NEAR(loadMusic()->seconds(), musicLength, 0.05);
  }
  EXPECT_NEAR(loadMusic()->seconds(), musicLength, 0.05) << "now there is no mixer either";
}

TEST_F(MixerTest, RepeatedSoundEndsAfterItsLastRepeatWithoutADevice) {
  Mixer mixer(clock, errors, /*wantsDevice=*/false);
  const SoundPtr oneSecond = makeSilence(/*seconds=*/1);
  // Plays the last 750 ms three times, which takes 2250 ms.
  const SoundChannelPtr channel = mixer.play(oneSecond, /*volume=*/1, /*repeats=*/2, /*start=*/0.25);

  runFor(mixer, /*milliseconds=*/2200);
  EXPECT_TRUE(channel->playing());
  runFor(mixer, /*milliseconds=*/100);
  EXPECT_FALSE(channel->playing());
}

TEST_F(MixerTest, VolumePanningAndLevelSetTheLoudnessOfEachSide) {
  const SoundPtr sound = makeSound(/*seconds=*/0.1, /*sampleValue=*/1000);
  const std::vector<SamplePair> playedSamples = samplesPlayedBy([&](Mixer& mixer) {
    const SoundChannelPtr channel = mixer.play(sound, /*volume=*/10);
    channel->setPanning(-0.75);  // leaves a quarter of the volume on the right
    mixer.setLevel(0.5);         // halves the volume of all sounds
    return channel;
  });

  int loudestLeft = 0, loudestRight = 0;
  for (const SamplePair& sample : playedSamples) {
    loudestLeft = std::max<int>(loudestLeft, sample.left);
    loudestRight = std::max<int>(loudestRight, sample.right);
  }
  EXPECT_EQ(loudestLeft, 1000 * 10 / 2) << "ten times as loud as recorded, and then half of that";
  EXPECT_EQ(loudestRight, 1000 * 10 / 2 / 4);
}

TEST_F(MixerTest, RepeatedSoundBeginsAtItsStartEachTime) {
  const SoundPtr tenthOfASecond = makeSound(/*seconds=*/0.1, /*sampleValue=*/1000);
  const std::vector<SamplePair> playedSamples = samplesPlayedBy(
      [&](Mixer& mixer) { return mixer.play(tenthOfASecond, /*volume=*/2, /*repeats=*/1, /*start=*/0.05); });

  constexpr int samplesInHalfTheSound = 44100 / 20;  // 0.05 s
  EXPECT_EQ(numAudible(playedSamples), 2 * samplesInHalfTheSound)
      << "the second half of the sound should be played twice";
  EXPECT_EQ(numAtLeast(2 * 1000, playedSamples), 2 * samplesInHalfTheSound)
      << "it should be twice as loud as recorded each time";
}

// For example after headphones were unplugged, or if the sound server starts after the game. Without a
// device, sounds continue silently. The mixer looks for a new device every 5 s, and a device plays in real
// time, although the clock is simulated.
TEST_F(MixerTest, SoundContinuesAtItsCurrentPositionWhenADeviceIsAvailableAgain) {
  const std::filesystem::path newDevice = folder / "next";  // a file that is emptied when it is opened
  const SoundPtr shortMusic = makeSound(/*seconds=*/0.1, /*sampleValue=*/1000);
  const SoundPtr tenSeconds = makeSound(/*seconds=*/10, /*sampleValue=*/2000);
  for (const auto& firstDevice : {lostDevice, missingDevice()}) {
    playIntoFile(firstDevice);
    bool isCompleted = false;
    {
      Mixer mixer(clock, errors, /*wantsDevice=*/true);
      const SoundChannelPtr music = mixer.play(shortMusic, /*volume=*/1, /*repeats=*/1000);
      const SoundChannelPtr channel = mixer.play(tenSeconds);
      channel->completion = [&] { isCompleted = true; };
      EXPECT_TRUE(runUntil(mixer, [&] { return mixer.silent(); })) << "the first device doesn't work";
      loadMusic();  // opens and closes a silent device, which mustn't matter

      playIntoFile(newDevice);
      clock.advance(9900);
      EXPECT_TRUE(runUntil(mixer, [&] { return !mixer.silent(); })) << "the new device should be found";
      EXPECT_FALSE(isCompleted) << "the last 100 ms of the sound are left";
      EXPECT_TRUE(runUntil(mixer, [&] { return isCompleted; }));
      EXPECT_TRUE(music->playing()) << "it should still be repeated";
    }
    constexpr int samplesIn100ms = 44100 / 10;
    EXPECT_NEAR(numAtLeast(2000, samplesIn(newDevice)), samplesIn100ms, 50)
        << "the new device should only play the last 100 ms";
  }
}

TEST_F(MixerTest, RepeatedSoundKeepsRepeatingOnANewDevice) {
  const std::filesystem::path newDevice = folder / "next";  // a file that is emptied when it is opened
  const SoundPtr tenthOfASecond = makeSound(/*seconds=*/0.1, /*sampleValue=*/1000);
  for (const auto& firstDevice : {lostDevice, missingDevice()}) {
    playIntoFile(firstDevice);
    Mixer mixer(clock, errors, /*wantsDevice=*/true);
    const SoundChannelPtr music = mixer.play(tenthOfASecond, /*volume=*/1, /*repeats=*/1000);
    EXPECT_TRUE(runUntil(mixer, [&] { return mixer.silent(); })) << "the first device doesn't work";

    playIntoFile(newDevice);
    clock.advance(5000);  // the mixer looks for a new device after this time
    EXPECT_TRUE(runUntil(mixer, [&] { return !mixer.silent(); })) << "the new device should be found";
    constexpr int samplesInTheSound = 44100 / 10;
    const auto isRepeated = [&] { return numAudible(samplesIn(newDevice)) > samplesInTheSound; };
    EXPECT_TRUE(runUntil(mixer, isRepeated));
    EXPECT_TRUE(music->playing());
  }
}

// SDL can only measure the length of music while a device is open. So if there is none, loading music opens a
// silent device for a moment. The mixer must still find a real one after that.
TEST_F(MixerTest, NewDeviceIsFoundAfterMusicWasLoadedWithoutADevice) {
  for (const auto& firstDevice : {lostDevice, missingDevice()}) {
    playIntoFile(firstDevice);
    Mixer mixer(clock, errors, /*wantsDevice=*/true);
    EXPECT_TRUE(runUntil(mixer, [&] { return mixer.silent(); })) << "the first device doesn't work";
    loadMusic();
    EXPECT_TRUE(mixer.silent()) << "the silent device shouldn't count";

    playIntoFile(folder / "next");
    clock.advance(5000);  // the mixer looks for a new device after this time
    EXPECT_TRUE(runUntil(mixer, [&] { return !mixer.silent(); })) << "the new device should be found";
  }
}

// The mixer looks for a device every 5 s, in a new thread each time. So what SDL stores for a thread must be
// freed.
TEST_F(MixerTest, LookingForADeviceNeedsNoMemoryAfterwards) {
  playIntoFile(missingDevice());
  const auto allocationsAfterLookingForADevice = [this] {
    {
      Mixer mixer(clock, errors, /*wantsDevice=*/true);
      runFor(mixer, /*milliseconds=*/5000);
    }  // the destructor waits for the thread
    return SDL_GetNumAllocations();
  };
  const int allocationsBefore = allocationsAfterLookingForADevice();
  EXPECT_EQ(allocationsAfterLookingForADevice(), allocationsBefore);
}

TEST_F(MixerTest, LoadingABrokenOrMissingSoundThrows) {
  std::ofstream(folder / "text.wav") << "RIFF of nothing";
  EXPECT_THROW(Sound::load(folder / "text.wav"), std::runtime_error);
  EXPECT_THROW(Sound::load(folder / "absent.wav"), std::runtime_error);
}

}  // namespace runtime
