// Tweens, sprites and sounds.
#include <gmock/gmock.h>

#include <chrono>

#include "gui/sound_manager.h"
#include "gui/sprite_animation.h"
#include "gui/tweener.h"
#include "tests/folders.h"

namespace gui {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

class Motion : public testing::Test {
 protected:
  Motion() { loop.clock.setGametime(0); }
  static std::shared_ptr<runtime::Image> makeBox() {  // 100 by 50, and opaque
    return std::make_shared<runtime::Image>(
        std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(100, 50)));
  }
  // Runs a frame at this time of the game clock, which begins at 0.
  void runFrameAt(double seconds) {
    loop.clock.setGametime(seconds);
    loop.enterFrame.dispatch(application.errors);
  }

  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  core::FrameLoop loop{*clock, application.errors};
};

TEST_F(Motion, tweensOfDifferentPropertiesRunIndependently) {
  const auto box = makeBox();
  Tweener tween(loop);
  tween(*box, /*unitsPerSecond=*/1, core::easing::linear).alpha(0);
  tween(*box, /*unitsPerSecond=*/100, core::easing::linear).width(300);

  runFrameAt(0.5);
  EXPECT_EQ(box->alpha, 1 - 0.5 * 1) << "half a second at a speed of 1";
  EXPECT_EQ(box->width(), 100 + 0.5 * 100) << "half a second at a speed of 100";
  runFrameAt(9);  // long after the end
  EXPECT_EQ(box->width(), 300);
}

TEST_F(Motion, tweenKeepsItsSpeedAndCurveUntilItEnds) {
  const auto box = makeBox();
  Tweener tween(loop);
  tween(*box, /*unitsPerSecond=*/1, core::easing::linear).alpha(0);
  runFrameAt(0.5);  // the opacity is now 0.5

  tween(*box, /*unitsPerSecond=*/100).alpha(1);  // reverses the running tween, but can't make it faster
  runFrameAt(0.75);
  EXPECT_EQ(box->alpha, 0.5 + 0.25 * 1);
  runFrameAt(9);  // long after the end
  EXPECT_EQ(box->alpha, 1);

  tween(*box, /*unitsPerSecond=*/0.5).alpha(0);  // a new tween, which takes two seconds
  runFrameAt(9 + 1);
  EXPECT_EQ(box->alpha, 0.5 * 0.5 * 0.5)
      << "the default curve is cubic, so only an eighth should be left after half the time";
}

TEST_F(Motion, tweenWithoutSpeedThrows) {
  const auto box = makeBox();
  Tweener tween(loop);
  EXPECT_THROW(tween(*box, /*unitsPerSecond=*/0).height(1), std::exception);
}

TEST_F(Motion, objectMayBeDestroyedDuringItsTween) {
  auto box = makeBox();
  Tweener tween(loop);
  tween(*box).alpha(0);
  box.reset();    // destroys the box
  runFrameAt(1);  // shouldn't crash
}

// Describes four frames of 128 by 64 side by side, which take one second together. The second and the fourth
// are drawn an eighth of a frame further right.
constexpr std::string_view sideBySide = "q:Zf,(LvC<zA7kiK7r<kJx<1ER5V#?z?oBGi$dHqE0nCb7ItUu$4d";

class Sprites : public Motion {
 protected:
  const runtime::TexturePtr sheet =  // transparent
      std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(4 * 128, 64));
  SpriteAnimation sprite{loop.clock, {sheet}, sideBySide};
  // Starts the animation, and shows the frame that is due after this time.
  void playUntil(double seconds) {
    sprite.playback.start(/*starttime=*/0);
    loop.clock.setGametime(seconds);
    sprite.update(/*center_x=*/100, /*center_y=*/100);
  }
  const runtime::Rectangle firstFrame{0, 0, 128, 64}, secondFrame{128, 0, 128, 64};  // on the sheet
};

// The animation has four frames of 128 by 64, which take one second together. The second frame is drawn an
// eighth of its width further right.
TEST_F(Sprites, spriteAnimationShowsTheFrameThatIsDue) {
  EXPECT_EQ(sprite.duration(), 1);
  sprite.update(/*center_x=*/100, /*center_y=*/100);
  EXPECT_EQ(sprite.texture->region(), firstFrame);
  const double left = 100 - 128 / 2, top = 100 - 64 / 2;
  EXPECT_EQ(sprite.position(), (runtime::Point{left, top}));

  playUntil(0.4);  // in the second quarter of the animation
  EXPECT_EQ(sprite.texture->region(), secondFrame);
  EXPECT_EQ(sprite.position(), (runtime::Point{left + 128 / 8, top}));

  const runtime::Point doubleSize{256, 128};
  sprite.update(/*center_x=*/100, /*center_y=*/100, doubleSize);
  const double leftOfDoubleSize = 100 - 256 / 2, topOfDoubleSize = 100 - 128 / 2;
  EXPECT_EQ(sprite.position(), (runtime::Point{leftOfDoubleSize + 256 / 8, topOfDoubleSize}))
      << "the frame's offset should grow with its size";
}

