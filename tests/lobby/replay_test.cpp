#include "lobby/replays.h"
#include "runtime/bytes.h"
#include "tests/lobby/items_fixture.h"

namespace lobby {
namespace {

using runtime::Record;
using testing::ElementsAre, testing::HasSubstr;

struct ReplayTest : ItemsFixture {
  Record duel = {
      {"player1", "se@anna"},
      {"player2", "se@otto"},
      {"initial_seed", 0},
      {"gamestart", {{"nm", {"Anna", "Otto"}}, {"av", {"", "?"}}, {"r", {10, 20}}, {"hp", {3, 4}}}},
      {"p1_init_hand", "c_red_monk,d_red_arrow"},
      {"p2_init_hand", "c_blue_sprite"},
      {"log", "0,0,turn,c_red_monk,0,5,w_red_hatchet;1,1,pass,c_blue_sprite,0,;2,0,skip;"}};

  runtime::RecordPtr prepare() { return parseAndPrepareDuelForReplay(items, "id", duel.dump()); }
};

TEST_F(ReplayTest, MissingValuesOfARecordedDuelAreAdded) {
  const auto* monk = items.find<InventoryUnitCardSKU>("c_red_monk");
  duel["p1_init_grinds"] = "c_red_monk:1;c_red_monk:3;d_red_arrow:2;w_red_hatchet:x;sp_red_smash:1;nothing:4";
  duel["log_debug"] = R"({"a": 1},)" + runtime::toBase64(runtime::deflate(R"({"b":2})"));
  const runtime::RecordPtr ready = prepare();
  const Record& grinds = (*ready)["p1_init_grinds"];
  for (std::size_t i = 0; i < 4; ++i)
    EXPECT_EQ(grinds["units"]["c_red_monk"][i], monk->default_corners[i] ? 3 : 0);
  EXPECT_EQ(grinds["spells"], Record({{"d_red_arrow", 2}}));
  EXPECT_EQ(grinds["weapons"], Record({{"w_red_hatchet", 0}}));
  EXPECT_EQ(grinds["special"], Record({{"sp_red_smash", 1}, {"nothing", 4}}));
  EXPECT_EQ((*ready)["p2_init_grinds"]["units"], Record::object());
  EXPECT_EQ((*ready)["p2_init_skills"], "");
  EXPECT_EQ((*ready)["log_debug"], Record::array({{{"a", 1}}, {{"b", 2}}}));
  EXPECT_EQ((*ready)["session_uuid"], "id");
  EXPECT_EQ(*parseAndPrepareDuelForReplay(items, "id", ready->dump()), *ready)
      << "a prepared record doesn't change again";
  duel.erase("log_debug");
  EXPECT_EQ((*prepare())["log_debug"], Record::array());
  duel["log_debug"] = "";
  EXPECT_EQ((*prepare())["log_debug"], Record::array({""}));
}

TEST_F(ReplayTest, ReplayDecksContainEveryCardThatWasPlayed) {
  const BattleData data = replayOf(items, prepare());
  EXPECT_EQ(data.players[0].deck, "c_blue_sprite:1;c_red_monk:1;d_red_arrow:1;w_red_hatchet:1");
  EXPECT_EQ(data.players[1].deck, "c_blue_sprite:1;c_red_monk:1;w_red_hatchet:1");
  EXPECT_THAT(data.players[0].hand, ElementsAre("c_red_monk", "d_red_arrow"));
  EXPECT_EQ(data.players[1].hp, 4u);
  EXPECT_EQ(data.seed, 0u);
  EXPECT_EQ(data.myIndex("se@keeper"), 0u);
}

TEST_F(ReplayTest, ErrorNamesTheFaultyFieldOfAReplay) {
  const std::pair<const char*, Record> faults[] = {{"log", "0,0,turn;"},
                                                   {"log", "0,0,turn,c_red_nobody,0,5,"},
                                                   {"gamestart", nullptr},
                                                   {"gamestart", {{"nm", {"Anna"}}}},
                                                   {"p2_init_hand", "c_red_nobody"}};
  for (const auto& [key, value] : faults) {
    const Record right = std::exchange(duel[key], value);
    try {
      replayOf(items, prepare());
      ADD_FAILURE() << key << value;
    } catch (const std::runtime_error& error) {
      EXPECT_THAT(error.what(), HasSubstr(key));
    }
    duel[key] = right;
  }
}

}  // namespace
}  // namespace lobby
