#include "lobby/lessons/finished_lessons.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/tutorial_stages.h"

namespace lobby {

using runtime::Record, runtime::RecordPtr;

void forgetLessonPlace(Client& client, const std::string& id) {
  if (client.options.lesson.get() == id) client.options.lesson = "";
}

// Returns the coins that the lesson has brought; 0 if there are none.
static std::uint32_t rewardIn(const Record& answer, std::uint32_t coins_before, std::uint32_t coins_now) {
  if (coins_now <= coins_before) return 0;
  const std::uint32_t gain = coins_now - coins_before;
  if (!answer.contains("softcurrency_gain")) return gain;
  // The balance may also contain coins that the player has earned on another device.
  const std::uint32_t reward = runtime::toUnsigned(answer["softcurrency_gain"]);
  return std::min(gain, reward);
}

// Without coins, only calls `on_close`.
static void showLessonReward(Client& client, std::uint32_t coins, std::function<void()> on_close) {
  if (coins == 0) return on_close();
  const std::string_view text = client.language.tr("Отлично, урок пройден до конца! Ваша награда:",
                                                   "Well done, you have finished the lesson! Your reward:");
  const std::string_view title = client.language.tr("ОБУЧЕНИЕ", "TUTORIAL");
  showCollectedResources(client, text, ResourceType::COINS, coins, std::move(on_close), title);
}

// Sets the player's balance, and shows the coins for the lesson `id`.
static void receiveLessonReward(Client& client, const std::string& id, const Record& answer,
                                std::function<void()> on_close) {
  const User& user = client.session->user;
  const std::uint32_t coins_before = user.softCurrency();
  client.requests.applyTotals(answer);  // sets the balance

  const std::string& running_lesson = client.frame.tutorial;  // "" if there is none
  const bool has_next_lesson_begun = !running_lesson.empty() && running_lesson != id;
  if (has_next_lesson_begun) return on_close();  // the reward's box would cover that lesson
  const std::uint32_t reward = rewardIn(answer, coins_before, user.softCurrency());
  showLessonReward(client, reward, std::move(on_close));
}

void finalizeTutorial(Client& client, const std::string& id, int steps_done, std::function<void()> on_close) {
  forgetLessonPlace(client, id);
  User& user = client.session->user;
  if (user.tutorialStagePassed(id)) return on_close();
  user.tutorialStageComplete(id);
  if (id == TutorialStages::STAGE_COMPLEX) {
    client.track.CustomEvent(platform::Metric::TUTORIAL_COMPLEX_FINISHED);
    client.track.TutorialComplete();
  }

  // If the first attempt fails, this is called with null, and again when the server answers. The player
  // continues after the first call, and is rewarded later.
  const std::function<void()> close_once = onlyOnce(std::move(on_close));
  const auto on_answer = [&client, id, close_once](const RecordPtr& answer) {
    if (answer) {
      receiveLessonReward(client, id, *answer, close_once);
    } else {
      close_once();
    }
  };
  const Record params = {{"command", "finalize_tutorial"}, {"sku_id", id}, {"steps_done", steps_done}};
  client.requests.report("misc.commands", params, on_answer);
}

void skipLesson(Client& client, const std::string& id) {
  constexpr int skipped = -1;  // the server then gives no reward
  finalizeTutorial(client, id, /*steps_done=*/skipped);
}

}  // namespace lobby
