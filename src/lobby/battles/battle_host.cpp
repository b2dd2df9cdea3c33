#include "lobby/battles/battle_host.h"

#include <nlohmann/json.hpp>
#include <optional>

#include "bridge/battle_kinds.h"
#include "gui/developer_console.h"
#include "host/hosted_battle.h"
#include "host/sessions.h"
#include "lobby/battles/battle_portraits.h"
#include "lobby/battles/duel_relay.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_map_loading.h"
#include "lobby/jukebox.h"
#include "lobby/lessons/first_duel_tutorial.h"
#include "lobby/lessons/tutorial.h"
#include "runtime/text.h"

namespace lobby {

using platform::StaticConfig::GAMEPLAY_FRAMERATE;
using platform::StaticConfig::LOBBY_FRAMERATE;

// One battle, from the click until `on_close` is called
class BattleHost::Battle : public bridge::DetachedLobby {
 public:
  Battle(Client& client, BattleHost& host, BattleData data, CloseCallback on_close)
      : client_(client),
        host_(host),
        data_(std::move(data)),
        on_close_(std::move(on_close)),
        dialog_(client.dialogs.get<Dialog_MapLoading>()),
        console_(client.frame.dev_console),
        delayed_calls_(client.application.timers) {}

  bool isDuel() const { return data_.kind == BattleKind::MULTIPLAYERPVP || data_.kind == BattleKind::BOTPVP; }

  // Shows the loading dialog, and begins to load the battle.
  void start() {
    const bool is_part_of_lesson = client_.frame.tutorialRuns();  // such as the player's first duel
    const bool is_against_player = data_.kind == BattleKind::MULTIPLAYERPVP;
    const bool can_cancel = is_against_player && !is_part_of_lesson;
    dialog_.fillup(can_cancel, is_part_of_lesson);
    client_.frame.onClick(dialog_.btn_close, [this] { end({.retreat = true}); });
    const Frame::Transition transition = skipsTransition() ? Frame::instantly : Frame::animated;
    client_.frame.showModalDialog(dialog_, /*callbacks=*/{}, transition);

    client_.track.GameplayModeChosen(data_.mode());
    if (console_) console_->info("Battle", data_.session_uuid);  // only for developers

    const bool is_made_for_lesson = data_.kind == BattleKind::TUTORIAL;
    if (is_made_for_lesson) {  // such a battle ends if the player skips the lesson
      lesson_watch_ = client_.loop.enterFrame.add([this] {
        const bool is_skipped = !client_.frame.tutorialRuns();
        if (is_skipped) end({});  // neither a victory nor a retreat
      });
    }
    delayed_calls_.inNextTurn([this] { prepare(); });  // after the dialog has been drawn
  }

  // Creates all that the battle module needs. Errors end the battle in the same way as the cancel button.
  void prepare() {
    try {
      createModuleInput();
      const bool is_lesson = client_.frame.tutorialRuns();
      if (!is_lesson) startMusic();  // lessons keep the lobby's music
      if (isDuel()) relay_.emplace(client_, data_, /*on_not_started=*/[this] { end({}); });
      portraits_->loadAvatars(/*on_ready=*/[this] { startModule(); });
    } catch (const std::exception& error) {
      fail(error);
    }
  }

  void startModule() {
    try {
      display_ = std::make_shared<runtime::Container>();
      display_->visible = false;  // until the battle has loaded
      client_.application.stage.addChild(display_);
      module_.emplace(client_.application, *this, module_input_, *host_.assets_, *display_);
    } catch (const std::exception& error) {
      fail(error);
    }
  }

  void fail(const std::exception& error) {
    client_.application.log.write(std::string("the battle can't start: ") + error.what());
    end({.retreat = true});
  }

  // Closes the battle, shows the lobby again, and then calls `on_close`. Only the first call has an effect.
  void end(BattleEnd result) {
    const bool has_ended = host_.battle_.get() != this;
    if (has_ended) return;
    const std::shared_ptr<Battle> self = std::move(host_.battle_);  // has ended, but stays alive
    if (has_loaded_) result.has_loaded = true;
    if (relay_ && !is_session_over_) relay_->reportUnansweredCommands();
    delayed_calls_.clear();
    if (portraits_) portraits_->cancel();

    // The module's code may have called this function. So `reset` only closes the battle: the code can run on
    // until this loop iteration ends. Until then, it uses the assets and the input, a member of this object.
    module_.reset();
    returnToLobby();
    client_.application.destroyLater(self);
    client_.application.destroyLater(host_.assets_);

    const auto report_end = [on_close = std::move(on_close_), result] {
      if (on_close) on_close(result);
    };
    client_.frame.closeModalDialog(dialog_, report_end, Frame::instantly);
  }

  void markSessionAsOver() {
    is_session_over_ = true;
    on_close_ = {};  // otherwise `end` calls it, which would send the battle's result to the server
  }

  // Called when the battle begins to load its pictures and sounds.
  void LoadingProcess_OnStart(unsigned resources) override {
    if (relay_) relay_->subscribeToDuel();
    resources_total_ = resources;
    dialog_.setProgress(/*loaded=*/0, resources_total_);
  }

  // Called for each picture and sound that the battle has loaded.
  void LoadingProcess_OnResourceLoaded() override {
    ++resources_loaded_;
    // The total contains one step more than there are resources. That step counts as done with the first
    // resource, so the dialog goes on from "0 / 11" to "2 / 11" if there are ten, and ends at "11 / 11".
    dialog_.setProgress(resources_loaded_ + 1, resources_total_);
  }

