#include "battle/game.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "battle/ai/ai.h"
#include "battle/board/bounds_overlay.h"
#include "battle/board/grid.h"
#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/board/screen_log.h"
#include "battle/game_mode.h"
#include "battle/hud/gui.h"
#include "battle/hud/side_status.h"
#include "battle/hud/taps.h"
#include "battle/hud/text_bank.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"
#include "battle/sound_manager.h"
#include "battle/user.h"
#include "bridge/battle_kinds.h"
#include "bridge/card_face.h"
#include "runtime/assets.h"
#include "runtime/bitmap_font.h"
#include "runtime/idle_frame_rate.h"
#include "runtime/image.h"
#include "runtime/prng.h"
#include "runtime/statistics.h"
#include "runtime/text.h"

namespace battle {

// Frames per second while the player thinks. This is enough for drifting snow and leaves.
static constexpr double restingRate = 30;

struct Game::Parts {
  explicit Parts(Game& game)
      : grid(game),
        scene(std::make_shared<Scene>(game)),
        gui(std::make_shared<GUI>(game)),
        user(game, 0),
        enemy(game, 1),
        replay(game),
        ai(game),
        texts(game.application),
        input(game),
        playerInput(game),
        taps(game),
        sounds(game),
        idleFrameRate(game.application, restingRate) {}