TEST_F(Sprites, spriteAnimationKeepsItsScaleAndRotationUntilItMoves) {
  sprite.update(/*center_x=*/100, /*center_y=*/100);
  sprite.setScale(2);
  sprite.rotation = 1;
  sprite.update(/*center_x=*/100, /*center_y=*/100);
  EXPECT_EQ(sprite.scaleX, 2);
  EXPECT_EQ(sprite.rotation, 1);

  sprite.update(/*center_x=*/300, /*center_y=*/100);
  EXPECT_EQ(sprite.scaleX, 1);
  EXPECT_EQ(sprite.rotation, 0);
}

// The owner of an animation can also draw the current frame itself. Here, this is the second of four frames,
// which is drawn an eighth of its width further right than the first one.
TEST_F(Sprites, currentFrameOfASpriteCanBeDrawnElsewhere) {
  playUntil(0.4);  // shows the second frame
  const runtime::Rectangle secondQuarterOfPicture{0.25, 0, 0.25, 1};
  EXPECT_EQ(sprite.currentFrameTexCoords(), secondQuarterOfPicture);
  EXPECT_EQ(sprite.currentFrameOffset(), (runtime::Point{1 / 8., 0})) << "as a fraction of the frame's size";
  const runtime::Rectangle boxOfFrameSize{0, 0, 128, 64};
  EXPECT_EQ(sprite.extractCurrentFrameOutputRect(boxOfFrameSize).x, 128 / 8)
      << "the same offset in a box of 128 by 64";
}

// The animation has four frames, which take one second together.
TEST_F(Sprites, stoppedAnimationStaysOnItsFrame) {
  playUntil(0.4);  // shows the second frame
  const runtime::TexturePtr textureWhenStopped = sprite.texture;

  sprite.playback.stop();
  loop.clock.setGametime(0.9);  // if it was still playing, it would show the fourth frame
  sprite.update();
  EXPECT_EQ(sprite.texture, textureWhenStopped);
}

TEST_F(Sprites, newInstanceOfASpriteHasItsOwnTime) {
  playUntil(0.9);  // shows the last frame

  const auto instance = sprite.makeInstance();
  instance->playback.start(/*starttime=*/0.9);  // begins now
  instance->update();
  EXPECT_EQ(instance->texture->region().x, firstFrame.x);
}

// The sprite shows the first frame, which is the left quarter of its picture.
TEST_F(Sprites, spriteIsOnlyHitWhereItIsVisible) {
  const runtime::Point frameCenter = firstFrame.center();
  sprite.update(frameCenter.x, frameCenter.y);  // places the frame's top left corner at (0, 0)
  const runtime::Point inFirstFrame{10, 10}, inSecondFrame{200, 10};
  EXPECT_FALSE(sprite.hitTest(inFirstFrame)) << "the picture is still transparent";

  constexpr std::uint32_t opaqueBlack = 0xFF000000;
  for (const auto& [x, y] : {inFirstFrame, inSecondFrame}) {
    sheet->picture()->fill(int(x), int(y), /*width=*/1, /*height=*/1, opaqueBlack);
  }
  EXPECT_TRUE(sprite.hitTest(inFirstFrame));
  EXPECT_FALSE(sprite.hitTest(inSecondFrame)) << "this part of the picture isn't shown";
}

TEST_F(Sprites, picturesThatDontMatchTheirDescriptionThrow) {
  EXPECT_THROW(SpriteAnimation(loop.clock, {sheet, sheet}, sideBySide), std::runtime_error)
      << "the four frames need one picture or four";
  EXPECT_THROW(SpriteAnimation(loop.clock, {nullptr}, sideBySide), std::runtime_error)
      << "the picture is missing";
  EXPECT_THROW(SpriteAnimation(loop.clock, {sheet}, "broken"), std::runtime_error);
}

class Sounds : public Motion {
 protected:
  void runFrameAfter(std::chrono::milliseconds time) {
    clock->advance(static_cast<double>(time.count()));
    application.turn();
  }
  runtime::SoundPtr load(const std::string& name) {
    return runtime::Sound::load(application.files.path("assets/gui/sounds/" + name + ".wav"));
  }
  SoundManager sounds{application};
  const runtime::SoundPtr click = load("gui_click");  // takes less than a second
  const runtime::SoundPtr gong = load("gong");
};

