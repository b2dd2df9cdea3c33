#include "lobby/battles/battle_host.h"

#include <nlohmann/json.hpp>
#include <optional>

#include "bridge/battle_kinds.h"
#include "gui/developer_console.h"
#include "host/hosted_battle.h"
#include "host/sessions.h"
#include "lobby/battles/duel_relay.h"
#include "lobby/client.h"
#include "lobby/dialogs/avatars.h"
#include "lobby/dialogs/dialog_map_loading.h"
#include "lobby/jukebox.h"
#include "lobby/lessons/first_duel_tutorial.h"
#include "lobby/lessons/tutorial.h"
#include "runtime/text.h"

namespace lobby {

using platform::StaticConfig::GAMEPLAY_FRAMERATE;
using platform::StaticConfig::LOBBY_FRAMERATE;

// One battle, from the click until `on_close` is called. Callbacks that may be called after that hold only a
// weak_ptr.
class BattleHost::Battle : public bridge::DetachedLobby, public std::enable_shared_from_this<Battle> {
 public:
  Battle(Client& client, BattleHost& host, BattleData data, CloseCallback on_close)
      : client_(client),
        host_(host),
        data_(std::move(data)),
        on_close_(std::move(on_close)),
        dialog_(client.dialogs.get<Dialog_MapLoading>()),
        console_(client.frame.dev_console),
        calls_(client.application.timers) {}

  bool isDuel() const { return data_.kind == BattleKind::MULTIPLAYERPVP || data_.kind == BattleKind::BOTPVP; }

  void start() {
    dialog_.fillup(data_.kind == BattleKind::MULTIPLAYERPVP && !client_.frame.tutorialRuns(),
                   client_.frame.tutorialRuns());
    client_.frame.onClick(dialog_.btn_close, [this] { end({.retreat = true}); });
    // Most of these battles are started from a dialog or a map. A transition would briefly show the screen
    // below it.
    const bool isAboveOthers =
        isDuel() || data_.kind == BattleKind::BOSSDUEL || data_.kind == BattleKind::REPLAY;
    client_.frame.showModalDialog(dialog_, {}, isAboveOthers ? Frame::instantly : Frame::animated);
    client_.track.GameplayModeChosen(data_.mode());
    if (console_) console_->info("Battle", data_.session_uuid);
    if (data_.kind == BattleKind::TUTORIAL) {
      lesson_ = client_.loop.enterFrame.add([this] {
        if (!client_.frame.tutorialRuns()) end({});  // the lesson was skipped
      });
    }
    calls_.inNextTurn([this] { open(); });  // after the dialog has been drawn
  }

  // Prepares the battle. Errors end it in the same way as the cancel button.
  void open() {
    try {
      session_ = host_.withFiles(data_.session(
          *client_.session, chance_, client_.device.appPlatform() == platform::ApplicationPlatform::STEAM));
      session_.safeAreaInsets = client_.frame.safe_area_insets;
      session_.touchScreenMode = client_.device.mobile();
      session_.gameplayImages["my_name"] = drawNamePlate(session_.my_name, false);
      session_.gameplayImages["enemy_name"] = drawNamePlate(session_.enemy_name, true);
      if (!client_.frame.tutorialRuns()) {
        client_.frame.muteLobbyJukebox();
        host_.music_ = Jukebox::play(client_.gui, musicOf(session_.map_setting), 0.4);
      }
      if (isDuel()) relay_.emplace(client_, data_, [this] { end({}); });
      loadAvatars();
    } catch (const std::exception& error) {
      fail(error);
    }
  }
  void begin() {
    try {
      display_ = std::make_shared<runtime::Container>();
      display_->visible = false;
      client_.application.stage.addChild(display_);
      module_.emplace(client_.application, *this, session_, *host_.assets_, *display_);
    } catch (const std::exception& error) {
      fail(error);
    }
  }
  void fail(const std::exception& error) {
    client_.application.log.write(std::string("the battle can't start: ") + error.what());
    end({.retreat = true});
  }

