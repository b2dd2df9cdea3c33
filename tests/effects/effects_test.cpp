#include "battle/effects.h"

#include <gtest/gtest.h>

#include <map>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects/particle_emitter.h"
#include "battle/game.h"
#include "battle/modes/effect_comparer.h"
#include "runtime/assets.h"
#include "tests/folders.h"

namespace battle {
namespace {

constexpr double frame = 1000.0 / 60;

// Two units face each other on a board without a display and without pictures.
struct EffectsTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  bridge::DetachedLobby lobby;
  bridge::Session session = bridge::Session::standAlone();
  std::shared_ptr<Game> game;
  CardInfo unit;
  CardObjectUnit* owner = nullptr;
  CardObjectUnit* target = nullptr;

  EffectsTest() {
    application.log.sink = [](const std::string&) {};
    application.random.seed(1);
    application.errors.handler = [](const std::string& message) { ADD_FAILURE() << message; };
    const auto assets = std::make_shared<runtime::Assets>(application);
    assets->enqueue("assets/maps");
    bool loaded = false;
    assets->load([&](double progress) { loaded = progress == 1; });
    while (!loaded) application.turn();
    game = std::make_shared<Game>(application, lobby, session);
    application.stage.addChild(*game);
    game->Start(assets);

    unit.name = "c_red_imp";
    unit.element = Element::FIRE;
    unit.id = CardInfo::ID_FIGHTER;
    owner = place(0, 0);
    target = place(1, 1);
    turn();
  }

