// The root of a battle. It owns everything that belongs to the battle, so two battles can run side by side.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "battle/done.h"
#include "battle/fmath.h"
#include "battle/lobby.h"
#include "battle/random_numbers.h"
#include "runtime/application.h"
#include "runtime/font.h"
#include "runtime/texture.h"

namespace runtime {
class Assets;
class Image;
class PRNG;
}  // namespace runtime

namespace battle {

class AI;
class BoundsOverlay;
class CardObject;
class Cards;
class Entity;
class GUI;
class Grid;
class IRecycle;
class Hud;
class Input;
class Mode;
class PlayerInput;
class ReplayData;
class Scene;
class ScreenLog;
class SoundManager;
class Taps;
class User;
struct ModeTraits;

// What a battle creates once and reuses.
struct Cache {
  std::map<std::string, std::deque<IRecycle*>, std::less<>> pools;  // idle objects, oldest first
  std::shared_ptr<const runtime::TextureAtlas> unitAtlas;           // also for weapons
  std::shared_ptr<const runtime::TextureAtlas> spellAtlas;          // also for special cards
};

class Game : public runtime::Container {
 public:
  Game(runtime::Application& application, bridge::LobbyConnection& lobby, const bridge::Session& session);
  ~Game() override;

  // Life cycle. After a teardown (ClearAll), the battle's objects can still be called until the end of the
  // loop iteration; the calls do nothing.

  // Called by the constructor, and again when a replay restarts.
  void Init();
  void Start(std::shared_ptr<runtime::Assets> assets);
  void ClearAll(bool restarting = false);
  std::function<void()> restartFunction;  // restarts a replay; reset by ClearAll

  // True during a teardown, and after it unless the battle restarts. Nothing can be added to the scene then.
  bool isDestroying() const { return isDestroying_; }
  bool isDestroyed() const { return isDestroyed_; }  // true after any teardown, until the next Init
  bool isRestarted = false;

  // Environment
  runtime::Application& application;
  runtime::Timers& timers;
  Lobby lobby;
  const bridge::Session& session;
  std::shared_ptr<runtime::Assets> assetManager;
  Cache CACHE;

 private:
  struct Parts;
  const std::unique_ptr<Parts> parts_;  // owns the objects that the references below refer to

 public:
  // Parts of the battle
  Cards& cards;
  Grid& grid;
  Scene& scene;
  GUI& gui;
  Hud& hud;     // the GUI's interface for cards
  User& user;   // side 0, the player
  User& enemy;  // side 1
  ReplayData& replay;
  AI& ai;
  Input& input;
  PlayerInput& playerInput;
  Taps& taps;
  SoundManager& sounds;
  std::unique_ptr<Mode> mode;
  // Random numbers for the rules only, because both players' games must draw the same ones.
  std::unique_ptr<runtime::PRNG> prng;
  // For everything that may differ between both players' games. The dungeon's rules use it, too.
  RandomNumbers random;
  runtime::Events events;  // sends the events whose names begin with EVENT_

  User& side(int team) { return team == 0 ? user : enemy; }
  int TakeRank(int team);  // returns a new card's CardObject::rank

  // The mode
  std::string current;  // the running mode's name, such as bridge::mode::PVP
  const ModeTraits& traits() const;
  bool isDuel() const;
  bool isTutorial() const;
  bool versusAI() const;
  // The configuration of the dungeon, from the session or random. Null in other modes.
  runtime::RecordPtr dungeonConfig;
  std::string environmentID;  // the board's surroundings: "fire", "water", "earth", "air" or "dungeon"

  // True if no lobby takes part: in the developers' harness, in which two battles on this machine play
  // against each other, and in restarted replays.
  bool inConnectEmulationMode = false;
  // Sends a message to the opponent's battle. Null outside the harness.
  std::function<void(const std::string& message)> sendToPeer;

  // Entities live until the battle is freed, so plain pointers to them stay safe.
  int entitiesMade = 0;
  template <class T, class... Arguments>
  T* make(Arguments&&... arguments) {
    auto entity = std::make_shared<T>(*this, std::forward<Arguments>(arguments)...);
    keep(entity);
    return entity.get();
  }
  // Frees an entity at the end of the loop iteration. Only for entities that nothing else refers to, such as
  // a closed window.
  void discard(Entity& entity);

  // Takes the oldest idle object from the pool, or creates one, then calls `initialiser` and the object's
  // Setup.
  template <class T>
  T* CreateObject(std::string_view poolName, const std::function<void(T&)>& initialiser = {}) {
    auto* object = static_cast<T*>(takeIdle(poolName));
    if (!object) object = make<T>();
    if (initialiser) initialiser(*object);
    object->poolName = poolName;
    ++object->uses;
    object->Setup();
    return object;
  }

