#include "lobby/people/personal_data.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText;

// If only names were requested, `entry` is the name itself. Otherwise it is a record with short keys, such as
// {"N": "Ben", "A": URL of the picture, "L": "en", "G": false}.
static std::optional<UserPersonalData> readPerson(const Record& entry, bool only_names) {
  const Record& name = only_names ? entry : member(entry, "N");
  if (!name.is_string()) return std::nullopt;
  UserPersonalData person;
  if (name != "") person.name = toText(name);
  if (only_names) return person;
  person.avatar_url = toText(member(entry, "A"));
  person.lang = toText(member(entry, "L"));
  person.gender_woman = member(entry, "G") == true;
  return person;
}

void PersonalData::modalRequestPersonalData(
    const std::vector<std::string>& qvuids, bool only_names,
    std::function<void(const std::optional<People>& people)> on_result) {
  People people(qvuids.size());
  std::vector<std::size_t> missing;  // indices of players who have to be requested
  for (std::size_t i = 0; i < qvuids.size(); ++i) {
    const auto cached = personal_data_cache_.find(qvuids[i]);
    // Players whose names were requested alone are cached without a picture.
    const bool isCached = cached != personal_data_cache_.end() &&
                          (only_names || cached->second.avatar_url != UserPersonalData::EMPTY);
    if (isCached) {
      people[i] = cached->second;
    } else {
      missing.push_back(i);
    }
  }
  if (missing.empty()) return on_result(people);

  Record missing_qvuids = Record::array();
  for (const std::size_t index : missing) missing_qvuids.push_back(qvuids[index]);
  client_.requests.modalServerRequest(
      "users.fetch_personal_data", {{"qvuids", missing_qvuids}, {"only_names", only_names}},
      [=, this, people = std::move(people),
       on_result = std::move(on_result)](const runtime::RecordPtr& answer) mutable {
        if (!answer) return on_result(std::nullopt);
        const Record& entries = member(*answer, only_names ? "names" : "list");
        for (std::size_t i = 0; i < std::min(missing.size(), entries.size()); ++i) {
          const std::size_t index = missing[i];
          people[index] = readPerson(entries[i], only_names);
          if (people[index]) personal_data_cache_[qvuids[index]] = *people[index];
        }
        on_result(people);
      });
}

}  // namespace lobby
