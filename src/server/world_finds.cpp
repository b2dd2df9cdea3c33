#include "server/world_finds.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "server/counters.h"
#include "server/player.h"

using core::Cell, runtime::Record;

namespace server {

// For each Cell::Encounter, the largest share of cells that can have it in the long run. Lobbies draw the
// encounters, so the server can only check their number. Each draw that misses a kind makes it likelier, so
// the shares were measured by exploring whole worlds in many orders, including the most favourable ones.
static constexpr double largestSharesOfCells[] = {0, 0.29, 0.31, 0.16};

const lobby::Discovery& requireDiscovery(const Cell& cell) {
  const lobby::Discovery* discovery = lobby::discoveryIn(cell);
  rejectUnless(discovery, "no such find");
  return *discovery;
}

std::size_t indexOfDiscovery(const Cell& cell) {
  const lobby::Discovery* first = std::begin(lobby::discoveries);
  const lobby::Discovery* discovery = &requireDiscovery(cell);
  return static_cast<std::size_t>(discovery - first);
}

// Returns the highest number of such discoveries to expect after exploring so many cells. For example, up to
// 31% of the cells have a chest. Small chests have a weight of 30, and all chests together 70. So 30 / 70 of
// the chests are small.
static double mostExpected(const lobby::Discovery& discovery, double exploredCells) {
  double weightOfKind = 0;
  for (const lobby::Discovery& other : lobby::discoveries) {
    const bool isSameKind = other.encounter == discovery.encounter;
    if (isSameKind) weightOfKind += other.weight;
  }
  const double shareOfKind = largestSharesOfCells[discovery.encounter];
  return shareOfKind * discovery.weight / weightOfKind * exploredCells;
}

// Throws a Refusal if the number of finds is too many standard deviations above the expected one.
static void rejectIfImprobable(std::uint32_t finds, double expected, double mostDeviations) {
  static constexpr double tolerance = 5;  // for players who have explored few cells
  const double standardDeviation = std::sqrt(expected);
  const double most = expected + mostDeviations * standardDeviation + tolerance;
  rejectUnless(finds <= most, "more finds than luck explains");
}

void countFinds(Player& player, const FindCounts& found, std::uint32_t explored) {
  Record& saved = player.record["finds"];
  const double exploredInAll = increase(saved["fields"], explored);
  Record& totals = saved["told"];  // by discovery, as clients have reported them
  if (!totals.is_array()) totals = FindCounts{};
  std::uint32_t bosses = 0, newBosses = 0;  // with any reward
  for (std::size_t i = 0; i < found.size(); ++i) {
    const lobby::Discovery& discovery = lobby::discoveries[i];
    const std::uint32_t newFinds = found[i];
    const std::uint32_t total = increase(totals[i], newFinds);
    const double expected = mostExpected(discovery, exploredInAll);
    if (newFinds > 0) rejectIfImprobable(total, expected, /*mostDeviations=*/6);
    if (discovery.encounter == Cell::ENCOUNTER_BOSS) {
      bosses += total;
      newBosses += newFinds;
    }
  }
  // The number of all bosses varies less, since each draw that misses them makes them likelier.
  const double mostExpectedBosses = largestSharesOfCells[Cell::ENCOUNTER_BOSS] * exploredInAll;
  if (newBosses > 0) rejectIfImprobable(bosses, mostExpectedBosses, /*mostDeviations=*/3);
}

}  // namespace server
