#include "lobby/people/personal_data.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText;

static std::optional<UserPersonalData> read(const Record& entry, bool only_names) {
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
  std::vector<std::size_t> unknown;  // indices of players who aren't cached
  for (std::size_t i = 0; i < qvuids.size(); ++i) {
    const auto known = personal_data_cache_.find(qvuids[i]);
    if (known != personal_data_cache_.end() &&
        (only_names || known->second.avatar_url != UserPersonalData::EMPTY)) {
      people[i] = known->second;
    } else {
      unknown.push_back(i);
    }
  }
  if (unknown.empty()) return on_result(people);
  Record asked = Record::array();
  for (const std::size_t place : unknown) asked.push_back(qvuids[place]);
  client_.requests.modalServerRequest(
      "users.fetch_personal_data", {{"qvuids", asked}, {"only_names", only_names}},
      [=, this, people = std::move(people),
       on_result = std::move(on_result)](const runtime::RecordPtr& answer) mutable {
        if (!answer) return on_result(std::nullopt);
        const Record& list = member(*answer, only_names ? "names" : "list");
        for (std::size_t i = 0; i < std::min(unknown.size(), list.size()); ++i) {
          const std::size_t place = unknown[i];
          people[place] = read(list[i], only_names);
          if (people[place]) personal_data_cache_[qvuids[place]] = *people[place];
        }
        on_result(people);
      });
}

}  // namespace lobby
