// Somebody with a phone or a computer, his game server, and all the ways in which a game is left and taken up
// again. Whatever it has shown him, the next one has to hold.
#pragma once

#include <deque>
#include <random>

#include "../lobby_fixture.h"
#include "hands.h"
#include "memory.h"

namespace lobby {

struct Habits {
  std::uint32_t seed = 1;
  int presses = 1000;
  std::size_t steps = 100;  // that a report tells
  // For each press, the chance that ...
  double cuts = 0.003;      // the server goes away for a while
  double stalls = 0;        // it is silent, after which it answers everything
  double silence = 9;       // for so many seconds
  double hurry = 0.1;       // he presses twice in a row, or doesn't wait for an answer
  double locks = 0.001;     // another program holds the database
  double closings = 0.003;  // the game ends in whatever he does; in battles and lessons 20 times as often
  double sleeps = 0;        // the device stands still at home, for minutes or hours
  double naps = 0;          // the same in whatever he does, for seconds or hours
  double tablets = 0;       // he goes on with his other device, and comes back
  double expulsions = 0.002;
  double swipes = 0;    // on a phone: he swipes, or rests a thumb on the display
  double restarts = 0;  // for each tap on a board: the server is started anew, which costs him nothing
  double boards = 0;    // for each battle: he plays it to its end. Otherwise only what follows it counts
  std::function<void(runtime::Application&)> watch = {};  // sees each game that begins
};

class DeviceOwner : protected LobbyFixture {
 protected:
  struct Fault : std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  explicit DeviceOwner(Habits habits);

  void createBen();  // the friend of them all, who has to have been here once

  // Playing, on the device that he holds
  void setPlayer(const std::string& kind, const std::string& system);
  void logIn(std::string home = {});  // none: his phone's or computer's
  void logOut();                      // when all has been told
  Client& client() { return *device_->client; }
  const Client& client() const { return *device_->client; }
  std::string deviceFolder() const;  // of the device that he holds
  std::string playerId() const { return client().session->user.qvuid(); }
  void settle();             // until he can press again
  void compareWithMemory();  // what he sees with what he knows
  void checkLogs();

  // Leaving it in whatever he does. `isKnown`: what he owns then; after a battle a reward may be on its way
  void leaveSuddenly(bool isKnown);
  void standBy(double seconds);
  bool holdingsAreSettled();
  void takeOtherDevice();  // the one that he puts away sleeps
  void lookAtOldDevice();  // it wakes and logs in by itself: one of the two is over then
  bool hasOtherDevice() const { return asleep_ != nullptr; }
  void openTwice();

  // Troubles
  void openServer();
  void restartServer();  // in a battle
  void catchUp();        // he hears what came late
  void stallLine();
  bool isLineGood() const { return !lineWasCut_ && !lineWasStalled_ && !wasExpelled_; }
  int receivedMoves() const { return receivedMoves_; }  // of duels, by the server
  int turnsRunOut() const { return turnsRunOut_; }

  void note(const std::string& what);
  bool chance(double share) { return std::uniform_real_distribution()(random_) < share; }
  std::size_t below(std::size_t count) {
    return std::uniform_int_distribution<std::size_t>(0, count - 1)(random_);
  }

  const Habits habits_;
  std::mt19937 random_;
  Hands hands_{random_, [this](double milliseconds) { turn(milliseconds); }};
  Memory memory_;
  std::string kind_, system_;
  Device* device_ = nullptr;
  bool lineWasCut_ = false, lineWasStalled_ = false, wasExpelled_ = false;
  std::deque<std::string> steps_;

 private:
  void TestBody() override {}
  class DeviceClock;

  Device& startGame(const std::string& folder);
  void take(Device& device);
  void close(Device& device);
  void kill(Device& device);
  void drop(Device& device);
  void fallAsleep(Device& device);
  void wake(Device& device);
  void keepOneOfTwo();
  static bool hasSessionConflict(const Device& device);

  std::map<const Device*, std::shared_ptr<DeviceClock>> clocks_;
  Device* asleep_ = nullptr;  // his other one
  int receivedMoves_ = 0, turnsRunOut_ = 0;
};

}  // namespace lobby
