// The board is never resolved twice at the same time. The turn is handed over once, after all fallen units
// have left the board.

#include <gmock/gmock.h>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/modes/mode_base.h"
#include "battle/skills/rules.h"
#include "battle/skills/special.h"
#include "battle/user.h"
#include "shared_library.h"

namespace {

using namespace battle;
using duel::Record;

class Resolution : public testing::Test {
 protected:
  // Enemies above, beside and below the cell in the middle of the map
  const Record scenario_ = runtime::parse(R"({
    "session": {"map": "tutorial", "my_cards": {}, "enemy_cards": {}, "enemy_hand": ["c_yellow_imp"]},
    "board": [{"cell": 0, "card": "c_yellow_imp", "side": 1, "corners": [1, 1, 1, 1]},
              {"cell": 2, "card": "c_red_pirate", "side": 1, "corners": [1, 1, 1, 1]}]})");
  duel::Arena arena_{duel::library(), duel::sessionOf(scenario_, duel::library())};
  duel::Player player_{arena_, scenario_};
  Game& game_ = arena_.game();

  void SetUp() override {
    player_.begin();
    player_.settle();
  }
  void TearDown() override { EXPECT_THAT(arena_.errors, testing::IsEmpty()); }

  CardObjectUnit& unitOn(int cell) {
    return dynamic_cast<CardObjectUnit&>(*game_.scene.cells[cell]->childCard);
  }
  std::array<int, 2> health() { return {*game_.user.health, *game_.enemy.health}; }
  void attack() { EXPECT_EQ(player_.place(duel::playerSide, "c_green_golem", 1), ""); }
  void enemyMovesTo(int cell) {
    bridge::EnemyTurn move;
    move.card_id = "c_yellow_imp";
    move.cell_id = cell;
    move.enemy_turn_is_over = true;
    arena_.lobby().push(move);
  }
  // Plays until well after the turn has been handed over, which must happen only once.
  void expectOneHandOver() {
    const int before = game_.mode->turnsTotal;
    player_.settle();
    const auto final = health();
    arena_.wait(10);
    EXPECT_EQ(game_.mode->turnsTotal, before + 1);
    EXPECT_EQ(health(), final);
  }
};

TEST_F(Resolution, turnIsHandedOverOnceEvenIfAUnitSurvivesItsHit) {
  unitOn(0).hitPoints = 3;
  attack();
  expectOneHandOver();
  EXPECT_EQ(health(), (std::array{6, 5}));
  // The unit was hit twice, since the board is resolved again after a unit has fallen.
  EXPECT_EQ(unitOn(0).hitPoints, 1);
}

TEST_F(Resolution, turnIsHandedOverOnceIfABeatenUnitDestroysItsAttacker) {
  unitOn(0).specialToggleHandler = [](CardObject* attacker, CardObjectUnit&) {
    dynamic_cast<CardObjectUnit&>(*attacker).Defeat();
  };
  attack();
  expectOneHandOver();
  EXPECT_EQ(health(), (std::array{5, 4}));
}

TEST_F(Resolution, turnIsHandedOverEvenIfAFallingUnitIsRemovedEarly) {
  attack();
  CardObjectUnit& falling = unitOn(2);
  arena_.waitUntil([&] { return !falling.parentCell; });
  falling.isReplacing = false;
  game_.scene.Remove(&falling);
  expectOneHandOver();
  EXPECT_EQ(health(), (std::array{6, 5}));
}

TEST_F(Resolution, opponentsMoveAndTheResultWaitUntilTheBoardIsResolved) {
  attack();
  arena_.wait(0.5);
  enemyMovesTo(4);
  arena_.lobby().push(bridge::Endgame{bridge::result::VICTORY});
  arena_.wait(0.5);
  EXPECT_EQ(game_.scene.cells[4]->childCard, nullptr);
  EXPECT_FALSE(game_.mode->isEnded);

  arena_.waitUntil([&] { return game_.mode->isEnded; });
  EXPECT_EQ(health(), (std::array{6, 3}));  // the result is only shown after all three enemies have fallen
  EXPECT_TRUE(game_.gui.enemyHub->list.empty());
}

