// What happens when a lesson has been completed or skipped: the server marks it as passed, and the player
// gets the reward.
#pragma once

#include <functional>
#include <string>

namespace lobby {

class Client;

// Marks a lesson as passed and shows its reward, which grows with `steps_done`. A lesson that was passed
// before brings no second reward.
void finalizeTutorial(
    Client& client, const std::string& id, int steps_done, std::function<void()> on_close = [] {});
void skipLesson(Client& client, const std::string& id);  // marks it as passed, without a reward

// Prevents the next start from continuing this lesson.
void forgetLessonPlace(Client& client, const std::string& id);

}  // namespace lobby
