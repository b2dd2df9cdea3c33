/*
 * Simulates the days of one player on a server::Game with a database in memory and a clock that is
 * moved by hand. passDay() waits for the visits of a day and runs them one by one; a visit logs
 * in, buys, collects and spends, then fills its remaining minutes with battles. Requests go
 * through ask(), which runs them inside change(), and change() books the difference in each
 * resource under a purpose. Time moves through pass(), so a visit ends once its activities have
 * used up minutesLeft_.
 */
#include "life.h"

#include <algorithm>
#include <cmath>

#include "core/formats.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/tutorial_stages.h"
#include "server/first_clans.h"
#include "server/login_record.h"
#include "server/operations.h"
#include "server/store.h"

using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;
using server::Player;

// The game gets references to the clock, timers, log and database, so these members must stay
// declared before it.
Life::Life(const server::Rules& rules, Habits habits, unsigned seed)
    : rules(rules),
      habits(std::move(habits)),
      random(seed),
      game(
          rules, database_, clock_, timers_, log_, [](const auto&, auto) {}, [](const auto&, auto) {}) {
  log_.sink = [](const std::string&) {};
  constexpr double midnight = 20000 * core::MS_IN_DAY;
  // The registration falls on the hour of the day's last visit, such as 20:00 for visits at 8 and
  // 20, so there must be at least one visit. `this->` is needed because the parameter of the same
  // name has been moved from.
  clock_.startedAt = midnight + this->habits.visits.back().hour * core::MS_IN_HOUR;
  server::beginClans(rules, database_, clock_.unixTime());
  Record player = server::modelPlayer(*rules.file, "new");
  for (const char* ofLogins : {"age_days", "mail"}) player.erase(ofLogins);
  player["user"]["reg_date"] = clock_.unixTime();
  server::setDates(player, clock_.unixTime());
  database_.save(server::Database::Table::players, id, player);
  gameClock.setGametime(0);
}

// Requests

void Life::change(const std::string& purpose, const std::function<void(Player& player)>& change) {
  std::map<std::string_view, double> gains;
  // Each gain starts as minus the old total, and the new total is added after the change: 100
  // coins before and 130 after give 30. A gain and a cost of the same resource within one call
  // therefore cancel out, and only the net amount is booked.
  game.change([&] {
    for (const auto& resource : lobby::resources) {
      gains[resource.name] = -double(game.player(id).total(resource.name));
    }
    change(game.player(id));
    for (const auto& resource : lobby::resources) {
      gains[resource.name] += game.player(id).total(resource.name);
    }
  });
  for (const auto& [resource, gain] : gains) {
    if (gain != 0) (gain > 0 ? income : expenses)[std::string(resource)][purpose] += std::abs(gain);
  }
}

Record Life::ask(const char* operation, const Record& data, const std::string& purpose) {
  const server::OperationRow* row = server::findOperation(operation);
  if (!row) throw std::logic_error(std::string(operation) + " is not an operation");
  Record answer;
  try {
    // A refusal leaves change() as an exception before it reaches the ledgers, so rejected
    // requests book nothing.
    change(purpose, [&](Player&) { answer = row->run({game, id, data}); });
  } catch (const server::Refusal&) {
    return nullptr;
  }
  // Null is reserved for rejections, so an operation without an answer returns an empty object.
  return answer.is_null() ? Record::object() : answer;
}

std::uint32_t Life::total(const char* resource) {
  return look([&](const Player& player) { return player.total(resource); });
}

std::uint32_t Life::level(const std::string& item) {
  return look([&](const Player& player) {
    return player.itemNumber(item) > 0 ? player.itemNumber(item, "L") + 1 : 0;
  });
}

bool Life::isBusy(const std::string& building) {
  return look([&](const Player& player) { return player.itemNumber(building, "U") > 0; });
}

// Moves the server's clock (milliseconds), the game clock (seconds) and the rest of the visit
// together. minutesLeft_ may fall below 0, which also ends the visit.
void Life::pass(double minutes) {
  clock_.advance(minutes * core::MS_IN_MINUTE);
  gameClock.advance(minutes * 60);
  minutesLeft_ -= minutes;
}

// The draw is at least 0 and below 1, so a chance of 0 or less fails and one of 1 or more
// succeeds.
bool Life::succeeds(double chance) { return std::uniform_real_distribution<>()(random) < chance; }

// Cards

