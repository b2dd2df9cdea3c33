// The server's database: players, clans and their wars, mail, duels, payments, the chat; each is a JSON
// record with an id.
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
  // ":memory:" lasts as long as this object. Throws std::runtime_error with the file's name if it is damaged.
  // `say` gets messages before steps that take long.
  explicit Database(
      const std::string& file, const std::function<void(const std::string& line)>& say = [](const auto&) {});

  // Another program has locked the file, or the disk is full. Nothing has changed, and a retry may succeed.
  // `setBusyTimeout` sets how long to wait for a lock; all other requests wait meanwhile.
  struct Busy : std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  void setBusyTimeout(int milliseconds);

  // Bytes of JSON text of all cached records, which take ten times as much memory
  std::size_t cacheSize = 4 << 20;

  enum class Table { players, duels, payments, mailboxes, chats, state, clans, wars, runningDuels };
  std::optional<runtime::Record> find(Table table, const std::string& id);
  // Only these values of a record, by paths such as `user.rating`; null where it has none. Much faster than
  // the whole record
  runtime::Record values(Table table, const std::string& id, std::span<const char* const> paths);
  std::vector<std::string> having(Table table, const std::string& path);  // ids of records with this value
  // The next ids after this one, in alphabetical order; "" begins with the first
  std::vector<std::string> next(Table table, const std::string& id, std::size_t amount);
  bool mentions(Table table, const std::string& id, const std::string& word);  // anywhere in that record
  // Indexes of existing ids in this list
  std::vector<std::string> placesOfKnown(Table table, const std::vector<std::string>& ids);
  bool isEmpty(Table table);
  // Bytes of the record's text; without an id those of all records, which is slow
  std::uint64_t size(Table table, const std::string& id = "");
  std::vector<std::string> oldestDuels(std::size_t amount);  // only those against bots, if there are any
  // A random choice of players with such a rating
  std::vector<std::string> playersRated(std::uint32_t least, std::uint32_t most, std::size_t amount);
  std::vector<std::string> clansWithRoom(std::size_t amount);                    // a random choice
  void save(Table table, const std::string& id, const runtime::Record& record);  // unless it is unchanged
  void remove(Table table, const std::string& id);

  // Rankings, which are fast even with very many players
  struct Score {
    std::string id, name;
    std::uint32_t value;
  };
  void setScore(const std::string& list, const Score& score);
  void addScore(const std::string& list, const Score& score);  // adds to the current value
  void forgetScores(const std::string& list);
  void forgetScoresOf(const std::string& id);
  std::vector<Score> bestScores(const std::string& list, std::size_t amount);  // without zeros

  void change(const std::function<void()>& changes);  // a transaction: an exception undoes all changes
  void durably(const std::function<void()>& change);  // waits for the disk, to survive a power failure

 private:
  std::string run(const std::string& command,
                  const std::vector<std::string>& values = {});  // returns the result's first value
  std::vector<std::string> list(const std::string& command, const std::vector<std::string>& values = {});
  void migrate(int form);
  void saveScore(const std::string& list, const Score& score, const char* value);

  // A cache of parsed records, since parsing costs more than everything else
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
  std::map<std::string, std::shared_ptr<sqlite3_stmt>> prepared_;  // by their SQL
  std::list<Known> known_;                                         // the most recently used first
  std::map<Key, std::list<Known>::iterator> places_;
  std::size_t knownBytes_ = 0;
  std::vector<Key> written_;  // in the current transaction
  std::string version_;       // changes when another program writes to the file
};

}  // namespace server
