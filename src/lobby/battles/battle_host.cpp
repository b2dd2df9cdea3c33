#include "lobby/battles/battle_host.h"

#include <nlohmann/json.hpp>
#include <optional>
#include <utility>

#include "bridge/battle_kinds.h"
#include "host/hosted_battle.h"
#include "host/sessions.h"
#include "lobby/battles/battle_commands.h"
#include "lobby/battles/battle_portraits.h"
#include "lobby/battles/duel_relay.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_map_loading.h"

namespace lobby {

// Creates all that a battle needs, step by step, and starts the battle module.
class BattleHost::Battle {
 public:
  Battle(Client& client, BattleHost& host, BattleData data)
      : client_(client), host_(host), data_(std::move(data)), delayed_calls_(client.application.timers) {}

  void start();  // shows the loading dialog
  void reportUnansweredCommands();
  void close();  // can be called by the battle's own code, which uses this object until the end of the turn
  bool hasLoaded() const { return commands_ && commands_->hasLoaded(); }

 private:
  void openDialog();
  void endWithLesson();
  void prepare();
  void createModuleInput();
  void startModule();
  void fail(const std::exception& error);
  void end(const BattleEnd& how);
  bool isDuel() const { return data_.kind == BattleKind::MULTIPLAYERPVP || data_.kind == BattleKind::BOTPVP; }

  Client& client_;
  BattleHost& host_;
  const BattleData data_;
  runtime::PRNG chance_ = runtime::PRNG::seededBy(*client_.application.clock);

  // What the module uses until the end of the turn in which the battle closes
  const std::shared_ptr<bridge::BattleAssets> assets_ = host_.assets_;
  bridge::Session module_input_;
  std::optional<DuelRelay> relay_;  // only set in duels
  std::optional<BattleCommands> commands_;

  std::optional<BattlePortraits> portraits_;
  std::optional<host::HostedBattle> module_;
  runtime::Listener lesson_watch_;
  runtime::DelayedCalls delayed_calls_;
};

void BattleHost::Battle::start() {
  openDialog();
  client_.track.GameplayModeChosen(data_.mode());
  host_.screen_.log("Battle " + data_.session_uuid);
  const bool is_made_for_lesson = data_.kind == BattleKind::TUTORIAL;
  if (is_made_for_lesson) endWithLesson();
  delayed_calls_.inNextTurn([this] { prepare(); });  // after the dialog has been drawn
}

void BattleHost::Battle::openDialog() {
  const bool is_part_of_lesson = client_.frame.tutorialRuns();  // such as the player's first duel
  const bool is_against_player = data_.kind == BattleKind::MULTIPLAYERPVP;
  const bool can_cancel = is_against_player && !is_part_of_lesson;
  Dialog_MapLoading& dialog = client_.dialogs.get<Dialog_MapLoading>();
  dialog.fillup(can_cancel, is_part_of_lesson);
  client_.frame.onClick(dialog.btn_close, [this] { end({.retreat = true}); });

  // Boss fights are mostly started from a map, the others from a dialog. A transition would briefly show the
  // screen below it.
  const bool skips_transition =
      isDuel() || data_.kind == BattleKind::BOSSDUEL || data_.kind == BattleKind::REPLAY;
  const Frame::Transition transition = skips_transition ? Frame::instantly : Frame::animated;
  client_.frame.showModalDialog(dialog, /*callbacks=*/{}, transition);
}

// Lets the battle end if the player skips the lesson.
void BattleHost::Battle::endWithLesson() {
  lesson_watch_ = client_.loop.enterFrame.add([this] {
    const bool is_skipped = !client_.frame.tutorialRuns();
    if (is_skipped) end({});  // neither a victory nor a retreat
  });
}

// Errors end the battle in the same way as the cancel button.
void BattleHost::Battle::prepare() {
  try {
    createModuleInput();
    const bool is_lesson = client_.frame.tutorialRuns();
    if (!is_lesson) host_.screen_.playMusic(module_input_.map_setting);  // lessons keep the lobby's music
    if (isDuel()) relay_.emplace(client_, data_, /*on_not_started=*/[this] { end({}); });
    portraits_->loadAvatars(/*on_ready=*/[this] { startModule(); });
  } catch (const std::exception& error) {
    fail(error);
  }
}

// Collects what the battle module needs to know: the cards, the players, pictures and sounds.
void BattleHost::Battle::createModuleInput() {
  const bool on_steam = client_.device.appPlatform() == platform::ApplicationPlatform::STEAM;
  module_input_ = host_.withPicturesAndSounds(data_.moduleInput(*client_.session, chance_, on_steam));
  module_input_.safeAreaInsets = client_.frame.safe_area_insets;
  module_input_.touchScreenMode = client_.device.mobile();
  portraits_.emplace(client_, data_, module_input_);
}

void BattleHost::Battle::startModule() {
  try {
    BattleScreen& screen = host_.screen_;
    DuelRelay* relay = relay_ ? &*relay_ : nullptr;
    commands_.emplace(client_, data_.kind, screen, relay,
                      /*on_end=*/[this](const BattleEnd& how) { end(how); });
    screen.open();
    module_.emplace(client_.application, *commands_, module_input_, *assets_, screen.display());
  } catch (const std::exception& error) {
    fail(error);
  }
}

void BattleHost::Battle::fail(const std::exception& error) {
  client_.application.log.write(std::string("the battle can't start: ") + error.what());
  end({.retreat = true});
}

void BattleHost::Battle::end(const BattleEnd& how) {
  const bool has_ended = host_.battle_.get() != this;  // its code may still be running
  if (!has_ended) host_.end(how);
}

void BattleHost::Battle::reportUnansweredCommands() {
  if (relay_) relay_->reportUnansweredCommands();
}

void BattleHost::Battle::close() {
  delayed_calls_.clear();
  if (portraits_) portraits_->cancel();
  module_.reset();
}

BattleHost::BattleHost(Client& client) : client_(client) {}
BattleHost::~BattleHost() { stop(); }

void BattleHost::bootstrapGameplayModule(BattleData data, CloseCallback on_close) {
  ASSERT(!battle_, "a battle is being played");
  battle_ = std::make_shared<Battle>(client_, *this, std::move(data));
  on_close_ = std::move(on_close);
  battle_->start();
}

void BattleHost::end(const BattleEnd& how) {
  if (!battle_) return;
  const std::shared_ptr<Battle> battle = std::exchange(battle_, nullptr);
  battle->reportUnansweredCommands();
  close(battle, how);
}

void BattleHost::stop() {
  if (!battle_) return;
  on_close_ = {};  // it would send the battle's result to the server
  close(std::exchange(battle_, nullptr), {.retreat = true});
}

// Shows the lobby again, and then calls `on_close_`.
void BattleHost::close(const std::shared_ptr<Battle>& battle, BattleEnd how) {
  if (battle->hasLoaded()) how.has_loaded = true;
  battle->close();
  screen_.close();
  client_.application.destroyLater(battle);  // its code may have called this function

  const auto report_end = [on_close = std::exchange(on_close_, {}), how] {
    if (on_close) on_close(how);
  };
  client_.frame.closeModalDialog(client_.dialogs.get<Dialog_MapLoading>(), report_end, Frame::instantly);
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
