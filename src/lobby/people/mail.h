// The player's mail: reading messages, accepting what they offer, and deleting them.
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

  void showMailbox();  // fetches the mail first if there may be something new
  void showEMail(const ReceivedMail& email);

 private:
  void fetchMail();
  void onMailFetched(const runtime::Record& answer);
  bool readMail(const runtime::Record& answer, Mailbox& mailbox) const;
  void showEntries();
  void markMissingAsDeleted();
  void compareWith(const runtime::Record& answer);
  ReceivedMail* find(const std::string& id) const;  // null if there is no such message
  void emailAction(const ReceivedMail& email, bool accept);
  void onActionAnswer(const ReceivedMail& email, bool accept, const runtime::Record& answer);
  void showActionError(const std::string& error);
  void onAccepted(const ReceivedMail& email, const runtime::Record& answer);
  void offerClanWarReplay(const ReceivedMail& email);
  void emailDelete(const std::string& id, std::function<void()> on_end);
  void rememberChoice(const std::string& id, bool accepted);
  void markDeleted(const std::string& id);

  Client& client_;
  const runtime::Listener renewals_;
};

}  // namespace lobby
