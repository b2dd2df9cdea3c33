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

struct PoolTest : GameTest {
  // Takes an object from the pool, or creates one if the pool is empty.
  Spark* takeSpark(const std::function<void(Spark&)>& initialise = [](Spark&) {}) {
    return game->scene.Add(game->CreateObject<Spark>("sparks", initialise));
  }
};

TEST_F(PoolTest, pooledObjectIsInitialisedBeforeEachSetup) {
  openBattle();
  Spark* spark = takeSpark(/*initialise=*/[](Spark& newSpark) { newSpark.value = 1; });
  EXPECT_EQ(spark->valueAtSetup, 1);

  spark->Recycle();
  takeSpark(/*initialise=*/[](Spark& reusedSpark) { reusedSpark.value = 2; });
  EXPECT_EQ(spark->valueAtSetup, 2);
}

TEST_F(PoolTest, initialiserCantMoveAnObjectToAnotherPool) {
  openBattle();
  Spark* spark = takeSpark(/*initialise=*/[](Spark& newSpark) { newSpark.poolName = "others"; });
  EXPECT_EQ(spark->poolNameAtSetup, "sparks");
  spark->Recycle();
  EXPECT_EQ(takeSpark(), spark) << "the object should have returned to its pool";
}

TEST_F(PoolTest, pooledObjectsAreReusedInTheOrderOfTheirReturn) {
  openBattle();
  Spark *one = takeSpark(), *other = takeSpark();
  EXPECT_NE(one, other);
  other->Recycle();
  one->Recycle();
  EXPECT_EQ(takeSpark(), other);
  EXPECT_EQ(takeSpark(), one);
}

TEST_F(PoolTest, objectThatIsReturnedTwiceIsInThePoolOnce) {
  openBattle();
  Spark* spark = takeSpark();
  spark->Recycle();
  spark->Recycle();
  EXPECT_TRUE(spark->isRecycled());
  EXPECT_EQ(takeSpark(), spark);
  EXPECT_FALSE(spark->isRecycled());
  EXPECT_NE(takeSpark(), spark);
}

// Other entities lose their pictures when they are removed from the scene.
TEST_F(PoolTest, removedObjectKeepsItsPicturesIfItIsInThePool) {
  openBattle();
  Spark* spark = takeSpark();
  spark->make<runtime::Container>();
  spark->Recycle();
  game->scene.Remove(spark);
  EXPECT_EQ(spark->numChildren(), 1);
  EXPECT_EQ(takeSpark(), spark) << "the object should still be in the pool";
}

// Other objects may still point to the pictures.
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
  const double ratioOfAreas = game->stageScale;
  EXPECT_DOUBLE_EQ(ratioOfAreas, (1920 * 1080) / (baseWidth * baseHeight));

  application.stage.resize(1280, 1024);
  runFrame();
  EXPECT_DOUBLE_EQ(game->stageScaleX, 1280 / baseWidth);
  EXPECT_DOUBLE_EQ(game->stageScaleY, 1024 / baseHeight);
  EXPECT_DOUBLE_EQ(game->screenScaleFactor, 1280 / baseWidth) << "the smaller of both, so that layouts fit";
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
  runFrame(/*milliseconds=*/20);  // the delayed call would be due in the same frame
  done();
  runFrame(/*milliseconds=*/1000);
  EXPECT_EQ(calls, 0);
  game.reset();
  EXPECT_THAT(errors, testing::IsEmpty());
}

