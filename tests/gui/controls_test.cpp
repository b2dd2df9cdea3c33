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

// A dialog that asks a question, with the green button "YES".
struct Controls : GuiFixture {
  explicit Controls(const std::string& system = "Linux") : GuiFixture(system) {
    application.stage.addChild(box);
  }
  // Returns the blue channel of the button, at a place where its caption has no letter.
  int brightnessOfYes() { return application.draw(yes, 240, 70)->pixel(60, 35) & 0xFF; }

  const std::shared_ptr<Symbol> box = std::make_shared<Symbol>(gui, "asset_dlg_msgbox_confirmation");
  Button& yes = box->child("btn_yes");
  const runtime::Point onYes = yes.globalBounds().center();
  int clicks = 0;
};

// Fingers have numbers. A finger that moves by more than 12 pixels, 1/50 of the stage's height, can't click
// any more.
struct ControlsOnAPhone : Controls {
  ControlsOnAPhone() : Controls("Android") {}
  void pressFinger(int finger, runtime::Point place) {
    application.stage.press(place, finger);
    runFrame();
  }
  void moveFinger(int finger, runtime::Point place) {
    application.stage.move(place, finger);
    runFrame();
  }
  void liftFinger(int finger, runtime::Point place) {
    application.stage.release(place, finger);
    runFrame();
  }
  // Presses the button, moves the finger to each of these distances from there, and lifts it.
  int clicksOfFingerThatMoves(const std::vector<runtime::Point>& distances) {
    clicks = 0;
    pressFinger(1, onYes);
    EXPECT_EQ(clicks, 0) << "fingers only click when they are lifted";
    for (const runtime::Point distance : distances) moveFinger(1, onYes + distance);
    liftFinger(1, onYes + (distances.empty() ? runtime::Point{} : distances.back()));
    return clicks;
  }
  static constexpr runtime::Point tooFar{12 + 1, 0};
};

TEST_F(Controls, ButtonsLightUpUnderTheMousePointer) {
  const int normal = brightnessOfYes();
  movePointer(onYes);
  EXPECT_TRUE(application.stage.pointerTracker().showsHand());
  const int lit = brightnessOfYes();
  EXPECT_NEAR(lit, normal + 20, 2) << "a lit button should be brighter by 20 of 255";
  tap(yes);
  EXPECT_EQ(brightnessOfYes(), lit) << "a click shouldn't change the light";
  yes.setEnabled(false);
  EXPECT_FALSE(application.stage.pointerTracker().showsHand());
  yes.setEnabled(true);
  EXPECT_EQ(brightnessOfYes(), normal) << "disabling the button should have switched off its light";
}

TEST_F(ControlsOnAPhone, ButtonsOnAPhoneLightUpWhileTheyArePressed) {
  const int normal = brightnessOfYes();
  pressFinger(1, onYes);
  EXPECT_NE(brightnessOfYes(), normal);
  moveFinger(1, onYes + tooFar);
  EXPECT_EQ(brightnessOfYes(), normal) << "the finger has moved too far to click";
  pressFinger(2, onYes);
  EXPECT_NE(brightnessOfYes(), normal) << "a second finger may click";
  liftFinger(2, onYes);
  EXPECT_EQ(brightnessOfYes(), normal);
}

TEST_F(ControlsOnAPhone, OnlyClickableSymbolsLightUpUnderAFinger) {
  Symbol& title = box->child("wg_title_bar");
  box->setPosition({0, 100});  // otherwise the title bar is partly above the stage
  const runtime::Point onTitle = title.globalBounds().center();
  const auto isLit = [&] { return title.shine != runtime::Color(0, 0, 0); };
  application.stage.press(onTitle, 1);
  moveFinger(1, onTitle);
  EXPECT_FALSE(isLit()) << "titles aren't clickable by default";
  liftFinger(1, onTitle);

  title.setClickable(true);
  application.stage.press(onTitle, 1);
  moveFinger(1, onTitle);
  EXPECT_TRUE(isLit());
  moveFinger(1, onTitle + tooFar);
  EXPECT_FALSE(isLit()) << "the finger has moved too far to click";

  pressFinger(2, onTitle);  // lights the title again
  title.setClickable(false);
  moveFinger(1, onTitle);
  EXPECT_FALSE(isLit()) << "the title is no longer clickable";
}

