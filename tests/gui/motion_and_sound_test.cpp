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
  static std::shared_ptr<runtime::Image> makeBox() {
    return std::make_shared<runtime::Image>(
        std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(100, 50)));
  }
  void frameAt(double seconds) {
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
  tween(*box, 1, core::easing::linear).alpha(0);
  tween(*box, 100, core::easing::linear).width(300);
  frameAt(0.5);
  EXPECT_EQ(box->alpha, 0.5);
  EXPECT_EQ(box->width(), 150);

  tween(*box, 100).alpha(1);  // the running tween reverses, with its old speed and curve
  frameAt(0.75);
  EXPECT_EQ(box->alpha, 0.75);
  frameAt(9);
  EXPECT_EQ(box->alpha, 1);
  EXPECT_EQ(box->width(), 300);

  tween(*box, 0.5).alpha(0);  // a new tween has its own speed and curve
  box->x = 5;
  frameAt(10);
  EXPECT_EQ(box->alpha, 0.125);
  EXPECT_THROW(tween(*box, 0).height(1), std::exception);
}

TEST_F(Motion, objectMayBeDestroyedDuringItsTween) {
  Tweener tween(loop);
  {
    const auto box = makeBox();
    tween(*box).alpha(0);
  }
  frameAt(1);
}

// Four frames side by side, which take one second together. The second and the fourth are drawn an eighth of
// a frame further right.
constexpr std::string_view sideBySide = "q:Zf,(LvC<zA7kiK7r<kJx<1ER5V#?z?oBGi$dHqE0nCb7ItUu$4d";

TEST_F(Motion, spriteAnimationShowsTheFrameThatIsDue) {
  const auto sheet = std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(512, 64));
  SpriteAnimation sprite(loop.clock, {sheet}, sideBySide);
  EXPECT_EQ(sprite.duration(), 1);
  sprite.update(100, 100);
  EXPECT_EQ(sprite.texture->region(), (runtime::Rectangle{0, 0, 128, 64}));
  EXPECT_EQ(sprite.position(), (runtime::Point{36, 68}));

  sprite.playback.start(0, core::Playback::PINGPONG);
  loop.clock.setGametime(0.4);
  sprite.update(100, 100);
  EXPECT_EQ(sprite.texture->region(), (runtime::Rectangle{128, 0, 128, 64}));
  EXPECT_EQ(sprite.position(), (runtime::Point{52, 68}));
  EXPECT_EQ(sprite.currentFrameTexCoords(), (runtime::Rectangle{0.25, 0, 0.25, 1}));
  EXPECT_EQ(sprite.currentFrameOffset(), (runtime::Point{0.125, 0}));
  sprite.playback.stop();
  loop.clock.setGametime(0.9);
  const auto second = sprite.texture;
  sprite.update(100, 100);
  EXPECT_EQ(sprite.texture, second);
  EXPECT_EQ(sprite.extractCurrentFrameOutputRect({0, 0, 128, 64}).x, 16);
  sprite.update(100, 100, runtime::Point(256, 128));
  EXPECT_EQ(sprite.position(), (runtime::Point{4, 36})) << "its offset grows with the frame's size";

  const auto instance = sprite.makeInstance();
  instance->playback.start(0.9);
  instance->update(64, 32);
  EXPECT_EQ(instance->texture->region().x, 0) << "a new instance has its own time";
  EXPECT_FALSE(instance->hitTest({10, 10}));
  sheet->picture()->fill(10, 10, 1, 1, 0xFF000000);
  EXPECT_TRUE(instance->hitTest({10, 10}));
  EXPECT_FALSE(instance->hitTest({200, 10}));

  EXPECT_THROW(SpriteAnimation(loop.clock, {sheet, sheet}, sideBySide), std::runtime_error)
      << "four pictures are needed";
  EXPECT_THROW(SpriteAnimation(loop.clock, {nullptr}, sideBySide), std::runtime_error);
  EXPECT_THROW(SpriteAnimation(loop.clock, {sheet}, "broken"), std::runtime_error);
}

class Sounds : public Motion {
 protected:
  void runFrameAfter(std::chrono::milliseconds time) {
    clock->advance(static_cast<double>(time.count()));
    application.turn();
  }
  SoundManager sounds{application};
  runtime::SoundPtr click = runtime::Sound::load(application.file("assets/gui/sounds/gui_click.wav"));
};

TEST_F(Sounds, soundsCountTowardsTheLimitUntilTheyEnd) {
  std::vector<std::string> heard;
  SoundOptions once{.max_concurrent = 1};
  once.finish_callback = [&] {
    heard.push_back("first");
    EXPECT_TRUE(sounds.Play(click, {.max_concurrent = 1})) << "the first one has ended";
  };
  EXPECT_TRUE(sounds.Play(click, once));
  EXPECT_FALSE(sounds.Play(click, once));
  EXPECT_THROW(sounds.PlayMusic(click), std::exception) << "the same sound is already played as an effect";
  runFrameAfter(1s);
  EXPECT_THAT(heard, ElementsAre("first"));
  runFrameAfter(1s);

  const auto closed = sounds.PlayMusic(click, 1, 5, [&] { heard.push_back("closed"); });
  sounds.CloseChannel(closed);
  sounds.CloseChannel(closed);
  const auto terminated = sounds.PlayMusic(click, 1, 5, [&] { heard.push_back("terminated"); });
  sounds.TerminateChannel(terminated);
  runFrameAfter(1s);
  EXPECT_THAT(heard, ElementsAre("first", "closed"));
  EXPECT_THROW(sounds.SetChannelVolume(terminated, 0.5), std::exception);
  EXPECT_FALSE(sounds.Play("none")) << "a missing sound is ignored";
}

TEST_F(Sounds, soundsFollowTheVolumeOfTheirKind) {
  sounds.set_master_sound_volume(0);
  const auto effect = sounds.Play(click), bell = sounds.Play(click, {.enforce_volume = true});
  const auto music =
      sounds.PlayMusic(runtime::Sound::load(application.file("assets/gui/sounds/gong.wav")), 0.4);
  EXPECT_EQ(effect->channel->volume(), 0);
  EXPECT_EQ(bell->channel->volume(), 1);
  sounds.set_master_music_volume(0.5);
  EXPECT_EQ(music->channel->volume(), 0.2);
  EXPECT_EQ(bell->channel->volume(), 1);
  sounds.SetChannelVolume(music, 1);
  EXPECT_EQ(music->channel->volume(), 0.5);
  sounds.set_master_sound_volume(0.5);
  EXPECT_EQ(bell->channel->volume(), 0.5);
  sounds.Reset(false, true);
  EXPECT_FALSE(music->channel->playing());
  EXPECT_TRUE(effect->channel->playing());
}

TEST_F(Sounds, frequentSoundsAlternateBetweenTheirVersions) {
  const auto first = sounds.Play("gui_click"), second = sounds.Play("gui_click"),
             third = sounds.Play("gui_click"), again = sounds.Play("gui_click");
  ASSERT_TRUE(first && second && third && again);
  EXPECT_NE(first->sound, second->sound);
  EXPECT_NE(second->sound, third->sound);
  EXPECT_EQ(first->sound, again->sound);
  EXPECT_EQ(sounds.Play("gong")->sound, sounds.Play("gong")->sound) << "the gong has only one version";
}

}  // namespace
}  // namespace gui
