#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/hud/emotes.h"
#include "battle/hud/hints.h"
#include "battle/hud/ui_card_loged.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_card_description.h"
#include "hud_fixture.h"

namespace battle {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct BoxTest : HudTest {
  // The calls of the box's callbacks. If the player answers yes, the box first reports that it has closed.
  std::vector<std::string> calls;  // "closed" and "confirmed"

  WindowPlask& openBox(WindowPlask::Settings settings) {
    settings.confirmCallback = [this] { calls.push_back("confirmed"); };
    settings.cancelCallback = [this] { calls.push_back("closed"); };
    return *gui().OpenWindow<WindowPlask>(std::move(settings));
  }
  WindowPlask& openQuestion() { return openBox({.isInfoPlask = false}); }  // with the buttons yes and no
};

TEST_F(BoxTest, messageBoxCallsBackOnceAndCloses) {
  startBattle();
  struct Case {
    runtime::Point tappedButton;
    std::vector<std::string> expectedCalls;
  };
  for (const auto& [tappedButton, expectedCalls] : {Case{yesButton, {"closed", "confirmed"}},
                                                    {noButton, {"closed"}},
                                                    {closeButton, {}}}) {  // a question doesn't have it
    WindowPlask& question = openQuestion();
    wait(1.5);
    tap(tappedButton);
    tap(tappedButton);
    EXPECT_EQ(calls, expectedCalls);

    wait(1);
    const bool staysOpen = expectedCalls.empty();
    EXPECT_EQ(gui().HasWindow<WindowPlask>(), staysOpen);
    if (staysOpen) gui().CloseWindow(&question);
    EXPECT_EQ(calls, expectedCalls) << "closing the box from outside shouldn't call back";
    calls.clear();
  }
}

TEST_F(BoxTest, messageBoxCanCloseAfterATimeout) {
  startBattle();
  openBox({.isInfoPlask = true, .useAutoclosing = true});
  wait(5);  // the timeout of 5 seconds only begins when the box has appeared
  EXPECT_THAT(calls, IsEmpty());
  wait(3);
  EXPECT_THAT(calls, ElementsAre("closed"));
}

TEST_F(BoxTest, messageBoxCanDelayItsButtons) {
  startBattle();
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
  WindowPlask& question = openQuestion();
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
  const runtime::Point onEmoteWindow{100, 600};
  application.stage.press(onEmoteWindow);  // the finger is still down when the box opens
  wait(0.1);
  ASSERT_NE(game().scene.lastClickedEntity, nullptr) << "the window should have been touched";

  openQuestion();
  EXPECT_EQ(game().scene.lastClickedEntity, nullptr) << "the touched window should be gone";
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>());
  EXPECT_TRUE(gui().HasWindow<WindowTools>());
}

// Counts the object and everything that it contains.
int countObjects(const runtime::DisplayObject& object) {
  int count = 1;
  if (const auto* container = dynamic_cast<const runtime::Container*>(&object)) {
    for (const auto& child : container->children()) count += countObjects(*child);
  }
  return count;
}

TEST_F(BoxTest, closedWindowsAreFreed) {
  startBattle();
  WindowPlask& box = openQuestion();
  const auto& panel = static_cast<const runtime::Container&>(*box.children().back());
  const auto buttonOfBox = panel.children().back()->weak_from_this();
  EXPECT_FALSE(buttonOfBox.expired());

  gui().CloseWindow(&box);
  runFrame();
  EXPECT_TRUE(buttonOfBox.expired()) << "a closed window should be freed, not only hidden";
}

