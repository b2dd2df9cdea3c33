#include "battle/effects/effects.h"

#include <gtest/gtest.h>

#include "battle/board/card_cell.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/specials/special.h"
#include "runtime/assets.h"

namespace battle {
namespace {

constexpr double frame = 1000.0 / 60;

// Two units face each other on a board that nobody sees, without a single picture.
struct EffectsTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = APPLICATION_FOLDER}};
  bridge::LobbyConnection lobby;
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
    card->parentCell = game->scene.unitCells[cell];
    card->parentCell->childCard = card;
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
  std::function<EffectUse(EffectsTest&, Done)> play;
  double earliest, latest;  // milliseconds until it calls back
};
void PrintTo(const Awaited& effect, std::ostream* stream) { *stream << effect.name; }

const Awaited awaited[] = {
    {"fireBurst", [](auto& t, Done done) { return EffectCardDestroy(*t.game, "fire", {}, done); }, 400, 720},
    {"waterBurst", [](auto& t, Done done) { return EffectCardDestroy(*t.game, "water", {}, done); }, 300,
     550},
    {"earthBurst", [](auto& t, Done done) { return EffectCardDestroy(*t.game, "earth", {}, done); }, 300,
     550},
    {"airBurst", [](auto& t, Done done) { return EffectCardDestroy(*t.game, "air", {}, done); }, 1000, 1050},
    {"corners", [](auto& t, Done done) { return EffectParamsChange(*t.owner, true, done); }, 1250, 1310},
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
    {"harness", [](auto& t, Done done) { return EffectWeaponEquip(*t.game, {}, false, done); }, 480, 530},
    {"spellBurst", [](auto& t, Done done) { return EffectSpellSetup(*t.owner, {}, done); }, 480, 530},
    {"specialFlash", [](auto& t, Done done) { return EffectSpecialActivated(*t.target, done); }, 480, 550},
    {"ice", [](auto& t, Done done) { return EffectFrozen(*t.target, done); }, 500, 550},
    {"afterimages", [](auto& t, Done done) { return EffectCloning(*t.owner, done); }, 1000, 1050},
    {"gatheringSparks", [](auto& t, Done done) { return EffectSkillT1(*t.owner, done); }, 500, 540},
    {"rage", [](auto& t, Done done) { return EffectOgreRage(*t.owner, done); }, 480, 540},
    // 0.31 s until the chain has swung shut, then the corners
    {"chain", [](auto& t, Done done) { return EffectAssistChain(*t.owner, *t.target, done); }, 1560, 1650},
};

struct AwaitedEffects : EffectsTest, testing::WithParamInterface<Awaited> {};

TEST_P(AwaitedEffects, callBackOnceInTheirTime) {
  int calls = 0;
  GetParam().play(*this, game->done([&] { ++calls; }));
  double passed = 0;
  while (calls == 0 && passed < 5000) turn(), passed += frame;
  EXPECT_GE(passed, GetParam().earliest);
  EXPECT_LE(passed, GetParam().latest);
  pass(3000);
  EXPECT_EQ(calls, 1);
}

INSTANTIATE_TEST_SUITE_P(All, AwaitedEffects, testing::ValuesIn(awaited),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace battle
