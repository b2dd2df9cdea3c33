#include "lobby/data/resource_owner.h"

#include <algorithm>
#include <limits>

#include "lobby/data/records.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/user_keys.h"
#include "runtime/log.h"

namespace lobby {

using runtime::member, runtime::Record;

// Returns the highest possible number if the sum is too large.
static std::uint32_t saturatingSum(std::uint32_t a, std::uint32_t b) {
  constexpr std::uint32_t largest = std::numeric_limits<std::uint32_t>::max();
  const bool is_too_large = a > largest - b;
  return is_too_large ? largest : a + b;
}

// Returns the resource's position in `resources`.
static std::size_t indexOf(std::string_view resource) {
  const Resource* kind = &resourceOf(resource);
  return static_cast<std::size_t>(kind - resources.data());
}

ResourceOwner::ResourceOwner(PlayerNews& news) : news_(&news), balances_(resources.size()) {}

// Reads how much the player has of each resource, and how much was ever earned.
void ResourceOwner::readResources(const Record& data, Faults& faults) {
  const Record& statistics = member(data, UserKey::STATS);
  for (const Resource& resource : resources) {
    faults.addIfThrows("user", [&] {
      Balance owned;
      owned.earned = unsignedIn(data, resource.free_key);  // "free" stands for: not bought with money
      if (resource.bought_key) owned.bought = unsignedIn(data, resource.bought_key);
      balances_[indexOf(resource.name)] = owned;
    });

    std::uint32_t* ever_earned = resource.earnedIn(stats);
    if (!ever_earned) continue;  // isn't counted for this resource
    faults.addIfThrows("user, stats", [&] { *ever_earned = unsignedIn(statistics, resource.earned->name); });
  }
}

std::uint32_t ResourceOwner::total(std::string_view resource) const {
  const Balance& owned = balances_[indexOf(resource)];
  return saturatingSum(owned.earned, owned.bought);
}

void ResourceOwner::increase(std::string_view resource, std::uint32_t amount) {
  const Resource& kind = resourceOf(resource);
  Balance& owned = balances_[indexOf(resource)];
  owned.earned = saturatingSum(owned.earned, amount);

  // The player's statistics count how much was ever earned of some resources.
  std::uint32_t* counter = kind.earnedIn(stats);  // points into `stats`; null for other resources
  if (counter) *counter = saturatingSum(*counter, amount);

  if (kind.in_analytics) news_->onEarned(std::string(kind.name), amount);  // reports the gain
}

void ResourceOwner::increasePaid(std::string_view resource, std::uint32_t amount) {
  Balance& owned = balances_[indexOf(resource)];
  owned.bought = saturatingSum(owned.bought, amount);
  has_bought_resources_ = true;
}

// Uses up what was earned before what was bought.
void ResourceOwner::decrease(std::string_view resource, std::uint32_t amount) {
  Balance& owned = balances_[indexOf(resource)];
  const std::uint32_t from_earned = std::min(owned.earned, amount);
  const std::uint32_t remainder = amount - from_earned;
  const std::uint32_t from_bought = std::min(owned.bought, remainder);
  owned.earned -= from_earned;
  owned.bought -= from_bought;
}

void ResourceOwner::adjust(std::string_view resource, std::uint32_t total) {
  const std::uint32_t old_total = this->total(resource);
  if (total > old_total) increase(resource, total - old_total);
  if (total < old_total) decrease(resource, old_total - total);
}

std::uint32_t ResourceOwner::getCurrency(std::uint32_t type) const {
  ASSERT(type < CurrencyType::resources.size(), std::to_string(type).c_str());
  const char* resource = CurrencyType::resources[type];
  return total(resource);
}

}  // namespace lobby
