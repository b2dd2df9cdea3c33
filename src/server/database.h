// What the server remembers: players, clans and their wars, mail, duels, payments, the chat; each a record by
// its id.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "runtime/record.h"

struct sqlite3;
struct sqlite3_stmt;

namespace server {

class Database {
 public:
  // ":memory:" lasts as long as this object. A damaged file throws std::runtime_error with its name. What
  // takes long is said before it begins.
  explicit Database(
      const std::string& file, const std::function<void(const std::string& line)>& say = [](const auto&) {});

  // Another program holds the file, or the disk is full. Nothing has changed, and later it may go well. How
  // long to wait before is for the owner to say: nobody else is served meanwhile.
  struct Busy : std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  void setBusyTimeout(int milliseconds);

  std::size_t cacheSize =
      4 << 20;  // for records; in bytes of their text, of which they take ten times as much

  enum class Table { players, duels, payments, mailboxes, chats, state, clans, wars, runningDuels };
  std::optional<runtime::Record> find(Table table, const std::string& id);
  // Only these of its values, by names joined with points; null is what it doesn't have. Much quicker than
  // all
  runtime::Record values(Table table, const std::string& id, std::span<const char* const> paths);
  std::vector<std::string> having(Table table, const std::string& path);  // all records with that value
  // Those that follow an id, each record once before they begin again; "" begins
  std::vector<std::string> next(Table table, const std::string& id, std::size_t amount);
  bool mentions(Table table, const std::string& id, const std::string& word);  // anywhere in that record
  std::vector<std::string> placesOfKnown(Table table, const std::vector<std::string>& ids);  // in that list
  bool isEmpty(Table table);
  std::uint64_t size(Table table, const std::string& id = "");  // of its text; of all records, which it reads
  std::vector<std::string> oldestDuels(std::size_t amount);     // those against the computer come first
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
  std::vector<std::string> list(const std::string& command, const std::vector<std::string>& values = {});
  void migrate(int form);
  void saveScore(const std::string& list, const Score& score, const char* value);

  // Records are kept as they were read or written last: to parse them costs more than all else.
  using Key = std::pair<Table, std::string>;
  struct Known {
    Key key;
    runtime::Record record;
    std::size_t bytes;
  };
  Known* recall(const Key& key);
  void remember(const Key& key, const runtime::Record& record, std::size_t bytes);
  void resize(Known& known, std::size_t bytes);
  void forget(const Key& key);
  void forgetAll();

  const std::string file_;
  std::shared_ptr<sqlite3> connection_;
  std::map<std::string, std::shared_ptr<sqlite3_stmt>> prepared_;  // commands
  std::list<Known> known_;                                         // who was asked for last comes first
  std::map<Key, std::list<Known>::iterator> places_;
  std::size_t knownBytes_ = 0;
  std::vector<Key> written_;  // by the change that is under way
  std::string version_;       // of the file, as far as others have written it
};

}  // namespace server
