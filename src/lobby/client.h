// The lobby client, from its first picture on. What belongs to the run lies here, in the order in which it is
// made; what belongs to a login lies in the session. Two of them, and a game server, fit into one process.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "core/frame_loop.h"
#include "core/language.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/modal_dialogs.h"
#include "lobby/frame.h"
#include "lobby/launcher.h"
#include "lobby/navigator.h"
#include "lobby/purchases.h"
#include "lobby/requests.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/screens/screens_and_panels.h"
#include "net/http.h"
#include "net/server.h"
#include "platform/ads_manager.h"
#include "platform/hard_currency_sku_tab.h"
#include "platform/local_extension.h"
#include "platform/main_funnel.h"
#include "platform/native_app_backend.h"
#include "platform/options_manager.h"
#include "platform/static_config.h"
#include "platform/track.h"
#include "runtime/application.h"
#include "runtime/http_client.h"

namespace lobby {

class BattleHost;
class Controller;
class Duels;
class FirstDuelTutorial;
class LocalBattles;
class Matchmaking;
class OpponentWait;
class Preparation;
class PreloaderScreen;
class RewardedVideos;
class Tutorial;

class Client : public PlayerNews, public net::AnswerNews {
  std::unique_ptr<platform::LocalExtension> extension_;  // the device answers before anything else starts

 public:
  struct Options {
    std::string server;                    // the address that names nodes; "": as the build says
    std::filesystem::path analytics = {};  // each report as a line of JSON; "": nothing is kept
    std::filesystem::path replay = {};     // a finished duel, for whoever may choose one; "": none
    bool test_adverts = false, test_subscriptions = false;  // in place of none
  };
  Client(runtime::Application& application, Options options);
  ~Client();

  runtime::Application& application;
  const std::filesystem::path replay;
  runtime::HttpClient http;
  net::HTTP web;
  platform::NativeAppConfig config;

  // The device
  platform::NativeAppBackend device;
  const bool started;  // false: the device refuses, and nothing else happens
  const core::Language language;
  platform::OptionsManager options;
  platform::Track track;
  platform::MainFunnel funnel;
  platform::NativeExtension& extension() { return *extension_; }

  // Time, and what waits for it
  core::FrameLoop loop;

  // The server
  net::Server server;

  // What the player sees
  gui::Gui gui;
  std::shared_ptr<PreloaderScreen> preloader;  // none as soon as the lobby is there
  ItemIcons icons{gui};
  ModalDialogs dialogs{gui};
  ScreensAndPanels screens{gui};
  Frame frame{*this};
  Requests requests{*this};
  Purchases purchases{*this};

  // What each capability of the lobby offers the others
  Navigator navigator;
  // A completion that runs once, and never after the login's end. Nobody may forget it.
  runtime::Done done(std::function<void()> call) { return {completions_, std::move(call)}; }

  // Logins. A session ends with the next one: whoever waits for something holds it weakly.
  AllItemsDatabase items;
  std::shared_ptr<GameSession> session;  // none before the first login
  void replaceSession(std::shared_ptr<GameSession> next);
  runtime::RecordPtr store_prices;                       // null: the server's hold
  std::unique_ptr<platform::HardCurrencySKUTab> prices;  // what this player can buy for money
  Launcher launcher;

  // Advertisements; both are none where the device shows none
  std::unique_ptr<platform::IAdsManagerAPI> adverts;
  std::unique_ptr<RewardedVideos> videos;  // of this login

  // Battles
 private:
  struct Parts;
  const std::unique_ptr<Parts> parts_;  // owns what the next references name

 public:
  BattleHost& battles;
  LocalBattles& local_battles;
  OpponentWait& opponent;
  Matchmaking& matchmaking;
  Duels& duels;

  // Lessons
  Tutorial& tutorial;
  FirstDuelTutorial& first_duel;

  // The player's own data, after an answer got lost or only time has passed
  void renew(const runtime::Record& data);
  runtime::Signal<> renewed;    // the session knows it
  void stopPlaying();           // ends lesson and battle: the session is over
  bool isInForeground() const;  // otherwise the player has put the game away, or is closing it

  void setSoundOn(bool on);  // effects and music, also in the settings
  // Ends the program, where a program may end itself.
  void exit();
  bool canExit() const { return device.os() != platform::OS::IOS; }

 private:
  void onEarned(const std::string& resource, std::uint32_t amount) override;
  void onRatingChanged(std::uint32_t rating, std::uint32_t league) override;
  void onLeagueEntered(std::uint32_t league) override;
  void onUnfetchedMail(bool waiting) override;
  void onPendingHonor(std::uint32_t hundredths) override;
  void onClanTreasury(std::uint32_t coins) override;
  void onAchievements(std::uint32_t mask) override;

  void reportError(const std::string& message);
  bool enter(const platform::SocialNetworkUser& me, const runtime::RecordPtr& data, bool relog);

  std::shared_ptr<runtime::Done::Guard> completions_;  // of this login
  std::unique_ptr<Preparation> preparation_;           // of the first login
  std::unique_ptr<Controller> controller_;             // none before it
  int errors_to_report_ = 2;
  bool closes_ = false;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
