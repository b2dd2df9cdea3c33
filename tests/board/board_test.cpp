#include "board_fixture.h"

namespace battle {
namespace {

using testing::ElementsAre;

// A cell's influences are the neighbours' corners that face it: from above, right, below and left.
TEST_F(BoardTest, cellsListTheirNeighboursAndFacingCorners) {
  CardCell *above = unitCell(1), *toTheLeft = unitCell(3), *toTheRight = unitCell(5), *below = unitCell(7);
  place<CardObjectUnit>("c_blue_imp", above, enemy);
  place<CardObjectUnit>("c_red_imp", toTheLeft, player);
  for (CardCell* cell : game->scene.unitCells) cell->UpdateState();

  const CardCell& middle = *unitCell(4);
  EXPECT_THAT(middle.connections, ElementsAre(above, toTheRight, below, toTheLeft));
  EXPECT_THAT(middle.influenceEnemy, ElementsAre(blueImpCorners[down], 0, 0, 0));
  EXPECT_THAT(middle.influencePlayer, ElementsAre(0, 0, 0, redImpCorners[right]));
  const CardCell& topLeft = *unitCell(0);
  EXPECT_EQ(topLeft.connectionsCount, 2);
}

// A spell reaches the four unit cells around it. On this board of 3 x 3 unit cells, one spell is up on the
// left and the other one down on the right, so both reach the cell in the middle.
TEST_F(BoardTest, cellsListTheSpellsWithinReach) {
  place<CardObjectSpell>("d_blue_rain", supportCell(0));
  place<CardObjectSpell>("d_green_moss", supportCell(3));
  for (CardCell* cell : game->scene.unitCells) cell->UpdateState();
  CardCell &topLeft = *unitCell(0), &topRight = *unitCell(2), &middle = *unitCell(4);
  EXPECT_EQ(topLeft.debuffs["water"], blueRainPower);
  EXPECT_EQ(topLeft.debuffs["earth"], 0) << "the moss should be too far away";
  EXPECT_EQ(middle.debuffCards.size(), 2u);
  EXPECT_FALSE(topRight.debuffed);
}

TEST_F(BoardTest, pressingAButtonDoesNotDragTheBoard) {
  auto* button = game->make<UIButton>(unitCell(0)->x, unitCell(0)->y);
  int calls = 0;
  button->callback = [&] { ++calls; };
  button->isMorvShape = true;  // only reacts within its diamond
  auto& picture = button->make<runtime::Image>(
      std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(360, 360)));
  picture.center();
  game->scene.Add(button, game->scene.unitsContainer);
  game->playerInput.isBlocked = false;

  const runtime::Point placeOfButton = game->scene.toStage(unitCell(0)->position());
  application.stage.press(placeOfButton);
  wait(0.5);  // much longer than it takes to start dragging the board
  EXPECT_FALSE(game->playerInput.isDrag);
  EXPECT_TRUE(game->playerInput.isTouched) << "the button should count as touched";
  application.stage.release(placeOfButton);
  runFrame();
  EXPECT_EQ(calls, 1);
  runFrame();
  EXPECT_FALSE(game->playerInput.isTouched);
}

TEST_F(BoardTest, wholeBoardFitsBesideTheInterface) {
  for (const auto& [width, height] : {std::pair{1280, 720}, {1024, 768}, {1600, 720}, {700, 900}}) {
    application.stage.resize(width, height);
    wait(0.1);
    const runtime::Rectangle room = game->gui.freeRectangle();
    const runtime::Point halfACell{180, 180};
    const CardCell &firstCell = *unitCell(0), &lastCell = *unitCell(8);
    const runtime::Point topLeft = game->scene.toStage(firstCell.position() - halfACell);
    const runtime::Point bottomRight = game->scene.toStage(lastCell.position() + halfACell);
    const double tolerance = 2;  // pixels
    EXPECT_GE(topLeft.x, room.x - tolerance) << width;
    EXPECT_GE(topLeft.y, room.y - tolerance) << width;
    EXPECT_LE(bottomRight.x, room.right() + tolerance) << width;
    EXPECT_LE(bottomRight.y, room.bottom() + tolerance) << width;
  }
}

TEST_F(BoardTest, zoomReachesItsTargetEvenWithLongFrames) {
  runFrame();  // the first frame still fits the board into the view
  const double target = 0.6;
  const double longFrame = 5000;  // milliseconds
  game->scene.ZoomTo(target);
  runFrame(longFrame);
  runFrame(longFrame);
  EXPECT_NEAR(game->scene.zoom, target, 0.01);
}

}  // namespace
}  // namespace battle
