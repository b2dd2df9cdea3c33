#include "scenario.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <fstream>
#include <iostream>
#include <mutex>
#include <thread>
#include <utility>

#include "battle/ai/ai.h"
#include "battle/board/scene.h"
#include "battle/cards/action.h"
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
#include "runtime/image.h"
#include "runtime/prng.h"

namespace duel {

using namespace battle;
using runtime::member;

namespace {

constexpr double restLimit = 120;  // seconds after which a battle should be at rest
constexpr double endLimit = 30;    // seconds after which a decided battle should be closed

// Returns a value that a scenario must contain.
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
  const int numCells = static_cast<int>(game.scene.cells.size());
  const bool exists = id >= 0 && id < numCells;
  if (!exists) throw Failure("there is no cell " + std::to_string(id));
  return *game.scene.cells[id];
}

// Golden cards and weapons are played on the card in a cell, and the others on the free cell itself.
Entity* tappedEntityIn(CardCell& cell) {
  if (cell.childCard) return cell.childCard;
  return &cell;
}

// Returns an event that the lobby sends to the battle, such as {"__gameplay_event": "chat", "smile_id": 2}.
bridge::Event eventOf(const Record& record) {
  const std::string kind = textOf(record, "__gameplay_event");
  const auto text = [&](const char* key) { return runtime::toText(member(record, key)); };
  const auto number = [&](const char* key) { return runtime::toInteger(member(record, key)); };
  if (kind == "opponent_bootstrapped") return bridge::OpponentBootstrapped{};
  if (kind == "endgame") return bridge::Endgame{text("type")};
  if (kind == "chat") return bridge::Chat{number("smile_id")};
  if (kind == "enemy_skip") return bridge::EnemySkip{number("turn_index")};
  if (kind != "enemy_turn") throw Failure("there is no event " + kind);
  return bridge::EnemyTurn{.turnIndex = number("turn_index"),
                           .card_id = text("card_id"),
                           .card_index = number("card_index"),
                           .cell_id = number("cell_id"),
                           .enemyTurnIsOver = runtime::toBoolean(member(record, "enemy_turn_is_over")),
                           .fetched_card_id = text("fetched_card_id"),
                           .passCardId = text("pass_card_id"),
                           .passCardIndex = number("pass_card_index")};
}

// The state of the board, as lines of the output show it

Record stateOfUnit(const CardObjectUnit& unit, int cellID, int side) {
  return {{"cell", cellID},
          {"card", unit.cardInfo->name},
          {"side", side},
          {"corners", unit.params},
          {"lives", unit.hitPoints},
          {"damage", unit.damage},
          {"marks", unit.actions()},
          {"weapon", unit.equipment.weaponName()},
          {"skilled", unit.isSkilled},
          {"countdown", unit.skill ? unit.skill->phasesLeft() : 0}};
}

Record stateOfSpell(const CardObject& spell, int cellID, int side) {
  return {{"cell", cellID}, {"card", spell.cardInfo->name}, {"side", side}, {"power", spell.params[0]}};
}

// Returns the ids of the cards in a side's hand.
Record handOf(const Game& game, int side) {
  Record cards = Record::array();
  const UICardsHub* hand = game.gui.side(side).hub;  // null in modes without hands
  if (!hand) return cards;
  for (const CardObject* card : hand->list()) cards.push_back(card->cardInfo->name);
  return cards;
}

// Most units always show their corners.
bool mayHideCorners(const CardObjectUnit& unit) {
  const bool isCloakedEnemy = unit.HasAction(Action::CLOACK) && !unit.isPlayers();
  const bool isWreck = unit.isImmune;  // a defeated mecha stays on the board as a wreck
  const bool isTitansGame = unit.game.session.gameMode == bridge::mode::TITAN;
  return isCloakedEnemy || isWreck || isTitansGame;
}

}  // namespace

