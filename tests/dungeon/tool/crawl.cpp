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

constexpr double longestTurn = 60;  // seconds
constexpr const char* kinds[] = {"cell", "enemy", "skill", "exit"};

Record statusesOf(StatusEffects& statuses, const CardObjectUnitDungeon& unit) {
  constexpr const char* names[] = {"bleeding", "poisoning", "burning", "freeze",
                                   "stun",     "roots",     "fear",    "aura"};
  Record found = Record::object();
  for (int kind = 0; kind < int(std::size(names)); ++kind) {
    if (const StatusEffect* effect = statuses.find(Status(kind), unit)) found[names[kind]] = effect->life;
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
  if (const Record& room = member(scenario, "room"); !room.is_null()) configuration["first_room"] = room;
  session.dungeonConfig = runtime::share(configuration);
  if (const Record& values = member(scenario, "session"); !values.is_null()) {
    host::readSession(values, "\"session\"", session);
  }
  return session;
}

// Running the dungeon until something has happened

ModeDungeon& Player::mode() const { return dynamic_cast<ModeDungeon&>(*arena_.game().mode); }

bool Player::hasEnded() const { return arena_.isOver() || mode().isEnded; }

void Player::run(const std::function<bool()>& until) {
  const double start = arena_.seconds();
  while (!until()) {
    if (arena_.seconds() > start + longestTurn) throw Failure("the turn doesn't come back");
    arena_.turn();
    if (!arena_.errors.empty()) throw Failure(arena_.errors.front());
  }
  waited = arena_.seconds() - start;
}

void Player::begin(int heroClass) {
  arena_.lobby().commandReceived = [this](const std::string& command, const Record& arguments) {
    if (command == "localsession.finish") report_ = arguments;
  };
  run([&] { return arena_.isOver() || arena_.hasStarted(); });
  if (arena_.isOver()) throw Failure(arena_.logged);
  mode().ChooseHero(heroClass);
  arena_.game().gui.CloseWindow<WindowDungeonCardSelect>();
  settle();
}

void Player::settle() {
  run([&] { return hasEnded() || mode().isAtRest(); });
  if (hasEnded()) return;
  arena_.game().gui.CloseWindowsForMessageBox();  // closes windows such as the one that introduces the boss
  check();
}

void Player::finish() {
  run([&] { return arena_.isOver(); });
}

void Player::check() const {
  std::set<const CardCell*> taken;
  auto units = room().enemyUnitsList;
  units.push_back(&hero());
  for (const CardObjectUnitDungeon* unit : units) {
    if (!unit->parentCell || unit->parentCell->childCard != unit ||
        unit->position() != unit->parentCell->position() || !taken.insert(unit->parentCell).second) {
      throw Failure(unit->cardInfo->name + " stands in no cell of its own");
    }
  }
}

// Moves

std::vector<Offer> Player::offers() const {
  std::vector<Offer> offers;
  const Phases& phases = room().phases;
  const auto offerIf = [&](Offer::Kind kind, auto& list, auto&& holds) {
    for (std::size_t i = 0; i < list.size(); ++i) {
      if (holds(*list[i])) offers.push_back({kind, int(i)});
    }
  };
  if (phases.canWalk()) {
    offerIf(Offer::cell, arena_.game().scene.unitCells, [](const CardCell& cell) { return cell.isGlowed(); });
  }
  offerIf(Offer::enemy, room().enemyUnitsList,
          [&](CardObjectUnitDungeon& enemy) { return runtime::holds(phases.hittableEnemies(), &enemy); });
  offerIf(Offer::exit, room().exits, [&](const RoomExit& exit) { return phases.canLeaveBy(exit); });
  for (int slot = 0; slot < 4; ++slot) {
    if (mode().skills.canArm(slot) && slot != mode().skills.armedSlot())
      offers.push_back({Offer::skill, slot});
  }
  return offers;
}

void Player::tap(Entity& entity) {
  arena_.game().scene.lastClickedEntity = &entity;
  mode().UseCard(&entity);
}

void Player::take(const Offer& offer) {
  if (offer.kind == Offer::cell) tap(*arena_.game().scene.unitCells[offer.number]);
  if (offer.kind == Offer::enemy) tap(*room().enemyUnitsList[offer.number]);
  if (offer.kind == Offer::exit) tap(*room().exits[offer.number]);
  if (offer.kind == Offer::skill) mode().skills.PlayerActivateSkill(offer.number);
  settle();
}

std::string Player::act(const Record& move) {
  if (const Record& seconds = member(move, "wait"); !seconds.is_null()) {
    const double end = arena_.seconds() + runtime::toNumber(seconds);
    run([&] { return arena_.isOver() || arena_.seconds() >= end; });
    return "";
  }
  for (const Offer& offer : offers()) {
    if (member(move, kinds[offer.kind]) == offer.number) {
      take(offer);
      return "";
    }
  }
  return "it isn't offered";
}

// Lines of the output

Record Player::line() {
  StatusEffects& statuses = room().statuses;
  Record enemies = Record::array(), traps = Record::array(), finds = Record::array(),
         offered = Record::object();
  for (const CardObjectUnitDungeon* enemy : room().enemyUnitsList) {
    enemies.push_back({{"card", enemy->cardInfo->name},
                       {"cell", enemy->parentCellID()},
                       {"health", enemy->health},
                       {"power", enemy->power},
                       {"statuses", statusesOf(statuses, *enemy)}});
  }
  for (const DungeonTrap* trap : room().traps) {
    const CardCell* cell = room().cellAt(trap->position());
    traps.push_back({{"trap", trap->kind}, {"cell", cell ? cell->id : -1}, {"out", trap->isOut()}});
  }
  for (const EffectDungeonConsumable* find : room().consumables) {
    finds.push_back(
        {{"find", find->isHeal ? "potion" : "weapon"}, {"cell", room().cellAt(find->position())->id}});
  }
  for (const Offer& offer : offers()) offered[kinds[offer.kind]].push_back(offer.number);
  return {{"room", mode().roomIndex + 1},
          {"map", room().map},
          {"turn", mode().turn},
          {"hero",
           {{"cell", hero().parentCellID()},
            {"health", hero().health},
            {"power", hero().power},
            {"armed", mode().skills.armedSlot()},
            {"statuses", statusesOf(statuses, hero())}}},
          {"charges", mode().skills.skillsCharges},
          {"enemies", enemies},
          {"traps", traps},
          {"finds", finds},
          {"offered", offered},
          {"waited", std::round(waited * 100) / 100}};
}

Record Player::result() const {
  return {{"ended", mode().battleResult}, {"report", report_.is_array() ? report_[1] : Record()}};
}

void playRoom(const duel::Library& library, const Record& scenario, std::ostream& out,
              const std::filesystem::path& film) {
  duel::Machine machine;
  machine.film = film;
  if (const Record& seed = member(scenario, "random"); !seed.is_null())
    machine.random = runtime::toUnsigned(seed);
  duel::Arena arena(library, crawlSessionOf(scenario, library), machine);
  if (const Record& chance = member(scenario, "chance"); !chance.is_null()) {
    arena.game().random.always = runtime::toNumber(chance);
  }
  const std::string hero = runtime::toText(member(scenario, "hero"));
  const auto card = std::ranges::find(library.cards->units, hero, &bridge::UnitEntry::id);
  Player player(arena);
  player.begin(card == library.cards->units.end() ? 0 : card->limit);
  out << player.line() << std::endl;

  int index = 0;
  for (const Record& move : member(scenario, "moves")) {
    if (player.hasEnded()) break;
    if (const std::string refusal = player.act(move); !refusal.empty()) {
      out << Record{{"refused", index}, {"why", refusal}} << std::endl;
    } else if (!player.hasEnded()) {
      out << player.line() << std::endl;
    }
    ++index;
  }
  if (!player.hasEnded()) return;
  player.finish();
  out << player.result() << std::endl;
}

}  // namespace crawl
