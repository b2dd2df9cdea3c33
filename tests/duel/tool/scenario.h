// Plays a scenario and writes down what happens.
#pragma once

#include <functional>
#include <iosfwd>
#include <nlohmann/json.hpp>
#include <random>

#include "arena.h"

namespace battle {
class CardCell;
class CardObject;
class Entity;
struct CardInfo;
}  // namespace battle

namespace duel {

// What a scenario gets wrong, or a battle that doesn't come to rest.
struct Failure : std::runtime_error {
  using std::runtime_error::runtime_error;
};

int sideOf(const Record& record);  // throws Failure for anything but 0 and 1
bridge::Session sessionOf(const Record& scenario, const Library& library);

// The battle as it stands. Mirrored: as the other end sees it.
Record stateOf(battle::Game& game, bool mirrored = false);

// One battle on its way through a scenario.
class Player {
 public:
  Player(Arena& arena, const Record& scenario);
  std::function<void(const std::string& command, const Record& arguments)> overheard;  // by the lobby

  void begin();   // until the scene stands; then sets the board up
  void settle();  // until a move can be made or the battle has ended
  void finish();  // until the battle is closed
  bool isSettled() const;

  // Each gives the reason of a refusal, or nothing.
  std::string act(const Record& move);
  std::string place(int side, const std::string& cardID, int cellID);
  std::string pass(int side);
  bool placeAny(std::mt19937_64& random);  // side 0 plays any card on any target; false: none has one
  bool giveTurnTo(int side);               // true: the banner is under way
  battle::CardObject& cardInHand(int side, const battle::CardInfo& info);  // one that it lacks is dealt

  Record nextLine();  // the state, with time and the commands since the last line
  Record result();    // of a closed battle

 private:
  void run(const std::function<bool()>& until, double limit);
  void playTips();
  void setUp(const Record& card);
  std::string tap(battle::Entity* entity);
  std::string moveEnemy(battle::CardObject& card, battle::CardCell& cell);
  std::string drawFor(int side, const std::string& playedID) const;

  Arena& arena_;
  battle::Game& game_;
  const Record& scenario_;
  bool computerIsSilent_ = false, supportWasLast_ = false, awaitsVerdict_ = false;
  Record sent_ = Record::array(), finish_;
};

void playScenario(const Library& library, const Record& scenario, std::ostream& out,
                  const std::filesystem::path& film = {});

// Plays duels with successive seeds on all cores. Prints why any failed, and gives their number.
int playMany(int duels, std::uint64_t seed, const std::function<void(std::uint64_t seed)>& play,
             std::ostream& out);

}  // namespace duel