static double powerOf(const lobby::InventoryUnitCardSKU& kind, std::uint32_t level) {
  constexpr double oddOnes = 20;  // power of cards without corners, whose strength is a skill
  double power = 0;
  // Levels count from 0 here, and a corner of 0 doesn't grow: corners 3, 5 and 0 at level 2 give 5
  // + 7 + 0 = 12.
  for (const std::uint32_t corner : kind.default_corners) power += corner > 0 ? corner + level : 0;
  return power > 0 ? power : oddOnes;
}

std::vector<std::string> Life::bestUnits(UnitLevel comparedAt) {
  return look([&](const Player& player) {
    std::vector<std::pair<double, std::string>> units;
    for (const std::string& id : rules.items.unit_cards) {
      const auto& kind = *rules.items.find<lobby::InventoryUnitCardSKU>(id);
      // league() counts from 0: at 0, cards of tier 1 are allowed and those of tier 2 aren't.
      if (!player.ownsCard(id) || kind.tier > player.league() + 1) continue;
      const int highest = rules.variables.MAX_UNIT_CARD_LEVEL - 1;
      // Negative power makes the ascending sort put the strongest first; equal ones are ordered by
      // id.
      units.emplace_back(
          -powerOf(kind, comparedAt == UnitLevel::highest ? highest : player.itemNumber(id, "L")), id);
    }
    std::ranges::sort(units);
    std::vector<std::string> best;
    std::uint32_t copies = 0;
    for (const auto& [power, id] : units) {
      // Each card counts with all the copies a deck may hold, so the last one can take the sum
      // past the maximum.
      if (copies >= lobby::DeckPreset::MAX_UNIT_CARDS) break;
      copies += rules.items.find<lobby::InventoryCardSKU>(id)->limit;
      best.push_back(id);
    }
    return best;
  });
}

double Life::strength() {
  constexpr double most = 38;
  double power = 0, copies = 0;
  for (const std::string& id : bestUnits(UnitLevel::current)) {
    const auto& kind = *rules.items.find<lobby::InventoryUnitCardSKU>(id);
    // level() can return 0 for a default card without a record; max() keeps the unsigned
    // subtraction from wrapping around. Weighted by copies, power 20 three times and 30 once
    // average 22.5, a strength of about 0.59.
    power += powerOf(kind, std::max(level(id), 1u) - 1) * kind.limit;
    copies += kind.limit;
  }
  return power / copies / most;
}

// Days

void Life::passDay() {
  ++days_;
  if (days_ == 1) return visit(habits.visits.back().minutes + 20);
  // In milliseconds since the registration. With a last visit at 20:00, the midnight before day 2
  // is 24 - 20 = 4 hours after it, and a visit at 8 begins about 12 hours after it.
  const double midnight = (days_ - 1) * core::MS_IN_DAY - habits.visits.back().hour * core::MS_IN_HOUR;
  for (const auto& [hour, minutes] : habits.visits) {
    const double late = std::uniform_real_distribution<>(-0.7, 0.7)(random);
    const double begin = midnight + (hour + late) * core::MS_IN_HOUR;
    // If the previous visit ran past this beginning, the next one follows at once, since the clock
    // can't go back. Waiting also lowers minutesLeft_, which visit() then sets anew.
    pass(std::max(begin - clock_.milliseconds(), 0.0) / core::MS_IN_MINUTE);
    visit(minutes);
  }
}

void Life::visit(double minutes) {
  minutesLeft_ = minutes;
  logIn();
  if (level("bld_goldmine") == 0 && days_ == 1) takeLessons();
  // Stops at the first purchase of a later day, so the purchases must be sorted by day.
  while (bought_ < habits.purchases.size() && habits.purchases[bought_].day <= days_) {
    buy(habits.purchases[bought_++]);
  }
  collect();
  spend(*this);
  joinEvent(*this);
  explore(*this, minutes / 2);
  takeTrials(*this);
  if (minutesLeft_ > 10) enterDungeon(*this);
  for (int raids = 0; minutesLeft_ > 0;) {
    // A raid that isn't possible falls through to a duel.
    if (succeeds(0.4) && raid(*this)) {
      ++raids;
    } else {
      duel(*this);
    }
  }
  // Collects again, so that rewards earned during this visit can be spent before it ends.
  collect();
  spend(*this);
}