// If swiping over a button clicked it, the player could buy something by accident.
TEST_F(ControlsOnAPhone, FingerOnlyClicksAButtonIfItHasHardlyMoved) {
  yes.onClick([&] { ++clicks; });
  EXPECT_EQ(clicksOfFingerThatMoves({}), 1);
  EXPECT_EQ(clicksOfFingerThatMoves({{12 - 1, 0}}), 1) << "small movements are allowed";
  EXPECT_EQ(clicksOfFingerThatMoves({tooFar}), 0);
  const runtime::Point belowTheButton{0, 300}, backOnTheButton{};
  EXPECT_EQ(clicksOfFingerThatMoves({belowTheButton}), 0);
  EXPECT_EQ(clicksOfFingerThatMoves({belowTheButton, backOnTheButton}), 0);
}

// `pauseTaps` is called when a view has suddenly changed.
TEST_F(ControlsOnAPhone, TapThatBeginsRightAfterAChangeIsIgnoredHoweverLongItTakes) {
  yes.onClick([&] { ++clicks; });
  gui.displayList.insert(*box, gui::LAYER::GUI);
  gui.pauseTaps();
  pressFinger(1, onYes);
  advanceDeviceClock(1000ms);
  liftFinger(1, onYes);
  EXPECT_EQ(clicks, 0) << "the tap was meant for what was there before";
  advanceDeviceClock(500ms);
  EXPECT_EQ(clicksOfFingerThatMoves(/*distances=*/{}), 1) << "later taps should click again";
}

TEST_F(Controls, DisabledButtonsRejectClicks) {
  yes.onClick([&] { ++clicks; });
  tap(yes);
  EXPECT_EQ(clicks, 1);
  yes.setEnabled(false);
  tap(yes);
  EXPECT_EQ(clicks, 1) << "the button is disabled";
  yes.setEnabled(true);
  tap(yes);
  EXPECT_EQ(clicks, 2);
}

TEST_F(Controls, DisablingAButtonAddsOneFilterAndEnablingRemovesAll) {
  yes.filters.push_back(gui.looks.filter_desat100);
  yes.setEnabled(false);
  yes.setEnabled(false);
  EXPECT_THAT(yes.filters, ElementsAre(gui.looks.filter_desat100, gui.looks.disabled));
  yes.setEnabled(true);
  EXPECT_THAT(yes.filters, ElementsAre());
}

TEST_F(Controls, SymbolsIgnoreClicksUntilTheyAreMadeClickable) {
  Symbol& title = box->child("wg_title_bar");
  box->setPosition({0, 100});  // otherwise the title bar is partly above the stage
  title.onClick([&] { ++clicks; });
  tap(title);
  EXPECT_EQ(clicks, 0);
  title.setClickable(true);
  tap(title);
  EXPECT_EQ(clicks, 1);
}

// Marks along a line lead to the pages of a list. The first page is the current one.
TEST_F(Controls, PageMarksAreSpacedEvenlyAndReportTheirPageWhenTapped) {
  const auto line = std::make_shared<runtime::Shape>();
  line->rectangle({0, 0, 200, 6});
  line->setPosition({100, 500});
  application.stage.addChild(line);
  std::vector<std::pair<double, int>> reported;  // the value and index of each opened page
  const auto pages = std::make_shared<PageNavigationWidget>(
      gui, *line, "asset_btn_navigation_mark", std::vector{0.5, 0.0, 0.25},
      PageNavigationWidget::Direction::horizontal,
      [&](double value, int index) { reported.emplace_back(value, index); });
  application.stage.addChild(pages);
  const runtime::DisplayObject &firstMark = pages->childAt(0), &secondMark = pages->childAt(1);
  EXPECT_EQ(firstMark.x, 0.1 * 200) << "a tenth of the line should stay free at each end";
  EXPECT_EQ(secondMark.x, 0.5 * 200);
  tap({100 + 20, 500});  // the first mark, whose page is already open
  tap({100 + 100, 500});
  EXPECT_THAT(reported, ElementsAre(std::pair(0.25, 1))) << "pages should be in the order of their values";
  EXPECT_FALSE(static_cast<const Button&>(secondMark).enabled()) << "its page is now open";
}