TEST_F(Sounds, soundsCountTowardsTheLimitUntilTheyEnd) {
  int callsOfFirstSound = 0;
  const auto playSecondSound = [&] {
    ++callsOfFirstSound;
    EXPECT_TRUE(sounds.Play(click, {.max_concurrent = 1})) << "the first sound has ended";
  };
  const SoundOptions options{.max_concurrent = 1, .finish_callback = playSecondSound};
  EXPECT_TRUE(sounds.Play(click, options));
  EXPECT_FALSE(sounds.Play(click, options)) << "the first sound is still playing";

  runFrameAfter(1s);  // the first sound ends
  EXPECT_EQ(callsOfFirstSound, 1) << "the rejected sound shouldn't call back";
  runFrameAfter(1s);  // the second sound ends, too
  EXPECT_EQ(callsOfFirstSound, 1) << "a sound should call back only once";
}

TEST_F(Sounds, soundCanOnlyBePlayedAsMusicWhenItHasEndedAsAnEffect) {
  sounds.Play(click);
  EXPECT_THROW(sounds.PlayMusic(click), std::exception);
  runFrameAfter(1s);  // the effect ends
  EXPECT_TRUE(sounds.PlayMusic(click));
}

TEST_F(Sounds, closedSoundsCallBackOnceAndTerminatedSoundsDont) {
  std::vector<std::string> calledBack;
  const int repeats = 5;
  const auto closed = sounds.PlayMusic(click, /*volume=*/1, repeats, [&] { calledBack.push_back("closed"); });
  sounds.CloseChannel(closed);
  sounds.CloseChannel(closed);
  const auto terminated =
      sounds.PlayMusic(click, /*volume=*/1, repeats, [&] { calledBack.push_back("terminated"); });
  sounds.TerminateChannel(terminated);

  runFrameAfter(1s);
  EXPECT_THAT(calledBack, ElementsAre("closed"));
  EXPECT_THROW(sounds.SetChannelVolume(terminated, 0.5), std::exception) << "the sound has ended";
}

TEST_F(Sounds, missingSoundsAreIgnored) { EXPECT_FALSE(sounds.Play("none")); }

// Effects and music have separate master volumes, by which the volume of each sound is multiplied.
TEST_F(Sounds, soundsFollowTheVolumeOfTheirKind) {
  const auto effect = sounds.Play(click);
  const auto music = sounds.PlayMusic(gong, /*volume=*/0.4);

  sounds.SetMasterMusicVolume(0.5);
  EXPECT_EQ(music->output->volume(), 0.4 * 0.5);
  EXPECT_EQ(effect->output->volume(), 1) << "the volume of music shouldn't change effects";
  sounds.SetChannelVolume(music, 1);
  EXPECT_EQ(music->output->volume(), 1 * 0.5);
}

// `enforce_volume` is for effects that even players who have switched off effects should hear.
TEST_F(Sounds, enforcedEffectsIgnoreTheMasterVolumeUntilItChanges) {
  sounds.SetMasterSoundVolume(0);
  const auto normalEffect = sounds.Play(click);
  const auto enforcedEffect = sounds.Play(click, {.enforce_volume = true});
  EXPECT_EQ(normalEffect->output->volume(), 0);
  EXPECT_EQ(enforcedEffect->output->volume(), 1);
  sounds.SetMasterMusicVolume(0.5);
  EXPECT_EQ(enforcedEffect->output->volume(), 1) << "the volume of music shouldn't change effects";

  sounds.SetMasterSoundVolume(0.5);
  EXPECT_EQ(enforcedEffect->output->volume(), 0.5);
}

TEST_F(Sounds, resetStopsOnlyTheChosenKindOfSounds) {
  const auto effect = sounds.Play(click);
  const auto music = sounds.PlayMusic(gong);
  sounds.Reset(/*sound=*/false, /*music=*/true);
  EXPECT_FALSE(music->output->playing());
  EXPECT_TRUE(effect->output->playing());
}

// There are three recordings of the click, which are played in turn.
TEST_F(Sounds, frequentSoundsAlternateBetweenTheirVersions) {
  const auto first = sounds.Play("gui_click");
  const auto second = sounds.Play("gui_click");
  const auto third = sounds.Play("gui_click");
  const auto fourth = sounds.Play("gui_click");
  ASSERT_TRUE(first && second && third && fourth);
  EXPECT_NE(first->sound, second->sound);
  EXPECT_NE(second->sound, third->sound);
  EXPECT_EQ(first->sound, fourth->sound);

  EXPECT_EQ(sounds.Play("gong")->sound, sounds.Play("gong")->sound) << "the gong has only one version";
}

}  // namespace
}  // namespace gui
