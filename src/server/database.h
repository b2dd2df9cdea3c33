// What the server remembers: players, their mail, duels, payments, the chat; each a record by its id.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "runtime/record.h"

struct sqlite3;

namespace server {

class Database {
 public:
  // ":memory:" lasts as long as this object. A damaged file throws std::runtime_error with its name.
  explicit Database(const std::string& file);

  enum class Table { players, duels, payments, mailboxes, chats, state };
  std::optional<runtime::Record> find(Table table, const std::string& id);
  // Some of those with such a rating, others each time
  std::vector<std::string> playersRated(std::uint32_t least, std::uint32_t most, std::size_t amount);
  void save(Table table, const std::string& id, const runtime::Record& record);

  void change(const std::function<void()>& changes);  // all of them, or after an exception none
  void durably(const std::function<void()>& change);  // what it changes outlasts a power cut, too

 private:
  std::string run(const std::string& command);  // gives what it says, if anything

  const std::string file_;
  std::shared_ptr<sqlite3> connection_;
};

}  // namespace server
