#include "lobby/battles/game_modes.h"

#include "lobby/battles/duels.h"
#include "lobby/battles/local_battles.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/replays.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_matchmaking.h"

namespace lobby {

// Explain the kinds of battle
static constexpr core::Text about_duels{
    "ДУЭЛЬ — режим битвы против других игроков. В награду можно получить рейтинг и немного монет. "
    "Рейтинг определяет ваше положение в лиге и доступные вам карты. Количество дуэлей в сутки не "
    "ограничено.",
    "DUEL – a battle against another player. A victory brings rating and some coins. Rating decides "
    "your league and which cards you can use. You can fight as many duels a day as you like."};
static constexpr core::Text about_raids{
    "РЕЙД — режим грабежа других игроков. В награду можно получить весомое количество монет. "
    "Сражаются 6 ваших сильнейших бойцов, даже если их нет в колоде, но РЕДКИЕ не участвуют. Количество "
    "грабежей в сутки ограничено.\n\nРаундов два, а бойцов на оба шесть.\nРаунд 1: нападайте слева и "
    "справа.\nРаунд 2: нападайте сверху и снизу.\nСоседи не связаны цепью, спецумений нет.\nПобеждает тот, у "
    "кого осталось больше здоровья.",
    "RAID – rob another player. A victory brings a considerable amount of coins. Your 6 strongest "
    "units fight, whether they are in your deck or not, but no RARE UNITS. The number of raids a day is "
    "limited.\n\nThere are two rounds, and six units for both.\nRound 1: attack from the left and "
    "right.\nRound 2: attack from above and below.\nNeighbors form no chain, and special skills don't "
    "act.\nWhoever has more health left wins."};
static constexpr core::Text about_dungeon{
    "КАЗЕМАТ — режим бесконечных подземелий, которые исследует бесстрашный герой. Побеждайте врагов, "
    "ищите сокровища и рецепты для новых мощных карт. Здоровье героя зависит от уровня ваших карт "
    "бойцов.\n\nХод — это шаг и удар. Потом ходит враг между стрелками. Павшие враги заряжают умения. "
    "Враги класса «ближний бой, защита» отражают третий и четвертый ближний удар.",
    "DUNGEON – an endless mode, where a fearless hero meets hundreds of monsters. Search for treasures "
    "and bosses who will grant special card recipes. Your hero's health depends on the level of your "
    "unit cards.\n\nA turn is a step and a hit. Then the enemy between the arrows acts. Fallen enemies "
    "charge your skills. Enemies of the class 'melee, defense' block the third and fourth melee hit."};
static constexpr core::Text about_arena{
    "АРЕНА — режим добровольных дуэлей между игроками. Игроки самостоятельно выбирают противника и "
    "могут сделать ставку в монетах. Победитель получает ставку, проигравший — теряет.",
    "ARENA – duels in which players choose their opponent and can bet coins. The winner gets the bet, "
    "the loser pays it."};
static constexpr core::Text about_practice{
    "ПРАКТИКА — режим боя с ботом. Полезен для составления колоды и проверки тактических комбинаций. "
    "Золотые карты в этом режиме не тратятся.",
    "PRACTICE – a battle against the computer. Good for building a deck and trying out combinations of "
    "cards. Golden cards are not used up here."};
static constexpr core::Text about_world{
    "МИР — режим исследований. Сражаясь с врагами, вы можете получить уникальные Карты Боссов и "
    "полезную добычу. На исследования тратятся очки, которые восстанавливаются со временем.",
    "WORLD – explore a map full of enemies and treasures. Its bosses hold unique Boss Cards. Exploring "
    "takes points, which are restored over time."};

GameModes::GameModes(Client& client) : client_(client) {
  client.navigator.showGameModeSelection = [this] { showGameModeSelection(); };
}

// Opens the screen on which the player chooses a kind of battle.
void GameModes::showGameModeSelection() {
  Screen_MatchMaking& screen = client_.screens.get<Screen_MatchMaking>();
  client_.track.CustomEvent(platform::Metric::VISIT_MATCHMAKER);
  client_.track.ScreenView("gamemodes");
  setHelpTexts();
  setClickHandlers();

  // Lessons wait for this announcement, and then point at the button, which starts their next mission.
  const auto announce = [this, &screen] {
    client_.frame.announce("the battles are open", screen.btn_practice);
  };
  const auto update = [this] { updateMarks(); };
  client_.frame.showScreen(screen, {.fill = [this] { fill(); }, .onOpen = announce, .onTick = update});
}

// Returns which battles the player can choose now, and under which conditions.
Screen_MatchMaking::Modes GameModes::availableModes() const {
  const User& user = client_.session->user;
  const ServerVariables& variables = client_.session->server_vars;
  Screen_MatchMaking::Modes modes;
  const std::optional<unsigned> mission = client_.local_battles.nextMission();
  if (mission) modes.campaign_stage = static_cast<int>(*mission);
  modes.has_clan = user.clanTag.has_value();
  const bool is_dungeon_free = client_.session->login->dungeon_is_free;
  if (!is_dungeon_free) modes.dungeon_price = variables.DUNGEON_PRICE;

  // The first victory of the day brings emeralds.
  const bool is_rewarded = user.firstDuelVictoryRewardAvailable();
  if (is_rewarded) {
    modes.duel_extra_reward = static_cast<std::uint32_t>(variables.REWARD_FIRST_VICTORY_EMERALDS);
  }

  // The arena is only for players who have the rating of the top league.
  int top_league_rating = 0;
  if (!variables.league_thresholds.empty()) {
    top_league_rating = static_cast<int>(variables.league_thresholds.back());
  }
  const bool can_enter_arena = static_cast<int>(user.rating()) >= top_league_rating;
  if (!can_enter_arena) modes.arena_rating = top_league_rating;

  return modes;
}

// Called when the screen opens, and when the player's data may have changed.
void GameModes::fill() {
  const Screen_MatchMaking::Modes modes = availableModes();
  client_.screens.get<Screen_MatchMaking>().fillup(modes);
  shown_mission_ = modes.campaign_stage;
}

// Called once a frame. Marks the battles that are worthwhile now, and updates the mission's button.
void GameModes::updateMarks() {
  Screen_MatchMaking& screen = client_.screens.get<Screen_MatchMaking>();
  const Screen_MatchMaking::Modes modes = availableModes();
  if (modes.campaign_stage != shown_mission_) {  // for instance because the player has skipped the lesson
    shown_mission_ = modes.campaign_stage;
    screen.fillupTutorialCampaignStage(modes.campaign_stage);
  }

  User& user = client_.session->user;
  const bool is_duel_rewarded = user.firstDuelVictoryRewardAvailable();
  const bool is_reward_shown = screen.wg_reward.visible;
  if (is_duel_rewarded && !is_reward_shown) fill();  // shows how many emeralds the reward is
  screen.wg_duel_excl_icon.visible = is_duel_rewarded;
  screen.wg_reward.visible = is_duel_rewarded;
  screen.wg_raid_excl_icon.visible = user.raidPossible();
  screen.wg_wmap_excl_icon.visible = user.explorationPoints() > 0;
}

// Sets what the buttons of the screen do. Each starts a kind of battle.
void GameModes::setClickHandlers() {
  Screen_MatchMaking& screen = client_.screens.get<Screen_MatchMaking>();
  Frame& frame = client_.frame;
  Navigator& navigator = client_.navigator;
  frame.onClick(screen.btn_duel, [this] { client_.matchmaking.search(); });
  frame.onClick(screen.btn_arena, [&navigator] { navigator.showArena(); });
  frame.onClick(screen.btn_worldmap, [&navigator] { navigator.showWorldMap(); });
  frame.onClick(screen.btn_raid, [&navigator] { navigator.searchRaid(); });
  frame.onClick(screen.btn_dungeon, [&navigator] { navigator.enterDungeon(); });
  frame.onClick(screen.btn_join_clan, [this] { searchClan(); });
  frame.onClick(screen.btn_practice, [this] { launchMissionOrPractice(); });

  // Developers can start the game with a recorded duel. For them, this button shows the duel instead of help.
  const bool is_developer = client_.session->login->superuser_level.has_value();
  const bool has_replay = !client_.replay.empty();
  if (is_developer && has_replay) {
    frame.onClick(screen.btn_duel_info, [this] { launchReplay(client_, client_.replay); });
  }
}

// During the long lesson, the button for practice starts the lesson's next mission instead.
void GameModes::launchMissionOrPractice() {
  const std::optional<unsigned> mission = client_.local_battles.nextMission();
  if (mission) {
    client_.local_battles.launchMission(*mission);
  } else {
    client_.local_battles.launchPractice();
  }
}

// Each kind of battle has a small button that explains it.
void GameModes::setHelpTexts() {
  Screen_MatchMaking& screen = client_.screens.get<Screen_MatchMaking>();
  const auto explain_on_click = [this](gui::Button& button, const core::Text& text) {
    const auto show_text = [this, text] {
      client_.messages.showNoticeBox(client_.language.tr("ПОМОЩЬ", "HELP"), client_.language.tr(text));
    };
    client_.frame.onClick(button, show_text);
  };
  explain_on_click(screen.btn_duel_info, about_duels);
  explain_on_click(screen.btn_raid_info, about_raids);
  explain_on_click(screen.btn_contest_info, about_dungeon);
  explain_on_click(screen.btn_arena_info, about_arena);
  explain_on_click(screen.btn_practice_info, about_practice);
  explain_on_click(screen.btn_worldmap_info, about_world);
}

// Players need a clan hall before they can join a clan.
void GameModes::searchClan() {
  const bool has_clan_hall = client_.session->user.inventoryBuilding(BuildingType::CLANHALL) != nullptr;
  if (has_clan_hall) {
    const auto show_clan_search = [this] { client_.navigator.showClanSearch(); };
    client_.frame.closeScreen(client_.screens.get<Screen_MatchMaking>(), show_clan_search);
    return;
  }

  const std::string& clan_hall = client_.items.find(BuildingType::CLANHALL)->name;
  client_.messages.showNoticeBox(
      client_.language.tr(captions::attention),
      client_.language.tr("Чтобы найти клан и вступить в него, необходимо построить здание «%1».",
                          "To find and join a clan, you need to build the '%1'.", {clan_hall}));
}

}  // namespace lobby
