#include "battle/game.h"

#include "battle/board/scene.h"
#include "battle/modes/mode_base.h"
#include "battle/sound_manager.h"
#include "battle_fixture.h"

namespace battle {
namespace {

struct GameTest : BattleTest {};

// Counts the time for which it has been updated.
struct Walker : Entity {
  using Entity::Entity;
  void Update(double seconds) override { secondsWalked += seconds; }
  double secondsWalked = 0;
};

TEST_F(GameTest, entitiesAreUpdatedWithTheElapsedGameTime) {
  openBattle();
  auto* walker = game->make<Walker>();
  walker->setUpdatable(true);
  game->scene.Add(walker);

  runFrame(/*milliseconds=*/40);
  EXPECT_DOUBLE_EQ(walker->secondsWalked, 0.04);

  game->gamespeed = 0.5;
  runFrame(/*milliseconds=*/40);
  EXPECT_DOUBLE_EQ(walker->secondsWalked, 0.04 + 0.5 * 0.04) << "the game runs at half its speed now";

  runFrame(/*milliseconds=*/0.2);
  const double secondsOfAllFrames = 0.04 + 0.5 * 0.04 + 0.5 * 0.001;
  EXPECT_DOUBLE_EQ(walker->secondsWalked, secondsOfAllFrames) << "a shorter frame should count as 1 ms";

  game->ClearAll();
  runFrame();
  EXPECT_DOUBLE_EQ(walker->secondsWalked, secondsOfAllFrames)
      << "entities shouldn't be updated after the battle";
}

// An object of a pool, which remembers the values that it had when Setup was called.
struct Spark : IRecycle {
  using IRecycle::IRecycle;
  void Setup() override {
    valueAtSetup = value;
    poolNameAtSetup = poolName;
  }
  int value = 0;
  int valueAtSetup = 0;
  std::string poolNameAtSetup;
};

TEST_F(GameTest, pooledObjectsAreReusedInTheOrderOfTheirReturn) {
  openBattle();
  // Takes an object from the pool, or a new one if the pool is empty.
  const auto takeSpark = [&](int value) {
    const auto initialise = [&](Spark& object) {
      object.value = value;
      object.poolName = "overwritten";
    };
    auto* spark = game->CreateObject<Spark>("sparks", initialise);
    EXPECT_EQ(spark->valueAtSetup, value) << "the object should be initialised before its Setup is called";
    EXPECT_EQ(spark->poolNameAtSetup, "sparks") << "the initialiser can't change the object's pool";
    return game->scene.Add(spark);
  };
  Spark* first = takeSpark(1);
  Spark* second = takeSpark(2);
  EXPECT_NE(first, second);

  first->make<runtime::Container>();  // a child
  second->Recycle();
  first->Recycle();
  first->Recycle();  // has no effect, since the object is already in the pool
  EXPECT_TRUE(first->isRecycled());
  game->scene.Remove(first);
  EXPECT_EQ(first->numChildren(), 1) << "a recycled object should keep its children";

  EXPECT_EQ(takeSpark(3), second) << "this object was returned first";
  EXPECT_EQ(takeSpark(4), first);
  EXPECT_FALSE(first->isRecycled());
  EXPECT_NE(takeSpark(5), first) << "an object that was returned twice should be in the pool only once";
}

TEST_F(GameTest, picturesOfARemovedEntityStayInMemory) {
  openBattle();
  auto* entity = game->make<Entity>();
  auto& picture = entity->make<runtime::Container>();
  game->scene.Add(entity);

  game->scene.Remove(entity);

  EXPECT_EQ(entity->numChildren(), 0);
  picture.x = 1;  // the sanitizer fails if this was freed
}

TEST_F(GameTest, screenScaleIsRelativeToTheBaseSize) {
  constexpr double baseWidth = 1280, baseHeight = 720;
  openBattle();

  application.stage.resize(1920, 1080);
  runFrame();
  EXPECT_EQ(game->screenWidth, 1920);
  EXPECT_DOUBLE_EQ(game->screenScaleFactor, 1920 / baseWidth);
  EXPECT_DOUBLE_EQ(game->stageScale, (1920 / baseWidth) * (1080 / baseHeight)) << "this compares the areas";

  application.stage.resize(1280, 1024);
  runFrame();
  EXPECT_DOUBLE_EQ(game->screenScaleFactor, 1280 / baseWidth) << "the smaller of the two scales should count";
  EXPECT_NEAR(game->stageScaleY, 1024 / baseHeight, 1e-4);
}

// Texts contain their English and Russian versions. English also replaces a missing translation.
TEST_F(GameTest, textsAreInTheSessionsLanguage) {
  struct Case {
    const char* language;
    const char* text;
    const char* shownText;
  };
  for (const Case& example : {Case{"ru", "Exit;Выход", "Выход"},
                              {"en", "Exit;Выход", "Exit"},
                              {"de", "Exit;Выход", "Exit"},
                              {"ru", "Exit", "Exit"},
                              {"ru", "", ""}}) {
    session.language = example.language;
    const auto newGame = std::make_shared<Game>(application, lobby, session);
    EXPECT_EQ(newGame->SplitText(example.text), example.shownText);
  }
}

// Calls that are still pending when a game is cleared are dropped without reporting an error.
TEST_F(GameTest, clearedGameDropsPendingCalls) {
  openBattle();
  int calls = 0;
  const Done done = game->callback([&] { ++calls; });
  game->after(/*milliseconds=*/5, [&] { ++calls; });

  game->inNextFrame([&] { game->ClearAll(); });
  runFrame();
  runFrame();
  EXPECT_TRUE(game->isDestroyed());
  EXPECT_TRUE(game->isDestroying()) << "this should stay true after a teardown without a restart";
  EXPECT_EQ(game->scene.Add(game->make<Entity>()), nullptr) << "a cleared scene should accept no entities";

  game->mode->StartCalcs();  // can still be called, but does nothing
  done();
  runFrame(/*milliseconds=*/1000);
  EXPECT_EQ(calls, 0);
  game.reset();
  EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(GameTest, callbackRunsOnceAndIsReportedIfItIsNeverCalled) {
  openBattle();
  int calls = 0;
  const auto countCall = [&] { ++calls; };
  {
    const Done done = game->callback(countCall);
    const Done copy = done;
    EXPECT_TRUE(copy) << "the callback is still pending";
    copy();
    done();
    EXPECT_FALSE(done) << "calling the copy should also complete the original";
  }
  game->callback(countCall).cancel();
  Done{}();  // an empty callback does nothing
  EXPECT_EQ(calls, 1) << "only the callback that wasn't cancelled should run, and only once";
  EXPECT_THAT(errors, testing::IsEmpty());

  game->callback(countCall);  // is destroyed at once without a call
  EXPECT_EQ(calls, 1);
  EXPECT_THAT(errors, testing::SizeIs(1)) << "a lost completion should be reported";
}

// A cell has the shape of a diamond, whose corners are 180 pixels from its centre: inside it, |x| + |y| is at
// most 180. Its edge is ragged, because lengths are truncated, so some points just outside are hit, too.
TEST_F(GameTest, onlyTapsInsideItsDiamondHitACell) {
  openBattle();
  const auto picture = std::make_shared<runtime::Picture>(/*width=*/362, /*height=*/362);
  auto* cell = game->make<Entity>();
  cell->make<runtime::Image>(std::make_shared<runtime::Texture>(picture)).center();
  game->scene.Add(cell, &application.stage);
  cell->setPosition({300, 300});
  // The position is relative to the cell's centre.
  const auto hits = [&](int x, int y) { return cell->HitTest(300 + x, 300 + y); };
  EXPECT_TRUE(hits(179, 179)) << "without the shape of a diamond, the whole picture should be hit";
  EXPECT_FALSE(hits(181, 0)) << "the point is just outside the picture";

  cell->isMorvShape = true;  // a diamond
  struct Tap {
    int x, y;
    bool isHit;
  };
  for (const Tap& tap : {Tap{0, 0, true},
                         {100, 85, true},  // just outside
                         {92, 92, false},  // just outside
                         {93, 93, true},   // just outside
                         {0, -180, true},
                         {179, 179, false}}) {
    EXPECT_EQ(hits(tap.x, tap.y), tap.isHit) << tap.x << ", " << tap.y;
  }
}

TEST_F(GameTest, developersLogShowsObjectsByName) {
  openBattle();
  Entity* walker = game->make<Walker>();
  EXPECT_EQ(walker->toString(), "Walker_" + std::to_string(walker->id));

  game->Log({"ignored, because there is no log yet"});
  game->CreateLog();
  for (int i = 0; i < 6; ++i) game->Log({walker->toString(), std::to_string(i)});

  const auto& newestChild = game->childAt(game->numChildren() - 1);
  const auto& log = dynamic_cast<const runtime::TextField&>(newestChild);
  EXPECT_TRUE(log.text().starts_with("LOG 2: " + walker->toString() + ",1\n"))
      << "the first of the six numbered lines should have been removed:\n"
      << log.text();
  EXPECT_EQ(log.numLines(), 5);
}

// "card_fly" has three variants, which are played in turn, and "heal" has only one.
TEST_F(GameTest, repeatedSoundsVaryAndSimultaneousOnesPlayOnce) {
  openBattle();
  const auto soundsFolder = applicationFolder() / "assets/sounds";
  for (const std::string name : {"card_fly", "card_fly.1", "card_fly.2", "heal"}) {
    game->assetManager->addSound(name, runtime::Sound::load(soundsFolder / (name + ".wav")));
  }

  std::vector<std::string> playedFiles;
  for (const char* name : {"card_fly", "card_fly", "card_fly", "card_fly", "heal", "heal"}) {
    game->sounds.Clear();
    for (int i = 0; i < 3; ++i) game->sounds.PlaySound(name);
    const auto& playing = application.mixer.playing();
    ASSERT_EQ(playing.size(), 1u) << "three simultaneous sounds should be played as one";
    const std::filesystem::path file = playing[0]->sound().name();
    playedFiles.push_back(file.stem());
    runFrame(/*milliseconds=*/40);  // a sound isn't started twice within 30 ms
  }

  EXPECT_THAT(playedFiles,
              testing::ElementsAre("card_fly", "card_fly.1", "card_fly.2", "card_fly", "heal", "heal"));
}

}  // namespace
}  // namespace battle
