#include "lobby/replays.h"
#include "runtime/bytes.h"
#include "tests/lobby/items_fixture.h"

namespace lobby {
namespace {

using runtime::Record;
using testing::ElementsAre, testing::HasSubstr;

struct ReplayTest : ItemsFixture {
  // A duel without moves, as the server has recorded it
  Record duel = {
      {"player1", "se@anna"},
      {"player2", "se@otto"},
      {"initial_seed", 0},
      {"gamestart", {{"nm", {"Anna", "Otto"}}, {"av", {"", "?"}}, {"r", {10, 20}}, {"hp", {3, 4}}}},
      {"p1_init_hand", ""},
      {"p2_init_hand", ""},
      {"log", ""}};

  // Returns the recorded duel in the form that replays need.
  runtime::RecordPtr prepare() { return parseAndPrepareDuelForReplay(items, /*uuid=*/"id", duel.dump()); }
};

// The server records the levels of all cards in one text. Replays need them by kind of card.
TEST_F(ReplayTest, RecordedCardLevelsAreSortedByKindOfCard) {
  duel["p1_init_grinds"] = "c_red_monk:1;c_red_monk:3;d_red_arrow:2;w_red_hatchet:x;sp_red_smash:1;nothing:4";
  const runtime::RecordPtr prepared = prepare();
  const Record& levels = (*prepared)["p1_init_grinds"];

  const auto* monk = items.find<InventoryUnitCardSKU>("c_red_monk");
  for (std::size_t corner = 0; corner < 4; ++corner) {
    const bool canBeUpgraded = monk->default_corners[corner] > 0;
    EXPECT_EQ(levels["units"]["c_red_monk"][corner], canBeUpgraded ? 3 : 0)
        << "the last level of a repeated card counts, for all corners that the unit has";
  }
  EXPECT_EQ(levels["spells"], Record({{"d_red_arrow", 2}}));
  EXPECT_EQ(levels["weapons"], Record({{"w_red_hatchet", 0}})) << "a level that isn't a number counts as 0";
  EXPECT_EQ(levels["special"], Record({{"sp_red_smash", 1}, {"nothing", 4}}))
      << "unknown cards are added to the special ones";
}

TEST_F(ReplayTest, DebugLogOfARecordedDuelIsUnpacked) {
  const std::string plainEntry = R"({"a": 1})",
                    compressedEntry = runtime::toBase64(runtime::deflate(R"({"b":2})"));
  duel["log_debug"] = plainEntry + "," + compressedEntry;
  const Record firstEntry = {{"a", 1}}, secondEntry = {{"b", 2}};
  EXPECT_EQ((*prepare())["log_debug"], Record::array({firstEntry, secondEntry}));

  duel.erase("log_debug");
  EXPECT_EQ((*prepare())["log_debug"], Record::array()) << "a missing log has no entries";

  duel["log_debug"] = "";
  EXPECT_EQ((*prepare())["log_debug"], Record::array({""})) << "an empty log has one empty entry";
}

TEST_F(ReplayTest, MissingFieldsOfARecordedDuelAreAdded) {
  const runtime::RecordPtr prepared = parseAndPrepareDuelForReplay(items, /*uuid=*/"id", duel.dump());
  EXPECT_EQ((*prepared)["session_uuid"], "id");
  EXPECT_EQ((*prepared)["p2_init_grinds"]["units"], Record::object()) << "no unit was upgraded";
  EXPECT_EQ((*prepared)["p2_init_skills"], "");
}

TEST_F(ReplayTest, PreparedDuelDoesntChangeIfItIsPreparedAgain) {
  duel["p1_init_grinds"] = "c_red_monk:3;d_red_arrow:2;w_red_hatchet:1;sp_red_smash:1";
  duel["log_debug"] = R"({"a": 1},{"b": 2})";
  const runtime::RecordPtr prepared = prepare();
  const runtime::RecordPtr preparedAgain =
      parseAndPrepareDuelForReplay(items, /*uuid=*/"id", prepared->dump());
  EXPECT_EQ(*preparedAgain, *prepared);
}

// The record doesn't contain the players' decks. So both get all cards in the log, and those of their first
// hand.
TEST_F(ReplayTest, ReplayDecksContainEveryCardThatWasPlayed) {
  duel["p1_init_hand"] = "c_red_monk,d_red_arrow";
  duel["p2_init_hand"] = "c_blue_sprite";
  duel["log"] =
      "0,0,turn,c_red_monk,0,5,w_red_hatchet;"  // plays the monk, and draws the hatchet
      "1,1,pass,c_blue_sprite,0,;"              // discards the sprite, and draws nothing
      "2,0,skip;";
  const BattleData replay = replayOf(items, prepare());
  EXPECT_EQ(replay.players[0].deck, "c_blue_sprite:1;c_red_monk:1;d_red_arrow:1;w_red_hatchet:1");
  EXPECT_EQ(replay.players[1].deck, "c_blue_sprite:1;c_red_monk:1;w_red_hatchet:1");
}

TEST_F(ReplayTest, ReplayStartsLikeTheRecordedDuel) {
  duel["p1_init_hand"] = "c_red_monk,d_red_arrow";
  duel["gamestart"]["hp"] = {3, 4};
  duel["initial_seed"] = 0;
  const BattleData replay = replayOf(items, prepare());
  EXPECT_THAT(replay.players[0].hand, ElementsAre("c_red_monk", "d_red_arrow"));
  EXPECT_EQ(replay.players[1].hp, 4u);
  EXPECT_EQ(replay.seed, 0u);
  EXPECT_EQ(replay.myIndex("se@keeper"), 0u) << "spectators see the duel from the first player's side";
}

TEST_F(ReplayTest, ErrorNamesTheFaultyFieldOfAReplay) {
  const std::pair<const char*, Record> faults[] = {
      {"log", "0,0,turn;"},                   // without a card
      {"log", "0,0,turn,c_red_nobody,0,5,"},  // an unknown card
      {"gamestart", nullptr},                 // missing
      {"gamestart", {{"nm", {"Anna"}}}},      // one name for two players
      {"p2_init_hand", "c_red_nobody"}};      // an unknown card
  for (const auto& [field, faultyValue] : faults) {
    const Record validValue = std::exchange(duel[field], faultyValue);
    try {
      replayOf(items, prepare());
      ADD_FAILURE() << field << " shouldn't be accepted: " << faultyValue;
    } catch (const std::runtime_error& error) {
      EXPECT_THAT(error.what(), HasSubstr(field));
    }
    duel[field] = validValue;
  }
}

}  // namespace
}  // namespace lobby
