#include "bot.h"

#include "core/formats.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/tutorial_stages.h"
#include "server/first_clans.h"
#include "server/login_record.h"
#include "server/operations.h"
#include "server/store.h"

using lobby::ItemKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;
using server::Player;

// Returns the record of a player who registers now.
static Record newPlayer(const server::Rules& rules, double unixTime) {
  Record player = server::modelPlayer(*rules.file, "new");
  player.erase("mail");  // the bot reads no mail
  player.erase("age_days");
  player["user"]["reg_date"] = unixTime;
  server::replaceRelativeDates(player, unixTime);
  return player;
}

static void ignoreMessage(const std::string& /*receiver*/, const Record& /*message*/) {}

Bot::Bot(const server::Rules& rules, Habits habits, unsigned seed)
    : rules(rules),
      habits(std::move(habits)),
      random(seed),
      game(rules, database_, clock_, timers_, log_, /*push=*/ignoreMessage, /*publish=*/ignoreMessage) {
  log_.sink = [](const std::string&) {};                      // discards the log
  constexpr double firstMidnight = 20000 * core::MS_IN_DAY;   // Unix time of an arbitrary day
  const Habits::Visit& evening = this->habits.visits.back();  // when the player registers
  clock_.startedAt = firstMidnight + evening.hour * core::MS_IN_HOUR;
  server::beginClans(rules, database_, clock_.unixTime());
  database_.save(server::Database::Table::players, id, newPlayer(rules, clock_.unixTime()));
  worldMapClock.setGametime(0);  // it counts the seconds since the registration
}

// Requests

void Bot::changePlayer(const std::string& purpose, const std::function<void(Player& player)>& change) {
  using Totals = std::map<std::string_view, double>;  // by resource
  const auto currentTotals = [this] {
    Totals totals;
    for (const auto& resource : lobby::resources)
      totals[resource.name] = game.player(id).total(resource.name);
    return totals;
  };
  Totals before, after;
  game.runTransaction([&] {
    before = currentTotals();
    change(game.player(id));
    after = currentTotals();
  });
  for (const auto& [resource, total] : after) {
    const double gain = total - before[resource];
    if (gain > 0) income[std::string(resource)][purpose] += gain;
    if (gain < 0) expenses[std::string(resource)][purpose] -= gain;
  }
}

Record Bot::request(const char* operation, const Record& data, const std::string& purpose) {
  const server::OperationRow* row = server::findOperation(operation);
  if (!row) throw std::logic_error(std::string(operation) + " is not an operation");
  Record answer;
  try {
    changePlayer(purpose, [&](Player&) { answer = row->run({game, id, data}); });
  } catch (const server::Refusal&) {
    return nullptr;
  }
  return answer.is_null() ? Record::object() : answer;  // null would mean that the request was rejected
}

bool Bot::perform(const char* operation, const Record& data, const std::string& purpose) {
  return !request(operation, data, purpose).is_null();
}

std::uint32_t Bot::total(const char* resource) {
  return readPlayer([&](const Player& player) { return player.total(resource); });
}

std::uint32_t Bot::level(const std::string& item) {
  return readPlayer([&](const Player& player) {
    const bool isOwned = player.amountOf(item) > 0;
    return isOwned ? player.itemValue(item, ItemKey::LEVEL) + 1 : 0;
  });
}

bool Bot::isBeingUpgraded(const std::string& building) {
  return readPlayer(
      [&](const Player& player) { return player.itemValue(building, ItemKey::UPGRADE_END) > 0; });
}

void Bot::passTime(double minutes) {
  clock_.advance(minutes * core::MS_IN_MINUTE);
  worldMapClock.advance(minutes * 60);
  minutesLeft_ -= minutes;
}

bool Bot::succeeds(double chance) { return std::uniform_real_distribution<>()(random) < chance; }

// Cards

// Returns the sum of the card's corners at this level, which counts from 0.
static double powerOf(const lobby::InventoryUnitCardSKU& kind, std::uint32_t level) {
  constexpr double powerWithoutCorners = 20;  // of cards whose strength is a skill
  double power = 0;
  for (const std::uint32_t corner : kind.default_corners)
    if (corner > 0) power += corner + level;
  return power > 0 ? power : powerWithoutCorners;
}

