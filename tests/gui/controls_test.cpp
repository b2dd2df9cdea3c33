// Buttons, clicks, texts, page marks and the developer console.
#include "gui/app_listeners.h"
#include "gui/baking.h"
#include "gui/button.h"
#include "gui/developer_console.h"
#include "gui/display_tree.h"
#include "gui/looks.h"
#include "gui/page_navigation_widget.h"
#include "gui/placement.h"
#include "gui/progress_wheel_widget.h"
#include "gui/text_field.h"
#include "gui_fixture.h"
#include "runtime/keys.h"
#include "runtime/shape.h"

namespace {

using namespace gui;
using testing::ElementsAre;

// A dialog that asks a question, with the green button "YES".
struct Controls : GuiFixture {
  explicit Controls(const std::string& system = "Linux") : GuiFixture(system) {
    application.stage.addChild(dialog);
  }
  // Returns how bright the "YES" button is drawn, from 0 to 255.
  int brightnessOfYesButton() {
    const runtime::PicturePtr picture = application.draw(yesButton, 240, 70);
    return picture->pixel(60, 35) & 0xFF;  // the blue channel, at a place where the caption has no letter
  }
  // Adds a line to the stage, along which a list's page marks are placed.
  std::shared_ptr<runtime::Shape> addLineForPageMarks(const runtime::Rectangle& place) {
    const auto line = std::make_shared<runtime::Shape>();
    line->rectangle({0, 0, place.width, place.height});
    line->setPosition({place.x, place.y});
    application.stage.addChild(line);
    return line;
  }

  const std::shared_ptr<Symbol> dialog = std::make_shared<Symbol>(gui, "asset_dlg_msgbox_confirmation");
  Button& yesButton = dialog->child("btn_yes");
  const runtime::Point onYesButton = yesButton.globalBounds().center();
  int clicks = 0;
};

// A finger that moves by more than 12 pixels, 1/50 of the stage's height, can't click any more.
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
  // Presses the first of these places, moves the finger along the others, and lifts it at the last one.
  // Returns how often this has clicked.
  int clicksOfSwipe(const std::vector<runtime::Point>& places) {
    clicks = 0;
    pressFinger(firstFinger, places.front());
    EXPECT_EQ(clicks, 0) << "fingers only click when they are lifted";
    for (std::size_t i = 1; i < places.size(); ++i) moveFinger(firstFinger, places[i]);
    liftFinger(firstFinger, places.back());
    return clicks;
  }

  static constexpr int firstFinger = 1, secondFinger = 2;
  static constexpr runtime::Point shortDistance{12 - 1, 0}, tooFarForAClick{12 + 1, 0};
};

TEST_F(Controls, ButtonsLightUpUnderTheMousePointer) {
  const int normal = brightnessOfYesButton();
  movePointer(onYesButton);
  EXPECT_TRUE(application.stage.pointerTracker().showsHand());
  const int lit = brightnessOfYesButton();
  EXPECT_NEAR(lit, normal + 20, 2) << "a lit button should be brighter by 20 of 255";

  tap(yesButton);
  EXPECT_EQ(brightnessOfYesButton(), lit) << "a click shouldn't change the light";

  yesButton.setEnabled(false);
  EXPECT_FALSE(application.stage.pointerTracker().showsHand()) << "a disabled button can't be clicked";
  yesButton.setEnabled(true);
  EXPECT_EQ(brightnessOfYesButton(), normal)
      << "a button that was disabled should only light up when the pointer enters it again";
}

TEST_F(ControlsOnAPhone, ButtonsOnAPhoneLightUpWhileTheyArePressed) {
  const int normal = brightnessOfYesButton();
  pressFinger(firstFinger, onYesButton);
  EXPECT_NE(brightnessOfYesButton(), normal);
  moveFinger(firstFinger, onYesButton + tooFarForAClick);
  EXPECT_EQ(brightnessOfYesButton(), normal) << "the finger has moved too far to click";

  pressFinger(secondFinger, onYesButton);
  EXPECT_NE(brightnessOfYesButton(), normal) << "a second finger may click";
  liftFinger(secondFinger, onYesButton);
  EXPECT_EQ(brightnessOfYesButton(), normal);
}

