// What the player waits for, is told and is asked.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "core/language.h"
#include "gui/symbol.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class Unanswered;

// What many boxes are headed with
namespace captions {
constexpr core::Text attention{"ВНИМАНИЕ", "ATTENTION"}, confirm{"ПОДТВЕРЖДЕНИЕ", "CONFIRMATION"},
    error{"ОШИБКА", "ERROR"}, failure{"НЕЗАДАЧА", "FAILURE"}, help{"СПРАВКА", "HELP"},
    reward{"НАГРАДА", "REWARD"}, success{"УСПЕХ", "SUCCESS"};
}  // namespace captions

class Requests {
 public:
  using Callback = std::function<void()>;
  // Null: there is none, and the player has been told. What a command itself refuses stands in the answer.
  using AnswerCallback = std::function<void(const runtime::RecordPtr& answer)>;

  // Amounts by resource: {{ResourceType::COINS, 150}}
  using Price = std::map<std::string, std::uint32_t>;

  explicit Requests(Client& client);
  ~Requests();

  // What the player decides: he can do nothing until the answer is there, which is told once. One at a time.
  // If none comes he may press again, and it is done once all the same.
  // `price` is what the player has agreed to pay. On a bad connection it may change before the request
  // arrives: the server then rejects the request, and the player sees the new price. Requests without `price`
  // must be free, otherwise the server rejects them on a bad connection.
  void modalServerRequest(const std::string& cmd, runtime::Record params, AnswerCallback callback);
  void modalServerRequest(const std::string& cmd, runtime::Record params, const Price& price,
                          AnswerCallback callback);
  // modalCommand("misc", "consume_quest_reward", ...) is the request "misc.commands"
  void modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                    AnswerCallback callback);
  void modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                    const Price& price, AnswerCallback callback);

  // What has happened already, such as a battle's end: the server is asked until it has heard of it. So after
  // none, the answer may still come.
  void modalReport(const std::string& category, const std::string& cmd, runtime::Record params,
                   AnswerCallback callback);
  void report(const std::string& cmd, runtime::Record params, AnswerCallback callback = {});  // nobody waits
  runtime::Record storedReports(
      const std::string& cmd) const;  // such reports that the server hasn't answered yet
  // True: it hasn't heard of everything. The player waits until it has. Then comes `next`; without it he may
  // press again. `anyway`: it is asked even so, and a session that has ended meanwhile begins anew.
  bool catchUp(Callback next = {}, bool anyway = false);
  bool trySettle();                 // it has, and the player's data are what it holds
  bool isRenewalScheduled() const;  // time has passed them by, and they will be renewed
  void giveUp();                    // a press that found no answer: the next one is another
  void renew();                     // the server holds what the session doesn't, and tells it
  // The same for what time has changed, within so many seconds and once no press, battle or lesson is under
  // way
  void renewWhenFree(double within = 0);
  // In the answer to a press that pays for a battle: until `battleIsOver`, closing the game gives it up, too.
  void markBattleStarted();
  void markBattleEnded();

  // Sets the balances whose totals the answer carries, and no others.
  void applyTotals(const runtime::Record& answer);

  // Boxes. One that is open already waits for its next turn; the call-back comes when it is gone.
  void showNoticeBox(std::string_view title, std::string_view msg, Callback callback = {});
  void showDefaultBox(std::string_view title, std::string_view msg, Callback callback = {});
  void showConfirmationBox(std::optional<std::string_view> title, std::string_view message,
                           std::function<void(bool yes)> on_result);
  // The session is over. The box lies above all others and stays for good; `on_close` none: without a button.
  void showFatalNotice(std::string_view title, std::string_view msg, Callback on_close);

 private:
  class Running;
  std::shared_ptr<Running> startRequest(AnswerCallback callback);

  Client& client_;
  const std::unique_ptr<Unanswered> unanswered_;
  std::shared_ptr<Running> running_;
};

}  // namespace lobby
