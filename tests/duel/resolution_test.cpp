// The board is never resolved twice at the same time. The turn is handed over once, after all fallen units
// have left the board.

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <regex>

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
  // Two weak enemies, an imp and a pirate, stand beside the free cell 1, where the player can attack both:
  //   0 3
  //   1 2
  //   4
  static constexpr int impsCell = 0, piratesCell = 2;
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
  // A side loses 1 health for each of its units that falls.
  static constexpr int startHealth = 6;
  int playersHealth() const { return *game_.user.health(); }
  int enemysHealth() const { return *game_.enemy.health(); }
  const std::vector<CardObject*>& opponentsHand() const { return game_.gui.enemyHub()->list(); }

  // The player places a golem beside the two enemies.
  void attackBothEnemies() {
    const std::string refusal = player_.place(duel::playerSide, "c_green_golem", /*cellID=*/1);
    EXPECT_EQ(refusal, "");
  }
  // The lobby reports that the opponent has placed a unit.
  void opponentMovesTo(int cell) {
    bridge::EnemyTurn move;
    move.card_id = "c_yellow_imp";
    move.cell_id = cell;
    move.enemyTurnIsOver = true;
    arena_.lobby().push(move);
  }
  // Plays until well after the turn has been handed over, which must happen only once.
  void expectTurnIsHandedOverOnce() {
    const int turnsBefore = game_.mode->turnsTotal;
    player_.settle();
    const int playersHealthAtHandOver = playersHealth();
    const int enemysHealthAtHandOver = enemysHealth();

    arena_.wait(/*seconds=*/10);
    EXPECT_EQ(game_.mode->turnsTotal, turnsBefore + 1);
    const char* reason = "no unit should fall after the turn has been handed over";
    EXPECT_EQ(playersHealth(), playersHealthAtHandOver) << reason;
    EXPECT_EQ(enemysHealth(), enemysHealthAtHandOver) << reason;
  }
};

// The player places a unit beside two weaker enemies, and so attacks both. When the pirate has fallen, the
// board is resolved again, and the imp, which has survived, is hit a second time.
TEST_F(Resolution, turnIsHandedOverOnceEvenIfAUnitSurvivesItsHit) {
  unitOn(impsCell).hitPoints = 3;

  attackBothEnemies();
  expectTurnIsHandedOverOnce();

  EXPECT_EQ(playersHealth(), startHealth);
  EXPECT_EQ(enemysHealth(), startHealth - 1) << "only the pirate should fall";
  EXPECT_EQ(unitOn(impsCell).hitPoints, 3 - 2) << "the imp should be hit once in each resolution";
}

// Each fallen unit costs its side 1 health.
TEST_F(Resolution, turnIsHandedOverOnceIfABeatenUnitDestroysItsAttacker) {
  // This handler is called when the unit is hit, such as for a mine's explosion.
  const auto destroyAttacker = [](CardObject* attacker, CardObjectUnit& /*hitUnit*/) {
    dynamic_cast<CardObjectUnit&>(*attacker).Defeat();
  };
  unitOn(impsCell).specialToggleHandler = destroyAttacker;

  attackBothEnemies();
  expectTurnIsHandedOverOnce();

  EXPECT_EQ(playersHealth(), startHealth - 1) << "the attacker should fall";
  EXPECT_EQ(enemysHealth(), startHealth - 2) << "both enemies should fall";
}

// A unit costs its side 1 health when the animation of its fall ends. The pirate is removed before that.
TEST_F(Resolution, turnIsHandedOverEvenIfAFallingUnitIsRemovedEarly) {
  attackBothEnemies();
  CardObjectUnit& pirate = unitOn(piratesCell);
  arena_.waitUntil([&] { return !pirate.parentCell; });  // it is falling now
  game_.scene.Remove(&pirate);
  expectTurnIsHandedOverOnce();

  EXPECT_EQ(playersHealth(), startHealth);
  EXPECT_EQ(enemysHealth(), startHealth - 1) << "only the imp should have fallen completely";
}

// The opponent's next move and the result arrive while the player's attack on two units is still being
// resolved. The opponent's new unit falls, too, since it is placed beside the player's strong golem. Each
// fall costs 1 health.
TEST_F(Resolution, opponentsMoveAndTheResultWaitUntilTheBoardIsResolved) {
  constexpr int cellBesideGolem = 4;
  attackBothEnemies();
  arena_.wait(/*seconds=*/0.5);
  opponentMovesTo(cellBesideGolem);
  arena_.lobby().push(bridge::Endgame{"victory"});
  arena_.wait(/*seconds=*/0.5);
  EXPECT_EQ(game_.scene.cells[cellBesideGolem]->childCard, nullptr) << "the opponent's move should wait";
  EXPECT_FALSE(game_.mode->isEnded) << "the result should wait";

  arena_.waitUntil([&] { return game_.mode->isEnded; });
  EXPECT_EQ(playersHealth(), startHealth);
  EXPECT_EQ(enemysHealth(), startHealth - 3)
      << "the two units under attack and the new one should fall before the result is shown";
  EXPECT_TRUE(opponentsHand().empty()) << "the opponent should have played the only card";
}

