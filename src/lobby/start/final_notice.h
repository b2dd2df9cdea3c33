// What players see when the game can't go on: why the server has ended the session, or that they need a newer
// version. They can only close the game then, or update it.
#pragma once

#include <functional>
#include <string>

#include "runtime/record.h"
#include "runtime/timer.h"

namespace lobby {

class Client;

class FinalNotice {
 public:
  explicit FinalNotice(Client& client);

  // `cmd` and `push` are the server's push that has ended the session, such as "session.conflict".
  void showSessionEnd(const std::string& cmd, const runtime::Record& push);
  void askForUpdate();  // a click on the notice opens the store

 private:
  void showPermanentAlert(std::string title, std::string text,
                          std::function<void(bool has_clicked)> on_close);

  Client& client_;
  runtime::DelayedCalls later_;
};

}  // namespace lobby
