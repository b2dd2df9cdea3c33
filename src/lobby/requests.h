// What the player waits for, is told and is asked.
#pragma once

#include <deque>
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

// What many boxes are headed with
namespace captions {
constexpr core::Text attention{"ВНИМАНИЕ", "ATTENTION"}, confirm{"ПОДТВЕРЖДЕНИЕ", "CONFIRM"},
    error{"ОШИБКА", "ERROR"}, failure{"НЕЗАДАЧА", "FAILURE"}, help{"СПРАВКА", "HELP"},
    reward{"НАГРАДА", "REWARD"}, success{"УСПЕХ", "SUCCESS"};
}  // namespace captions

class Requests {
 public:
  using Callback = std::function<void()>;
  // Called exactly once. Null: there is none, and the player has been told. What a command itself refuses
  // stands in the answer.
  using Answer = std::function<void(const runtime::RecordPtr& answer)>;

  explicit Requests(Client& client);
  ~Requests();

  // The player can do nothing until the answer is there. One at a time.
  void modalServerRequest(const std::string& cmd, runtime::Record params, Answer callback);
  // modalCommand("misc", "consume_quest_reward", ...) is the request "misc.commands"
  void modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                    Answer callback);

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
  void whenFree(gui::Symbol& box, Callback show);
  void close(gui::Symbol& box, const Callback& then);

  Client& client_;
  std::shared_ptr<Running> running_;
  std::map<gui::Symbol*, std::deque<Callback>> waiting_;  // an entry for each box that is open
};

}  // namespace lobby