Record readScenario(const std::string& path) {
  const bool isFile = !path.empty();
  std::ifstream file(path);
  if (isFile && !file) throw Failure(path + " can't be read");
  Record scenario = Record::parse(isFile ? file : std::cin);
  if (scenario.is_array()) throw Failure("this is a list of scenarios, but only one of them can be played");
  return scenario;
}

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

  // The battle only packs the pictures of cards that are listed in a deck or a hand. So the scenario's other
  // cards are listed, too, with 0 copies.
  for (const char* list : {"board", "moves"}) {
    for (const Record& entry : member(scenario, list)) {
      const std::string card = runtime::toText(member(entry, "card"));
      if (!card.empty()) bridge::add(session.my_cards, card, /*count=*/0);
    }
  }
  return session;
}

std::string displayFaultOf(const CardObjectUnit& unit) {
  if (!unit.areParamsShown()) return mayHideCorners(unit) ? "" : "hides its corners";
  const runtime::Rgb colorOfSide = unit.isPlayers() ? 0xFFFFFF : 0xFF0000;
  const auto shows = [&](const std::shared_ptr<runtime::DisplayObject>& part, char character) {
    const auto& image = dynamic_cast<const runtime::Image&>(*part);
    const std::string picture = character == '-' ? "params_minus" : std::string("params_") + character;
    const bool isRightPicture = image.texture == unit.game.cardTexture(CardInfo::ID_FIGHTER, picture);
    return isRightPicture && image.tint == colorOfSide;
  };

  for (int corner = 0; corner < 4; ++corner) {
    const std::string value = std::to_string(unit.params[corner]);
    const runtime::Container* shownValue = unit.face->cornerValue(corner);  // a picture for each character
    const bool isRight = shownValue && std::ranges::equal(shownValue->children(), value, shows);
    if (!isRight) return "doesn't show its corner " + value + ", or not in the colour of its side";
  }
  return "";
}

Record stateOf(Game& game, bool mirrored) {
  const int viewer = mirrored ? opponentSide : playerSide;  // this side gets the number 0
  const int viewersOpponent = 1 - viewer;

  Record units = Record::array();
  Record spells = Record::array();
  for (const CardCell* cell : game.scene.cells) {
    const CardObject* card = cell->childCard;
    if (!card) continue;
    const int side = card->team == viewer ? 0 : 1;
    if (const auto* unit = dynamic_cast<const CardObjectUnit*>(card)) {
      const std::string fault = displayFaultOf(*unit);
      if (!fault.empty()) throw Failure(unit->cardInfo->name + " " + fault);
      units.push_back(stateOfUnit(*unit, cell->id, side));
    } else {
      spells.push_back(stateOfSpell(*card, cell->id, side));
    }
  }

  Record hands = Record::array();
  for (const int side : {viewer, viewersOpponent}) hands.push_back(handOf(game, side));
  Record health;  // null in battles without health
  if (game.side(viewer).health()) {
    health = Record::array({*game.side(viewer).health(), *game.side(viewersOpponent).health()});
  }

  const Mode& mode = *game.mode;
  Record counters = Record::array();
  for (const TurnCounter& counter : mode.EFFECTS_COUNTERS) counters.push_back(counter.left);
  const int mover = mode.isPlayerTurn ? playerSide : opponentSide;
  return {{"turn", mode.turn},
          {"phase", mode.phase},
          {"to_move", mover == viewer ? 0 : 1},
          {"hp", health},
          {"units", units},
          {"spells", spells},
          {"hands", hands},
          {"counters", counters},
          {"rng", runtime::toUnsigned(Record(game.prng->toString()))}};
}

// Running the battle until something has happened

Player::Player(Arena& arena, const Record& scenario)
    : arena_(arena), game_(arena.game()), scenario_(scenario) {
  // How the lobby answers moves: false for never, "lost" for a failure. Otherwise it acknowledges them.
  const Record& answer = member(scenario, "ack");
  arena.lobby().acknowledges = answer != false;
  arena.lobby().losesAnswers = answer == "lost";
  arena.lobby().commandReceived = [this](const std::string& command, const Record& arguments) {
    receive(command, arguments);
  };
  for (const Record& move : member(scenario, "moves")) {
    const bool isOpponentsMove = member(move, "side") == opponentSide;
    if (isOpponentsMove) computerIsSilent_ = true;  // the scenario moves in its place
  }
}

