#include "lobby/battles/boss_revivals.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/worldmap/world_map.h"
#include "runtime/lists.h"

namespace lobby {

bool BossRevivals::isPaid(const Encounter& boss) const { return runtime::holds(paid_, boss.storedCell()); }

bool BossRevivals::canPay() const { return client_.session->user.ressurectionPoints() > 0; }

void BossRevivals::pay(const Encounter& boss) {
  core::Cell cell = boss.cell;  // a copy, because the next line empties it
  boss.map->ressurectBoss(cell, boss.x, boss.y);
  client_.session->user.consumeRessurectionPoints(1);
  ++client_.session->user.stats.ressurections;
}

void BossRevivals::postponeFight(const Encounter& boss) {
  runtime::addOnce(paid_, boss.storedCell());
  // "Unsafe" means that this change isn't sent to the server, which still gets the payment.
  boss.map->putStorageCellUnsafe(boss.x, boss.y, boss.cell.storageValue());
}

void BossRevivals::rememberDefeatBy(const Encounter& boss) { client_.options.lost_to = boss.storedCell(); }

std::optional<std::uint32_t> BossRevivals::unreportedDefeat() const {
  const std::optional<double> cell = client_.options.lost_to;  // options only store numbers as double
  if (!cell) return {};
  return static_cast<std::uint32_t>(*cell);
}

void BossRevivals::markDefeatReported() { client_.options.lost_to = std::nullopt; }

void BossRevivals::readPaid(const runtime::Record& map_answer) {
  paid_.clear();
  for (const runtime::Record& cell : runtime::member(map_answer, "revived")) {
    paid_.push_back(runtime::toUnsigned(cell));
  }
}

}  // namespace lobby