void Life::logIn() {
  change("login", [&](Player& player) {
    player.record["logins"] = toUnsigned(player.record["logins"]) + 1;
    player.user()["last_login_ms"] = player.now;
    game.calendar.updateEvents(player);
  });
  ask("misc: collect_dailybonus", {}, "daily bonus");
}

// The lessons build a mine, a forge and a laboratory, and end with a fused card.
void Life::takeLessons() {
  using Stages = lobby::TutorialStages;
  // Each finished lesson takes 5 minutes, so the three take 15 from the first visit.
  const auto finish = [&](const char* lesson) {
    const int steps = Stages::find(lesson)->steps;
    ask("misc: finalize_tutorial", {{"sku_id", lesson}, {"steps_done", steps}}, "lessons");
    pass(5);
  };
  const auto build = [&](const char* id) { ask("shop.purchase", {{"sku_id", id}}, "buildings"); };
  finish(Stages::STAGE_FIRST_DUEL);
  build("bld_goldmine");
  finish(Stages::STAGE_BUILD_MINE);
  build("bld_smith");
  ask("unit_card.upgrade", {{"id", "c_red_musketer"}, {"tutorial", true}, {"use_catalyst", true}}, "units");
  build("bld_alchemylab");
  ask("shop.purchase", {{"sku_id", "booster_1"}, {"tutorial_mode", "sp_red_smash"}}, "boosters");
  ask("fuse.card", {{"desired_sku", "c_red_exorcist"}, {"recipe", "c_red_musketer+sp_red_smash"}}, "fusing");
  finish(Stages::STAGE_COMPLEX);
}

void Life::collect() {
  for (const std::string& mine : rules.items.mines) {
    ask("building.mine_collect", {{"building_id", mine}}, "mines");
    // miners_ counts those already placed, over all mines and visits. A failed draw leaves the
    // rest for the next mine or a later call.
    while (miners_ < total("miners") && succeeds(0.9)) {
      std::uint32_t place = 0;
      constexpr std::uint32_t places = 25;
      const auto isTaken = [&] {
        // A rejection is taken to mean that the place is occupied, and the next one is tried.
        return ask("building.mine_assign_slot", {{"building_id", mine}, {"index", place}}, "").is_null();
      };
      while (place < places && isTaken()) ++place;
      // No place accepted the miner, so it must not be counted as placed.
      if (place == places) break;
      ++miners_;
    }
  }
  for (const std::string& chest : rules.items.trophies) ask("trophy.open", {{"sku_id", chest}}, "chests");
  for (const auto& [quest, values] : rules.value("players.new.session.daily_quests").items()) {
    ask("misc: consume_quest_reward", {{"id", quest}}, "quests");
  }
  ask("misc: consume_secret_chest", {}, "secret chest");
  ask("misc: pickup_dragonegg", {}, "dragon egg");
  ask("clan: collect_pending_honor", {}, "clan");

  const auto earned =
      look([](const Player& player) { return toUnsigned(member(player.user(), "achievements")); });
  for (std::uint32_t bit = 0; bit < 24; ++bit) {  // 8 categories with 3 achievements; 4 categories a page
    if (!(earned >> bit & 1)) continue;
    // Bit 14 is category 4 and its achievement 2. Category 4 is the first on the second page, so
    // the row is 2 + 3 = 5 and the slot is 0.
    const std::uint32_t category = bit / 3, row = bit % 3 + 3 * (category / 4);
    ask("misc: collect_achievement_reward", {{"row_index", row}, {"reward_slots", {category % 4}}},
        "achievements");
  }
  // Spins until the server refuses, with slots requested before each spin.
  do {
    ask("misc: generate_lottery_slots", {}, "lottery");
  } while (!ask("misc: spin_lottery", {}, "lottery").is_null());
}

void Life::buy(const Habits::Purchase& purchase) {
  // visit() has already raised bought_, so the ids start at "payment 1" and differ for each
  // purchase. substr(3) drops "se@" from the player's id.
  const Record payment = {{"id", "payment " + std::to_string(bought_)},
                          {"product", purchase.product},
                          {"payload", "se;" + id.substr(3) + ";x;x"}};
  // Booking the payment and handing over the goods share one change, so that the goods are counted
  // as "bought".
  change("bought", [&](Player& player) {
    server::bookPayment(game, payment);
    const Record goods = server::nextTransaction(game, player);
    if (!goods.is_null()) server::endTransaction(game, player, toText(goods["id"]));
  });
}