TEST_F(Resolution, impossibleMovesOfTheOpponentAreIgnored) {
  player_.giveTurnTo(duel::opponentSide);
  player_.settle();
  constexpr int noCell = -1, takenCell = impsCell, cellForSpells = 5, afterLastCell = 6;
  for (const int cell : {noCell, takenCell, cellForSpells, afterLastCell}) {
    opponentMovesTo(cell);
    EXPECT_TRUE(game_.mode->isAtRest()) << cell;
  }
  EXPECT_EQ(opponentsHand().size(), 1u) << "the unit should still be in the opponent's hand";

  constexpr int freeCell = 4;
  opponentMovesTo(freeCell);
  EXPECT_TRUE(opponentsHand().empty()) << "the same unit can be placed in a free cell";
}

// Skills. After each move, the board is resolved: skills act, and units beat their weaker neighbours.

constexpr SkillRow plainRow{"", nullptr, Skill::U_SETUP, "", 0, NOBODY};

// Calls a function of the test when the skill acts. The resolution of the board pauses until this function
// continues it.
struct TestSkill : Skill {
  TestSkill(CardObjectUnit& owner, std::function<void(TestSkill&, PausedResolution)> act)
      : Skill(owner, plainRow), act(std::move(act)) {}
  void Use(PausedResolution resolution) override { act(*this, resolution); }
  void Complete(PausedResolution resolution) override {
    ++completed;
    Skill::Complete(resolution);
  }
  using Skill::MarkUsed, Skill::CompleteInEndStep;  // so that `act` can call them
  std::function<void(TestSkill&, PausedResolution)> act;
  int used = 0, completed = 0;
};

class SkillStep : public Resolution {
 protected:
  int resolutions_ = 0;  // how often the board has been resolved

  // Gives the imp a skill, which calls `act` each time when the board is resolved.
  TestSkill& giveImpSkill(std::function<void(TestSkill&, PausedResolution)> act) {
    CardObjectUnit& imp = unitOn(impsCell);
    imp.hitPoints = 99;  // so that nobody can beat it
    auto skill = std::make_unique<TestSkill>(imp, std::move(act));
    TestSkill& reference = *skill;
    imp.skill = std::move(skill);

    // Lasting effects are called in each resolution. This one counts them, and never ends.
    const auto countResolution = [this](int) {
      ++resolutions_;
      return true;
    };
    game_.mode->EFFECTS_COUNTERS.push_back({/*left=*/0, countResolution});
    return reference;
  }
  // The board is resolved after this move.
  void placeAnotherUnit() {
    const std::string refusal = player_.place(duel::playerSide, "c_yellow_imp", /*cellID=*/4);
    EXPECT_EQ(refusal, "");
  }
};

// After each move, the board is resolved, and skills act. This skill shows an animation each time. After the
// first one, it lets the resolution begin again.
TEST_F(SkillStep, skillCanRestartTheResolution) {
  TestSkill& skill = giveImpSkill([this](TestSkill& self, PausedResolution resolution) {
    constexpr double animation = 700;  // milliseconds
    game_.after(animation, [&self, resolution] {
      ++self.used;
      if (self.used == 1) {
        resolution.resolveBoardAgain();
      } else {
        resolution.continueWithNextSkill();
      }
    });
  });

  placeAnotherUnit();
  expectTurnIsHandedOverOnce();

  EXPECT_EQ(skill.used, 2);
  EXPECT_EQ(resolutions_, 2);
  EXPECT_EQ(skill.completed, 1) << "only the second resolution should reach the end, where skills complete";
}

TEST_F(SkillStep, resolutionContinuesIfASkillThrows) {
  giveImpSkill([](TestSkill&, PausedResolution) { throw std::runtime_error("broken"); });

  placeAnotherUnit();  // the imp's skill acts after this move
  arena_.wait(/*seconds=*/5);

  EXPECT_TRUE(game_.mode->isAtRest());
  EXPECT_EQ(unitOn(impsCell).skill, nullptr) << "the imp should lose the broken skill";
  EXPECT_THAT(arena_.errors, testing::ElementsAre("broken"));
  arena_.errors.clear();  // the fixture expects no others
}

TEST_F(SkillStep, resolutionContinuesIfASkillNeverFinishes) {
  giveImpSkill([](TestSkill&, PausedResolution) { /* should continue the resolution, but doesn't */ });

  placeAnotherUnit();  // the imp's skill acts after this move
  arena_.wait(/*seconds=*/5);

  EXPECT_TRUE(game_.mode->isAtRest());
  EXPECT_EQ(arena_.errors.size(), 1u) << "the skill's mistake should be reported";
  arena_.errors.clear();  // the fixture expects no others
}

