#include "lobby/battles/raid_units.h"
#include "tests/lobby/items_fixture.h"

namespace lobby {
namespace {

using runtime::Record;
using testing::Contains, testing::Each, testing::HasSubstr, testing::Not, testing::SizeIs;

struct RaidTest : ItemsFixture {
  runtime::PRNG chance{7};

  // Returns the units with which a player goes on a raid. All players own the basic units, but fused ones
  // only if they are in the list.
  std::vector<std::string> unitsForRaid(std::uint32_t league, const Record& ownedFusedUnits,
                                        const Record& cardLevels) {
    return extract_best_units(items, league, {{{"units", ownedFusedUnits}, {"grinds", cardLevels}}, items},
                              chance);
  }
};

TEST_F(RaidTest, RaidUsesTheBestUnitsOfALeague) {
  constexpr std::uint32_t lowestLeague = 0, secondLeague = 1;  // allow units of tier 1, and of tiers 1 and 2
  const Record none = Record::array(), noUpgrades = Record::object();

  // Beginners own nothing but the basic units.
  const auto beginnersUnits = unitsForRaid(lowestLeague, none, noUpgrades);
  EXPECT_THAT(beginnersUnits, SizeIs(6));
  EXPECT_THAT(beginnersUnits, Each(testing::Truly([&](const std::string& id) {
                const auto* unit = items.find<InventoryUnitCardSKU>(id);
                return unit->tier == 1 && !unit->fused;
              })));

  // Upgrades make a fused unit of tier 2 the best one, but it must be owned and allowed in the league.
  const std::string fusedUnit = *std::ranges::find_if(items.cards_by_tier[2].units, [&](const auto& id) {
    return items.find<InventoryUnitCardSKU>(id)->fused;
  });
  const Record owned = Record::array({fusedUnit}), upgrades = {{fusedUnit, 9}};
  EXPECT_THAT(unitsForRaid(secondLeague, owned, upgrades), Contains(fusedUnit));
  EXPECT_THAT(unitsForRaid(secondLeague, none, upgrades), Not(Contains(fusedUnit))) << "it isn't owned";
  EXPECT_THAT(unitsForRaid(lowestLeague, owned, upgrades), Not(Contains(fusedUnit)))
      << "the league doesn't allow tier 2";
}

// The victim of a raid is another player, whose record the server sends.
TEST_F(RaidTest, ErrorNamesTheFaultyFieldOfAVictim) {
  const Record validVictim = {{"qvuid", "se@vera"},
                              {"league", 2},
                              {"units", Record::array({"c_red_monk"})},
                              {"grinds", {{"c_red_monk", 2}}}};
  EXPECT_FALSE(RaidCandidate(validVictim, items).name) << "a victim needs no name";

  const std::pair<const char*, Record> faults[] = {{"qvuid", "vera"},  // without the network, such as "se@"
                                                   {"league", 5},      // the highest league is 4
                                                   {"units", Record::array({"c_red_nobody"})},
                                                   {"units", nullptr},
                                                   {"grinds", {{"c_red_nobody", 1}}},
                                                   {"grinds", {{"c_red_monk", "much"}}},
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