TEST_F(ControlsOnAPhone, OnlyClickableSymbolsLightUpUnderAFinger) {
  Symbol& title = dialog->child("wg_title_bar");
  dialog->setPosition({0, 100});  // otherwise the title bar is partly above the stage
  const runtime::Point onTitle = title.globalBounds().center();
  const auto isTitleLit = [&] { return title.shine != runtime::Color(0, 0, 0); };
  pressFinger(firstFinger, onTitle);
  EXPECT_FALSE(isTitleLit()) << "titles aren't clickable by default";
  liftFinger(firstFinger, onTitle);

  title.setClickable(true);
  pressFinger(firstFinger, onTitle);
  moveFinger(firstFinger, onTitle + shortDistance);
  EXPECT_TRUE(isTitleLit()) << "the finger may still click";
  moveFinger(firstFinger, onTitle + tooFarForAClick);
  EXPECT_FALSE(isTitleLit()) << "the finger has moved too far to click";

  liftFinger(firstFinger, onTitle);

  pressFinger(firstFinger, onTitle);
  EXPECT_TRUE(isTitleLit());
  title.setClickable(false);
  EXPECT_FALSE(isTitleLit()) << "the title is no longer clickable";
  moveFinger(firstFinger, onTitle + shortDistance);
  EXPECT_FALSE(isTitleLit()) << "a moving finger shouldn't light it again";
}

// If swiping over a button clicked it, the player could buy something by accident.
TEST_F(ControlsOnAPhone, FingerOnlyClicksAButtonIfItHasHardlyMoved) {
  yesButton.onClick([&] { ++clicks; });
  EXPECT_EQ(clicksOfSwipe({onYesButton}), 1) << "the finger hasn't moved";
  EXPECT_EQ(clicksOfSwipe({onYesButton, onYesButton + shortDistance}), 1) << "small movements are allowed";
  EXPECT_EQ(clicksOfSwipe({onYesButton, onYesButton + tooFarForAClick}), 0);

  const runtime::Point belowTheButton = onYesButton + runtime::Point{0, 300};
  EXPECT_EQ(clicksOfSwipe({onYesButton, belowTheButton}), 0);
  EXPECT_EQ(clicksOfSwipe({onYesButton, belowTheButton, onYesButton}), 0)
      << "a finger that returns to the button shouldn't click it either";
}

// Taps are paused when a view has suddenly changed. Taps that begin shortly after that are ignored.
TEST_F(ControlsOnAPhone, TapThatBeginsRightAfterAChangeIsIgnoredHoweverLongItTakes) {
  yesButton.onClick([&] { ++clicks; });
  gui.displayList.insert(*dialog, gui::LAYER::GUI);

  gui.taps.pause();
  pressFinger(firstFinger, onYesButton);
  runFrames(50);  // holds the button for a second
  liftFinger(firstFinger, onYesButton);
  EXPECT_EQ(clicks, 0) << "the tap was meant for what was there before";

  tap(yesButton);
  EXPECT_EQ(clicks, 1) << "later taps should click again";
}

TEST_F(Controls, DisabledButtonsRejectClicks) {
  yesButton.onClick([&] { ++clicks; });
  tap(yesButton);
  EXPECT_EQ(clicks, 1);

  yesButton.setEnabled(false);
  tap(yesButton);
  EXPECT_EQ(clicks, 1) << "the button is disabled";

  yesButton.setEnabled(true);
  tap(yesButton);
  EXPECT_EQ(clicks, 2);
}

TEST_F(Controls, DisablingAButtonAddsOneFilterAndEnablingRemovesAll) {
  const FilterPtr otherFilter = gui.looks.filter_desat100;
  yesButton.filters.push_back(otherFilter);

  yesButton.setEnabled(false);
  yesButton.setEnabled(false);
  const FilterPtr filterOfDisabledButtons = gui.looks.disabled;
  EXPECT_THAT(yesButton.filters, ElementsAre(otherFilter, filterOfDisabledButtons));

  yesButton.setEnabled(true);
  EXPECT_THAT(yesButton.filters, ElementsAre());
}

TEST_F(Controls, SymbolsIgnoreClicksUntilTheyAreMadeClickable) {
  Symbol& title = dialog->child("wg_title_bar");
  dialog->setPosition({0, 100});  // otherwise the title bar is partly above the stage
  title.onClick([&] { ++clicks; });
  tap(title);
  EXPECT_EQ(clicks, 0);

  title.setClickable(true);
  tap(title);
  EXPECT_EQ(clicks, 1);
}

