#include "lobby/people/personal_data.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText;

// If only names were requested, `entry` is the name itself. Otherwise it is a record with short keys, such as
// {"N": "Ben", "A": URL of the picture, "L": "en", "G": false}. Returns nothing if the player is unknown.
static std::optional<UserPersonalData> readPerson(const Record& entry, bool only_names) {
  const Record& name = only_names ? entry : member(entry, "N");
  if (!name.is_string()) return std::nullopt;
  UserPersonalData person;
  if (name != "") person.name = toText(name);  // otherwise it stays "?"
  if (only_names) return person;

  person.avatar_url = toText(member(entry, "A"));
  person.lang = toText(member(entry, "L"));
  person.gender_woman = member(entry, "G") == true;
  return person;
}

// Returns null if the player has to be requested.
const UserPersonalData* PersonalData::cachedPerson(const std::string& qvuid, bool only_names) const {
  const auto found = personal_data_cache_.find(qvuid);
  if (found == personal_data_cache_.end()) return nullptr;
  const UserPersonalData& person = found->second;
  // Players whose names were requested alone are cached without a picture.
  const bool has_picture = person.avatar_url != UserPersonalData::EMPTY;
  if (!only_names && !has_picture) return nullptr;
  return &person;
}

void PersonalData::modalRequestPersonalData(
    const std::vector<std::string>& qvuids, bool only_names,
    std::function<void(const std::optional<People>& people)> on_result) {
  // Players who aren't cached are requested. Their places in the result stay empty until the answer arrives.
  People cached_people(qvuids.size());
  std::vector<std::size_t> empty_places;
  Record missing_qvuids = Record::array();
  for (std::size_t i = 0; i < qvuids.size(); ++i) {
    const UserPersonalData* person = cachedPerson(qvuids[i], only_names);
    if (person) {
      cached_people[i] = *person;
    } else {
      empty_places.push_back(i);
      missing_qvuids.push_back(qvuids[i]);
    }
  }
  if (empty_places.empty()) return on_result(cached_people);

  const auto on_answer = [this, qvuids, only_names, on_result, cached_people,
                          empty_places](const runtime::RecordPtr& answer) {
    if (!answer) return on_result(std::nullopt);
    People people = cached_people;
    // The server answers in the order of the request, so the first entry belongs to the first empty place.
    const Record& entries = member(*answer, only_names ? "names" : "list");
    const std::size_t count = std::min(empty_places.size(), entries.size());
    for (std::size_t i = 0; i < count; ++i) {
      const std::size_t place = empty_places[i];
      people[place] = readPerson(entries[i], only_names);
      if (people[place]) personal_data_cache_[qvuids[place]] = *people[place];
    }
    on_result(people);
  };
  client_.requests.modalServerRequest("users.fetch_personal_data",
                                      {{"qvuids", missing_qvuids}, {"only_names", only_names}}, on_answer);
}

}  // namespace lobby