// Called with each command that the battle sends to the lobby.
void Player::receive(const std::string& command, const Record& arguments) {
  if (command == "loading.resource_loaded") return;  // not recorded, since it is sent for each of 400 files
  if (command == "localsession.finish") finish_ = arguments;
  if (command == "multiplayerpvp.endgame_check") awaitsVerdict_ = true;

  Record entry = Record::array({command});
  for (const Record& argument : arguments) entry.push_back(argument);
  sent_.push_back(std::move(entry));
  if (overheard) overheard(command, arguments);
}

void Player::run(const std::function<bool()>& until, double limit) {
  const double end = arena_.seconds() + limit;
  while (!until()) {
    const bool isTooLate = arena_.seconds() > end;
    if (isTooLate) throw Failure("the battle doesn't come to rest");
    arena_.turn();
    if (!arena_.errors.empty()) throw Failure(arena_.errors.front());
  }
}

bool Player::isSettled() const {
  if (arena_.isOver()) return true;
  const Mode& mode = *game_.mode;
  if (!mode.isStarted || !mode.isAtRest()) return false;
  const auto* tutorial = dynamic_cast<const ModeTutorial*>(&mode);
  if (tutorial) return asksForCard(*tutorial);

  if (mode.isEnded) return true;
  if (awaitsVerdict_) return false;
  const bool isComputerThinking = game_.versusAI() && !computerIsSilent_ && !mode.isPlayerTurn;
  return !isComputerThinking;
}

// Whether the player has to play a card in this step of the tutorial, and can do so already.
bool Player::asksForCard(const ModeTutorial& tutorial) const {
  using enum bridge::FirstDuelStep;
  constexpr std::array stepsWithCard{placeImp, castSpark, placeSecondImp, armImp};
  const bool isStepWithCard =
      std::ranges::find(stepsWithCard, tutorial.tutorialStep()) != stepsWithCard.end();
  return isStepWithCard && !game_.gui.myHub()->isBlocked();
}

// In the tutorial, the fake lobby steps through the tips. If a tip asks the player to read a card, this
// function long-presses it.
void Player::playTips() {
  const auto* tutorial = dynamic_cast<const ModeTutorial*>(game_.mode.get());
  const bool mustReadCard = tutorial && tutorial->tutorialStep() == bridge::FirstDuelStep::readCard;
  if (!mustReadCard || game_.gui.HasAnyActiveWindow()) return;
  CardObject* card = game_.gui.myHub()->list().at(0);
  card->isPressed = true;
  game_.scene.lastClickedEntity = card;  // a long press ends if this is another object
}

void Player::begin() {
  const auto isBoardReady = [&] { return game_.mode && !game_.scene.cells.empty(); };
  run([&] { return arena_.isOver() || isBoardReady(); }, restLimit);
  const bool hasFailed = arena_.isOver();
  if (hasFailed) throw Failure(arena_.logged);

  game_.ai.isDisabled = computerIsSilent_;
  for (const Record& card : member(scenario_, "board")) setUp(card);
}

void Player::settle() {
  const auto playTipsUntilSettled = [&] {
    if (!arena_.isOver()) playTips();
    return isSettled();
  };
  run(playTipsUntilSettled, restLimit);
}

void Player::finish() {
  run([&] { return arena_.isOver(); }, endLimit);
}

// The board

// Puts a card on the board, such as {"cell": 0, "card": "c_yellow_imp", "side": 1, "corners": [1, 1, 1, 1]}.
void Player::setUp(const Record& card) {
  const std::string id = textOf(card, "card");
  const CardInfo& info = cardNamed(game_, id);
  CardCell& cell = cellNumber(game_, numberOf(card, "cell"));
  const int side = sideOf(card);
  const int kindOfCell = cell.isForUnits() ? CardInfo::ID_FIGHTER : CardInfo::ID_DEBUFF;
  const bool isRightKind = info.kind == kindOfCell;
  if (cell.childCard || !isRightKind) throw Failure("the board can't hold " + card.dump());

  // A card takes its upgrades and skill from its side's records. These are changed for this card only.
  User& owner = game_.side(side);
  const bridge::Grinds savedUpgrades = owner.grinds();
  const std::vector<std::string> savedSkills = owner.skills();
  bridge::Grinds upgrades = savedUpgrades;
  std::vector<std::string> skills = savedSkills;
  const Record& level = member(card, "level");
  if (!level.is_null()) {
    const int raise = runtime::toInteger(level) - 1;
    Corners& raises = upgrades[info.kind][info.name];
    for (int i = 0; i < 4; ++i) raises[i] = info.params[i] != 0 ? raise : 0;  // a corner of 0 stays 0
  }
  if (member(card, "skilled") == true) skills.push_back(info.name);
  owner.ImproveCards(upgrades, skills);

  if (info.isUnit()) {
    setUpUnit(info, cell, card);
  } else {
    setUpSpell(info, cell, side);
  }
  owner.ImproveCards(savedUpgrades, savedSkills);
}

