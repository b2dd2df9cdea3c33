// The player's mail: he reads it, takes what it brings and answers it.
#pragma once

#include <functional>
#include <string>

#include "lobby/rules/mailbox.h"
#include "runtime/record.h"
#include "runtime/signal.h"

namespace lobby {

class Client;

class Mail {
 public:
  explicit Mail(Client& client);

  void showMailbox();  // asks the server if there may be something new
  void showEMail(const ReceivedMail& email);

 private:
  void showEntries();
  void syncDeleted();
  ReceivedMail* find(const std::string& id) const;  // none: he has no such letter
  void emailAction(const ReceivedMail& email, bool accept);
  void accepted(const ReceivedMail& email, const runtime::Record& answer);
  void emailDelete(const std::string& id, std::function<void(bool success)> callback);
  void markDeleted(const std::string& id);

  Client& client_;
  const runtime::Listener renewals_;
};

}  // namespace lobby
