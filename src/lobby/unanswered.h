// Requests that haven't found their answer. Each has a number, by which the server does it once, however
// often it is asked.
#pragma once

#include <deque>
#include <functional>
#include <limits>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <vector>

#include "net/server.h"
#include "runtime/random.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
class GameSession;

class Unanswered {
 public:
  explicit Unanswered(Client& client);

  struct Request {
    std::string cmd;
    runtime::Record params;
    std::string number;

    bool isLike(const Request& other) const { return cmd == other.cmd && params == other.params; }
    runtime::Record numbered() const;  // what is sent
  };

  // What the player decides. If it finds no answer he may press again, and it keeps its number; by anything
  // else that he does he gives it up, also by closing the game.
  Request beginRequest(const std::string& cmd, runtime::Record params);
  void markMissed(Request press);  // by now; it may still be found
  void markFound();
  void markBattleStarted();  // what was found is a battle that he has paid for: closing the game in it gives it up, too
  void markBattleEnded();
  void giveUp();

  // What has happened already. The server is asked until it answers, in the next run of the program if need
  // be. `answered` hears what it says, and before that none, once, if it doesn't come at the first attempt.
  using AnswerCallback = std::function<void(const runtime::RecordPtr& answer, bool refused)>;
  void report(const std::string& cmd, runtime::Record params, AnswerCallback answered);

  // The parameters of such reports: the newest, as many as fit into a request
  runtime::Record storedReports(const std::string& cmd) const;

  // Whether the session holds what the server does. If not, `goOn` asks.
  bool isSettled() const;
  bool isAsking() const { return asked_.sent(); }
  bool isWaking() const;  // the device has slept: its line is about to come back
  void markStale() { is_stale_ = true; }  // the session holds something else
  // Time has passed it by. It is renewed at a moment within so many milliseconds, once no press, battle or
  // lesson is under way. What the player presses until then doesn't wait for it.
  void renewWhenFree(double within);
  bool isRenewalScheduled() const { return renew_at_ < never; }
  void sendPending();                                // in every frame, and when somebody waits
  // Priority of whoever has something new to say as the line is back: it leaves in the same request.
  static constexpr int afterResentMessages = -1;
  int renewals() const { return renewals_; }  // how often the session has been renewed

 private:
  struct Report {
    Request request;
    AnswerCallback answered;       // none: of an earlier run
    double since;            // milliseconds
    bool is_missed = false;  // it has heard "none"
  };
  Request numbered(const std::string& cmd, runtime::Record params);
  void enterSession();
  void ask(const std::string& cmd, runtime::Record params, AnswerCallback answered);
  void askFirstReport();
  void fetchOwnData();
  bool isFree() const;
  void reportNoAnswer();
  void tellUnseen();
  void save();

  Client& client_;
  runtime::Random random_;
  std::weak_ptr<GameSession> session_;
  std::weak_ptr<net::BayeuxServerBackend> transport_;  // the session's
  std::optional<Request> missed_;
  std::string found_, battle_number_;          // numbers, or none
  double missed_at_ = 0;               // Unix time
  int missed_renewals_ = 0;            // before it
  std::vector<std::string> given_up_;  // numbers, until the server knows it with the next question
  static constexpr double never = std::numeric_limits<double>::infinity();
  bool is_stale_ = false;
  double renew_at_ = never;  // milliseconds
  int renewals_ = 0;
  std::deque<Report> reports_;  // in the order in which things happened
  // The server has paid for these, and the player hasn't seen it yet. If the game ends before he has, its
  // next run asks again.
  struct Unseen {
    Request request;
    runtime::RecordPtr answer;  // of an earlier run; none: what belongs to it in this one will show it
  };
  std::deque<Unseen> unseen_;
  net::SentRequest asked_;
  double not_before_ = 0, woke_at_ = -never;  // milliseconds
  runtime::Listener frames_, wakes_, again_;
};

}  // namespace lobby