  Cards cards;
  Grid grid;
  std::shared_ptr<Scene> scene;
  std::shared_ptr<GUI> gui;
  User user, enemy;
  ReplayData replay;
  AI ai;
  TextBank texts;
  Input input;
  PlayerInput playerInput;
  Taps taps;
  SoundManager sounds;
  runtime::IdleFrameRate idleFrameRate;
  std::map<std::string, runtime::TexturePtr> pictures;  // cached textures of the lobby's pictures
};

Game::Game(runtime::Application& application, bridge::LobbyConnection& lobby, const bridge::Session& session)
    : application(application),
      timers(application.timers),
      lobby(lobby, application.errors),
      session(session),
      parts_(std::make_unique<Parts>(*this)),
      cards(parts_->cards),
      grid(parts_->grid),
      scene(*parts_->scene),
      gui(*parts_->gui),
      hud(*parts_->gui),  // the same object, as the cards see it
      user(parts_->user),
      enemy(parts_->enemy),
      replay(parts_->replay),
      ai(parts_->ai),
      input(parts_->input),
      playerInput(parts_->playerInput),
      taps(parts_->taps),
      sounds(parts_->sounds),
      random(application.random),
      events(application.errors),
      current(session.gameMode),  // the name of the running mode
      dungeonConfig(session.gameMode == bridge::mode::DUNGEON ? session.dungeonConfig : nullptr),
      calls_(application.timers) {
  Init();
}

Game::~Game() {
  ClearAll();
  removeChildren();
  mode.reset();  // before the entities, to which it refers
  entities_.clear();
}

// Life cycle

void Game::Init() {
  if (isRestarted) ReleasePreviousBattle();
  gamespeed = 1;
  language = session.language == "ru" ? LANG_RUS : LANG_ENG;
  // ReplayData::Init creates the random numbers of replays, from the seed in their record.
  if (!traits().has(REPLAYED)) prng = std::make_unique<runtime::PRNG>(session.initial_seed);
  environmentID = session.map_setting;
  inConnectEmulationMode = false;  // set later if the lobby takes no part in the moves
  screenScaleFactor = assetsScaleFactor = stageScale = stageScaleX = stageScaleY = 1;
  isDestroying_ = isDestroyed_ = false;
  lobby.Open();
  createdCards_ = {};
  guard_ = std::make_shared<Done::Guard>(application.errors);
}

void Game::Start(std::shared_ptr<runtime::Assets> assets) {
  if (!isRestarted) {
    const auto isOn = lobby.Ask(&Lobby::Commands::sound_on);
    if (!isOn) return;  // the battle has ended
    setSoundsOn(*isOn);
  }
  assetManager = std::move(assets);
  StageResized();  // calculates the scale, with which the HUD is created below
  if (!font) LoadFont();

  mode = CreateMode(*this);
  if (!mode) throw std::runtime_error("no battle mode is named \"" + current + "\"");
  const bool isOnline = traits().has(ONLINE) && !inConnectEmulationMode;
  if (isOnline && !AnnounceReadiness()) return;  // the battle has ended

  addChild(scene);
  scene.Create();
  user.ResetHealth();
  enemy.ResetHealth();
  mode->CreateField();
  scene.addChild(gui);  // in front of the board
  gui.Create();         // shows the health and the hands
  mode->Open();         // may already end the battle
  if (isDestroyed()) return;
  gui.CreateDebug();
  FitBoardBesideHud();
  if (application.device.debug && application.draws()) {
    Container::make<runtime::Statistics>(application, font).setScale(2);
    CreateLog();
  }
  Listen();
}

void Game::FitBoardBesideHud() {
  gui.StageResized();    // calculates the part of the screen that the HUD leaves free
  scene.StageResized();  // fits the board into this part
}

void Game::LoadFont() {
  const auto texture = assetManager->texture(FONT_NAME_MAIN);
  const auto description = assetManager->xml(FONT_NAME_MAIN);
  if (texture && description) {
    font = std::make_shared<runtime::BitmapFont>(texture, *description);
  } else if (application.draws()) {
    const char* missing = texture ? ".fnt" : ".png";
    application.log.write(std::string("The battle can't show texts: assets/fonts/") + FONT_NAME_MAIN +
                          missing + " is missing");
  }
}

// Tells the opponent that this game has loaded. Returns false if the battle has ended.
bool Game::AnnounceReadiness() {
  const auto isOpponentReady = lobby.Ask(&Lobby::Commands::enemyBootstrapAlreadyFinished);
  if (!isOpponentReady.has_value()) return false;
  mode->opponentReady = *isOpponentReady;
  return lobby.Send(&Lobby::Commands::MultiplayerPvPSession_BootstrapFinished);
}

// Subscribes to the player's input, to the stage and to the lobby.
void Game::Listen() {
  input.enable();
  runtime::Stage& stage = application.stage;
  listeners_.push_back(pointer().add([this](const runtime::PointerEvent& event) { StageTouched(event); }));
  listeners_.push_back(stage.resized.add([this] { StageResized(); }));
  listeners_.push_back(stage.frame.add([this](double) { Update(); }));

  if (isRestarted) return;  // the lobby was detached for the restart
  const auto onEvent = lobby.MakeCallback<const bridge::Event&>(
      [this](const bridge::Event& event) { mode->ServerNotify(event); });
  // The lobby shows the battle now, and stores onEvent for the opponent's moves and other events.
  (void)lobby.Send(&Lobby::Commands::LoadingProcess_OnFinish, onEvent);
}

void Game::ClearAll(bool restarting) {
  if (isDestroying_) return;  // already running or done
  isDestroying_ = true;
  isRestarted = restarting;
  restartFunction = nullptr;
  // Pending callbacks do nothing from now on. Otherwise destroying them below would report errors.
  guard_->alive = false;
  lobby.Close();
  parts_->idleFrameRate.restoreUsualRate();

  if (mode) mode->Clear();  // first, otherwise the removal of the units could continue the fights
  scene.Destroy();
  user.Clear();
  enemy.Clear();
  gui.Clear();
  grid.Destroy();
  taps.Clear();
  removeChildren();
  boundsOverlay_.reset();
  screenLog_.reset();
  listeners_.clear();
  sounds.Clear();
  if (traits().has(REPLAYED)) replay.Clear(restarting);
  isDestroyed_ = true;
  calls_.clear();
  if (restarting) {  // keeps the place on the stage, and what was created only once
    lobby.Detach();
    isDestroying_ = false;  // Main only restarts the battle if this is false; Init then resets isDestroyed_
    return;
  }

  input.disable();
  CACHE = {};
  removeFromParent();
}

// Releases the objects of the previous battle at the end of the loop iteration, not at once: they include the
// restart button, whose code is still running.
void Game::ReleasePreviousBattle() {
  application.destroyLater(std::shared_ptr<Mode>(std::move(mode)));
  CACHE.pools.clear();
  for (auto& entity : entities_) application.destroyLater(std::move(entity));
  entities_.clear();
}

// The frame

void Game::DebugRender() {
  if (!boundsOverlay_) boundsOverlay_ = std::make_shared<BoundsOverlay>();
  addChild(boundsOverlay_);
  boundsOverlay_->visible = !boundsOverlay_->visible;
}

void Game::CreateLog() {
  screenLog_ = std::make_shared<ScreenLog>(font);
  screenLog_->PlaceAbove(screenHeight);
  addChild(screenLog_);
}

void Game::Log(const std::vector<std::string>& values) {
  if (screenLog_) screenLog_->Log(values);
}

void Game::Update() {
  if (boundsOverlay_) boundsOverlay_->Update(*this);
  const double now = application.clock->milliseconds();
  const std::optional<double> previousUpdate = lastUpdate_;
  lastUpdate_ = now;
  if (previousUpdate) {
    // In seconds. Limits the step after a pause, such as a standby.
    constexpr double shortest = 0.001, longest = 0.25;
    const double seconds = std::clamp((now - *previousUpdate) / 1000, shortest, longest);
    const double idleMilliseconds = parts_->idleFrameRate.idleMilliseconds();
    scene.UpdateWind(seconds, idleMilliseconds);  // the wind drops while nobody plays
    scene.Update(seconds * gamespeed);
    if (isDestroyed()) return;
    if (!playerInput.isBlocked) playerInput.Update(seconds);
  }
  input.update();
  if (mode) parts_->idleFrameRate.lowerWhileCalm(/*isCalm=*/mode->isAtRest());
}

void Game::StageTouched(const runtime::PointerEvent& event) {
  const bool isAvatarGlowing = gui.myAvatar && gui.myAvatar->isUpdatable();
  if (isAvatarGlowing) gui.myAvatar->DeactivateGlow();
  taps.HandlePointer(event);
}

runtime::DisplayObject* Game::hit(runtime::Point point) {
  Entity* entity = Taps::FindIn(scene, localToGlobal(point));
  return entity ? entity : static_cast<DisplayObject*>(this);
}

void Game::StageResized() {
  screenWidth = application.stage.stageWidth();
  screenHeight = application.stage.stageHeight();
  stageScaleX = double(screenWidth) / screenBaseWidth;
  stageScaleY = double(screenHeight) / screenBaseHeight;
  stageScale = stageScaleX * stageScaleY;  // the ratio of the areas
  screenScaleFactor = std::min(stageScaleX, stageScaleY);
  FitBoardBesideHud();
  if (mode) mode->StageResized();
  if (screenLog_) screenLog_->PlaceAbove(screenHeight);
}

// Entities

void Game::keep(std::shared_ptr<Entity> entity) { entities_.push_back(std::move(entity)); }

void Game::discard(Entity& entity) {
  // Searches from the end, because discarded entities are mostly new.
  const auto found = std::find_if(entities_.rbegin(), entities_.rend(),
                                  [&](const auto& other) { return other.get() == &entity; });
  if (found == entities_.rend()) return;
  taps.Forget(entity);
  application.destroyLater(std::move(*found));
  entities_.erase(std::next(found).base());  // the same place as a forward iterator
}

IRecycle* Game::takeIdle(std::string_view poolName) {
  const auto pool = CACHE.pools.find(poolName);
  if (pool == CACHE.pools.end() || pool->second.empty()) return nullptr;
  IRecycle* object = pool->second.front();
  pool->second.pop_front();
  object->visible = true;
  return object;
}

int Game::TakeRank(int team) {
  constexpr int mostPerHand = 1000;  // maximum number of cards created for one hand before the battle begins
  if (mode && mode->isStarted) return 2 * mostPerHand + createdCards_.sinceStart++;
  if (team == firstSide()) return createdCards_.firstHand++;
  return mostPerHand + createdCards_.secondHand++;
}

// Returns the side that moves first.
int Game::firstSide() const {
  if (traits().has(REPLAYED)) return replay.firstTurn;
  // In the developers' harness, two battles on this machine play against each other. The lower player id
  // moves first, so that both battles agree.
  const bool isInHarness = sendToPeer != nullptr;
  if (isInHarness) return user.playerID < enemy.playerID ? 0 : 1;
  return session.first_turn_is_mine ? 0 : 1;
}

// The mode

const ModeTraits& Game::traits() const { return modeTraits(current); }
bool Game::isDuel() const { return traits().has(COIN_TOSS); }
bool Game::isTutorial() const { return traits().has(GUIDED); }
bool Game::versusAI() const { return traits().has(COMPUTER); }

// Texts, pictures and sounds

std::string Game::Text(const std::string& key) const {
  return runtime::toUpper(SplitText(parts_->texts.find(key)));
}

std::string Game::SplitText(const std::string& text, bool byComma) const {
  const auto translations = runtime::split(text, byComma ? "," : ";");
  const bool isTranslated = language < translations.size();
  return translations[isTranslated ? language : LANG_ENG];
}

static runtime::PicturePtr pictureOf(const bridge::Session& session, const std::string& name) {
  for (const auto* images : {&session.gameplayImages, &session.cardImages}) {
    if (const auto image = images->find(name); image != images->end()) return image->second;
  }
  return nullptr;
}

runtime::PicturePtr Game::GetAssetClass(const std::string& name) const {
  if (const auto picture = pictureOf(session, name)) return picture;
  throw std::runtime_error("GetAssetClass: asset '" + name + "' not found!");
}

runtime::TexturePtr Game::GetBitmapData(const std::string& name) const {
  runtime::TexturePtr& texture = parts_->pictures[name];
  if (!texture) texture = std::make_shared<runtime::Texture>(GetAssetClass(name));
  return texture;
}

std::shared_ptr<runtime::Image> Game::GetBitmap(const std::string& name) const {
  return std::make_shared<runtime::Image>(GetBitmapData(name));
}

runtime::TexturePtr Game::texture(const std::string& name) const {
  if (!assetManager) return nullptr;
  const auto texture = assetManager->texture(name);
  if (texture || !application.draws()) return texture;

  application.log.once("missing picture " + name);
  constexpr unsigned magenta = 0xFFFF00FF;
  static const auto standIn =
      std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(32, 32, magenta));
  return standIn;
}

runtime::TexturePtr Game::cardTexture(int kind, const std::string& name) const {
  const bool isUnitOrWeapon = kind == CardInfo::ID_FIGHTER || kind == CardInfo::ID_WEAPON;
  const auto& atlas = isUnitOrWeapon ? CACHE.unitAtlas : CACHE.spellAtlas;
  const auto partOfAtlas = atlas ? atlas->get(name) : nullptr;
  if (!partOfAtlas) return nullptr;
  // Prefers the single picture, which is only decoded when it is shown. An atlas is decoded as a whole, but
  // only an atlas has mipmaps.
  const bool mustComeFromAtlas = partOfAtlas->mipmaps() || !pictureOf(session, name);
  return mustComeFromAtlas ? partOfAtlas : GetBitmapData(name);
}

runtime::Rgb Game::colorOfElement(const std::string& element) const {
  return bridge::colorOfElement(element);
}

void Game::setSoundsOn(bool on) {
  soundsOn_ = on;
  sounds.SwitchSoundVolume(on);
}

}  // namespace battle
