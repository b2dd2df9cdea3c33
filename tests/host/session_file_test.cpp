/*
 * Checks how a JSON object is merged into an existing bridge::Session, and how bad input is
 * rejected. Most tests send JSON text through readText, which parses it and hands the result to
 * readSession; then they compare fields of the session. The last test calls readSession itself, so
 * that it can choose the source name and use parseOrNull on malformed text.
 */
#include "host/session_file.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace host {
namespace {

void readText(const std::string& text, bridge::Session& session) {
  readSession(runtime::parse(text), /*source=*/"test", session);
}

TEST(SessionFile, keysOfTheFileReplaceValuesOfTheSession) {
  bridge::Session session;
  session.enemy_hp = 7;
  // Keys can be spelled differently from their fields: "duel_bot_mode" fills duelBotMode, and
  // "safearea_insets" fills safeAreaInsets.
  readText(R"({"my_hp": 9, "enemy_name": "Ann", "duel_bot_mode": true, "stupid_move_chance": 0.5,
               "my_hand": ["c_red_imp"], "safearea_insets": [1, 2, 3, 4], "replay_content": {"log": ""}})",
           session);
  EXPECT_EQ(session.my_hp, 9u);
  EXPECT_EQ(session.enemy_hp, 7u) << "a value that isn't in the file should stay";
  EXPECT_EQ(session.enemy_name, "Ann");
  EXPECT_TRUE(session.duelBotMode);
  EXPECT_EQ(session.stupidMoveChance, 0.5);
  EXPECT_EQ(session.my_hand, std::vector<std::string>{"c_red_imp"});
  EXPECT_EQ(session.safeAreaInsets, (std::array{1u, 2u, 3u, 4u}));
  EXPECT_TRUE(session.replayContent);
}

TEST(SessionFile, someKeysCountWhateverTheirValueIs) {
  bridge::Session session;
  // The value is false on purpose: a reader that copied it, instead of noticing the key, would
  // fail here.
  readText(R"({"low_end": false})", session);
  EXPECT_TRUE(session.lowEndDevice);
}

constexpr int units = 0, spells = 1, specials = 2, weapons = 3;  // positions of these kinds of cards in lists

TEST(SessionFile, decksAreReadByKindOfCard) {
  bridge::Session session;
  // The JSON below has no weapons, so this axe would survive if decks were merged kind by kind.
  session.my_cards[weapons] = {{"w_red_axe", /*count=*/1}};
  // The key "special" is singular, unlike "units", and fills the list at position 2.
  readText(R"({"my_cards": {"units": {"c_red_imp": 2}, "special": {"sp_red_smash": 1}}})", session);
  EXPECT_EQ(session.my_cards[units].at(0).id, "c_red_imp");
  EXPECT_EQ(session.my_cards[units].at(0).count, 2);
  EXPECT_EQ(session.my_cards[specials].at(0).id, "sp_red_smash");
  EXPECT_TRUE(session.my_cards[weapons].empty()) << "the file should replace the whole deck";
}

// Upgrades ("grinds") are added to the four corners of units, and to the only value of other cards.
TEST(SessionFile, upgradesHaveFourValuesForUnitsAndOneForOtherCards) {
  bridge::Session session;
  readText(R"({"my_grinds": {"units": {"c_red_imp": [1, 0, 0, 2]}, "spells": {"d_red_flame": 3}}})", session);
  EXPECT_EQ(session.my_grinds[units].at("c_red_imp"), (bridge::Corners{1, 0, 0, 2}));
  // The single number 3 ends up in the first element.
  EXPECT_EQ(session.my_grinds[spells].at("d_red_flame")[0], 3);
}

TEST(SessionFile, errorNamesTheFileAndTheKey) {
  struct Fault {
    const char* content;
    const char* expectedError;
  };
  // For nested values, the error names only the outermost key: the faulty count "2" of c_red_imp
  // is reported under "my_cards".
  for (const Fault& fault :
       {Fault{"{", "x.json: not a JSON object"}, Fault{"[]", "x.json: not a JSON object"},
        Fault{R"({"hp": 3})", R"(x.json: unknown key "hp")"},
        Fault{R"({"my_hp": -3})", R"(x.json: "my_hp": a whole number from 0 is needed)"},
        // This is 2 to the power of 32, which is too large for a seed.
        Fault{R"({"seed": 4294967296})", R"(x.json: "seed": a whole number from 0 is needed)"},
        Fault{R"({"map": null})", R"(x.json: "map": a text is needed)"},
        Fault{R"({"my_cards": {"units": {"c_red_imp": "2"}}})",
              R"(x.json: "my_cards": a whole number from 0 is needed)"}}) {
    bridge::Session session;
    try {
      readSession(runtime::parseOrNull(fault.content), "x.json", session);
      // This failure isn't fatal, so the remaining faults are still tried.
      ADD_FAILURE() << "this file should be rejected: " << fault.content;
    } catch (const std::runtime_error& error) {
      EXPECT_STREQ(error.what(), fault.expectedError);
    }
  }
}

}  // namespace
}  // namespace host
