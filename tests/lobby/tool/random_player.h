// A player who presses whatever answers, in any order: whole lobbies with their game server, players of all
// kinds, accounts that change and connections that break.
#pragma once

#include <deque>
#include <random>

#include "../lobby_fixture.h"

namespace lobby {

class RandomPlayer : private LobbyFixture {
 public:
  struct Options {
    std::uint32_t seed = 1;
    int presses = 1000;
    std::size_t steps = 100;  // that a report tells
    double cuts = 0.003;      // for each press, the chance that the server goes away for a while
    double stalls = 0;        // the same for a silence, after which it answers everything
    double silence = 9;       // seconds
    double hurry = 0.1;       // the same for a press twice in a row, and for one that awaits no answer
    double locks = 0.001;     // another program holds the database
    double closings = 0.003;  // the game ends in whatever he does; in battles and lessons 20 times as often
    double sleeps = 0;        // the device stands still, for minutes or hours
    double expulsions = 0.002;
    std::function<void(runtime::Application&)> watch = {};  // sees each game that begins
  };
  explicit RandomPlayer(Options options);

  // What went wrong, with the presses that led to it. "": nothing
  std::string play();
  int pressed() const { return pressed_; }
  const std::map<std::string, int>& known() const {
    return known_;
  }  // how often he has pressed what, by its place

 private:
  struct Fault : std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  struct Control {
    runtime::Point middle;
    std::string name, place;
  };
  void TestBody() override {}

  void meetBen();
  static Record deviceOf(const std::string& owner);

  // One player, from the start of his game to its end
  void visit();
  void logIn();
  void keepOneOfTwo();
  void logOut();
  void catchUp();
  void close(Device& device);
  void closeSuddenly(bool isKnown = true);  // what he owns then: after a battle a reward may be on its way
  void sleep();
  bool homeStays() const;
  std::string homeSays() const;
  void playOn();
  void goHome();
  void act();
  void openAnything();
  void press(const Control& control);
  void settle();
  void moveMouse();
  void leaveBattle();
  void endBattle();
  void openAgain();
  void cutLine();
  void lockDatabase();
  void expel();

  std::vector<Control> controls(std::size_t most = 1000) const;  // that a press would reach
  std::string whereHeIs() const;
  void checkLogs();
  void note(const std::string& what);
  bool closes();
  bool chance(double share) { return std::uniform_real_distribution()(random_) < share; }
  std::size_t below(std::size_t count) {
    return std::uniform_int_distribution<std::size_t>(0, count - 1)(random_);
  }

  const Options options_;
  std::mt19937 random_;
  int pressed_ = 0;
  std::map<std::string, int> known_;
  std::string player_, system_;
  Device* device_ = nullptr;
  std::map<std::string, Record> holdings_;  // what each player owned when he left; null: that can't be known
  bool lineWasCut_ = false, lineWasStalled_ = false, wasExpelled_ = false;
  bool wasClosed_ = false;  // in the midst of something
  std::deque<std::string> steps_;
};

}  // namespace lobby
