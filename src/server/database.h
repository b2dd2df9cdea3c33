// The server's database: players, clans and their wars, mail, duels, payments, the chat; each is a JSON
// record with an id.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "server/record_cache.h"

struct sqlite3;
struct sqlite3_stmt;

namespace server {

// Returns a list of the values at these paths of a record, such as `user.rating`; null where it has no value.
runtime::Record valuesAt(std::span<const char* const> paths, const runtime::Record& record);

class Database {
 public:
  // The file ":memory:" stands for a database in memory, which lasts as long as this object. Throws
  // std::runtime_error with the file's name if it is damaged. `say` is called with a message before a large
  // file is checked, and if the file is new or contains no tables.
  explicit Database(
      const std::string& file, const std::function<void(const std::string& line)>& say = [](const auto&) {});

  // Thrown if another program has locked the file, or the disk is full. Nothing has changed, and a retry may
  // succeed. `setBusyTimeout` sets how long to wait for a lock; all other requests wait meanwhile.
  struct Busy : std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  void setBusyTimeout(int milliseconds);

  // Sets how much of the records' JSON text is cached, in bytes.
  void setCacheSize(std::size_t bytes) { cache_.setLimit(bytes); }

  enum class Table { players, duels, payments, mailboxes, chats, state, clans, wars, runningDuels };
  std::optional<runtime::Record> find(Table table, const std::string& id);  // not set if there is none
  // Like `valuesAt`, but much faster than loading the whole record. Returns only nulls if there is no record.
  runtime::Record values(Table table, const std::string& id, std::span<const char* const> paths);
  // Returns the ids of all records that have a value at this path.
  std::vector<std::string> idsWithValue(Table table, const std::string& path);
  // The next ids after this one, in alphabetical order; "" begins with the first
  std::vector<std::string> idsAfter(Table table, const std::string& id, std::size_t amount);
  // Whether the word is anywhere in the text of the record
  bool mentions(Table table, const std::string& id, const std::string& word);
  // Returns the indexes of those ids in the list that exist in the table.
  std::vector<std::string> indexesOfExisting(Table table, const std::vector<std::string>& ids);
  bool isEmpty(Table table);
  // Size of a record's text in characters, or of all records if `id` is "", which is slow to compute
  std::uint64_t size(Table table, const std::string& id = "");
  // Returns the oldest duels against bots. If there are none, returns the oldest duels between players.
  std::vector<std::string> oldestDuels(std::size_t amount);
  // A random choice of players whose rating is from `least` to `most`
  std::vector<std::string> playersRated(std::uint32_t least, std::uint32_t most, std::size_t amount);
  std::vector<std::string> clansWithRoom(std::size_t amount);  // a random choice
  // Adds or replaces a record. Does nothing if the cache shows that it is unchanged.
  void save(Table table, const std::string& id, const runtime::Record& record);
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
  std::vector<Score> bestScores(const std::string& list, std::size_t amount);  // omits scores of 0

  // Makes the changes in a transaction: if `changes` throws, everything is undone.
  void runTransaction(const std::function<void()>& changes);
  // Calls `change`, whose transactions wait until the disk has saved them, to survive a power failure.
  void durably(const std::function<void()>& change);
  // Asks the system to begin writing the latest transactions to the disk, and doesn't wait for it. Otherwise
  // it may begin after half a minute, and a power failure would undo them.
  void beginWritingToDisk() const;

 private:
  std::string run(const std::string& command,
                  const std::vector<std::string>& values = {});  // returns the result's first value
  std::vector<std::string> firstColumn(const std::string& command,
                                       const std::vector<std::string>& values = {});
  void announceLongCheck(const std::function<void(const std::string& line)>& say) const;
  void open();
  int requireSupportedVersion();
  void createTables();
  void createIndexes();
  void migrate(int version);
  void clearCacheIfFileWasChanged();
  void saveRating(const std::string& player, std::uint32_t rating);
  void saveScore(const std::string& list, const Score& score, const std::string& newValue);

  const std::string file_;
  std::shared_ptr<sqlite3> connection_;
  std::map<std::string, std::shared_ptr<sqlite3_stmt>> prepared_;  // by their SQL
  RecordCache cache_;
  std::vector<std::string> changedRecords_;  // their keys in the cache; saved in the current transaction
  std::string dataVersion_;                  // changes when another program writes to the file
};

}  // namespace server
