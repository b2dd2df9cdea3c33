// Boxes with a message or a question.
#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "core/language.h"

namespace lobby {

class Client;
class Dialog_DefaultMsgBox;

// Titles that many boxes share
namespace captions {
constexpr core::Text attention{"ВНИМАНИЕ", "ATTENTION"}, confirm{"ПОДТВЕРЖДЕНИЕ", "CONFIRMATION"},
    error{"ОШИБКА", "ERROR"}, failure{"НЕЗАДАЧА", "FAILURE"}, help{"СПРАВКА", "HELP"},
    reward{"НАГРАДА", "REWARD"}, success{"УСПЕХ", "SUCCESS"};
}  // namespace captions

class MessageBoxes {
 public:
  using Callback = std::function<void()>;
  explicit MessageBoxes(Client& client) : client_(client) {}

  // Messages, and questions with the buttons YES and NO. If the box is already in use, the next message is
  // shown when it has been closed. The callbacks are called when the message's own box has closed.
  // Notices have a box of their own, so that they can be shown above a default one.
  void showDefaultBox(std::string_view title, std::string_view msg, Callback on_close = {});
  void showNoticeBox(std::string_view title, std::string_view msg, Callback on_close = {});
  void showConfirmationBox(std::optional<std::string_view> title, std::string_view message,
                           std::function<void(bool yes)> on_result);
  // For the end of the session: the box is above all others and stays open. `on_click` is called for each
  // click on its button; without `on_click` it has no button.
  void showFatalNotice(std::string_view title, std::string_view msg, Callback on_click);

 private:
  void showInTurn(Dialog_DefaultMsgBox& box, std::string_view title, std::string_view msg, Callback on_close,
                  Callback on_open);

  Client& client_;
};

}  // namespace lobby