TEST_F(Controls, PagesGetEvenlySpacedValuesFrom0To1) {
  const int itemsOnAPage = 3;
  EXPECT_THAT(PageNavigationWidget::GenerateUniformUnknownPages(itemsOnAPage, 7), ElementsAre(0, 0.5, 1));
  EXPECT_THAT(PageNavigationWidget::GenerateUniformUnknownPages(itemsOnAPage, 6), ElementsAre(0, 1));
  EXPECT_THAT(PageNavigationWidget::GenerateUniformUnknownPages(itemsOnAPage, 0), ElementsAre(0))
      << "an empty list should have one page";
}

TEST_F(ControlsOnAPhone, TapsCloseToAButtonClickItIfItHasAReach) {
  yes.onClick([&] { ++clicks; });
  const runtime::Rectangle bounds = yes.globalBounds();
  const runtime::Point beside{bounds.x - 8, bounds.center().y};
  tap(beside);
  EXPECT_EQ(clicks, 0);
  yes.fingerReach = 10;
  tap(beside);
  EXPECT_EQ(clicks, 1);
}

TEST_F(ControlsOnAPhone, TapsOnTheLineOpenThePageOfTheNearestMark) {
  const auto line = std::make_shared<runtime::Shape>();
  line->rectangle({0, 0, 4, 300});
  line->setPosition({1000, 100});
  application.stage.addChild(line);
  std::vector<int> openedPages;
  // The marks are at y = 130, 250 and 370.
  const auto pages = std::make_shared<PageNavigationWidget>(
      gui, *line, "asset_btn_navigation_mark", PageNavigationWidget::GenerateUniformPages(3),
      PageNavigationWidget::Direction::vertical, [&](double, int index) { openedPages.push_back(index); });
  application.stage.addChild(pages);
  tap({1005, 395});  // opens the last page
  tap({1005, 320});  // the last mark is the nearest, but its page is already open
  tap({1005, 290});  // opens the middle page
  tap({1005, 420});  // below the line's end
  EXPECT_THAT(openedPages, ElementsAre(2, 1));
}

TEST_F(Controls, VerticallyAlignedTextsAreCentredOnTheSameLine) {
  TextField& text = box->child("lbl_message");
  const double originalY = text.y, middleOfBox = text.y + text.height() / 2;
  const auto middleOfLetters = [&] { return text.y + text.drawnBounds().center().y; };
  text.setText("acorn");
  text.alignVertically();
  EXPECT_NEAR(middleOfLetters(), middleOfBox, 1e-9);
  text.setText("Two\nlines");
  text.alignVertically();
  EXPECT_NEAR(middleOfLetters(), middleOfBox, 1e-9);
  text.restoreAlignment();
  EXPECT_EQ(text.y, originalY);
}

// In a pulse of one second, the text changes to the second colour in 0.4 s, and then back to the first one.
TEST_F(Controls, NewTextPulseReplacesARunningOneWithTheSameId) {
  constexpr runtime::Rgb red = 0xFF0000, blue = 0x0000FF, black = 0x000000, green = 0x00FF00;
  TextField& text = box->child("lbl_message");
  PulseTextColor(gui, text, red, blue, 1, "pulse");
  PulseTextColor(gui, text, black, green, 1, "pulse");
  runGameTasksAfter(0.4s);
  EXPECT_EQ(text.style().color, green);
  runGameTasksAfter(0.7s);
  EXPECT_EQ(text.style().color, black);
}

struct Console : GuiFixture {
  Console() { gui.displayList.insert(*console, LAYER::GUI_DEVCONSOLE); }
  void pressOpeningKey() {  // which also closes the console
    application.stage.pressKey('`');
    runFrame();
  }
  void enter(const std::string& text) {
    application.stage.type(text);
    application.stage.pressKey(runtime::keyEnter);
    runFrame();
  }
  bool shows(const std::string& line) const {
    return TraceDisplayObject(*console).find('"' + line + '"') != std::string::npos;
  }
  const std::shared_ptr<DeveloperConsole> console = std::make_shared<DeveloperConsole>(gui);
};

TEST_F(Console, DeveloperConsoleRunsCommandsWhileItIsOpen) {
  std::string receivedArguments;
  console->addCommand("add", [&](const std::string& arguments) { receivedArguments += arguments; });
  enter("/add ignored");
  pressOpeningKey();
  EXPECT_TRUE(console->visible);
  enter("/add me coins 5");
  EXPECT_EQ(receivedArguments, "me coins 5") << "input before the console was opened should be ignored";
  enter("/none");
  EXPECT_TRUE(shows("There is no such command"));
  pressOpeningKey();
  EXPECT_FALSE(console->visible);
}

