// Copies values from a server's record into the members of an object. Each type lists its members and their
// names in the record in one table:
//
//   static constexpr core::Field<Clan> fields[] = {{"tag", &Clan::tag}, {"points", &Clan::points}};
//   core::readFields(clan, record, fields);
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>

#include "runtime/record.h"

namespace core {

// A member of `Target`, and the name of its value in the record. The member may have any of these types.
template <class Target>
struct Field {
  std::string_view name;
  std::variant<std::uint32_t Target::*, std::int32_t Target::*, double Target::*, bool Target::*,
               std::string Target::*, std::optional<std::string> Target::*>
      member;
};

// These convert a value to the type of the target, or throw an error that names the key.
void read(const runtime::Record& value, std::string_view key, std::uint32_t& target);
void read(const runtime::Record& value, std::string_view key, std::int32_t& target);
void read(const runtime::Record& value, std::string_view key, double& target);
void read(const runtime::Record& value, std::string_view key, bool& target);
void read(const runtime::Record& value, std::string_view key, std::string& target);
void read(const runtime::Record& value, std::string_view key, std::optional<std::string>& target);
// Null if the record doesn't have the key
const runtime::Record* find(const runtime::Record& record, std::string_view key);

// Sets the members that are in both the table and the record; all others stay unchanged.
template <class Target>
void readFields(Target& target, const runtime::Record& source,
                std::type_identity_t<std::span<const Field<Target>>> fields) {
  for (const Field<Target>& field : fields) {
    const runtime::Record* value = find(source, field.name);
    if (!value) continue;
    // `member` is a pointer such as &Clan::points. Its type determines which `read` is called.
    const auto readMember = [&](auto member) { read(*value, field.name, target.*member); };
    std::visit(readMember, field.member);
  }
}

}  // namespace core
