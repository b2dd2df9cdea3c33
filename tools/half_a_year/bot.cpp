#include "bot.h"

#include "core/durations.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/tutorial_stages.h"
#include "server/first_clans.h"
#include "server/model_players.h"
#include "server/operations.h"
#include "server/store.h"

using lobby::ItemKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;
using server::Player;

// Returns the record of a player who registers now.
static Record newPlayer(const server::Rules& rules, double unixTime) {
  Record player = server::modelPlayer(*rules.file, "new");
  player.erase("mail");      // the bot reads no mail
  player.erase("age_days");  // `reg_date` replaces it
  player["user"]["reg_date"] = unixTime;
  server::replaceRelativeDates(player, unixTime);
  return player;
}

Bot::Bot(const server::Rules& rules, Habits habits, unsigned seed)
    : rules(rules),
      habits(std::move(habits)),
      random(seed),
      game(rules, database_, clock_, timers_, {.limited = log_, .full = log_}, /*clients=*/{}) {
  log_.sink = [](const std::string&) {};  // discards the log

  // The player registers in the evening of an arbitrary day.
  constexpr double midnight = 20000 * core::MS_IN_DAY;  // Unix time
  const Habits::Visit& evening = this->habits.visits.back();
  clock_.startedAt = midnight + evening.hour * core::MS_IN_HOUR;
  server::beginClans(rules, database_, clock_.unixTime());
  database_.save(server::Database::Table::players, id, newPlayer(rules, clock_.unixTime()));
  worldMapClock.setGametime(0);  // it counts the seconds since the registration
}

// Requests

void Bot::changePlayer(const std::string& purpose, const std::function<void(Player& player)>& change) {
  using Totals = std::map<std::string_view, double>;  // by resource
  const auto currentTotals = [this] {
    const Player& player = game.player(id);
    Totals totals;
    for (const auto& resource : lobby::resources) totals[resource.name] = player.total(resource.name);
    return totals;
  };
  Totals before;
  Totals after;
  game.runTransaction([&] {
    before = currentTotals();
    change(game.player(id));
    after = currentTotals();
  });

  for (const auto& [name, total] : after) {
    const std::string resource(name);
    const double gain = total - before[name];
    if (gain > 0) income[resource][purpose] += gain;
    if (gain < 0) expenses[resource][purpose] += -gain;
  }
}

Record Bot::request(const char* operation, const Record& data, const std::string& purpose) {
  const server::OperationRow* row = server::findOperation(operation);
  if (!row) throw std::logic_error(std::string(operation) + " is not an operation");

  Record answer;
  const auto runOperation = [&](Player&) { answer = row->run({game, /*sender=*/id, data}); };
  try {
    changePlayer(purpose, runOperation);
  } catch (const server::Refusal&) {
    return nullptr;
  }
  if (answer.is_null()) return Record::object();  // null would mean that the request was rejected
  return answer;
}

bool Bot::perform(const char* operation, const Record& data, const std::string& purpose) {
  const Record answer = request(operation, data, purpose);
  const bool isRejected = answer.is_null();
  return !isRejected;
}

std::uint32_t Bot::total(const char* resource) {
  return readPlayer([&](const Player& player) { return player.total(resource); });
}

std::uint32_t Bot::level(const std::string& item) {
  return readPlayer([&](const Player& player) {
    const bool isOwned = player.amountOf(item) > 0;
    if (!isOwned) return 0u;
    return player.itemValue(item, ItemKey::LEVEL) + 1;  // the record counts from 0
  });
}

bool Bot::isBeingUpgraded(const std::string& building) {
  return readPlayer([&](const Player& player) {
    const auto upgradeEnd = player.itemValue(building, ItemKey::UPGRADE_END);  // 0 if there is no upgrade
    return upgradeEnd > 0;
  });
}

void Bot::passTime(double minutes) {
  clock_.advance(minutes * core::MS_IN_MINUTE);
  worldMapClock.advance(minutes * 60);
  minutesLeft_ -= minutes;
}

bool Bot::succeeds(double chance) {
  const double randomNumber = std::uniform_real_distribution<>(0, 1)(random);
  return randomNumber < chance;
}

// Cards