// A battle can end in the middle of a frame, so the rest of the frame may still use it.
TEST_F(GameTest, clearedGameIgnoresFurtherUse) {
  openBattle();
  game->ClearAll();
  EXPECT_TRUE(game->isDestroyed());
  EXPECT_TRUE(game->isDestroying()) << "otherwise a battle that is still loading would continue";

  EXPECT_EQ(game->scene.Add(game->make<Entity>()), nullptr) << "a cleared scene should accept no entities";
  game->mode->StartCalcs();  // usually resolves the board
  runFrame(/*milliseconds=*/1000);
  game.reset();
  EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(GameTest, callbackRunsOnlyOnce) {
  openBattle();
  int calls = 0;
  const Done done = game->callback([&] { ++calls; });
  const Done copy = done;
  EXPECT_TRUE(done) << "the callback is still pending";
  copy();
  EXPECT_FALSE(done) << "calling the copy should also complete the original";
  done();
  EXPECT_EQ(calls, 1);
}

TEST_F(GameTest, callbackThatWasCalledIsNotReported) {
  openBattle();
  {
    const Done done = game->callback([] {});
    const Done copy = done;
    copy();
  }  // destroys both
  EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(GameTest, callbackThatIsNeverCalledIsReportedUnlessItWasCancelled) {
  openBattle();
  int calls = 0;
  const auto countCall = [&] { ++calls; };
  game->callback(countCall).cancel();
  EXPECT_THAT(errors, testing::IsEmpty());

  game->callback(countCall);  // is destroyed at once without a call
  EXPECT_THAT(errors, testing::SizeIs(1));
  EXPECT_EQ(calls, 0);
}

TEST_F(GameTest, emptyCallbackDoesNothing) {
  const Done empty;
  EXPECT_NO_THROW(empty());
}

// An entity with the picture of a cell, which is a little larger than the cell's diamond
struct CellTapTest : GameTest {
  Entity* cell = nullptr;

  CellTapTest() {
    openBattle();
    const auto picture = std::make_shared<runtime::Picture>(/*width=*/362, /*height=*/362);
    cell = game->make<Entity>();
    cell->make<runtime::Image>(std::make_shared<runtime::Texture>(picture)).center();
    cell->setPosition({300, 300});
    game->scene.Add(cell, &application.stage);
  }
  // Whether a tap at this distance from the cell's centre hits the cell
  bool isHit(int x, int y) const { return cell->HitTest(300 + x, 300 + y); }
};

TEST_F(CellTapTest, onlyTapsInsideItsDiamondHitACell) {
  EXPECT_TRUE(isHit(179, 179)) << "without the shape of a diamond, the whole picture should be hit";
  EXPECT_FALSE(isHit(181, 0)) << "the point is just outside the picture";

  cell->isMorvShape = true;  // a diamond
  EXPECT_TRUE(isHit(0, 0));
  EXPECT_TRUE(isHit(0, -180)) << "this is the upper corner of the diamond";
  EXPECT_FALSE(isHit(179, 179));
}

// The game computes with truncated lengths, so some points just outside of the diamond are hit, too. These
// results were recorded, and should stay the same, because they decide which taps count.
TEST_F(CellTapTest, edgeOfACellsDiamondIsRagged) {
  cell->isMorvShape = true;  // a diamond; inside it, x + y is at most 180
  EXPECT_TRUE(isHit(100, 85));
  EXPECT_FALSE(isHit(92, 92));
  EXPECT_TRUE(isHit(93, 93));
}

TEST_F(GameTest, objectsAreNamedByTheirClassAndId) {
  openBattle();
  const Entity* walker = game->make<Walker>();
  EXPECT_EQ(walker->toString(), "Walker_" + std::to_string(walker->id));
}

TEST_F(GameTest, developersLogShowsTheLastFiveLines) {
  openBattle();
  game->Log({"ignored, because there is no log yet"});
  game->CreateLog();
  for (const char* word : {"one", "two", "three", "four", "five", "six"}) game->Log({word, "more"});

  const auto& newestChild = game->childAt(game->numChildren() - 1);
  const auto& log = dynamic_cast<const runtime::TextField&>(newestChild);
  EXPECT_EQ(log.text(),
            "LOG 2: two,more\n"
            "LOG 3: three,more\n"
            "LOG 4: four,more\n"
            "LOG 5: five,more\n"
            "LOG 6: six,more");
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
