/*
 * Reads the server's answer about a finished duel and its offers for arena duels. Plain values of
 * a result are copied by a table of keys and members, while those that need a conversion or a
 * condition are read one by one afterwards. An offer has no keys, so the position of each value
 * decides its meaning.
 */
#include "lobby/data/duel_results.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/fields.h"
#include "lobby/data/records.h"
#include "lobby/rules/enums.h"

namespace lobby {

using runtime::member;

// Some keys differ from their members: "new_rating_elo" fills `new_mmr`.
static constexpr core::Field<DuelResults> result_fields[] = {
    {"ranked", &DuelResults::ranked},
    {"rating_gain", &DuelResults::rating_gain},
    {"softcurrency_gain", &DuelResults::softcurrency_gain},
    {"vip_used", &DuelResults::vip_used},
    {"first_victory_emeralds", &DuelResults::first_victory_emeralds},
    {"fights_too_often", &DuelResults::fights_too_often},
    {"new_rating_elo", &DuelResults::new_mmr},
    {"rating_elo_gain", &DuelResults::mmr_gain},
    {"duration", &DuelResults::duration_sec},
    {"total_turns", &DuelResults::total_turns},
    {"opponent_name", &DuelResults::opponent_name},
    {"opponent_rating", &DuelResults::opponent_rating},
};

DuelResults::DuelResults(const runtime::Record& answer) {
  core::readFields<DuelResults>(*this, answer, result_fields);
  // Only a real boolean counts; the number 1 gives false.
  arena = member(answer, "arena") == true;
  special_cards_used = listIn(answer, "special_cards_used");

  const std::string code = runtime::toText(member(answer, "result"));  // such as "P1_VICTORY"
  const std::uint32_t my_index = runtime::toUnsigned(member(answer, "my_index"));
  result = DuelResultType::fromServer(code, my_index);

  const auto add_bonus = [&](const char* resource, const char* key) {
    // Read as signed, so that a negative amount is dropped here instead of wrapping around in the
    // unsigned list. Zero is left out too.
    const std::int32_t amount = runtime::toInteger(member(answer, key));
    if (amount > 0) bonuses.emplace_back(resource, amount);
  };
  add_bonus(ResourceType::COINS, "bonus_softcurrency");
  add_bonus(ResourceType::EMERALDS, "bonus_hardcurrency");
  add_bonus(ResourceType::CATALYSTS, "bonus_catalysts");
  add_bonus(ResourceType::SCROLLS, "bonus_scrolls");
}

ArenaOffer::ArenaOffer(const runtime::Record& raw) {
  // Checked before any access, since indexing a constant JSON array past its end is undefined.
  // Five values throw; a seventh is ignored.
  const bool is_complete = raw.is_array() && raw.size() >= 6;
  if (!is_complete) throw std::runtime_error("arena offer: not a list of six values");
  core::read(raw[0], "arena offer, qvuid", qvuid);
  core::read(raw[1], "arena offer, name", name);
  core::read(raw[2], "arena offer, rating", rating);
  core::read(raw[3], "arena offer, mmr", mmr);
  core::read(raw[4], "arena offer, bet", bet);
  core::read(raw[5], "arena offer, key_lock", key_lock);
}

}  // namespace lobby