  void end(BattleEnd result) {
    if (host_.battle_.get() != this) return;
    const std::shared_ptr<Battle> self = std::move(host_.battle_);
    result.was_seen |= seen_;
    if (relay_ && on_close_) relay_->reportPending();
    calls_.clear();
    waiting_.remove();
    module_.reset();
    if (host_.music_) host_.music_->stop();
    client_.frame.unmuteLobbyJukebox();
    if (display_) display_->removeFromParent();
    if (console_) takeConsoleBack();
    client_.gui.displayList.container().visible = true;
    client_.application.frameRate = LOBBY_FRAMERATE;
    // The battle is destroyed after this loop iteration, since the module still needs its session.
    client_.application.release(self);
    client_.application.release(host_.assets_);
    client_.frame.closeModalDialog(
        dialog_,
        [on_close = std::move(on_close_), result] {
          if (on_close) on_close(result);
        },
        Frame::instantly);
  }
  void dropCallback() { on_close_ = {}; }

  // Loading
  void LoadingProcess_OnStart(unsigned resources) override {
    if (relay_) relay_->listen();
    total_ = resources;
    dialog_.setProgress(0, total_);
  }
  void LoadingProcess_OnResourceLoaded() override { dialog_.setProgress(++loaded_ + 1, total_); }
  void LoadingProcess_OnFinish(EventCallback events) override {
    seen_ = true;
    client_.gui.displayList.container().visible = false;
    display_->visible = true;
    client_.application.frameRate = GAMEPLAY_FRAMERATE;
    if (console_) {
      client_.gui.displayList.remove(*console_);
      client_.application.stage.addChild(console_);
    }
    if (relay_) relay_->setEventHandler(std::move(events));
    if (data_.kind == BattleKind::TUTORIAL) client_.tutorial.showAbove(*display_);
  }

