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

// Returns the number of a request, which clients send as a text. Throws a Refusal if it is invalid.
static std::string requireRequestNumber(const Record& value) {
  const std::string number = toText(value);
  // The separator isn't allowed, since it joins the saved numbers.
  const bool hasSeparator = number.find(separator) != std::string::npos;
  const bool isValid = value.is_string() && number.size() <= longestNumber && !hasSeparator;
  rejectUnless(isValid, "invalid request number");
  return number;
}

// Whether the request with this number must not run any more
static bool isForbidden(const Player& player, const std::string& number) {
  const std::string numbers = toText(member(player.record, forbiddenRequests));  // such as "17;18"
  // With a separator at both ends, "7" isn't found in "17;18".
  const std::string separatedNumbers = separator + numbers + separator;
  const std::string separatedNumber = separator + number + separator;
  return separatedNumbers.find(separatedNumber) != std::string::npos;
}

// Makes sure that the request with this number doesn't run any more, even if it arrives later.
static void forbidRequest(Player& player, const std::string& number) {
  if (isForbidden(player, number)) return;
  std::string numbers = toText(member(player.record, forbiddenRequests));
  if (!numbers.empty()) numbers += separator;
  numbers += number;

  const auto separatorCount = static_cast<std::size_t>(std::ranges::count(numbers, separator));
  const std::size_t count = separatorCount + 1;
  if (count > mostNumbers) {  // removes the oldest number
    const std::size_t endOfOldest = numbers.find(separator);
    numbers.erase(0, endOfOldest + 1);
  }
  player.record[forbiddenRequests] = std::move(numbers);
}

// Returns the list of the last answers, which is empty for new players.
static Record& cachedAnswersOf(Player& player) {
  Record& answers = player.record["answers"];
  if (!answers.is_array()) answers = Record::array();
  return answers;
}

// Returns the end of the list if no answer to this request is cached.
static Record::iterator findAnswer(Record& answers, const std::string& number) {
  const auto hasNumber = [&](const Record& answer) { return answer.at(numberIndex) == number; };
  return std::ranges::find_if(answers, hasNumber);
}

// Adds an answer to the cache. If there are too many, the oldest one is removed. Its request is forbidden,
// since a repetition would run again without the cached answer.
static void cacheAnswer(Player& player, Record answer) {
  Record& answers = cachedAnswersOf(player);
  answers.push_back(std::move(answer));
  if (answers.size() <= mostAnswers) return;

  const std::string oldestNumber = toText(answers[0][numberIndex]);
  answers.erase(answers.begin());
  forbidRequest(player, oldestNumber);
}

// Called if the client has given up a request because no answer arrived. If the request has run nevertheless,
// some operations give back what the player has paid.
static void giveUpRequest(Game& game, Player& player, const std::string& number) {
  Record& answers = cachedAnswersOf(player);
  forbidRequest(player, number);  // it may still arrive, or be repeated
  const auto answer = findAnswer(answers, number);
  if (answer == answers.end()) return;  // the request hasn't run, or too long ago

  const OperationRow* operation = findOperation(toText(answer->at(operationIndex)));
  answers.erase(answer);
  if (operation && operation->compensate) operation->compensate(game, player, number);
}

// Called for the numbers of the requests that the client has given up.
static void giveUpRequests(Game& game, Player& player, const Record& numbers) {
  const bool isValid = numbers.is_array() && numbers.size() <= mostAnswers;
  rejectUnless(isValid, "invalid list of request numbers");
  for (const Record& value : numbers) {
    const std::string number = requireRequestNumber(value);
    giveUpRequest(game, player, number);
  }
}

// Runs an operation, and adds to its answer which daily quests have advanced.
static Record runWithQuestProgress(const OperationRow& operation, const Request& request) {
  Record answer = operation.run(request);
  request.player().quests.addProgress(answer);
  return answer;
}

// Called when the operation has run. Throws a CodedRefusal if the player has paid a different price than the
// client has shown. Clients send that price, such as {"coins": 200}, if their data may be outdated.
static void rejectOtherPrice(const Request& request) {
  const Record& expectedPrice = request["__price"];
  if (!expectedPrice.is_object()) return;
  for (const auto& [resource, paid] : request.player().spent) {
    const std::uint32_t expected = toUnsigned(member(expectedPrice, resource));
    answerErrorUnless(paid == expected, "other_price");
  }
}

// Runs an operation that is harmless and costs nothing, such as "clan: fetch".
static Record runWithoutCaching(const OperationRow& operation, const Request& request) {
  Record answer = operation.run(request);
  const bool isFree = request.player().spent.empty();
  ASSERT(isFree, operation.name);  // otherwise the player would pay for each repetition
  return answer;
}

// Returns the answer that the client should get if it repeats a request.
static Record answerToRepetition(const Player& player, const Record& cachedAnswer) {
  // In older records, the answer is null if the client has given up the request.
  rejectUnless(!cachedAnswer.is_null(), "the client has given up this request");
  Record answer = cachedAnswer;
  player.updateTotals(answer);  // such as the player's coins, which other requests may have changed since
  return answer;
}

Record answerOnce(const OperationRow& operation, const Request& request) {
  const Record& givenUp = request["given_up"];  // numbers of other requests
  if (!givenUp.is_null()) giveUpRequests(request.game, request.player(), givenUp);
  const bool isNumbered = !request.number().is_null();  // clients number requests that they may repeat
  if (!isNumbered) return runWithQuestProgress(operation, request);

  const std::string number = requireRequestNumber(request.number());
  Player& player = request.player();
  rejectUnless(!isForbidden(player, number), "the request has expired");
  if (operation.onRepeat == OnRepeat::runAgain) return runWithoutCaching(operation, request);

  Record& answers = cachedAnswersOf(player);
  const auto cached = findAnswer(answers, number);
  const bool hasRun = cached != answers.end();
  if (hasRun) return answerToRepetition(player, cached->at(answerIndex));

  Record answer = runWithQuestProgress(operation, request);
  rejectOtherPrice(request);  // The price is known only now. A rejection undoes the operation.
  cacheAnswer(player, {number, operation.name, answer});
  return answer;
}

}  // namespace server
