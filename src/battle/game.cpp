#include "battle/game.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "battle/ai/ai.h"
#include "battle/board/bounds_overlay.h"
#include "battle/board/grid.h"
#include "battle/board/input.h"
#include "battle/board/player_input.h"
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
        user(game, /*team=*/0),
        enemy(game, /*team=*/1),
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

// Sets everything that a battle needs before its files are loaded. `Start` does the rest.
void Game::Init() {
  if (isRestarted) ReleasePreviousBattle();  // a replay is shown again
  gamespeed = 1;
  language = session.language == "ru" ? LANG_RUS : LANG_ENG;
  environmentID = session.map_setting;
  inConnectEmulationMode = false;  // the developers' harness and restarted replays set it afterwards

  // Main creates the random generator of replays, from the seed in their record.
  const bool isReplay = traits().has(REPLAYED);
  if (!isReplay) prng = std::make_unique<runtime::PRNG>(session.initial_seed);

  assetsScaleFactor = 1;
  screenScaleFactor = stageScale = stageScaleX = stageScaleY = 1;  // until StageResized calculates them

  isDestroying_ = false;
  isDestroyed_ = false;
  createdCards_ = {};                                          // counts them again from 0
  lobby.Open();                                                // commands to the lobby are sent from now on
  guard_ = std::make_shared<Done::Guard>(application.errors);  // drops callbacks after the battle's end
}

// Shows the battle and begins it. Called when the files are loaded, and both decks are filled.
void Game::Start(std::shared_ptr<runtime::Assets> assets) {
  if (!isRestarted) {  // a restarted replay keeps the setting
    const std::optional<bool> isSoundOn = lobby.Ask(&Lobby::Commands::sound_on);
    if (!isSoundOn) return;  // the lobby has ended the battle
    setSoundsOn(*isSoundOn);
  }
  assetManager = std::move(assets);
  StageResized();  // calculates the scale, with which the HUD is created below
  if (!font) LoadFont();

  mode = CreateMode(*this);
  if (!mode) throw std::runtime_error("no battle mode is named \"" + current + "\"");
  const bool isOnline = traits().has(ONLINE) && !inConnectEmulationMode;
  if (isOnline) {
    const bool isBattleOpen = AnnounceReadiness();
    if (!isBattleOpen) return;
  }

  CreateBoardAndHud();
  mode->Open();               // begins the first turn, or waits for the opponent
  if (isDestroyed()) return;  // the battle has already ended

  gui.CreateDebug();  // does nothing for players
  FitBoardBesideHud();
  const bool showsDebugTexts = application.device.debug && application.draws();
  if (showsDebugTexts) {
    auto& frameRate = Container::make<runtime::Statistics>(application, font);
    frameRate.setScale(2);
    CreateLog();
  }
  Listen();
}

void Game::CreateBoardAndHud() {
  addChild(scene);
  scene.Create();
  user.ResetHealth();  // before the HUD shows it
  enemy.ResetHealth();
  mode->CreateField();
  scene.addChild(gui);  // in front of the board
  gui.Create();         // shows the health and the hands
}

// Called at the start of the battle, and whenever the size of the screen changes.
void Game::FitBoardBesideHud() {
  gui.StageResized();    // calculates the part of the screen that the HUD leaves free
  scene.StageResized();  // fits the board into this part
}

// A bitmap font consists of a picture of all characters (.png) and a description of their places (.fnt).
void Game::LoadFont() {
  const runtime::TexturePtr characters = assetManager->texture(FONT_NAME_MAIN);
  const runtime::XmlPtr description = assetManager->xml(FONT_NAME_MAIN);
  if (characters && description) {
    font = std::make_shared<runtime::BitmapFont>(characters, *description);
    return;
  }

  if (!application.draws()) return;  // without a display, nobody misses the font
  const std::string missingFile = FONT_NAME_MAIN + std::string(characters ? ".fnt" : ".png");
  application.log.write("The battle can't show texts: assets/fonts/" + missingFile + " is missing");
}

// Tells the opponent that this game has loaded. Returns false if the lobby has ended the battle.
bool Game::AnnounceReadiness() {
  const std::optional<bool> isOpponentReady = lobby.Ask(&Lobby::Commands::enemyBootstrapAlreadyFinished);
  if (!isOpponentReady.has_value()) return false;
  mode->opponentReady = *isOpponentReady;
  return lobby.Send(&Lobby::Commands::MultiplayerPvPSession_BootstrapFinished);
}

// Subscribes to the player's input, to the stage and to the lobby.
void Game::Listen() {
  input.enable();
  const auto onPointer = [this](const runtime::PointerEvent& event) { StageTouched(event); };
  const auto onResized = [this] { StageResized(); };
  const auto onFrame = [this](double /*seconds*/) { Update(); };
  runtime::Stage& stage = application.stage;
  listeners_.push_back(pointer().add(onPointer));
  listeners_.push_back(stage.resized.add(onResized));
  listeners_.push_back(stage.frame.add(onFrame));

  if (isRestarted) return;  // the lobby was detached for the restart
  const auto notifyMode = [this](const bridge::Event& event) { mode->ServerNotify(event); };
  const auto onEvent = lobby.MakeCallback<const bridge::Event&>(notifyMode);
  // The lobby shows the battle now, and stores onEvent for the opponent's moves and other events.
  (void)lobby.Send(&Lobby::Commands::LoadingProcess_OnFinish, onEvent);
}

