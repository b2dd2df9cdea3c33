// What players earn and spend by number. A new resource needs no more than its row in resources.cpp and its
// picture; `/addme NAME 5` in the console of a superuser then gives him some.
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
  std::string_view name;  // of rewards and gifts: "emeralds"
  const char* icon;       // its picture

  // Where its total stands
  const char* total_key;             // in answers: "hardcurrency"
  const char* free_key = total_key;  // in the player's record
  const char* paid_key = nullptr;    // there, too: what he has paid for, if that is counted apart
  struct Statistic {
    const char* name;
    std::uint32_t PlayerStats::*value;
  };
  std::optional<Statistic> earned = {};  // all that he ever got; none: nobody asks

  // Words
  core::Plural ru, en;      // after "You lack"
  core::Text caption = {};  // on the player's own page; none: other views show how much he has
  core::Text help = {};     // what it is for

  // Who hears of it
  bool notifies_client = true;  // his client, at once, when somebody gives him some
  bool in_analytics = true;     // the analytics, when he earns some

  bool isInInventory() const { return !caption.en.empty(); }
  std::string count(const core::Language& language, std::uint32_t amount) const {
    return language.trCount(static_cast<std::int32_t>(amount), ru, en);
  }
};

extern const std::span<const Resource> resources;
// By its name, or by the one that answers use for its total
const Resource* findResource(std::string_view name);  // null: there is none
const Resource& resourceOf(std::string_view name);    // there must be one

// The picture of a resource, or of something else that is won: a ResourceType. None for an unknown one
const char* resourceIcon(std::string_view type);

}  // namespace lobby
