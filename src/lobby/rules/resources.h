// Resources that players earn and spend, each with an amount. A new one only needs a row in resources.cpp and
// a picture; superusers can then give themselves some with `/addme NAME 5` in the console.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "core/language.h"
#include "lobby/rules/player_records.h"

namespace lobby {

struct Resource {
  std::string_view name;  // as used in rewards and gifts: "emeralds"
  const char* icon;

  // Keys of the player's balance
  const char* total_key;             // for the total, in the server's answers: "hardcurrency"
  const char* free_key = total_key;  // for the part that wasn't bought, in the player's record
  const char* bought_key = nullptr;  // the same for the part bought with money; null if there is none
  struct Statistic {
    const char* name;
    std::uint32_t PlayerStats::*value;  // such as &PlayerStats::runes_earned
  };
  std::optional<Statistic> earned = {};  // the total ever earned; not set if it isn't counted

  // Texts
  core::Plural ru, en;      // the forms that follow "You lack"
  core::Text caption = {};  // on the player info screen; empty if other views show the amount
  core::Text help = {};     // what it is for

  // Notifications
  bool notifies_client = true;  // the client is notified at once if a friend or superuser changes the amount
  bool in_analytics = true;     // gains are reported to analytics

  // Returns the address of a statistic such as `stats.runes_earned`. Null if the total isn't counted
  std::uint32_t* earnedIn(PlayerStats& stats) const { return earned ? &(stats.*earned->value) : nullptr; }
  bool isInInventory() const { return !caption.en.empty(); }  // whether the player info screen shows it
  // The amount in words, such as "5 runes"
  std::string count(const core::Language& language, std::uint32_t amount) const {
    return language.trCount(static_cast<std::int32_t>(amount), ru, en);
  }
};

extern const std::span<const Resource> resources;
// These find a resource by its `name` or its `total_key`, since records and messages contain both. No
// resource's name is the key of another one.
const Resource* findResource(std::string_view name_or_key);  // null if unknown
const Resource& resourceOf(std::string_view name_or_key);    // throws if unknown

// The picture of a ResourceType. Null if the type is unknown
const char* resourceIcon(std::string_view type);

}  // namespace lobby
