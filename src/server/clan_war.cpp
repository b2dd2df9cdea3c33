#include "server/clan_war.h"

#include <algorithm>
#include <array>

#include "runtime/lists.h"
#include "server/player.h"
#include "server/rules.h"

using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// Records

namespace {

struct FighterField {
  const char* name;
  std::uint32_t ClanWar::Fighter::*value;
};
constexpr FighterField fighterFields[] = {
    {"hp", &ClanWar::Fighter::hp},         {"x", &ClanWar::Fighter::x},
    {"y", &ClanWar::Fighter::y},           {"nx", &ClanWar::Fighter::nx},
    {"ny", &ClanWar::Fighter::ny},         {"buff", &ClanWar::Fighter::buff},
    {"debuff", &ClanWar::Fighter::debuff}, {"dmg", &ClanWar::Fighter::dmg},
    {"act", &ClanWar::Fighter::act},       {"mrk", &ClanWar::Fighter::mrk},
    {"victim", &ClanWar::Fighter::victim}, {"actions", &ClanWar::Fighter::actions}};
constexpr std::span<const FighterField> ofHistory = std::span(fighterFields).first<8>(),
                                        ofClients = std::span(fighterFields).first<10>();

Record statesOf(const std::vector<ClanWar::Fighter>& fighters, std::span<const FighterField> fields) {
  Record states = Record::array();
  for (const ClanWar::Fighter& fighter : fighters) {
    Record state;
    for (const auto& [name, value] : fields) state[name] = fighter.*value;
    states.push_back(std::move(state));
  }
  return states;
}

std::string historyOf(const std::vector<ClanWar::Fighter>& fighters) {
  Record step = Record::array();
  for (const ClanWar::Fighter& fighter : fighters) {
    Record state = Record::array();
    for (const auto& [name, value] : ofHistory) state.push_back(fighter.*value);
    step.push_back(std::move(state));
  }
  return step.dump();
}

}  // namespace

ClanWar::ClanWar(const Rules& rules, Record record)
    : rules_(rules), record_(std::move(record)), field_(toText(member(snapshot(), "map_file"))) {
  const Record &infos = member(snapshot(), "players_info"), &states = member(snapshot(), "players_state");
  for (std::size_t i = 0; i < infos.size(); ++i) {
    Fighter& fighter = fighters_.emplace_back();
    fighter.id = toText(member(infos[i], "qvuid"));
    fighter.name = toText(member(infos[i], "name"));
    fighter.team = toUnsigned(member(infos[i], "team"));
    fighter.army = toUnsigned(member(infos[i], "army"));
    fighter.spells = toUnsigned(member(infos[i], "spells"));
    fighter.weapons = toUnsigned(member(infos[i], "weapons"));
    for (const auto& [name, value] : fighterFields) fighter.*value = toUnsigned(member(states[i], name));
  }
}

Record ClanWar::record() const {
  Record record = record_;
  record["snapshot"]["players_state"] = statesOf(fighters_, fighterFields);
  return record;
}

Record ClanWar::describe(std::optional<std::uint32_t> team) const {
  std::vector<Fighter> seen = fighters_;
  for (Fighter& fighter : seen) {
    const bool isFriend = fighter.team == team;
    if (!isFriend) {
      fighter.nx = fighter.x;
      fighter.ny = fighter.y;
      fighter.buff = fighter.act = fighter.mrk = 0;
    }
    if (isFriend || !team) fighter.debuff = 0;
  }
  Record snapshot = this->snapshot();
  snapshot["players_state"] = statesOf(seen, ofClients);
  return {{"id", id()}, {"snapshot", std::move(snapshot)}};
}

std::string ClanWar::id() const { return toText(member(record_, "id")); }
std::string ClanWar::tag(std::uint32_t team) const {
  return toText(member(snapshot(), team == 0 ? "clan1_tag" : "clan2_tag"));
}
const Record& ClanWar::snapshot() const { return member(record_, "snapshot"); }
std::uint32_t ClanWar::turn() const { return toUnsigned(member(snapshot(), "turn")); }

double ClanWar::turnBegan() const {
  return toNumber(member(snapshot(), "reg_date")) +
         (turn() - 1) * toNumber(member(snapshot(), "turn_duration_ms"));
}

void ClanWar::restartTurn(double unixTime) {
  const double began = turnBegan();
  record_["snapshot"]["reg_date"] = toNumber(record_["snapshot"]["reg_date"]) + unixTime - began;
  record_["formerly_began"] = began;
}

double ClanWar::beganBeforeRestart() const { return toNumber(member(record_, "formerly_began")); }

std::optional<std::size_t> ClanWar::find(const std::string& player) const {
  const auto found = std::ranges::find(fighters_, player, &Fighter::id);
  if (found == fighters_.end()) return std::nullopt;
  return static_cast<std::size_t>(found - fighters_.begin());
}

