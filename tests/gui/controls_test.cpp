// Buttons, clicks, texts, page marks and the developer console.
#include "gui/app_listeners.h"
#include "gui/button.h"
#include "gui/developer_console.h"
#include "gui/page_navigation_widget.h"
#include "gui/text_field.h"
#include "gui/tools.h"
#include "gui_fixture.h"
#include "runtime/keys.h"
#include "runtime/shape.h"

namespace {

using namespace gui;
using testing::ElementsAre;

struct Controls : GuiFixture {
  explicit Controls(const std::string& system = "Linux") : GuiFixture(system) {
    application.stage.addChild(box);
  }
  const std::shared_ptr<Symbol> box = std::make_shared<Symbol>(gui, "asset_dlg_msgbox_confirmation");
  Button& yes = box->child("btn_yes");
  const runtime::Point onYes = yes.globalBounds().center();
  int clicks = 0;
};

struct ControlsOnAPhone : Controls {
  ControlsOnAPhone() : Controls("Android") {}
};

// The blue channel of the green button, at a place where its caption has no letter
int blueOf(Controls& test) { return test.application.draw(test.yes, 240, 70)->pixel(60, 35) & 0xFF; }

TEST_F(Controls, ButtonsLightUpUnderTheMousePointer) {
  const int plain = blueOf(*this);
  movePointer(onYes);
  EXPECT_TRUE(application.stage.showsHand());
  const int lively = blueOf(*this);
  EXPECT_NEAR(lively, plain + 20, 2);
  tap(yes);
  EXPECT_EQ(blueOf(*this), lively);
  yes.setEnabled(false);
  EXPECT_FALSE(application.stage.showsHand());
  yes.setEnabled(true);
  EXPECT_EQ(blueOf(*this), plain);
}

TEST_F(ControlsOnAPhone, ButtonsOnAPhoneLightUpWhileTheyArePressed) {
  const int plain = blueOf(*this);
  application.stage.press(onYes, 1);
  runFrame();
  EXPECT_NE(blueOf(*this), plain);
  application.stage.move(onYes + runtime::Point{13, 0}, 1);
  runFrame();
  EXPECT_EQ(blueOf(*this), plain) << "the finger has moved too far to click";
  application.stage.press(onYes, 2);
  runFrame();
  EXPECT_NE(blueOf(*this), plain);
  application.stage.release(onYes, 2);
  runFrame();
  EXPECT_EQ(blueOf(*this), plain);
}

TEST_F(ControlsOnAPhone, OnlyClickableSymbolsLightUpUnderAFinger) {
  Symbol& title = box->child("wg_title_bar");
  box->setPosition({0, 100});
  const runtime::Point onTitle = title.globalBounds().center();
  const auto shinesUnder = [&](runtime::Point finger) {
    application.stage.move(finger, 1);
    runFrame();
    return title.shine != runtime::Color(0, 0, 0);
  };
  application.stage.press(onTitle, 1);
  EXPECT_FALSE(shinesUnder(onTitle)) << "the symbol isn't clickable";
  application.stage.release(onTitle, 1);
  runFrame();
  title.setClickable(true);
  application.stage.press(onTitle, 1);
  EXPECT_TRUE(shinesUnder(onTitle));
  EXPECT_FALSE(shinesUnder(onTitle + runtime::Point{13, 0}));
  application.stage.press(onTitle, 2);
  runFrame();
  title.setClickable(false);
  EXPECT_FALSE(shinesUnder(onTitle));
}

// If swiping over a button clicked it, the player could buy something by accident.
TEST_F(ControlsOnAPhone, FingerOnlyClicksAButtonIfItHasHardlyMoved) {
  yes.onClick([&] { ++clicks; });
  const auto drag = [&](std::vector<runtime::Point> ways) {
    clicks = 0;
    application.stage.press(onYes, 1);
    runFrame();
    EXPECT_EQ(clicks, 0);
    for (const runtime::Point way : ways) {
      application.stage.move(onYes + way, 1);
      runFrame();
    }
    application.stage.release(onYes + (ways.empty() ? runtime::Point{} : ways.back()), 1);
    runFrame();
    return clicks;
  };
  EXPECT_EQ(drag({}), 1);
  EXPECT_EQ(drag({{11, 0}}), 1) << "small movements are allowed";
  EXPECT_EQ(drag({{13, 0}}), 0);
  EXPECT_EQ(drag({{0, 300}}), 0);
  EXPECT_EQ(drag({{0, 300}, {}}), 0);
  gui.displayList.insert(*box, gui::LAYER::GUI);
  gui.pauseTaps();
  application.stage.press(onYes, 1);
  runFrame();
  advanceDeviceClock(1000ms);
  application.stage.release(onYes, 1);
  runFrame();
  EXPECT_EQ(clicks, 0) << "the tap was meant for what was there before";
  advanceDeviceClock(500ms);
  EXPECT_EQ(drag({}), 1);
}

TEST_F(Controls, DisabledButtonsRejectClicks) {
  yes.onClick([&] { ++clicks; });
  tap(yes);
  EXPECT_EQ(clicks, 1);
  yes.filters.push_back(gui.looks.filter_desat100);
  yes.setEnabled(false);
  yes.setEnabled(false);
  EXPECT_THAT(yes.filters, ElementsAre(gui.looks.filter_desat100, gui.looks.disabled));
  tap(yes);
  EXPECT_EQ(clicks, 1);
  yes.setEnabled(true);
  EXPECT_THAT(yes.filters, ElementsAre());
  tap(yes);
  EXPECT_EQ(clicks, 2);
}

TEST_F(Controls, SymbolsAreOnlyClickableInButtonMode) {
  Symbol& title = box->child("wg_title_bar");
  box->setPosition({0, 100});
  title.onClick([&] { ++clicks; });
  tap(title);
  EXPECT_EQ(clicks, 0);
  title.setClickable(true);
  tap(title);
  EXPECT_EQ(clicks, 1);
}

TEST_F(Controls, PageMarksAreSpacedEvenlyAndReportTheirPageWhenTapped) {
  const auto line = std::make_shared<runtime::Shape>();
  line->rectangle({0, 0, 200, 6});
  line->setPosition({100, 500});
  application.stage.addChild(line);
  std::vector<std::pair<double, int>> reported;
  const auto pages = std::make_shared<PageNavigationWidget>(
      gui, *line, "asset_btn_navigation_mark", std::vector{0.5, 0.0, 0.25},
      PageNavigationWidget::Direction::horizontal,
      [&](double value, int index) { reported.emplace_back(value, index); });
  application.stage.addChild(pages);
  EXPECT_EQ(pages->childAt(0).x, 20);
  EXPECT_EQ(pages->childAt(1).x, 100);
  tap({120, 500});  // taps the mark of the current page
  tap({200, 500});
  EXPECT_THAT(reported, ElementsAre(std::pair(0.25, 1)));
  EXPECT_FALSE(static_cast<Button&>(pages->childAt(1)).enabled());
  EXPECT_THAT(PageNavigationWidget::GenerateUniformUnknownPages(3, 7), ElementsAre(0, 0.5, 1));
  EXPECT_THAT(PageNavigationWidget::GenerateUniformUnknownPages(3, 6), ElementsAre(0, 1));
  EXPECT_THAT(PageNavigationWidget::GenerateUniformUnknownPages(3, 0), ElementsAre(0));
}

TEST_F(ControlsOnAPhone, TapsCloseToButtonsAndPageMarksStillClickThem) {
  yes.onClick([&] { ++clicks; });
  const runtime::Rectangle box = yes.globalBounds();
  const runtime::Point beside{box.x - 8, box.center().y};
  tap(beside);
  EXPECT_EQ(clicks, 0);
  yes.fingerReach = 10;
  tap(beside);
  EXPECT_EQ(clicks, 1);

  const auto line = std::make_shared<runtime::Shape>();
  line->rectangle({0, 0, 4, 300});
  line->setPosition({1000, 100});
  application.stage.addChild(line);
  std::vector<int> reported;
  const auto pages = std::make_shared<PageNavigationWidget>(
      gui, *line, "asset_btn_navigation_mark", PageNavigationWidget::GenerateUniformPages(3),
      PageNavigationWidget::Direction::vertical, [&](double, int index) { reported.push_back(index); });
  application.stage.addChild(pages);
  for (const double y : {395., 320., 290., 420.}) tap({1005, y});
  EXPECT_THAT(reported, ElementsAre(2, 1))
      << "the nearest mark, except for the current page, and only on the line";
}

TEST_F(Controls, VerticallyAlignedTextsAreCentredOnTheSameLine) {
  TextField& text = box->child("lbl_message");
  const double y = text.y, line = y + text.height() / 2;
  const auto middle = [&] { return text.y + text.drawnBounds().center().y; };
  text.setText("acorn");
  text.alignVertically();
  EXPECT_NEAR(middle(), line, 1e-9);
  text.setText("Two\nlines");
  text.alignVertically();
  EXPECT_NEAR(middle(), line, 1e-9);
  text.restoreAlignment();
  EXPECT_EQ(text.y, y);
}

TEST_F(Controls, NewTextPulseReplacesARunningOneWithTheSameId) {
  TextField& text = box->child("lbl_message");
  PulseTextColor(gui, text, 0xFF0000, 0x0000FF, 1, "pulse");
  PulseTextColor(gui, text, 0x000000, 0x00FF00, 1, "pulse");
  runGameTasksAfter(0.4s);
  EXPECT_EQ(text.style().color, 0x00FF00u);
  runGameTasksAfter(0.7s);
  EXPECT_EQ(text.style().color, 0x000000u);
}

TEST_F(Controls, DeveloperConsoleRunsCommandsAndShowsRecords) {
  const auto console = std::make_shared<DeveloperConsole>(gui);
  gui.displayList.insert(*console, LAYER::GUI_DEVCONSOLE);
  std::string heard;
  console->addCommand("add", [&](const std::string& arguments) { heard = arguments; });
  console->store("user", {{"coins", {7, 8}}});
  const auto type = [&](const std::string& text) {
    application.stage.type(text);
    application.stage.pressKey(runtime::keyEnter);
    runFrame();
  };
  const auto shows = [&](const std::string& text) {
    return TraceDisplayObject(*console).find('"' + text + '"') != std::string::npos;
  };
  type("/add unheard");
  application.stage.pressKey('`');
  runFrame();
  EXPECT_TRUE(console->visible);
  type("/add me coins 5");
  EXPECT_EQ(heard, "me coins 5");
  type("user/coins/1");
  EXPECT_TRUE(shows("8"));
  type("/none");
  EXPECT_TRUE(shows("There is no such command"));
  double value = 3;
  console->addGraph("waves", [&] { return value; });
  runFrame();
  value = 7;
  runFrame();
  EXPECT_TRUE(shows("waves: 7 (3 to 7)"));
  console->fixGraphRange("waves", 0, 10);
  runFrame();
  EXPECT_TRUE(shows("waves: 7 (0 to 10)"));
  application.stage.pressKey('`');
  runFrame();
  EXPECT_FALSE(console->visible);
}

TEST_F(Controls, DisplayObjectsArePlacedAndSizedByTheirBounds) {
  const auto object = std::make_shared<runtime::Shape>();
  object->rectangle({0, -10, 80, 40});
  object->setScale(0.5);
  MoveByBottom(*object, 100);
  EXPECT_EQ(object->y, 85);
  SetHeightProportionally(*object, 40);
  EXPECT_EQ(object->width(), 80);
  SetWidthProportionally(*object, 20);
  EXPECT_EQ(object->height(), 10);
  ScaleProportionally(*object, 3);
  EXPECT_EQ(object->height(), 30);
  const runtime::Matrix turned{0, 2, -3, 0, 5, 6};
  EXPECT_TRUE(SetTransformMatrix(*object, turned));
  EXPECT_EQ(object->localToGlobal({1, 1}), turned * runtime::Point(1, 1));
  EXPECT_FALSE(SetTransformMatrix(*object, {0, 2.0005, -3, 0, 5, 6})) << "the change is below the threshold";
  SetAlpha(*object, 0.999);
  EXPECT_EQ(object->alpha, 1);
  runtime::DisplayObject& label = box->displayObject("wg_title_bar.lbl_title");
  EXPECT_EQ(DeepScanForParentsChild(label, *box), &box->displayObject("wg_title_bar"));
  EXPECT_EQ(DeepScanForParentsChild(*box, *box), nullptr);
}

TEST_F(Controls, AppListenersAreCalledOnceAndResizeListenersUntilTheirObjectLeavesTheStage) {
  int calls = 0, layouts = 0;
  AppDeactivateListener leaves(application.stage, [&] { ++calls; });
  AppDeactivateListener stopped(application.stage, [&] { ++calls; });
  stopped.stop();
  std::optional<AppActivateListener> returns;
  const std::function<void()> again = [&] {
    ++calls;
    returns.emplace(application.stage, again);
  };
  again();
  for (int i = 0; i < 2; ++i) {
    application.stage.setActive(false);
    application.stage.setActive(true);
  }
  EXPECT_EQ(calls, 4);

  StageResizeListener listener(
      *box, [&](runtime::DisplayObject&, int width, int) { layouts += width; }, true);
  EXPECT_EQ(layouts, 800);
  application.stage.resize(1000, 700);
  EXPECT_EQ(layouts, 1800);
  box->removeFromParent();
  application.stage.addChild(box);
  application.stage.resize(800, 600);
  EXPECT_EQ(layouts, 1800);
}

}  // namespace