  // Called when the battle has loaded. Shows it instead of the lobby.
  void LoadingProcess_OnFinish(EventCallback events) override {
    has_loaded_ = true;
    client_.gui.displayList.container().visible = false;  // hides the lobby
    display_->visible = true;
    client_.application.frameRate = GAMEPLAY_FRAMERATE;
    if (console_) {  // moved out of the hidden lobby, to the top of the stage
      client_.gui.displayList.remove(*console_);
      client_.application.stage.addChild(console_);
    }
    if (relay_) relay_->setEventHandler(std::move(events));
    if (data_.kind == BattleKind::TUTORIAL) client_.tutorial.moveOverlayAbove(*display_);
  }

  bool enemyBootstrapAlreadyFinished() override {
    if (!relay_) return true;  // battles without a relay have no other player
    return relay_->opponentHasLoaded();
  }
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
  void MultiplayerPvPSession_CheckEndgameState(unsigned my_health, unsigned enemy_health,
                                               AnswerCallback answer) override {
    relay_->checkEndgame(my_health, enemy_health, answer);
  }
  void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() override { relay_->animationDone(); }
  void MultiplayerPvPSession_Chat(int emote) override { relay_->chat(emote); }
  void MultiplayerPvPSession_Retreat() override { relay_->retreat(); }

  // The first duel
  void Tutorial_RegisterNextStepHandler(bridge::Callback<bridge::FirstDuelStep> next_step) override {
    client_.first_duel.setup(std::move(next_step));
  }
  void Tutorial_SetArrow(double x, double y, bool only_moves_arrow) override {
    client_.first_duel.gameplayArrow({x, y}, only_moves_arrow);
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

  // Adds a command that developers can enter during the battle, with arguments that are separated by blanks.
  void RegisterConsoleCommand(const std::string& word,
                              bridge::Callback<const std::vector<std::string>&> call) override {
    if (!console_) return;
    commands_.push_back(word);
    const auto call_with_arguments = [call](const std::string& arguments) {
      call(runtime::split(arguments, " "));
    };
    console_->addCommand(word, call_with_arguments);
  }
  void LogToConsole(const std::string& text) override {
    if (console_) console_->info(text);
  }

  bool isEmulation() const override { return false; }

 private:
  // Boss fights are mostly started from a map, the others from a dialog. A transition would briefly show the
  // screen below it.
  bool skipsTransition() const {
    return isDuel() || data_.kind == BattleKind::BOSSDUEL || data_.kind == BattleKind::REPLAY;
  }

  // Collects what the battle module needs to know: the cards, the players, pictures and sounds.
  void createModuleInput() {
    const bool on_steam = client_.device.appPlatform() == platform::ApplicationPlatform::STEAM;
    module_input_ = host_.withPicturesAndSounds(data_.moduleInput(*client_.session, chance_, on_steam));
    module_input_.safeAreaInsets = client_.frame.safe_area_insets;
    module_input_.touchScreenMode = client_.device.mobile();
    portraits_.emplace(client_, data_, module_input_);
  }

  // Plays the battle's music instead of the lobby's.
  void startMusic() {
    client_.frame.muteLobbyJukebox();
    constexpr double volume = 0.4;
    host_.music_ = Jukebox::play(client_.gui, musicOf(module_input_.map_setting), volume);
  }

  // Hides the battle, and shows the lobby again.
  void returnToLobby() {
    if (host_.music_) host_.music_->stop();
    client_.frame.unmuteLobbyJukebox();
    if (display_) display_->removeFromParent();
    if (console_) returnConsoleToLobby();
    client_.gui.displayList.container().visible = true;
    client_.application.frameRate = LOBBY_FRAMERATE;
  }

  // Hides the console, and removes the commands that only work in a battle.
  void returnConsoleToLobby() {
    for (const std::string& word : commands_) console_->removeCommand(word);
    console_->hide();
    gui::DisplayPriorityList& list = client_.gui.displayList;
    const bool is_in_lobby = list.has(*console_);  // it only leaves the lobby when the battle has loaded
    if (!is_in_lobby) list.insert(*console_, gui::LAYER::GUI_DEVCONSOLE);
  }

  // `setting` is what surrounds the board.
  static const char* musicOf(const std::string& setting) {
    if (setting == "air") return "mystics.mp3";
    if (setting == "water") return "wizards.mp3";
    if (setting == "earth") return "druids.mp3";
    if (setting == "fire") return "alchemists.mp3";
    return "dungeon.mp3";
  }

  Client& client_;
  BattleHost& host_;
  const BattleData data_;
  CloseCallback on_close_;
  Dialog_MapLoading& dialog_;
  const std::shared_ptr<gui::DeveloperConsole> console_;  // null if the player isn't a developer
  std::vector<std::string> commands_;                     // console commands that the battle has added
  runtime::PRNG chance_ = runtime::PRNG::seededBy(*client_.application.clock);
  bridge::Session module_input_;
  std::optional<BattlePortraits> portraits_;  // not set before the input has been created
  std::shared_ptr<runtime::Container> display_;
  std::optional<host::HostedBattle> module_;
  std::optional<DuelRelay> relay_;
  runtime::Listener lesson_watch_;
  unsigned resources_total_ = 0, resources_loaded_ = 0;
  bool has_loaded_ = false, is_session_over_ = false;
  runtime::DelayedCalls delayed_calls_;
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
  battle_->markSessionAsOver();
  end({.retreat = true});
}

// All battles use the same files, so only the first battle has to load them.
bridge::Session BattleHost::withPicturesAndSounds(bridge::Session session) {
  if (!files_) {
    bridge::Session files = host::loadFiles(client_.application, client_.items.cards_database);
    files_ = std::make_shared<bridge::Session>(std::move(files));
  }
  session.cardDatabase = files_->cardDatabase;
  session.cardImages = files_->cardImages;
  session.gameplayImages = files_->gameplayImages;
  session.sounds = files_->sounds;
  return session;
}

}  // namespace lobby
