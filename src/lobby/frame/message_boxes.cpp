#include "lobby/frame/message_boxes.h"

#include <string>
#include <utility>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_msg_box.h"

namespace lobby {

void MessageBoxes::showNoticeBox(std::string_view title, std::string_view msg, Callback on_close) {
  Dialog_DefaultMsgBox& box = client_.dialogs.get<Dialog_NoticeMsgBox>();
  // If a lesson waits for this, it then points at the button.
  const auto announce = [this, &box] { client_.frame.announce("the notice is open", box.btn_close); };
  showInTurn(box, title, msg, std::move(on_close), /*on_open=*/announce);
}

void MessageBoxes::showDefaultBox(std::string_view title, std::string_view msg, Callback on_close) {
  Dialog_DefaultMsgBox& box = client_.dialogs.get<Dialog_DefaultMsgBox>();
  showInTurn(box, title, msg, std::move(on_close), /*on_open=*/{});
}

// Shows a message in a box with a single button, after earlier messages that use the same box.
void MessageBoxes::showInTurn(Dialog_DefaultMsgBox& box, std::string_view title, std::string_view msg,
                              Callback on_close, Callback on_open) {
  // Copies the texts, since earlier messages may be shown first.
  const auto show = [=, this, &box, title = std::string(title), msg = std::string(msg)] {
    client_.frame.closeOnClick(box.btn_close, box, on_close);
    box.fillup(title, msg);
    client_.frame.showModalDialog(box, {.onOpen = on_open});
  };
  client_.frame.showInTurn(box, show);
}

void MessageBoxes::showConfirmationBox(std::optional<std::string_view> title, std::string_view message,
                                       std::function<void(bool)> on_result) {
  Dialog_ConfirmationMsgBox& box = client_.dialogs.get<Dialog_ConfirmationMsgBox>();
  const auto close_and_answer = [this, &box, on_result = std::move(on_result)](bool yes) {
    client_.frame.closeModalDialog(box, [on_result, yes] { on_result(yes); });
  };
  // Copies the texts, since earlier questions may be shown first.
  const auto show = [this, &box, close_and_answer, title = std::optional<std::string>(title),
                     message = std::string(message)] {
    client_.frame.onClick(box.btn_yes, [close_and_answer] { close_and_answer(true); });
    client_.frame.onClick(box.btn_no, [close_and_answer] { close_and_answer(false); });
    box.fillup(title, message);
    client_.frame.showModalDialog(box);
  };
  client_.frame.showInTurn(box, show);
}

void MessageBoxes::showFatalNotice(std::string_view title, std::string_view msg, Callback on_click) {
  client_.stopPlaying();  // otherwise a battle or a lesson would cover the notice
  const bool has_button = on_click != nullptr;
  if (!has_button) on_click = [] {};  // replaces the callback of an earlier notice
  Dialog_DefaultMsgBox& box = client_.dialogs.get<Dialog_FatalMsgBox>();
  box.fillup(title, msg);
  box.btn_close.visible = has_button;
  client_.frame.onClick(box.btn_close, on_click);
  client_.frame.showModalDialog(box);
}

}  // namespace lobby