std::optional<std::size_t> ClanWar::livingAt(WarField::Cell cell) const {
  const auto found = std::ranges::find_if(
      fighters_, [&](const Fighter& fighter) { return fighter.lives() && fighter.cell() == cell; });
  if (found == fighters_.end()) return std::nullopt;
  return static_cast<std::size_t>(found - fighters_.begin());
}

// Plans

ClanWar::Fighter& ClanWar::requireAble(std::size_t who, Action action) {
  Fighter& fighter = fighters_.at(who);
  expect(fighter.lives(), "dead");
  expect(!(fighter.act & 1u << action), "repeat_action");
  return fighter;
}

ClanWar::Fighter& ClanWar::target(std::size_t who, std::size_t whom, bool enemy) {
  expect(whom < fighters_.size() && whom != who && fighters_[whom].lives() &&
             (fighters_[whom].team != fighters_[who].team) == enemy,
         "no_target");
  return fighters_[whom];
}

void ClanWar::note(Fighter& fighter, Action action) {
  fighter.act |= 1u << action;
  fighter.mrk = turn() - 1;
  ++fighter.actions;
}

void ClanWar::move(std::size_t who, WarField::Cell to) {
  Fighter& fighter = requireAble(who, MOVE);
  expect(runtime::holds(field_.around(fighter.cell()), to), "no_way");
  const std::optional<std::size_t> other = livingAt(to);
  expect(!other || fighters_[*other].team != fighter.team, "no_room");
  fighter.nx = static_cast<std::uint32_t>(to.col);
  fighter.ny = static_cast<std::uint32_t>(to.row);
  note(fighter, MOVE);
}

void ClanWar::weaken(std::size_t who, std::size_t whom) {
  Fighter& fighter = requireAble(who, WEAKEN);
  target(who, whom, true).debuff += fighter.spells;
  fighter.victim = static_cast<std::uint32_t>(whom);
  note(fighter, WEAKEN);
}

void ClanWar::strengthen(std::size_t who, std::size_t whom) {
  Fighter& fighter = requireAble(who, STRENGTHEN);
  target(who, whom, false).buff += fighter.weapons;
  note(fighter, STRENGTHEN);
}

void ClanWar::playFor(std::size_t who) {
  Fighter& fighter = fighters_[who];
  if (!fighter.lives()) return;
  const std::uint32_t actions = fighter.actions, mark = fighter.mrk;
  plan(who);
  fighter.actions = actions;
  // `mrk` stays at the last action of the player, because the client plays back all turns since then.
  fighter.mrk = mark;
}

void ClanWar::plan(std::size_t who) {
  const std::vector<int> ways = field_.stepsFrom(fighters_[who].cell());
  std::optional<std::size_t> enemy, weakest;  // the nearest enemy, and the weakest friend
  const auto way = [&](std::size_t to) {
    return std::pair(ways[field_.indexOf(fighters_[to].cell())], fighters_[to].hp);
  };
  for (std::size_t i = 0; i < fighters_.size(); ++i) {
    if (i == who || !fighters_[i].lives()) continue;
    if (fighters_[i].team != fighters_[who].team) {
      if (!enemy || way(i) < way(*enemy)) enemy = i;
    } else if (!weakest || fighters_[i].hp < fighters_[*weakest].hp) {
      weakest = i;
    }
  }
  if (weakest) strengthen(who, *weakest);
  if (!enemy) return;
  weaken(who, *enemy);
  approach(who, fighters_[*enemy]);
}

// Moves the fighter towards the enemy, but not to a cell that a friend is on or moves to. Only the enemy's
// own cell can be the goal of several friends, who then all strike.
void ClanWar::approach(std::size_t who, const Fighter& enemy) {
  const Fighter& fighter = fighters_[who];
  const std::vector<int> ways = field_.stepsFrom(enemy.cell());
  const auto way = [&](WarField::Cell cell) { return ways[field_.indexOf(cell)]; };
  std::vector<WarField::Cell> cells = field_.around(fighter.cell());
  std::erase_if(cells, [&](WarField::Cell cell) {
    const bool isTaken = std::ranges::any_of(fighters_, [&](const Fighter& other) {
      return other.lives() && other.team == fighter.team && (other.cell() == cell || other.goal() == cell);
    });
    return way(cell) > way(fighter.cell()) || (isTaken && cell != enemy.cell());
  });
  if (!cells.empty()) move(who, *std::ranges::min_element(cells, {}, way));
}

// The end of a turn

