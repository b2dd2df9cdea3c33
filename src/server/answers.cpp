#include "server/answers.h"

#include <algorithm>
#include <nlohmann/json.hpp>

using runtime::member, runtime::Record, runtime::toText;

namespace server {

// They lie in the player's record, so that they outlast the server: [number, operation, answer], the oldest
// first. Without an answer it was given up.
static constexpr std::size_t mostAnswers = 20, longestNumber = 40;

static std::string numberIn(const Record& number) {
  demand(number.is_string() && toText(number).size() <= longestNumber, "no number");
  return toText(number);
}

static Record& answersTo(Player& player) {
  Record& answers = player.record["answers"];
  if (!answers.is_array()) answers = Record::array();
  return answers;
}

static Record* find(Player& player, const std::string& number) {
  Record& answers = answersTo(player);
  const auto known =
      std::ranges::find_if(answers, [&](const Record& answer) { return answer.at(0) == number; });
  return known == answers.end() ? nullptr : &*known;
}

static void keep(Player& player, Record answer) {
  Record& answers = answersTo(player);
  answers.push_back(std::move(answer));
  if (answers.size() > mostAnswers) answers.erase(answers.begin());
}

static void giveUp(Player& player, const Record& numbers) {
  demand(numbers.is_array() && numbers.size() <= mostAnswers, "no numbers");
  for (const Record& given : numbers) {
    const std::string number = numberIn(given);
    Record* known = find(player, number);
    if (!known) {
      keep(player, {number, "", nullptr});
      continue;
    }
    const bool wasDone = !known->at(2).is_null();
    (*known)[2] = nullptr;
    const OperationRow* operation = wasDone ? findOperation(toText(known->at(1))) : nullptr;
    if (operation && operation->unheard) operation->unheard(player);
  }
}

Record answerOnce(const OperationRow& operation, const Request& request) {
  if (const Record& numbers = request["given_up"]; !numbers.is_null()) giveUp(request.player(), numbers);
  if (request["__once"].is_null() || operation.repeated == Repeated::anew) return operation.run(request);
  const std::string number = numberIn(request["__once"]);
  if (const Record* known = find(request.player(), number)) {
    Record answer = known->at(2);
    demand(!answer.is_null(), "given up");
    request.player().updateTotals(answer);
    return answer;
  }
  Record answer = operation.run(request);
  keep(request.player(), {number, operation.name, answer});
  return answer;
}

}  // namespace server