// Returns the sum of the card's corners at this level, which counts from 0.
static double powerOf(const lobby::InventoryUnitCardSKU& kind, std::uint32_t level) {
  double power = 0;
  for (const std::uint32_t corner : kind.default_corners) {
    const bool isUsed = corner > 0;
    if (isUsed) power += corner + level;  // each level adds 1 to the corner
  }
  constexpr double powerWithoutCorners = 20;  // of cards whose strength is a skill
  return power > 0 ? power : powerWithoutCorners;
}

std::vector<std::string> Bot::bestUnits(UnitLevel comparedAt) {
  const std::uint32_t highestLevel = rules.variables.MAX_UNIT_CARD_LEVEL - 1;  // from 0
  return readPlayer([&](const Player& player) {
    std::vector<std::pair<double, std::string>> units;  // with negative powers, to sort the strongest first
    for (const std::string& id : rules.items.unit_cards) {
      const auto& kind = *rules.items.find<lobby::InventoryUnitCardSKU>(id);
      const bool isAllowed = kind.tier <= lobby::highestTierIn(player.league());
      if (!isAllowed || !player.ownsCard(id)) continue;
      std::uint32_t level = highestLevel;
      if (comparedAt == UnitLevel::current) level = player.itemValue(id, ItemKey::LEVEL);
      units.emplace_back(-powerOf(kind, level), id);
    }
    std::ranges::sort(units);

    // Takes the strongest ones, each as often as possible, until the deck is full.
    std::vector<std::string> deck;
    std::uint32_t numCards = 0;
    for (const auto& [negativePower, id] : units) {
      const bool isFull = numCards >= lobby::DeckPreset::MAX_UNIT_CARDS;
      if (isFull) break;
      numCards += rules.items.find<lobby::InventoryCardSKU>(id)->limit;
      deck.push_back(id);
    }
    return deck;
  });
}

// Returns the average power of the cards in the best deck, compared with that of a late player's deck.
double Bot::strength() {
  double power = 0;
  double numCards = 0;
  for (const std::string& id : bestUnits(UnitLevel::current)) {
    const auto& kind = *rules.items.find<lobby::InventoryUnitCardSKU>(id);
    power += powerOf(kind, unitLevelFromZero(id)) * kind.limit;  // the deck has as many copies as allowed
    numCards += kind.limit;
  }
  const double averagePower = power / numCards;
  constexpr double averageOfBestDeck = 38;  // roughly, with all units at the forge's highest level
  return averagePower / averageOfBestDeck;
}

// Days

void Bot::passDay() {
  ++days_;
  const Habits::Visit& evening = habits.visits.back();
  const bool isFirstDay = days_ == 1;
  if (isFirstDay) {  // the player registers in the evening, and stays longer than usual
    visit(evening.minutes + 20);
    return;
  }

  // Today's midnight by `clock_`, which was 0 at the registration, in the evening of the first day
  const double midnight = (days_ - 1) * core::MS_IN_DAY - evening.hour * core::MS_IN_HOUR;
  for (const auto& [usualHour, minutes] : habits.visits) {
    const double delay = std::uniform_real_distribution<>(-0.7, 0.7)(random);  // hours
    const double begin = midnight + (usualHour + delay) * core::MS_IN_HOUR;
    const double pause = std::max(begin - clock_.milliseconds(), 0.0);  // 0 if the last visit took too long
    passTime(pause / core::MS_IN_MINUTE);
    visit(minutes);
  }
}

// Simulates one visit of about this length.
void Bot::visit(double minutes) {
  minutesLeft_ = minutes;
  logIn();
  const bool hasMine = level("bld_goldmine") > 0;  // the lessons build one
  if (!hasMine && days_ == 1) takeLessons();
  buyPlannedProducts();
  collectRewards();
  spend(*this);

  joinEvent(*this);
  explore(*this, minutes / 2);
  takeTrials(*this);
  if (minutesLeft_ > 10) enterDungeon(*this);
  while (minutesLeft_ > 0) {
    const bool wantsRaid = succeeds(0.4);
    const bool hasRaided = wantsRaid && raid(*this);  // false if the player has no raids left
    if (!hasRaided) duel(*this);
  }

  collectRewards();
  spend(*this);
}

// Changes the player's record as the server does at a login.
void Bot::logIn() {
  changePlayer("login", [&](Player& player) {
    player.record["logins"] = toUnsigned(player.record["logins"]) + 1;
    player.user()["last_login_ms"] = player.now;
    game.calendar.updateEvents(player);
  });
  perform("misc: collect_dailybonus", {}, "daily bonus");
}

