/*
 * Checks how the board fills its cells with data and how it reacts to touch, screen size and zoom.
 * The first two tests place cards, call updateCells() and then read the lists in the cells. The
 * others feed input, a new size or a zoom target to the stage or scene, let frames pass and
 * compare the state that results.
 */
#include "board_fixture.h"

namespace battle {
namespace {

using testing::ElementsAre;

// A cell's influences are the neighbours' corners that face it: from above, right, below and left.
TEST_F(BoardTest, cellsListTheirNeighboursAndFacingCorners) {
  place<CardObjectUnit>("c_blue_imp", unitCell(topMiddle), enemy);
  place<CardObjectUnit>("c_red_imp", unitCell(middleLeft), player);
  updateCells();

  const CardCell& middleCell = *unitCell(middle);
  // The order is clockwise from above, the same as in the influence lists. The cells to the right
  // and below are listed although they hold no unit.
  EXPECT_THAT(middleCell.connections, ElementsAre(unitCell(topMiddle), unitCell(middleRight),
                                                  unitCell(bottomMiddle), unitCell(middleLeft)));
  // The blue imp is above, so its lower corner lands at index 0. Each side has its own list, so
  // the red imp counts only in the player's, at index 3 for the left.
  EXPECT_THAT(middleCell.influenceEnemy, ElementsAre(blueImpCorners[down], 0, 0, 0));
  EXPECT_THAT(middleCell.influencePlayer, ElementsAre(0, 0, 0, redImpCorners[right]));
  EXPECT_EQ(unitCell(topLeft)->connectionsCount, 2) << "a cell in the corner has two neighbours";
}

// A spell reaches the four unit cells around it, so both of these reach the cell in the middle.
TEST_F(BoardTest, cellsListTheSpellsWithinReach) {
  // This spell covers the top left, top middle, middle left and middle cells. The other covers the
  // middle and the three cells toward the bottom right, so the top right stays free.
  place<CardObjectSpell>("d_blue_rain", supportCell(upperLeft));
  place<CardObjectSpell>("d_green_moss", supportCell(lowerRight));
  updateCells();

  EXPECT_EQ(unitCell(topLeft)->debuffs["water"], blueRainPower);
  EXPECT_EQ(unitCell(topLeft)->debuffs["earth"], 0) << "the moss should be too far away";
  EXPECT_EQ(unitCell(middle)->debuffCards.size(), 2u);
  EXPECT_FALSE(unitCell(topRight)->debuffed) << "both spells should be too far away";
}

TEST_F(BoardTest, pressingAButtonDoesNotDragTheBoard) {
  const CardCell& cell = *unitCell(topLeft);
  const auto picture = std::make_shared<runtime::Picture>(/*width=*/360, /*height=*/360);
  auto* button = game->make<UIButton>(cell.x, cell.y, std::make_shared<runtime::Texture>(picture));
  button->isMorvShape = true;  // a diamond, like the cells
  int clicks = 0;
  button->callback = [&] { ++clicks; };
  game->scene.Add(button, game->scene.unitsContainer);
  // A reference, so that the checks below read the current state and not a copy from before the
  // press.
  const bool& isInterfaceTouched = game->gui.isTouched;

  // The cell's position is in the scene's coordinates, but the stage takes touches in its own.
  const runtime::Point finger = game->scene.toStage(cell.position());
  const runtime::Point movedFinger = finger + runtime::Point{30, 0};  // still on the button
  application.stage.press(finger);
  wait(0.5);  // a slow tap should count, too
  application.stage.move(movedFinger);
  runFrame();
  EXPECT_FALSE(game->playerInput.isDrag());
  EXPECT_TRUE(isInterfaceTouched);

  application.stage.release(movedFinger);
  runFrame();
  EXPECT_EQ(clicks, 1);
  EXPECT_FALSE(isInterfaceTouched);
}

TEST_F(BoardTest, wholeBoardFitsBesideTheInterface) {
  struct Screen {
    int width, height;
  };
  for (const Screen screen : {Screen{1280, 720}, Screen{1024, 768}, Screen{1600, 720}, Screen{700, 900}}) {
    SCOPED_TRACE(std::to_string(screen.width) + " x " + std::to_string(screen.height));
    application.stage.resize(screen.width, screen.height);
    wait(0.1);

    // Cells are 360 across and their position is the middle, so half a cell leads to the outer
    // edge.
    const runtime::Point halfACell{180, 180};
    const runtime::Point upperCorner = unitCell(topLeft)->position() - halfACell;
    const runtime::Point lowerCorner = unitCell(bottomRight)->position() + halfACell;
    const runtime::Point start = game->scene.toStage(upperCorner);
    const runtime::Point end = game->scene.toStage(lowerCorner);
    const runtime::Rectangle freeArea = game->gui.freeRectangle();
    const double tolerance = 2;  // pixels
    EXPECT_GE(start.x, freeArea.x - tolerance);
    EXPECT_GE(start.y, freeArea.y - tolerance);
    EXPECT_LE(end.x, freeArea.right() + tolerance);
    EXPECT_LE(end.y, freeArea.bottom() + tolerance);
  }
}

TEST_F(BoardTest, zoomReachesItsTargetEvenWithLongFrames) {
  runFrame();  // the first frame still fits the board into the view
  const double target = 0.6;
  // Two such frames cover ten seconds. A zoom step that grew with the frame time without limit
  // would jump past 0.6.
  const double longFrame = 5000;  // milliseconds
  game->scene.ZoomTo(target);
  runFrame(longFrame);
  runFrame(longFrame);
  EXPECT_NEAR(game->scene.zoom, target, 0.01);
}

}  // namespace
}  // namespace battle