// Marks along a line lead to the pages of a list. The first page is open at the beginning. Each page has a
// number that its owner has chosen, here 10, 20 and 30.
TEST_F(Controls, PageMarksAreSpacedEvenlyAndReportTheirPageWhenTapped) {
  const double lineLength = 200;
  const auto line = addLineForPageMarks({100, 500, lineLength, 6});
  std::vector<std::pair<double, int>> openedPages;  // the number and index of each
  const auto recordPage = [&](double number, int index) { openedPages.emplace_back(number, index); };
  const auto marks = std::make_shared<PageNavigationWidget>(
      gui, *line, "asset_btn_navigation_mark", /*pages=*/std::vector<double>{30, 10, 20},
      PageNavigationWidget::Direction::horizontal, recordPage);
  application.stage.addChild(marks);

  const runtime::DisplayObject &firstMark = marks->childAt(0), &secondMark = marks->childAt(1);
  EXPECT_EQ(firstMark.x, 0.1 * lineLength) << "a tenth of the line should stay free at each end";
  EXPECT_EQ(secondMark.x, 0.5 * lineLength) << "the second of three marks should be in the middle";

  const auto tapLineAt = [&](double x) { tap({100 + x, 500}); };  // the line begins at (100, 500)
  tapLineAt(firstMark.x);  // has no effect, since the first page is already open
  tapLineAt(secondMark.x);
  EXPECT_THAT(openedPages, ElementsAre(std::pair(20, 1))) << "pages should be in the order of their numbers";
  EXPECT_FALSE(static_cast<const Button&>(secondMark).enabled()) << "its page is now open";
}

// A full mailbox has so many pages that each mark covers the middle of others.
TEST_F(Controls, ClickOnOverlappingPageMarksOpensThePageOfTheNearest) {
  const auto line = addLineForPageMarks({/*x=*/1000, /*y=*/100, /*width=*/4, /*height=*/400});
  int openPage = 0;
  const auto recordPage = [&](double /*value*/, int index) { openPage = index; };
  const auto marks = std::make_shared<PageNavigationWidget>(
      gui, *line, "asset_btn_navigation_mark", PageNavigationWidget::GenerateUniformPages(30),
      PageNavigationWidget::Direction::vertical, recordPage);
  application.stage.addChild(marks);

  tap(marks->childAt(7));
  EXPECT_EQ(openPage, 7);
}

TEST_F(Controls, PagesGetEvenlySpacedValuesFrom0To1) {
  const auto valuesOfPages = [](int numItems) {
    return PageNavigationWidget::GenerateUniformUnknownPages(/*pageSize=*/3, numItems);
  };
  EXPECT_THAT(valuesOfPages(/*numItems=*/7), ElementsAre(0, 0.5, 1)) << "the third page has only one item";
  EXPECT_THAT(valuesOfPages(/*numItems=*/6), ElementsAre(0, 1));
  EXPECT_THAT(valuesOfPages(/*numItems=*/0), ElementsAre(0)) << "an empty list should have one page";
}

// A list is filled again when the player returns to it, for example. By then, it may have become shorter.
TEST_F(Controls, RefilledListOpensTheSamePageOrTheLastOne) {
  const auto clanLog = std::make_shared<Symbol>(gui, "asset_dlg_clan_log");
  application.stage.addChild(clanLog);
  std::size_t openPage = 0;
  const auto recordPage = [&](std::size_t page) { openPage = page; };
  const auto fillWith = [&](std::size_t numItems) {
    PageNavigationWidget::replaceIn(*clanLog, /*pageSize=*/10, numItems,
                                    PageNavigationWidget::Direction::vertical, recordPage);
  };
  const std::size_t secondPage = 1, thirdPage = 2;

  fillWith(/*numItems=*/30);
  const runtime::Container& marks = clanLog->child("wg_pages");
  tap(marks.childAt(thirdPage));
  fillWith(/*numItems=*/30);
  EXPECT_EQ(openPage, thirdPage);

  fillWith(/*numItems=*/20);
  EXPECT_EQ(openPage, secondPage) << "there is no third page any more";
}