std::vector<std::string> Bot::bestUnits(UnitLevel comparedAt) {
  return readPlayer([&](const Player& player) {
    std::vector<std::pair<double, std::string>> units;  // with negative powers, to sort the strongest first
    for (const std::string& id : rules.items.unit_cards) {
      const auto& kind = *rules.items.find<lobby::InventoryUnitCardSKU>(id);
      if (!player.ownsCard(id) || kind.tier > player.league() + 1) continue;
      const std::uint32_t level = comparedAt == UnitLevel::highest ? rules.variables.MAX_UNIT_CARD_LEVEL - 1
                                                                   : player.itemValue(id, ItemKey::LEVEL);
      units.emplace_back(-powerOf(kind, level), id);
    }
    std::ranges::sort(units);

    std::vector<std::string> deck;
    std::uint32_t copies = 0;
    for (const auto& [negativePower, id] : units) {
      if (copies >= lobby::DeckPreset::MAX_UNIT_CARDS) break;
      copies += rules.items.find<lobby::InventoryCardSKU>(id)->limit;
      deck.push_back(id);
    }
    return deck;
  });
}

double Bot::strength() {
  constexpr double averageOfBestDeck = 38;  // roughly, with all units at the forge's highest level
  double power = 0, numCards = 0;
  for (const std::string& id : bestUnits(UnitLevel::current)) {
    const auto& kind = *rules.items.find<lobby::InventoryUnitCardSKU>(id);
    power += powerOf(kind, unitLevelFromZero(id)) * kind.limit;  // the deck has as many copies as allowed
    numCards += kind.limit;
  }
  return power / numCards / averageOfBestDeck;
}

// Days

void Bot::passDay() {
  ++days_;
  const Habits::Visit& evening = habits.visits.back();
  if (days_ == 1) {  // the player registers in the evening, and stays longer than usual
    visit(evening.minutes + 20);
    return;
  }
  // Today's midnight by `clock_`, which was 0 at the registration, in the evening of the first day
  const double midnight = (days_ - 1) * core::MS_IN_DAY - evening.hour * core::MS_IN_HOUR;
  for (const auto& [hour, minutes] : habits.visits) {
    const double delay = std::uniform_real_distribution<>(-0.7, 0.7)(random);  // hours
    const double begin = midnight + (hour + delay) * core::MS_IN_HOUR;
    passTime(std::max(begin - clock_.milliseconds(), 0.0) / core::MS_IN_MINUTE);
    visit(minutes);
  }
}

void Bot::visit(double minutes) {
  minutesLeft_ = minutes;
  logIn();
  if (level("bld_goldmine") == 0 && days_ == 1) takeLessons();
  buyPlannedProducts();
  collectRewards();
  spend(*this);
  joinEvent(*this);
  explore(*this, minutes / 2);
  takeTrials(*this);
  if (minutesLeft_ > 10) enterDungeon(*this);
  while (minutesLeft_ > 0) {
    const bool wantsRaid = succeeds(0.4);
    const bool hasRaided = wantsRaid && raid(*this);
    if (!hasRaided) duel(*this);
  }
  collectRewards();
  spend(*this);
}

void Bot::logIn() {
  changePlayer("login", [&](Player& player) {
    player.record["logins"] = toUnsigned(player.record["logins"]) + 1;
    player.user()["last_login_ms"] = player.now;
    game.calendar.updateEvents(player);
  });
  perform("misc: collect_dailybonus", {}, "daily bonus");
}

