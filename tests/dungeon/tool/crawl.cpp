/*
 * Plays a dungeon battle in the arena's own time by tapping what the game offers. playRoom() turns
 * a scenario into a session, opens an arena with it, lets a Player begin, and then alternates
 * between moves and lines of output. A scenario's tap passes through act(), offers() and take(),
 * and ends in settle(), which advances the arena until the hero may act or the run is over.
 * Waiting of every kind goes through run(), which also detects stalls and game errors. begin()
 * must come first, and finish() belongs before result(), so that the battle has closed by then.
 */
#include "crawl.h"

#include <algorithm>
#include <ostream>
#include <set>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/dungeon/rooms/treasure.h"
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/hud/gui.h"
#include "battle/mode_traits.h"
#include "bridge/battle_kinds.h"
#include "host/session_file.h"
#include "runtime/lists.h"

namespace crawl {

using namespace battle;
using runtime::member;

namespace {

// Limits each single call of run(), measured in the arena's seconds rather than real ones.
constexpr double longestTurn = 60;                                        // seconds
constexpr const char* offerNames[] = {"cell", "enemy", "skill", "exit"};  // by Offer::Kind

// Returns the number of steps that each status effect of the unit has left, such as {"stun": 3}.
Record statusesOf(StatusEffects& statuses, const CardObjectUnitDungeon& unit) {
  // The position in this list is the numeric value of the Status, so the order must follow that
  // enum. Effects that the unit doesn't have are left out, and a unit without effects gives {}.
  constexpr const char* names[] = {"bleeding", "poisoning", "burning", "freeze",
                                   "stun",     "roots",     "fear",    "aura"};  // by Status
  Record found = Record::object();
  for (int kind = 0; kind < int(std::size(names)); ++kind) {
    const StatusEffect* effect = statuses.find(Status(kind), unit);
    if (effect) found[names[kind]] = effect->life;
  }
  return found;
}

}  // namespace

bridge::Session crawlSessionOf(const Record& scenario, const duel::Library& library) {
  bridge::Session session = bridge::Session::standAlone();
  session.gameMode = bridge::mode::DUNGEON;
  session.map_setting = "dungeon";
  session.cardDatabase = library.cards;

  Record configuration = {{"hp", 400}};
  const Record& room = member(scenario, "room");
  if (!room.is_null()) configuration["first_room"] = room;
  session.dungeonConfig = runtime::share(configuration);

  const Record& values = member(scenario, "session");  // can replace all of the above
  if (!values.is_null()) host::readSession(values, "\"session\"", session);
  return session;
}

// Running the dungeon until something has happened

ModeDungeon& Player::mode() const { return dynamic_cast<ModeDungeon&>(*arena_.game().mode); }

// The mode can be at its end while the battle is still open. finish() waits for the rest.
bool Player::hasEnded() const { return arena_.isOver() || mode().isEnded; }

// The condition is tested before the first turn, so if it already holds, no time passes and
// `waited` becomes 0. The game's errors are checked after each turn, and the first one ends the
// play as a Failure. `waited` covers the latest call only, so begin() leaves the time of its
// settle() there, without that of the opening.
void Player::run(const std::function<bool()>& until) {
  const double start = arena_.seconds();
  while (!until()) {
    const bool takesTooLong = arena_.seconds() > start + longestTurn;
    if (takesTooLong) throw Failure("the turn doesn't come back");
    arena_.turn();
    if (!arena_.errors.empty()) throw Failure(arena_.errors.front());
  }
  waited = arena_.seconds() - start;
}

void Player::begin(int heroClass) {
  // Set before the arena's first turn here, so that no report is missed. The handler keeps `this`,
  // so the Player must stay at its address as long as the arena runs.
  arena_.lobby().commandReceived = [this](const std::string& command, const Record& arguments) {
    if (command == "localsession.finish") report_ = arguments;
  };
  run([&] { return arena_.isOver() || arena_.hasStarted(); });
  if (arena_.isOver()) throw Failure(arena_.logged);  // the battle couldn't be opened

  mode().ChooseHero(heroClass);
  // The class was chosen by a direct call instead of a tap in this window, so the window is closed
  // by hand.
  arena_.game().gui.CloseWindow<WindowDungeonCardSelect>();
  settle();
}

// Returns early at the end of a run because there may be no room any more, and check() would
// dereference it.
void Player::settle() {
  run([&] { return hasEnded() || mode().isAtRest(); });
  if (hasEnded()) return;
  arena_.game().gui.CloseWindowsForMessageBox();  // closes windows such as the one that introduces the boss
  check();
}

void Player::finish() {
  run([&] { return arena_.isOver(); });
}

// Doesn't settle afterwards, so the next line may show units in motion. The limit of run() applies
// here too: {"wait": 90} fails after 60 seconds.
void Player::waitFor(double seconds) {
  const double end = arena_.seconds() + seconds;
  run([&] { return arena_.isOver() || arena_.seconds() >= end; });
}

// Throws Failure unless each unit is on a cell of its own.
void Player::check() const {
  std::set<const CardCell*> takenCells;
  const auto& enemies = room().enemyUnitsList();
  std::vector<const CardObjectUnitDungeon*> units(enemies.begin(), enemies.end());
  units.push_back(&hero());
  for (const CardObjectUnitDungeon* unit : units) {
    checkPlaceOf(*unit);
    // checkPlaceOf() has already shown that the cell exists and holds this very unit. A cell that
    // is taken twice therefore means that the same unit is listed twice.
    const bool isCellFree = takenCells.insert(unit->parentCell).second;
    if (!isCellFree) throw Failure(unit->cardInfo->name + " stands in no cell of its own");
  }
}

void Player::checkPlaceOf(const CardObjectUnitDungeon& unit) const {
  const CardCell* cell = unit.parentCell;
  // Unit and cell must point at each other, and the positions must be equal. A unit on its way
  // between cells fails this, so the check is only made when the mode is at rest.
  const bool isOnItsCell = cell && cell->childCard == &unit && unit.position() == cell->position();
  if (!isOnItsCell) throw Failure(unit.cardInfo->name + " stands in no cell of its own");
}

// Moves

std::vector<Offer> Player::offers() const {
  // The order of the offers matters: random play picks one by its index, so another order would
  // give other runs for the same seeds. Numbers of enemies and exits are indices into the room's
  // current lists, so offers are only good until the next move.
  std::vector<Offer> offers;
  const PlayerPhase& phase = room().playerPhase;
  if (phase.canWalk()) {
    const auto& cells = arena_.game().scene.unitCells;
    for (int i = 0; i < int(cells.size()); ++i) {
      if (cells[i]->isGlowed()) offers.push_back({Offer::cell, i});
    }
  }
  const auto& enemies = room().enemyUnitsList();
  for (int i = 0; i < int(enemies.size()); ++i) {
    const bool canBeHit = runtime::holds(phase.hittableEnemies(), enemies[i]);
    if (canBeHit) offers.push_back({Offer::enemy, i});
  }
  const auto& exits = room().exits();
  for (int i = 0; i < int(exits.size()); ++i) {
    if (phase.canLeaveBy(*exits[i])) offers.push_back({Offer::exit, i});
  }
  const DungeonSkillsManager& skills = mode().skills;
  for (int slot = 0; slot < 4; ++slot) {
    const bool isArmedAlready = slot == skills.armedSlot();
    if (skills.canArm(slot) && !isArmedAlready) offers.push_back({Offer::skill, slot});
  }
  return offers;
}

void Player::tap(Entity& entity) {
  // The scene must know the tapped entity before the mode acts on it. Otherwise it would still
  // name the previous one during UseCard().
  arena_.game().scene.lastClickedEntity = &entity;
  mode().UseCard(entity);
}

// Expects an offer from the current state, as the number is used as an index without a check.
void Player::take(const Offer& offer) {
  if (offer.kind == Offer::cell) tap(*arena_.game().scene.unitCells[offer.number]);
  if (offer.kind == Offer::enemy) tap(*room().enemyUnitsList()[offer.number]);
  if (offer.kind == Offer::exit) tap(*room().exits()[offer.number]);
  if (offer.kind == Offer::skill) mode().skills.PlayerActivateSkill(offer.number);
  settle();
}

// `move` is such as {"cell": 9}, {"enemy": 0} or {"wait": 1.5}.
std::string Player::act(const Record& move) {
  // A wait takes precedence over other keys in the move, and is never refused.
  const Record& seconds = member(move, "wait");
  if (!seconds.is_null()) {
    waitFor(runtime::toNumber(seconds));
    return "";
  }
  for (const Offer& offer : offers()) {
    // A key that the move lacks gives null, which equals no number. If a move has several keys,
    // the first match in the order of offers() wins: {"skill": 1, "cell": 9} walks to cell 9 if
    // that is offered.
    const bool isThisMove = member(move, offerNames[offer.kind]) == offer.number;
    if (!isThisMove) continue;
    take(offer);
    return "";
  }
  return "it isn't offered";
}

// Lines of the output

Record Player::line() {
  // Keeps two decimals: 1.2345 becomes 123.45, then 123, then 1.23.
  const double roundedSeconds = std::round(waited * 100) / 100;
  // Counts rooms from 1 here, although roomIndex() counts from 0.
  return {{"room", mode().roomIndex() + 1},
          {"map", room().map},
          {"turn", mode().turn},
          {"hero", heroRecord()},
          {"charges", mode().skills.skillsCharges()},
          {"enemies", enemiesRecord()},
          {"traps", trapsRecord()},
          {"finds", itemsRecord()},
          {"offered", offersRecord()},
          {"waited", roundedSeconds}};
}

Record Player::heroRecord() const {
  return {{"cell", hero().parentCellID()},
          {"health", hero().health},
          {"power", hero().power},
          {"armed", mode().skills.armedSlot()},
          {"statuses", statusesOf(room().statuses, hero())}};
}

Record Player::enemiesRecord() const {
  Record enemies = Record::array();
  for (const CardObjectUnitDungeon* enemy : room().enemyUnitsList()) {
    enemies.push_back({{"card", enemy->cardInfo->name},
                       {"cell", enemy->parentCellID()},
                       {"health", enemy->health},
                       {"power", enemy->power},
                       {"statuses", statusesOf(room().statuses, *enemy)}});
  }
  return enemies;
}

Record Player::trapsRecord() const {
  Record traps = Record::array();
  for (const DungeonTrap* trap : room().traps()) {
    const CardCell* cell = room().cells.at(trap->position());
    const int cellID = cell ? cell->id : -1;  // -1 if the trap isn't on a cell
    traps.push_back({{"trap", trap->kind}, {"cell", cellID}, {"out", trap->isOut()}});
  }
  return traps;
}

Record Player::itemsRecord() const {
  Record items = Record::array();
  for (const EffectDungeonConsumable* item : room().consumables.items()) {
    const char* name = item->isHeal ? "potion" : "weapon";
    items.push_back({{"find", name}, {"cell", room().cells.at(item->position())->id}});
  }
  return items;
}

// Returns the numbers of all offers by their kind, such as {"cell": [0, 9], "enemy": [1]}.
Record Player::offersRecord() const {
  Record numbers = Record::object();
  // The first push_back turns the new null entry into an array. Kinds without an offer don't
  // appear at all.
  for (const Offer& offer : offers()) numbers[offerNames[offer.kind]].push_back(offer.number);
  return numbers;
}

Record Player::result() const {
  // The report is the second argument of the command that begin() listens for.
  const Record report = report_.is_array() ? report_[1] : Record();  // null if the lobby has received none
  return {{"ended", mode().battleResult}, {"report", report}};
}

// Playing a scenario

// Returns the class of the hero with this card. For an unknown card, this is the first class.
static int heroClassOf(const std::string& card, const duel::Library& library) {
  const auto& units = library.cards->units;
  const auto entry = std::ranges::find(units, card, &bridge::UnitEntry::id);
  return entry == units.end() ? 0 : entry->limit;
}

void playRoom(const duel::Library& library, const Record& scenario, std::ostream& out,
              const std::filesystem::path& film) {
  duel::Machine machine;
  machine.film = film;
  const Record& seed = member(scenario, "random");
  // The seed must be in the machine before the arena is built from it. The fixed draw below is set
  // on the arena's game, so it can only follow afterwards, but still before the hero enters.
  if (!seed.is_null()) machine.random = runtime::toUnsigned(seed);
  duel::Arena arena(library, crawlSessionOf(scenario, library), machine);
  const Record& everyRandomDraw = member(scenario, "chance");  // from 0 to 1
  if (!everyRandomDraw.is_null()) arena.game().random.always = runtime::toNumber(everyRandomDraw);

  Player player(arena);
  const std::string heroCard = runtime::toText(member(scenario, "hero"));
  player.begin(heroClassOf(heroCard, library));
  out << player.line() << std::endl;

  // Counts all moves from 0, including waits and refused ones. If the third move is refused, the
  // line says {"refused": 2}, and play goes on with the fourth.
  int index = 0;
  for (const Record& move : member(scenario, "moves")) {
    if (player.hasEnded()) break;
    const std::string refusal = player.act(move);
    if (!refusal.empty()) {
      out << Record{{"refused", index}, {"why", refusal}} << std::endl;
    } else if (!player.hasEnded()) {
      // std::endl flushes each line, so the steps so far are visible even if a later move throws.
      // The move that ends the run gets no such line, since its room may be gone.
      out << player.line() << std::endl;
    }
    ++index;
  }
  // If the moves run out first, the output ends without a result.
  if (!player.hasEnded()) return;
  player.finish();
  out << player.result() << std::endl;
}

}  // namespace crawl
