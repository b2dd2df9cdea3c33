#include "battle/game.h"

#include "battle/board/scene.h"
#include "battle/modes/mode_base.h"
#include "battle/sound_manager.h"
#include "battle_fixture.h"

namespace battle {
namespace {

struct GameTest : BattleTest {};

struct Walker : Entity {
  using Entity::Entity;
  void Update(double seconds) override { walked += seconds; }
  double walked = 0;
};

TEST_F(GameTest, entitiesAreUpdatedWithTheElapsedGameTime) {
  openBattle();
  auto* walker = game->make<Walker>();
  walker->setUpdatable(true);
  game->scene.Add(walker);

  runFrame(40);
  EXPECT_DOUBLE_EQ(walker->walked, 0.04);
  game->gamespeed = 0.5;
  runFrame(40);
  EXPECT_DOUBLE_EQ(walker->walked, 0.06);
  runFrame(0.2);
  EXPECT_DOUBLE_EQ(walker->walked, 0.0605);

  game->ClearAll();
  runFrame();
  EXPECT_DOUBLE_EQ(walker->walked, 0.0605);
}

struct Spark : IRecycle {
  using IRecycle::IRecycle;
  void Setup() override { seen = value, name = poolName; }
  int value = 0, seen = 0;
};

TEST_F(GameTest, pooledObjectsAreReusedInTheOrderOfTheirReturn) {
  openBattle();
  const auto take = [&](int value) {
    auto* spark = game->CreateObject<Spark>("sparks", [&](Spark& object) {
      object.value = value;
      object.poolName = "overwritten";
    });
    EXPECT_EQ(spark->seen, value);
    EXPECT_EQ(spark->name, "sparks");
    return game->scene.Add(spark);
  };
  Spark* first = take(1);
  Spark* second = take(2);
  EXPECT_NE(first, second);

  first->make<runtime::Container>();
  second->Recycle();
  first->Recycle();
  first->Recycle();
  EXPECT_TRUE(first->isRecycled());
  game->scene.Remove(first);
  EXPECT_EQ(first->numChildren(), 1) << "a recycled object should keep its children";

  EXPECT_EQ(take(3), second);
  EXPECT_EQ(take(4), first);
  EXPECT_FALSE(first->isRecycled());
  EXPECT_NE(take(5), first);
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
  openBattle();
  application.stage.resize(1920, 1080);
  runFrame();
  EXPECT_EQ(game->screenWidth, 1920);
  EXPECT_DOUBLE_EQ(game->screenScaleFactor, 1.5);
  EXPECT_DOUBLE_EQ(game->stageScale, 2.25);
  application.stage.resize(1280, 1024);
  runFrame();
  EXPECT_DOUBLE_EQ(game->screenScaleFactor, 1);
  EXPECT_NEAR(game->stageScaleY, 1.4222, 1e-4);
}

TEST_F(GameTest, textsAreInTheSessionsLanguage) {
  for (const auto& [language, text, shown] : {std::tuple{"ru", "Exit;Выход", "Выход"},
                                              {"en", "Exit;Выход", "Exit"},
                                              {"de", "Exit;Выход", "Exit"},
                                              {"ru", "Exit", "Exit"},
                                              {"ru", "", ""}}) {
    session.language = language;
    EXPECT_EQ(std::make_shared<Game>(application, lobby, session)->SplitText(text), shown);
  }
}

// Calls that are still pending when a game is cleared are dropped without reporting an error.
TEST_F(GameTest, clearedGameDropsPendingCalls) {
  openBattle();
  int calls = 0;
  const Done done = game->callback([&] { ++calls; });
  game->after(5, [&] { ++calls; });
  game->inNextFrame([&] { game->ClearAll(); });
  runFrame();
  runFrame();
  EXPECT_TRUE(game->isDestroyed());
  EXPECT_TRUE(game->isDestroying());
  EXPECT_EQ(game->scene.Add(game->make<Entity>()), nullptr);
  game->mode->StartCalcs();
  done();
  runFrame(1000);
  EXPECT_EQ(calls, 0);
  game.reset();
  EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(GameTest, callbackRunsOnceAndIsReportedIfItIsNeverCalled) {
  openBattle();
  int calls = 0;
  {
    const Done done = game->callback([&] { ++calls; }), copy = done;
    EXPECT_TRUE(copy);
    copy();
    done();
    EXPECT_FALSE(done);
  }
  game->callback([&] { ++calls; }).cancel();
  Done{}();
  EXPECT_EQ(calls, 1);
  EXPECT_THAT(errors, testing::IsEmpty());

  game->callback([&] { ++calls; });
  EXPECT_EQ(calls, 1);
  EXPECT_THAT(errors, testing::SizeIs(1)) << "a lost completion should be reported";
}

// A cell has the shape of a diamond. Its edge is ragged, because it is computed with whole numbers.
TEST_F(GameTest, onlyTapsInsideItsDiamondHitACell) {
  openBattle();
  auto* cell = game->make<Entity>();
  cell->make<runtime::Image>(std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(362, 362)))
      .center();
  game->scene.Add(cell, &application.stage);
  cell->setPosition({300, 300});
  const auto hits = [&](int x, int y) { return cell->HitTest(300 + x, 300 + y); };
  EXPECT_TRUE(hits(179, 179));
  EXPECT_FALSE(hits(181, 0)) << "the point is just outside the cell";
  cell->isMorvShape = true;
  for (const auto& [x, y, hit] : {std::tuple{0, 0, true},
                                  {100, 85, true},
                                  {92, 92, false},
                                  {93, 93, true},
                                  {0, -180, true},
                                  {179, 179, false}}) {
    EXPECT_EQ(hits(x, y), hit) << x << ", " << y;
  }
}

TEST_F(GameTest, developersLogShowsObjectsByName) {
  openBattle();
  Entity* walker = game->make<Walker>();
  EXPECT_EQ(walker->toString(), "Walker_" + std::to_string(walker->id));
  game->Log({"nobody sees this"});
  game->CreateLog();
  for (int i = 0; i < 6; ++i) game->Log({walker->toString(), std::to_string(i)});
  const auto& log = dynamic_cast<const runtime::TextField&>(game->childAt(game->numChildren() - 1));
  EXPECT_TRUE(log.text().starts_with("LOG 2: " + walker->toString() + ",1\n")) << log.text();
  EXPECT_EQ(log.numLines(), 5);
}

TEST_F(GameTest, repeatedSoundsVaryAndSimultaneousOnesPlayOnce) {
  openBattle();
  const auto sounds = applicationFolder() / "assets/sounds";
  for (const char* take : {"card_fly", "card_fly.1", "card_fly.2", "heal"}) {
    game->assetManager->addSound(take, runtime::Sound::load(sounds / (std::string(take) + ".wav")));
  }
  std::vector<std::string> heard;
  for (const char* name : {"card_fly", "card_fly", "card_fly", "card_fly", "heal", "heal"}) {
    game->sounds.Clear();
    for (int i = 0; i < 3; ++i) game->sounds.PlaySound(name);
    ASSERT_EQ(application.mixer.playing().size(), 1u);
    heard.push_back(std::filesystem::path(application.mixer.playing()[0]->sound().name()).stem());
    runFrame(40);
  }
  EXPECT_THAT(heard,
              testing::ElementsAre("card_fly", "card_fly.1", "card_fly.2", "card_fly", "heal", "heal"));
}

}  // namespace
}  // namespace battle
