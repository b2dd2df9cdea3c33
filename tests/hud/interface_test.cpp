#include <nlohmann/json.hpp>

#include "allocations.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object.h"
#include "battle/hud/gui.h"
#include "battle/hud/side_status.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_tools.h"
#include "hud_fixture.h"
#include "runtime/text.h"

namespace battle {
namespace {

using testing::IsEmpty;

TEST_F(HudTest, eachModeShowsItsOwnPartsOfTheInterface) {
  struct Case {
    const char* mode;
    int tools;  // number of buttons in the tool bar
    bool hands = true, health = true, avatars = true, emotes = true, clock = false;
  };
  for (const Case& c : {Case{.mode = "practice", .tools = 5, .clock = true},
                        {.mode = "pvp", .tools = 6, .clock = true},
                        {.mode = "tutorial", .tools = 0},
                        {.mode = "raid", .tools = 4},
                        {.mode = "titan", .tools = 4, .hands = false},
                        {.mode = "mortal", .tools = 4},
                        {.mode = "power", .tools = 2, .health = false, .emotes = false}}) {
    SCOPED_TRACE(c.mode);
    session.map_filename.clear();  // each mode has its own map
    if (c.mode == std::string("power")) session.my_hand = session.enemy_hand = {"c_red_knight"};
    openBattle(c.mode);
    EXPECT_EQ(gui().myHub && gui().enemyHub, c.hands);
    EXPECT_EQ(gui().myHealth && gui().enemyHealth, c.health);
    EXPECT_EQ(gui().myAvatar && gui().enemyName, c.avatars);
    EXPECT_EQ(gui().messages[0] && gui().messages[1], c.emotes);
    EXPECT_EQ(gui().turnTime != nullptr, c.clock);
    const auto* tools = gui().GetWindow<WindowTools>();
    EXPECT_EQ(tools ? tools->numChildren() : 0, c.tools);
    main.reset();
    application.turn();
  }
}

// Tries screens of different shapes. The last one has margins that the interface must
// leave free.
TEST_F(HudTest, theInterfaceNeverCoversTheBoard) {
  using Insets = std::array<unsigned, 4>;  // left, top, right, bottom
  for (const auto& [width, height, insets] :
       {std::tuple{1280, 720, Insets{}}, {1024, 768, {}}, {1600, 720, {80, 0, 80, 40}}}) {
    session.safeAreaInsets = insets;
    application.stage.resize(width, height);
    startBattle();
    wait(1);
    const runtime::Rectangle board = game().scene.cellsContainer->globalBounds();
    const runtime::Rectangle free = gui().freeRectangle();
    const double tolerance = 1;  // pixel
    EXPECT_GE(board.x, free.x - tolerance);
    EXPECT_GE(board.y, free.y - tolerance);
    EXPECT_LE(board.right(), free.right() + tolerance);
    EXPECT_LE(board.bottom(), free.bottom() + tolerance);
    for (const UIComponent* part : {static_cast<UIComponent*>(gui().turnTime),
                                    static_cast<UIComponent*>(gui().GetWindow<WindowTools>())}) {
      EXPECT_FALSE(board.intersects(part->globalBounds()));
    }
    for (const UICardsHub* hand : {gui().myHub, gui().enemyHub}) {
      for (const CardObject* card : hand->list) {
        EXPECT_FALSE(board.intersects(card->face->frame.globalBounds()));
      }
    }
    main.reset();
  }
}

TEST_F(HudTest, anIdleFrameAllocatesNoMemory) {
  startBattle();
  wait(10);
  gui().StartTurnTime({});
  wait(0.2);
  const int allocationsBefore = allocations;  // counts those of the whole program
  ASSERT_GT(allocationsBefore, 0) << "allocations should be counted";
  for (int i = 0; i < 30; ++i) runFrame();
  EXPECT_EQ(allocations, allocationsBefore);
}

// Texts

// While the first battle exists, another one is opened and destroyed. The width of a name shows whether the
// first one can still draw texts.
TEST_F(HudTest, aBattleKeepsItsFontWhenAnotherOneEnds) {
  openBattle();
  const auto firstBattle = std::exchange(main, nullptr);
  const auto widthOfNewName = [&] {
    Game& game = firstBattle->game();
    return game.gui.Add(game.make<UIPlayerName>(0, 0, 0))->width();
  };
  firstBattle->game().user.name = "Esmeralda";
  const double widthBefore = widthOfNewName();
  EXPECT_NE(firstBattle->game().font, nullptr);
  openBattle();
  main.reset();
  runFrame();
  EXPECT_EQ(widthOfNewName(), widthBefore);
}

// A text consists of an English and a Russian half, such as "lvl. ;ур. ". Letters of the wrong alphabet
// are easily overlooked.
TEST_F(HudTest, everyTextIsInBothLanguages) {
  const auto bank = runtime::parse(application.readText("assets/data/battle_texts.json"));
  EXPECT_FALSE(bank.empty());
  const auto isCyrillic = [](char32_t letter) { return letter >= 0x400 && letter < 0x500; };
  const auto isLetter = [&](char32_t letter) { return isCyrillic(letter) || (letter | 32) - 'a' < 26; };
  const auto check = [&](const std::string& key, const std::string& text) {
    const auto halves = runtime::split(text, ";");
    ASSERT_EQ(halves.size(), 2u) << key;
    const std::u32string english = runtime::decode(halves[0]), russian = runtime::decode(halves[1]);
    EXPECT_FALSE(english.empty() || std::ranges::any_of(english, isCyrillic)) << key;
    const bool hasRussianWords = std::ranges::any_of(russian, isCyrillic);
    const bool hasWords = std::ranges::any_of(russian, isLetter);  // false for a text such as ": "
    EXPECT_EQ(hasRussianWords, hasWords) << key;
  };
  for (const auto& [key, text] : bank.items()) {
    if (text.is_string()) {
      check(key, text);
    } else {
      for (const auto& variant : text) check(key, variant);
    }
  }
}

// The game looks up texts by keys such as "BATTLE_SKIP_0_TEXT". Some of these keys are put together at run
// time.
TEST_F(HudTest, textsExistForAllKeysMadeAtRunTime) {
  openBattle();
  log.clear();
  std::vector<std::string> keys;
  for (const char* element : {"FIRE", "WATER", "EARTH", "AIR", "CURSE"}) {
    keys.push_back(std::string(TextBank::CARD_ELEMENT) + element);
  }
  for (int kind = 0; kind < 4; ++kind) keys.push_back(TextBank::CARD_TYPES + std::to_string(kind));
  for (const char* emote : {"HELLO", "ROFL", "COOL", "SAD", "DIS", "ANGRY"}) {
    keys.push_back(std::string(TextBank::EMOTION) + emote);
  }
  for (const char* event : {"PASS", "SKIP"}) {
    for (const char* side : {"_0", "_1"}) {
      keys.push_back(std::string("BATTLE_") + event + side + "_TEXT");
    }
  }
  for (const std::string& key : keys) EXPECT_NE(game().Text(key), "") << key;
  EXPECT_THAT(log, IsEmpty());
  EXPECT_EQ(game().Text(TextBank::BATTLE_TURN_PHASE) + "2", "PHASE 2");

  EXPECT_EQ(game().Text("NOTHING"), "");
  EXPECT_EQ(game().Text("NOTHING"), "");
  EXPECT_EQ(log.size(), 1u) << "a missing text should be logged once";
}

}  // namespace
}  // namespace battle