// Tears the battle down, when it has ended or before a replay restarts.
void Game::ClearAll(bool restarting) {
  if (isDestroying_) return;  // already running or done
  isDestroying_ = true;
  isRestarted = restarting;
  restartFunction = nullptr;
  // Pending callbacks do nothing from now on. Otherwise destroying them below would report errors.
  guard_->end();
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
  if (traits().has(REPLAYED)) replay.Clear();
  isDestroyed_ = true;
  calls_.clear();  // cancels what `after` and `inNextFrame` have scheduled

  // A restarted replay keeps its place on the stage, and what was created only once.
  if (restarting) {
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
  const std::shared_ptr<Mode> previousMode = std::move(mode);
  application.destroyLater(previousMode);
  CACHE.pools.clear();  // they refer to the entities
  for (const std::shared_ptr<Entity>& entity : entities_) application.destroyLater(entity);
  entities_.clear();
}

// The frame

void Game::DebugRender() {
  if (!boundsOverlay_) boundsOverlay_ = std::make_shared<BoundsOverlay>();
  addChild(boundsOverlay_);  // also moves it to the front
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

// Called in each frame.
void Game::Update() {
  if (boundsOverlay_) boundsOverlay_->Update(*this);

  const double now = application.clock->milliseconds();
  const bool isFirstFrame = !lastUpdate_.has_value();
  const double milliseconds = now - lastUpdate_.value_or(now);  // since the previous frame
  lastUpdate_ = now;
  if (!isFirstFrame) {
    // Limits the step after a pause, such as a standby.
    constexpr double shortest = 0.001, longest = 0.25;  // seconds
    const double seconds = std::clamp(milliseconds / 1000, shortest, longest);
    const double idleMilliseconds = parts_->idleFrameRate.idleMilliseconds();
    scene.UpdateWind(seconds, idleMilliseconds);  // the wind drops while nobody plays
    scene.Update(seconds * gamespeed);
    if (isDestroyed()) return;  // something in the scene has ended the battle
    playerInput.Update(seconds);
  }

  input.update();  // last, because it resets what was pressed during this frame
  if (mode) parts_->idleFrameRate.lowerWhileCalm(/*isCalm=*/mode->isAtRest());
}

// Called for each pointer event of the battle, including movements without a touch.
void Game::StageTouched(const runtime::PointerEvent& event) {
  // The avatar's glow marks the player's turn until the player reacts. The avatar is only updatable while it
  // glows.
  const bool isAvatarGlowing = gui.myAvatar() && gui.myAvatar()->isUpdatable();
  if (isAvatarGlowing) gui.myAvatar()->DeactivateGlow();
  taps.HandlePointer(event);
}

// Called by the stage to find the object under the pointer.
runtime::DisplayObject* Game::hit(runtime::Point point) {
  const runtime::Point pointOnStage = localToGlobal(point);
  Entity* entity = Taps::FindIn(scene, pointOnStage);
  if (entity) return entity;
  return this;  // so that the battle gets all pointer events
}

// Called when the size of the screen has changed, and once before the battle is shown.
void Game::StageResized() {
  screenWidth = application.stage.stageWidth();
  screenHeight = application.stage.stageHeight();
  stageScaleX = double(screenWidth) / screenBaseWidth;
  stageScaleY = double(screenHeight) / screenBaseHeight;
  stageScale = stageScaleX * stageScaleY;                  // the ratio of the areas
  screenScaleFactor = std::min(stageScaleX, stageScaleY);  // so that layouts fit in both directions
  FitBoardBesideHud();
  if (mode) mode->StageResized();
  if (screenLog_) screenLog_->PlaceAbove(screenHeight);
}

// Entities

void Game::keep(std::shared_ptr<Entity> entity) { entities_.push_back(std::move(entity)); }

void Game::discard(Entity& entity) {
  // Searches from the end, because discarded entities are mostly new.
  for (int i = static_cast<int>(entities_.size()) - 1; i >= 0; --i) {
    const bool isFound = entities_[i].get() == &entity;
    if (!isFound) continue;
    taps.Forget(entity);
    application.destroyLater(entities_[i]);
    entities_.erase(entities_.begin() + i);
    return;
  }
}

// Takes the oldest unused object from this pool. Returns null if there is none.
IRecycle* Game::takeIdle(std::string_view poolName) {
  const auto found = CACHE.pools.find(poolName);
  if (found == CACHE.pools.end()) return nullptr;
  std::deque<IRecycle*>& idleObjects = found->second;
  if (idleObjects.empty()) return nullptr;

  IRecycle* object = idleObjects.front();
  idleObjects.pop_front();
  object->visible = true;  // IRecycle::Recycle has hidden it
  return object;
}

// A rank is a card's number, and must be the same in both players' games. But each game creates its own
// player's hand first. So the hand of the side that moves first is numbered from 0, the other hand from 1000,
// and all cards created during the battle from 2000.
int Game::TakeRank(int team) {
  constexpr int mostPerHand = 1000;
  const bool hasBattleBegun = mode && mode->isStarted;
  if (hasBattleBegun) {
    const int rank = 2 * mostPerHand + createdCards_.sinceStart;
    ++createdCards_.sinceStart;
    return rank;
  }
  if (team == firstSide()) {
    const int rank = createdCards_.firstHand;
    ++createdCards_.firstHand;
    return rank;
  }
  const int rank = mostPerHand + createdCards_.secondHand;
  ++createdCards_.secondHand;
  return rank;
}

// Returns the side that moves first: 0 for the player, 1 for the opponent.
int Game::firstSide() const {
  if (traits().has(REPLAYED)) return replay.firstTurn;
  // In the developers' harness, two battles on this machine play against each other. The lower player id
  // moves first, so that both battles agree.
  const bool isInHarness = sendToPeer != nullptr;
  if (isInHarness) return user.playerID() < enemy.playerID() ? 0 : 1;
  return session.first_turn_is_mine ? 0 : 1;
}

// The mode

const ModeTraits& Game::traits() const { return modeTraits(current); }
bool Game::isDuel() const { return traits().has(COIN_TOSS); }
bool Game::isTutorial() const { return traits().has(GUIDED); }
bool Game::versusAI() const { return traits().has(COMPUTER); }

// Texts, pictures and sounds

std::string Game::Text(const std::string& key) const {
  const std::string& translations = parts_->texts.find(key);  // such as "Close;Закрыть"
  const std::string text = SplitText(translations);
  return runtime::toUpper(text);
}

std::string Game::SplitText(const std::string& text, bool byComma) const {
  const char* separator = byComma ? "," : ";";
  const std::vector<std::string> translations = runtime::split(text, separator);
  const bool isTranslated = language < translations.size();  // `language` is also the translation's index
  if (isTranslated) return translations[language];
  return translations[LANG_ENG];
}

// Finds a picture that the lobby has passed to the battle. Returns null if there is none with this name.
static runtime::PicturePtr pictureFromLobby(const bridge::Session& session, const std::string& name) {
  const auto image = session.gameplayImages.find(name);
  if (image != session.gameplayImages.end()) return image->second;
  const auto cardImage = session.cardImages.find(name);
  if (cardImage != session.cardImages.end()) return cardImage->second;
  return nullptr;
}

runtime::PicturePtr Game::GetAssetClass(const std::string& name) const {
  const runtime::PicturePtr picture = pictureFromLobby(session, name);
  if (!picture) throw std::runtime_error("GetAssetClass: asset '" + name + "' not found!");
  return picture;
}

runtime::TexturePtr Game::GetBitmapData(const std::string& name) const {
  runtime::TexturePtr& cachedTexture = parts_->pictures[name];  // null when it is first needed
  if (!cachedTexture) cachedTexture = std::make_shared<runtime::Texture>(GetAssetClass(name));
  return cachedTexture;
}

std::shared_ptr<runtime::Image> Game::GetBitmap(const std::string& name) const {
  return std::make_shared<runtime::Image>(GetBitmapData(name));
}

runtime::TexturePtr Game::texture(const std::string& name) const {
  if (!assetManager) return nullptr;  // the battle hasn't started yet
  const runtime::TexturePtr texture = assetManager->texture(name);
  if (texture) return texture;
  if (!application.draws()) return nullptr;  // without a display, nobody sees what is missing

  // Shows a magenta square instead.
  application.log.once("missing picture " + name);
  constexpr unsigned magenta = 0xFFFF00FF;
  static const auto square = std::make_shared<runtime::Picture>(32, 32, magenta);
  static const auto placeholder = std::make_shared<runtime::Texture>(square);
  return placeholder;
}

runtime::TexturePtr Game::cardTexture(int kind, const std::string& name) const {
  const bool isUnitOrWeapon = kind == CardInfo::ID_FIGHTER || kind == CardInfo::ID_WEAPON;
  const auto& atlas = isUnitOrWeapon ? CACHE.unitAtlas : CACHE.spellAtlas;
  if (!atlas) return nullptr;  // the battle has no screen
  const runtime::TexturePtr partOfAtlas = atlas->get(name);

  // Prefers the single picture, which is only decoded when it is shown. An atlas is decoded as a whole, but
  // only an atlas has mipmaps. Cards that aren't in any deck only have the single picture.
  if (partOfAtlas && partOfAtlas->mipmaps()) return partOfAtlas;
  const bool hasSinglePicture = pictureFromLobby(session, name) != nullptr;
  if (!hasSinglePicture) return partOfAtlas;
  return GetBitmapData(name);
}

runtime::Rgb Game::colorOfElement(const std::string& element) const {
  return bridge::colorOfElement(element);
}

void Game::setSoundsOn(bool on) {
  soundsOn_ = on;
  sounds.SwitchSoundVolume(on);
}

}  // namespace battle
