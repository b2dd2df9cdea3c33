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
static constexpr char expiredRequests[] = "over";  // the record's field with these numbers

// Positions in the record of a cached answer
static constexpr std::size_t numberIndex = 0, operationIndex = 1, answerIndex = 2;

static std::string requireRequestNumber(const Record& value) {
  const std::string number = toText(value);
  rejectUnless(value.is_string() && number.size() <= longestNumber && number.find(separator) == number.npos,
               "invalid request number");
  return number;
}

// Whether the request with this number must not run any more
static bool hasExpired(const Player& player, const std::string& number) {
  const std::string expired = separator + toText(member(player.record, expiredRequests)) + separator;
  return expired.find(separator + number + separator) != expired.npos;
}

static void expireRequest(Player& player, const std::string& number) {
  if (hasExpired(player, number)) return;
  std::string expired = toText(member(player.record, expiredRequests));
  if (!expired.empty()) expired += separator;
  expired += number;

  const auto count = static_cast<std::size_t>(std::ranges::count(expired, separator)) + 1;
  if (count > mostNumbers) expired.erase(0, expired.find(separator) + 1);  // the oldest number
  player.record[expiredRequests] = std::move(expired);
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
  expireRequest(player, oldestNumber);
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
    expireRequest(player, number);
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

// Runs an operation that is safe to repeat. It must be free, since the player would pay for each repetition.
static Record runRepeatable(const OperationRow& operation, const Request& request) {
  Record answer = operation.run(request);
  ASSERT(request.player().spent.empty(), operation.name);
  return answer;
}

Record answerOnce(const OperationRow& operation, const Request& request) {
  if (const Record& numbers = request["given_up"]; !numbers.is_null()) {
    giveUpRequests(request.player(), numbers);
  }
  if (request["__once"].is_null()) return runWithQuestProgress(operation, request);

  const std::string number = requireRequestNumber(request["__once"]);
  rejectUnless(!hasExpired(request.player(), number), "the request has expired");
  if (operation.onRepeat == OnRepeat::runAgain) return runRepeatable(operation, request);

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
