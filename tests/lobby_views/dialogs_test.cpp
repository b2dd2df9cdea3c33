// Single dialogs, and what all screens have in common.
#include <nlohmann/json.hpp>

#include "gui_fixture.h"
#include "lobby/dialogs/card_placeholder.h"
#include "lobby/dialogs/dialog_change_name.h"
#include "lobby/dialogs/dialog_chat.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/modal_dialogs.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/screens/screen.h"

namespace {

using namespace lobby;

struct Dialogs : GuiFixture {
  ModalDialogs dialogs{gui};
};

TEST_F(Dialogs, DialogsAreCreatedOnceWhenFirstRequested) {
  const auto& notice = dialogs.get<Dialog_NoticeMsgBox>();
  EXPECT_EQ(&notice, &dialogs.get<Dialog_NoticeMsgBox>());
  EXPECT_NE(&notice, &dialogs.get<Dialog_DefaultMsgBox>());
}

TEST_F(Dialogs, MessagesOfAnyLengthAreCentered) {
  auto& box = dialogs.get<Dialog_ConfirmationMsgBox>();
  TextField& message = box.textField("lbl_message");
  const double middle = message.y + message.height() / 2;
  const auto& background = dynamic_cast<const Panel&>(box.displayObject("wg_pad"));
  constexpr double margin = 4;
  double previousHeight = 0;
  for (const char* text : {"One line", "Two\nlines", "1\n2\n3\n4\n5\n6\n7\n8\n9\n10"}) {
    box.fillup("TITLE", text);
    const double textHeight = message.textSize().y;
    EXPECT_DOUBLE_EQ(message.y + textHeight / 2, middle);
    EXPECT_DOUBLE_EQ(message.height(), textHeight + margin);
    EXPECT_GE(background.size().y, previousHeight) << "the box is as high as its text needs";
    previousHeight = background.size().y;
  }
  EXPECT_EQ(box.textField("wg_title_bar.lbl_title").text(), "TITLE");
  box.fillup({}, "Really?");
  EXPECT_EQ(box.textField("wg_title_bar.lbl_title").text(), "CONFIRMATION") << "the default title";
}

TEST_F(Dialogs, OpponentSearchShowsItsDuration) {
  auto& search = dialogs.get<Dialog_LFGProgress>();
  search.startTimer();
  double now = 0;
  const std::pair<double, const char*> times[] = {
      {5.25, "05:250"}, {65.5, "01:05:500"}, {3725, "01:02:05:000"}, {90000, "1:01:00:00:000"}};
  for (const auto& [seconds, text] : times) {
    advanceGameClock(Seconds(seconds - now));
    now = seconds;
    search.update();
    EXPECT_EQ(search.textField("lbl_timer").text(), text);
  }
}

TEST_F(Dialogs, ArenaSearchCantBeCancelledFor15Seconds) {
  auto& search = dialogs.get<Dialog_ArenaLFGProgress>();
  const auto caption = [&] {
    search.update();
    return search.btn_cancel.text() + (search.btn_cancel.enabled() ? "" : " (disabled)");
  };
  search.startTimer();
  EXPECT_EQ(caption(), "00:15 (disabled)");
  advanceGameClock(0.25s);
  EXPECT_EQ(caption(), "00:14 (disabled)");
  advanceGameClock(14.5s);
  EXPECT_EQ(caption(), "00:00 (disabled)");
  advanceGameClock(0.25s);
  EXPECT_EQ(caption(), "CANCEL");
}

TEST_F(Dialogs, ProcessDialogShowsWaitingOrFailure) {
  auto& process = dialogs.get<Dialog_Process>();
  // The title, whether the request to wait is shown, and whether the error and the button to close it are
  const auto shown = [&] {
    return std::tuple(process.textField("wg_title_bar.lbl_title").text(),
                      process.textField("lbl_message").visible,
                      process.textField("lbl_error").visible && process.btn_close.visible);
  };
  const std::tuple waiting("WAITING", true, false), failure("FAILURE", false, true);
  EXPECT_EQ(shown(), waiting);
  process.onFailure(/*refused=*/false);
  EXPECT_EQ(shown(), failure);
  process.onShow();
  EXPECT_EQ(shown(), waiting);
}

TEST_F(Dialogs, InvalidCharactersInANameAreRejectedAndTheRuleIsHighlighted) {
  auto& dialog = dialogs.get<Dialog_ChangeName>();
  application.stage.addChild(dialog.shared_from_this());
  dialog.lbl_name.takeFocus();
  const auto& caution = dialog.textField("lbl_caution");
  const runtime::Rgb usual = caution.style().color;
  const struct {
    const char* typed;
    bool isRejected;
  } cases[] = {{"Ann", false}, {"ж", true}, {"a1", true}};
  for (const auto& [typed, isRejected] : cases) {
    application.stage.type(typed);
    runFrame();
    runGameTasksAfter(0.2s);
    EXPECT_EQ(dialog.lbl_name.text(), "Ann");
    EXPECT_EQ(caution.style().color != usual, isRejected) << typed;
    runGameTasksAfter(1s);  // the highlight ends
  }
}

TEST_F(Dialogs, RewardDialogShowsAnAmountOrGoldenCards) {
  auto& income = dialogs.get<Dialog_CollectedResources>();
  const auto shown = [&](const char* type, std::uint32_t gain) {
    income.fillup({}, "", type, gain);
    return (income.textField("lbl_amount").visible
                ? income.textField("lbl_amount").text()
                : "x" + income.textField("wg_specialcard_image.lbl_amount").text()) +
           " " + income.btn_close.text();
  };
  EXPECT_EQ(shown("coins", 12345), "12 345 OK");
  EXPECT_EQ(shown("specialcards", 3), "x3 NEXT");
  EXPECT_EQ(shown("honor", 7), "7 OK");
  EXPECT_THROW(shown("mud", 1), runtime::AssertionError);
}

// The card's icon lies directly below the label with its name. It must replace that of the previous card.
TEST_F(Dialogs, CardPlaceholderCanBeRefilled) {
  ItemIcons icons(gui);
  const auto slot = std::make_shared<Symbol>(gui, "asset_mc_workshop_card");
  InventoryUnitCardSKU kind("c_blue_sprite");
  constexpr std::uint32_t water = 1, air = 3;
  for (const std::uint32_t element : {water, air}) {
    kind.element_type = element;
    fillupCardPlaceholder(*slot, icons, InventoryUnitCard(kind));
    EXPECT_EQ(slot->childAt(1).name, "wg_icon");
    EXPECT_NE(slot->childAt(2).name, "wg_icon") << "the slot contains two icons";
    EXPECT_EQ(slot->displayObject("wg_element_water").visible, element == water);
    EXPECT_EQ(slot->displayObject("wg_element_air").visible, element == air);
  }
  EXPECT_EQ(slot->textField("lbl_cardlevel").text(), "Lvl. 1");
}

struct Screens : LayoutFolder, GuiFixture {
  Screens() : GuiFixture("Linux", path) {}
};

TEST_F(Screens, BrokenLayoutIsLoggedAndTheProgramContinues) {
  ModalDialogs dialogs(gui);
  std::string logged;
  application.log.sink = [&](const std::string& line) { logged += line + "\n"; };
  writeLayout("asset_dlg_lfg_progress", "<symbol size='9 9'>\n  <txt/>\n</symbol>");
  runtime::DelayedCalls calls(application.timers);
  calls.inNextTurn([&] { dialogs.get<Dialog_LFGProgress>(); });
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
  writeLayout("shop", R"(<symbol size="1280 720" center="0.5" bottom="btn_back">
      <box name="wg_pad" at="0 100" size="100 100"/><box name="wg_note" at="0 250" size="100 50"/>
      <button name="btn_back" style="red" at="20 630" size="240 70" text="BACK"/>
    </symbol>)");
  const auto shop = std::make_shared<Shop>(gui);
  const auto positionsAt = [&](double height) {
    shop->layoutControls(height);
    return std::pair(shop->displayObject("wg_pad").y, shop->displayObject("btn_back").y);
  };
  // Both boxes together are 200 high, so the upper one begins 100 above the display's middle, 360 or 460.
  const std::pair at720(360. - 100, 630.), at920(460. - 100, 630. + 200);
  EXPECT_EQ(positionsAt(720), at720);
  shop->displayObject("wg_note").visible = false;
  EXPECT_EQ(positionsAt(920), at920) << "hiding a control shouldn't move the others";
  EXPECT_EQ(positionsAt(720), at720);
}

TEST_F(Dialogs, ChatShowsItsNewestLineHoweverFastPlayersWrite) {
  const AllItemsDatabase items(bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json"));
  auto& chat = dialogs.get<Dialog_Chat>();
  application.stage.addChild(chat.shared_from_this());
  chat.fillup("me", items, {});
  constexpr int firstTab = 0;
  chat.setActiveTab(firstTab);
  const auto receiveLine = [&](int sender, const std::string& text) {
    const std::string name = "player" + std::to_string(sender);
    constexpr int talk = 0, rank = 0;
    chat.onNewMessage(firstTab, ChatMessage({talk, name, name, rank, 1.7e12, text}, *deviceClock));
  };
  for (int i = 0; i < 12; ++i) receiveLine(i, "line");
  runFrames(30);
  receiveLine(1, "first");
  runFrame();  // the chat is still scrolling when the next line arrives
  receiveLine(2, "newest");
  runFrames(30);

  const runtime::DisplayObject* newestLine = nullptr;
  const std::function<void(const runtime::Container&)> findNewestLine = [&](const runtime::Container& in) {
    for (const auto& child : in.children()) {
      const auto* text = dynamic_cast<const TextField*>(child.get());
      if (text && text->text() == "newest") newestLine = text;
      if (const auto* inner = dynamic_cast<const runtime::Container*>(child.get())) findNewestLine(*inner);
    }
  };
  findNewestLine(chat);
  ASSERT_TRUE(newestLine);
  EXPECT_LE(newestLine->getBounds(&chat).bottom(), chat.displayObject("wg_pad").getBounds(&chat).bottom())
      << "the line is below the visible part";
}

}  // namespace
