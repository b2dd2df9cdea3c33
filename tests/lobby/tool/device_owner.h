// A player with a phone or a computer, the game server, and all ways to leave the game and to return. What
// the game has shown must still be true at the next login.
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
  std::size_t steps = 100;  // how many of the last steps a fault's report lists
  // For each tap, the chance that ...
  double cuts = 0.003;      // the server is stopped for a while
  double stalls = 0;        // the server stops answering, and later answers everything
  double silence = 9;       // seconds until it answers again
  double hurry = 0.1;       // the player taps twice, or doesn't wait for an answer
  double locks = 0.001;     // another program locks the database
  double closings = 0.003;  // the game is closed at any moment; 20 times as often in battles and lessons
  double sleeps = 0;        // the device is on standby on the home screen, for minutes or hours
  double naps = 0;          // the device is on standby at any moment, for seconds or hours
  double tablets = 0;       // the player continues on another device, and returns later
  double expulsions = 0.002;
  double swipes = 0;    // on a phone: the player swipes, or rests a thumb on the display
  double restarts = 0;  // for each tap on a board: the server restarts, which must cost nothing
  double boards = 0;    // for each battle: it is played to its end. Otherwise its result is made up
  std::function<void(runtime::Application&)> watch = {};  // called with each game that starts
};

class DeviceOwner : protected LobbyFixture {
 protected:
  struct Fault : std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  explicit DeviceOwner(Habits habits);

  void createBen();  // a friend of all players, who must have logged in once

  // Playing, on the current device
  void setPlayer(const std::string& kind, const std::string& system);
  void logIn(std::string home = {});  // the device's folder; "": that of the player's first device
  void logOut();                      // after all reports were sent
  Client& client() { return *device_->client; }
  const Client& client() const { return *device_->client; }
  std::string deviceFolder() const;
  std::string playerId() const { return client().session->user.qvuid(); }
  void settle();             // waits until controls respond again
  void compareWithMemory();  // throws if the session lacks something that was shown before
  void checkLogs();

  // Leaving the game at any moment. `isKnown` is false if the player's holdings aren't certain, such as after
  // a battle, whose reward may be pending.
  void leaveSuddenly(bool isKnown);
  void standBy(double seconds);
  bool holdingsAreSettled();
  void takeOtherDevice();  // puts the current one on standby
  void lookAtOldDevice();  // resumes it; it logs in by itself, which ends one of the two sessions
  bool hasOtherDevice() const { return asleep_ != nullptr; }
  void openTwice();

  // Failures
  void openServer();
  void restartServer();  // during a battle
  void catchUp();        // waits for late results
  void stallLine();
  bool isLineGood() const { return !lineWasCut_ && !lineWasStalled_ && !wasExpelled_; }
  int receivedMoves() const { return receivedMoves_; }  // moves of duels that have reached the server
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
  Device* asleep_ = nullptr;  // the player's other device
  int receivedMoves_ = 0, turnsRunOut_ = 0;
};

}  // namespace lobby
