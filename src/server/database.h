// What the server remembers: players, clans and their wars, mail, duels, payments, the chat; each a record by
// its id.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "runtime/record.h"

struct sqlite3;
struct sqlite3_stmt;

namespace server {

class Database {
 public:
  // ":memory:" lasts as long as this object. A damaged file throws std::runtime_error with its name.
  explicit Database(const std::string& file);

  enum class Table { players, duels, payments, mailboxes, chats, state, clans, wars };
  std::optional<runtime::Record> find(Table table, const std::string& id);
  // Only these of its values, by names joined with points; null is what it doesn't have. Much quicker than
  // all
  runtime::Record values(Table table, const std::string& id, std::span<const char* const> paths);
  std::vector<std::string> having(Table table, const std::string& path);  // all records with that value
  bool isEmpty(Table table);
  // Some of those with such a rating, others each time
  std::vector<std::string> playersRated(std::uint32_t least, std::uint32_t most, std::size_t amount);
  std::vector<std::string> clansWithRoom(std::size_t amount);                    // others each time
  void save(Table table, const std::string& id, const runtime::Record& record);  // unless it is there already
  void remove(Table table, const std::string& id);

  // Lists of who has the most of something, also among very many
  struct Score {
    std::string id, name;
    std::uint32_t value;
  };
  void setScore(const std::string& list, const Score& score);
  void addScore(const std::string& list, const Score& score);  // to what he has
  void forgetScores(const std::string& list);
  void forgetScoresOf(const std::string& id);
  std::vector<Score> bestScores(const std::string& list, std::size_t amount);  // without zeros

  void change(const std::function<void()>& changes);  // all of them, or after an exception none
  void durably(const std::function<void()>& change);  // what it changes outlasts a power cut, too

 private:
  std::string run(const std::string& command,
                  const std::vector<std::string>& values = {});  // gives what it says
  void saveScore(const std::string& list, const Score& score, const char* value);
  std::vector<std::string> list(const std::string& command);

  const runtime::Record& remember(Table table, const std::string& id, std::string text,
                                  runtime::Record record);
  void forget();

  const std::string file_;
  std::shared_ptr<sqlite3> connection_;
  std::map<std::string, std::shared_ptr<sqlite3_stmt>> prepared_;  // commands
  struct Known {
    std::string text;
    runtime::Record record;
  };
  std::map<std::pair<Table, std::string>, Known> known_;  // records as they lie in the file
  std::size_t knownBytes_ = 0;
  std::string version_;  // of the file, as far as others have written it
};

}  // namespace server
