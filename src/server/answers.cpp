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
static constexpr char separator = ';';
static constexpr char forbiddenRequests[] = "over";  // the record's field with their numbers

// Positions in the record of a cached answer
static constexpr std::size_t numberIndex = 0, operationIndex = 1, answerIndex = 2;

static std::string requireRequestNumber(const Record& value) {
  const std::string number = toText(value);
  rejectUnless(value.is_string() && number.size() <= longestNumber && number.find(separator) == number.npos,
               "invalid request number");
  return number;
}

// Whether the request with this number must not run any more
static bool isForbidden(const Player& player, const std::string& number) {
  const std::string forbidden = separator + toText(member(player.record, forbiddenRequests)) + separator;
  return forbidden.find(separator + number + separator) != forbidden.npos;
}

// Makes sure that the request with this number doesn't run any more, even if it arrives later.
static void forbidRequest(Player& player, const std::string& number) {
  if (isForbidden(player, number)) return;
  std::string forbidden = toText(member(player.record, forbiddenRequests));
  if (!forbidden.empty()) forbidden += separator;
  forbidden += number;

  const auto count = static_cast<std::size_t>(std::ranges::count(forbidden, separator)) + 1;
  if (count > mostNumbers) forbidden.erase(0, forbidden.find(separator) + 1);  // the oldest number
  player.record[forbiddenRequests] = std::move(forbidden);
}

static Record& cachedAnswersOf(Player& player) {
  Record& answers = player.record["answers"];
  if (!answers.is_array()) answers = Record::array();
  return answers;
}

static Record::iterator findAnswer(Record& answers, const std::string& number) {
  return std::ranges::find_if(answers,
                              [&](const Record& answer) { return answer.at(numberIndex) == number; });
}

static void cacheAnswer(Player& player, Record answer) {
  Record& answers = cachedAnswersOf(player);
  answers.push_back(std::move(answer));
  if (answers.size() <= mostAnswers) return;
  const std::string oldestNumber = toText(answers[0][numberIndex]);
  answers.erase(answers.begin());
  forbidRequest(player, oldestNumber);
}

// Called with the numbers of requests that the client has given up. If one has run nevertheless, the player
// may be compensated.
static void giveUpRequests(Player& player, const Record& numbers) {
  rejectUnless(numbers.is_array() && numbers.size() <= mostAnswers, "invalid list of request numbers");
  for (const Record& value : numbers) {
    const std::string number = requireRequestNumber(value);
    Record& answers = cachedAnswersOf(player);
    const OperationRow* completedOperation = nullptr;
    if (const auto answer = findAnswer(answers, number); answer != answers.end()) {
      completedOperation = findOperation(toText(answer->at(operationIndex)));
      answers.erase(answer);
    }
    forbidRequest(player, number);  // it may still arrive, or be repeated
    if (completedOperation && completedOperation->compensate) completedOperation->compensate(player, number);
  }
}

static Record runWithQuestProgress(const OperationRow& operation, const Request& request) {
  Record answer = operation.run(request);
  request.player().addQuestProgress(answer);
  return answer;
}

static void rejectOtherPrice(const Request& request) {
  const Record& expectedPrice = request["__price"];
  if (!expectedPrice.is_object()) return;
  for (const auto& [resource, paid] : request.player().spent) {
    answerErrorUnless(paid == toUnsigned(member(expectedPrice, resource)), "other_price");
  }
}

Record answerOnce(const OperationRow& operation, const Request& request) {
  const Record& givenUp = request["given_up"];  // numbers of other requests
  if (!givenUp.is_null()) giveUpRequests(request.player(), givenUp);
  if (request.number().is_null()) return runWithQuestProgress(operation, request);

  const std::string number = requireRequestNumber(request.number());
  rejectUnless(!isForbidden(request.player(), number), "the request has expired");
  if (operation.onRepeat == OnRepeat::runAgain) {  // such as "clan: fetch", which needs no cached answer
    Record answer = operation.run(request);
    ASSERT(request.player().spent.empty(), operation.name);  // the player would pay for each repetition
    return answer;
  }

  Record& answers = cachedAnswersOf(request.player());
  if (const auto cached = findAnswer(answers, number); cached != answers.end()) {
    Record answer = cached->at(answerIndex);
    // In older records, the answer is null if the client has given up the request.
    rejectUnless(!answer.is_null(), "the client has given up this request");
    request.player().updateTotals(answer);
    return answer;
  }

  Record answer = runWithQuestProgress(operation, request);
  rejectOtherPrice(request);  // The price is known only now. A rejection undoes the operation.
  cacheAnswer(request.player(), {number, operation.name, answer});
  return answer;
}

}  // namespace server
