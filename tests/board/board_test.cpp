#include "board_fixture.h"

namespace battle {
namespace {

using testing::ElementsAre;

TEST_F(BoardTest, cellsListTheirNeighboursAndFacingCorners) {
  place<CardObjectUnit>("c_blue_imp", unitCell(1), enemy);
  place<CardObjectUnit>("c_red_imp", unitCell(3));
  for (CardCell* cell : game->scene.unitCells) cell->UpdateState();

  const CardCell& middle = *unitCell(4);
  EXPECT_THAT(middle.connections, ElementsAre(unitCell(1), unitCell(5), unitCell(7), unitCell(3)));
  EXPECT_THAT(middle.influenceEnemy, ElementsAre(3, 0, 0, 0));   // the bottom corner of the unit above
  EXPECT_THAT(middle.influencePlayer, ElementsAre(0, 0, 0, 3));  // the right corner of the unit on the left
  EXPECT_EQ(unitCell(0)->connectionsCount, 2);
}

TEST_F(BoardTest, cellsListTheSpellsWithinReach) {
  place<CardObjectSpell>("d_blue_rain", supportCell(0));
  place<CardObjectSpell>("d_green_moss", supportCell(3));
  for (CardCell* cell : game->scene.unitCells) cell->UpdateState();
  EXPECT_EQ(unitCell(0)->debuffs["water"], 2);
  EXPECT_EQ(unitCell(0)->debuffs["earth"], 0);
  EXPECT_EQ(unitCell(4)->debuffCards.size(), 2u);
  EXPECT_FALSE(unitCell(2)->debuffed);
}

TEST_F(BoardTest, pressingAButtonDoesNotDragTheBoard) {
  auto* button = game->make<UIButton>(unitCell(0)->x, unitCell(0)->y);
  int calls = 0;
  button->callback = [&] { ++calls; };
  button->isMorvShape = true;
  auto& body = button->make<runtime::Image>(
      std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(360, 360)));
  body.center();
  game->scene.Add(button, game->scene.unitsContainer);
  game->playerInput.isBlocked = false;

  const runtime::Point place = game->scene.toStage(unitCell(0)->position());
  application.stage.press(place);
  wait(0.5);  // much longer than it takes to start dragging the board
  EXPECT_FALSE(game->playerInput.isDrag);
  EXPECT_TRUE(game->playerInput.isTouched);
  application.stage.release(place);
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
    const runtime::Point first = game->scene.toStage(unitCell(0)->position() - runtime::Point{180, 180});
    const runtime::Point last = game->scene.toStage(unitCell(8)->position() + runtime::Point{180, 180});
    EXPECT_GE(first.x, room.x - 2) << width;
    EXPECT_GE(first.y, room.y - 2) << width;
    EXPECT_LE(last.x, room.right() + 2) << width;
    EXPECT_LE(last.y, room.bottom() + 2) << width;
  }
}

TEST_F(BoardTest, zoomReachesItsTargetEvenWithLongFrames) {
  runFrame();  // the first frame still fits the board into the view
  game->scene.ZoomTo(0.6);
  runFrame(5000);
  runFrame(5000);
  EXPECT_NEAR(game->scene.zoom, 0.6, 0.01);
}

}  // namespace
}  // namespace battle
