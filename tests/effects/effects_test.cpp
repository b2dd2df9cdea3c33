#include "battle/effects.h"

#include <gtest/gtest.h>

#include <chrono>
#include <map>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects/particle_emitter.h"
#include "battle/game.h"
#include "battle/modes/effect_comparer.h"
#include "runtime/assets.h"
#include "tests/folders.h"
#include "tests/shown.h"

namespace battle {
namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr double frame = 1000.0 / 60;  // milliseconds

// Two units face each other on a board without a display and without pictures.
struct EffectsTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  bridge::DetachedLobby lobby;
  bridge::Session session = bridge::Session::standAlone();
  std::shared_ptr<Game> game;
  CardInfo unit;  // an imp, whose corners are all 0
  CardObjectUnit* playersUnit = nullptr;
  CardObjectUnit* enemysUnit = nullptr;  // in the neighbouring cell
  int calls = 0;                         // of the callbacks that `countCall` has returned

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
    unit.kind = CardInfo::ID_FIGHTER;
    playersUnit = placeUnit(/*cell=*/0, player);
    enemysUnit = placeUnit(/*cell=*/1, enemy);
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
  void wait(Milliseconds time) {
    for (double passed = 0; passed < time.count(); passed += frame) runFrame();
  }
  // Returns a callback for an effect, which adds 1 to `calls`.
  Done countCall() {
    return game->callback([this] { ++calls; });
  }
};

// An effect for whose end or decisive moment the battle waits.
struct EffectWithCallback {
  const char* name;
  double earliest, latest;  // the effect calls back between these times, in milliseconds
  std::function<EffectHandle(EffectsTest&, Done)> play;
};
void PrintTo(const EffectWithCallback& effect, std::ostream* stream) { *stream << effect.name; }

const EffectWithCallback effectsWithCallback[] = {
    {"fireBurst", 400, 720,
     [](auto& test, Done done) { return EffectCardDestroy(*test.game, "fire", {}, done); }},
    {"waterBurst", 300, 550,
     [](auto& test, Done done) { return EffectCardDestroy(*test.game, "water", {}, done); }},
    {"earthBurst", 300, 550,
     [](auto& test, Done done) { return EffectCardDestroy(*test.game, "earth", {}, done); }},
    {"airBurst", 1000, 1050,
     [](auto& test, Done done) { return EffectCardDestroy(*test.game, "air", {}, done); }},
    {"corners", 1250, 1310,
     [](auto& test, Done done) { return EffectParamsChange(*test.playersUnit, CornerChange::rise, done); }},
    {"lifeDrain", 1000, 1060,
     [](auto& test, Done done) { return EffectParamsVampiric(*test.playersUnit, *test.enemysUnit, done); }},
    {"projectile", 930, 1000,
     [](auto& test, Done done) {
       return EffectDungeonSpellAtttack(*test.game,
                                        {.start = {}, .end = {1500, 0}, .element = "fire", .callback = done});
     }},
    {"beam", 1000, 1050,
     [](auto& test, Done done) { return EffectTitanBeam(*test.playersUnit, *test.enemysUnit, done); }},
    {"rocket", 600, 2500,
     [](auto& test, Done done) { return EffectRocket(*test.playersUnit, *test.enemysUnit, done); }},
    {"harness", 480, 530, [](auto& test, Done done) { return EffectWeaponEquip(*test.game, {}, done); }},
    {"spellBurst", 480, 530,
     [](auto& test, Done done) { return EffectSpellSetup(*test.playersUnit, {}, done); }},
    {"specialFlash", 480, 570,
     [](auto& test, Done done) { return EffectSpecialActivated(*test.enemysUnit, done); }},
    {"ice", 500, 550, [](auto& test, Done done) { return EffectFrozen(*test.enemysUnit, done); }},
    {"afterimages", 980, 1050, [](auto& test, Done done) { return EffectCloning(*test.playersUnit, done); }},
    {"gatheringSparks", 500, 540,
     [](auto& test, Done done) { return EffectSkillT1(*test.playersUnit, done); }},
    {"rage", 480, 540, [](auto& test, Done done) { return EffectOgreRage(*test.playersUnit, done); }},
    {"fireVortex", 980, 1050,
     [](auto& test, Done done) { return EffectDungeonCleave(*test.game, {}, done); }},
    {"iceBlast", 1900, 2050,
     [](auto& test, Done done) { return EffectDungeonIceBlast(*test.game, {}, /*onBurst=*/{}, done); }},
    {"deadlyBlow", 80, 150,
     [](auto& test, Done done) { return EffectDungeonInstantKillHit(*test.game, {}, done); }},
    {"chain", 300, 340,
     [](auto& test, Done done) { return EffectAssistChain(*test.playersUnit, *test.enemysUnit, done); }},
};

