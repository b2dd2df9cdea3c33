// A player with a phone or a computer, the game server, and all ways to leave the game and to return. What
// the game has shown must still be true at the player's next login.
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
  std::size_t steps = 100;  // a fault's report lists this many of the last steps
  // The chances of events. Unless noted otherwise, each is the chance for one tap.
  double outages = 0.003;   // the server is stopped for a while
  double stalls = 0;        // the server stops answering, and later answers everything
  double silence = 9;       // the duration of a stall, in seconds
  double hurry = 0.1;       // the player taps twice, or doesn't wait for an answer
  double locks = 0.001;     // another program locks the database
  double closings = 0.003;  // the game is closed at any moment; 20 times as often in battles and lessons
  double sleeps = 0;        // the device goes on standby on the home screen, for minutes or hours
  double naps = 0;          // the device goes on standby at any moment, for seconds or hours
  double tablets = 0;       // the player continues on another device, and returns later
  double expulsions = 0.002;
  double swipes = 0;    // on a phone: the player swipes, or rests a thumb on the display
  double restarts = 0;  // for each tap on a board: the server restarts, and the player must lose nothing
  double boards = 0;    // for each battle: it is played to its end. Otherwise its result is random
  std::function<void(runtime::Application&)> watch = {};  // called with each game that starts
};

class DeviceOwner : protected LobbyFixture {
 protected:
  struct Fault : std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  explicit DeviceOwner(Habits habits);

  void createBen();  // creates the player Ben, whom all players have as a friend

  // Playing, on the current device
  void setPlayer(const std::string& kind, const std::string& system);
  void logIn(std::string home = {});  // `home`: the device's folder; "" for the player's first device
  void logOut();                      // closes the game after all reports were sent
  Client& client() { return *device_->client; }
  const Client& client() const { return *device_->client; }
  std::string deviceFolder() const;
  std::string playerId() const { return client().session->user.qvuid(); }
  void settle();             // waits until controls respond again
  void compareWithMemory();  // throws if the session lacks something that was shown before
  void checkLogs();

  // Closes the game at any moment, and starts it again. `isKnown` is false if the player's holdings aren't
  // certain, such as after a battle, whose reward may be pending.
  void leaveSuddenly(bool isKnown);
  void standBy(double seconds);
  bool holdingsAreSettled();
  void takeOtherDevice();  // puts the current device on standby, and continues on the other one
  void lookAtOldDevice();  // resumes the other device. It logs in by itself, which ends one of both sessions
  bool hasOtherDevice() const { return asleep_ != nullptr; }
  void openTwice();

  // Failures
  void openServer();
  void restartServer();  // stops the server for up to 20 s, also during battles
  void catchUp();        // waits for the results of requests that seemed to fail
  void stallLine();
  bool isLineGood() const { return !lineWasCut_ && !lineWasStalled_ && !wasExpelled_; }
  int receivedMoves() const { return receivedMoves_; }  // number of moves that the server received in duels
  int turnsRunOut() const { return turnsRunOut_; }

  void note(const std::string& what);
  bool chance(double share) { return std::uniform_real_distribution()(random_) < share; }
  std::size_t below(std::size_t count) {
    return std::uniform_int_distribution<std::size_t>(0, count - 1)(random_);
  }

  const Habits habits_;
  std::mt19937 random_;
  Hands hands_{random_, [this](double milliseconds) { runFrame(milliseconds * 1ms); }};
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
  Device* asleep_ = nullptr;  // the player's other device, which is on standby; null if there is none
  int receivedMoves_ = 0, turnsRunOut_ = 0;
};

}  // namespace lobby