// The lessons build a mine, a forge and a laboratory, and end with a fused card.
void Bot::takeLessons() {
  using Stages = lobby::TutorialStages;
  const auto finish = [&](const char* lesson) {
    const int steps = Stages::find(lesson)->steps;
    perform("misc: finalize_tutorial", {{"sku_id", lesson}, {"steps_done", steps}}, "lessons");
    passTime(5);
  };
  const auto build = [&](const char* building) {
    perform("shop.purchase", {{"sku_id", building}}, "buildings");
  };
  finish(Stages::STAGE_FIRST_DUEL);
  build("bld_goldmine");
  finish(Stages::STAGE_BUILD_MINE);
  build("bld_smith");
  perform("unit_card.upgrade", {{"id", "c_red_musketer"}, {"tutorial", true}, {"use_catalyst", true}},
          "units");
  build("bld_alchemylab");
  perform("shop.purchase", {{"sku_id", "booster_1"}, {"tutorial_mode", "sp_red_smash"}}, "boosters");
  perform("fuse.card", {{"desired_sku", "c_red_exorcist"}, {"recipe", "c_red_musketer+sp_red_smash"}},
          "fusing");
  finish(Stages::STAGE_COMPLEX);
}

// Operations such as "misc: spin_lottery" are commands, which clients send in a request "misc.commands".
void Bot::collectRewards() {
  for (const std::string& mine : rules.items.mines) {
    perform("building.mine_collect", {{"building_id", mine}}, "mines");
    fillMine(mine);  // for the next time, since miners increase the yield
  }
  for (const std::string& chest : rules.items.trophies) perform("trophy.open", {{"sku_id", chest}}, "chests");
  for (const auto& [quest, values] : rules.value("players.new.session.daily_quests").items())
    perform("misc: consume_quest_reward", {{"id", quest}}, "quests");
  perform("misc: consume_secret_chest", {}, "secret chest");
  perform("misc: pickup_dragonegg", {}, "dragon egg");
  perform("clan: collect_pending_honor", {}, "clan");
  collectAchievements();
  do {
    perform("misc: generate_lottery_slots", {}, "lottery");
  } while (perform("misc: spin_lottery", {}, "lottery"));
}

// Sends idle miners to the mine, as long as it has places. Sometimes the player forgets it.
void Bot::fillMine(const std::string& mine) {
  while (assignedMiners_ < total("miners") && succeeds(0.9)) {
    if (!assignMiner(mine)) return;
    ++assignedMiners_;
  }
}

// Returns false if all places of the mine are taken.
bool Bot::assignMiner(const std::string& mine) {
  constexpr std::uint32_t places = 25;
  for (std::uint32_t place = 0; place < places; ++place)
    if (perform("building.mine_assign_slot", {{"building_id", mine}, {"index", place}}, "")) return true;
  return false;
}

// The player's record has three bits for each category of achievements, one for each level. Requests name the
// place in the client's table: rows 0 to 2 are the levels of the first four categories, 3 to 5 of the others.
void Bot::collectAchievements() {
  constexpr std::uint32_t categories = 8, levels = 3, columns = 4;
  const std::uint32_t earned =
      readPlayer([](const Player& player) { return toUnsigned(member(player.user(), "achievements")); });
  for (std::uint32_t category = 0; category < categories; ++category) {
    const std::uint32_t column = category % columns, firstRow = category < columns ? 0 : levels;
    for (std::uint32_t level = 0; level < levels; ++level) {
      const bool isEarned = earned >> (category * levels + level) & 1;
      const Record place = {{"row_index", firstRow + level}, {"reward_slots", {column}}};
      if (isEarned) perform("misc: collect_achievement_reward", place, "achievements");
    }
  }
}

void Bot::buyPlannedProducts() {
  const std::vector<Habits::Purchase>& planned = habits.purchases;  // sorted by day
  while (numPurchases_ < planned.size() && planned[numPurchases_].day <= days_) {
    const char* product = planned[numPurchases_].product;
    ++numPurchases_;
    buy(product, /*paymentId=*/"payment " + std::to_string(numPurchases_));
  }
}

void Bot::buy(const char* product, const std::string& paymentId) {
  // Such as "se;somebody;USD;499" for the player "se@somebody". The server ignores the price.
  const std::string payload = "se;" + id.substr(3) + ";x;x";
  const Record payment = {{"id", paymentId}, {"product", product}, {"payload", payload}};
  changePlayer("bought", [&](Player& player) {
    server::bookPayment(game, payment);
    const Record goods = server::nextTransaction(game, player);
    if (!goods.is_null()) server::endTransaction(game, player, toText(goods["id"]));
  });
}
