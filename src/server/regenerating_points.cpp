#include "server/regenerating_points.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "server/player.h"

using lobby::RegeneratingPool, runtime::member, runtime::Record;

namespace server {

// Records have times in milliseconds, pools in seconds.

static RegeneratingPool readPool(const Player& player, const std::string& name) {
  RegeneratingPool pool;
  pool.extra = runtime::toUnsigned(member(player.user(), name + "_extra"));
  const Record& startMs = member(player.user(), name + "_regen_start_ms");
  if (startMs.is_number()) pool.regen_start_time = runtime::toNumber(startMs) * 0.001;
  return pool;
}

static void savePool(Player& player, const std::string& name, const RegeneratingPool& pool) {
  player.user()[name + "_extra"] = pool.extra;
  if (pool.regen_start_time) player.user()[name + "_regen_start_ms"] = *pool.regen_start_time * 1000;
}

std::uint32_t pointsOf(const Player& player, const std::string& name, RegeneratingPool::Rate rate) {
  const double now = player.now * 0.001;
  return readPool(player, name).points(now, rate);
}

void spendPoints(Player& player, const std::string& name, std::uint32_t amount, RegeneratingPool::Rate rate,
                 double since) {
  // For example, a player has used 5 points since noon (`since`), and had 3 at noon. These 3 are spent as of
  // noon, so that the pool has been regenerating from then on.
  RegeneratingPool pool = readPool(player, name);
  const double start = since * 0.001;
  const std::uint32_t spentAtStart = std::min(amount, pool.points(start, rate));
  pool.consume(spentAtStart, start, rate);

  // The other 2 must have regenerated since noon, and are spent now.
  const std::uint32_t spentLater = amount - spentAtStart;
  double end = player.now * 0.001;
  const bool isTooEarly = pool.points(end, rate) < spentLater;
  if (isTooEarly) end = (player.now + clockTolerance) * 0.001;  // the client's clock may be ahead
  rejectUnless(pool.points(end, rate) >= spentLater, "not enough points");
  pool.consume(spentLater, end, rate);
  savePool(player, name, pool);
}

}  // namespace server