std::vector<ClanWar::Fall> ClanWar::endTurn() {
  Record& snapshot = record_["snapshot"];
  const std::string history = toText(member(snapshot, "history"));
  snapshot["history"] = history + (history.empty() ? "" : ";") + historyOf(fighters_);

  for (Fighter& fighter : fighters_) fighter.hp += fighter.buff;
  std::vector<Fall> fallen = deal(weakenings());
  for (Fall& fall : fallen) fall.by.reset();
  std::ranges::copy(deal(strikes()), std::back_inserter(fallen));
  advance();

  for (Fighter& fighter : fighters_) {
    fighter.nx = fighter.x;
    fighter.ny = fighter.y;
    fighter.buff = fighter.debuff = fighter.act = 0;
  }
  const auto lives = [&](std::uint32_t team) {
    return std::ranges::any_of(
        fighters_, [&](const Fighter& fighter) { return fighter.lives() && fighter.team == team; });
  };
  if (turn() == toUnsigned(snapshot["total_turns"]) || !lives(0) || !lives(1)) {
    finish();
  } else {
    snapshot["turn"] = turn() + 1;
  }
  return fallen;
}

std::vector<ClanWar::Blow> ClanWar::weakenings() const {
  std::vector<Blow> blows;
  for (std::size_t i = 0; i < fighters_.size(); ++i) {
    if (fighters_[i].act & 1u << WEAKEN) blows.push_back({i, fighters_[i].victim, fighters_[i].spells});
  }
  return blows;
}

// A fighter who moves to an enemy's cell strikes the enemy, who strikes back more weakly.
std::vector<ClanWar::Blow> ClanWar::strikes() const {
  const auto part = [&](const Fighter& fighter, const char* percent) {  // a share of the health; never 0
    return (fighter.hp * rules_.number(percent) + 99) / 100;
  };
  std::vector<Blow> blows;
  for (std::size_t i = 0; i < fighters_.size(); ++i) {
    const Fighter& fighter = fighters_[i];
    const std::optional<std::size_t> struck = livingAt(fighter.goal());
    if (!fighter.lives() || !struck || fighters_[*struck].team == fighter.team) continue;
    blows.push_back({i, *struck, part(fighter, "rules.clanwar.blow")});
    blows.push_back({*struck, i, part(fighters_[*struck], "rules.clanwar.return_blow")});
  }
  return blows;
}

// Fighters lose at most the health that they have. Each attacker is credited with a share of the loss.
std::vector<ClanWar::Fall> ClanWar::deal(const std::vector<Blow>& blows) {
  std::vector<Fall> fallen;
  for (std::size_t i = 0; i < fighters_.size(); ++i) {
    std::uint64_t total = 0;
    const Blow* hardest = nullptr;
    for (const Blow& blow : blows) {
      if (blow.at != i) continue;
      total += blow.strength;
      if (!hardest || blow.strength > hardest->strength) hardest = &blow;
    }
    if (total == 0) continue;
    const std::uint64_t taken = std::min<std::uint64_t>(total, fighters_[i].hp);
    for (const Blow& blow : blows) {
      if (blow.at == i) fighters_[blow.by].dmg += static_cast<std::uint32_t>(taken * blow.strength / total);
    }
    fighters_[i].hp -= static_cast<std::uint32_t>(taken);
    if (!fighters_[i].lives()) fallen.push_back({i, hardest->by});
  }
  return fallen;
}

// Moves fighters to free cells. If several want the same one, the strongest gets there; nobody does if the
// strongest are equal.
void ClanWar::advance() {
  std::vector<Fighter*> moving;
  for (Fighter& fighter : fighters_) {
    if (fighter.lives() && !livingAt(fighter.goal())) moving.push_back(&fighter);
  }
  std::vector<Fighter*> arriving;
  std::ranges::copy_if(moving, std::back_inserter(arriving), [&](const Fighter* fighter) {
    return std::ranges::none_of(moving, [&](const Fighter* other) {
      return other != fighter && other->goal() == fighter->goal() && other->hp >= fighter->hp;
    });
  });
  for (Fighter* fighter : arriving) {
    fighter->x = fighter->nx;
    fighter->y = fighter->ny;
  }
}

// The team that has done more damage wins. If both have done the same, the one with more health left wins; if
// that is the same, too, the blue team wins.
void ClanWar::finish() {
  struct Standing {
    std::uint64_t damage = 0, health = 0;
    auto operator<=>(const Standing&) const = default;
  };
  std::array<Standing, 2> teams;
  std::array<std::uint32_t, 2> alive{};
  for (const Fighter& fighter : fighters_) {
    teams[fighter.team].damage += fighter.dmg;
    teams[fighter.team].health += fighter.hp;
    alive[fighter.team] += fighter.lives();
  }
  const Record results = {{"winner", teams[1] > teams[0] ? 1 : 0},
                          {"turns", turn()},
                          {"team_damage", {teams[0].damage, teams[1].damage}},
                          {"alive_players", alive}};
  record_["snapshot"]["results"] = results.dump();
}

bool ClanWar::over() const { return snapshot().contains("results"); }

Record ClanWar::results() const { return runtime::parse(toText(member(snapshot(), "results"))); }

}  // namespace server
