#include "lobby/start/final_notice.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"

namespace lobby {

using runtime::Record;

FinalNotice::FinalNotice(Client& client) : client_(client), later_(client.application.timers) {}

struct SessionEndNotice {
  core::Text title, text;  // %1 in the text is the error's code
};

// `cmd` is the server's push that has ended the session.
static SessionEndNotice sessionEndNotice(std::string_view cmd) {
  if (cmd == "server.error") {
    return {captions::error,
            {"Откройте игру заново, пожалуйста.\n\nКод ошибки: %1",
             "Please start the game again.\n\nError code: %1"}};
  }
  if (cmd == "session.conflict") {
    return {{"КОНФЛИКТ СЕССИЙ", "SESSION CONFLICT"},
            {"Игра уже открыта на одном из ваших устройств. Играть через один аккаунт одновременно с разных "
             "устройств нельзя.",
             "The game is already running on one of your devices. You cannot play with one account on "
             "several devices at the same time."}};
  }
  return {{"СЕССИЯ ЗАВЕРШЕНА", "SESSION CLOSED"},
          {"Сессия завершена администратором. Пожалуйста, перезайдите в приложение.",
           "An administrator has closed your session. Please start the game again."}};
}

void FinalNotice::showSessionEnd(const std::string& cmd, const Record& push) {
  const SessionEndNotice notice = sessionEndNotice(cmd);
  const std::string title(client_.language.tr(notice.title));
  const std::string error_code = runtime::toText(runtime::member(push, "__error_code"));
  const std::string text = client_.language.tr(notice.text, {error_code});

  later_.clear();  // an earlier alert isn't shown again
  const bool is_loading = client_.preloader != nullptr;
  if (is_loading) {
    const auto exit_on_click = [this](bool has_clicked) {
      if (has_clicked) client_.exit();
    };
    return showPermanentAlert(title, text, exit_on_click);
  }
  client_.frame.forceCloseScreens();
  const bool is_fault = cmd == "server.error";
  std::function<void()> exit;  // not set after a server error or on iOS: the notice then has no button
  if (!is_fault && client_.canExit()) exit = [this] { client_.exit(); };
  client_.messages.showFatalNotice(title, text, exit);
}

void FinalNotice::askForUpdate() {
  const std::string title(client_.language.tr("ВНИМАНИЕ!", "ATTENTION!"));
  const std::string text(client_.language.tr("Необходимо обновить приложение.", "The game needs an update."));
  const auto open_store = [this](bool) { client_.device.redirectUserToStore(client_.config.MARKET_URL); };
  showPermanentAlert(title, text, open_store);
}

// Shows the alert again each time it is closed, because the player can do nothing else. `on_close` is called
// each time, with false if the device can't show alerts.
void FinalNotice::showPermanentAlert(std::string title, std::string text,
                                     std::function<void(bool has_clicked)> on_close) {
  const auto on_button = [=, this](int button) {
    const bool has_clicked = button >= 0;  // negative if the device can't show alerts
    on_close(has_clicked);
    if (!has_clicked) return;
    constexpr double pause = 1000;  // milliseconds
    later_.after(pause, [=, this] { showPermanentAlert(title, text, on_close); });
  };
  client_.device.alertDialog(on_button, title, text, "OK");
}

}  // namespace lobby
