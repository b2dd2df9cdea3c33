#include "lobby/lessons/first_duel_tutorial.h"

#include <array>
#include <utility>

#include "lobby/client.h"
#include "lobby/lessons/finished_lessons.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/screen_lobby.h"

namespace lobby {

static constexpr const char* first_duel_stage = Tutorial::STAGE_FIRST_DUEL;

namespace {

// A step ends when the player has read its text. Steps with an arrow only end when the battle reports that
// the player has made the move.
struct IngameStep {
  bridge::FirstDuelStep name;
  core::Text text;
  bool waits_for_battle = false;  // like steps with an arrow, because the player can only watch
  bool press_and_hold = false;    // the arrow asks for this instead of a click
};

constexpr core::Text greeting{"Добро пожаловать в ваше королевство! Нажмите сюда: вас ждет первая битва.",
                              "Welcome to your kingdom! Press here: your first battle is waiting."};

// Each step explains one thing, at the moment when it can be seen.
constexpr auto ingame_steps = [] {
  using enum bridge::FirstDuelStep;
  return std::to_array<IngameStep>(
      {{sides,
        {"Шаманка вызывает вас на дуэль! Ваши карты слева, ее карты справа.",
         "The Shaman Girl challenges you to a duel! Your cards are on the left, hers are on the right."}},
       {turns,
        {"Вы ходите по очереди. Число у края экрана — здоровье: у кого оно кончится, тот проиграл.",
         "You take turns. The number at each edge of the screen is health: whoever runs out of it loses."}},
       {.name = readCard,
        .text = {"Это боец. Нажмите на карту и держите, чтобы прочитать о ней.",
                 "This is a unit. Press its card and hold to read about it."},
        .press_and_hold = true},
       {corners,
        {"У бойца есть стихия и число в каждом из четырех углов. Где углы двух бойцов встречаются, "
         "побеждает большее число.",
         "A unit has an element, and a number at each of its four corners. Where the corners of two units "
         "meet, the higher number wins."}},
       {placeImp, {"Нажмите на эту ячейку, чтобы поставить Беса.", "Press this cell to put the Imp there."}},
       {pirateComes,
        {"Шаманка ставит рядом Пирата...", "The Shaman Girl puts her Pirate next to your Imp..."}},
       {spells,
        {"5 против 5: ничья, оба остаются. Но заклятие уменьшает числа всех бойцов вокруг, у которых "
         "другая стихия.",
         "5 meets 5: a tie, and both stay. But a spell lowers the numbers of all units around it that are "
         "of another element."}},
       {castSpark,
        {"Начните ход с заклятия: Пират ослабнет, а в следующей фазе вы поставите еще и бойца. В других "
         "дуэлях лампы у часов показывают фазы хода.",
         "Begin your turn with the spell: it weakens the Pirate, and in the next phase you can still place a "
         "unit. In later duels the lamps beside the clock count a turn's phases."}},
       {.name = pirateFalls, .text = {". . .", ". . ."}, .waits_for_battle = true},
       {placeSecondImp,
        {"Ваши 5 побили его 4! Шаманка потеряла Пирата и единицу здоровья. Займите его ячейку.",
         "Your 5 has beaten his 4! The Shaman Girl has lost the Pirate and a point of health. Take his "
         "cell."}},
       {duelistComes,
        {"Шаманка ставит рядом Дуэлянта...", "The Shaman Girl puts her Duelist next to your Imp..."}},
       {armImp,
        {"Бесы — соседи: цепь прибавила всем их углам 1. Теперь 1 против 1, ничья. Дайте этому Бесу Лапу "
         "кошки!",
         "Your Imps are neighbors: their chain adds 1 to all their corners. So 1 meets 1, a tie. Give this "
         "Imp the Catpaw!"}},
       {deathcall,
        {"Дуэлянт побит! Но золотая карта Шаманки, Зов смерти, забирает вашего Беса и единицу здоровья.",
         "The Duelist is beaten! But her golden card, Deathcall, takes your Imp and a point of health."}},
       {victory,
        {"Золотые карты очень сильны, но их мало. А у Шаманки не осталось здоровья: вы победили!",
         "Golden cards are very strong, but few. And the Shaman Girl has no health left: you have won!"}}});
}();
static_assert(std::size(ingame_steps) == static_cast<std::size_t>(bridge::FirstDuelStep::victory),
              "each step of bridge/first_duel.h has its tip here, up to the victory");

constexpr unsigned first_step = 1, steps_before_battle = 1;
constexpr int first_duel_steps = steps_before_battle + std::size(ingame_steps);
static_assert(first_duel_steps == Tutorial::find(first_duel_stage)->steps,
              "say the new length in lobby/rules/tutorial_stages.h, too");
static_assert(first_duel_steps == platform::MainFunnelStages::FIRST_DUEL_STAGES,
              "analytics counts this lesson's steps in platform/main_funnel.h");

void reportStepToAnalytics(Client& client, unsigned step) {
  client.funnel.NewStage(platform::MainFunnelStages::TUTORIAL_FIRSTDUEL_PREFIX + std::to_string(step));
}

}  // namespace

FirstDuelTutorial::FirstDuelTutorial(Client& client) : client_(client) {}

void FirstDuelTutorial::launch() {
  const bool is_passed = client_.session->user.tutorialStagePassed(first_duel_stage);
  const bool is_running = client_.tutorial.StageEnabled(first_duel_stage);
  if (!is_passed && !is_running) {
    client_.tutorial.EnableStage(first_duel_stage);
    client_.track.TutorialBegin();
  }
  reportStepToAnalytics(client_, first_step);  // even if the lesson is passed
  // Shows an arrow that asks the player to press the button.
  if (!is_passed) pressPlayButton(client_.screens.get<Screen_Lobby>().btn_quick_match);
}

void FirstDuelTutorial::pressPlayButton(runtime::DisplayObject& button) {
  client_.tutorial.ClickButtonTask(first_step, first_duel_stage, button, /*arrow_angle=*/-45, {greeting});
}

void FirstDuelTutorial::finalize() {
  const bool was_skipped = !client_.tutorial.StageEnabled(first_duel_stage);
  if (was_skipped) return;
  const int steps = static_cast<int>(client_.tutorial.steps_done());
  // If the game is closed while the reward is shown, the next start continues with the next lesson.
  client_.options.lesson_step = 0;
  client_.options.lesson = Tutorial::STAGE_COMPLEX;
  client_.tutorial.endLesson();  // hides this lesson, otherwise the next one couldn't begin

  const auto begin_next_lesson = [this] { client_.navigator.tryToLaunchTutorial(Tutorial::STAGE_COMPLEX); };
  // Marks this lesson as passed, and shows the reward.
  finalizeTutorial(client_, first_duel_stage, steps, /*on_close=*/begin_next_lesson);
}

// The battle

// Called when the battle begins. `gameplay_callback` begins a step in the battle.
void FirstDuelTutorial::setup(bridge::Callback<bridge::FirstDuelStep> gameplay_callback) {
  begin_step_in_battle_ = std::move(gameplay_callback);
  gameplay_step_ = 0;
  next_arrow_.reset();
  client_.tutorial.SetShadeAllowed(false);  // the battle stays bright
  executeNextStep();
}

// Shows the tip of the current step. Then begins the step in the battle, which allows the moves that the tip
// asks for, and calls `gameplayArrow` if the next step will have an arrow.
void FirstDuelTutorial::executeNextStep() {
  const bool are_all_done = gameplay_step_ == std::size(ingame_steps);
  if (are_all_done) return begin_step_in_battle_(bridge::FirstDuelStep::over);

  const IngameStep& step = ingame_steps[gameplay_step_];
  const unsigned number = steps_before_battle + gameplay_step_ + 1;
  const Tutorial::Tip tip{step.text};
  reportStepToAnalytics(client_, number);
  const std::optional<runtime::Point> arrow = std::exchange(next_arrow_, std::nullopt);
  if (arrow) {
    constexpr double area_size = 70, arrow_angle = 45;
    client_.tutorial.ClickGameplayAreaTask(number, first_duel_stage, *arrow, area_size, arrow_angle, tip,
                                           step.press_and_hold);
  } else if (step.waits_for_battle) {
    client_.tutorial.WaitTask(number, first_duel_stage, tip);
  } else {
    const auto proceed = [this] {
      ++gameplay_step_;
      executeNextStep();
    };
    client_.tutorial.ReadTextTask(number, first_duel_stage, tip, proceed);
  }
  begin_step_in_battle_(step.name);
}

void FirstDuelTutorial::gameplayArrow(runtime::Point place) { next_arrow_ = place; }

// Either the next step's arrow is known already, or the current step may have one.
void FirstDuelTutorial::moveGameplayArrow(runtime::Point place) {
  if (next_arrow_) {
    next_arrow_ = place;
  } else {
    client_.tutorial.UpdateGameplayArrow(place);
  }
}

// Called when the current step is over in the battle, for instance after a move of the player.
void FirstDuelTutorial::gameplayActionComplete() {
  if (!client_.tutorial.waitsForBattle()) return;  // the player is still reading the tip
  client_.tutorial.endStep();
  ++gameplay_step_;
  executeNextStep();
}

}  // namespace lobby