// Runs each test once for every effect in the list above.
struct AwaitedEffects : EffectsTest, testing::WithParamInterface<EffectWithCallback> {
  void playEffect(const Done& done) { GetParam().play(*this, done); }
  // Waits until the effect is half over. It hasn't called back yet.
  void waitUntilEffectIsHalfOver() { wait(Milliseconds(GetParam().earliest / 2)); }
  double millisecondsUntilNextCall() {
    double passed = 0;
    for (const int before = calls; calls == before && passed < 5000; passed += frame) runFrame();
    return passed;
  }
};

TEST_P(AwaitedEffects, effectsCallBackOnceAtTheExpectedTime) {
  // The second effect starts in the callback of the first and may use the same object.
  playEffect(game->callback([&] {
    ++calls;
    playEffect(countCall());
  }));
  for (const char* effect : {"first effect", "second effect"}) {
    SCOPED_TRACE(effect);
    const double duration = millisecondsUntilNextCall();
    EXPECT_GE(duration, GetParam().earliest);
    EXPECT_LE(duration, GetParam().latest);
  }
  wait(3s);
  EXPECT_EQ(calls, 2) << "each of the two effects should call back only once";
}

// Returns how many images and particle emitters are visible.
int countVisiblePictures(const runtime::Container& group) {
  int count = 0;
  for (const auto& part : group.children()) {
    if (!isVisible(*part)) continue;
    const auto* inner = dynamic_cast<const runtime::Container*>(part.get());
    const bool isPicture = !inner || dynamic_cast<const ParticleEmitter*>(inner);
    count += isPicture ? 1 : countVisiblePictures(*inner);
  }
  return count;
}

TEST_P(AwaitedEffects, effectsAreVisible) {
  const int picturesBefore = countVisiblePictures(*game);
  playEffect({});
  waitUntilEffectIsHalfOver();
  EXPECT_GT(countVisiblePictures(*game), picturesBefore);
}

TEST_P(AwaitedEffects, effectsCallBackEvenIfTheirCardsAreRemoved) {
  playEffect(countCall());
  waitUntilEffectIsHalfOver();
  game->scene.Remove(playersUnit);
  game->scene.Remove(enemysUnit);
  wait(3s);
  EXPECT_EQ(calls, 1);
}