TEST_F(Resolution, impossibleMovesOfTheOpponentAreIgnored) {
  for (const int cell : {-1, 0, 5, 6}) {
    enemyMovesTo(cell);
    EXPECT_TRUE(game_.mode->isAtRest()) << cell;
  }
  EXPECT_EQ(game_.gui.enemyHub->list.size(), 1u);
}

// Skills

constexpr SkillRow plainRow{"", nullptr, Skill::U_SETUP, "", 0, NOBODY};

struct TestSkill : Skill {
  TestSkill(CardObjectUnit& owner, std::function<void(TestSkill&, PausedResolution)> act)
      : Skill(owner, plainRow), act(std::move(act)) {}
  void Use(PausedResolution resolution) override { act(*this, resolution); }
  void Complete(PausedResolution resolution) override {
    ++completed;
    Skill::Complete(resolution);
  }
  std::function<void(TestSkill&, PausedResolution)> act;
  int used = 0, completed = 0;
};

class SkillStep : public Resolution {
 protected:
  int passes_ = 0;

  // Gives the skill to a unit that nobody can beat.
  TestSkill& give(std::function<void(TestSkill&, PausedResolution)> act) {
    CardObjectUnit& unit = unitOn(0);
    unit.hitPoints = 99;
    auto skill = std::make_unique<TestSkill>(unit, std::move(act));
    TestSkill& reference = *skill;
    unit.skill = std::move(skill);
    game_.mode->EFFECTS_COUNTERS.push_back({0, [this](int) { return ++passes_; }});
    return reference;
  }
};

TEST_F(SkillStep, skillCanRestartTheResolution) {
  TestSkill& skill = give([this](TestSkill& self, PausedResolution resolution) {
    game_.after(700, [&self, resolution] {
      self.used++ == 0 ? resolution.resolveBoardAgain() : resolution.continueWithNextSkill();
    });
  });
  EXPECT_EQ(player_.place(duel::playerSide, "c_yellow_imp", 4), "");
  expectOneHandOver();
  EXPECT_EQ(skill.used, 2);
  EXPECT_EQ(passes_, 2);
  EXPECT_EQ(skill.completed, 1);
}

TEST_F(SkillStep, resolutionContinuesIfASkillThrows) {
  give([](TestSkill&, PausedResolution) { throw std::runtime_error("broken"); });
  EXPECT_EQ(player_.place(duel::playerSide, "c_yellow_imp", 4), "");
  arena_.wait(5);
  EXPECT_TRUE(game_.mode->isAtRest());
  EXPECT_EQ(unitOn(0).skill, nullptr);
  EXPECT_THAT(arena_.errors, testing::ElementsAre("broken"));
  arena_.errors.clear();
}

TEST_F(SkillStep, resolutionContinuesIfASkillNeverFinishes) {
  give([](TestSkill&, PausedResolution) {});
  EXPECT_EQ(player_.place(duel::playerSide, "c_yellow_imp", 4), "");
  arena_.wait(5);
  EXPECT_TRUE(game_.mode->isAtRest());
  EXPECT_EQ(arena_.errors.size(), 1u);
  arena_.errors.clear();
}

TEST_F(SkillStep, usedSkillCompletesEvenIfItsUnitHasFallen) {
  TestSkill& skill =
      give([](TestSkill&, PausedResolution resolution) { resolution.continueWithNextSkill(); });
  unitOn(0).hitPoints = 1;
  skill.isUsed = true;
  game_.mode->AddSavedSkill(skill);
  attack();
  expectOneHandOver();
  EXPECT_EQ(skill.completed, 1);
  EXPECT_EQ(skill.owner(), nullptr);
}

TEST_F(Resolution, everySkillAndSpecialCardHasARule) {
  CardObjectUnit& unit = unitOn(0);
  const bridge::CardDatabase& cards = *game_.session.cardDatabase;
  for (const bridge::UnitEntry& card : cards.units) {
    if (card.skillName[0].empty()) continue;
    unit.name = card.id;
    unit.skill.reset();
    SkillsData::Get(unit);
    EXPECT_TRUE(unit.skill) << card.id << " has no rule for " << card.skillName[1];
  }
  for (const bridge::SpecialEntry& card : cards.specials)
    EXPECT_TRUE(specialOf(game_.cards.find(card.id)->word())) << card.id;
}

}  // namespace
