#include "lobby/lessons/first_duel_tutorial.h"

#include "lobby/client.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/screen_lobby.h"

namespace lobby {

static constexpr const char* id = Tutorial::STAGE_FIRST_DUEL;

namespace {

struct IngameStep {
  core::Text text;
  bool waits = false;  // for the battle, although no arrow asks for anything
  bool press_and_hold = false;
};

constexpr core::Text greeting{"Добро пожаловать в ваше королевство! Нажмите сюда: вас ждёт первая битва.",
                              "Welcome to your kingdom! Press here: your first battle is waiting."};

// One thought each
constexpr IngameStep ingame_steps[] = {
    {{"Шаманка вызывает вас на дуэль! Ваши карты слева, её карты справа.",
      "The Shaman Girl challenges you to a duel! Your cards are on the left, hers are on the right."}},
    {{"Вы ходите по очереди: сначала вы, потом она.", "You take turns: first you, then she."}},
    {{"Это боец. Нажмите на карту и держите, чтобы прочитать о ней.",
      "This is a unit. Press its card and hold to read about it."},
     false,
     true},
    {{"У бойца четыре угла с силой и своя стихия. Больше число - сильнее удар.",
      "A unit has four corners with their power, and an element. The higher the number, the harder it "
      "hits."}},
    {{"Поставьте Беса на эту клетку.", "Put the Imp into this cell."}},
    {{"Теперь ходит Шаманка. Её Пират встал рядом с вашим Бесом!",
      "Now the Shaman Girl moves. Her Pirate stands next to your Imp!"}},
    {{"Заклятие бьёт всех бойцов вокруг, если у них другая стихия.",
      "A spell hits all units around it that are of another element."}},
    {{"Начните ход с заклятия: после него можно поставить ещё и бойца.",
      "Begin your turn with a spell: after it you can place a unit, too."}},
    {{". . .", ". . ."}, true},
    {{"Пирата больше нет! Поставьте сюда второго Беса.", "The Pirate is gone! Put your second Imp here."}},
    {{"Шаманка ставит новую карту рядом с вашей...", "The Shaman Girl puts a new card next to yours..."},
     true},
    {{"Дайте этому бойцу оружие: Кошачью лапу.", "Give this unit a weapon: the Catpaw."}},
    {{"Ого! Шаманка сыграла золотую карту - Зов смерти.",
      "Wow! The Shaman Girl has played a golden card: Deathcall."}},
    {{"Золотые карты очень сильны, но их мало. Берегите свои!",
      "Golden cards are very strong, but few. Save yours!"}}};

}  // namespace

FirstDuelTutorial::FirstDuelTutorial(Client& client) : client_(client) {}

void FirstDuelTutorial::launch() {
  const User& user = client_.session->user;
  if (!user.tutorialStagePassed(id) && !client_.tutorial.StageEnabled(id)) {
    client_.tutorial.EnableStage(id);
    client_.track.TutorialBegin();
  }
  pressPlayButton(client_.screens.screen_lobby().btn_quick_match);
}

static void report(Client& client, int step) {
  client.funnel.NewStage(platform::MainFunnelStages::TUTORIAL_FIRSTDUEL_PREFIX + std::to_string(step));
}

void FirstDuelTutorial::pressPlayButton(runtime::DisplayObject& button) {
  report(client_, 1);
  client_.tutorial.ClickButtonTask(1, id, button, -45, {greeting});
}

void FirstDuelTutorial::finalize() {
  if (!client_.tutorial.StageEnabled(id)) return;
  const int steps = static_cast<int>(client_.tutorial.steps_done());
  client_.tutorial.EnableStage("");
  client_.tutorial.finalizeTutorial(id, steps);
}

// The battle

void FirstDuelTutorial::setup(bridge::Callback<int> gameplay_callback) {
  gameplay_callback_ = std::move(gameplay_callback);
  gameplay_step_ = 1;
  pending_arrow_.reset();
  client_.tutorial.SetShadeAllowed(false);
  executeNextStep();
}

void FirstDuelTutorial::executeNextStep() {
  const int k = gameplay_step_;
  if (k > static_cast<int>(std::size(ingame_steps))) return gameplay_callback_(0);
  const IngameStep& step = ingame_steps[k - 1];
  const unsigned number = k + 1;  // one lies before the battle
  const Tutorial::Tip tip{step.text};
  report(client_, k + 1);
  constexpr double areaSize = 70, arrowAngle = 45;
  if (const auto arrow = std::exchange(pending_arrow_, {})) {
    client_.tutorial.ClickGameplayAreaTask(number, id, *arrow, areaSize, arrowAngle, tip,
                                           step.press_and_hold);
  } else if (step.waits) {
    client_.tutorial.WaitTask(number, id, tip);
  } else {
    client_.tutorial.ReadTextTask(number, id, tip, [this] {
      ++gameplay_step_;
      executeNextStep();
    });
  }
  gameplay_callback_(k);
}

void FirstDuelTutorial::gameplayArrow(runtime::Point on_stage, bool update_after_resize) {
  client_.tutorial.UpdateGameplayArrow(on_stage);
  if (!update_after_resize) pending_arrow_ = on_stage;
}

void FirstDuelTutorial::gameplayActionComplete() {
  client_.tutorial.completeAction();
  ++gameplay_step_;
  executeNextStep();
}

}  // namespace lobby
