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
    {"ny", &ClanWar::Fighter::ny},         {"buff", &ClanWar::Fighter::healing},
    {"debuff", &ClanWar::Fighter::injury}, {"dmg", &ClanWar::Fighter::dmg},
    {"act", &ClanWar::Fighter::planned},   {"mrk", &ClanWar::Fighter::lastActed},
    {"victim", &ClanWar::Fighter::victim}, {"actions", &ClanWar::Fighter::actions}};
constexpr std::span<const FighterField> fieldsInHistory = std::span(fighterFields).first<8>(),
                                        fieldsForClients = std::span(fighterFields).first<10>();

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
    for (const auto& [name, value] : fieldsInHistory) state.push_back(fighter.*value);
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
    fighter.weakeningPower = toUnsigned(member(infos[i], "spells"));
    fighter.strengtheningPower = toUnsigned(member(infos[i], "weapons"));
    for (const auto& [name, value] : fighterFields) fighter.*value = toUnsigned(member(states[i], name));
  }
}

Record ClanWar::record() const {
  Record record = record_;
  record["snapshot"]["players_state"] = statesOf(fighters_, fighterFields);
  return record;
}

Record ClanWar::describe(std::optional<std::uint32_t> viewingTeam) const {
  // Teams only see their own plans: the moves and healing of their fighters, and the injuries of enemies.
  std::vector<Fighter> visibleFighters = fighters_;  // spectators see them without any plans
  for (Fighter& fighter : visibleFighters) {
    const bool isOwnFighter = viewingTeam && fighter.team == *viewingTeam;
    const bool isEnemy = viewingTeam && fighter.team != *viewingTeam;
    if (!isOwnFighter) {
      fighter.planToStay();
      fighter.healing = fighter.planned = fighter.lastActed = 0;
    }
    if (!isEnemy) fighter.injury = 0;
  }
  Record snapshot = this->snapshot();
  snapshot["players_state"] = statesOf(visibleFighters, fieldsForClients);
  return {{"id", id()}, {"snapshot", std::move(snapshot)}};
}

std::string ClanWar::id() const { return toText(member(record_, "id")); }
std::string ClanWar::tag(std::uint32_t team) const {
  return toText(member(snapshot(), team == 0 ? "clan1_tag" : "clan2_tag"));
}
const Record& ClanWar::snapshot() const { return member(record_, "snapshot"); }
std::uint32_t ClanWar::turn() const { return toUnsigned(member(snapshot(), "turn")); }

double ClanWar::turnBegan() const {
  const double warBegan = toNumber(member(snapshot(), "reg_date"));
  return warBegan + (turn() - 1) * toNumber(member(snapshot(), "turn_duration_ms"));
}