  // Time. Pending calls are cancelled when the battle ends.
  double gamespeed = 1;  // speed of the scene; 1 is normal
  void after(double milliseconds, std::function<void()> call) { calls_.after(milliseconds, std::move(call)); }
  // Calls the function in the next iteration of the main loop
  void inNextFrame(std::function<void()> call) { calls_.inNextTurn(std::move(call)); }
  Done callback(std::function<void()> call) { return Done(guard_, std::move(call)); }
  const std::shared_ptr<Done::Guard>& guard() const { return guard_; }

  // Texts and pictures
  enum Language : unsigned { LANG_ENG = 0, LANG_RUS = 1 };
  unsigned language = LANG_RUS;
  runtime::FontPtr font;
  std::string Text(const std::string& key) const;  // from the text bank, in capitals
  // Chooses the player's language from "English;Russian" or, with `byComma`, "English,Russian". Falls back to
  // English.
  std::string SplitText(const std::string& text, bool byComma = false) const;
  // A picture from the lobby; throws if it is missing
  runtime::PicturePtr GetAssetClass(const std::string& name) const;
  // A picture from the lobby, as a cached texture
  runtime::TexturePtr GetBitmapData(const std::string& name) const;
  std::shared_ptr<runtime::Image> GetBitmap(const std::string& name) const;
  runtime::TexturePtr texture(const std::string& name) const;  // a picture from the asset folders
  // A picture for cards of this kind, such as a portrait or a frame; null if there is none
  runtime::TexturePtr cardTexture(int kind, const std::string& name) const;
  runtime::Rgb colorOfElement(const std::string& element) const;

  // The screen size, and its scale relative to the size that layouts are made for
  static constexpr int screenBaseWidth = 1280, screenBaseHeight = 720;
  int screenWidth = screenBaseWidth, screenHeight = screenBaseHeight;
  double screenScaleFactor = 1, assetsScaleFactor = 1, stageScale = 1, stageScaleX = 1, stageScaleY = 1;
  void StageResized();
  DisplayObject* hit(runtime::Point point) override;  // returns the game itself if no entity takes the tap

  // For developers

  void DebugRender();                                // shows or hides the bounds of all entities
  void CreateLog();                                  // shows the log on the screen; only called in debug mode
  void Log(const std::vector<std::string>& values);  // does nothing before CreateLog

  bool isSoundsOn() const { return soundsOn_; }
  void setSoundsOn(bool on);

  static constexpr int MORV_SIZE = 360;  // distance between neighbouring cells
  // Maximum distance between neighbouring cells, and between a spell and the units that it weakens
  static constexpr int CARD_CARD_TEST_SIZE = 400;
  static constexpr int MAX_CARDS_IN_HAND = 6, MIN_UNITS_IN_HAND = 3, MAX_TURNS_FOR_PASS = 2;
  static constexpr double ZOOM_STEP = 1.5;
  static constexpr int ZOOM_STEPS_MAX = 1;
  static constexpr const char* FONT_NAME_MAIN = "font_main";

  static constexpr const char* EVENT_CARD_TEAM_0_ATTACKED = "card0Attacked";
  static constexpr const char* EVENT_CARD_TEAM_1_ATTACKED = "card1Attacked";
  static constexpr const char* EVENT_FIGHTER_USED = "fighterUsed";
  static constexpr const char* EVENT_DEBUFF_USED = "debuffUsed";
  static constexpr const char* EVENT_WEAPON_USED = "weaponUsed";
  static constexpr const char* EVENT_SPECIAL_USED = "specialUsed";
  static constexpr const char* EVENT_SELECTION_CHANGED = "selectionChanged";
  // Nothing sends these events yet
  static constexpr const char* EVENT_STAGE_CLICK = "stageClick";
  static constexpr const char* EVENT_START_CALCS = "startCalcs";
  static constexpr const char* EVENT_CARD_ATTACKED = "cardAttacked";

 private:
  void keep(std::shared_ptr<Entity> entity);
  IRecycle* takeIdle(std::string_view poolName);
  void LoadFont();
  bool AnnounceReadiness();
  void CreateBoardAndHud();
  void FitBoardBesideHud();
  void Listen();
  void Update();
  void StageTouched(const runtime::PointerEvent& event);
  void ReleasePreviousBattle();
  int firstSide() const;

  std::vector<std::shared_ptr<Entity>> entities_;
  std::shared_ptr<Done::Guard> guard_;
  runtime::DelayedCalls calls_;
  std::vector<runtime::Listener> listeners_;
  // How many cards were created. `firstHand` belongs to the side that moves first.
  struct CreatedCards {
    int firstHand = 0, secondHand = 0, sinceStart = 0;
  };
  CreatedCards createdCards_;
  std::optional<double> lastUpdate_;
  std::shared_ptr<BoundsOverlay> boundsOverlay_;
  std::shared_ptr<ScreenLog> screenLog_;
  bool isDestroying_ = false, isDestroyed_ = false, soundsOn_ = true;
};

}  // namespace battle