void Player::setUpUnit(const CardInfo& info, CardCell& cell, const Record& card) {
  auto* unit = game_.make<CardObjectUnit>(info, cell.x, cell.y, sideOf(card));
  const Record& corners = member(card, "corners");
  if (!corners.is_null()) unit->CacheParams(corners.get<Corners>());
  unit->TakeCell(cell);
  game_.scene.Add(unit, game_.scene.unitsContainer);
  unit->SetupInCell({.silent = true, .calcImmediately = false});  // the units don't fight yet

  const Record& lives = member(card, "lives");
  if (!lives.is_null()) unit->hitPoints = runtime::toInteger(lives);
}

void Player::setUpSpell(const CardInfo& info, CardCell& cell, int side) {
  auto* spell = game_.make<CardObjectSpell>(info, cell.x, cell.y, side);
  spell->callSupportPhase = false;  // it doesn't count as a played card
  spell->TakeCell(cell);
  game_.scene.Add(spell, game_.scene.unitsContainer);
  spell->SetupInCell({.calcImmidiatly = false});
}

// Moves

std::string Player::act(const Record& move) {
  const Record& waitingTime = member(move, "wait");
  if (!waitingTime.is_null()) {
    wait(runtime::toNumber(waitingTime));
    return "";
  }
  const Record& event = member(move, "event");
  if (!event.is_null()) {
    arena_.lobby().push(eventOf(event));
    return "";
  }
  const bool isPlayedWithoutCards = game_.current == bridge::mode::TITAN;
  if (isPlayedWithoutCards) return tap(cellNumber(game_, numberOf(move, "cell")).childCard);

  const int side = sideOf(move);
  const bool isNewTurn = game_.isDuel() && giveTurnTo(side);
  if (isNewTurn) settle();
  if (member(move, "pass") == true) return pass(side);
  return place(side, textOf(move, "card"), numberOf(move, "cell"));
}

// Runs the battle for some seconds, or until it is closed.
void Player::wait(double seconds) {
  const double end = arena_.seconds() + seconds;
  run([&] { return arena_.isOver() || arena_.seconds() >= end; }, restLimit + seconds);
}

bool Player::giveTurnTo(int side) {
  Mode& mode = *game_.mode;
  const int mover = mode.isPlayerTurn ? playerSide : opponentSide;
  if (mover == side) return false;

  game_.gui.side(mover).hub->Block();
  mode.isPlayerTurn = side == playerSide;
  mode.extraPhases = 0;
  mode.phase = 1;
  ++mode.turn;
  supportWasLast_ = false;
  mode.NextTurn();
  return true;
}

CardObject& Player::cardInHand(int side, const CardInfo& info) {
  UICardsHub& hand = *game_.gui.side(side).hub;
  for (CardObject* card : hand.list()) {
    if (card->cardInfo == &info) return *card;
  }

  const bool isHandFull = hand.list().size() == Game::MAX_CARDS_IN_HAND;
  if (isHandFull) hand.ReturnCardToDeck(hand.list().back());
  CardObject& card = *hand.AddCard(&info);
  // The other cards of the hand have been blocked when this phase began.
  const bool isExtraPhase = game_.mode->phase > 2;
  const bool unitsOnly = game_.isDuel() && (isExtraPhase || supportWasLast_);
  if (unitsOnly && !info.isUnit()) card.Block();
  return card;
}