TEST_F(ControlsOnAPhone, TapsCloseToAButtonClickItIfItHasAReach) {
  yesButton.onClick([&] { ++clicks; });
  const runtime::Rectangle button = yesButton.globalBounds();
  const runtime::Point besideTheButton{button.x - 8, button.center().y};
  tap(besideTheButton);
  EXPECT_EQ(clicks, 0);

  yesButton.fingerReach = 10;
  tap(besideTheButton);
  EXPECT_EQ(clicks, 1);
}

TEST_F(ControlsOnAPhone, TapsOnTheLineOpenThePageOfTheNearestMark) {
  // The line leads from y = 100 to 400, and a tenth of it stays free at each end. So its three marks are at
  // 130, 250 and 370.
  const auto line = addLineForPageMarks({/*x=*/1000, /*y=*/100, /*width=*/4, /*height=*/300});
  std::vector<int> openedPages;
  const auto recordPage = [&](double /*value*/, int index) { openedPages.push_back(index); };
  const auto marks = std::make_shared<PageNavigationWidget>(
      gui, *line, "asset_btn_navigation_mark", PageNavigationWidget::GenerateUniformPages(3),
      PageNavigationWidget::Direction::vertical, recordPage);
  application.stage.addChild(marks);

  const auto tapLineAt = [&](double y) { tap({1002, y}); };
  tapLineAt(395);  // opens the last page
  tapLineAt(320);  // has no effect, since the last mark is the nearest, and its page is already open
  tapLineAt(290);  // opens the middle page
  tapLineAt(420);  // has no effect, since this is below the line's end
  const int middlePage = 1, lastPage = 2;
  EXPECT_THAT(openedPages, ElementsAre(lastPage, middlePage));
}

TEST_F(Controls, VerticallyAlignedTextsAreCentredOnTheSameLine) {
  TextField& text = dialog->child("lbl_message");
  const double originalY = text.y;
  const double middleOfTextBox = text.y + text.height() / 2;
  const auto middleOfLetters = [&] { return text.y + text.drawnBounds().center().y; };

  text.setText("acorn");
  text.alignVertically();
  EXPECT_NEAR(middleOfLetters(), middleOfTextBox, 1e-9);

  text.setText("Two\nlines");
  text.alignVertically();
  EXPECT_NEAR(middleOfLetters(), middleOfTextBox, 1e-9);

  text.restoreAlignment();
  EXPECT_EQ(text.y, originalY);
}

TEST_F(Controls, ProgressWheelIsDrawnWithinItsRadius) {
  constexpr double radius = 50;
  const ProgressWheelWidget wheel(application, radius, /*innerRadius=*/30);
  const runtime::Point middle{100, 100};
  const runtime::Matrix place{.tx = middle.x, .ty = middle.y};
  const runtime::PicturePtr picture = application.draw(wheel, 200, 200, place);

  double farthestPixel = 0;  // its distance from the middle
  for (int y = 0; y < picture->height(); ++y) {
    for (int x = 0; x < picture->width(); ++x) {
      const double distance = (runtime::Point(x, y) - middle).length();
      const bool isDrawn = picture->pixel(x, y) != 0;
      if (isDrawn) farthestPixel = std::max(farthestPixel, distance);
    }
  }
  EXPECT_NEAR(farthestPixel, radius, 2);
}

// In a pulse of one second, the text changes to the second colour in 0.4 s, and then back to the first one.
TEST_F(Controls, NewTextPulseReplacesARunningOneWithTheSameId) {
  constexpr runtime::Rgb red = 0xFF0000, blue = 0x0000FF, black = 0x000000, green = 0x00FF00;
  TextField& text = dialog->child("lbl_message");
  PulseTextColor(gui, text, red, blue, /*seconds=*/1, /*id=*/"pulse");
  PulseTextColor(gui, text, black, green, /*seconds=*/1, /*id=*/"pulse");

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
  enter("/add ignored");  // the console isn't open yet

  pressOpeningKey();
  EXPECT_TRUE(console->visible);
  enter("/add me coins 5");
  EXPECT_EQ(receivedArguments, "me coins 5") << "input before the console was opened should be ignored";
  enter("/none");
  EXPECT_TRUE(shows("There is no such command"));

  pressOpeningKey();  // closes the console
  EXPECT_FALSE(console->visible);
}

TEST_F(Console, DeveloperConsoleShowsValuesInStoredRecords) {
  console->store("user", {{"coins", {7, 8}}});
  pressOpeningKey();
  enter("user/coins/1");
  EXPECT_TRUE(shows("8")) << "the second of the coins, since indexes begin at 0";
}

