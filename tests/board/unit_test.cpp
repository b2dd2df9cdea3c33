#include "board_fixture.h"

namespace battle {
namespace {

using testing::ElementsAre;

struct UnitTest : BoardTest {
  CardObjectUnit* imp = nullptr;
  void SetUp() override {
    BoardTest::SetUp();
    imp = place<CardObjectUnit>("c_red_imp", unitCell(4));
  }
};

TEST_F(UnitTest, weaponRemovesAMarkerAndItsChangeOfCorners) {
  imp->SetMarker({"berserk"}, game->callback([&] {
    imp->CompleteMarkerEquiping();
    imp->SetCoercionValues({1, 0, -2, 3});
  }));
  wait(1);
  EXPECT_THAT(imp->params, ElementsAre(5, 3, 3, 5));

  imp->EquipWeapon(*game->cards.find("w_red_axe"), 2);
  EXPECT_THAT(imp->params, ElementsAre(4, 3, 5, 2));
  wait(2.5);
  EXPECT_THAT(imp->params, ElementsAre(6, 5, 7, 4));
  EXPECT_EQ(imp->weaponName, "w_red_axe");
  EXPECT_FALSE(imp->HasAction("berserk"));
}

TEST_F(UnitTest, removingASpellRestoresTheCornersThatItLowered) {
  auto* rain = place<CardObjectSpell>("d_blue_rain", supportCell(0));
  bool done = false;
  rain->UpdateState(game->callback([&] { done = true; }));
  EXPECT_TRUE(imp->inflictedDebuffs["water"]);
  wait(0.6);
  EXPECT_TRUE(done);
  EXPECT_THAT(imp->params, ElementsAre(2, 1, 3, 0));

  rain->UpdateState(game->callback([] {}));  // has no effect the second time
  wait(0.6);
  EXPECT_THAT(imp->params, ElementsAre(2, 1, 3, 0));
  game->scene.Remove(rain);
  EXPECT_THAT(imp->params, ElementsAre(4, 3, 5, 2));
}

TEST_F(UnitTest, linkRaisesTheCornersOfBothUnitsUntilOneIsHit) {
  auto* friendly = place<CardObjectUnit>("c_blue_imp", unitCell(5));
  for (CardCell* cell : game->scene.unitCells) cell->UpdateState();
  int ends = 0;
  imp->Assist(game->callback([&] { ++ends; }));
  wait(2.5);
  EXPECT_EQ(ends, 1);
  EXPECT_THAT(imp->params, ElementsAre(5, 4, 6, 3));
  EXPECT_THAT(friendly->params, ElementsAre(2, 3, 4, 5));

  friendly->TakeHit(nullptr);
  EXPECT_THAT(imp->params, ElementsAre(4, 3, 5, 2));
  EXPECT_TRUE(imp->assisted.empty());
}

TEST_F(UnitTest, linkBrokenDuringItsAnimationChangesNoCorners) {
  auto* friendly = place<CardObjectUnit>("c_blue_imp", unitCell(5));
  for (CardCell* cell : game->scene.unitCells) cell->UpdateState();
  imp->Assist();
  wait(0.1);
  friendly->RemoveAllAssists();
  wait(3);
  EXPECT_THAT(imp->params, ElementsAre(4, 3, 5, 2));
  EXPECT_THAT(friendly->params, ElementsAre(1, 2, 3, 4));
}

TEST_F(UnitTest, flippedUnitFightsForTheOtherSide) {
  bool done = false;
  imp->Flip(CardObjectUnit::FlipTo::otherTeam, game->callback([&] { done = true; }));
  wait(1);
  EXPECT_TRUE(done);
  EXPECT_EQ(imp->team, enemy);
  EXPECT_THAT(game->scene.enemyUnits, ElementsAre(imp));
  EXPECT_TRUE(game->scene.myUnits.empty());
}

TEST_F(UnitTest, onlyAHitOnTheLastLifeDefeatsAUnit) {
  imp->hitPoints = 2;
  imp->TakeHit(nullptr);
  EXPECT_FALSE(imp->isAttacked);
  imp->TakeHit(nullptr);
  EXPECT_TRUE(imp->isAttacked);
  EXPECT_THAT(game->mode->CARDS_TO_DESTROY, ElementsAre(imp));
  imp->TakeHit(nullptr);  // ignored, since the unit is already beaten
  EXPECT_EQ(game->mode->CARDS_TO_DESTROY.size(), 1u);
}

}  // namespace
}  // namespace battle