std::string Player::place(int side, const std::string& cardID, int cellID) {
  if (!game_.gui.side(side).hub) return "the side has no hand";
  CardCell& cell = cellNumber(game_, cellID);
  CardObject& card = cardInHand(side, cardNamed(game_, cardID));
  if (!card.canBePlaced) return "only units may be played now";

  std::string refusal;
  if (side == playerSide) {
    game_.gui.myHub()->SelectCard(&card);
    refusal = tap(tappedEntityIn(cell));
  } else {
    refusal = moveEnemy(card, cell);
  }
  const bool isPlayed = refusal.empty();
  if (isPlayed) supportWasLast_ = !card.cardInfo->isUnit();
  return refusal;
}

// Taps an object on the board, which plays the selected card there. Returns why this was rejected, or "".
std::string Player::tap(Entity* entity) {
  if (!entity) return "the cell is empty";
  if (!entity->isCollidable) return "a tap doesn't reach it";
  game_.scene.lastClickedEntity = entity;
  game_.taps.StageTouched(entity);
  const bool hasNothingHappened = game_.mode->isAtRest();
  return hasNothingHappened ? "the cell doesn't take the card" : "";
}

// Plays a card of side 1: in a live duel with a message of the lobby, otherwise as the computer does. Returns
// why this was rejected, or "".
std::string Player::moveEnemy(CardObject& card, CardCell& cell) {
  const CardInfo& info = *card.cardInfo;
  // Some golden cards can only be played on one side's cards. CheckCellAccessibility doesn't check this for
  // side 1. `allowedTeam` is 0 for the owner's cards, 1 for those of the other side, and -1 for both.
  bool isRightSide = true;
  const bool isLimitedToOneSide = info.kind == CardInfo::ID_SPECIAL && info.allowedTeam >= 0;
  if (isLimitedToOneSide && cell.childCard) {
    const bool isOwnCard = cell.childCard->team == opponentSide;
    isRightSide = info.allowedTeam == (isOwnCard ? 0 : 1);
  }
  if (!isRightSide || !CheckCellAccessibility(card, tappedEntityIn(cell))) {
    return "the cell doesn't take the card";
  }

  if (game_.current == bridge::mode::PVP) {
    bridge::EnemyTurn move;
    move.card_id = info.name;
    move.card_index = card.inHubID;
    move.cell_id = cell.id;
    move.enemyTurnIsOver = info.isUnit() && game_.mode->extraPhases == 0;
    move.fetched_card_id = drawFor(opponentSide, info.name);
    arena_.lobby().push(move);
    return "";
  }
  if (!game_.versusAI()) return "side 1 has no moves in this mode";
  game_.mode->UseCard(Placement{.targetCell = &cell, .enemyCard = &card});
  return "";
}

// Returns the card that the other player's game would draw after playing `playedID`, or "".
std::string Player::drawFor(int side, const std::string& playedID) const {
  User copy = game_.side(side);  // the real hand and deck change when the move arrives
  const bool isLastCard = copy.hand()->size() < 2;
  if (isLastCard) return "";
  const auto index = std::ranges::find(*copy.hand(), playedID) - copy.hand()->begin();
  copy.RemoveFromHand(static_cast<int>(index));
  const CardInfo* drawn = copy.GetCardFromDeck();
  return drawn ? drawn->name : "";
}

std::string Player::pass(int side) {
  UICardsHub& hand = *game_.gui.side(side).hub;
  if (side == playerSide) {
    const auto* tools = game_.gui.GetWindow<WindowTools>();
    if (!tools || !tools->canPass()) return "the player may not pass now";
    if (!hand.list().empty()) hand.SelectCard(hand.list().front());
    game_.mode->Pass();
    return "";
  }

  if (game_.current != bridge::mode::PVP) return "the computer never passes";
  bridge::EnemyTurn move;  // a pass, because it has no `card_id`
  move.turnIndex = game_.mode->turn + 1;
  if (!hand.list().empty()) {
    move.passCardId = hand.list().front()->cardInfo->name;
    move.fetched_card_id = drawFor(opponentSide, move.passCardId);
  }
  arena_.lobby().push(move);
  return "";
}