void ClanWar::restartTurn(double unixMs) {
  const double startBeforeRestart = turnBegan();
  // The turn's start is computed from the start of the war, so that is moved.
  record_["snapshot"]["reg_date"] = toNumber(record_["snapshot"]["reg_date"]) + unixMs - startBeforeRestart;
  // If the system clock is only behind for now, the turn is restarted again later.
  record_["formerly_began"] = startBeforeRestart;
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

// Returns the fighter if it can still do this in the current turn.
ClanWar::Fighter& ClanWar::requireAble(std::size_t actor, Action action) {
  Fighter& fighter = fighters_.at(actor);
  answerErrorUnless(fighter.lives(), "dead");
  answerErrorUnless(!fighter.hasPlanned(action), "repeat_action");
  return fighter;
}

ClanWar::Fighter& ClanWar::requireTarget(std::size_t actor, std::size_t target, Target kind) {
  answerErrorUnless(target < fighters_.size() && target != actor && fighters_[target].lives(), "no_target");
  const Target actualKind = fighters_[target].team == fighters_[actor].team ? Target::ally : Target::enemy;
  answerErrorUnless(actualKind == kind, "no_target");
  return fighters_[target];
}

void ClanWar::recordAction(Fighter& fighter, Action action) {
  fighter.planned |= 1u << action;
  fighter.lastActed = turn() - 1;  // `turn` counts from 1
  ++fighter.actions;
}

void ClanWar::move(std::size_t actor, WarField::Cell to) {
  Fighter& fighter = requireAble(actor, MOVE);
  answerErrorUnless(runtime::holds(field_.around(fighter.cell()), to), "no_way");
  const std::optional<std::size_t> occupant = livingAt(to);
  const bool isTakenByAlly = occupant && fighters_[*occupant].team == fighter.team;
  answerErrorUnless(!isTakenByAlly, "no_room");
  fighter.nx = static_cast<std::uint32_t>(to.col);
  fighter.ny = static_cast<std::uint32_t>(to.row);
  recordAction(fighter, MOVE);
}

void ClanWar::weaken(std::size_t actor, std::size_t target) {
  Fighter& fighter = requireAble(actor, WEAKEN);
  requireTarget(actor, target, Target::enemy).injury += fighter.weakeningPower;
  fighter.victim = static_cast<std::uint32_t>(target);
  recordAction(fighter, WEAKEN);
}

void ClanWar::strengthen(std::size_t actor, std::size_t target) {
  Fighter& fighter = requireAble(actor, STRENGTHEN);
  requireTarget(actor, target, Target::ally).healing += fighter.strengtheningPower;
  recordAction(fighter, STRENGTHEN);
}

void ClanWar::playFor(std::size_t actor) {
  Fighter& fighter = fighters_[actor];
  if (!fighter.lives()) return;
  const std::uint32_t ownActions = fighter.actions, turnOfLastOwnAction = fighter.lastActed;
  planTurn(actor);
  fighter.actions = ownActions;
  // The client plays back all turns since the player's last own action.
  fighter.lastActed = turnOfLastOwnAction;
}

void ClanWar::planTurn(std::size_t actor) {
  const std::optional<std::size_t> ally = weakestAllyOf(actor), enemy = nearestEnemyOf(actor);
  if (ally) strengthen(actor, *ally);
  if (!enemy) return;
  weaken(actor, *enemy);
  approach(actor, fighters_[*enemy]);
}

std::optional<std::size_t> ClanWar::weakestAllyOf(std::size_t actor) const {
  std::optional<std::size_t> weakest;
  for (std::size_t i = 0; i < fighters_.size(); ++i) {
    const bool isAlly = i != actor && fighters_[i].lives() && fighters_[i].team == fighters_[actor].team;
    if (!isAlly) continue;
    if (!weakest || fighters_[i].hp < fighters_[*weakest].hp) weakest = i;
  }
  return weakest;
}

// Of equally near enemies, the weakest is chosen.
std::optional<std::size_t> ClanWar::nearestEnemyOf(std::size_t actor) const {
  const std::vector<int> steps = field_.stepsFrom(fighters_[actor].cell());
  const auto stepsAndHealth = [&](std::size_t enemy) {
    return std::pair(steps[field_.indexOf(fighters_[enemy].cell())], fighters_[enemy].hp);
  };
  std::optional<std::size_t> nearest;
  for (std::size_t i = 0; i < fighters_.size(); ++i) {
    const bool isEnemy = fighters_[i].lives() && fighters_[i].team != fighters_[actor].team;
    if (!isEnemy) continue;
    if (!nearest || stepsAndHealth(i) < stepsAndHealth(*nearest)) nearest = i;
  }
  return nearest;
}

// Moves the fighter towards the enemy, but not to a cell that a friend is on or moves to. Only the enemy's
// own cell can be the goal of several friends, who then all strike.
void ClanWar::approach(std::size_t actor, const Fighter& enemy) {
  const Fighter& fighter = fighters_[actor];
  const std::vector<int> steps = field_.stepsFrom(enemy.cell());
  const auto stepsToEnemy = [&](WarField::Cell cell) { return steps[field_.indexOf(cell)]; };
  const auto isTakenByFriend = [&](WarField::Cell cell) {
    return std::ranges::any_of(fighters_, [&](const Fighter& other) {
      return other.lives() && other.team == fighter.team && (other.cell() == cell || other.goal() == cell);
    });
  };

  std::vector<WarField::Cell> cells = field_.around(fighter.cell());
  std::erase_if(cells, [&](WarField::Cell cell) {
    const bool leadsAway = stepsToEnemy(cell) > stepsToEnemy(fighter.cell());
    return leadsAway || (cell != enemy.cell() && isTakenByFriend(cell));
  });
  if (!cells.empty()) move(actor, *std::ranges::min_element(cells, {}, stepsToEnemy));
}

// The end of a turn

std::vector<ClanWar::Fall> ClanWar::endTurn() {
  Record& snapshot = record_["snapshot"];
  const std::string history = toText(member(snapshot, "history"));
  snapshot["history"] = history + (history.empty() ? "" : ";") + historyOf(fighters_);

  for (Fighter& fighter : fighters_) fighter.hp += fighter.healing;  // health that allies have added
  std::vector<Fall> fallen = dealDamage(weakenings());
  for (Fall& fall : fallen) fall.killer.reset();  // only strikes count as kills
  std::ranges::copy(dealDamage(strikes()), std::back_inserter(fallen));
  moveFighters();

  for (Fighter& fighter : fighters_) {  // the next turn begins without plans
    fighter.planToStay();
    fighter.healing = fighter.injury = fighter.planned = 0;
  }
  const bool isLastTurn = turn() == toUnsigned(snapshot["total_turns"]);
  if (isLastTurn || !hasSurvivors(0) || !hasSurvivors(1)) {
    saveResults();
  } else {
    snapshot["turn"] = turn() + 1;
  }
  return fallen;
}

bool ClanWar::hasSurvivors(std::uint32_t team) const {
  return std::ranges::any_of(fighters_,
                             [&](const Fighter& fighter) { return fighter.lives() && fighter.team == team; });
}

std::vector<ClanWar::Blow> ClanWar::weakenings() const {
  std::vector<Blow> blows;
  for (std::size_t i = 0; i < fighters_.size(); ++i) {
    const Fighter& fighter = fighters_[i];
    if (!fighter.hasPlanned(WEAKEN)) continue;
    blows.push_back({.attacker = i, .victim = fighter.victim, .strength = fighter.weakeningPower});
  }
  return blows;
}

// A fighter who moves to an enemy's cell strikes the enemy, who strikes back more weakly.
std::vector<ClanWar::Blow> ClanWar::strikes() const {
  const auto percentOfHealth = [&](const Fighter& fighter, const char* rule) {
    return (fighter.hp * rules_.number(rule) + 99) / 100;  // rounded up, so never 0
  };
  std::vector<Blow> blows;
  for (std::size_t i = 0; i < fighters_.size(); ++i) {
    const Fighter& fighter = fighters_[i];
    const std::optional<std::size_t> occupant = livingAt(fighter.goal());
    if (!fighter.lives() || !occupant || fighters_[*occupant].team == fighter.team) continue;
    const std::size_t enemy = *occupant;
    blows.push_back({i, enemy, percentOfHealth(fighter, "rules.clanwar.blow")});
    blows.push_back({enemy, i, percentOfHealth(fighters_[enemy], "rules.clanwar.return_blow")});
  }
  return blows;
}

// Fighters lose at most the health that they have. Each attacker is credited with a share of the loss, and
// the one with the hardest blow counts as the killer.
std::vector<ClanWar::Fall> ClanWar::dealDamage(const std::vector<Blow>& blows) {
  std::vector<Fall> fallen;
  for (std::size_t i = 0; i < fighters_.size(); ++i) {
    Fighter& victim = fighters_[i];
    std::uint64_t totalStrength = 0;
    const Blow* hardest = nullptr;
    for (const Blow& blow : blows) {
      if (blow.victim != i) continue;
      totalStrength += blow.strength;
      if (!hardest || blow.strength > hardest->strength) hardest = &blow;
    }
    if (totalStrength == 0) continue;

    const std::uint64_t lostHealth = std::min<std::uint64_t>(totalStrength, victim.hp);
    for (const Blow& blow : blows) {
      if (blow.victim != i) continue;
      fighters_[blow.attacker].dmg += static_cast<std::uint32_t>(lostHealth * blow.strength / totalStrength);
    }
    victim.hp -= static_cast<std::uint32_t>(lostHealth);
    if (!victim.lives()) fallen.push_back({.victim = i, .killer = hardest->attacker});
  }
  return fallen;
}

// Moves fighters to free cells. If several want the same one, the strongest gets there; nobody does if the
// strongest are equal.
void ClanWar::moveFighters() {
  std::vector<Fighter*> moving;
  for (Fighter& fighter : fighters_) {
    if (fighter.lives() && !livingAt(fighter.goal())) moving.push_back(&fighter);
  }

  for (Fighter* fighter : moving) {
    const bool hasEqualRival = std::ranges::any_of(moving, [&](const Fighter* other) {
      return other != fighter && other->goal() == fighter->goal() && other->hp >= fighter->hp;
    });
    if (hasEqualRival) continue;
    fighter->x = fighter->nx;
    fighter->y = fighter->ny;
  }
}

// The team that has done more damage wins. If both have done the same, the one with more health left wins; if
// that is the same, too, the blue team wins.
void ClanWar::saveResults() {
  struct Standing {  // compared in this order
    std::uint64_t damage = 0, health = 0;
    auto operator<=>(const Standing&) const = default;
  };
  std::array<Standing, 2> teams;
  std::array<std::uint32_t, 2> survivors{};
  for (const Fighter& fighter : fighters_) {
    teams[fighter.team].damage += fighter.dmg;
    teams[fighter.team].health += fighter.hp;
    survivors[fighter.team] += fighter.lives();
  }
  const Record results = {{"winner", teams[1] > teams[0] ? 1 : 0},
                          {"turns", turn()},
                          {"team_damage", {teams[0].damage, teams[1].damage}},
                          {"alive_players", survivors}};
  record_["snapshot"]["results"] = results.dump();
}

bool ClanWar::over() const { return snapshot().contains("results"); }

Record ClanWar::results() const { return runtime::parse(toText(member(snapshot(), "results"))); }

}  // namespace server
