#pragma once

#include <functional>
#include <iosfwd>
#include <nlohmann/json.hpp>
#include <random>

#include "arena.h"

namespace battle {
class CardCell;
class CardObject;
class CardObjectUnit;
class Entity;
class ModeTutorial;
struct CardInfo;
}  // namespace battle

namespace duel {

// A mistake in a scenario, or a battle that doesn't come to rest.
struct Failure : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Sides, as the game in the arena numbers them
constexpr int playerSide = 0, opponentSide = 1;

// Reads a scenario from a file, or from standard input if `path` is empty. Throws Failure if it is a list of
// scenarios, as in `tests/duel/scenarios`.
Record readScenario(const std::string& path);
int sideOf(const Record& record);  // throws Failure for anything but 0 and 1
bridge::Session sessionOf(const Record& scenario, const Library& library);

// Returns how the numbers on the unit differ from its corners, or "" if they don't.
std::string displayFaultOf(const battle::CardObjectUnit& unit);

// The current state of the battle; `mirrored`: as the opponent sees it. Throws Failure if a unit shows other
// corners than it has.
Record stateOf(battle::Game& game, bool mirrored = false);

// Makes the moves of both sides in a battle. A scenario describes the battle in "session" and the cards that
// are already on the "board". `act` gives the turn to the side of the move first.
class Player {
 public:
  Player(Arena& arena, const Record& scenario);
  // Called with each command that the lobby receives.
  std::function<void(const std::string& command, const Record& arguments)> overheard;

  void begin();   // runs until the scene is ready, then sets up the board
  void settle();  // runs until a move can be made or the battle has ended
  void finish();  // runs until the battle is closed
  bool isSettled() const;

  // Each returns why a move was rejected, or an empty string.
  std::string act(const Record& move);
  // Plays a card, which is added to the side's hand if necessary. Doesn't wait for the effect.
  std::string place(int side, const std::string& cardID, int cellID);
  std::string pass(int side);
  bool placeAny(std::mt19937_64& random);  // makes a random move for side 0; returns false if there is none
  // Gives the turn to a side, which shows the turn banner. Returns false if the side has the turn already.
  bool giveTurnTo(int side);
  // Returns this card of the side's hand. If the hand lacks it, the card is added first.
  battle::CardObject& cardInHand(int side, const battle::CardInfo& info);

  // Returns the state of the battle, the time, and the commands that the lobby has received since the last
  // call.
  Record nextLine();
  Record result();  // the result of a battle that has been closed

 private:
  void receive(const std::string& command, const Record& arguments);
  // Runs until the condition holds. Throws a Failure after `limit` seconds, or if the battle reports an
  // error.
  void run(const std::function<bool()>& until, double limit);
  void wait(double seconds);
  bool asksForCard(const battle::ModeTutorial& tutorial) const;
  void playTips();
  void setUp(const Record& card);
  void setUpUnit(const battle::CardInfo& info, battle::CardCell& cell, const Record& card);
  void setUpSpell(const battle::CardInfo& info, battle::CardCell& cell, int side);
  std::string tap(battle::Entity* entity);
  std::string moveEnemy(battle::CardObject& card, battle::CardCell& cell);
  std::string drawFor(int side, const std::string& playedID) const;

  Arena& arena_;
  battle::Game& game_;
  const Record& scenario_;
  bool computerIsSilent_ = false;  // the scenario makes the moves of side 1
  bool supportWasLast_ = false;    // the last card wasn't a unit, so only units can be played in this phase
  bool awaitsVerdict_ = false;     // a live duel has ended on the board, and the server decides the result
  Record sent_ = Record::array();  // commands since the last line, such as ["multiplayerpvp.chat", 3]
  Record finish_;                  // the arguments of "localsession.finish", or null
};

void playScenario(const Library& library, const Record& scenario, std::ostream& out,
                  const std::filesystem::path& film = {});

// Plays duels with successive seeds on all cores. Prints why some of them failed, and returns their number.
int playMany(int duels, std::uint64_t seed, const std::function<void(std::uint64_t seed)>& play,
             std::ostream& out);

}  // namespace duel