  CardObjectUnit* place(int cell, int team) {
    auto* card = game->make<CardObjectUnit>(unit, 0.0, 0.0, team);
    game->scene.Add(card, game->scene.unitsContainer);
    card->TakeCell(*game->scene.unitCells[cell]);
    card->setPosition(card->parentCell->position());
    return card;
  }
  void turn() {
    clock->advance(frame);
    application.turn();
  }
  void pass(double milliseconds) {
    for (double passed = 0; passed < milliseconds; passed += frame) turn();
  }
};

struct Awaited {
  const char* name;
  std::function<EffectHandle(EffectsTest&, Done)> play;
  double earliest, latest;  // the effect calls back between these times, in milliseconds
};
void PrintTo(const Awaited& effect, std::ostream* stream) { *stream << effect.name; }

const Awaited awaited[] = {
    {"fireBurst", [](auto& t, Done done) { return EffectCardDestroy(*t.game, "fire", {}, done); }, 400, 720},
    {"waterBurst", [](auto& t, Done done) { return EffectCardDestroy(*t.game, "water", {}, done); }, 300,
     550},
    {"earthBurst", [](auto& t, Done done) { return EffectCardDestroy(*t.game, "earth", {}, done); }, 300,
     550},
    {"airBurst", [](auto& t, Done done) { return EffectCardDestroy(*t.game, "air", {}, done); }, 1000, 1050},
    {"corners", [](auto& t, Done done) { return EffectParamsChange(*t.owner, CornerChange::rise, done); },
     1250, 1310},
    {"lifeDrain", [](auto& t, Done done) { return EffectParamsVampiric(*t.owner, *t.target, done); }, 1000,
     1060},
    {"projectile",
     [](auto& t, Done done) {
       return EffectDungeonSpellAtttack(*t.game,
                                        {.start = {}, .end = {1500, 0}, .element = "fire", .callback = done});
     },
     930, 1000},
    {"beam", [](auto& t, Done done) { return EffectTitanBeam(*t.owner, *t.target, done); }, 1000, 1050},
    {"rocket", [](auto& t, Done done) { return EffectRocket(*t.owner, *t.target, done); }, 600, 2500},
    {"harness", [](auto& t, Done done) { return EffectWeaponEquip(*t.game, {}, done); }, 480, 530},
    {"spellBurst", [](auto& t, Done done) { return EffectSpellSetup(*t.owner, {}, done); }, 480, 530},
    {"specialFlash", [](auto& t, Done done) { return EffectSpecialActivated(*t.target, done); }, 480, 570},
    {"ice", [](auto& t, Done done) { return EffectFrozen(*t.target, done); }, 500, 550},
    {"afterimages", [](auto& t, Done done) { return EffectCloning(*t.owner, done); }, 980, 1050},
    {"gatheringSparks", [](auto& t, Done done) { return EffectSkillT1(*t.owner, done); }, 500, 540},
    {"rage", [](auto& t, Done done) { return EffectOgreRage(*t.owner, done); }, 480, 540},
    {"fireVortex", [](auto& t, Done done) { return EffectDungeonCleave(*t.game, {}, done); }, 980, 1050},
    {"deadlyBlow", [](auto& t, Done done) { return EffectDungeonInstantKillHit(*t.game, {}, done); }, 80,
     150},
    // The chain takes 0.31 s to close. The rest is the time for changing the corners.
    {"chain", [](auto& t, Done done) { return EffectAssistChain(*t.owner, *t.target, done); }, 1560, 1650},
};

struct AwaitedEffects : EffectsTest, testing::WithParamInterface<Awaited> {
  int calls = 0;
  double playUntilCalled() {
    double passed = 0;
    for (const int before = calls; calls == before && passed < 5000; passed += frame) turn();
    return passed;
  }
};

TEST_P(AwaitedEffects, effectsCallBackOnceAtTheExpectedTime) {
  // The second effect starts in the callback of the first and may use the same object.
  GetParam().play(*this, game->callback([&] {
    ++calls;
    GetParam().play(*this, game->callback([&] { ++calls; }));
  }));
  for (int run : {1, 2}) {
    SCOPED_TRACE(run);
    const double passed = playUntilCalled();
    EXPECT_GE(passed, GetParam().earliest);
    EXPECT_LE(passed, GetParam().latest);
  }
  pass(3000);
  EXPECT_EQ(calls, 2);
}

TEST_P(AwaitedEffects, effectsCallBackEvenIfTheirCardsAreRemoved) {
  GetParam().play(*this, game->callback([&] { ++calls; }));
  pass(GetParam().earliest / 2);
  game->scene.Remove(owner);
  game->scene.Remove(target);
  pass(3000);
  EXPECT_EQ(calls, 1);
}

TEST_P(AwaitedEffects, effectsCallBackAfterALongFrame) {
  GetParam().play(*this, game->callback([&] { ++calls; }));
  turn();
  clock->advance(60000);
  pass(3000);
  EXPECT_EQ(calls, 1);
}

TEST_P(AwaitedEffects, effectsDoNotCallBackAfterTheBattle) {
  GetParam().play(*this, game->callback([&] { ++calls; }));
  pass(GetParam().earliest / 2);
  game->ClearAll();
  pass(3000);
  EXPECT_EQ(calls, 0);
}

INSTANTIATE_TEST_SUITE_P(All, AwaitedEffects, testing::ValuesIn(awaited),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_F(EffectsTest, onlyEffectsInGameTimeSlowDownWithTheGame) {
  game->gamespeed = 0.5;
  std::map<std::string, double> times;
  double passed = 0;
  const auto record = [&](const char* name) { return game->callback([&, name] { times[name] = passed; }); };
  EffectCardDestroy(*game, "air", {}, record("burst"));
  EffectParamsChange(*owner, CornerChange::rise, record("corners"));
  EffectWeaponEquip(*game, {}, record("harness"));
  EffectTitanBeam(*owner, *target, record("beam"));
  for (; passed < 3000; passed += frame) turn();
  EXPECT_NEAR(times["burst"], 2000, 50);
  EXPECT_NEAR(times["corners"], 500 + 1000, 50);
  EXPECT_NEAR(times["harness"], 500, 50);
  EXPECT_NEAR(times["beam"], 1000, 50);
}

TEST_F(EffectsTest, auraCallsBackWhenItsUnitHasFallen) {
  int fallen = 0;
  EffectDungeonUltimateEvasion(*owner, game->callback([&] { ++fallen; }));
  pass(500);
  EXPECT_EQ(fallen, 0);
  owner->LeaveCell();
  pass(100);
  EXPECT_EQ(fallen, 1);
}

TEST_F(EffectsTest, rangesPrintTheirBounds) { EXPECT_EQ((Range{0.5, 12}.toString()), "(min=0.5, max=12)"); }

TEST_F(EffectsTest, effectsEndedByTheirCreatorDoNotCallBack) {
  const auto never = [&] { return game->callback([] { ADD_FAILURE(); }); };
  EffectHandle uses[] = {EffectFrozen(*target, never()), EffectAssistChain(*owner, *target, never()),
                         EffectCardRitual(*owner, never())};
  turn();
  for (EffectHandle& use : uses) {
    EXPECT_TRUE(use.running());
    use.end();
    EXPECT_FALSE(use.running());
  }
  pass(3000);
}

TEST_F(EffectsTest, endingAnOldEffectDoesNotEndANewOneThatReusesItsObject) {
  EffectHandle first = EffectFrozen(*target, {});
  first.end();
  const EffectHandle second = EffectFrozen(*owner, {});
  ASSERT_EQ(second.get()->uses, 2u) << "the second effect should reuse the object of the first";
  first.end();
  EXPECT_TRUE(second.running());
}

TEST_F(EffectsTest, newWeaponChangesCornersAfterTheOldOneIsRemoved) {
  game->CACHE.unitAtlas =
      std::make_shared<runtime::TextureAtlas>(runtime::Texture(std::make_shared<runtime::Picture>(1, 1)));
  CardInfo weapon;
  weapon.name = "w_red_hatchet";
  owner->EquipWeapon(weapon, 1);
  pass(600);
  EXPECT_EQ(owner->params[0], 1);
  pass(1500);
  owner->EquipWeapon(weapon, 3);
  EXPECT_EQ(owner->params[0], 0);
  pass(900);
  EXPECT_EQ(owner->params[0], 0) << "the new weapon's harness should close only after the old one has opened";
  pass(200);
  EXPECT_EQ(owner->params[0], 3);
}

TEST_F(EffectsTest, linkingCallsBackEvenIfTheUnitIsRemoved) {
  place(3, 0);  // gives the unit a neighbour to link with
  int calls = 0;
  for (CardCell* cell : game->scene.unitCells) cell->UpdateState();
  owner->Assist(game->callback([&] { ++calls; }));
  pass(200);
  ASSERT_EQ(owner->assisted.size(), 1u);
  game->scene.Remove(owner);
  pass(100);
  EXPECT_EQ(calls, 1);
}

TEST_F(EffectsTest, ritualEffectCallsBackWhenItsCountdownReachesZero) {
  int calls = 0;
  const EffectHandle ritual = EffectCardRitual(*owner, game->callback([&] { ++calls; }));
  for (int count : {1, 2, 3, 4}) {
    DecreaseCount(ritual);
    EXPECT_EQ(calls, count >= 3);
  }
}

TEST_F(EffectsTest, returnEffectCallsBackAfterItsCardHasLeftTheBoard) {
  int calls = 0;
  EffectCardReturn(*owner, game->callback([&] { ++calls; }));
  pass(3000);
  EXPECT_EQ(calls, 0);
  owner->parentCell = nullptr;
  pass(900);
  EXPECT_EQ(calls, 0);
  pass(200);
  EXPECT_EQ(calls, 1);
}

TEST_F(EffectsTest, rewardReachesItsCornerEvenIfTheBoardIsZoomed) {
  const EffectHandle coin = EffectGoldCoin(*game, {100, 100}, 0, 0);
  pass(1500);
  ASSERT_TRUE(coin.running());
  game->scene.ZoomTo(game->scene.zoom * 3, Pace::immediately);
  pass(2000);
  EXPECT_FALSE(coin.running());
}

TEST_F(EffectsTest, damageTextFollowsItsUnitUntilTheUnitFalls) {
  const EffectHandle words = EffectHitResultDungeon(*target, HitResult::hit, 5);
  target->x += Game::MORV_SIZE;
  turn();
  EXPECT_EQ(words.get()->x, target->x);

  const double fallen = target->x;
  target->visible = false;
  target->x = 0;  // the unit flies off the board
  turn();
  EXPECT_EQ(words.get()->x, fallen);
}

TEST_F(EffectsTest, comparedCornersDisappearWithTheWinner) {
  EffectComparer* corners = game->CreateObject<EffectComparer>(
      "corners", [&](EffectComparer& effect) { effect.data = {.me = owner, .opposite = target}; });
  pass(200);
  corners->Hit();
  pass(200);
  EXPECT_FALSE(corners->isRecycled());
  owner->LeaveCell();
  pass(200);
  EXPECT_TRUE(corners->isRecycled());
}

TEST_F(EffectsTest, emitterEndsWithItsParticles) {
  // Without a start position of their own, particles should still appear on a ring around the emitter.
  constexpr EmitterPreset cloud{.name = "cloud", .picture = "dust", .radialPosition = {50, 60}};
  const EffectHandle use =
      Play<ParticleEmitter>(*game, "cloud", {}, {}, [&](auto& emitter) { emitter.preset = &cloud; });
  pass(30 * frame);
  EXPECT_TRUE(use.running());
  pass(3 * frame);
  EXPECT_FALSE(use.running());
}

TEST_F(EffectsTest, effectsWithoutACallbackEndByThemselves) {
  for (const auto show :
       {EffectDungeonHeal, EffectDungeonIceNova, EffectDungeonRedFlash, EffectDungeonAngelFlash}) {
    const EffectHandle use = show(*game, {});
    EXPECT_TRUE(use.running());
    pass(3000);
    EXPECT_FALSE(use.running());
  }
}

TEST_F(EffectsTest, burstOutOfViewEndsAtOnce) {
  turn();  // the first frame still fits the board into the view
  game->scene.ZoomTo(2, Pace::immediately);
  game->scene.FocusTo(300, 0);
  turn();
  const EffectHandle inView = EffectCardDestroy(*game, "water", {300, 0});
  const EffectHandle farOff = EffectCardDestroy(*game, "water", {-1000, 0});
  pass(2 * frame);
  EXPECT_TRUE(inView.running());
  EXPECT_FALSE(farOff.running());
}

TEST_F(EffectsTest, effectsReuseTheirObjects) {
  const auto playAll = [&] {
    for (const Awaited& effect : awaited) effect.play(*this, {});
    EffectDiamond(*game, {}, 0);
    pass(5000);
  };
  playAll();
  const int made = game->entitiesMade;
  const auto listed = game->scene.entityList().size();
  for (int i = 0; i < 3; ++i) playAll();
  EXPECT_LE(game->entitiesMade, made + 6) << "chains and ice stay until they are ended";
  EXPECT_EQ(game->scene.entityList().size(), listed + 6);
}

}  // namespace
}  // namespace battle
