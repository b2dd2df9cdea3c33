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
    bool hands, health, sides, emotes, clock;
    int tools;
  };
  for (const Case& c : {Case{"practice", true, true, true, true, true, 5},
                        {"pvp", true, true, true, true, true, 6},
                        {"tutorial", true, true, true, true, false, 0},
                        {"raid", true, true, true, true, false, 4},
                        {"titan", false, true, true, true, false, 4},
                        {"mortal", true, true, true, true, false, 4},
                        {"power", true, false, true, false, false, 2}}) {
    SCOPED_TRACE(c.mode);
    session.map_filename.clear();
    if (c.mode == std::string("power")) session.my_hand = session.enemy_hand = {"c_red_knight"};
    openBattle(c.mode);
    EXPECT_EQ(gui().myHub && gui().enemyHub, c.hands);
    EXPECT_EQ(gui().myHealth && gui().enemyHealth, c.health);
    EXPECT_EQ(gui().myAvatar && gui().enemyName, c.sides);
    EXPECT_EQ(gui().messages[0] && gui().messages[1], c.emotes);
    EXPECT_EQ(gui().turnTime != nullptr, c.clock);
    const auto* tools = gui().GetWindow<WindowTools>();
    EXPECT_EQ(tools ? tools->numChildren() : 0, c.tools);
    main.reset();
    application.turn();
  }
}

TEST_F(HudTest, theInterfaceNeverCoversTheBoard) {
  for (const auto& [width, height, insets] :
       {std::tuple{1280, 720, std::array<unsigned, 4>{}}, {1024, 768, {}}, {1600, 720, {80, 0, 80, 40}}}) {
    session.safeAreaInsets = insets;
    application.stage.resize(width, height);
    startBattle();
    wait(1);
    const runtime::Rectangle board = game().scene.cellsContainer->globalBounds();
    const runtime::Rectangle free = gui().freeRectangle();
    EXPECT_GE(board.x, free.x - 1);
    EXPECT_GE(board.y, free.y - 1);
    EXPECT_LE(board.right(), free.right() + 1);
    EXPECT_LE(board.bottom(), free.bottom() + 1);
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
  const int before = allocations;
  ASSERT_GT(before, 0) << "allocations should be counted";
  for (int i = 0; i < 30; ++i) runFrame();
  EXPECT_EQ(allocations, before);
}

// Texts

TEST_F(HudTest, aBattleKeepsItsFontWhenAnotherOneEnds) {
  openBattle();
  const auto first = std::exchange(main, nullptr);
  const auto width = [&] {
    return first->game().gui.Add(first->game().make<UIPlayerName>(0, 0, 0))->width();
  };
  first->game().user.name = "Esmeralda";
  const double before = width();
  EXPECT_NE(first->game().font, nullptr);
  openBattle();
  main.reset();
  runFrame();
  EXPECT_EQ(width(), before);
}

TEST_F(HudTest, everyTextIsInBothLanguages) {
  const auto bank = runtime::parse(application.readText("assets/data/battle_texts.json"));
  EXPECT_FALSE(bank.empty());
  const auto check = [](const std::string& key, const std::string& text) {
    const auto halves = runtime::split(text, ";");
    ASSERT_EQ(halves.size(), 2u) << key;
    const auto isCyrillic = [](char32_t letter) { return letter >= 0x400 && letter < 0x500; };
    const std::u32string english = runtime::decode(halves[0]), russian = runtime::decode(halves[1]);
    EXPECT_FALSE(english.empty() || std::any_of(english.begin(), english.end(), isCyrillic)) << key;
    const auto isLetter = [&](char32_t letter) { return isCyrillic(letter) || (letter | 32) - 'a' < 26; };
    const bool hasWords = std::any_of(russian.begin(), russian.end(), isLetter);
    EXPECT_EQ(std::any_of(russian.begin(), russian.end(), isCyrillic), hasWords) << key;
  };
  for (const auto& [key, text] : bank.items()) {
    if (text.is_string()) {
      check(key, text);
    } else {
      for (const auto& entry : text) check(key, entry);
    }
  }
}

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
  EXPECT_EQ(log.size(), 1u);
}

}  // namespace
}  // namespace battle
