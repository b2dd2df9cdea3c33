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

  // Chooses the player for the next login. `sample` is the server's sample player whom a new account
  // resembles, such as "rich", and `system` the device's operating system.
  void setPlayer(const std::string& sample, const std::string& system);
  void logIn(std::string deviceName = {});  // "" stands for the player's first device
  void logOut();                            // closes the game after all reports were sent
  Client& client() { return *device_->client; }
  const Client& client() const { return *device_->client; }
  std::string currentDeviceName() const;
  std::string playerId() const { return client().session->user.qvuid(); }
  void waitForControls();    // until a control responds, or a battle runs
  void compareWithMemory();  // throws if the session lacks something that was shown before
  void checkLogs();          // throws if a game or the server has logged an error

  // Closes the game at any moment, and starts it again. `areHoldingsKnown` is false if something may still be
  // added to what the player owns, such as after a battle, whose reward may be pending.
  void leaveSuddenly(bool areHoldingsKnown);
  void standBy(double seconds);
  // Sends pending reports. Returns false while a reward may be pending, or the price of something that was
  // just started.
  bool trySettlingHoldings();
  void takeOtherDevice();    // puts the current device on standby, and continues on the other one
  void returnToOldDevice();  // resumes the other one, which logs in by itself. That ends one of both sessions
  bool hasOtherDevice() const { return deviceOnStandby_ != nullptr; }
  void startSecondGame();  // on the same device, while the first one runs

  // Failures
  void openServer();       // starts the server, or restarts it at once
  void interruptServer();  // stops the server for up to 20 s, also during battles
  void stallServer();      // the server doesn't answer for a while
  void catchUp();          // waits for the results of requests that seemed to fail
  // Whether no failure has happened since the login. After one, requests may be lost or late, and the
  // client's data may be outdated.
  bool isUndisturbed() const { return !wasServerStopped_ && !wasServerStalled_ && !wasExpelled_; }
  int receivedMoves() const { return receivedMoves_; }  // number of moves that the server received in duels
  int turnsRunOut() const { return turnsRunOut_; }      // how often a player's time for a turn has run out

  void recordStep(const std::string& what);  // for a fault's report
  bool chance(double share) { return std::uniform_real_distribution()(random_) < share; }
  // Returns a random number from 0 to `count` - 1.
  std::size_t below(std::size_t count) {
    return std::uniform_int_distribution<std::size_t>(0, count - 1)(random_);
  }

  const Habits habits_;
  std::mt19937 random_;
  Hands hands_{random_, [this](double milliseconds) { runFrame(milliseconds * 1ms); }};
  Memory memory_;
  std::string sample_, system_;  // see `setPlayer`
  Device* device_ = nullptr;     // the one that the player uses
  // Failures since the login. `wasServerStalled_`: the server couldn't answer or save anything for a while.
  bool wasServerStopped_ = false, wasServerStalled_ = false, wasExpelled_ = false;
  std::deque<std::string> steps_;

 private:
  void TestBody() override {}
  class DeviceClock;

  std::string playerName() const { return sample_ + "_" + system_; }
  Device& startPlayersGame(const std::string& deviceName);
  void use(Device& device);
  void quitGame(Device& device);
  void killGame(Device& device);
  void removeDevice(Device& device);
  void removeAllDevices();
  void startStandby(Device& device);
  void endStandby(Device& device);
  void keepOneOfTwo();
  static bool hasSessionConflict(const Device& device);
  std::string findLoss();
  double secondsBehindServer();
  bool isDayChanging();
  bool mayServerLog(const std::string& line) const;

  std::map<const Device*, std::shared_ptr<DeviceClock>> clocks_;
  Device* deviceOnStandby_ = nullptr;  // the player's other device; null if there is none
  int receivedMoves_ = 0, turnsRunOut_ = 0;
};

}  // namespace lobby