TEST_F(Console, DeveloperConsoleShowsValuesInStoredRecords) {
  console->store("user", {{"coins", {7, 8}}});
  pressOpeningKey();
  enter("user/coins/1");
  EXPECT_TRUE(shows("8")) << "the second number, since indexes begin at 0";
}

TEST_F(Console, DeveloperConsoleShowsGraphsWithTheirRange) {
  pressOpeningKey();
  double value = 3;
  console->addGraph("waves", [&] { return value; });
  runFrame();
  value = 7;
  runFrame();
  EXPECT_TRUE(shows("waves: 7 (3 to 7)")) << "the range should include all values";
  console->fixGraphRange("waves", 0, 10);
  runFrame();
  EXPECT_TRUE(shows("waves: 7 (0 to 10)"));
}

TEST_F(Controls, DisplayObjectsArePlacedAndSizedByTheirBounds) {
  const auto object = std::make_shared<runtime::Shape>();
  object->rectangle({0, -10, 80, 40});  // its lower edge is 30 below its origin
  object->setScale(0.5);
  MoveByBottom(*object, 100);
  EXPECT_EQ(object->y, 100 - 0.5 * 30);
  SetHeightProportionally(*object, 40);
  EXPECT_EQ(object->width(), 80);
  SetWidthProportionally(*object, 20);
  EXPECT_EQ(object->height(), 10);
  ScaleProportionally(*object, 3);
  EXPECT_EQ(object->height(), 3 * 10);
}

TEST_F(Controls, TinyChangesOfTransformAndOpacityAreSkipped) {
  const auto object = std::make_shared<runtime::Shape>();
  object->setPosition({0, 85});
  object->setScale(0.75);
  const runtime::Matrix turned{0, 2, -3, 0, 5, 6}, almostTheSame{0, 2.0005, -3, 0, 5, 6};
  EXPECT_TRUE(SetTransformMatrix(*object, turned));
  EXPECT_EQ(object->localToGlobal({1, 1}), turned * runtime::Point(1, 1))
      << "the matrix should replace the old position and scale";
  EXPECT_FALSE(SetTransformMatrix(*object, almostTheSame)) << "the change is below the threshold of 0.001";
  SetAlpha(*object, 0.999);
  EXPECT_EQ(object->alpha, 1) << "the change is below the threshold of 1/256";
}

TEST_F(Controls, ContainersOwnChildIsFoundFromAnObjectInsideIt) {
  runtime::DisplayObject& label = box->displayObject("wg_title_bar.lbl_title");
  EXPECT_EQ(DeepScanForParentsChild(label, *box), &box->displayObject("wg_title_bar"));
  EXPECT_EQ(DeepScanForParentsChild(*box, *box), nullptr) << "the box isn't inside itself";
}

// The application is moved to the background and back twice.
TEST_F(Controls, AppListenersAreCalledOnlyOnce) {
  int deactivations = 0, callsAfterStop = 0, activations = 0;
  AppDeactivateListener once(application.stage, [&] { ++deactivations; });
  AppDeactivateListener stopped(application.stage, [&] { ++callsAfterStop; });
  stopped.stop();
  std::optional<AppActivateListener> renewed;
  const std::function<void()> listenAgain = [&] {
    renewed.emplace(application.stage, [&] {
      ++activations;
      listenAgain();
    });
  };
  listenAgain();
  for (int i = 0; i < 2; ++i) {
    application.stage.setActive(false);
    application.stage.setActive(true);
  }
  EXPECT_EQ(deactivations, 1);
  EXPECT_EQ(callsAfterStop, 0);
  EXPECT_EQ(activations, 2) << "a listener may be renewed while it is called";
}

TEST_F(Controls, ResizeListenersAreCalledUntilTheirObjectLeavesTheStage) {
  std::vector<int> reportedWidths;
  StageResizeListener listener(
      *box, [&](runtime::DisplayObject&, int width, int) { reportedWidths.push_back(width); },
      /*layoutAtStart=*/true);
  EXPECT_THAT(reportedWidths, ElementsAre(800));
  application.stage.resize(1000, 700);
  EXPECT_THAT(reportedWidths, ElementsAre(800, 1000));
  box->removeFromParent();
  application.stage.addChild(box);
  application.stage.resize(800, 600);
  EXPECT_THAT(reportedWidths, ElementsAre(800, 1000)) << "the box has left the stage, though only briefly";
}

}  // namespace
