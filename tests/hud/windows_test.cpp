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
  std::vector<std::string> calls;  // of the box's callbacks: "closed" and "confirmed"
  WindowPlask& openBox(WindowPlask::Settings settings = {}) {
    settings.confirmCallback = [this] { calls.push_back("confirmed"); };
    settings.cancelCallback = [this] { calls.push_back("closed"); };
    return *gui().OpenWindow<WindowPlask>(std::move(settings));
  }
};

TEST_F(BoxTest, messageBoxCallsBackOnceAndCloses) {
  startBattle();
  struct Case {
    runtime::Point tapped;
    std::vector<std::string> expectedCalls;
  };
  for (const auto& [tapped, expectedCalls] : {Case{yesButton, {"closed", "confirmed"}},
                                              {noButton, {"closed"}},
                                              {closeButton, {}}}) {  // this box doesn't have it
    WindowPlask& box = openBox();
    wait(1.5);
    tap(tapped);
    tap(tapped);
    EXPECT_EQ(calls, expectedCalls);
    wait(1);
    const bool staysOpen = expectedCalls.empty();
    EXPECT_EQ(gui().HasWindow<WindowPlask>(), staysOpen);
    if (staysOpen) gui().CloseWindow(&box);
    EXPECT_EQ(calls, expectedCalls) << "closing the box from outside shouldn't call back";
    calls.clear();
  }
}

TEST_F(BoxTest, messageBoxCanCloseAfterATimeoutAndDelayItsButtons) {
  startBattle();
  openBox({.isInfoPlask = true, .useAutoclosing = true});
  wait(5);  // the timeout of 5 seconds only begins when the box has appeared
  EXPECT_THAT(calls, IsEmpty());
  wait(3);
  EXPECT_THAT(calls, ElementsAre("closed"));

  calls.clear();
  openBox({.isInfoPlask = true, .buttonsBlockDelay = 4000});  // milliseconds
  wait(3.8);
  tap(closeButton);
  EXPECT_THAT(calls, IsEmpty());
  wait(0.2);
  tap(closeButton);
  EXPECT_THAT(calls, ElementsAre("closed"));
}

