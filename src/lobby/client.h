// The lobby client. Objects that exist as long as the program are members, in the order of construction; the
// data of a single login are in the session. Two clients and a game server can share a process.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "core/frame_loop.h"
#include "core/language.h"
#include "gui/gui.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/duels.h"
#include "lobby/battles/local_battles.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/battles/opponent_wait.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/modal_dialogs.h"
#include "lobby/frame/frame.h"
#include "lobby/frame/message_boxes.h"
#include "lobby/lessons/first_duel_tutorial.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/navigator.h"
#include "lobby/purchases.h"
#include "lobby/requests/requests.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/screens/screens_and_panels.h"
#include "lobby/start/launcher.h"
#include "lobby/start/session_news.h"
#include "net/http.h"
#include "net/server.h"
#include "platform/ads_manager.h"
#include "platform/hard_currency_sku_tab.h"
#include "platform/inapp_store.h"
#include "platform/local_extension.h"
#include "platform/main_funnel.h"
#include "platform/native_app_backend.h"
#include "platform/options_manager.h"
#include "platform/static_config.h"
#include "platform/test_store.h"
#include "platform/track.h"
#include "runtime/application.h"
#include "runtime/http_client.h"

namespace lobby {

class Controller;
class Preparation;
class PreloaderScreen;
class RewardedVideos;

class Client {
  // Constructed before the other members, because they query the device.
  std::unique_ptr<platform::LocalExtension> extension_;

 public:
  struct Options {
    std::string server;  // URL at which clients are assigned a game server; "" for the build's default
    std::filesystem::path analytics = {};  // log of analytics reports, one JSON line each; "" for none
    std::filesystem::path replay = {};     // file of a recorded duel that developers can watch; "" for none
    bool test_adverts = false, test_subscriptions = false;  // to simulate advertisements and subscriptions
  };
  Client(runtime::Application& application, Options startup);
  ~Client();

  runtime::Application& application;
  const std::filesystem::path replay;
  runtime::HttpClient http{application};
  net::HTTP web{application, http};
  platform::NativeAppConfig config;

  // The device
  platform::NativeAppBackend device{application, *extension_};
  const bool started;  // false if the device has rejected the game; then nothing else is started
  platform::InappStore store{application, *extension_, web, {device.appPlatform(), config.PAYMENT_GATEWAY}};
  const core::Language language;
  platform::OptionsManager options{application};
  platform::Track track{device};
  platform::MainFunnel funnel{track, options, *application.clock};
  platform::NativeExtension& extension() { return *extension_; }

  // Time and scheduled tasks
  core::FrameLoop loop{*application.clock, application.errors};

  // The server
  SessionNews news{*this};
  net::Server server{loop.clock, news};

  // What the player sees
  gui::Gui gui{application, http, loop, language};
  std::shared_ptr<PreloaderScreen> preloader;  // null once the lobby is shown
  ItemIcons icons{gui};
  ModalDialogs dialogs{gui};
  ScreensAndPanels screens{gui};
  Frame frame{*this};
  MessageBoxes messages{*this};
  Requests requests{*this};
  Purchases purchases{*this};

  // Operations that the parts of the lobby offer each other
  Navigator navigator;
  // Wraps `call` so that it runs at most once, and never after this login has ended. The result must be
  // called, or cancelled with `cancel()`. If it is destroyed without either, an error is reported.
  runtime::Done completion(std::function<void()> call) { return {completions_, std::move(call)}; }
  // For the closing of a shop: a `completion` that waits until no dialog is open before it runs `call`.
  // Several purchases may wait for the same shop, and each of them may open dialogs.
  runtime::Done completionOnceIdle(std::function<void()> call);
  // Calls `action` once `is_ready` returns true, which is checked now and in each frame, until this login
  // ends. Returns the name of the job that waits, by which `loop.task` can stop it.
  std::string callWhen(std::function<bool()> is_ready, std::function<void()> action);

  // Logins. Each one replaces the session, so code that waits for something holds only a weak_ptr to it.
  AllItemsDatabase items;
  std::shared_ptr<GameSession> session;  // null before the first login
  void replaceSession(std::shared_ptr<GameSession> next);
  runtime::RecordPtr store_prices;  // the store's price list; JSON null if the server's prices apply
  std::unique_ptr<platform::HardCurrencySKUTab> prices;  // what this player can buy for money
  Launcher launcher;

  // Advertisements; both are null on devices without them
  std::unique_ptr<platform::IAdsManagerAPI> adverts;
  std::unique_ptr<RewardedVideos> videos;  // replaced at each login

  // Battles
  BattleHost battles{*this};
  LocalBattles local_battles{*this};
  OpponentWait opponent_wait{*this};
  Matchmaking matchmaking{*this};
  Duels duels{*this};

  // Lessons
  Tutorial tutorial{*this};
  FirstDuelTutorial first_duel{*this};

  // Updates the session from the server's data, for instance after a lost answer or when a new day begins.
  void renew(const runtime::Record& data);
  runtime::Signal<> session_renewed;  // dispatched after `renew` has updated the session
  void stopPlaying();                 // ends the current lesson and battle
  bool isInForeground() const;        // false in the background, and while the game is closing

  // Turns all sounds on or off, and changes the settings accordingly. Music stays off if the player doesn't
  // want it.
  void setSoundOn(bool on);
  // Quits the program if the system allows that.
  void exit();
  bool canExit() const { return device.os() != platform::OS::IOS; }

 private:
  void simulateSubscriptions();
  void listenToStage();
  void setDefaultAvatar();
  void createController();
  void reportError(const std::string& message);
  bool enter(const Launcher::User& me, const runtime::RecordPtr& data, bool is_account_switch);

  platform::TestStore test_store_{application,          http,
                                  *extension_,          language,
                                  config.BALANCER_BASE, application.files.userPath("purchases")};
  std::shared_ptr<runtime::Done::Guard> completions_;  // shared by the callbacks of `completion`
  std::unique_ptr<Preparation> picture_loading_;       // null after the first login
  std::unique_ptr<Controller> controller_;             // null before the first login
  int errors_to_report_ = 2;                           // how many more errors are reported to the server
  bool is_closing_ = false;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
