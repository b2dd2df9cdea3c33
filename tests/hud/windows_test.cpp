/*
 * Plays battles with simulated taps, long presses and the back key, and checks which windows open,
 * what they say, and which callbacks or commands follow. The fixtures derived from HudTest add
 * what one group of tests shares: recorded answers of message boxes, access to the tooltip, a
 * filled log, or a running duel. Session settings are made before the battle starts, and input is
 * followed by a wait wherever something has to appear or disappear first. Screen positions are
 * fixed points, so these tests depend on the layout of the interface.
 */
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/card_texts.h"
#include "battle/hud/emotes.h"
#include "battle/hud/taps.h"
#include "battle/hud/ui_card_loged.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_tooltip.h"
#include "battle/hud/window_card_description.h"
#include "battle/skills/skill.h"
#include "hud_fixture.h"
#include "runtime/keys.h"
#include "tests/shown.h"

namespace battle {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Both callbacks write to one list, so a single comparison checks their number and their order.
struct BoxTest : HudTest {
  // The calls of the box's callbacks. If the player answers yes, the box first reports that it has closed.
  std::vector<std::string> calls;  // "closed" and "confirmed"

  // Replaces any callbacks already in the settings, so tests can only observe a box through the
  // list. The returned reference must not be used once the box has closed, because the next frame
  // frees it.
  WindowPlask& openBox(WindowPlask::Settings settings) {
    settings.confirmCallback = [this] { calls.push_back("confirmed"); };
    settings.cancelCallback = [this] { calls.push_back("closed"); };
    return *gui().OpenWindow<WindowPlask>(std::move(settings));
  }
  // A question has the buttons yes and no.
  WindowPlask& openQuestion() { return openBox({.isInfoPlask = false}); }
  // A notice only has a close button.
  WindowPlask& openNotice(WindowPlask::Settings settings) {
    // Set here so that a caller only names the settings that matter to its test.
    settings.isInfoPlask = true;
    return openBox(std::move(settings));
  }
};

TEST_F(BoxTest, messageBoxCallsBackOnceAndCloses) {
  startBattle();
  struct Case {
    runtime::Point tappedButton;
    std::vector<std::string> expectedCalls;
  };
  // Only the first element names Case: the list's type is deduced from it, and the second element
  // is converted to that type.
  for (const auto& [tappedButton, expectedCalls] :
       {Case{yesButton, {"closed", "confirmed"}}, {noButton, {"closed"}}}) {
    openQuestion();
    // A box ignores taps while it appears, as messageBoxCanCloseAfterATimeout checks after 0.4
    // seconds. A shorter wait could lose both taps.
    wait(1.5);
    tap(tappedButton);
    // Imitates a double tap, which must not add a second answer.
    tap(tappedButton);
    EXPECT_EQ(calls, expectedCalls);

    wait(1);
    EXPECT_FALSE(gui().HasWindow<WindowPlask>());
    EXPECT_EQ(calls, expectedCalls) << "the box shouldn't call back again when it has disappeared";
    // Both cases share the fixture. Without this, the second case would compare "closed",
    // "confirmed", "closed" with the single "closed" that it expects.
    calls.clear();
  }
}

TEST_F(BoxTest, questionStaysOpenIfThePlayerTapsBesideItsButtons) {
  startBattle();
  WindowPlask& question = openQuestion();
  wait(1.5);
  const runtime::Point betweenYesAndNo{640, 550};
  tap(betweenYesAndNo);
  // An answered box disappears within a second, so this wait would reveal one that is closing.
  wait(1);
  EXPECT_TRUE(gui().HasWindow<WindowPlask>());

  gui().CloseWindow(&question);
  EXPECT_THAT(calls, IsEmpty()) << "the box should only call back if the player closes it";
}

// A box appears large and almost transparent.
TEST_F(BoxTest, messageBoxShrinksAndBecomesOpaque) {
  startBattle();
  const WindowPlask& question = openQuestion();
  wait(1.5);
  // The panel is reached through whatever lies at the position of the yes button: its parent is
  // the object that is scaled and faded.
  const runtime::DisplayObject* yes = Taps::FindIn(question, yesButton);
  ASSERT_TRUE(yes);
  const runtime::DisplayObject& panel = *yes->parent();
  // Compared without a tolerance, so the animation has to end at exactly 1 and not merely close to
  // it.
  EXPECT_EQ(panel.scaleX, 1);
  EXPECT_EQ(panel.alpha, 1);
}

// The result of a battle is such a box.
TEST_F(BoxTest, messageBoxCanCloseAfterATimeout) {
  startBattle();
  openNotice({.useAutoclosing = true});
  wait(0.4);
  tap(closeButton);
  EXPECT_THAT(calls, IsEmpty()) << "the player may still be tapping the board";
  // About 0.4 + 4.5 = 4.9 seconds after opening, the timeout can't be over yet. The next check, at
  // about 7.9 seconds, leaves up to 2.9 seconds for the box to appear.
  wait(4.5);  // the timeout of 5 seconds only begins when the box has appeared
  EXPECT_THAT(calls, IsEmpty());
  wait(3);
  EXPECT_THAT(calls, ElementsAre("closed"));
}

TEST_F(BoxTest, messageBoxCanDelayItsButtons) {
  startBattle();
  openNotice({.buttonsBlockDelay = 4000});  // milliseconds
  wait(3.8);
  tap(closeButton);
  EXPECT_THAT(calls, IsEmpty());
  // 3.8 + 0.2 makes 4 seconds since opening, so the delay has to include the time in which the box
  // appears, unlike the timeout for closing.
  wait(0.2);
  tap(closeButton);
  EXPECT_THAT(calls, ElementsAre("closed"));
}

TEST_F(BoxTest, lowerMessageBoxIsHiddenUntilTheUpperOneCloses) {
  startBattle();
  WindowPlask& question = openQuestion();
  // The notice shows no button for 10,000 ms, so it doesn't take the taps itself.
  WindowPlask& notice = openNotice({.buttonsBlockDelay = 10'000});
  wait(1.5);
  EXPECT_FALSE(question.visible);
  // Both boxes write to the same list, so an empty list shows that neither the question nor the
  // notice has answered.
  tap(yesButton);
  tap(noButton);
  EXPECT_THAT(calls, IsEmpty()) << "the hidden question shouldn't take taps";

  // Closing a box from code adds no call, so the list below holds only the question's answer.
  gui().CloseWindow(&notice);
  EXPECT_TRUE(question.visible);
  // There is no wait before this tap: the question has to react as soon as it is visible again.
  tap(yesButton);
  EXPECT_THAT(calls, ElementsAre("closed", "confirmed"));
}

TEST_F(BoxTest, messageBoxClosesTheEmoteWindowButNotTheToolBar) {
  startBattle();
  gui().OpenWindow<WindowEmotes>();
  EXPECT_TRUE(gui().HasAnyActiveWindow());

  openQuestion();
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>());
  // The tool bar is a window by type too, so closing all windows for the box would remove it as
  // well.
  EXPECT_TRUE(gui().HasWindow<WindowTools>());
}

// The game remembers what the player has touched. Here, a message box closes the emote window while a finger
// is still on it.
TEST_F(BoxTest, touchedWindowIsForgottenWhenItCloses) {
  startBattle();
  gui().OpenWindow<WindowEmotes>();
  wait(0.1);
  const runtime::Point onEmoteWindow{100, 600};
  // The finger isn't lifted in this test, so the emote window is still being touched when it
  // closes.
  application.stage.press(onEmoteWindow);
  wait(0.1);
  // Without this check, the test would also pass if the press had hit nothing.
  ASSERT_NE(game().scene.lastClickedEntity, nullptr);

  openQuestion();  // closes the emote window
  EXPECT_EQ(game().scene.lastClickedEntity, nullptr) << "a pointer to the closed window would be invalid";
}

// Counts the object and everything that it contains.
int countObjects(const runtime::DisplayObject& object) {
  int count = 1;
  if (const auto* container = dynamic_cast<const runtime::Container*>(&object)) {
    // A leaf counts as 1, so a container with two leaves gives 1 + 1 + 1 = 3.
    for (const auto& child : container->children()) count += countObjects(*child);
  }
  return count;
}

TEST_F(BoxTest, closedWindowsAreFreedWithTheirButtons) {
  startBattle();
  WindowPlask& question = openQuestion();
  wait(1.5);
  // Weak pointers observe the objects without keeping them alive.
  const std::weak_ptr<runtime::DisplayObject> window = question.weak_from_this();
  const std::weak_ptr<runtime::DisplayObject> button = Taps::FindIn(question, yesButton)->weak_from_this();
  // A weak pointer that was empty from the start would count as expired too, and make the last
  // check meaningless.
  EXPECT_FALSE(button.expired());

  gui().CloseWindow(&question);
  // Closing only takes the window out of the interface; it is freed in a frame.
  runFrame();
  EXPECT_TRUE(window.expired());
  EXPECT_TRUE(button.expired());
}

TEST_F(BoxTest, closedWindowsLeaveNothingInTheInterface) {
  startBattle();
  const int objectsBefore = countObjects(gui());
  for (int i = 0; i < 1000; ++i) {
    gui().CloseWindow(&openQuestion());
    gui().CloseWindow(gui().OpenWindow<WindowEmotes>());
    auto* description = gui().OpenWindow<WindowCardDescription>();
    // Cycles through the first six cards, so the hand must hold at least six.
    description->Set(*hand().list()[i % 6]);
    gui().CloseWindow(description);
    // Runs for i = 0, 100, ..., 900. No frame follows the last 99 rounds, so the final count also
    // requires that a closed window leaves the interface at once, before it is freed.
    if (i % 100 == 0) runFrame();  // frees the closed windows
  }
  EXPECT_EQ(countObjects(gui()), objectsBefore);
}

// Card descriptions

TEST_F(HudTest, longPressOnACardShowsItsDescriptionUntilThatIsClosed) {
  startBattle();
  const runtime::Point card = placeOf(*hand().list()[1]);
  application.stage.press(card);
  wait(0.4);
  EXPECT_FALSE(gui().HasWindow<WindowCardDescription>()) << "a long press takes half a second";
  // The finger has now been down for 0.4 + 1.5 = 1.9 seconds, enough for the long press and for
  // the description to open completely.
  wait(1.5);
  const auto* description = gui().GetWindow<WindowCardDescription>();
  ASSERT_TRUE(description);
  EXPECT_TRUE(description->openingComplete);

  application.stage.release(card);
  wait(0.5);
  EXPECT_TRUE(gui().HasWindow<WindowCardDescription>()) << "it should stay when the finger is lifted";
  const runtime::Point closeDescriptionButton{640, 582};
  tap(closeDescriptionButton);
  wait(0.5);
  EXPECT_FALSE(gui().HasWindow<WindowCardDescription>());
}

TEST_F(HudTest, opponentsHandStaysSecretDuringALongPress) {
  startBattle();
  // Longer than the 1.9 seconds after which the player's own card shows its description, so a
  // short press can't be the reason that nothing opens.
  hold(placeOf(*enemyHand().list()[1]), /*seconds=*/2);
  EXPECT_FALSE(gui().HasWindow<WindowCardDescription>());
}

TEST_F(HudTest, skillIsDescribedInThePlayersLanguageIfItIsActive) {
  // The session shares its database through a pointer, so the skill is changed in a copy and the
  // original stays as it was.
  auto cards = std::make_shared<bridge::CardDatabase>(*session.cardDatabase);
  bridge::UnitEntry& unit = cards->units.front();
  // Russian comes first, then English. Both are in lower case here, while the expected texts are
  // in upper case, so the conversion has to handle Cyrillic letters as well.
  unit.skillText = {"щит", "shield"};
  session.cardDatabase = cards;
  const struct {
    const char *language, *activeSkill, *lockedSkill;
  } cases[] = {{"en", "SHIELD", "SPECIAL SKILL LOCKED"}, {"ru", "ЩИТ", "СПЕЦУМЕНИЕ НЕ ИЗУЧЕНО"}};
  for (const auto& [language, activeSkill, lockedSkill] : cases) {
    session.language = language;
    startBattle();
    const CardInfo& card = *game().cards.find(unit.id);
    EXPECT_EQ(textsOf(game(), card, /*isSkilled=*/true).rule, activeSkill);
    EXPECT_EQ(textsOf(game(), card, /*isSkilled=*/false).rule, lockedSkill);
    closeBattle();
  }
}

struct TooltipTest : HudTest {
  // The first view in the windows' layer, which is in front of all others
  const UITooltip& tooltip() {
    // Relies on the windows' layer being the last child of the interface. If the order changes,
    // the casts to references throw instead of returning a wrong object.
    const auto& windowsLayer =
        dynamic_cast<const runtime::Container&>(gui().childAt(gui().numChildren() - 1));
    return dynamic_cast<const UITooltip&>(windowsLayer.childAt(0));
  }
};

TEST_F(TooltipTest, longPressOnAUnitShowsItsRuleBesideIt) {
  startBattle();
  application.stage.move({900, 700});  // the mouse rests far from the unit, which mustn't matter
  const int finger = 1;
  const CardCell& cell = *game().scene.unitCells[1];  // in the middle of the first row
  application.stage.press(placeOf(cell), finger);     // a tap, which plays the selected unit
  wait(0.4);
  application.stage.release(placeOf(cell), finger);
  wait(1);
  ASSERT_TRUE(cell.childCard);

  // The first press was released after 0.4 seconds and counted as a tap. This one lasts 0.7
  // seconds, longer than the half second that makes a long press.
  application.stage.press(placeOf(cell), finger);
  wait(0.7);
  EXPECT_EQ(tooltip().target(), cell.childCard);
  const runtime::Rectangle shown = tooltip().globalBounds();
  EXPECT_FALSE(shown.intersects(cell.globalBounds())) << "the tooltip shouldn't cover the unit";
  const double rightEdgeOfHand = game().scene.freeScreen.x;
  EXPECT_GE(shown.x, rightEdgeOfHand) << "the tooltip shouldn't cover the hand";

  application.stage.release(placeOf(cell), finger);
  wait(0.2);
  EXPECT_FALSE(tooltip().visible);
}

TEST_F(TooltipTest, unitShowsItsWeaponAndWhatWeakensIt) {
  startBattle("pvp");
  const CardCell& cell = *game().scene.unitCells[0];
  tap(cell);  // plays the selected unit
  wait(1);
  auto& unit = dynamic_cast<CardObjectUnit&>(*cell.childCard);
  // The weapon's power and the debuff have different values, 1 and 3, so the number in the text
  // can't be the weapon's power.
  unit.equipment.EquipWeapon(*game().cards.find("w_red_cleaver"), /*power=*/1);
  unit.debuffs.Debuff(/*value=*/3, "water", {});
  wait(2);

  gui().ShowTooltip(&unit);
  EXPECT_THAT(textsIn(tooltip()), HasSubstr("AFFECTED BY CLEAVER\n"));
  EXPECT_THAT(textsIn(tooltip()), HasSubstr("WEAKENED BY 3"));
  const runtime::TexturePtr signOfWeapon = game().cardTexture(CardInfo::ID_FIGHTER, "card_armed");
  EXPECT_TRUE(findImage(signOfWeapon, unit));

  unit.equipment.RemoveWeapon();
  // No frame runs after the removal, so the sign has to vanish immediately.
  EXPECT_FALSE(findImage(signOfWeapon, unit));
}

TEST_F(TooltipTest, unitSaysWhetherItsSkillIsUsedUp) {
  // Gives every unit in the hand an active skill, whichever one the tap plays.
  session.my_skilled_units = session.my_hand;
  startBattle();
  const CardCell& cell = *game().scene.unitCells[0];
  tap(cell);  // plays the selected unit
  wait(1);
  auto& unit = dynamic_cast<CardObjectUnit&>(*cell.childCard);

  unit.SkillContainerVisibility(false);  // as for a beaten mech, which will still shoot
  gui().ShowTooltip(&unit);
  // The colon matters: "SPECIAL SKILL:" doesn't occur in "SPECIAL SKILL, ALREADY USED:", so the
  // two checks can't be confused.
  EXPECT_THAT(textsIn(tooltip()), HasSubstr("SPECIAL SKILL:\n"));
  gui().HideTooltip();
  wait(0.2);

  unit.skill->Clear();
  gui().ShowTooltip(&unit);
  EXPECT_THAT(textsIn(tooltip()), HasSubstr("SPECIAL SKILL, ALREADY USED:\n"));
}

// The log at the upper edge shows played cards and passes as small pictures. There is only room for two.
struct LogTest : HudTest {
  static constexpr runtime::Point firstEntry{274, 50}, secondEntry{305, 50};
  // Adds the first two cards of the hand to the log, and taps the second one.
  void logTwoCardsAndTapTheSecond() {
    gui().turnLog.Add(*hand().list()[0]);
    gui().turnLog.Add(*hand().list()[1]);
    wait(0.1);
    tap(secondEntry);
    wait(0.5);
  }
};

TEST_F(LogTest, tappedCardOfTheLogShowsItsDescription) {
  startBattle();
  logTwoCardsAndTapTheSecond();
  const auto* description = gui().GetWindow<WindowCardLogDescription>();
  ASSERT_TRUE(description && description->currentSelected);
  EXPECT_EQ(description->currentSelected->cardInfo, hand().list()[1]->cardInfo);
  EXPECT_FALSE(gui().HasAnyActiveWindow())
      << "an active window would keep the player from looking at other cards";
}

TEST_F(LogTest, descriptionIsHiddenWhenItsCardLeavesTheLog) {
  startBattle();
  logTwoCardsAndTapTheSecond();
  const auto* description = gui().GetWindow<WindowCardLogDescription>();
  ASSERT_TRUE(description && description->currentSelected);

  const int player = 0;
  // The two cards have filled the log, so the pass replaces both and becomes the first entry,
  // which is tapped below.
  gui().turnLog.AddPass(player);  // a pass clears the log first if it is full
  wait(0.5);
  EXPECT_EQ(description->currentSelected, nullptr) << "no card should be described any more";
  EXPECT_EQ(gui().GetWindow<WindowCardLogDescription>(), description)
      << "it should only be hidden, not closed";

  tap(firstEntry);  // now the pass, which a message box explains
  EXPECT_TRUE(gui().HasWindow<WindowPlask>()) << "the hidden description shouldn't take the tap";
}

// A phone's back key, or Escape
TEST_F(LogTest, backKeyClosesDescriptionsAndEmotesBeforeItAsksWhetherToRetreat) {
  startBattle();
  const auto pressBackKey = [this] {
    application.stage.pressKey(runtime::keyBack);
    // Gives the window time to close, or the message box time to open, before the next check.
    wait(1);
  };
  hold(placeOf(*hand().list()[1]), /*seconds=*/1);
  ASSERT_TRUE(gui().HasWindow<WindowCardDescription>());
  pressBackKey();
  EXPECT_FALSE(gui().HasWindow<WindowCardDescription>());

  logTwoCardsAndTapTheSecond();
  const auto* logDescription = gui().GetWindow<WindowCardLogDescription>();
  ASSERT_TRUE(logDescription && logDescription->visible);
  pressBackKey();
  // This window is only hidden, so the pointer stays valid, and visibility is checked instead of
  // existence.
  EXPECT_FALSE(logDescription->visible);

  gui().OpenWindow<WindowEmotes>();
  pressBackKey();
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>());

  // Shows that the three earlier presses each closed something without also asking about a
  // retreat.
  EXPECT_EQ(numMessageBoxes(), 0);
  pressBackKey();
  EXPECT_EQ(numMessageBoxes(), 1) << "nothing covers the board any more";
}

TEST_F(LogTest, tappedPassOrSkippedTurnIsExplained) {
  startBattle();
  const int player = 0;
  const auto textOfBox = [this] { return textsIn(*gui().GetWindow<WindowPlask>()); };
  gui().turnLog.AddPass(player);
  tap(firstEntry);
  ASSERT_TRUE(gui().HasWindow<WindowPlask>());
  EXPECT_THAT(textOfBox(), HasSubstr("YOU CHOSE TO PASS YOUR TURN"));
  wait(1.5);
  tap(closeButton);
  // The first box has to be gone, or the check after the next tap could find it instead of the new
  // one.
  wait(1);

  gui().turnLog.AddSkippedTurn(player);
  // The pass still occupies the first place, since the log has room for two entries.
  tap(secondEntry);
  ASSERT_TRUE(gui().HasWindow<WindowPlask>());
  EXPECT_THAT(textOfBox(), HasSubstr("YOUR TIME IS UP"));
}

// Emotes

// A duel against a bot that poses as a player
struct EmoteTest : HudTest {
  // The battle already runs when a test's body begins, so session settings made there would come
  // too late for it.
  EmoteTest() {
    session.duelBotMode = true;
    startBattle("bossduel");
  }
  const UIMessage& playersEmote() { return *gui().side(0).message; }
  const UIMessage& opponentsEmote() { return *gui().side(1).message; }
};

TEST_F(EmoteTest, playerSendsOneEmoteATurn) {
  // Drops what the start of the battle may have sent, because the check below expects exactly one
  // command.
  sentCommands.clear();
  gui().OpenWindow<WindowEmotes>();
  wait(1.5);
  const runtime::Point firstEmote{420, 285}, openEmotesButton{790, 670};
  tap(firstEmote);
  EXPECT_THAT(sentCommands, ElementsAre("multiplayerpvp.chat"));
  EXPECT_TRUE(playersEmote().visible);
  EXPECT_TRUE(findImage(game().texture("smile_hello"), playersEmote()));
  wait(1);
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>());

  tap(openEmotesButton);
  // The window was found closed just before, so finding one here would mean that the button had
  // opened it again.
  EXPECT_FALSE(gui().HasWindow<WindowEmotes>()) << "the button should be blocked until the next turn";

  game().mode->Pass();
  wait(3);  // until the opponent's turn has begun
  // The button already works in the opponent's turn; it doesn't wait for the player's next one.
  tap(openEmotesButton);
  EXPECT_TRUE(gui().HasWindow<WindowEmotes>());
}

TEST_F(EmoteTest, unknownEmotesOfTheOpponentAreIgnored) {
  log.clear();
  const int lastEmote = 5;
  // Tries the numbers next to the valid range, -1 and 6. The last valid one, 5, is shown below, so
  // an upper limit that is off by one would fail here or there.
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