TEST_P(AwaitedEffects, effectsCallBackAfterALongFrame) {
  playEffect(countCall());
  runFrame();
  clock->advance(60'000);  // a minute without a frame, as after a standby
  wait(3s);
  EXPECT_EQ(calls, 1);
}

TEST_P(AwaitedEffects, effectsDoNotCallBackAfterTheBattle) {
  playEffect(countCall());
  waitUntilEffectIsHalfOver();
  game->ClearAll();  // destroys the battle
  wait(3s);
  EXPECT_EQ(calls, 0);
}

INSTANTIATE_TEST_SUITE_P(All, AwaitedEffects, testing::ValuesIn(effectsWithCallback),
                         [](const auto& info) { return std::string(info.param.name); });

// At half the game's speed, whatever is measured in game time takes twice as long.
TEST_F(EffectsTest, onlyEffectsInGameTimeSlowDownWithTheGame) {
  game->gamespeed = 0.5;
  std::map<std::string, double> callTimes;  // milliseconds, by effect
  double now = 0;
  const auto recordTime = [&](const char* effect) {
    return game->callback([&, effect] { callTimes[effect] = now; });
  };
  EffectCardDestroy(*game, "air", {}, recordTime("burst"));
  EffectParamsChange(*playersUnit, CornerChange::rise, recordTime("corners"));
  EffectWeaponEquip(*game, {}, recordTime("clip"));
  EffectTitanBeam(*playersUnit, *enemysUnit, recordTime("beam"));
  for (; now < 3000; now += frame) runFrame();  // lasts longer than all effects

  constexpr double tolerance = 50;
  const double burst = 1000, signsGrow = 250;  // milliseconds in game time
  const double signsStay = 1000, clip = 500;   // milliseconds in real time
  const double beam = 60 * frame;              // is measured in frames
  EXPECT_NEAR(callTimes["burst"], 2 * burst, tolerance);
  EXPECT_NEAR(callTimes["corners"], 2 * signsGrow + signsStay, tolerance)
      << "the signs at the corners should only grow more slowly, and then stay as long as usual";
  EXPECT_NEAR(callTimes["clip"], clip, tolerance);
  EXPECT_NEAR(callTimes["beam"], beam, tolerance);
}

TEST_F(EffectsTest, auraCallsBackWhenItsUnitHasFallen) {
  EffectDungeonUltimateEvasion(*playersUnit, countCall());
  wait(500ms);
  EXPECT_EQ(calls, 0) << "the unit is still on the board";

  playersUnit->LeaveCell();
  wait(100ms);
  EXPECT_EQ(calls, 1);
}

TEST_F(EffectsTest, rangesPrintTheirBounds) {
  const Range range{0.5, 12};
  EXPECT_EQ(range.toString(), "(min=0.5, max=12)");
}

TEST_F(EffectsTest, effectsEndedByTheirCreatorDoNotCallBack) {
  const auto mustNotBeCalled = [&] {
    return game->callback([] { ADD_FAILURE() << "an effect has called back"; });
  };
  EffectHandle effects[] = {EffectFrozen(*enemysUnit, mustNotBeCalled()),
                            EffectAssistChain(*playersUnit, *enemysUnit, mustNotBeCalled()),
                            EffectCardRitual(*playersUnit, mustNotBeCalled())};
  runFrame();

  for (EffectHandle& effect : effects) {
    EXPECT_TRUE(effect.running());
    effect.end();
    EXPECT_FALSE(effect.running());
  }
  wait(3s);  // longer than any of the effects
}

TEST_F(EffectsTest, endingAnOldEffectDoesNotEndANewOneThatReusesItsObject) {
  EffectHandle oldEffect = EffectFrozen(*enemysUnit, {});
  oldEffect.end();
  const EffectHandle newEffect = EffectFrozen(*playersUnit, {});
  ASSERT_EQ(newEffect.get()->uses, 2u) << "the new effect should reuse the object of the old one";

  oldEffect.end();  // has already ended
  EXPECT_TRUE(newEffect.running());
}

// An object that is reused keeps its pictures.
TEST_F(EffectsTest, stunDoesNotReuseTheObjectOfAFreeze) {
  EffectHandle freeze = EffectDungeonFreeze(*enemysUnit);
  const IRecycle* objectOfFreeze = freeze.get();
  freeze.end();
  const EffectHandle stun = EffectDungeonStun(*enemysUnit);
  EXPECT_NE(stun.get(), objectOfFreeze) << "the stunned unit would look frozen";
}

TEST_F(EffectsTest, statusEffectsKeepTheirParticlesUntilTheyEnd) {
  const std::pair<const char*, EffectHandle (*)(UnitFigure&)> statusEffects[] = {
      {"stun", EffectDungeonStun},
      {"roots", EffectDungeonRootsStun},
      {"bleeding", EffectDungeonBleeding},
      {"poisoning", EffectDungeonPoisoning},
      {"burning", EffectDungeonBurning},
      {"hypothermia", EffectDungeonHypothermia},
      {"berserking", EffectDungeonBerserking}};
  for (const auto& [name, play] : statusEffects) {
    const EffectHandle effect = play(*enemysUnit);
    const int picturesAtFirst = countVisiblePictures(*effect.get());
    wait(1s);
    EXPECT_EQ(countVisiblePictures(*effect.get()), picturesAtFirst) << name;
  }
}

// A weapon adds its power to the unit's corners as soon as its harness has closed around the unit. If the
// unit has a weapon already, the old harness has to open first.
TEST_F(EffectsTest, newWeaponChangesCornersAfterTheOldOneIsRemoved) {
  CardInfo weapon;
  weapon.name = "w_red_hatchet";
  constexpr int oldPower = 1, newPower = 3;
  constexpr Milliseconds closing = 500ms, opening = 500ms;  // of a harness
  const int& topCorner = playersUnit->params[0];            // 0 without a weapon

  playersUnit->equipment.EquipWeapon(weapon, oldPower);
  wait(closing + 100ms);
  EXPECT_EQ(topCorner, oldPower);
  wait(1500ms);  // until the effects of the old weapon have ended

  playersUnit->equipment.EquipWeapon(weapon, newPower);
  EXPECT_EQ(topCorner, 0) << "the old weapon's power should be lost at once";
  wait(opening + closing - 100ms);
  EXPECT_EQ(topCorner, 0) << "the new harness should still be closing";
  wait(200ms);
  EXPECT_EQ(topCorner, newPower);
}

// `Assist` links a unit with its neighbours, which are then in its list `assisted`. Each link takes more than
// a second.
TEST_F(EffectsTest, linkingCallsBackEvenIfTheUnitIsRemoved) {
  placeUnit(/*cell=*/3, player);  // gives the unit a neighbour to link with
  for (CardCell* cell : game->scene.unitCells) cell->UpdateState();  // finds its neighbours
  playersUnit->links.Assist(countCall());
  wait(200ms);
  ASSERT_EQ(playersUnit->links.assisted().size(), 1u) << "the unit should be linking with its neighbour";
  ASSERT_EQ(calls, 0);

  game->scene.Remove(playersUnit);
  wait(100ms);
  EXPECT_EQ(calls, 1) << "the removal should end the linking early";
}

TEST_F(EffectsTest, ritualEffectCallsBackWhenItsCountdownReachesZero) {
  const EffectHandle ritual = EffectCardRitual(*playersUnit, countCall());  // the countdown begins at 3
  DecreaseCount(ritual);
  EXPECT_EQ(calls, 0) << "the countdown is at 2";
  DecreaseCount(ritual);
  EXPECT_EQ(calls, 0) << "the countdown is at 1";
  DecreaseCount(ritual);
  EXPECT_EQ(calls, 1);
  DecreaseCount(ritual);
  EXPECT_EQ(calls, 1) << "a completed ritual shouldn't call back again";
}

// The arrows of this effect fade for a second when the card has left its cell.
TEST_F(EffectsTest, returnEffectCallsBackAfterItsCardHasLeftTheBoard) {
  EffectCardReturn(*playersUnit, countCall());
  wait(3s);
  EXPECT_EQ(calls, 0) << "the card is still on the board";

  playersUnit->parentCell = nullptr;
  wait(900ms);
  EXPECT_EQ(calls, 0) << "the arrows are still fading";
  wait(200ms);
  EXPECT_EQ(calls, 1);
}

// A coin flies to a corner of the screen. It only ends when it has arrived there.
TEST_F(EffectsTest, rewardReachesItsCornerEvenIfTheBoardIsZoomed) {
  const int indexOfCoin = 0;  // if several coins drop together
  const EffectHandle coin = EffectGoldCoin(*game, /*at=*/{100, 100}, indexOfCoin, player);
  wait(1500ms);
  ASSERT_TRUE(coin.running()) << "the coin should still be on its way";

  game->scene.ZoomTo(game->scene.zoom * 3, Pace::immediately);
  wait(2s);
  EXPECT_FALSE(coin.running()) << "the coin should have found its corner";
}

TEST_F(EffectsTest, damageTextFollowsItsUnitUntilTheUnitFalls) {
  const EffectHandle text = EffectHitResultDungeon(*enemysUnit, HitResult::hit, /*damage=*/5);
  enemysUnit->x += 360;  // the unit moves to the next cell
  runFrame();
  EXPECT_EQ(text.get()->x, enemysUnit->x);
  EXPECT_EQ(textsIn(*text.get()), "-5\n");

  const double placeOfFall = enemysUnit->x;
  enemysUnit->visible = false;  // the unit falls
  enemysUnit->x = 0;            // fallen units still move, although they are invisible
  runFrame();
  EXPECT_EQ(text.get()->x, placeOfFall) << "the text should stay where the unit has fallen";
}

TEST_F(EffectsTest, bloodStreamsFromTheDrainedCard) {
  CardObjectUnit &vampire = *playersUnit, &victim = *enemysUnit;
  const EffectHandle blood = EffectParamsVampiric(vampire, victim);
  EXPECT_EQ(blood.get()->position(), victim.position());
}

TEST_F(EffectsTest, blowsHaveSparksUnlessTheyAreAvoided) {
  const auto areSparksVisible = [&] {
    for (const auto& effect : game->scene.CONTAINER_EFFECTS->children()) {
      const auto* emitter = dynamic_cast<const ParticleEmitter*>(effect.get());
      if (emitter && emitter->preset->name == "hitSparks") return true;
    }
    return false;
  };
  for (const auto& [name, strike] :
       {std::pair{"blade", &EffectDungeonMeleeHit}, {"arrow", &EffectDungeonBowAtttack}}) {
    SCOPED_TRACE(name);
    const Blow hit{.start = playersUnit->position(), .end = enemysUnit->position()};
    strike(*game, hit);
    wait(250ms);  // until after the impact
    EXPECT_TRUE(areSparksVisible());
    wait(1s);  // until the sparks have disappeared

    Blow avoidedHit = hit;
    avoidedHit.showAsAvoided(countCall());
    strike(*game, avoidedHit);
    wait(250ms);
    EXPECT_FALSE(areSparksVisible());
  }
}

// When two units fight, the effect shows the corners with which they touch. After the hit, the loser's corner
// fades for a second, unless the winner leaves the board.
TEST_F(EffectsTest, comparedCornersDisappearWithTheWinner) {
  CardObjectUnit *winner = playersUnit, *loser = enemysUnit;
  const auto setFighters = [&](EffectComparer& effect) { effect.data = {.me = winner, .opposite = loser}; };
  auto* comparedCorners = game->CreateObject<EffectComparer>(/*poolName=*/"corners", setFighters);
  const EffectHandle effect(*comparedCorners);
  wait(200ms);
  comparedCorners->Hit();
  wait(200ms);
  EXPECT_TRUE(effect.running()) << "the loser's corner should still be fading";

  winner->LeaveCell();
  wait(200ms);
  EXPECT_FALSE(effect.running());
}

// All particles of this emitter appear at once, on a ring around it, each in a random direction.
TEST_F(EffectsTest, emitterEndsWithItsParticles) {
  constexpr double lifeOfParticles = 30;  // frames
  constexpr EmitterPreset cloud{.name = "cloud",
                                .picture = "dust",
                                .life = {lifeOfParticles, lifeOfParticles},
                                .radialPosition = {50, 60}};
  const auto setPreset = [&](ParticleEmitter& emitter) { emitter.preset = &cloud; };
  const EffectHandle emitter =
      Play<ParticleEmitter>(*game, /*at=*/{}, /*done=*/{}, setPreset, /*pool=*/"cloud");

  for (int i = 0; i < lifeOfParticles; ++i) runFrame();
  EXPECT_TRUE(emitter.running());
  wait(50ms);  // a few frames, in which the emitter notices that its particles have ended
  EXPECT_FALSE(emitter.running());
}

TEST_F(EffectsTest, effectsWithoutACallbackEndByThemselves) {
  for (const auto playEffect :
       {EffectDungeonHeal, EffectDungeonIceNova, EffectDungeonRedFlash, EffectDungeonAngelFlash}) {
    const EffectHandle effect = playEffect(*game, {});
    EXPECT_TRUE(effect.running());
    wait(3s);
    EXPECT_FALSE(effect.running());
  }
}

// Normally, this burst takes at least 300 ms.
TEST_F(EffectsTest, burstOutOfViewEndsEarly) {
  runFrame();  // the first frame still fits the board into the view
  const runtime::Point inView{300, 0}, outOfView{-1000, 0};
  game->scene.ZoomTo(2, Pace::immediately);  // so that only a part of the board is in view
  game->scene.FocusTo(inView.x, inView.y);
  runFrame();

  const EffectHandle burstInView = EffectCardDestroy(*game, "water", inView);
  const EffectHandle burstOutOfView = EffectCardDestroy(*game, "water", outOfView);
  wait(30ms);
  EXPECT_TRUE(burstInView.running());
  EXPECT_FALSE(burstOutOfView.running());
}

TEST_F(EffectsTest, effectsReuseTheirObjects) {
  const auto playAll = [&] {
    for (const EffectWithCallback& effect : effectsWithCallback) effect.play(*this, {});
    EffectDiamond(*game, /*at=*/{}, player);  // isn't in that list, because it has no callback
    wait(5s);
  };
  playAll();
  const int entitiesMadeBefore = game->entitiesMade;
  const auto entitiesInSceneBefore = game->scene.entityList().size();

  const int repetitions = 3;
  for (int i = 0; i < repetitions; ++i) playAll();
  // All effects have ended, except "chain" and "ice", which stay. So each repetition needs new ones of these.
  const int newEntities = 2 * repetitions;
  EXPECT_EQ(game->entitiesMade, entitiesMadeBefore + newEntities);
  EXPECT_EQ(game->scene.entityList().size(), entitiesInSceneBefore + newEntities);
}

}  // namespace
}  // namespace battle