// Plays the lessons for new players. They build a mine, a forge and a laboratory, and end with a fused card.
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

// Tries to collect every kind of reward. The server rejects requests for those that the player hasn't earned.
// Operations such as "misc: spin_lottery" are commands, which clients send in a request "misc.commands".
void Bot::collectRewards() {
  for (const std::string& mine : rules.items.mines) {
    perform("building.mine_collect", {{"building_id", mine}}, "mines");
    fillMine(mine);  // for the next time, since miners increase the yield
  }
  for (const std::string& chest : rules.items.trophies) {
    perform("trophy.open", {{"sku_id", chest}}, "chests");
  }
  for (const auto& [quest, values] : rules.value("players.new.session.daily_quests").items()) {
    perform("misc: consume_quest_reward", {{"id", quest}}, "quests");
  }
  perform("misc: consume_secret_chest", {}, "secret chest");
  perform("misc: pickup_dragonegg", {}, "dragon egg");
  perform("clan: collect_pending_honor", {}, "clan");
  collectAchievements();

  bool hasTicket = true;
  while (hasTicket) {
    perform("misc: generate_lottery_slots", {}, "lottery");  // the prizes of the next spin
    hasTicket = perform("misc: spin_lottery", {}, "lottery");
  }
}

// Sends idle miners to the mine, as long as it has places. Sometimes the player forgets it.
void Bot::fillMine(const std::string& mine) {
  while (assignedMiners_ < total("miners")) {
    const bool remembers = succeeds(0.9);
    if (!remembers) return;
    const bool isAssigned = assignMiner(mine);
    if (!isAssigned) return;
    ++assignedMiners_;
  }
}

// Sends a miner to the first free place of the mine. Returns false if all are taken.
bool Bot::assignMiner(const std::string& mine) {
  constexpr std::uint32_t places = 25;
  for (std::uint32_t place = 0; place < places; ++place) {
    const Record request = {{"building_id", mine}, {"index", place}};
    const bool wasFree = perform("building.mine_assign_slot", request, /*purpose=*/"");
    if (wasFree) return true;
  }
  return false;
}

// The player's record has three bits for each category of achievements, one for each level. Requests name the
// place in the client's table: rows 0 to 2 are the levels of the first four categories, 3 to 5 of the others.
void Bot::collectAchievements() {
  constexpr std::uint32_t categories = 8;
  constexpr std::uint32_t levels = 3;
  constexpr std::uint32_t columns = 4;
  const std::uint32_t earned =
      readPlayer([](const Player& player) { return toUnsigned(member(player.user(), "achievements")); });
  for (std::uint32_t category = 0; category < categories; ++category) {
    const std::uint32_t column = category % columns;
    const std::uint32_t firstRow = category < columns ? 0 : levels;
    for (std::uint32_t level = 0; level < levels; ++level) {
      const std::uint32_t bit = category * levels + level;
      const bool isEarned = earned >> bit & 1;
      if (!isEarned) continue;
      const Record place = {{"row_index", firstRow + level}, {"reward_slots", {column}}};
      perform("misc: collect_achievement_reward", place, "achievements");
    }
  }
}

// Buys what the player's habits contain for today, or for earlier days.
void Bot::buyPlannedProducts() {
  while (numPurchases_ < habits.purchases.size()) {
    const Habits::Purchase& next = habits.purchases[numPurchases_];  // they are sorted by day
    if (next.day > days_) return;
    ++numPurchases_;
    buy(next.product, /*paymentId=*/"payment " + std::to_string(numPurchases_));
  }
}

// Pays with real money, and receives the goods.
void Bot::buy(const char* product, const std::string& paymentId) {
  // Such as "se;somebody;USD;499" for the player "se@somebody". The server ignores the price.
  const std::string idWithoutPlatform = id.substr(3);
  const std::string payload = "se;" + idWithoutPlatform + ";x;x";
  const Record payment = {{"id", paymentId}, {"product", product}, {"payload", payload}};
  changePlayer("bought", [&](Player& player) {
    server::bookPayment(game, payment);
    const Record goods = server::nextGoods(game, player);
    if (!goods.is_null()) server::confirmGoods(game, player, toText(goods["id"]));
  });
}
