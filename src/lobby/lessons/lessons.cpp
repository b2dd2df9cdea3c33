#include "lobby/lessons/lessons.h"

#include "lobby/client.h"
#include "lobby/lessons/finished_lessons.h"
#include "lobby/lessons/first_duel_tutorial.h"
#include "lobby/lessons/long_lesson.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/notifications.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_mine.h"

namespace lobby {

using Step = Lesson::Step;
using runtime::DisplayObject;
static constexpr const char* long_lesson_stage = Tutorial::STAGE_COMPLEX;

static DisplayObject* goldMineCell(Client& client) {
  return &client.screens.get<Screen_Lobby>().siteOf(BuildingType::GOLDMINE).cell;
}

static bool isGoldMineEmptied(Client& client) {
  const InventoryBuilding* building = client.session->user.inventoryBuilding(BuildingType::GOLDMINE);
  const auto* mine = dynamic_cast<const InventoryBuildingMine*>(building);  // null if it isn't built yet
  return mine && mine->regenerating();
}

static DisplayObject* minerRow(Client& client) {
  return client.screens.get<Screen_Mine>().first_miner_row_for_tutorial;
}

static void leaveMine(Client& client) {
  const bool is_in_mine = client.frame.screen() == &client.screens.get<Screen_Mine>();
  if (is_in_mine) client.frame.leaveScreen();
}

static constexpr Step gold_mine[] = {
    {.arrow = -45,
     .tip = {"В земле лежит золото! Постройте шахту, и она будет приносить вам монеты.",
             "There is gold in the ground! Build a mine, and it will bring you coins."},
     .control = buildButtonOf<BuildingType::GOLDMINE>},
    {.moment = "a building is offered", .arrow = 45},
    close_notice_of_new<BuildingType::GOLDMINE>,
    {.arrow = 90,
     .tip = {"Шахта уже поработала. Войдите и заберите монеты.",
             "The mine has been at work already. Go in and take the coins."},
     .control = goldMineCell},
    {.moment = "a mine can be emptied", .arrow = -45},
    {.moment = "resources are collected",
     .arrow = -45,
     .done = isGoldMineEmptied,
     .steps_back = 1,
     .is_result_lasting = false},
    {.moment = "the gold mine has been emptied",
     .kind = Step::highlight,
     .tip = {"Назначайте сюда шахтеров и улучшайте шахту: она будет приносить больше.",
             "Send miners here and upgrade the mine: it will bring more."},
     .control = minerRow,
     .done = isGoldMineEmptied},
    {.kind = Step::read,
     .tip = {"Есть и другие здания. Каждое из них делает ваше королевство сильнее!",
             "There are other buildings, too. Each of them makes your kingdom stronger!"},
     .before = leaveMine},
};
static_assert(std::ssize(gold_mine) == Tutorial::find(Tutorial::STAGE_BUILD_MINE)->steps,
              "say the new length in lobby/rules/tutorial_stages.h, too");

Lessons::Lessons(Client& client)
    : client_(client),
      gold_mine_lesson_(client, Tutorial::STAGE_BUILD_MINE, gold_mine),
      long_lesson_(client, long_lesson_stage, long_lesson,
                   platform::MainFunnelStages::TUTORIAL_COMPLEX_PREFIX) {
  client.navigator.tryToLaunchTutorial = [this](const std::string& stage) { tryToLaunch(stage); };
}

// `stage` is a lesson's id. Does nothing if a lesson is running, or if the player can't have this one now.
// The first duel is only launched if there is no interrupted lesson that can continue.
void Lessons::tryToLaunch(const std::string& stage) {
  if (client_.frame.tutorialRuns()) return;
  if (stage == Tutorial::STAGE_FIRST_DUEL) {
    launchAfterLogin();
  } else if (stage == Tutorial::STAGE_BUILD_MINE) {
    if (needsGoldMineLesson(*client_.session)) gold_mine_lesson_.begin();
  } else if (stage == long_lesson_stage) {
    beginLongLesson();
  }
}

// Continues the lesson in which the game was closed. If there is none, or if it can't continue, offers the
// first duel.
void Lessons::launchAfterLogin() {
  resume(interruptedLesson());
  const bool is_resumed = client_.frame.tutorialRuns();
  if (!is_resumed) client_.first_duel.launch();
}

// Begins the lesson if the player can afford it and hasn't done any part of it yet.
void Lessons::beginLongLesson() {
  if (longLessonIsAvailable(client_)) {
    client_.track.CustomEvent(platform::Metric::TUTORIAL_COMPLEX_STARTED);
    long_lesson_.begin();
  } else {
    forgetLessonPlace(client_, long_lesson_stage);  // so that the next start doesn't try it again
  }
}

// Returns the id of the lesson in which the game was closed; "" if there is none.
std::string Lessons::interruptedLesson() {
  const std::string stage = client_.options.lesson;
  if (stage.empty()) return "";
  const User& user = client_.session->user;
  const bool is_passed = user.tutorialStagePassed(stage);  // on another device
  // After a power failure, the server may not know that the player has finished the first duel. The player
  // then has to repeat it.
  const bool has_passed_first_duel = user.tutorialStagePassed(Tutorial::STAGE_FIRST_DUEL);
  if (!is_passed && has_passed_first_duel) return stage;
  forgetLessonPlace(client_, stage);
  return "";
}

// Does nothing if the player can't afford what the lesson needs.
void Lessons::resume(const std::string& stage) {
  const auto passed_steps = static_cast<unsigned>(std::max(client_.options.lesson_step.get(), 0));
  if (stage == Tutorial::STAGE_BUILD_MINE) {
    const bool can_get_mine = owns<BuildingType::GOLDMINE>(client_) || needsGoldMineLesson(*client_.session);
    if (can_get_mine) gold_mine_lesson_.begin(passed_steps);
  } else if (stage == long_lesson_stage) {
    const bool has_begun = passed_steps > 0;  // false if the game was closed at the first duel's reward
    if (!has_begun) {
      beginLongLesson();
    } else if (canAffordRestOfLongLesson(client_)) {  // for its booster, buildings and cards
      long_lesson_.begin(passed_steps);
    }
  }
}

}  // namespace lobby