TEST_F(BoxTest, closedWindowsLeaveNothingInTheInterface) {
  startBattle();
  const int objectsBefore = countObjects(gui());
  for (int i = 0; i < 1000; ++i) {
    gui().CloseWindow(&openQuestion());
    gui().CloseWindow(gui().OpenWindow<WindowEmotes>());
    auto* description = gui().OpenWindow<WindowCardDescription>();
    description->Set(*hand().list[i % 6]);  // the hand has six cards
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
  const auto* description = gui().GetWindow<WindowCardDescription>();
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
  application.stage.move({900, 700});                 // where the mouse rests
  const CardCell& cell = *game().scene.unitCells[1];  // in the middle of the first row
  const runtime::Point place = placeOf(cell);

  // A tap plays the selected unit.
  const int finger = 1;
  application.stage.press(place, finger);
  wait(0.4);
  application.stage.release(place, finger);
  wait(1);
  ASSERT_TRUE(cell.childCard);

  // The tooltip is the first view in the windows' layer, which is in front of all others.
  const auto& windowsLayer = dynamic_cast<const runtime::Container&>(gui().childAt(gui().numChildren() - 1));
  const auto& tooltip = dynamic_cast<const UITooltip&>(windowsLayer.childAt(0));

  // A long press on the unit opens the tooltip.
  application.stage.press(place, finger);
  wait(0.7);
  EXPECT_EQ(tooltip.target, cell.childCard);
  const runtime::Rectangle shown = tooltip.globalBounds();
  EXPECT_FALSE(shown.intersects(cell.globalBounds())) << "the tooltip shouldn't cover the unit";
  EXPECT_GE(shown.x, game().scene.freeScreen.x) << "the tooltip shouldn't cover the hand";

  application.stage.release(place, finger);
  wait(0.2);
  EXPECT_FALSE(tooltip.visible);
}

// The log at the upper edge shows played cards and passes as small pictures.
TEST_F(HudTest, tappedCardsOfTheLogShowTheirDescription) {
  startBattle();
  const CardObject &firstCard = *hand().list[0], &secondCard = *hand().list[1];
  gui().Log(firstCard);
  gui().Log(secondCard);
  const runtime::Point firstEntry{274, 50}, secondEntry{305, 50};
  wait(0.1);

  tap(secondEntry);
  wait(0.5);
  auto* description = gui().GetWindow<WindowCardLogDescription>();
  ASSERT_TRUE(description && description->currentSelected);
  EXPECT_EQ(description->currentSelected->cardInfo, secondCard.cardInfo);
  EXPECT_FALSE(gui().HasAnyActiveWindow()) << "a description from the log doesn't count as an active window";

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

// A duel against a bot that poses as a player
struct EmoteTest : HudTest {
  EmoteTest() {
    session.duelBotMode = true;
    startBattle("bossduel");
  }
  const UIMessage& playersEmote() { return *gui().messages[0]; }
  const UIMessage& opponentsEmote() { return *gui().messages[1]; }
};

TEST_F(EmoteTest, playerSendsOneEmoteATurn) {
  sentCommands.clear();
  gui().OpenWindow<WindowEmotes>();
  wait(1.5);
  const runtime::Point firstEmote{420, 285}, openEmotesButton{790, 670};
  tap(firstEmote);
  EXPECT_THAT(sentCommands, ElementsAre("multiplayerpvp.chat"));
  EXPECT_TRUE(playersEmote().visible);
  wait(1);
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>());

  tap(openEmotesButton);
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>()) << "the button should be blocked until the next turn";
}

TEST_F(EmoteTest, unknownEmotesOfTheOpponentAreIgnored) {
  log.clear();
  const int lastEmote = 5;
  for (const int unknown : {-1, lastEmote + 1}) game().mode->ServerNotify(bridge::Chat{unknown});
  EXPECT_FALSE(opponentsEmote().visible);
  EXPECT_EQ(log.size(), 2u) << "each unknown emote should be logged";

  game().mode->ServerNotify(bridge::Chat{lastEmote});
  EXPECT_TRUE(opponentsEmote().visible);
  wait(4);
  EXPECT_FALSE(opponentsEmote().visible) << "the emote should disappear after some seconds";
}

}  // namespace
}  // namespace battle