// Skills that can't finish during an attack complete afterwards.
TEST_F(SkillStep, usedSkillCompletesEvenIfItsUnitHasFallen) {
  TestSkill& impsSkill = giveImpSkill([](TestSkill& self, PausedResolution resolution) {
    self.MarkUsed();
    self.CompleteInEndStep();
    resolution.continueWithNextSkill();
  });
  unitOn(impsCell).hitPoints = 1;  // the imp falls in the attack

  attackBothEnemies();
  expectTurnIsHandedOverOnce();

  EXPECT_EQ(impsSkill.completed, 1);
  EXPECT_EQ(impsSkill.owner(), nullptr) << "a skill that has completed should no longer belong to a unit";
}

// The rules and numbers of all cards' skills.
class SkillTable : public Resolution {
 protected:
  static constexpr int english = 1;
  const bridge::CardDatabase& cards_ = *game_.session.cardDatabase;

  // Gives the imp the skill of this card. Returns null if there is no rule for it.
  const Skill* skillOf(const std::string& card) {
    CardObjectUnit& imp = unitOn(impsCell);
    imp.name = card;
    imp.skill.reset();
    SkillsData::Get(imp);  // creates the skill for the unit's name
    return imp.skill.get();
  }
  // Returns the numbers and the rule of the card's skill, or `plainRow` if there is no rule for it.
  const SkillRow& rowOf(const std::string& card) {
    const Skill* skill = skillOf(card);
    return skill ? skill->settings : plainRow;
  }
};

TEST_F(SkillTable, everySkillAndSpecialCardHasARule) {
  for (const bridge::UnitEntry& card : cards_.units) {
    const std::string& skill = card.skillName[english];
    if (skill.empty()) continue;  // the unit has none
    EXPECT_TRUE(skillOf(card.id)) << card.id << " has no rule for " << skill;
  }

  for (const bridge::SpecialEntry& card : cards_.specials) {
    const std::string word = game_.cards.find(card.id)->word();  // such as "mirror" for "sp_blue_mirror"
    EXPECT_TRUE(specialOf(word)) << card.id << " has no rule";
  }
}

// Returns "fire" for "raises all corners of every fire unit", and an empty string if no element is named.
std::string elementNamedIn(const std::string& text) {
  for (const std::string element : {"fire", "water", "earth", "air"}) {
    const bool isNamed = text.find(" " + element + " ") != std::string::npos;
    if (isNamed) return element;
  }
  return "";
}

TEST_F(SkillTable, skillsActOnTheElementInTheirText) {
  for (const bridge::UnitEntry& card : cards_.units) {
    const std::string& text = card.skillText[english];
    if (text.empty()) continue;  // the unit has no skill
    const std::string element = rowOf(card.id).element;
    if (element.empty()) continue;  // the skill's rule needs none

    std::string expectedElement = elementNamedIn(text);
    if (expectedElement.empty()) expectedElement = game_.cards.find(card.id)->element;  // the unit's own
    EXPECT_EQ(element, expectedElement) << card.id << ": " << text;
  }
}

TEST_F(SkillTable, skillsChangeCornersByTheAmountInTheirText) {
  const std::regex changeOfCorners("(raises|lowers) .*?(by|to) ([0-9]+)");  // "raises all its corners by 3"
  for (const bridge::UnitEntry& card : cards_.units) {
    const std::string& text = card.skillText[english];
    std::smatch words;
    const bool namesAmount = std::regex_search(text, words, changeOfCorners);
    if (!namesAmount) continue;

    const int amount = std::stoi(words[3]);
    const int expectedAmount = words[1] == "lowers" ? -amount : amount;
    EXPECT_EQ(rowOf(card.id).amount, expectedAmount) << card.id << ": " << text;
  }
}

TEST_F(SkillTable, skillsFollowTheSameRuleIfTheirTextsOnlyDifferInTheElement) {
  const std::regex element(" (fire|water|earth|air) ");
  std::map<std::string, const SkillRow*> firstSkills;  // by text
  for (const bridge::UnitEntry& card : cards_.units) {
    const std::string text = std::regex_replace(card.skillText[english], element, " ");
    if (text.empty()) continue;  // the unit has no skill
    const SkillRow& skill = rowOf(card.id);
    if (!firstSkills.contains(text)) firstSkills[text] = &skill;
    const SkillRow& first = *firstSkills[text];
    EXPECT_EQ(skill.rule, first.rule) << card.id << " and " << first.card;
    EXPECT_EQ(skill.useCondition, first.useCondition) << card.id << " and " << first.card;
    EXPECT_EQ(skill.ignored, first.ignored) << card.id << " and " << first.card;
  }
}

TEST_F(SkillTable, unitsThatTurnACornerTurnTheirStrongestOne) {
  for (const char* card : {"c_red_musketer", "c_blue_sprite", "c_green_driad", "c_yellow_imp"}) {
    const int turnedCorner = rowOf(card).amount;
    const Corners& corners = game_.cards.find(card)->params;
    EXPECT_EQ(corners[turnedCorner], std::ranges::max(corners)) << card;
  }
}

}  // namespace
