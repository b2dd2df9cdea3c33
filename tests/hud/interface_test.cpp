#include <nlohmann/json.hpp>

#include "allocations.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object.h"
#include "battle/hud/gui.h"
#include "battle/hud/side_status.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "hud_fixture.h"
#include "runtime/text.h"

namespace battle {
namespace {

using testing::IsEmpty;

TEST_F(HudTest, eachModeShowsItsOwnPartsOfTheInterface) {
  struct Case {
    const char* mode;
    int tools;  // number of buttons in the tool bar
    bool hands = true, health = true, emotes = true, clock = false;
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
    const bool allowsOnlyUnits = c.mode == std::string("power");
    if (allowsOnlyUnits) session.my_hand = session.enemy_hand = {"c_red_knight"};
    openBattle(c.mode);

    const bool hasHands = gui().myHub() && gui().enemyHub();
    const bool hasHealth = gui().myHealth() && gui().enemyHealth();
    const bool hasAvatars = gui().myAvatar() && gui().enemyAvatar();
    const bool hasNames = gui().myName() && gui().enemyName();
    const UIMessage* playersBubble = gui().side(0).message;
    const UIMessage* enemysBubble = gui().side(1).message;
    const bool hasEmotes = playersBubble && enemysBubble;
    const bool hasClock = gui().turnTime() != nullptr;
    const auto* toolBar = gui().GetWindow<WindowTools>();
    const int numTools = toolBar ? toolBar->numChildren() : 0;
    EXPECT_EQ(hasHands, c.hands);
    EXPECT_EQ(hasHealth, c.health);
    EXPECT_TRUE(hasAvatars);
    EXPECT_TRUE(hasNames);
    EXPECT_EQ(hasEmotes, c.emotes);
    EXPECT_EQ(hasClock, c.clock);
    EXPECT_EQ(numTools, c.tools);

    closeBattle();
  }
}

// Tries screens of different shapes. The last one has margins that the interface must leave free.
TEST_F(HudTest, theInterfaceNeverCoversTheBoard) {
  struct Screen {
    int width, height;
    std::array<unsigned, 4> margins = {};  // left, top, right, bottom
  };
  for (const auto& [width, height, margins] :
       {Screen{1280, 720}, {1024, 768}, {1600, 720, {80, 0, 80, 40}}}) {
    SCOPED_TRACE(std::to_string(width) + " x " + std::to_string(height));
    session.safeAreaInsets = margins;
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

    EXPECT_FALSE(board.intersects(gui().turnTime()->globalBounds()));
    EXPECT_FALSE(board.intersects(toolBar().globalBounds()));
    for (const UICardsHub* hand : {gui().myHub(), gui().enemyHub()}) {
      for (const CardObject* card : hand->list()) {
        EXPECT_FALSE(board.intersects(card->face->frame().globalBounds()));
      }
    }
    closeBattle();
  }
}

TEST_F(HudTest, anIdleFrameAllocatesNoMemory) {
  startBattle();
  wait(10);  // until all animations have ended
  ASSERT_TRUE(gui().turnTime()->turnTimer().running()) << "the turn clock should change meanwhile";
  const int allocationsBefore = allocations;  // counts those of the whole program
  ASSERT_GT(allocationsBefore, 0) << "allocations should be counted";

  wait(2);
  EXPECT_EQ(allocations, allocationsBefore);
}

// Texts

// While the first battle exists, another one is opened and destroyed. The width of a name shows whether the
// first one can still draw texts.
TEST_F(HudTest, aBattleKeepsItsFontWhenAnotherOneEnds) {
  session.my_name = "Esmeralda";
  openBattle();
  const std::unique_ptr<Main> firstBattle = std::move(main);  // otherwise the next battle would replace it
  Game& firstGame = firstBattle->game();
  ASSERT_NE(firstGame.font, nullptr);
  const auto widthOfNewName = [&] {
    auto* name = firstGame.make<UIPlayerName>(/*x=*/0, /*y=*/0, /*team=*/0);
    return firstGame.gui.Add(name)->width();
  };
  const double widthBefore = widthOfNewName();

  openBattle();
  closeBattle();  // destroys the second battle
  runFrame();
  EXPECT_EQ(widthOfNewName(), widthBefore);
}

// A text consists of an English and a Russian half, such as "lvl. ;ур. ". Letters of the wrong alphabet
// are easily overlooked.
struct BattleTextsTest : HudTest {
  static bool isCyrillic(char32_t letter) { return letter >= 0x400 && letter < 0x500; }
  static bool isLatin(char32_t letter) {
    return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z');
  }
  static void expectBothLanguages(const std::string& text) {
    const auto halves = runtime::split(text, ";");
    ASSERT_EQ(halves.size(), 2u);
    const std::u32string english = runtime::decode(halves[0]);
    const std::u32string russian = runtime::decode(halves[1]);
    EXPECT_FALSE(english.empty());
    EXPECT_FALSE(std::ranges::any_of(english, isCyrillic)) << "the English half has Russian letters";

    // The Russian half may have Latin letters, too. A text such as ": " has no letters at all.
    const bool hasLatinLetters = std::ranges::any_of(russian, isLatin);
    const bool hasRussianLetters = std::ranges::any_of(russian, isCyrillic);
    const bool hasLetters = hasLatinLetters || hasRussianLetters;
    EXPECT_EQ(hasRussianLetters, hasLetters) << "the Russian half has only Latin letters";
  }
};

TEST_F(BattleTextsTest, everyTextIsInBothLanguages) {
  const auto textsByKey = runtime::parse(application.files.readText("assets/data/battle_texts.json"));
  EXPECT_FALSE(textsByKey.empty());
  for (const auto& [key, text] : textsByKey.items()) {
    SCOPED_TRACE(key);
    if (text.is_string()) {
      expectBothLanguages(text);
    } else {  // a list of variants
      for (const auto& variant : text) expectBothLanguages(variant);
    }
  }
}

// The game looks up texts by keys such as "BATTLE_SKIP_0_TEXT". Some of these keys are put together at run
// time.
TEST_F(BattleTextsTest, textsExistForAllKeysMadeAtRunTime) {
  openBattle();
  log.clear();
  std::vector<std::string> keys;
  for (const char* element : {"FIRE", "WATER", "EARTH", "AIR", "CURSE"}) {
    keys.push_back(std::string(TextBank::CARD_ELEMENT) + element);
  }
  const int cardKinds = 4;  // units, spells, special cards and weapons
  for (int kind = 0; kind < cardKinds; ++kind) keys.push_back(TextBank::CARD_TYPES + std::to_string(kind));
  for (const char* emote : {"HELLO", "ROFL", "COOL", "SAD", "DIS", "ANGRY"}) {
    keys.push_back(std::string(TextBank::EMOTION) + emote);
  }
  for (const char* event : {"PASS", "SKIP"}) {
    for (const char* side : {"0", "1"}) {  // the player and the opponent
      keys.push_back(std::string("BATTLE_") + event + "_" + side + "_TEXT");
    }
  }

  for (const std::string& key : keys) EXPECT_NE(game().Text(key), "") << key;
  EXPECT_THAT(log, IsEmpty()) << "missing texts are logged";
}

TEST_F(BattleTextsTest, textsAreInCapitalsAndKeepTheSpaceBeforeANumber) {
  openBattle();
  EXPECT_EQ(game().Text("BATTLE_TURN_PHASE"), "PHASE ") << "the game adds a number, such as in PHASE 2";
}

TEST_F(BattleTextsTest, missingTextIsEmptyAndLoggedOnce) {
  openBattle();
  log.clear();
  EXPECT_EQ(game().Text("NOTHING"), "");
  EXPECT_EQ(game().Text("NOTHING"), "");
  EXPECT_EQ(log.size(), 1u);
}

}  // namespace
}  // namespace battle