TEST_F(BoxTest, lowerMessageBoxIsHiddenUntilTheUpperOneCloses) {
  startBattle();
  WindowPlask& question = openBox();
  // The notice shows no button for 10,000 ms, so it doesn't take the taps itself.
  WindowPlask& notice = openBox({.isInfoPlask = true, .buttonsBlockDelay = 10'000});
  wait(1.5);
  EXPECT_FALSE(question.visible);
  tap(yesButton);
  tap(noButton);
  EXPECT_THAT(calls, IsEmpty()) << "the hidden question shouldn't take taps";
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
  application.stage.press({100, 600});  // a finger still touches the window when the box opens
  wait(0.1);
  ASSERT_NE(game().scene.lastClickedEntity, nullptr);
  openBox();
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
  const int objectsBefore = countObjects(gui());
  WindowPlask& box = openBox();
  const auto& panel = static_cast<const runtime::Container&>(*box.children().back());
  const auto buttonOfBox = panel.children().back()->weak_from_this();
  EXPECT_FALSE(buttonOfBox.expired());
  gui().CloseWindow(&box);
  runFrame();
  EXPECT_TRUE(buttonOfBox.expired()) << "a closed window should be freed, not only hidden";

  for (int i = 0; i < 1000; ++i) {
    gui().CloseWindow(&openBox());
    gui().CloseWindow(gui().OpenWindow<WindowEmotes>());
    auto* description = gui().OpenWindow<WindowCardDescription>();
    description->Set(*hand().list[i % 6]);
    gui().CloseWindow(description);
    if (i % 100 == 0) runFrame();
  }
  EXPECT_EQ(countObjects(gui()), objectsBefore);
}

// Card descriptions

TEST_F(HudTest, longPressOnACardShowsItsDescriptionUntilThatIsClosed) {
  startBattle();
  application.stage.press(placeOf(*hand().list[1]));
  wait(0.4);
  EXPECT_FALSE(gui().HasWindow<WindowCardDescription>()) << "a long press takes half a second";
  wait(1.5);
  auto* description = gui().GetWindow<WindowCardDescription>();
  ASSERT_TRUE(description);
  EXPECT_TRUE(description->openingComplete);
  application.stage.release({0, 0});
  wait(0.1);
  const runtime::Point closeDescriptionButton{640, 582};
  tap(closeDescriptionButton);
  wait(0.5);
  EXPECT_FALSE(gui().HasWindow<WindowCardDescription>());
}

TEST_F(HudTest, longPressOnAUnitShowsItsRuleBesideTheFinger) {
  startBattle();
  application.stage.move({900, 700});  // where the mouse rests
  const int finger = 1;
  const CardCell& cell = *game().scene.unitCells[1];  // in the middle of the first row
  const runtime::Point place = placeOf(cell);
  application.stage.press(place, finger);  // a tap, which plays the selected unit
  wait(0.4);
  application.stage.release(place, finger);
  wait(1);
  ASSERT_TRUE(cell.childCard);

  // The tooltip is the first view in the windows' layer, which is in front of all others.
  const auto& windowsLayer = dynamic_cast<const runtime::Container&>(gui().childAt(gui().numChildren() - 1));
  const auto& tooltip = dynamic_cast<const UITooltip&>(windowsLayer.childAt(0));
  application.stage.press(place, finger);
  wait(0.7);
  EXPECT_EQ(tooltip.target, cell.childCard);
  const runtime::Rectangle shown = tooltip.globalBounds();
  EXPECT_FALSE(shown.intersects(cell.globalBounds()));
  EXPECT_GE(shown.x, game().scene.freeScreen.x) << "the tooltip shouldn't cover the hand";
  application.stage.release(place, finger);
  wait(0.2);
  EXPECT_FALSE(tooltip.visible);
}

// The log at the upper edge shows played cards and passes as small pictures.
TEST_F(HudTest, tappedCardsOfTheLogShowTheirDescription) {
  startBattle();
  const auto& cards = hand().list;
  gui().Log(*cards[0]);
  gui().Log(*cards[1]);
  const runtime::Point firstEntry{274, 50}, secondEntry{305, 50};
  wait(0.1);
  tap(secondEntry);
  wait(0.5);
  auto* description = gui().GetWindow<WindowCardLogDescription>();
  ASSERT_TRUE(description && description->currentSelected);
  EXPECT_EQ(description->currentSelected->cardInfo, cards[1]->cardInfo);
  EXPECT_FALSE(gui().HasAnyActiveWindow());

  // The pass replaces both entries of the log, which closes the open description.
  const int player = 0;
  gui().LogPass(player);
  wait(0.5);
  EXPECT_EQ(description->currentSelected, nullptr);
  EXPECT_EQ(gui().GetWindow<WindowCardLogDescription>(), description)
      << "the description should only be hidden";
  tap(firstEntry);  // now the pass, which a message box explains
  EXPECT_TRUE(gui().HasWindow<WindowPlask>()) << "the hidden description shouldn't take the tap";
}

// Emotes

// The opponent is a bot that poses as a player.
TEST_F(HudTest, playerSendsOneEmoteATurnAndUnknownOnesAreIgnored) {
  session.duelBotMode = true;
  startBattle("bossduel");
  const UIMessage &playersEmote = *gui().messages[0], &opponentsEmote = *gui().messages[1];
  sentCommands.clear();
  gui().OpenWindow<WindowEmotes>();
  wait(1.5);
  const runtime::Point firstEmote{420, 285}, openEmotesButton{790, 670};
  tap(firstEmote);
  EXPECT_THAT(sentCommands, ElementsAre("multiplayerpvp.chat"));
  EXPECT_TRUE(playersEmote.visible);
  wait(1);
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>());
  tap(openEmotesButton);
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>()) << "the button should be blocked until the next turn";

  log.clear();
  const int lastEmote = 5;
  for (const int unknown : {-1, lastEmote + 1}) game().mode->ServerNotify(bridge::Chat{unknown});
  EXPECT_FALSE(opponentsEmote.visible);
  EXPECT_EQ(log.size(), 2u) << "each unknown emote should be logged";
  game().mode->ServerNotify(bridge::Chat{lastEmote});
  EXPECT_TRUE(opponentsEmote.visible);
  wait(4);
  EXPECT_FALSE(opponentsEmote.visible);
}

}  // namespace
}  // namespace battle
