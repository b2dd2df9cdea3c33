#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/hud/emotes.h"
#include "battle/hud/hints.h"
#include "battle/hud/ui_card_loged.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "hud_fixture.h"

namespace battle {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct BoxTest : HudTest {
  std::vector<std::string> calls;
  WindowPlask& open(WindowPlask::Settings settings = {}) {
    settings.confirmCallback = [this] { calls.push_back("confirmed"); };
    settings.cancelCallback = [this] { calls.push_back("closed"); };
    return *gui().OpenWindow<WindowPlask>(std::move(settings));
  }
};

TEST_F(BoxTest, messageBoxCallsBackOnceAndCloses) {
  startBattle();
  for (const auto& [place, answer] : {std::pair{yesButton, std::vector<std::string>{"closed", "confirmed"}},
                                      {noButton, {"closed"}},
                                      {closeButton, {}}}) {
    WindowPlask& box = open();
    wait(1.5);
    tap(place);
    tap(place);
    EXPECT_EQ(calls, answer);
    wait(1);
    EXPECT_EQ(gui().HasWindow<WindowPlask>(), answer.empty());
    if (answer.empty()) gui().CloseWindow(&box);
    EXPECT_EQ(calls, answer) << "closing the box from outside shouldn't call back";
    calls.clear();
  }
}

TEST_F(BoxTest, messageBoxCanCloseAfterATimeoutAndDelayItsButtons) {
  startBattle();
  open({.isInfoPlask = true, .useAutoclosing = true});
  wait(5);
  EXPECT_THAT(calls, IsEmpty());
  wait(3);
  EXPECT_THAT(calls, ElementsAre("closed"));

  calls.clear();
  open({.isInfoPlask = true, .buttonsBlockDelay = 4000});
  wait(3.8);
  tap(closeButton);
  EXPECT_THAT(calls, IsEmpty());
  wait(0.2);
  tap(closeButton);
  EXPECT_THAT(calls, ElementsAre("closed"));
}

TEST_F(BoxTest, lowerMessageBoxIsHiddenUntilTheUpperOneCloses) {
  startBattle();
  WindowPlask& question = open();
  WindowPlask& notice = open({.isInfoPlask = true, .buttonsBlockDelay = 10'000});
  wait(1.5);
  EXPECT_FALSE(question.visible);
  tap(yesButton);
  tap(noButton);
  EXPECT_THAT(calls, IsEmpty());
  gui().CloseWindow(&notice);
  EXPECT_TRUE(question.visible);
  tap(yesButton);
  EXPECT_THAT(calls, ElementsAre("closed", "confirmed"));
}

TEST_F(BoxTest, messageBoxClosesTheEmoteWindowButNotTheToolBar) {
  startBattle();
  gui().OpenWindow<WindowEmotes>();
  EXPECT_TRUE(gui().HasAnyActiveWindow());
  wait(0.1);
  application.stage.press({100, 600});
  wait(0.1);
  ASSERT_NE(game().scene.lastClickedEntity, nullptr);
  open();
  EXPECT_EQ(game().scene.lastClickedEntity, nullptr) << "the touched window should be gone";
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>());
  EXPECT_TRUE(gui().HasWindow<WindowTools>());
}

int countObjects(const runtime::DisplayObject& object) {
  int count = 1;
  if (const auto* container = dynamic_cast<const runtime::Container*>(&object)) {
    for (const auto& child : container->children()) count += countObjects(*child);
  }
  return count;
}

TEST_F(BoxTest, closedWindowsAreFreed) {
  startBattle();
  const int before = countObjects(gui());
  WindowPlask& box = open();
  const auto button =
      static_cast<const runtime::Container&>(*box.children().back()).children().back()->weak_from_this();
  EXPECT_FALSE(button.expired());
  gui().CloseWindow(&box);
  runFrame();
  EXPECT_TRUE(button.expired()) << "a closed window should be freed, not only hidden";
  for (int i = 0; i < 1000; ++i) {
    gui().CloseWindow(&open());
    gui().CloseWindow(gui().OpenWindow<WindowEmotes>());
    auto* plaque = gui().OpenWindow<WindowCardDescription>();
    plaque->Set(*hand().list[i % 6]);
    gui().CloseWindow(plaque);
    if (i % 100 == 0) runFrame();
  }
  EXPECT_EQ(countObjects(gui()), before);
}

// Card descriptions

TEST_F(HudTest, longPressOnACardShowsItsDescriptionUntilThatIsClosed) {
  startBattle();
  application.stage.press(placeOf(*hand().list[1]));
  wait(0.4);
  EXPECT_FALSE(gui().HasWindow<WindowCardDescription>());
  wait(1.5);
  auto* plaque = gui().GetWindow<WindowCardDescription>();
  ASSERT_TRUE(plaque);
  EXPECT_TRUE(plaque->openingComplete);
  application.stage.release({0, 0});
  wait(0.1);
  tap({640, 582});
  wait(0.5);
  EXPECT_FALSE(gui().HasWindow<WindowCardDescription>());
}

TEST_F(HudTest, longPressOnAUnitShowsItsRuleBesideTheFinger) {
  startBattle();
  application.stage.move({900, 700});                // where the mouse rests
  const CardCell& lit = *game().scene.unitCells[1];  // in the middle of the first row
  const runtime::Point place = placeOf(lit);
  application.stage.press(place, 1);
  wait(0.4);
  application.stage.release(place, 1);
  wait(1);
  ASSERT_TRUE(lit.childCard);

  const auto& windows = dynamic_cast<const runtime::Container&>(gui().childAt(gui().numChildren() - 1));
  const auto& tooltip = dynamic_cast<const UITooltip&>(windows.childAt(0));
  application.stage.press(place, 1);
  wait(0.7);
  EXPECT_EQ(tooltip.target, lit.childCard);
  const runtime::Rectangle shown = tooltip.globalBounds();
  EXPECT_FALSE(shown.intersects(lit.globalBounds()));
  EXPECT_GE(shown.x, game().scene.freeScreen.x) << "the tooltip shouldn't cover the hand";
  application.stage.release(place, 1);
  wait(0.2);
  EXPECT_FALSE(tooltip.visible);
}

TEST_F(HudTest, tappedCardsOfTheLogShowTheirDescription) {
  startBattle();
  const auto& cards = hand().list;
  gui().Log(*cards[0]);
  gui().Log(*cards[1]);
  const runtime::Point first{274, 50}, second{305, 50};
  wait(0.1);
  tap(second);
  wait(0.5);
  auto* plaque = gui().GetWindow<WindowCardLogDescription>();
  ASSERT_TRUE(plaque && plaque->currentSelected);
  EXPECT_EQ(plaque->currentSelected->cardInfo, cards[1]->cardInfo);
  EXPECT_FALSE(gui().HasAnyActiveWindow());

  // The pass replaces both entries of the log, which closes the open description.
  gui().LogPass(0);
  wait(0.5);
  EXPECT_EQ(plaque->currentSelected, nullptr);
  EXPECT_EQ(gui().GetWindow<WindowCardLogDescription>(), plaque);
  tap(first);
  EXPECT_TRUE(gui().HasWindow<WindowPlask>()) << "the hidden description shouldn't take the tap";
}

// Emotes

TEST_F(HudTest, playerSendsOneEmoteATurnAndUnknownOnesAreIgnored) {
  session.duelBotMode = true;
  startBattle("bossduel");
  sentCommands.clear();
  gui().OpenWindow<WindowEmotes>();
  wait(1.5);
  tap({420, 285});
  EXPECT_THAT(sentCommands, ElementsAre("multiplayerpvp.chat"));
  EXPECT_TRUE(gui().messages[0]->visible);
  wait(1);
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>());
  tap({790, 670});
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>());

  log.clear();
  for (const int emote : {-1, 6}) game().mode->ServerNotify(bridge::Chat{emote});
  EXPECT_FALSE(gui().messages[1]->visible);
  EXPECT_EQ(log.size(), 2u);
  game().mode->ServerNotify(bridge::Chat{5});
  EXPECT_TRUE(gui().messages[1]->visible);
  wait(4);
  EXPECT_FALSE(gui().messages[1]->visible);
}

}  // namespace
}  // namespace battle
