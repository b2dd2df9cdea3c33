#include "lobby/battles/raid_units.h"
#include "tests/lobby/items_fixture.h"

namespace lobby {
namespace {

using runtime::Record;
using testing::Contains, testing::HasSubstr, testing::Not, testing::SizeIs;

struct RaidTest : ItemsFixture {
  static constexpr std::uint32_t lowestLeague = 0;  // allows only units of tier 1
  static constexpr std::uint32_t secondLeague = 1;  // also allows those of tier 2
  runtime::PRNG chance{/*seed=*/7};

  // Returns the units with which a player goes on a raid. All players own the basic units, but fused ones
  // only if they are in the list.
  std::vector<std::string> unitsForRaid(std::uint32_t league, const Record& ownedFusedUnits,
                                        const Record& cardLevels) {
    const RaidForces forces({{"units", ownedFusedUnits}, {"grinds", cardLevels}}, items);
    return extract_best_units(items, league, forces, chance);
  }
  // Returns the first fused unit of tier 2.
  std::string fusedUnitOfTier2() const {
    for (const std::string& id : items.cards_by_tier[2].units) {
      if (items.find<InventoryUnitCardSKU>(id)->fused) return id;
    }
    throw std::logic_error("tier 2 should have a fused unit");
  }
};

TEST_F(RaidTest, BeginnersGoOnARaidWithBasicUnits) {
  const Record noFusedUnits = Record::array(), noUpgrades = Record::object();
  const std::vector<std::string> units = unitsForRaid(lowestLeague, noFusedUnits, noUpgrades);
  EXPECT_THAT(units, SizeIs(6));
  for (const std::string& id : units) {
    const auto* unit = items.find<InventoryUnitCardSKU>(id);
    EXPECT_EQ(unit->tier, 1) << id;
    EXPECT_FALSE(unit->fused) << id;
  }
}

// Upgrades make a fused unit of tier 2 the best one.
TEST_F(RaidTest, RaidUsesTheBestUnitThatIsOwnedAndAllowedInTheLeague) {
  const std::string bestUnit = fusedUnitOfTier2();
  const Record upgrades = {{bestUnit, 9}};  // its level
  const Record owned = Record::array({bestUnit}), notOwned = Record::array();
  EXPECT_THAT(unitsForRaid(secondLeague, owned, upgrades), Contains(bestUnit));
  EXPECT_THAT(unitsForRaid(secondLeague, notOwned, upgrades), Not(Contains(bestUnit)));
  EXPECT_THAT(unitsForRaid(lowestLeague, owned, upgrades), Not(Contains(bestUnit)))
      << "the league doesn't allow tier 2";
}

// The victim of a raid is another player, whose record the server sends.
TEST_F(RaidTest, ErrorNamesTheFaultyFieldOfAVictim) {
  const Record validVictim = {{"qvuid", "se@vera"},
                              {"league", 2},
                              {"units", Record::array({"c_red_monk"})},
                              {"grinds", {{"c_red_monk", 2}}}};  // levels of cards
  EXPECT_FALSE(RaidCandidate(validVictim, items).name) << "a victim needs no name";

  const std::pair<const char*, Record> faults[] = {
      {"qvuid", "vera"},                           // without the network, such as "se@"
      {"league", 5},                               // the highest league is 4
      {"units", Record::array({"c_red_nobody"})},  // there is no such card
      {"units", nullptr},                          // required
      {"grinds", {{"c_red_nobody", 1}}},
      {"grinds", {{"c_red_monk", "much"}}},  // not a number
      {"rating", "much"}};
  for (const auto& [field, faultyValue] : faults) {
    Record victim = validVictim;
    victim[field] = faultyValue;
    try {
      RaidCandidate(victim, items);
      ADD_FAILURE() << field << " shouldn't be accepted: " << faultyValue;
    } catch (const std::runtime_error& error) {
      EXPECT_THAT(error.what(), HasSubstr(field));
    }
  }
}

}  // namespace
}  // namespace lobby
