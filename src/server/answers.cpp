#include "server/answers.h"

#include <algorithm>
#include <nlohmann/json.hpp>

using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// The player's record contains the last answers, so that they survive a restart of the server: [request
// number, operation, answer], the oldest first. For older requests, and for those that the client has given
// up, it contains only the numbers, so that these requests never run again. The numbers are joined into one
// string, since a long list would slow down every access to the record.
static constexpr std::size_t mostAnswers = 20, mostNumbers = 300, longestNumber = 40;
static constexpr char between = ';';

static std::string numberIn(const Record& number) {
  const std::string text = toText(number);
  demand(number.is_string() && text.size() <= longestNumber && text.find(between) == text.npos,
         "invalid request number");
  return text;
}

static bool isOver(const Player& player, const std::string& number) {
  const std::string over = between + toText(member(player.record, "over")) + between;
  return over.find(between + number + between) != over.npos;
}

static void end(Player& player, const std::string& number) {
  if (isOver(player, number)) return;
  std::string over = toText(member(player.record, "over"));
  if (!over.empty()) over += between;
  over += number;
  if (static_cast<std::size_t>(std::ranges::count(over, between)) >= mostNumbers)
    over.erase(0, over.find(between) + 1);
  player.record["over"] = std::move(over);
}

static Record& answersTo(Player& player) {
  Record& answers = player.record["answers"];
  if (!answers.is_array()) answers = Record::array();
  return answers;
}

static Record::iterator find(Record& answers, const std::string& number) {
  return std::ranges::find_if(answers, [&](const Record& answer) { return answer.at(0) == number; });
}

static void keep(Player& player, Record answer) {
  Record& answers = answersTo(player);
  answers.push_back(std::move(answer));
  if (answers.size() <= mostAnswers) return;
  const std::string oldest = toText(answers[0][0]);
  answers.erase(answers.begin());
  end(player, oldest);
}

static void giveUp(Player& player, const Record& numbers) {
  demand(numbers.is_array() && numbers.size() <= mostAnswers, "invalid list of request numbers");
  for (const Record& given : numbers) {
    const std::string number = numberIn(given);
    Record& answers = answersTo(player);
    const auto known = find(answers, number);
    const OperationRow* done = known == answers.end() ? nullptr : findOperation(toText(known->at(1)));
    if (known != answers.end()) answers.erase(known);
    end(player, number);
    if (done && done->compensate) done->compensate(player, number);
  }
}

static Record answerTo(const OperationRow& operation, const Request& request) {
  Record answer = operation.run(request);
  request.player().addQuestProgress(answer);
  return answer;
}

Record answerOnce(const OperationRow& operation, const Request& request) {
  if (const Record& numbers = request["given_up"]; !numbers.is_null()) giveUp(request.player(), numbers);
  if (request["__once"].is_null()) return answerTo(operation, request);
  const std::string number = numberIn(request["__once"]);
  demand(!isOver(request.player(), number), "the request has expired");
  if (operation.onRepeat == OnRepeat::runAgain) {
    Record answer = operation.run(request);
    ASSERT(request.player().paid.empty(), operation.name);
    return answer;
  }
  Record& answers = answersTo(request.player());
  if (const auto known = find(answers, number); known != answers.end()) {
    Record answer = known->at(2);
    // In older records, the answer is null if the client has given up the request.
    demand(!answer.is_null(), "the client has given up this request");
    request.player().updateTotals(answer);
    return answer;
  }
  Record answer = answerTo(operation, request);
  if (const Record& price = request["__price"]; price.is_object()) {
    for (const auto& [resource, paid] : request.player().paid)
      expect(paid == toUnsigned(member(price, resource)), "other_price");
  }
  keep(request.player(), {number, operation.name, answer});
  return answer;
}

}  // namespace server
