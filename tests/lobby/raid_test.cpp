#include "lobby/battles/raid_units.h"
#include "tests/lobby/items_fixture.h"

namespace lobby {
namespace {

using runtime::Record;
using testing::Contains, testing::Each, testing::HasSubstr, testing::Not, testing::SizeIs;

struct RaidTest : ItemsFixture {
  runtime::PRNG chance{7};

  std::vector<std::string> units(std::uint32_t league, const Record& fused, const Record& levels) {
    return extract_best_units(items, league, {{{"units", fused}, {"grinds", levels}}, items}, chance);
  }
};

TEST_F(RaidTest, RaidUsesTheBestUnitsOfALeague) {
  const Record none = Record::array(), untrained = Record::object();
  const auto beginners = units(0, none, untrained);
  EXPECT_THAT(beginners, SizeIs(6));
  EXPECT_THAT(beginners, Each(testing::Truly([&](const std::string& id) {
                const auto* unit = items.find<InventoryUnitCardSKU>(id);
                return unit->tier == 1 && !unit->fused;
              })));

  // A highly upgraded unit is always chosen for a raid. A fused unit must also be owned, and its tier must be
  // allowed in the league.
  const std::string fused = *std::ranges::find_if(items.cards_by_tier[2].units, [&](const auto& id) {
    return items.find<InventoryUnitCardSKU>(id)->fused;
  });
  const Record levels = {{fused, 9}};
  EXPECT_THAT(units(1, Record::array({fused}), levels), Contains(fused));
  EXPECT_THAT(units(1, none, levels), Not(Contains(fused)));
  EXPECT_THAT(units(0, Record::array({fused}), levels), Not(Contains(fused)));
}

TEST_F(RaidTest, ErrorNamesTheFaultyFieldOfAVictim) {
  const Record victim = {{"qvuid", "se@vera"},
                         {"league", 2},
                         {"units", Record::array({"c_red_monk"})},
                         {"grinds", {{"c_red_monk", 2}}}};
  EXPECT_FALSE(RaidCandidate(victim, items).name);
  const std::pair<const char*, Record> faults[] = {{"qvuid", "vera"},
                                                   {"league", 5},
                                                   {"units", Record::array({"c_red_nobody"})},
                                                   {"units", nullptr},
                                                   {"grinds", {{"c_red_nobody", 1}}},
                                                   {"grinds", {{"c_red_monk", "much"}}},
                                                   {"rating", "much"}};
  for (const auto& [key, value] : faults) {
    Record wrong = victim;
    wrong[key] = value;
    try {
      RaidCandidate(wrong, items);
      ADD_FAILURE() << key << value;
    } catch (const std::runtime_error& error) {
      EXPECT_THAT(error.what(), HasSubstr(key));
    }
  }
}

}  // namespace
}  // namespace lobby
