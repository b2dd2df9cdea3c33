#include "lobby/requests/decisions.h"

#include <utility>

namespace lobby {

Decisions::Decisions(const runtime::Clock& clock, SessionRenewal& renewal, std::function<void()> save)
    : clock_(clock), renewal_(renewal), save_(std::move(save)) {}

NumberedRequest Decisions::begin(NumberedRequest decision) {
  const bool is_repeated = unanswered_ && decision.hasSameContent(*unanswered_);
  if (is_repeated) {
    last_decided_at_ = clock_.unixTime();
    return *unanswered_;
  }
  cancel();         // the previous decision
  return decision;  // stored by `markSent`
}

void Decisions::markSent(const NumberedRequest& decision) {
  const bool is_sent_again = unanswered_ && unanswered_->number == decision.number;
  if (is_sent_again) return;
  unanswered_ = decision;
  last_decided_at_ = clock_.unixTime();
  renewals_when_sent_ = renewal_.renewals();
  save_();
}

void Decisions::markAnswered() {
  if (!unanswered_) return;
  last_answered_ = unanswered_->number;  // for `markBattleStarted`
  unanswered_.reset();
  save_();
  // If the session was renewed after the decision was sent, it may already include the gains that the
  // answer's callback is about to add. Then it is renewed once more.
  const bool was_session_renewed = renewal_.renewals() != renewals_when_sent_;
  if (was_session_renewed) renewal_.request();
}

void Decisions::cancel() {
  if (!unanswered_) return;
  given_up_.push_back(unanswered_->number);
  unanswered_.reset();
  renewal_.request();  // since the server may have executed it already
}

void Decisions::cancelIfOld() {
  constexpr double max_age = 60000;  // milliseconds, like Unix time
  const bool is_old = clock_.unixTime() > last_decided_at_ + max_age;
  if (is_old) cancel();
}

void Decisions::markBattleStarted() {
  battle_payment_ = last_answered_;
  save_();
}

void Decisions::markBattleEnded() {
  if (battle_payment_.empty()) return;
  battle_payment_.clear();
  save_();
}

void Decisions::forgetGivenUp(std::ptrdiff_t count) {
  given_up_.erase(given_up_.begin(), given_up_.begin() + count);
  save_();
}

std::vector<std::string> Decisions::numbersToStore() const {
  std::vector<std::string> numbers = given_up_;
  if (unanswered_) numbers.push_back(unanswered_->number);
  if (!battle_payment_.empty()) numbers.push_back(battle_payment_);
  return numbers;
}

void Decisions::restore(const std::vector<std::string>& stored_numbers) {
  given_up_ = stored_numbers;
  // The server accepts only 20 numbers in one request, so the oldest ones are dropped.
  constexpr std::size_t max_numbers = 20;
  if (given_up_.size() > max_numbers) given_up_.erase(given_up_.begin(), given_up_.end() - max_numbers);
  if (!given_up_.empty()) renewal_.request();  // the renewal sends them to the server
}

void Decisions::clear() {
  unanswered_.reset();
  last_answered_.clear();
  battle_payment_.clear();
  given_up_.clear();
}

}  // namespace lobby
