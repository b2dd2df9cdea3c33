#include "battle/skills/special.h"
#include "board_fixture.h"

namespace battle {
namespace {

using bridge::Corners;
using testing::ElementsAre, testing::ElementsAreArray;

Corners sum(const Corners& corners, const Corners& changes) {
  Corners result = corners;
  for (std::size_t i = 0; i < result.size(); ++i) result[i] += changes[i];
  return result;
}
Corners allRaisedBy(int change, const Corners& corners) {
  return sum(corners, {change, change, change, change});
}
Corners allLoweredBy(int change, const Corners& corners) { return allRaisedBy(-change, corners); }

// The player has a red imp in the middle of the board.
struct UnitTest : BoardTest {
  CardObjectUnit* imp = nullptr;
  void SetUp() override {
    BoardTest::SetUp();
    imp = place<CardObjectUnit>("c_red_imp", unitCell(middle));
  }
  // Marks the imp like a special card, which shows the marker and changes the corners after an animation.
  void markAsBerserk(const Corners& changesOfCorners) {
    const auto onAnimationEnd = [this, changesOfCorners] {
      imp->equipment.SetCoercionValues(changesOfCorners);
    };
    imp->equipment.SetMarker({"berserk"}, game->callback(onAnimationEnd));
    wait(1);
  }
  // Lets a spell weaken the units within reach. This happens after each move.
  void letAct(CardObjectSpell& spell) {
    bool hasEnded = false;
    spell.UpdateState(game->callback([&] { hasEnded = true; }));
    wait(0.6);  // for its animation
    EXPECT_TRUE(hasEnded);
  }
};

// A unit has either a weapon or a marker.
TEST_F(UnitTest, weaponRemovesAMarkerAndItsChangeOfCorners) {
  const Corners changesByMarker{1, 0, -2, 3};
  markAsBerserk(changesByMarker);
  EXPECT_THAT(imp->params, ElementsAreArray(sum(redImpCorners, changesByMarker)));

  imp->equipment.EquipWeapon(*game->cards.find("w_red_axe"), redAxePower);
  EXPECT_THAT(imp->params, ElementsAreArray(redImpCorners)) << "the marker should be removed at once";
  wait(2.5);
  EXPECT_THAT(imp->params, ElementsAreArray(allRaisedBy(redAxePower, redImpCorners)));
  EXPECT_EQ(imp->equipment.weaponName(), "w_red_axe");
  EXPECT_FALSE(imp->HasAction("berserk")) << "the unit shouldn't count as marked any more";
}

// The special card "cloack" hides corners. A weapon removes it.
TEST_F(UnitTest, cornersAreHiddenFromTheOpponentUntilCloackIsRemoved) {
  auto* enemysImp = place<CardObjectUnit>("c_red_imp", unitCell(topLeft), enemy);
  ISpecial& cloack = *specialOf("cloack");
  for (CardObjectUnit* unit : {imp, enemysImp}) {
    cloack(/*user=*/*imp, /*target=*/*unit, game->callback([] {}));
  }
  wait(2.5);
  EXPECT_TRUE(imp->areParamsShown()) << "players should still see the corners of their own units";
  EXPECT_FALSE(enemysImp->areParamsShown());

  enemysImp->equipment.EquipWeapon(*game->cards.find("w_red_axe"), redAxePower);
  wait(2.5);
  EXPECT_TRUE(enemysImp->areParamsShown());
}

TEST_F(UnitTest, unitCountsAsWeakenedBeforeItsCornersFall) {
  auto* rain = place<CardObjectSpell>("d_blue_rain", supportCell(upperLeft));  // next to the imp
  rain->UpdateState(game->callback([] {}));  // lowers the corners half a second later
  EXPECT_TRUE(imp->debuffs.inflictedDebuffs().at("water"));
  EXPECT_THAT(imp->params, ElementsAreArray(redImpCorners));
}

TEST_F(UnitTest, removingASpellRestoresTheCornersThatItLowered) {
  auto* rain = place<CardObjectSpell>("d_blue_rain", supportCell(upperLeft));  // next to the imp
  letAct(*rain);
  EXPECT_THAT(imp->params, ElementsAreArray(allLoweredBy(blueRainPower, redImpCorners)));

  letAct(*rain);
  EXPECT_THAT(imp->params, ElementsAreArray(allLoweredBy(blueRainPower, redImpCorners)))
      << "a spell should weaken each unit only once";

  game->scene.Remove(rain);
  EXPECT_THAT(imp->params, ElementsAreArray(redImpCorners));
}

// Neighbouring units of the same side assist each other: a link raises all corners of both by 1.
TEST_F(UnitTest, linkRaisesTheCornersOfBothUnitsUntilOneIsHit) {
  auto* friendly = place<CardObjectUnit>("c_blue_imp", unitCell(middleRight));
  updateCells();
  int calls = 0;
  imp->links.Assist(game->callback([&] { ++calls; }));  // links the two neighbours
  wait(2.5);
  EXPECT_EQ(calls, 1) << "the callback should be called once, after the animation";
  EXPECT_THAT(imp->params, ElementsAreArray(allRaisedBy(1, redImpCorners)));
  EXPECT_THAT(friendly->params, ElementsAreArray(allRaisedBy(1, blueImpCorners)));

  friendly->TakeHit(/*instigator=*/nullptr);
  EXPECT_THAT(imp->params, ElementsAreArray(redImpCorners));
  EXPECT_TRUE(imp->links.assisted().empty());
}

TEST_F(UnitTest, linkBrokenDuringItsAnimationChangesNoCorners) {
  auto* friendly = place<CardObjectUnit>("c_blue_imp", unitCell(middleRight));
  updateCells();
  imp->links.Assist();  // links the two neighbours
  wait(0.1);            // the animation takes longer
  friendly->links.RemoveAllAssists();
  wait(3);
  EXPECT_THAT(imp->params, ElementsAreArray(redImpCorners));
  EXPECT_THAT(friendly->params, ElementsAreArray(blueImpCorners));
}

TEST_F(UnitTest, flippedUnitFightsForTheOtherSide) {
  bool hasEnded = false;
  imp->Flip(CardObjectUnit::FlipTo::otherTeam, game->callback([&] { hasEnded = true; }));
  wait(1);
  EXPECT_TRUE(hasEnded);
  EXPECT_EQ(imp->team, enemy);
  EXPECT_THAT(game->scene.enemyUnits, ElementsAre(imp));
  EXPECT_TRUE(game->scene.myUnits.empty());
}

TEST_F(UnitTest, flippedUnitLosesTheLinksToItsFormerSide) {
  auto* friendly = place<CardObjectUnit>("c_blue_imp", unitCell(middleRight));
  updateCells();
  imp->links.Assist();  // links the two neighbours
  wait(2.5);            // for the animation

  imp->Flip(CardObjectUnit::FlipTo::otherTeam, game->callback([] {}));
  wait(1);
  EXPECT_THAT(imp->params, ElementsAreArray(redImpCorners));
  EXPECT_THAT(friendly->params, ElementsAreArray(blueImpCorners));
}

TEST_F(UnitTest, onlyAHitOnTheLastLifeDefeatsAUnit) {
  const auto isBeaten = [&] { return imp->isAttacked; };
  imp->hitPoints = 2;
  imp->TakeHit(/*instigator=*/nullptr);
  EXPECT_FALSE(isBeaten()) << "the unit should have a life left";

  imp->TakeHit(/*instigator=*/nullptr);
  EXPECT_TRUE(isBeaten());
  EXPECT_THAT(game->mode->CARDS_TO_DESTROY, ElementsAre(imp));

  imp->TakeHit(/*instigator=*/nullptr);
  EXPECT_EQ(game->mode->CARDS_TO_DESTROY.size(), 1u) << "hits on a beaten unit should be ignored";
}

}  // namespace
}  // namespace battle
