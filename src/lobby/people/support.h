// Lets players ask the support for help: they write a ticket, which is sent to the server.
#pragma once

namespace lobby {

class Client;

class Support {
 public:
  explicit Support(Client& client) : client_(client) {}

  bool canSendTicket() const;
  void showSupport();  // opens the dialog in which the player writes a ticket

 private:
  void sendTicket();
  void onTicketSent();

  Client& client_;
};

}  // namespace lobby