  // A duel that the server referees
  bool enemyBootstrapAlreadyFinished() override { return !relay_ || relay_->opponentHasLoaded(); }
  void MultiplayerPvPSession_BootstrapFinished() override {
    if (relay_) relay_->bootstrapFinished();
  }
  void MultiplayerPvPSession_MyMove(const Move& move, AnswerCallback answer) override {
    relay_->move(move, answer);
  }
  void MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) override {
    relay_->pass(pass, answer);
  }
  void MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) override { relay_->skipTurn(answer); }
  void MultiplayerPvPSession_CheckEndgameState(unsigned myHealth, unsigned enemyHealth,
                                               AnswerCallback answer) override {
    relay_->checkEndgame(myHealth, enemyHealth, answer);
  }
  void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() override { relay_->animationDone(); }
  void MultiplayerPvPSession_Chat(int emote) override { relay_->chat(emote); }
  void MultiplayerPvPSession_Retreat() override { relay_->retreat(); }

  // The first duel
  void Tutorial_RegisterNextStepHandler(bridge::Callback<bridge::FirstDuelStep> nextStep) override {
    client_.first_duel.setup(std::move(nextStep));
  }
  void Tutorial_SetArrow(double x, double y, bool onlyAfterResize) override {
    client_.first_duel.gameplayArrow({x, y}, onlyAfterResize);
  }
  void Tutorial_NotifyLobbyThatActionIsComplete() override { client_.first_duel.gameplayActionComplete(); }

  // The end
  void MultiplayerPvPSession_OnFinish() override { end({}); }
  void LocalSession_Finish(bool victory, runtime::RecordPtr extra) override {
    end({.victory = victory, .extra = std::move(extra)});
  }
  void LocalSession_Retreat(runtime::RecordPtr extra) override {
    if (data_.kind == BattleKind::RAID) client_.track.CustomEvent(platform::Metric::RAID_RETREAT);
    end({.retreat = true, .extra = std::move(extra)});
  }

  // Sound
  bool sound_on() override { return client_.options.sound_on; }
  void set_sound_on(bool on) override { client_.setSoundOn(on); }

  // The developers' console
  void RegisterConsoleCommand(const std::string& word,
                              bridge::Callback<const std::vector<std::string>&> call) override {
    if (!console_) return;
    commands_.push_back(word);
    console_->addCommand(word,
                         [call](const std::string& arguments) { call(runtime::split(arguments, " ")); });
  }
  void LogToConsole(const std::string& text) override {
    if (console_) console_->info(text);
  }

  bool isEmulation() const override { return false; }

 private:
  // The battle waits for both avatars, but only for a few seconds.
  void loadAvatars() {
    constexpr double patience = 4000;
    const std::string own = client_.session->user.qvuid();
    const unsigned me = data_.myIndex(own);
    const auto load = [&](runtime::PicturePtr bridge::Session::*avatar, const BattleData::Player& player) {
      const bool isKnown = player.id.find('@') != std::string::npos;  // false for the computer
      avatars_.push_back(createTriangleAvatarWidget(
          client_.gui, player.avatar, User::LoginPlatformFromQVUID(isKnown ? player.id : own),
          avatar == &bridge::Session::enemy_avatar,
          [battle = weak_from_this(), avatar](const runtime::PicturePtr& picture) {
            if (const auto self = battle.lock()) (*self).session_.*avatar = picture;
          }));
    };
    load(&bridge::Session::my_avatar, data_.players[me]);
    load(&bridge::Session::enemy_avatar, data_.players[1 - me]);
    calls_.after(patience, [this] { has_waited_ = true; });
    waiting_ = client_.loop.enterFrame.add([this] {
      for (runtime::PicturePtr* avatar : {&session_.my_avatar, &session_.enemy_avatar}) {
        if (*avatar) continue;
        if (!has_waited_) return;
        createTriangleAvatarWidget(client_.gui, "", 0, false,
                                   [avatar](const runtime::PicturePtr& unknown) { *avatar = unknown; });
      }
      waiting_.remove();
      begin();
    });
  }

  void takeConsoleBack() {
    for (const std::string& word : commands_) console_->removeCommand(word);
    console_->hide();
    gui::DisplayPriorityList& list = client_.gui.displayList;
    if (!list.has(*console_)) list.insert(*console_, gui::LAYER::GUI_DEVCONSOLE);
  }

  static const char* musicOf(const std::string& setting) {
    return setting == "air"     ? "mystics.mp3"
           : setting == "water" ? "wizards.mp3"
           : setting == "earth" ? "druids.mp3"
           : setting == "fire"  ? "alchemists.mp3"
                                : "dungeon.mp3";
  }

  // Draws a player's name. It stays on the part of the strip that isn't slanted. The opponent's name is
  // mirrored, because the battle mirrors that side.
  runtime::PicturePtr drawNamePlate(const std::string& name, bool mirrored) const {
    constexpr double width = 538, height = 70, free = 470;
    runtime::TextField text(client_.gui.font, runtime::toUpper(name),
                            runtime::TextField::Style::centered(46, free, height));
    text.shrinkToFit(430, 50);
    const runtime::Matrix place = mirrored ? runtime::Matrix{-1, 0, 0, 1, free, 0} : runtime::Matrix{};
    return client_.application.draw(text, width, height, place);
  }

  Client& client_;
  BattleHost& host_;
  const BattleData data_;
  CloseCallback on_close_;
  Dialog_MapLoading& dialog_;
  const std::shared_ptr<gui::DeveloperConsole> console_;  // null if the player isn't a developer
  std::vector<std::string> commands_;                     // console commands that the battle has added
  runtime::PRNG chance_ = runtime::PRNG::seededBy(*client_.application.clock);
  bridge::Session session_;
  std::shared_ptr<runtime::Container> display_;
  std::optional<host::HostedBattle> module_;
  std::optional<DuelRelay> relay_;
  std::vector<std::shared_ptr<runtime::DisplayObject>> avatars_;  // destroying them stops their loading
  bool has_waited_ = false;
  runtime::Listener waiting_;
  runtime::Listener lesson_;
  unsigned total_ = 0, loaded_ = 0;
  bool seen_ = false;
  runtime::DelayedCalls calls_;
};

BattleHost::BattleHost(Client& client) : client_(client) {}
BattleHost::~BattleHost() { stop(); }

void BattleHost::bootstrapGameplayModule(BattleData data, CloseCallback on_close) {
  ASSERT(!battle_, "a battle is being played");
  battle_ = std::make_shared<Battle>(client_, *this, std::move(data), std::move(on_close));
  battle_->start();
}

void BattleHost::end(const BattleEnd& how) {
  if (battle_) battle_->end(how);
}

void BattleHost::stop() {
  if (!battle_) return;
  battle_->dropCallback();
  end({.retreat = true});
}

bridge::Session BattleHost::withFiles(bridge::Session session) {
  if (!files_) {
    files_ =
        std::make_shared<bridge::Session>(host::loadFiles(client_.application, client_.items.cards_database));
  }
  session.cardDatabase = files_->cardDatabase;
  session.cardImages = files_->cardImages;
  session.gameplayImages = files_->gameplayImages;
  session.sounds = files_->sounds;
  return session;
}

}  // namespace lobby
