// Single dialogs, and what all screens have in common.
#include <nlohmann/json.hpp>

#include "gui_fixture.h"
#include "lobby/data/duel_results.h"
#include "lobby/dialogs/card_placeholder.h"
#include "lobby/dialogs/dialog_change_name.h"
#include "lobby/dialogs/dialog_chat.h"
#include "lobby/dialogs/dialog_chestkeys.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/modal_dialogs.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/server_variables.h"
#include "lobby/screens/screen.h"

namespace {

using namespace lobby;

// GoogleTest constructs a new fixture for each test, so a dialog that one test has filled can't
// show its contents in another. `gui` comes from the base class, which is constructed before
// `dialogs`.
struct Dialogs : GuiFixture {
  ModalDialogs dialogs{gui};
};

TEST_F(Dialogs, DialogsAreCreatedOnceWhenFirstRequested) {
  // Both variables and results have to be references here, because the test compares addresses. A
  // copy would differ from the dialog even if `get` returned the same object twice.
  const auto& notice = dialogs.get<Dialog_NoticeMsgBox>();
  EXPECT_EQ(&notice, &dialogs.get<Dialog_NoticeMsgBox>());
  EXPECT_NE(&notice, &dialogs.get<Dialog_DefaultMsgBox>());
}

TEST_F(Dialogs, MessagesOfAnyLengthAreCentered) {
  auto& box = dialogs.get<Dialog_ConfirmationMsgBox>();
  const TextField& message = box.textField("lbl_message");
  // The middle is taken before the first `fillup`, while the field still has the place that the
  // layout gave it. Taken later, it would already depend on the text.
  const double middle = message.y + message.height() / 2;
  constexpr double marginOfTextField = 4;  // doesn't count for the middle
  // The same box is filled three times. A position derived from the previous text, rather than
  // from the original middle, would drift from case to case.
  for (const char* text : {"One line", "Two\nlines", "1\n2\n3\n4\n5\n6\n7\n8\n9\n10"}) {
    box.fillup("TITLE", text);
    const double textHeight = message.textSize().y;
    // The text begins at the top of the field, so only its own height counts. A text 20 high needs
    // a field 24 high, which begins 10 above the middle, not 12.
    EXPECT_DOUBLE_EQ(message.y + textHeight / 2, middle);
    EXPECT_DOUBLE_EQ(message.height(), textHeight + marginOfTextField);
  }
}

TEST_F(Dialogs, MessageBoxGrowsWithItsText) {
  auto& box = dialogs.get<Dialog_ConfirmationMsgBox>();
  // The cast to a reference throws `std::bad_cast` if the pad isn't a `Panel`, so the test can't
  // go on with a wrong object. As a reference, it also gives the new size after each `fillup`.
  const auto& background = dynamic_cast<const Panel&>(box.displayObject("wg_pad"));
  const auto heightOfBoxFor = [&](const char* text) {
    box.fillup("TITLE", text);
    return background.size().y;
  };
  const double oneLine = heightOfBoxFor("One line");
  const double twoLines = heightOfBoxFor("Two\nlines");
  const double tenLines = heightOfBoxFor("1\n2\n3\n4\n5\n6\n7\n8\n9\n10");
  EXPECT_GE(twoLines, oneLine) << "short texts may need the same height";
  EXPECT_GT(tenLines, twoLines);
}

TEST_F(Dialogs, ConfirmationHasADefaultTitle) {
  auto& box = dialogs.get<Dialog_ConfirmationMsgBox>();
  const TextField& title = box.textField("wg_title_bar.lbl_title");
  box.fillup("TITLE", "Really?");
  EXPECT_EQ(title.text(), "TITLE");
  // The box still shows "TITLE" from the call before. So this also proves that an omitted title is
  // replaced by the default, and doesn't just leave the old one in place.
  box.fillup(/*title=*/{}, "Really?");
  EXPECT_EQ(title.text(), "CONFIRMATION");
}

TEST_F(Dialogs, OpponentSearchShowsItsDuration) {
  auto& search = dialogs.get<Dialog_LFGProgress>();
  search.startTimer();
  const struct {
    double secondsSinceStart;
    // Milliseconds come last, and larger units appear only when they are needed. 3725 seconds are
    // 1 hour, 2 minutes and 5 seconds. 90000 are 86400 + 3600, which is 1 day and 1 hour, and the
    // day has no leading zero. The fractions .25 and .5 are exact in binary, so no rounding can
    // change the milliseconds.
    const char* expectedText;
  } cases[] = {{5.25, "05:250"}, {65.5, "01:05:500"}, {3725, "01:02:05:000"}, {90000, "1:01:00:00:000"}};
  for (const auto& [secondsSinceStart, expectedText] : cases) {
    // This sets the time rather than adding to it, so each case is independent of those before it.
    // The text is only compared after `update`, which brings it up to date.
    loop.clock.setGametime(secondsSinceStart);  // the search began at 0
    search.update();
    EXPECT_EQ(search.textField("lbl_timer").text(), expectedText);
  }
}

TEST_F(Dialogs, ArenaSearchCantBeCancelledFor15Seconds) {
  auto& search = dialogs.get<Dialog_ArenaLFGProgress>();
  const auto captionOfCancelButton = [&] {
    search.update();
    const gui::Button& button = search.btn_cancel;
    // The state of the button is added to its caption, so a single comparison checks both.
    return button.enabled() ? button.text() : button.text() + " (disabled)";
  };
  search.startTimer();
  // The remaining time is rounded down to whole seconds. After 0.25 seconds, 14.75 are left, shown
  // as 00:14. After 14.75 seconds, 0.25 are left, shown as 00:00 with the button still disabled.
  // Only at exactly 15 seconds can the player cancel.
  EXPECT_EQ(captionOfCancelButton(), "00:15 (disabled)");
  advanceGameClock(0.25s);
  EXPECT_EQ(captionOfCancelButton(), "00:14 (disabled)");
  advanceGameClock(14.5s);
  EXPECT_EQ(captionOfCancelButton(), "00:00 (disabled)");
  advanceGameClock(0.25s);
  EXPECT_EQ(captionOfCancelButton(), "CANCEL");
}

TEST_F(Dialogs, ProcessDialogShowsWaitingOrFailure) {
  auto& process = dialogs.get<Dialog_Process>();
  const TextField& title = process.textField("wg_title_bar.lbl_title");
  const TextField& requestToWait = process.textField("lbl_message");
  const TextField& error = process.textField("lbl_error");
  // The same four checks are used for the new dialog and for one that is opened again, so both
  // have to look alike.
  const auto expectWaiting = [&] {
    EXPECT_EQ(title.text(), "WAITING");
    EXPECT_TRUE(requestToWait.visible);
    EXPECT_FALSE(error.visible);
    EXPECT_FALSE(process.btn_close.visible);
  };
  // Nothing has been called on the dialog yet, so waiting is also the state in which it is
  // created.
  expectWaiting();

  process.onFailure(/*refused=*/false);
  EXPECT_EQ(title.text(), "FAILURE");
  EXPECT_FALSE(requestToWait.visible);
  EXPECT_TRUE(error.visible);
  EXPECT_TRUE(process.btn_close.visible);

  // Since `get` hands out the same dialog again, the failure of one request would still be visible
  // during the next if `onShow` didn't restore all four properties.
  process.onShow();  // the dialog is opened for another request
  expectWaiting();
}

TEST_F(Dialogs, InvalidCharactersInANameAreRejectedAndTheRuleIsHighlighted) {
  auto& dialog = dialogs.get<Dialog_ChangeName>();
  // `stage.type` names no text field, so the text goes to the one that has the focus. That's why
  // the dialog joins the stage and its field takes the focus before anything is typed.
  application.stage.addChild(dialog.shared_from_this());
  dialog.lbl_name.takeFocus();
  const TextField& rule = dialog.textField("lbl_caution");
  // This is a copy, since the colour in the style of the rule changes while the highlight lasts.
  const runtime::Rgb usualColor = rule.style().color;
  const auto type = [&](const char* text) {
    application.stage.type(text);
    runFrame();
    // The checks after `type` happen 0.2 seconds after the input, well within the half second. For
    // valid text, the usual colour at that moment means that no highlight was started.
    runGameTasksAfter(0.2s);  // a highlight lasts for half a second
  };

  type("Ann");
  EXPECT_EQ(dialog.lbl_name.text(), "Ann");
  EXPECT_EQ(rule.style().color, usualColor);

  // The first text is a letter, but not a Latin one. The second begins with a valid letter, and
  // still the name must not become "Anna": a text with one invalid character is rejected as a
  // whole.
  for (const char* invalidText : {"ж", "a1"}) {
    type(invalidText);
    EXPECT_EQ(dialog.lbl_name.text(), "Ann") << "none of \"" << invalidText << "\" should be added";
    EXPECT_NE(rule.style().color, usualColor) << "the rule should be highlighted";
    // With the 0.2 seconds in `type`, 1.2 seconds have passed, so the highlight is over. The next
    // text then starts from the usual colour, and its own highlight can be recognized.
    runGameTasksAfter(1s);
    EXPECT_EQ(rule.style().color, usualColor) << "the highlight should have ended";
  }
}

TEST_F(Dialogs, RewardDialogShowsAnAmountOrGoldenCards) {
  auto& dialog = dialogs.get<Dialog_CollectedResources>();
  const TextField& amount = dialog.textField("lbl_amount");
  // All rewards are shown by the same dialog, so each call has to undo what the previous one
  // changed.
  const auto showReward = [&](const char* type, std::uint32_t gain) {
    dialog.fillup(/*title=*/{}, /*text=*/"", type, gain);
  };

  showReward("coins", 12345);
  EXPECT_TRUE(amount.visible);
  EXPECT_EQ(amount.text(), "12 345");
  EXPECT_EQ(dialog.btn_close.text(), "OK");

  showReward("specialcards", 3);
  EXPECT_FALSE(amount.visible) << "the picture of the golden cards shows their amount";
  EXPECT_EQ(dialog.textField("wg_specialcard_image.lbl_amount").text(), "3");
  EXPECT_EQ(dialog.btn_close.text(), "NEXT");

  // This comes after the cards on purpose: the amount has to reappear, and the caption has to
  // change back from "NEXT" to "OK".
  showReward("honor", 7);
  EXPECT_TRUE(amount.visible);
  EXPECT_EQ(amount.text(), "7");
  EXPECT_EQ(dialog.btn_close.text(), "OK");

  EXPECT_THROW(showReward("mud", 1), runtime::AssertionError) << "there is no such reward";
}

TEST_F(Dialogs, ChestOpensForExactlyAsManyKeysAsItCosts) {
  auto& dialog = dialogs.get<Dialog_Chestkeys>();
  // The price stays at 4, and only the number of keys varies. Three are one too few and four are
  // just enough, so the comparison has to include equality. The button also has to be enabled
  // again after the first call disabled it.
  const auto canBeOpenedWith = [&](std::uint32_t keys) {
    dialog.fillup(keys, /*speedup_price=*/4, /*friends_can_be_asked=*/false);
    return dialog.btn_yes.enabled();
  };
  EXPECT_FALSE(canBeOpenedWith(3));
  EXPECT_TRUE(canBeOpenedWith(4));
}

// With VIP, players gain 20% more rating by a victory, and lose 40% less by a defeat.
TEST_F(Dialogs, DuelResultsShowTheBetterRatingWithVip) {
  constexpr VipParams vip{.victory_rating_mod = 20, .defeat_rating_mod = 40};
  auto& dialog = dialogs.get<Dialog_DuelResults>();
  const auto ratingWithVip = [&](int ratingGain) {
    // The answer contains nothing but the rating, so `DuelResults` has to accept that other
    // entries are absent.
    const runtime::Record answer = {{"rating_gain", ratingGain}};
    dialog.fillup(DuelResults(answer), vip);
    return dialog.textField("wg_vip_reason.lbl_rating_value").text();
  };
  // 25 * 1.2 = 30, written with its plus sign. -15 * 0.6 = -9, so the second percentage makes a
  // loss smaller, although it's given as a positive number.
  EXPECT_EQ(ratingWithVip(25), "+30");
  EXPECT_EQ(ratingWithVip(-15), "-9");
}

TEST_F(Dialogs, DuelResultsOfferVipOnlyIfItWouldChangeThem) {
  struct Case {
    int rating, coins;
    bool isVipOffered;
  };
  // Only the first element names `Case`. The type of the list is deduced from it, and the plain
  // braces after it are converted. A loss of rating counts as a change just like a gain of coins,
  // while with two zeros there is nothing to improve.
  for (const auto& [rating, coins, isVipOffered] : {Case{0, 0, false}, {-15, 0, true}, {0, 40, true}}) {
    SCOPED_TRACE(testing::Message() << rating << " rating, " << coins << " coins");
    auto& dialog = dialogs.get<Dialog_DuelResults>();
    const runtime::Record answer = {{"rating_gain", rating}, {"softcurrency_gain", coins}};
    dialog.fillup(DuelResults(answer), VipParams{});
    EXPECT_EQ(dialog.btn_purchase_vip.visible, isVipOffered);
  }
}

TEST_F(Dialogs, CardPlaceholderCanBeRefilled) {
  ItemIcons icons(gui);
  const auto placeholder = std::make_shared<Symbol>(gui, "asset_mc_workshop_card");
  InventoryUnitCardSKU kind("c_blue_sprite");
  constexpr std::uint32_t water = 1, air = 3;
  // Both elements are shown by the same placeholder. In the second pass, the sign of water has to
  // disappear and the first icon has to be removed.
  for (const std::uint32_t element : {water, air}) {
    kind.element_type = element;
    fillupCardPlaceholder(*placeholder, icons, InventoryUnitCard(kind));
    EXPECT_EQ(placeholder->displayObject("wg_element_water").visible, element == water);
    EXPECT_EQ(placeholder->displayObject("wg_element_air").visible, element == air);

    const auto isIcon = [](const auto& child) { return child->name == "wg_icon"; };
    EXPECT_EQ(std::ranges::count_if(placeholder->children(), isIcon), 1)
        << "the new icon should replace the previous one";
    // Children are drawn in their order, later ones on top. A new icon that was simply appended
    // would cover the name, so it has to be inserted directly before it.
    const int icon = placeholder->childIndex(placeholder->displayObject("wg_icon"));
    const int name = placeholder->childIndex(placeholder->textField("lbl_cardname"));
    EXPECT_EQ(name, icon + 1) << "the card's name should be drawn over its icon";
  }
  EXPECT_EQ(placeholder->textField("lbl_cardlevel").text(), "Lvl. 1");
}

// The order of the base classes matters. `LayoutFolder` is constructed first, so `path` is ready
// when it's passed to `GuiFixture`.
struct Screens : LayoutFolder, GuiFixture {
  Screens() : GuiFixture("Linux", path) {}
};

TEST_F(Screens, BrokenLayoutIsLoggedAndTheProgramContinues) {
  ModalDialogs dialogs(gui);
  std::string logged;
  application.log.sink = [&](const std::string& line) { logged += line + "\n"; };
  // The unknown tag is on the second line of this text, which is why the expected message contains
  // ":2:". The file has to be written before the dialog is first requested.
  writeLayout("asset_dlg_lfg_progress", "<symbol size='9 9'>\n  <txt/>\n</symbol>");

  runtime::DelayedCalls calls(application.timers);
  calls.inNextTurn([&] { dialogs.get<Dialog_LFGProgress>(); });  // reads the broken layout
  // This call is queued behind the one that fails. Its text can only be at the end of the log if
  // the error was caught and reported before, and didn't stop the remaining calls.
  calls.inNextTurn([&] { logged += "and the next call"; });
  runFrames(2);
  EXPECT_THAT(logged, testing::HasSubstr("assets/layouts/asset_dlg_lfg_progress.xml:2: there is no <txt>"));
  EXPECT_THAT(logged, testing::EndsWith("and the next call"));
}

// The layout is made for a height of 720. It moves the middle of its controls to half of the display's
// height, and keeps the button at the bottom.
TEST_F(Screens, ControlsAdaptToTheHeightOfTheDisplay) {
  struct Shop : Screen {
    explicit Shop(Gui& gui) : Screen(gui, "shop") {}
    std::optional<std::string_view> title() const override { return "SHOP"; }
  };
  // The boxes cover 100 to 200 and 250 to 300. The button ends at 630 + 70 = 700, which leaves 20
  // below it at a height of 720. The layout has to exist before the screen is constructed from it.
  writeLayout("shop", R"(<symbol size="1280 720" center="0.5" bottom="btn_back">
      <box name="wg_pad" at="0 100" size="100 100"/><box name="wg_note" at="0 250" size="100 50"/>
      <button name="btn_back" style="red" at="20 630" size="240 70" text="BACK"/>
    </symbol>)");
  const auto shop = std::make_shared<Shop>(gui);
  const runtime::DisplayObject& upperBox = shop->displayObject("wg_pad");
  const runtime::DisplayObject& backButton = shop->displayObject("btn_back");

  // In the layout, the boxes extend from 100 to 300. So the upper one begins 100 above their middle, which is
  // moved to that of the display.
  shop->layoutControls(/*height=*/720);
  // This is 260 rather than the 100 of the layout: the boxes are moved even if the display has
  // exactly the height that the layout was made for.
  EXPECT_EQ(upperBox.y, 720 / 2 - 100);
  EXPECT_EQ(backButton.y, 630);

  // If hidden controls didn't count, the boxes would extend only from 100 to 200. Their middle
  // would be 150, and the upper box would be at 460 - 50 = 410 instead of 360.
  shop->displayObject("wg_note").visible = false;
  shop->layoutControls(/*height=*/920);
  EXPECT_EQ(upperBox.y, 920 / 2 - 100) << "hiding a control shouldn't move the others";
  EXPECT_EQ(backButton.y, 630 + 200);

  // Going back to the first height shows that positions are calculated from the layout each time.
  // If shifts were added up, the button would stay 200 too low.
  shop->layoutControls(/*height=*/720);
  EXPECT_EQ(upperBox.y, 720 / 2 - 100);
  EXPECT_EQ(backButton.y, 630);
}

// Returns the text field within `container` that shows this text, or null if there is none.
const TextField* findText(const runtime::Container& container, const std::string& wanted) {
  // The search goes into each child before it looks at the next one, so the first match in the
  // order of the children wins.
  for (const auto& child : container.children()) {
    const auto* text = dynamic_cast<const TextField*>(child.get());
    // The whole text has to be equal, including line breaks. A search for "23:58" doesn't find a
    // field that shows a date above this time. The pointer doesn't own the field, so it must not
    // be used after the field is gone.
    if (text && text->text() == wanted) return text;

    const auto* innerContainer = dynamic_cast<const runtime::Container*>(child.get());
    const TextField* found = innerContainer ? findText(*innerContainer, wanted) : nullptr;
    if (found) return found;
  }
  return nullptr;
}

// The chat's tab for all players
struct ChatView : Dialogs {
  const AllItemsDatabase items{bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json")};
  // This refers to a dialog of the base class's `dialogs`, which exists by the time the members of
  // this class are initialized.
  Dialog_Chat& chat = dialogs.get<Dialog_Chat>();

  ChatView() {
    application.stage.addChild(chat.shared_from_this());
    chat.fillup("me", items, {});
    // `receiveLine` sends its messages to this same tab.
    chat.setActiveTab(Dialog_Chat::CHAT_GLOBAL);
  }
  void receiveLine(const std::string& sender, const std::string& text) {
    constexpr int talk = 0, rank = 0;
    // The id is derived from the name, so lines with the same name come from the same player and
    // can share a block.
    const std::string senderId = "se@" + sender;
    // The time of a message is that of the device's clock. Tests that move this clock thereby
    // choose when a line was said.
    const double time = deviceClock->unixTime();
    chat.onNewMessage(Dialog_Chat::CHAT_GLOBAL,
                      ChatMessage({talk, senderId, sender, rank, time, text}, *deviceClock));
  }
  bool shows(const std::string& text) const { return findText(chat, text) != nullptr; }
};

// Lines of the same player share a block, which shows the time of the first one.
TEST_F(ChatView, ChatLinesShowWhenTheyWereSaid) {
  // All fields start at zero, which already means January for the month. Days count from 1, so the
  // day has to be set, and years count from 1900.
  std::tm newYear{};
  newYear.tm_year = 2027 - 1900;
  newYear.tm_mday = 1;
  newYear.tm_isdst = -1;                                   // `mktime` finds out whether it was summer time
  deviceClock->startedAt = std::mktime(&newYear) * 1000.;  // midnight in the time zone of this machine
  // `mktime` has filled in `tm_gmtoff`, so this must come after it. The value is in seconds, and
  // the offset in minutes: one hour east of UTC gives 3600 / 60 = 60.
  deviceClock->offset = newYear.tm_gmtoff / 60.;
  const auto passMinutes = [&](double minutes) { deviceClock->startedAt += minutes * 60000; };

  passMinutes(-2);
  receiveLine("Ann", "Two minutes left!");
  EXPECT_TRUE(shows("23:58"));
  passMinutes(3);
  receiveLine("Ann", "Happy new year!");
  // Once the day has changed, the block from the day before shows its date as well.
  EXPECT_TRUE(shows("12/31/26\n23:58"));
  EXPECT_TRUE(shows("00:01")) << "a new day needs a new block";
  passMinutes(10);
  receiveLine("Ann", "Who fights?");
  // It's 00:11 now, 10 minutes after the block began, and the line still joins it.
  EXPECT_TRUE(shows("Happy new year!\nWho fights?"));
  passMinutes(1);
  receiveLine("Ann", "Nobody?");
  // This line comes only one minute after the previous one, but the age of the block counts from
  // its first line, at 00:01. So a new block begins at 00:12.
  EXPECT_TRUE(shows("00:12")) << "11 minutes after the block's first line";
}

// After each new line, the chat scrolls down for some frames.
TEST_F(ChatView, ChatShowsItsNewestLineHoweverFastPlayersWrite) {
  const auto waitUntilItHasScrolled = [&] { runFrames(30); };
  // Each line has another sender, so none of them can share a block, and the chat fills up
  // quickly.
  for (int i = 0; i < 12; ++i) receiveLine("player" + std::to_string(i), "line");  // fills the chat
  waitUntilItHasScrolled();

  receiveLine("Ann", "first");
  runFrame();  // the chat is still scrolling when the next line arrives
  receiveLine("Ben", "newest");
  waitUntilItHasScrolled();

  // The pointer is used below, so the test has to stop here if the line is missing.
  const TextField* newestLine = findText(chat, "newest");
  ASSERT_TRUE(newestLine);
  const runtime::DisplayObject& background = chat.displayObject("wg_pad");
  // Both rectangles are measured in the coordinates of the chat. Otherwise their bottoms couldn't
  // be compared, since the line lies deeper within nested containers.
  const double bottomOfLine = newestLine->getBounds(&chat).bottom();
  const double bottomOfChat = background.getBounds(&chat).bottom();
  EXPECT_LE(bottomOfLine, bottomOfChat) << "the line is below the visible part";
}

}  // namespace