TEST_F(Console, DeveloperConsoleShowsGraphsWithTheirRange) {
  pressOpeningKey();
  double height = 3;
  console->graphs->addGraph("waves", [&] { return height; });
  runFrame();
  height = 7;
  runFrame();
  EXPECT_TRUE(shows("waves: 7 (3 to 7)")) << "the range should include all values";

  console->graphs->fixGraphRange("waves", 0, 10);
  runFrame();
  EXPECT_TRUE(shows("waves: 7 (0 to 10)"));
}

TEST_F(Controls, DisplayObjectsArePlacedAndSizedByTheirBounds) {
  const auto object = std::make_shared<runtime::Shape>();
  object->rectangle({0, -10, /*width=*/80, /*height=*/40});  // the lower edge is 30 below the origin
  object->setScale(0.5);
  MoveByBottom(*object, 100);
  EXPECT_EQ(object->y, 100 - 0.5 * 30);

  // The object is always twice as wide as high.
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
  const runtime::Matrix matrix{0, 2, -3, 0, 5, 6}, almostTheSame{0, 2.0005, -3, 0, 5, 6};

  EXPECT_TRUE(SetTransformMatrix(*object, matrix));
  const runtime::Point point{1, 1};
  EXPECT_EQ(object->localToGlobal(point), matrix * point)
      << "the matrix should replace the old position and scale";
  EXPECT_FALSE(SetTransformMatrix(*object, almostTheSame)) << "the change is below the threshold of 0.001";

  SetAlpha(*object, 0.999);
  EXPECT_EQ(object->alpha, 1) << "the change is below the threshold of 1/256";
}

TEST_F(Controls, DirectChildThatContainsAnObjectIsFound) {
  runtime::DisplayObject& titleBar = dialog->displayObject("wg_title_bar");
  runtime::DisplayObject& textInTitleBar = dialog->displayObject("wg_title_bar.lbl_title");
  EXPECT_EQ(DeepScanForParentsChild(textInTitleBar, *dialog), &titleBar);
  EXPECT_EQ(DeepScanForParentsChild(*dialog, *dialog), nullptr) << "the dialog isn't inside itself";
}

struct AppListeners : GuiFixture {
  void moveAppToBackgroundAndBack() {
    application.stage.setActive(false);
    application.stage.setActive(true);
  }
};

TEST_F(AppListeners, AppListenersAreCalledOnlyOnce) {
  int calls = 0, callsAfterStop = 0;
  AppDeactivateListener listener(application.stage, [&] { ++calls; });
  AppDeactivateListener stoppedListener(application.stage, [&] { ++callsAfterStop; });
  stoppedListener.stop();

  moveAppToBackgroundAndBack();
  moveAppToBackgroundAndBack();
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(callsAfterStop, 0);
}

TEST_F(AppListeners, AppListenerMayBeReplacedWhileItIsCalled) {
  std::string calls;
  std::optional<AppActivateListener> listener;
  const auto onSecondReturn = [&] { calls += "second "; };
  const auto onFirstReturn = [&] {
    calls += "first ";
    listener.emplace(application.stage, onSecondReturn);  // destroys the listener that is being called
  };
  listener.emplace(application.stage, onFirstReturn);

  moveAppToBackgroundAndBack();
  EXPECT_EQ(calls, "first ");
  moveAppToBackgroundAndBack();
  EXPECT_EQ(calls, "first second ");
}

TEST_F(Controls, ResizeListenersAreCalledUntilTheirObjectLeavesTheStage) {
  std::vector<int> reportedWidths;
  const auto recordWidth = [&](runtime::DisplayObject&, int width, int /*height*/) {
    reportedWidths.push_back(width);
  };
  StageResizeListener listener(*dialog, recordWidth, /*layoutAtStart=*/true);
  EXPECT_THAT(reportedWidths, ElementsAre(800)) << "the stage's width at the start";
  application.stage.resize(1000, 700);
  EXPECT_THAT(reportedWidths, ElementsAre(800, 1000));

  dialog->removeFromParent();
  application.stage.addChild(dialog);
  application.stage.resize(800, 600);
  EXPECT_THAT(reportedWidths, ElementsAre(800, 1000)) << "the dialog has left the stage, though only briefly";
}

}  // namespace