bool Player::placeAny(std::mt19937_64& random) {
  struct PossibleMove {
    CardObject* card;
    Entity* target;
  };
  std::vector<PossibleMove> moves;
  for (CardObject* card : game_.gui.myHub()->list()) {
    if (!card->canBePlaced) continue;
    for (CardCell* cell : game_.scene.cells) {
      Entity* target = tappedEntityIn(*cell);
      if (CheckCellAccessibility(*card, target)) moves.push_back({card, target});
    }
  }
  if (moves.empty()) return false;

  std::uniform_int_distribution<std::size_t> anyIndex(0, moves.size() - 1);
  const PossibleMove& move = moves[anyIndex(random)];
  game_.gui.myHub()->SelectCard(move.card);
  tap(move.target);
  return true;
}

// Lines of the output

Record Player::nextLine() {
  const double time = std::round(arena_.seconds() * 100) / 100;  // seconds, with two decimals
  Record line{{"t", time}};
  line.update(stateOf(game_));
  line["sent"] = std::exchange(sent_, Record::array());
  return line;
}

Record Player::result() {
  const std::string& type = game_.mode->battleResult;  // such as "victory"
  const bool isReported = !finish_.is_null();          // not in live duels: the server knows their result
  if (isReported) return {{"ended", type}, {"victory", finish_[0]}, {"extra", finish_[1]}};

  const std::string titleOfBox = game_.Text(resultOf(type).title);
  const bool readsVictory = titleOfBox == game_.Text(TextBank::BATTLE_RESULT_VICTORY);
  return {{"ended", type}, {"victory", readsVictory}, {"extra", nullptr}};
}

// Plays a recorded duel to its end, and prints the board after each move.
static void playReplay(ModeReplay& replay, Arena& arena, Player& player, std::ostream& out) {
  const std::size_t numMoves = arena.game().replay.log.size();
  for (std::size_t i = 0; i < numMoves && !arena.isOver(); ++i) {
    replay.NextStep();
    player.settle();
    out << player.nextLine() << std::endl;
  }
  replay.Exit();
}

void playScenario(const Library& library, const Record& scenario, std::ostream& out,
                  const std::filesystem::path& film) {
  Machine machine;
  machine.film = film;
  if (!film.empty()) machine.frame = 50;  // milliseconds; long, because drawing each frame takes time
  const Record& seed = member(scenario, "random");
  if (!seed.is_null()) machine.random = runtime::toUnsigned(seed);

  Arena arena(library, sessionOf(scenario, library), machine);
  Player player(arena, scenario);
  player.begin();
  player.settle();
  out << player.nextLine() << std::endl;
  auto* replay = dynamic_cast<ModeReplay*>(arena.game().mode.get());
  if (replay) playReplay(*replay, arena, player, out);

  const auto hasEnded = [&] { return arena.isOver() || arena.game().mode->isEnded; };
  int index = 0;  // of the move
  for (const Record& move : member(scenario, "moves")) {
    if (hasEnded()) break;
    const std::string refusal = player.act(move);
    if (refusal.empty()) {
      player.settle();
      if (!arena.isOver()) out << player.nextLine() << std::endl;
    } else {
      out << Record{{"refused", index}, {"why", refusal}} << std::endl;
    }
    ++index;
  }

  if (!hasEnded()) return;
  player.finish();
  out << player.result() << std::endl;
}

int playMany(int duels, std::uint64_t seed, const std::function<void(std::uint64_t seed)>& play,
             std::ostream& out) {
  std::atomic<int> nextDuel = 0;
  std::atomic<int> failures = 0;
  std::mutex printing;
  // Each thread plays the next duel that no other one has begun, until none is left.
  const auto playRemainingDuels = [&] {
    for (int duel = nextDuel++; duel < duels; duel = nextDuel++) {
      const std::uint64_t seedOfDuel = seed + duel;
      try {
        play(seedOfDuel);
      } catch (const std::exception& error) {
        ++failures;
        const std::scoped_lock lock(printing);
        out << "seed " << seedOfDuel << ": " << error.what() << std::endl;
      }
    }
  };

  const unsigned numThreads = std::max(1u, std::thread::hardware_concurrency());  // unknown counts are 0
  std::vector<std::jthread> threads;
  for (unsigned i = 0; i < numThreads; ++i) threads.emplace_back(playRemainingDuels);
  threads.clear();  // waits until all have ended
  return failures;
}

}  // namespace duel
