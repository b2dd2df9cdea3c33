#include "battle/main.h"

#include <malloc.h>

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <utility>

#include "battle/card_info.h"
#include "battle/cards/card_pictures.h"
#include "battle/checked_reader.h"
#include "battle/dungeon/dungeon.h"
#include "battle/game.h"
#include "battle/harness/server_emulator.h"
#include "battle/harness/tcp.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_tools.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"
#include "battle/user.h"
#include "bridge/battle_kinds.h"
#include "bridge/battle_module.h"
#include "bridge/card_atlas_builder.h"
#include "runtime/keys.h"
#include "runtime/prng.h"

namespace battle {

namespace {

constexpr const char* assetFolders[] = {"assets/effects/1x", "assets/enviroment", "assets/ui", "assets/maps",
                                        "assets/fonts"};
constexpr const char* dungeonFolder = "assets/dungeon";

bridge::CardCounts countCards(const std::vector<std::string>& deck,
                              const std::vector<std::string>& hand = {}) {
  bridge::CardCounts counts;
  for (const std::string& id : deck) bridge::add(counts, id);
  for (const std::string& id : hand) bridge::add(counts, id);
  return counts;
}

}  // namespace

Main::Main(runtime::Application& application, runtime::Container& display, bridge::LobbyConnection& lobby,
           const bridge::Session& session, bridge::BattleAssets& assets)
    : game_(std::make_shared<Game>(application, lobby, session)), lobby_(lobby), cache_(assets) {
  display.addChild(game_);
  WatchBackKey();
  game_->inNextFrame([this] { Step(&Main::Init); });
}

Main::~Main() {
  End();
  game_->sendToPeer = nullptr;             // it uses tcp_
  game_->application.destroyLater(game_);  // its code may still be running
}

void Main::End() {
  game_->lobby.Forget();
  game_->ClearAll();
}

void Main::Step(void (Main::*step)()) {
  if (game_->isDestroying()) return;
  try {
    (this->*step)();
  } catch (const std::exception& error) {
    game_->application.log.write(std::string("The battle can't start: ") + error.what());
    game_->ClearAll();
    game_->lobby.SendAfterTeardown(&Lobby::Commands::LocalSession_Retreat, nullptr);
  }
}

void Main::Init() {
  const bridge::Session& session = game_->session;
  checkSession(session);
  if (game_->traits().has(REPLAYED)) game_->replay.Init(session.replayContent);
  if (game_->current == bridge::mode::DUNGEON && !game_->dungeonConfig) {
    game_->dungeonConfig = Dungeon::RandomConfiguration(game_->random);
  }
  LoadAssets();
}

// Reuses the assets that an earlier battle has loaded, and loads those that are missing.
void Main::LoadAssets() {
  assets_ = cache_.files;
  if (!assets_) {  // this is the first battle
    assets_ = bridge::makeAssets(game_->application, game_->session.useMipmapping);
    for (const char* folder : assetFolders) assets_->enqueue(folder);
  }
  const bool needsDungeonFiles = game_->current == bridge::mode::DUNGEON &&
                                 !assets_->texture("dung_dust");  // one of the dungeon's pictures
  if (needsDungeonFiles) {
    assets_->enqueue(dungeonFolder);
    cache_.files = nullptr;  // until all are loaded, because the battle may end before
  }
  const int progressSteps = assets_->queued() + 1;  // the lobby's progress bar counts one more
  const bool isBattleOpen = game_->lobby.Send(&Lobby::Commands::LoadingProcess_OnStart, progressSteps);
  if (!isBattleOpen) return;  // the lobby has ended the battle
  if (assets_->queued() == 0) return ReadCards();

  const auto onProgress = [this](double progress) {
    if (progress != 1) return;
    cache_.files = assets_;
    Step(&Main::ReadCards);
  };
  const auto onLoaded = [this](const std::string&) {
    (void)game_->lobby.Send(&Lobby::Commands::LoadingProcess_OnResourceLoaded);
  };
  assets_->load(onProgress, onLoaded);
}

void Main::ReadCards() {
  const bridge::Session& session = game_->session;
  for (const auto& [name, sound] : session.sounds) assets_->addSound(name, sound);
  if (!session.cardDatabase) throw std::runtime_error("the session has no card database");
  game_->cards.FillCardsList(*session.cardDatabase, game_->language);
  // In the developers' harness, two games on this machine play against each other over a relay.
  const bool isInHarness = session.harnessPort != 0 && game_->traits().has(ONLINE);
  if (isInHarness) {
    Connect();  // sets the decks when the relay has dealt the cards
  } else {
    SetDecks();
  }
}

// Fills both decks, packs the pictures of their cards into atlases, and starts the battle.
void Main::SetDecks() {
  const bridge::Session& session = game_->session;
  PrepareSides();
  const auto [playersCards, enemysCards] = CardsOfBothSides();
  CardPictures pictures(*game_);
  FillDeck(game_->user, playersCards, /*source=*/"my_cards", pictures);
  FillDeck(game_->enemy, enemysCards, /*source=*/"enemy_cards", pictures);
  // The hands may contain cards that aren't in the decks.
  for (const auto* hand : {&session.my_hand, &session.enemy_hand}) {
    for (const std::string& id : *hand) {
      if (const CardInfo* card = game_->cards.find(id)) pictures.add(*card);
    }
  }

  const bool needsPictures = game_->current != bridge::mode::REFEREE;  // which has no screen
  if (needsPictures) {
    // UW are units and weapons, DC spells and special cards. Later battles reuse the cached atlases.
    cache_.unitAtlas = ReuseOrPackAtlas(pictures.ATLAS_CLASSES_CARDS_UW, cache_.unitAtlas);
    cache_.spellAtlas = ReuseOrPackAtlas(pictures.ATLAS_CLASSES_CARDS_DC, cache_.spellAtlas);
    game_->CACHE.unitAtlas = cache_.unitAtlas;
    game_->CACHE.spellAtlas = cache_.spellAtlas;
  }
  StartBattle();
}

// Sets the active skills and upgrades ("grinds") of both sides, and hands that aren't from the session.
void Main::PrepareSides() {
  const bridge::Session& session = game_->session;
  User &user = game_->user, &enemy = game_->enemy;
  user.skills = session.my_skilled_units;
  enemy.skills = session.enemy_skilled_units;
  user.GRINDS = session.my_grinds;
  enemy.GRINDS = session.enemy_grinds;
  if (deal_) {  // by the developers' harness
    TakeDeal(*deal_);
  } else if (game_->traits().has(REPLAYED)) {
    TakeReplayedPlayers();
  } else if (game_->current == bridge::mode::DUNGEON) {
    user.hand = Dungeon::heroes();
    enemy.hand.emplace();  // stays empty
  }
}

// Returns the cards of the player and of the enemy, including those in their hands.
std::array<bridge::CardCounts, 2> Main::CardsOfBothSides() const {
  if (deal_) {  // by the developers' harness
    const auto& [player, opponent] = deal_->cards;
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

void Main::FillDeck(User& player, const bridge::CardCounts& counts, const char* source,
                    CardPictures& pictures) {
  for (std::size_t kind = 0; kind < counts.size(); ++kind) {
    for (const bridge::CardCount& entry : counts[kind]) {
      const CardInfo* card = game_->cards.find(entry.id);
      if (!card) {
        game_->application.log.write("Main.SetDecks() not found card " + entry.id + " in LobbyConnection." +
                                     source);
        continue;
      }
      player.DECK[kind].insert(player.DECK[kind].end(), std::max(0, entry.count), card);
      pictures.add(*card);
    }
  }
}

// Packs the pictures into an atlas, unless the atlas of an earlier battle already contains them all.
std::shared_ptr<const runtime::TextureAtlas> Main::ReuseOrPackAtlas(
    const std::vector<std::string>& names,
    const std::shared_ptr<const runtime::TextureAtlas>& earlierAtlas) const {
  const auto isPacked = [&](const std::string& name) { return earlierAtlas->get(name) != nullptr; };
  if (earlierAtlas && std::ranges::all_of(names, isPacked)) return earlierAtlas;
  std::vector<bridge::AtlasPicture> pictures;
  for (const std::string& name : names) pictures.push_back({name, game_->GetAssetClass(name)});
  return bridge::CardAtlasBuilder::fromPictureEntries(pictures, game_->session.useMipmapping);
}

void Main::StartBattle() {
  game_->restartFunction = [this] { Step(&Main::Restart); };
  game_->Start(assets_);
  if (game_->isDestroyed()) return;
  constexpr double openingTime = 2000;  // milliseconds until the board is complete
  // Frees the memory that was only needed for loading.
  game_->after(openingTime, [] { malloc_trim(0); });
}

// The developers' harness

// Connects this game to the opponent's game over a relay. The emulator takes the place of the lobby: it sends
// this game's moves to the relay, and passes on the moves that arrive from there.
void Main::Connect() {
  emulator_ = std::make_unique<ServerEmulator>(*game_, lobby_);
  const auto onDeal = [this](const Deal& deal) {
    deal_ = std::make_unique<Deal>(deal);
    Step(&Main::SetDecks);
  };
  const auto onMove = [this](const std::vector<std::string>& fields) { emulator_->Send(fields); };
  tcp_ = std::make_unique<TCP>(*game_, game_->session.harnessPort, onDeal, onMove);
  game_->sendToPeer = [this](const std::string& message) { tcp_->Send(message); };
}

void Main::TakeDeal(const Deal& deal) {
  game_->lobby.Attach(*emulator_);
  game_->inConnectEmulationMode = true;
  game_->environmentID = deal.environment;
  for (int team : {0, 1}) {
    game_->side(team).playerID = deal.playerIDs[team];
    game_->side(team).hand = deal.cards[team].hand;
  }
  // Both players' games calculate the same seed.
  game_->prng = std::make_unique<runtime::PRNG>(deal.playerIDs[0] + deal.playerIDs[1]);
}

// Restart of a replay

// Called after a teardown, which has cleared the data of the replay but not its content.
void Main::Restart() {
  game_->Init();
  game_->replay.Init(game_->replay.content);
  game_->inConnectEmulationMode = true;  // as in the developers' harness, the lobby takes no part
  TakeReplayedPlayers();
  StartBattle();
}

void Main::TakeReplayedPlayers() {
  for (int team : {0, 1}) {
    const ReplayData::Player& player = game_->replay.players[team];
    User& side = game_->side(team);
    side.name = player.name;
    side.rating = player.rating;
    side.hand = player.hand;
    side.skills = player.skills;
    side.GRINDS = player.grinds;
  }
}

// A phone's back key asks whether to leave the battle. The lobby never receives the key.
void Main::WatchBackKey() {
  constexpr int beforeTheLobby = std::numeric_limits<int>::max();  // priority of the listeners
  const auto interceptBackKey = [](runtime::KeyEvent& key) {
    if (key.code != runtime::keyBack) return false;
    key.cancel();
    key.stop();
    return true;
  };
  const auto onKeyUp = [interceptBackKey](runtime::KeyEvent& key) { interceptBackKey(key); };
  const auto onKeyDown = [this, interceptBackKey](runtime::KeyEvent& key) {
    const bool isBackKey = interceptBackKey(key);
    if (!isBackKey || game_->isTutorial()) return;
    if (auto* tools = game_->gui.GetWindow<WindowTools>()) tools->Surrender();
  };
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
  if (interfaceVersion != bridge::battleInterfaceVersion()) return nullptr;
  return new battle::Main(application, display, lobby, session, assets);
}

void destroyBattle(void* battle) {
  std::shared_ptr<battle::Main> main(static_cast<battle::Main*>(battle));
  runtime::Application& application = main->game().application;
  main->End();
  application.destroyLater(std::move(main));  // its code may still be running
}
}
