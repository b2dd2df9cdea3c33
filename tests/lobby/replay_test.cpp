#include "lobby/replays.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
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

  // Entries of the log, for player 0 or 1. `drawn` is the card that the player draws then, or "" if none is
  // left.
  static std::string playedCard(int player, const std::string& card, const std::string& drawn) {
    const std::string turn = "0", placeInHand = "0", cell = "5";
    return turn + "," + std::to_string(player) + ",turn," + card + "," + placeInHand + "," + cell + "," +
           drawn + ";";
  }
  static std::string discardedCard(int player, const std::string& card, const std::string& drawn) {
    const std::string turn = "1", placeInHand = "0";
    return turn + "," + std::to_string(player) + ",pass," + card + "," + placeInHand + "," + drawn + ";";
  }
  static std::string skippedTurn(int player) { return "2," + std::to_string(player) + ",skip;"; }

  // Returns the recorded duel in the form that replays need.
  runtime::RecordPtr prepare() { return parseAndPrepareDuelForReplay(items, /*uuid=*/"id", duel.dump()); }
};

// The server records the levels of a player's cards in one text, "grinds". Replays need them by kind of card,
// and for units a level for each of the four corners. Corners without power can't be upgraded, and have level
// 0. The monk only has power in the first and the last corner.
TEST_F(ReplayTest, RecordedCardLevelsAreSortedByKindOfCard) {
  duel["p1_init_grinds"] = "c_red_monk:3;d_red_arrow:2;w_red_hatchet:4;sp_red_smash:1";
  const runtime::RecordPtr prepared = prepare();
  const Record& levels = (*prepared)["p1_init_grinds"];
  EXPECT_EQ(levels["units"], Record({{"c_red_monk", {3, 0, 0, 3}}}));
  EXPECT_EQ(levels["spells"], Record({{"d_red_arrow", 2}}));
  EXPECT_EQ(levels["weapons"], Record({{"w_red_hatchet", 4}}));
  EXPECT_EQ(levels["special"], Record({{"sp_red_smash", 1}}));
}

// Units have a level for each of the four corners. The monk's second and third corner always have level 0,
// because they have no power that could be upgraded.
TEST_F(ReplayTest, FaultyCardLevelsOfARecordedDuelAreAccepted) {
  duel["p1_init_grinds"] = "c_red_monk:1;c_red_monk:3;w_red_hatchet:x;nothing:4";
  const runtime::RecordPtr prepared = prepare();
  const Record& levels = (*prepared)["p1_init_grinds"];
  EXPECT_EQ(levels["units"], Record({{"c_red_monk", {3, 0, 0, 3}}}))
      << "the last level of a repeated card should count, which is 3";
  EXPECT_EQ(levels["weapons"], Record({{"w_red_hatchet", 0}})) << "a level that isn't a number counts as 0";
  EXPECT_EQ(levels["special"], Record({{"nothing", 4}})) << "unknown cards are added to the special ones";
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
  for (const char* field : {"session_uuid", "p2_init_grinds", "p2_init_skills"}) duel.erase(field);
  const runtime::RecordPtr prepared = parseAndPrepareDuelForReplay(items, /*uuid=*/"id", duel.dump());
  EXPECT_EQ((*prepared)["session_uuid"], "id");
  EXPECT_EQ((*prepared)["p2_init_grinds"]["units"], Record::object()) << "no unit was upgraded";
  EXPECT_EQ((*prepared)["p2_init_skills"], "");
}

// Only these two fields are converted: the levels of the player's cards, and the debug log.
TEST_F(ReplayTest, PreparedDuelDoesntChangeIfItIsPreparedAgain) {
  duel["p1_init_grinds"] = "c_red_monk:3;d_red_arrow:2;w_red_hatchet:1;sp_red_smash:1";
  duel["log_debug"] = R"({"a": 1},{"b": 2})";
  const runtime::RecordPtr prepared = prepare();
  const runtime::RecordPtr preparedAgain =
      parseAndPrepareDuelForReplay(items, /*uuid=*/"id", prepared->dump());
  EXPECT_EQ(*preparedAgain, *prepared);
}

// The record doesn't contain the players' decks. So both get one copy of each card in their first hand, and
// of each card in the log, whoever has played, discarded or drawn it. The opponent's cards do no harm, since
// replays take the played cards from the log.
TEST_F(ReplayTest, ReplayDecksContainTheFirstHandAndAllCardsInTheLog) {
  duel["p1_init_hand"] = "c_red_monk,d_red_arrow";
  duel["p2_init_hand"] = "c_blue_sprite";
  duel["log"] = playedCard(/*player=*/0, "c_red_monk", /*drawn=*/"w_red_hatchet") +
                discardedCard(/*player=*/1, "c_blue_sprite", /*drawn=*/"") + skippedTurn(/*player=*/0);
  const BattleData replay = replayOf(items, prepare());
  EXPECT_EQ(replay.players[0].deck, "c_blue_sprite:1;c_red_monk:1;d_red_arrow:1;w_red_hatchet:1");
  EXPECT_EQ(replay.players[1].deck, "c_blue_sprite:1;c_red_monk:1;w_red_hatchet:1");
}

TEST_F(ReplayTest, ReplayStartsLikeTheRecordedDuel) {
  duel["p1_init_hand"] = "c_red_monk,d_red_arrow";
  duel["gamestart"]["hp"] = {3, 4};
  duel["initial_seed"] = 7;
  const BattleData replay = replayOf(items, prepare());
  EXPECT_THAT(replay.players[0].hand, ElementsAre("c_red_monk", "d_red_arrow"));
  EXPECT_EQ(replay.players[1].hp, 4u);
  EXPECT_EQ(replay.seed, 7u);
  const std::string spectator = "se@keeper";
  EXPECT_EQ(replay.myIndex(spectator), 0u) << "spectators should see the duel from the first player's side";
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
