// A rich player whose server can stop answering for a while, and then answers all pending requests.
#pragma once

#include "lobby/dialogs/dialog_process.h"
#include "lobby/lessons/tutorial.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {

struct BadConnectionFixture : LobbyFixture {
  Device* device = nullptr;
  Client* client = nullptr;
  std::vector<runtime::RecordPtr> answers;

  BadConnectionFixture() {
    newPlayersAre = "rich";
    restartServer();
    enter("ruth");
  }
  void enter(const std::string& name) {
    device = &startAndLogIn(name);
    client = device->client.get();
    if (client->frame.tutorialRuns()) client->tutorial.skip();
    wait(1s);
    while (client->frame.modalDialog())
      client->frame.closeModalDialog(*client->frame.modalDialog()), wait(1s);
    device->log.clear();
  }
  void leave() {
    device->client.reset();
    devices.clear();
  }
  User& user() { return client->session->user; }
  Record saved() {
    return *server->database.find(server::Database::Table::players, client->session->user.qvuid());
  }
  std::uint32_t emeraldsOnServer() {
    const Record user = saved()["user"];
    return runtime::toUnsigned(user["free_hard_currency"]) +
           runtime::toUnsigned(runtime::member(user, "paid_hard_currency"));
  }
  // Calls `act`, which sends a request. It is only answered 2 s after the player has closed the notice that
  // the server doesn't answer.
  void actWithLateAnswer(const std::function<void()>& act) {
    pauseServer();
    act();
    ASSERT_TRUE(waitUntil([&] { return failureIsShown(); }));
    tap(*device, "GOT IT");
    wait(2s);
    resumeServer();
  }
  bool failureIsShown() {
    const Dialog_Process& notice = client->dialogs.get<Dialog_Process>();
    return notice.stage() && notice.btn_close.visible;
  }
  void ask(const char* cmd, Record params) {
    client->requests.modalServerRequest(
        cmd, std::move(params), [this](const runtime::RecordPtr& answer) { answers.push_back(answer); });
  }
  void buy() { ask("shop.purchase", {{"sku_id", "booster_2"}}); }
};

}  // namespace lobby
