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
  CardInfo unit;                     // an imp, whose corners are all 0
  CardObjectUnit* owner = nullptr;   // a unit of the player
  CardObjectUnit* target = nullptr;  // a unit of the enemy in the neighbouring cell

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
    owner = placeUnit(0, player);
    target = placeUnit(1, enemy);
    runFrame();
  }

  static constexpr int player = 0, enemy = 1;
  CardObjectUnit* placeUnit(int cell, int team) {
    auto* card = game->make<CardObjectUnit>(unit, 0.0, 0.0, team);
    game->scene.Add(card, game->scene.unitsContainer);
    card->TakeCell(*game->scene.unitCells[cell]);
    card->setPosition(card->parentCell->position());
    return card;
  }
  void runFrame() {
    clock->advance(frame);
    application.turn();
  }
  void wait(double milliseconds) {
    for (double passed = 0; passed < milliseconds; passed += frame) runFrame();
  }
};

// An effect for whose end or decisive moment the battle waits.
struct EffectWithCallback {
  const char* name;
  std::function<EffectHandle(EffectsTest&, Done)> play;
  double earliest, latest;  // the effect calls back between these times, in milliseconds
};
void PrintTo(const EffectWithCallback& effect, std::ostream* stream) { *stream << effect.name; }

const EffectWithCallback effectsWithCallback[] = {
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

struct AwaitedEffects : EffectsTest, testing::WithParamInterface<EffectWithCallback> {
  int calls = 0;  // of the effects' callbacks
  double millisecondsUntilNextCall() {
    double passed = 0;
    for (const int before = calls; calls == before && passed < 5000; passed += frame) runFrame();
    return passed;
  }
};

TEST_P(AwaitedEffects, effectsCallBackOnceAtTheExpectedTime) {
  // The second effect starts in the callback of the first and may use the same object.
  GetParam().play(*this, game->callback([&] {
    ++calls;
    GetParam().play(*this, game->callback([&] { ++calls; }));
  }));
  for (const char* effect : {"first effect", "second effect"}) {
    SCOPED_TRACE(effect);
    const double duration = millisecondsUntilNextCall();
    EXPECT_GE(duration, GetParam().earliest);
    EXPECT_LE(duration, GetParam().latest);
  }
  wait(3000);
  EXPECT_EQ(calls, 2) << "each of the two effects should call back only once";
}

TEST_P(AwaitedEffects, effectsCallBackEvenIfTheirCardsAreRemoved) {
  GetParam().play(*this, game->callback([&] { ++calls; }));
  wait(GetParam().earliest / 2);  // the effect hasn't called back yet
  game->scene.Remove(owner);
  game->scene.Remove(target);
  wait(3000);
  EXPECT_EQ(calls, 1);
}

TEST_P(AwaitedEffects, effectsCallBackAfterALongFrame) {
  GetParam().play(*this, game->callback([&] { ++calls; }));
  runFrame();
  clock->advance(60000);  // a minute without a frame, as after a standby
  wait(3000);
  EXPECT_EQ(calls, 1);
}

TEST_P(AwaitedEffects, effectsDoNotCallBackAfterTheBattle) {
  GetParam().play(*this, game->callback([&] { ++calls; }));
  wait(GetParam().earliest / 2);  // the effect hasn't called back yet
  game->ClearAll();
  wait(3000);
  EXPECT_EQ(calls, 0);
}

INSTANTIATE_TEST_SUITE_P(All, AwaitedEffects, testing::ValuesIn(effectsWithCallback),
                         [](const auto& info) { return std::string(info.param.name); });

// At half the game's speed, a time in game time takes twice as long. Other times stay the same.
TEST_F(EffectsTest, onlyEffectsInGameTimeSlowDownWithTheGame) {
  game->gamespeed = 0.5;
  std::map<std::string, double> callTimes;  // milliseconds, by effect
  double now = 0;
  const auto recordTime = [&](const char* effect) {
    return game->callback([&, effect] { callTimes[effect] = now; });
  };
  EffectCardDestroy(*game, "air", {}, recordTime("burst"));
  EffectParamsChange(*owner, CornerChange::rise, recordTime("corners"));
  EffectWeaponEquip(*game, {}, recordTime("harness"));
  EffectTitanBeam(*owner, *target, recordTime("beam"));
  for (; now < 3000; now += frame) runFrame();

  constexpr double tolerance = 50;
  EXPECT_NEAR(callTimes["burst"], 2 * 1000, tolerance);
  EXPECT_NEAR(callTimes["corners"], 2 * 250 + 1000, tolerance) << "only the signs' growth is in game time";
  EXPECT_NEAR(callTimes["harness"], 500, tolerance);
  EXPECT_NEAR(callTimes["beam"], 1000, tolerance);
}

TEST_F(EffectsTest, auraCallsBackWhenItsUnitHasFallen) {
  int calls = 0;
  EffectDungeonUltimateEvasion(*owner, game->callback([&] { ++calls; }));
  wait(500);
  EXPECT_EQ(calls, 0) << "the unit is still on the board";
  owner->LeaveCell();
  wait(100);
  EXPECT_EQ(calls, 1);
}

TEST_F(EffectsTest, rangesPrintTheirBounds) { EXPECT_EQ((Range{0.5, 12}.toString()), "(min=0.5, max=12)"); }

TEST_F(EffectsTest, effectsEndedByTheirCreatorDoNotCallBack) {
  const auto mustNotBeCalled = [&] {
    return game->callback([] { ADD_FAILURE() << "an effect has called back"; });
  };
  EffectHandle effects[] = {EffectFrozen(*target, mustNotBeCalled()),
                            EffectAssistChain(*owner, *target, mustNotBeCalled()),
                            EffectCardRitual(*owner, mustNotBeCalled())};
  runFrame();
  for (EffectHandle& effect : effects) {
    EXPECT_TRUE(effect.running());
    effect.end();
    EXPECT_FALSE(effect.running());
  }
  wait(3000);  // longer than any of the effects
}

TEST_F(EffectsTest, endingAnOldEffectDoesNotEndANewOneThatReusesItsObject) {
  EffectHandle first = EffectFrozen(*target, {});
  first.end();
  const EffectHandle second = EffectFrozen(*owner, {});
  ASSERT_EQ(second.get()->uses, 2u) << "the second effect should reuse the object of the first";
  first.end();  // has already ended
  EXPECT_TRUE(second.running());
}

// A weapon adds its power to the unit's corners, which are 0, when its harness has closed after 0.5 s. The
// harness of an old weapon opens first, which takes as long.
TEST_F(EffectsTest, newWeaponChangesCornersAfterTheOldOneIsRemoved) {
  game->CACHE.unitAtlas =
      std::make_shared<runtime::TextureAtlas>(runtime::Texture(std::make_shared<runtime::Picture>(1, 1)));
  CardInfo weapon;
  weapon.name = "w_red_hatchet";
  constexpr int oldPower = 1, newPower = 3;
  owner->EquipWeapon(weapon, oldPower);
  wait(600);
  EXPECT_EQ(owner->params[0], oldPower);

  wait(1500);
  owner->EquipWeapon(weapon, newPower);
  EXPECT_EQ(owner->params[0], 0) << "the old weapon's power should be lost at once";
  wait(900);
  EXPECT_EQ(owner->params[0], 0) << "the new weapon's harness should close only after the old one has opened";
  wait(200);
  EXPECT_EQ(owner->params[0], newPower);
}

// `Assist` links a unit with its neighbours, which are then in its list `assisted`.
TEST_F(EffectsTest, linkingCallsBackEvenIfTheUnitIsRemoved) {
  placeUnit(3, player);  // gives the unit a neighbour to link with
  int calls = 0;
  for (CardCell* cell : game->scene.unitCells) cell->UpdateState();
  owner->Assist(game->callback([&] { ++calls; }));
  wait(200);
  ASSERT_EQ(owner->assisted.size(), 1u) << "the unit should be linking with its neighbour";
  game->scene.Remove(owner);
  wait(100);
  EXPECT_EQ(calls, 1);
}

TEST_F(EffectsTest, ritualEffectCallsBackWhenItsCountdownReachesZero) {
  int calls = 0;
  const EffectHandle ritual = EffectCardRitual(*owner, game->callback([&] { ++calls; }));
  constexpr int startOfCountdown = 3;
  for (int decreases = 1; decreases <= 4; ++decreases) {
    DecreaseCount(ritual);
    EXPECT_EQ(calls, decreases >= startOfCountdown ? 1 : 0) << "after " << decreases << " decreases";
  }
}

// The arrows of this effect fade for a second when the card has left its cell.
TEST_F(EffectsTest, returnEffectCallsBackAfterItsCardHasLeftTheBoard) {
  int calls = 0;
  EffectCardReturn(*owner, game->callback([&] { ++calls; }));
  wait(3000);
  EXPECT_EQ(calls, 0) << "the card is still on the board";

  owner->parentCell = nullptr;
  wait(900);
  EXPECT_EQ(calls, 0) << "the arrows are still fading";
  wait(200);
  EXPECT_EQ(calls, 1);
}

// A coin flies to a corner of the screen, where it disappears.
TEST_F(EffectsTest, rewardReachesItsCornerEvenIfTheBoardIsZoomed) {
  const EffectHandle coin = EffectGoldCoin(*game, /*at=*/{100, 100}, /*num=*/0, player);
  wait(1500);
  ASSERT_TRUE(coin.running()) << "the coin should still be on its way";
  game->scene.ZoomTo(game->scene.zoom * 3, Pace::immediately);
  wait(2000);
  EXPECT_FALSE(coin.running());
}

TEST_F(EffectsTest, damageTextFollowsItsUnitUntilTheUnitFalls) {
  const EffectHandle text = EffectHitResultDungeon(*target, HitResult::hit, /*damage=*/5);
  target->x += Game::MORV_SIZE;
  runFrame();
  EXPECT_EQ(text.get()->x, target->x);

  const double placeOfFall = target->x;
  target->visible = false;
  target->x = 0;  // the unit flies off the board
  runFrame();
  EXPECT_EQ(text.get()->x, placeOfFall);
}

// When two units fight, the effect shows the corners with which they touch. After the hit, the loser's corner
// fades for a second, unless the winner leaves the board.
TEST_F(EffectsTest, comparedCornersDisappearWithTheWinner) {
  EffectComparer* corners = game->CreateObject<EffectComparer>(
      "corners", [&](EffectComparer& effect) { effect.data = {.me = owner, .opposite = target}; });
  wait(200);
  corners->Hit();
  wait(200);
  EXPECT_FALSE(corners->isRecycled()) << "the loser's corner should still be fading";
  owner->LeaveCell();
  wait(200);
  EXPECT_TRUE(corners->isRecycled());
}

TEST_F(EffectsTest, emitterEndsWithItsParticles) {
  // The particles appear on a ring around the emitter.
  constexpr EmitterPreset cloud{.name = "cloud", .picture = "dust", .radialPosition = {50, 60}};
  const EffectHandle emitter =
      Play<ParticleEmitter>(*game, "cloud", {}, {}, [&](auto& created) { created.preset = &cloud; });
  constexpr int lifeOfParticles = 30;  // frames
  wait(lifeOfParticles * frame);
  EXPECT_TRUE(emitter.running());
  wait(3 * frame);
  EXPECT_FALSE(emitter.running());
}

TEST_F(EffectsTest, effectsWithoutACallbackEndByThemselves) {
  for (const auto playEffect :
       {EffectDungeonHeal, EffectDungeonIceNova, EffectDungeonRedFlash, EffectDungeonAngelFlash}) {
    const EffectHandle effect = playEffect(*game, {});
    EXPECT_TRUE(effect.running());
    wait(3000);
    EXPECT_FALSE(effect.running());
  }
}

TEST_F(EffectsTest, burstOutOfViewEndsAtOnce) {
  runFrame();  // the first frame still fits the board into the view
  game->scene.ZoomTo(2, Pace::immediately);
  game->scene.FocusTo(300, 0);
  runFrame();
  const EffectHandle burstInView = EffectCardDestroy(*game, "water", {300, 0});
  const EffectHandle burstOutOfView = EffectCardDestroy(*game, "water", {-1000, 0});
  wait(2 * frame);
  EXPECT_TRUE(burstInView.running());
  EXPECT_FALSE(burstOutOfView.running());
}

TEST_F(EffectsTest, effectsReuseTheirObjects) {
  const auto playAll = [&] {
    for (const EffectWithCallback& effect : effectsWithCallback) effect.play(*this, {});
    EffectDiamond(*game, {}, 0);
    wait(5000);
  };
  playAll();
  const int entitiesMade = game->entitiesMade;
  const auto entitiesInScene = game->scene.entityList().size();
  for (int i = 0; i < 3; ++i) playAll();
  // A chain and an ice cover stay until they are ended, so each repetition needs new ones.
  constexpr int lastingEffects = 3 * 2;
  EXPECT_LE(game->entitiesMade, entitiesMade + lastingEffects);
  EXPECT_EQ(game->scene.entityList().size(), entitiesInScene + lastingEffects);
}

}  // namespace
}  // namespace battle
