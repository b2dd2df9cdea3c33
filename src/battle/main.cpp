#include "battle/main.h"

#include <malloc.h>

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <utility>

#include "battle/card_info.h"
#include "battle/cards/card_pictures.h"
#include "battle/dungeon/dungeon.h"
#include "battle/game.h"
#include "battle/harness/harness.h"
#include "battle/hud/emotes.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_tools.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"
#include "battle/session_check.h"
#include "battle/user.h"
#include "bridge/battle_kinds.h"
#include "bridge/battle_module.h"
#include "runtime/keys.h"
#include "runtime/prng.h"

namespace battle {

namespace {

constexpr const char* assetFolders[] = {"assets/effects/1x", "assets/enviroment", "assets/ui", "assets/maps",
                                        "assets/fonts"};
constexpr const char* dungeonFolder = "assets/dungeon";

// Counts how many copies of each card there are.
bridge::CardCounts countCards(const std::vector<std::string>& deck,
                              const std::vector<std::string>& hand = {}) {
  bridge::CardCounts counts;
  for (const std::string& id : deck) bridge::add(counts, id);
  for (const std::string& id : hand) bridge::add(counts, id);
  return counts;
}

// Keeps the lobby from receiving the key. A phone's back key doesn't close the program then either.
void intercept(runtime::KeyEvent& key) {
  key.cancel();
  key.stop();
}

}  // namespace

Main::Main(runtime::Application& application, runtime::Container& display, bridge::LobbyConnection& lobby,
           const bridge::Session& session, bridge::BattleAssets& assets)
    : game_(std::make_shared<Game>(application, lobby, session)), lobby_(lobby), cache_(assets) {
  display.addChild(game_);
  WatchBackKey();
  game_->inNextFrame([this] { RunOrEndBattle(&Main::Init); });
}

Main::~Main() {
  End();
  game_->application.destroyLater(game_);  // its code may still be running
}

void Main::End() {
  game_->lobby.Forget();
  game_->ClearAll();
}

// Runs one of the steps that start the battle. If it throws, the error is logged and the battle ends.
void Main::RunOrEndBattle(void (Main::*step)()) {
  if (game_->isDestroying()) return;  // the battle has ended in the meantime
  try {
    (this->*step)();
  } catch (const std::exception& error) {
    game_->application.log.write(std::string("The battle can't start: ") + error.what());
    game_->ClearAll();
    game_->lobby.SendAfterTeardown(&Lobby::Commands::LocalSession_Retreat, nullptr);
  }
}

// The first step. Reads what can be read without files.
void Main::Init() {
  const bridge::Session& session = game_->session;
  checkSession(session);
  game_->user.ImproveCards(session.my_grinds, session.my_skilled_units);
  game_->enemy.ImproveCards(session.enemy_grinds, session.enemy_skilled_units);
  const bool isReplay = game_->traits().has(REPLAYED);
  if (isReplay) ReadReplay(session.replayContent);

  const bool isDungeon = game_->current == bridge::mode::DUNGEON;
  const bool isConfigured = game_->dungeonConfig != nullptr;  // by the lobby
  if (isDungeon && !isConfigured) game_->dungeonConfig = Dungeon::RandomConfiguration(game_->random);
  LoadAssets();
}

// Loads the files that no earlier battle has loaded, and continues with ReadCards.
void Main::LoadAssets() {
  EnqueueMissingFiles();
  const int progressSteps = assets_->queued() + 1;  // the lobby's progress bar counts one more
  const bool isBattleOpen = game_->lobby.Send(&Lobby::Commands::LoadingProcess_OnStart, progressSteps);
  if (!isBattleOpen) return;  // the lobby has ended the battle
  if (assets_->queued() == 0) return ReadCards();

  const auto onProgress = [this](double progress) {
    const bool isComplete = progress == 1;
    if (!isComplete) return;
    cache_.files = assets_;  // later battles reuse them
    RunOrEndBattle(&Main::ReadCards);
  };
  const auto onLoaded = [this](const std::string&) {
    (void)game_->lobby.Send(&Lobby::Commands::LoadingProcess_OnResourceLoaded);
  };
  assets_->load(onProgress, onLoaded);
}

// Queues the files that this battle needs, except for those that are cached.
void Main::EnqueueMissingFiles() {
  assets_ = cache_.files;
  const bool isFirstBattle = assets_ == nullptr;
  if (isFirstBattle) {
    assets_ = bridge::makeAssets(game_->application, game_->session.useMipmapping);
    for (const char* folder : assetFolders) assets_->enqueue(folder);
  }

  const bool isDungeon = game_->current == bridge::mode::DUNGEON;
  const bool hasDungeonFiles = assets_->texture("dung_dust") != nullptr;  // one of the dungeon's pictures
  if (isDungeon && !hasDungeonFiles) {
    assets_->enqueue(dungeonFolder);
    cache_.files = nullptr;  // until all are loaded, because the battle may end before
  }
}

// Called when all files are loaded.
void Main::ReadCards() {
  const bridge::Session& session = game_->session;
  for (const auto& [name, sound] : session.sounds) assets_->addSound(name, sound);  // those of the lobby
  if (!session.cardDatabase) throw std::runtime_error("the session has no card database");
  game_->cards.FillCardsList(*session.cardDatabase, game_->language);
  // In the developers' harness, two games on this machine play against each other over a relay.
  const bool isInHarness = session.harnessPort != 0 && game_->traits().has(ONLINE);
  if (isInHarness) {
    Connect();
  } else {
    SetDecks();
  }
}

// Connects the game to the relay, and continues when it has dealt the cards.
void Main::Connect() {
  const auto onDealt = [this] { RunOrEndBattle(&Main::SetDecks); };
  harness_ = std::make_unique<Harness>(*game_, lobby_, onDealt);
}

// Fills both decks, packs the pictures of their cards into atlases, and starts the battle.
void Main::SetDecks() {
  const bridge::Session& session = game_->session;
  const auto [playersCards, enemysCards] = cardsOfBothSides();
  CardPictures pictures(*game_);  // collects the names of the pictures that the battle needs
  FillDeck(game_->user, playersCards, /*source=*/"my_cards", pictures);
  FillDeck(game_->enemy, enemysCards, /*source=*/"enemy_cards", pictures);
  // The hands may contain cards that aren't in the decks.
  for (const auto* hand : {&session.my_hand, &session.enemy_hand}) {
    for (const std::string& id : *hand) {
      const CardInfo* card = game_->cards.find(id);
      if (card) pictures.add(*card);
    }
  }

  const bool needsPictures = game_->current != bridge::mode::REFEREE;  // which has no screen
  if (needsPictures) pictures.PackAtlases(cache_);
  StartBattle();
}

// Returns all cards of the player and of the enemy, including those in their hands.
std::array<bridge::CardCounts, 2> Main::cardsOfBothSides() const {
  if (harness_) {
    const auto& [player, opponent] = harness_->deal().cards;
    return {countCards(player.deck, player.hand), countCards(opponent.deck, opponent.hand)};
  }
  if (game_->traits().has(REPLAYED)) {
    const auto& [player, opponent] = game_->replay.players;
    return {countCards(player.drawn, player.hand), countCards(opponent.drawn, opponent.hand)};
  }
  if (game_->current == bridge::mode::DUNGEON) {
    return {countCards(Dungeon::heroes()), countCards(Dungeon::enemies())};
  }
  if (game_->isTutorial()) {
    return {countCards({"w_yellow_catpaw", "c_yellow_imp", "c_yellow_imp", "d_yellow_spark"}),
            countCards({"c_red_pirate", "c_red_duelist", "sp_yellow_deathcall"})};
  }
  return {game_->session.my_cards, game_->session.enemy_cards};
}

// Adds the cards to a side's deck, and their pictures to `pictures`. `source` names the list of cards in the
// log.
void Main::FillDeck(User& player, const bridge::CardCounts& counts, const char* source,
                    CardPictures& pictures) {
  for (const std::vector<bridge::CardCount>& cardsOfKind : counts) {
    for (const bridge::CardCount& entry : cardsOfKind) {
      const CardInfo* card = game_->cards.find(entry.id);
      if (!card) {
        game_->application.log.write("Main.SetDecks() not found card " + entry.id + " in LobbyConnection." +
                                     source);
        continue;
      }
      const int numCopies = std::max(0, entry.count);  // negative numbers count as 0
      player.AddToDeck(*card, numCopies);
      pictures.add(*card);
    }
  }
}

// The last step: shows the battle.
void Main::StartBattle() {
  game_->restartFunction = [this] { RunOrEndBattle(&Main::RestartReplay); };
  game_->Start(assets_);
  if (game_->isDestroyed()) return;  // the battle has already ended

  // When the board is complete, returns the memory that was only needed for loading to the system.
  constexpr double openingTime = 2000;  // milliseconds
  const auto freeUnusedMemory = [] { malloc_trim(/*pad=*/0); };
  game_->after(openingTime, freeUnusedMemory);
}

// Replays

// Takes players and random seed from the record of the duel.
void Main::ReadReplay(const runtime::RecordPtr& record) {
  game_->replay.Init(record);
  game_->prng = std::make_unique<runtime::PRNG>(game_->replay.seed);
  game_->user.TakePlayerOfReplay();
  game_->enemy.TakePlayerOfReplay();
}

// Starts the replay from its beginning. The teardown has cleared what was read from its record, so the record
// is read again.
void Main::RestartReplay() {
  game_->Init();
  ReadReplay(game_->replay.content);
  game_->inConnectEmulationMode = true;  // the lobby takes no part any more
  StartBattle();
}

// The back key

// Closes the description of a card, or the emotes. If none of these windows covers the board, asks whether to
// leave the battle.
static void goBack(GUI& gui) {
  auto* description = gui.GetWindow<WindowCardDescription>();
  if (description) return description->Close();

  auto* logDescription = gui.GetWindow<WindowCardLogDescription>();
  const bool isLogDescriptionShown = logDescription && logDescription->visible;  // closing only hides it
  if (isLogDescriptionShown) return logDescription->Close();

  auto* emotes = gui.GetWindow<WindowEmotes>();
  if (emotes) return emotes->FlyOut();

  auto* toolBar = gui.GetWindow<WindowTools>();
  if (toolBar) toolBar->Surrender();  // asks for confirmation
}

// Handles a phone's back key, or Escape on a desktop. The lobby never receives the key.
void Main::WatchBackKey() {
  const auto onKeyDown = [this](runtime::KeyEvent& key) {
    if (key.code != runtime::keyBack) return;
    intercept(key);
    if (game_->isTutorial()) return;  // new players can't leave their first duel
    goBack(game_->gui);
  };
  const auto onKeyUp = [](runtime::KeyEvent& key) {
    if (key.code == runtime::keyBack) intercept(key);
  };
  constexpr int beforeTheLobby = std::numeric_limits<int>::max();  // priority of the listeners
  runtime::Stage& stage = game_->application.stage;
  listeners_.push_back(stage.keyUp.add(onKeyUp, beforeTheLobby));
  listeners_.push_back(stage.keyDown.add(onKeyDown, beforeTheLobby));
}

}  // namespace battle

// The module's two exported functions

extern "C" {

bridge::CreateBattle createBattle;
bridge::DestroyBattle destroyBattle;

void* createBattle(int interfaceVersion, runtime::Application& application, runtime::Container& display,
                   bridge::LobbyConnection& lobby, const bridge::Session& session,
                   bridge::BattleAssets& assets) {
  const bool isCompatible = interfaceVersion == bridge::battleInterfaceVersion();
  if (!isCompatible) return nullptr;  // the module was built with other headers than the lobby
  return new battle::Main(application, display, lobby, session, assets);
}

void destroyBattle(void* battle) {
  std::shared_ptr<battle::Main> main(static_cast<battle::Main*>(battle));  // `createBattle` has returned it
  runtime::Application& application = main->game().application;
  main->End();
  application.destroyLater(std::move(main));  // its code may still be running
}
}
