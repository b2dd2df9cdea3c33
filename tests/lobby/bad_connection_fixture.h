// A rich player who has logged in and sees the home screen. The server can stop answering for a while, and
// then answers all pending requests. The fixture's functions are about the device that logged in last.
#pragma once

#include "tests/lobby/lobby_fixture.h"

namespace lobby {

struct BadConnectionFixture : LobbyFixture {
  Device* device = nullptr;
  Client* client = nullptr;                 // the game on this device
  std::vector<runtime::RecordPtr> answers;  // to `sendRequest`; null for a request that has failed

  BadConnectionFixture() {
    newPlayersAre = "rich";
    restartServer();
    logIn("ruth");
  }
  // Starts the game on the device of this name, and closes all dialogs that open at the start.
  void logIn(const std::string& name) {
    lastPlayer_ = name;
    device = &startAndLogIn(name);
    client = device->client.get();
    skipLesson(*device);
    wait(1s);
    closeDialogs();
    device->log.clear();
  }
  void closeDialogs() { LobbyFixture::closeDialogs(*device); }
  // Also closes the games on other devices.
  void closeGame() {
    device->client.reset();
    devices.clear();
  }
  // After `closeGame`: the same player starts the game again, and logs in.
  void reopenGame() { logIn(lastPlayer_); }

  User& user() { return client->session->user; }  // as the client knows the player
  using LobbyFixture::savedPlayer;
  Record savedPlayer() const { return savedPlayer(*device); }
  using LobbyFixture::savedItem;
  Record savedItem(const std::string& id) const { return savedItem(*device, id); }
  using LobbyFixture::emeraldsOnServer;
  std::uint32_t emeraldsOnServer() const { return emeraldsOnServer(*device); }
  using LobbyFixture::editPlayerOnServer;
  void editPlayerOnServer(const std::function<void(server::Player& player)>& edit) {
    editPlayerOnServer(user().qvuid(), edit);
  }

  // Calls `act`, which sends a request. The server only handles it 2 s after the player has closed the notice
  // that it doesn't answer. By then, the client ignores the answer, unless the request is a report.
  void actAndLoseAnswer(const std::function<void()>& act) {
    pauseServer();
    act();
    closeFailureNotice();
    wait(2s);
    resumeServer();
  }
  bool failureNoticeIsShown() const { return LobbyFixture::failureNoticeIsShown(*device); }
  void closeFailureNotice() { LobbyFixture::closeFailureNotice(*device); }
  void sendRequest(const char* command, Record params) {
    client->requests.modalServerRequest(
        command, std::move(params), [this](const runtime::RecordPtr& answer) { answers.push_back(answer); });
  }
  // Sends a request and waits for its answer. The client then also knows the results of requests whose
  // answers were lost.
  void syncWithServer() {
    answers.clear();
    sendRequest("time.sync", Record::object());
    ASSERT_TRUE(waitUntil([&] { return !answers.empty(); }));
    wait(1s);
  }
  static constexpr std::uint32_t boosterPrice = 30;  // emeralds
  void buyBooster() { sendRequest("shop.purchase", {{"sku_id", "booster_2"}}); }

 private:
  std::string lastPlayer_;  // who has logged in last
};

}  // namespace lobby
