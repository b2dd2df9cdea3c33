// The root of a battle: everything that belongs to it hangs here, so two battles can run side by side.
#pragma once

#include <array>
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

// What a battle builds once and shares.
struct Cache {
  std::map<std::string, std::deque<IRecycle*>, std::less<>> pools;  // idle objects, oldest first
  std::shared_ptr<const runtime::TextureAtlas> atlasCardsUW;        // units and weapons
  std::shared_ptr<const runtime::TextureAtlas> atlasCardsDC;        // spells and specials
};

class Game : public runtime::Container {
 public:
  Game(runtime::Application& application, bridge::LobbyConnection& lobby, const bridge::Session& session);
  ~Game() override;

  // Life of a battle. The constructor runs Init; a replay's restart runs Init and Start again. Everything
  // else that a teardown ends can still be called until the end of its turn, and does nothing.
  void Init();
  void Start(std::shared_ptr<runtime::Assets> assets);
  void ClearAll(bool restarting = false);
  std::function<void()> restartFunction;  // forgotten by ClearAll

  // The scene takes nothing during a teardown, and after a final one.
  bool isDestroying() const { return destroying_; }
  bool isDestroyed() const { return destroyed_; }  // after any teardown, until the next Init
  bool isRestarted = false;

  // Where it runs
  runtime::Application& application;
  runtime::Timers& timers;
  Lobby lobby;
  const bridge::Session& session;
  std::shared_ptr<runtime::Assets> assetManager;
  Cache CACHE;

 private:
  struct Parts;
  const std::unique_ptr<Parts> parts_;  // owns what the next references name

 public:
  // Its parts, named after what they hold
  Cards& cards;
  Grid& grid;
  Scene& scene;
  GUI& gui;
  Hud& hud;     // the same, as cards know it
  User& user;   // side 0, the player
  User& enemy;  // side 1
  ReplayData& replay;
  AI& ai;
  Input& input;
  PlayerInput& playerInput;
  Taps& taps;
  SoundManager& sounds;
  std::unique_ptr<Mode> mode;
  std::unique_ptr<runtime::PRNG> prng;  // seeded alike in both modules of a duel: only rules draw from it
  FMath random;                         // everything else draws from this one
  runtime::Events events;               // EVENT_*

  User& side(int team) { return team == 0 ? user : enemy; }
  int TakeRank(int team);  // the next place in the order of cards that both modules of a duel agree on

  // The mode
  std::string current;  // the running one's name, such as bridge::mode::PVP
  const ModeTraits& traits() const;
  bool isDuel() const;
  bool isTutorial() const;
  bool versusAI() const;
  runtime::RecordPtr dungeonConfig;  // the session's, or drawn; none in other battles
  std::string environmentID;         // its surroundings: "fire", "water", "earth", "air" or "dungeon"

  // The developers' harness, in which another module on this machine is the opponent
  bool inConnectEmulationMode = false;                         // also after a restart, without any harness
  std::function<void(const std::string& message)> sendToPeer;  // none: there is no harness

  // Entities live until the battle is freed, so plain pointers to them stay safe.
  int entitiesMade = 0;
  template <class T, class... Arguments>
  T* make(Arguments&&... arguments) {
    auto entity = std::make_shared<T>(*this, std::forward<Arguments>(arguments)...);
    keep(entity);
    return entity.get();
  }
  // Frees one at the end of this turn: only for what nobody else refers to, such as a closed window.
  void discard(Entity& entity);

  // Takes the oldest idle object of the pool or makes one, lets the caller set it up, and runs its Setup.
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

  // Time. Whatever is pending ends with the battle.
  double gamespeed = 1;  // of the scene
  void after(double milliseconds, std::function<void()> call) { calls_.after(milliseconds, std::move(call)); }
  void next(std::function<void()> call) { calls_.next(std::move(call)); }  // in the next turn of the loop
  Done done(std::function<void()> call) { return Done(guard_, std::move(call)); }
  const std::shared_ptr<Done::Guard>& guard() const { return guard_; }

  // Texts and pictures
  enum Language : unsigned { LANG_ENG = 0, LANG_RUS = 1 };
  unsigned language = LANG_RUS;
  runtime::FontPtr font;
  std::string Text(const std::string& key) const;  // of the text bank, in capitals
  // Of "English;Russian", or with a comma between them; a missing piece gives the English one
  std::string SplitText(const std::string& text, bool byComma = false) const;
  runtime::PicturePtr GetAssetClass(const std::string& name) const;  // the lobby's picture, or an error
  runtime::TexturePtr GetBitmapData(const std::string& name) const;  // the same, made once to be shown often
  std::shared_ptr<runtime::Image> GetBitmap(const std::string& name) const;
  runtime::TexturePtr texture(const std::string& name) const;  // of the asset folders
  // From the atlas for that kind of card; none in a battle without card pictures
  runtime::TexturePtr cardTexture(int kind, const std::string& name) const;
  runtime::Rgb colorOfElement(const std::string& element) const;

  // The screen, measured on the layout's base
  static constexpr int screenBaseWidth = 1280, screenBaseHeight = 720;
  int screenWidth = screenBaseWidth, screenHeight = screenBaseHeight;
  double screenScaleFactor = 1, assetsScaleFactor = 1, stageScale = 1, stageScaleX = 1, stageScaleY = 1;
  void StageResized();
  DisplayObject* hit(runtime::Point point) override;  // itself where nothing in it takes a tap

  // For developers
  void DebugRender();                                // shows or hides the bounds of everything
  void CreateLog();                                  // on the screen, which only debug builds do
  void Log(const std::vector<std::string>& values);  // nothing happens without it

  bool isSoundsOn() const { return soundsOn_; }
  void setSoundsOn(bool on);

  static constexpr int MORV_SIZE = 360;            // pitch of the board's cells
  static constexpr int CARD_CARD_TEST_SIZE = 400;  // how far neighbours and spells reach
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
  // Nobody sends these yet
  static constexpr const char* EVENT_STAGE_CLICK = "stageClick";
  static constexpr const char* EVENT_START_CALCS = "startCalcs";
  static constexpr const char* EVENT_CARD_ATTACKED = "cardAttacked";

 private:
  void keep(std::shared_ptr<Entity> entity);
  IRecycle* takeIdle(std::string_view poolName);
  void Update();
  void StageTouched(const runtime::PointerEvent& event);
  void ReleasePreviousBattle();

  std::vector<std::shared_ptr<Entity>> entities_;
  std::shared_ptr<Done::Guard> guard_;
  runtime::DelayedCalls calls_;
  std::vector<runtime::Listener> listeners_;
  std::array<int, 3> ranks_{};  // cards made: for the first side's hand, for the other's, and later
  std::optional<double> lastUpdate_;
  std::shared_ptr<BoundsOverlay> boundsOverlay_;
  std::shared_ptr<ScreenLog> screenLog_;
  bool destroying_ = false, destroyed_ = false, soundsOn_ = true;
};

}  // namespace battle
