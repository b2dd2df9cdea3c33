#include "scenario.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <ostream>
#include <thread>
#include <utility>

#include "battle/ai/ai.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/placement.h"
#include "battle/hud/gui.h"
#include "battle/hud/taps.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_tools.h"
#include "battle/mode_traits.h"
#include "battle/modes/battle_results.h"
#include "battle/modes/mode_replay.h"
#include "battle/modes/mode_tutorial.h"
#include "battle/skills/skill.h"
#include "battle/user.h"
#include "bridge/battle_kinds.h"
#include "host/session_file.h"
#include "runtime/prng.h"

namespace duel {

using namespace battle;
using runtime::member;

namespace {

constexpr double restLimit = 120, endLimit = 30;  // seconds

const Record& needed(const Record& record, const char* key) {
  const Record& value = member(record, key);
  if (value.is_null()) throw Failure(std::string("\"") + key + "\" is missing in " + record.dump());
  return value;
}

std::string textOf(const Record& record, const char* key) { return runtime::toText(needed(record, key)); }
int numberOf(const Record& record, const char* key) { return runtime::toInteger(needed(record, key)); }

const CardInfo& cardNamed(const Game& game, const std::string& id) {
  const CardInfo* info = game.cards.find(id);
  if (!info) throw Failure("there is no card " + id);
  return *info;
}

CardCell& cellNumber(const Game& game, int id) {
  if (id < 0 || id >= static_cast<int>(game.scene.cells.size())) {
    throw Failure("there is no cell " + std::to_string(id));
  }
  return *game.scene.cells[id];
}

bridge::Event eventOf(const Record& record) {
  const std::string kind = textOf(record, "__gameplay_event");
  const auto text = [&](const char* key) { return runtime::toText(member(record, key)); };
  const auto number = [&](const char* key) { return runtime::toInteger(member(record, key)); };
  if (kind == "opponent_bootstrapped") return bridge::OpponentBootstrapped{};
  if (kind == "endgame") return bridge::Endgame{text("type")};
  if (kind == "chat") return bridge::Chat{number("smile_id")};
  if (kind == "enemy_skip") return bridge::EnemySkip{number("turn_index")};
  if (kind != "enemy_turn") throw Failure("there is no event " + kind);
  return bridge::EnemyTurn{number("turn_index"),
                           text("card_id"),
                           number("card_index"),
                           number("cell_id"),
                           runtime::toBoolean(member(record, "enemy_turn_is_over")),
                           text("fetched_card_id"),
                           text("pass_card_id"),
                           number("pass_card_index")};
}

}  // namespace

int sideOf(const Record& record) {
  const Record& side = needed(record, "side");
  if (side != 0 && side != 1) throw Failure("a side is 0 or 1, not " + side.dump());
  return runtime::toInteger(side);
}

bridge::Session sessionOf(const Record& scenario, const Library& library) {
  bridge::Session session = bridge::Session::standAlone();
  session.gameMode = bridge::mode::PVP;
  session.map_filename.clear();
  session.cardDatabase = library.cards;
  if (const Record& values = member(scenario, "session"); !values.is_null()) {
    host::readSession(values, "\"session\"", session);
  }
  // Cards that only lie on the board need their pictures too.
  for (const char* list : {"board", "moves"}) {
    for (const Record& entry : member(scenario, list)) {
      if (const std::string card = runtime::toText(member(entry, "card")); !card.empty()) {
        bridge::add(session.my_cards, card, 0);
      }
    }
  }
  return session;
}

Record stateOf(Game& game, bool mirrored) {
  const Mode& mode = *game.mode;
  const int mine = mirrored ? 1 : 0, theirs = 1 - mine;
  const auto sideOf = [&](const CardObject& card) { return mirrored ? 1 - card.team : card.team; };
  Record units = Record::array(), spells = Record::array(), hands = Record::array(),
         counters = Record::array();
  for (const TurnCounter& counter : mode.EFFECTS_COUNTERS) counters.push_back(counter.left);
  for (const CardCell* cell : game.scene.cells) {
    if (const auto* unit = dynamic_cast<const CardObjectUnit*>(cell->childCard)) {
      units.push_back({{"cell", cell->id},
                       {"card", unit->cardInfo->name},
                       {"side", sideOf(*unit)},
                       {"corners", unit->params},
                       {"lives", unit->hitPoints},
                       {"damage", unit->damage},
                       {"marks", unit->actions()},
                       {"weapon", unit->weaponName},
                       {"skilled", unit->isSkilled},
                       {"countdown", unit->skill ? unit->skill->phasesLeft : 0}});
    } else if (const CardObject* card = cell->childCard) {
      spells.push_back({{"cell", cell->id},
                        {"card", card->cardInfo->name},
                        {"side", sideOf(*card)},
                        {"power", card->params[0]}});
    }
  }
  for (const int team : {mine, theirs}) {
    Record hand = Record::array();
    if (const UICardsHub* hub = game.gui.hub(team)) {
      for (const CardObject* card : hub->list) hand.push_back(card->cardInfo->name);
    }
    hands.push_back(hand);
  }
  const auto& health = game.side(mine).health;
  return {{"turn", mode.turn},
          {"phase", mode.phase},
          {"to_move", mode.isPlayerTurn == (mine == 0) ? 0 : 1},
          {"hp", health ? Record{*health, *game.side(theirs).health} : Record()},
          {"units", units},
          {"spells", spells},
          {"hands", hands},
          {"counters", counters},
          {"rng", runtime::toUnsigned(Record(game.prng->toString()))}};
}

// Running the battle until something has happened

Player::Player(Arena& arena, const Record& scenario)
    : arena_(arena), game_(arena.game()), scenario_(scenario) {
  arena.lobby().acknowledges = member(scenario, "ack") != false;
  arena.lobby().losesAnswers = member(scenario, "ack") == "lost";
  arena.lobby().commandReceived = [this](const std::string& command, const Record& arguments) {
    if (command == "loading.resource_loaded") return;  // not recorded, since it is sent for each of 400 files
    if (command == "localsession.finish") finish_ = arguments;
    if (command == "multiplayerpvp.endgame_check") awaitsVerdict_ = true;
    Record& entry = sent_.emplace_back(Record::array({command}));
    for (const Record& argument : arguments) entry.push_back(argument);
    if (overheard) overheard(command, arguments);
  };
  for (const Record& move : member(scenario, "moves")) {
    if (member(move, "side") == 1) computerIsSilent_ = true;
  }
}

void Player::run(const std::function<bool()>& until, double limit) {
  const double end = arena_.seconds() + limit;
  while (!until()) {
    if (arena_.seconds() > end) throw Failure("the battle doesn't come to rest");
    arena_.turn();
    if (!arena_.errors.empty()) throw Failure(arena_.errors.front());
  }
}

bool Player::isSettled() const {
  if (arena_.isOver()) return true;
  const Mode& mode = *game_.mode;
  if (!mode.isStarted || !mode.isAtRest()) return false;
  if (const auto* tutorial = dynamic_cast<const ModeTutorial*>(&mode)) {
    using enum bridge::FirstDuelStep;
    constexpr std::array asksForCard{placeImp, castSpark, placeSecondImp, armImp};
    return !game_.gui.myHub->isBlocked &&
           std::find(asksForCard.begin(), asksForCard.end(), tutorial->tutorialStep) != asksForCard.end();
  }
  if (awaitsVerdict_ && !mode.isEnded) return false;
  return mode.isEnded || !game_.versusAI() || computerIsSilent_ || mode.isPlayerTurn;
}

// In the tutorial, the fake lobby steps through the tips. If a tip asks the player to read a card, this
// function long-presses it.
void Player::playTips() {
  const auto* tutorial = dynamic_cast<const ModeTutorial*>(game_.mode.get());
  if (!tutorial || tutorial->tutorialStep != bridge::FirstDuelStep::readCard ||
      game_.gui.HasAnyActiveWindow())
    return;
  CardObject* card = game_.gui.myHub->list.at(0);
  card->isPressed = true;
  game_.scene.lastClickedEntity = card;
}

void Player::begin() {
  run([&] { return arena_.isOver() || (game_.mode && !game_.scene.cells.empty()); }, restLimit);
  if (arena_.isOver()) throw Failure(arena_.logged);
  game_.ai.isDisabled = computerIsSilent_;
  for (const Record& card : member(scenario_, "board")) setUp(card);
}

void Player::settle() {
  run(
      [&] {
        if (!arena_.isOver()) playTips();
        return isSettled();
      },
      restLimit);
}

void Player::finish() {
  run([&] { return arena_.isOver(); }, endLimit);
}

// The board

void Player::setUp(const Record& card) {
  const std::string name = textOf(card, "card");
  const CardInfo& info = cardNamed(game_, name);
  CardCell& cell = cellNumber(game_, numberOf(card, "cell"));
  const int side = sideOf(card);
  if (cell.childCard || info.id != cell.type) throw Failure("the board can't hold " + card.dump());

  // A card takes its upgrades and skill from its side's records.
  User& owner = game_.side(side);
  const auto grinds = owner.GRINDS;
  const auto skills = owner.skills;
  if (const Record& level = member(card, "level"); !level.is_null()) {
    Corners& grind = owner.GRINDS[info.id][info.name];
    for (int i = 0; i < 4; ++i) grind[i] = info.params[i] != 0 ? runtime::toInteger(level) - 1 : 0;
  }
  if (member(card, "skilled") == true) owner.skills.push_back(info.name);

  const auto put = [&](auto* object) {
    object->TakeCell(cell);
    game_.scene.Add(object, game_.scene.unitsContainer);
  };
  if (info.id == CardInfo::ID_FIGHTER) {
    auto* unit = game_.make<CardObjectUnit>(info, cell.x, cell.y, side);
    if (const Record& corners = member(card, "corners"); !corners.is_null()) {
      unit->CacheParams(corners.get<Corners>());
    }
    put(unit);
    unit->SetupInCell({.silent = true, .calcImmediately = false});
    if (const Record& lives = member(card, "lives"); !lives.is_null())
      unit->hitPoints = runtime::toInteger(lives);
  } else {
    auto* spell = game_.make<CardObjectSpell>(info, cell.x, cell.y, side);
    spell->callSupportPhase = false;
    put(spell);
    spell->SetupInCell({.calcImmidiatly = false});
  }
  owner.GRINDS = grinds;
  owner.skills = skills;
}

// Moves

std::string Player::act(const Record& move) {
  if (const Record& seconds = member(move, "wait"); !seconds.is_null()) {
    const double end = arena_.seconds() + runtime::toNumber(seconds);
    run([&] { return arena_.isOver() || arena_.seconds() >= end; }, restLimit + runtime::toNumber(seconds));
    return "";
  }
  if (const Record& event = member(move, "event"); !event.is_null()) {
    arena_.lobby().push(eventOf(event));
    return "";
  }
  if (game_.current == bridge::mode::TITAN) return tap(cellNumber(game_, numberOf(move, "cell")).childCard);

  const int side = sideOf(move);
  if (game_.isDuel() && giveTurnTo(side)) settle();
  if (member(move, "pass") == true) return pass(side);
  return place(side, textOf(move, "card"), numberOf(move, "cell"));
}

bool Player::giveTurnTo(int side) {
  Mode& mode = *game_.mode;
  if (mode.isPlayerTurn == (side == 0)) return false;
  game_.gui.hub(1 - side)->Block();
  mode.isPlayerTurn = side == 0;
  mode.extraPhases = 0;
  mode.phase = 1;
  ++mode.turn;
  supportWasLast_ = false;
  mode.NextTurn();
  return true;
}

CardObject& Player::cardInHand(int side, const CardInfo& info) {
  UICardsHub& hand = *game_.gui.hub(side);
  for (CardObject* card : hand.list) {
    if (card->cardInfo == &info) return *card;
  }
  if (hand.list.size() == Game::MAX_CARDS_IN_HAND) hand.ReturnCardToDeck(hand.list.back());
  CardObject& card = *hand.AddCard(&info);
  const bool unitsOnly = game_.isDuel() && (game_.mode->phase > 2 || supportWasLast_);
  if (unitsOnly && info.id != CardInfo::ID_FIGHTER) card.Block();
  return card;
}

std::string Player::place(int side, const std::string& cardID, int cellID) {
  if (!game_.gui.hub(side)) return "the side has no hand";
  CardCell& cell = cellNumber(game_, cellID);
  CardObject& card = cardInHand(side, cardNamed(game_, cardID));
  if (!card.canBePlaced) return "only units may be played now";
  Entity* target = cell.childCard ? static_cast<Entity*>(cell.childCard) : &cell;

  std::string refusal;
  if (side == 0) {
    game_.gui.myHub->SelectCard(&card);
    refusal = tap(target);
  } else {
    refusal = moveEnemy(card, cell);
  }
  if (refusal.empty()) supportWasLast_ = card.cardInfo->id != CardInfo::ID_FIGHTER;
  return refusal;
}

std::string Player::tap(Entity* entity) {
  if (!entity) return "the cell is empty";
  if (!entity->isCollidable) return "a tap doesn't reach it";
  game_.scene.lastClickedEntity = entity;
  game_.taps.StageTouched(entity);
  return game_.mode->isAtRest() ? "the cell doesn't take the card" : "";
}

std::string Player::moveEnemy(CardObject& card, CardCell& cell) {
  const CardInfo& info = *card.cardInfo;
  Entity* target = cell.childCard ? static_cast<Entity*>(cell.childCard) : &cell;
  // In the other player's game, the sides are swapped: its own cards are on side 0.
  const bool fitsSide = info.id != CardInfo::ID_SPECIAL || info.allowedTeam < 0 || !cell.childCard ||
                        info.allowedTeam == 1 - cell.childCard->team;
  if (!CheckCellAccessibility(card, target) || !fitsSide) return "the cell doesn't take the card";
  if (game_.current == bridge::mode::PVP) {
    bridge::EnemyTurn move;
    move.card_id = info.name;
    move.card_index = card.inHubID;
    move.cell_id = cell.id;
    move.enemy_turn_is_over = info.id == CardInfo::ID_FIGHTER && game_.mode->extraPhases == 0;
    move.fetched_card_id = drawFor(1, info.name);
    arena_.lobby().push(move);
    return "";
  }
  if (!game_.versusAI()) return "side 1 has no moves in this mode";
  game_.mode->UseCard(nullptr, {&cell, &card});
  return "";
}

// Returns the card that the other player's game would draw.
std::string Player::drawFor(int side, const std::string& playedID) const {
  User player = game_.side(side);
  if (player.hand->size() < 2) return "";
  player.hand->erase(std::find(player.hand->begin(), player.hand->end(), playedID));
  const CardInfo* drawn = player.GetCardFromDeck();
  return drawn ? drawn->name : "";
}

std::string Player::pass(int side) {
  UICardsHub& hand = *game_.gui.hub(side);
  if (side == 0) {
    const auto* tools = game_.gui.GetWindow<WindowTools>();
    if (!tools || !tools->canPass()) return "the player may not pass now";
    if (!hand.list.empty()) hand.SelectCard(hand.list.front());
    game_.mode->Pass();
    return "";
  }
  if (game_.current != bridge::mode::PVP) return "the computer never passes";
  bridge::EnemyTurn move;
  move.turn_index = game_.mode->turn + 1;
  if (!hand.list.empty()) {
    move.pass_card_id = hand.list.front()->cardInfo->name;
    move.fetched_card_id = drawFor(1, move.pass_card_id);
  }
  arena_.lobby().push(move);
  return "";
}

bool Player::placeAny(std::mt19937_64& random) {
  std::vector<std::pair<CardObject*, Entity*>> moves;
  for (CardObject* card : game_.gui.myHub->list) {
    for (CardCell* cell : game_.scene.cells) {
      Entity* target = cell->childCard ? static_cast<Entity*>(cell->childCard) : cell;
      if (card->canBePlaced && CheckCellAccessibility(*card, target)) moves.emplace_back(card, target);
    }
  }
  if (moves.empty()) return false;
  const auto [card, target] = moves[std::uniform_int_distribution<std::size_t>(0, moves.size() - 1)(random)];
  game_.gui.myHub->SelectCard(card);
  tap(target);
  return true;
}

// Lines of the output

Record Player::nextLine() {
  Record line{{"t", std::round(arena_.seconds() * 100) / 100}};
  line.update(stateOf(game_));
  line["sent"] = std::exchange(sent_, Record::array());
  return line;
}

Record Player::result() {
  const std::string& type = game_.mode->battleResult;
  const bool reports = !finish_.is_null();
  const bool readsVictory = game_.Text(resultOf(type).title) == game_.Text(TextBank::BATTLE_RESULT_VICTORY);
  return {{"ended", type},
          {"victory", reports ? finish_[0] : Record(readsVictory)},
          {"extra", reports ? finish_[1] : Record()}};
}

void playScenario(const Library& library, const Record& scenario, std::ostream& out,
                  const std::filesystem::path& film) {
  Machine machine;
  machine.film = film;
  if (!film.empty()) machine.frame = 50;  // milliseconds; long, because drawing each frame takes time
  if (const Record& seed = member(scenario, "random"); !seed.is_null()) {
    machine.random = runtime::toUnsigned(seed);
  }
  Arena arena(library, sessionOf(scenario, library), machine);
  Player player(arena, scenario);
  player.begin();
  player.settle();
  out << player.nextLine() << std::endl;

  if (auto* replay = dynamic_cast<ModeReplay*>(arena.game().mode.get())) {
    for (std::size_t step = 0; step < arena.game().replay.log.size() && !arena.isOver(); ++step) {
      replay->NextStep();
      player.settle();
      out << player.nextLine() << std::endl;
    }
    replay->Exit();
  }
  int index = 0;
  for (const Record& move : member(scenario, "moves")) {
    if (arena.isOver() || arena.game().mode->isEnded) break;
    const std::string refusal = player.act(move);
    if (refusal.empty()) {
      player.settle();
      if (!arena.isOver()) out << player.nextLine() << std::endl;
    } else {
      out << Record{{"refused", index}, {"why", refusal}} << std::endl;
    }
    ++index;
  }
  if (arena.isOver() || arena.game().mode->isEnded) {
    player.finish();
    out << player.result() << std::endl;
  }
}

int playMany(int duels, std::uint64_t seed, const std::function<void(std::uint64_t seed)>& play,
             std::ostream& out) {
  std::atomic<int> next = 0, failures = 0;
  std::mutex printing;
  const auto work = [&] {
    for (int i = next++; i < duels; i = next++) {
      try {
        play(seed + i);
      } catch (const std::exception& error) {
        ++failures;
        const std::scoped_lock lock(printing);
        out << "seed " << seed + i << ": " << error.what() << std::endl;
      }
    }
  };
  std::vector<std::jthread> workers;
  for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); ++i) workers.emplace_back(work);
  workers.clear();
  return failures;
}

}  // namespace duel
