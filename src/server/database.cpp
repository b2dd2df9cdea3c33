#include "server/database.h"

#include <sqlite3.h>

#include <algorithm>
#include <filesystem>
#include <nlohmann/json.hpp>

#include "lobby/rules/user_keys.h"
#include "runtime/text.h"

using lobby::UserKey;
using runtime::member, runtime::Record;

#include "runtime/lists.h"

namespace server {

static const char* nameOf(Database::Table table) {
  static constexpr const char* names[] = {"players", "duels", "payments", "mailboxes",    "chats",
                                          "state",   "clans", "wars",     "running_duels"};
  static_assert(runtime::goesUpTo(names, Database::Table::runningDuels));
  return names[static_cast<int>(table)];
}

static std::uint32_t ratingOf(const Record& player) {
  return runtime::toUnsigned(member(member(player, "user"), UserKey::RATING));
}

// One SQL command with its values. Errors name the file, and prepared statements are cached.
class Statement {
 public:
  using Prepared = std::map<std::string, std::shared_ptr<sqlite3_stmt>>;

  Statement(Prepared& prepared, sqlite3* connection, const std::string& file, const std::string& command,
            const std::vector<std::string>& values)
      : connection_(connection), file_(file) {
    static constexpr std::size_t most = 200;  // limits the cache, since some commands contain varying numbers
    if (prepared.size() > most) prepared.clear();
    std::shared_ptr<sqlite3_stmt>& kept = prepared[command];
    if (!kept || sqlite3_stmt_busy(kept.get())) {
      sqlite3_stmt* made = nullptr;
      const int result =
          sqlite3_prepare_v3(connection, command.c_str(), -1, SQLITE_PREPARE_PERSISTENT, &made, nullptr);
      kept = {made, sqlite3_finalize};
      check(result);
    }
    statement_ = kept;
    for (std::size_t i = 0; i < values.size(); ++i) {
      check(sqlite3_bind_text(kept.get(), static_cast<int>(i) + 1, values[i].data(),
                              static_cast<int>(values[i].size()), SQLITE_TRANSIENT));
    }
  }
  ~Statement() {
    sqlite3_reset(statement_.get());
    sqlite3_clear_bindings(statement_.get());
  }
  Statement(const Statement&) = delete;

  bool step() {  // returns true if there is another row
    const int result = sqlite3_step(statement_.get());
    if (result != SQLITE_ROW && result != SQLITE_DONE) check(result);
    return result == SQLITE_ROW;
  }
  std::string text(int column = 0) const {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_.get(), column));
    return text ? std::string(text, static_cast<std::size_t>(sqlite3_column_bytes(statement_.get(), column)))
                : "";
  }

 private:
  void check(int result) const {
    if (result == SQLITE_OK) return;
    const std::string fault = file_ + ": " + sqlite3_errmsg(connection_);
    switch (sqlite3_extended_errcode(connection_)) {
      case SQLITE_FULL:
      case SQLITE_IOERR_WRITE:  // the user's disk quota is exceeded
      case SQLITE_IOERR_SHMSIZE:
        throw Database::Busy(fault);
      default:
        if ((result & 0xFF) == SQLITE_BUSY) throw Database::Busy(fault);
        throw std::runtime_error(fault);
    }
  }

  sqlite3* connection_;
  const std::string& file_;
  std::shared_ptr<sqlite3_stmt> statement_;
};

// Increase it with every change of the tables, and convert older files in `migrate`.
static constexpr int schemaVersion = 2;

Database::Database(const std::string& file, const std::function<void(const std::string& line)>& say)
    : file_(file) {
  static constexpr std::uintmax_t large = 100 << 20;  // bytes; checking a larger file takes a second or more
  std::error_code none;
  if (const std::uintmax_t size = std::filesystem::file_size(file, none); !none && size > large) {
    say("Checks " + file + ", " + std::to_string(size >> 20) + " MB");
  }
  if (file != ":memory:" && !std::filesystem::exists(file, none)) say(file + " begins a new database");
  sqlite3* connection = nullptr;
  const int result = sqlite3_open(file.c_str(), &connection);
  connection_ = {connection, sqlite3_close};
  if (result != SQLITE_OK) throw std::runtime_error(file + ": " + sqlite3_errmsg(connection));
  setBusyTimeout(2000);
  if (const std::string fault = run("PRAGMA quick_check"); fault != "ok") {
    throw std::runtime_error(file + ": " + fault);
  }
  const int form = std::stoi(run("PRAGMA user_version"));
  if (form > schemaVersion) {
    throw std::runtime_error(file + " was written by a newer game server: its tables have version " +
                             std::to_string(form) + ", this server supports version " +
                             std::to_string(schemaVersion));
  }
  run("PRAGMA journal_mode = WAL");
  run("PRAGMA synchronous = NORMAL");
  // When the write-ahead log has this many pages, they are written to the database, and requests have to
  // wait. 4,000 pages take 40 ms. With fewer than 1,000 at a time, the total time grows.
  run("PRAGMA wal_autocheckpoint = 1000");
  for (const Table table : {Table::players, Table::duels, Table::payments, Table::mailboxes, Table::chats,
                            Table::state, Table::wars, Table::runningDuels}) {
    run(std::string("CREATE TABLE IF NOT EXISTS ") + nameOf(table) + " (id TEXT PRIMARY KEY, record TEXT)");
    if (run("SELECT count(*) FROM pragma_table_info('" + std::string(nameOf(table)) +
            "') WHERE name IN ('id', 'record')") != "2") {
      throw std::runtime_error(file + " isn't a database of a game server: its table \"" + nameOf(table) +
                               "\" has other columns");
    }
  }
  // An index of the wars that aren't over, which are few
  run("CREATE INDEX IF NOT EXISTS lasting_wars ON wars (json_extract(record, '$.lasts')) "
      "WHERE json_extract(record, '$.lasts') IS NOT NULL");
  // An index of running duels between players. They are loaded when the server starts, since these players
  // have only a minute to reconnect. Duels against bots are loaded when their players return.
  run("CREATE INDEX IF NOT EXISTS duels_between_players ON running_duels (json_extract(record, '$.rival')) "
      "WHERE json_extract(record, '$.rival') IS NOT NULL");
  // An index of finished duels against bots. These are deleted first to make room for new ones.
  run("CREATE INDEX IF NOT EXISTS duels_against_computer ON duels (json_extract(record, '$.creation')) "
      "WHERE json_extract(record, '$.player2') = 'ai'");
  // The index finds clans with free places quickly among thousands.
  run("CREATE TABLE IF NOT EXISTS clans (id TEXT PRIMARY KEY, record TEXT, "
      "room INTEGER AS (json_extract(record, '$.room')))");
  run("CREATE INDEX IF NOT EXISTS clans_by_room ON clans (room, id)");
  run("CREATE TABLE IF NOT EXISTS scores "
      "(list TEXT, id TEXT, name TEXT, value INTEGER, PRIMARY KEY (list, id)) WITHOUT ROWID");
  run("CREATE INDEX IF NOT EXISTS scores_by_value ON scores (list, value)");
  if (form < schemaVersion) change([&] { migrate(form); });
}

void Database::setBusyTimeout(int milliseconds) { sqlite3_busy_timeout(connection_.get(), milliseconds); }

void Database::migrate(int form) {
  if (form < 2) {  // version 1 had no table of ratings
    run("CREATE TABLE ratings (id TEXT PRIMARY KEY, rating INTEGER)");
    run("INSERT INTO ratings (id, rating) SELECT id, "
        "ifnull(CASE WHEN json_valid(record) THEN json_extract(record, '$.user.rating') END, 0) FROM players");
    run("CREATE INDEX ratings_by_value ON ratings (rating, id)");
  }
  run("PRAGMA user_version = " + std::to_string(schemaVersion));
}

std::string Database::run(const std::string& command, const std::vector<std::string>& values) {
  Statement statement(prepared_, connection_.get(), file_, command, values);
  return statement.step() ? statement.text() : "";
}

std::vector<std::string> Database::list(const std::string& command, const std::vector<std::string>& values) {
  Statement statement(prepared_, connection_.get(), file_, command, values);
  std::vector<std::string> ids;
  while (statement.step()) ids.push_back(statement.text());
  return ids;
}

// The cache

// Makes one record equal to another by copying only the values that differ. Returns false if there are none.
static bool renew(Record& old, const Record& now) {
  using Object = Record::object_t;
  const auto nameOf = &Object::value_type::first;
  if (!old.is_object() || !now.is_object() ||
      !std::ranges::equal(old.get_ref<Object&>(), now.get_ref<const Object&>(), {}, nameOf, nameOf)) {
    const bool differs = old != now;
    if (differs) old = now;
    return differs;
  }
  bool differs = false;
  auto from = now.begin();
  for (Record& member : old) differs |= renew(member, *from++);
  return differs;
}

Database::Known* Database::recall(const Key& key) {
  const auto place = places_.find(key);
  if (place == places_.end()) return nullptr;
  known_.splice(known_.begin(), known_, place->second);
  return &*place->second;
}

void Database::remember(const Key& key, const Record& record, std::size_t bytes) {
  known_.push_front({key, record, 0});
  places_[key] = known_.begin();
  resize(known_.front(), bytes);
}

void Database::resize(Known& known, std::size_t bytes) {
  knownBytes_ += bytes - std::exchange(known.bytes, bytes);
  while (knownBytes_ > cacheSize) forget(Key(known_.back().key));
}

void Database::forget(const Key& key) {
  const auto place = places_.find(key);
  if (place == places_.end()) return;
  knownBytes_ -= place->second->bytes;
  known_.erase(place->second);
  places_.erase(place);
}

void Database::forgetAll() {
  places_.clear();
  known_.clear();
  knownBytes_ = 0;
}

// Records

std::optional<runtime::Record> Database::find(Table table, const std::string& id) {
  if (const Known* known = recall({table, id})) return std::make_optional(known->record);
  const std::string text = run(std::string("SELECT record FROM ") + nameOf(table) + " WHERE id = ?", {id});
  if (text.empty()) return std::nullopt;
  Record record = runtime::parse(text);
  remember({table, id}, record, text.size());
  return record;
}

Record Database::values(Table table, const std::string& id, std::span<const char* const> paths) {
  if (const Known* known = recall({table, id})) {
    Record values = Record::array();
    for (const char* path : paths) {
      const Record* value = &known->record;
      for (const std::string& name : runtime::split(path, ".")) value = &member(*value, name);
      values.push_back(*value);
    }
    return values;
  }
  std::string command = "SELECT json_array(";
  for (const char* path : paths) {
    command += (path == paths.front() ? "" : ", ") + ("record -> '$." + std::string(path)) + "'";
  }
  const std::string values = run(command + ") FROM " + nameOf(table) + " WHERE id = ?", {id});
  return values.empty() ? Record(paths.size(), nullptr) : runtime::parse(values);
}

std::vector<std::string> Database::idsWithValue(Table table, const std::string& path) {
  return list(std::string("SELECT id FROM ") + nameOf(table) + " WHERE json_extract(record, '$." + path +
              "') IS NOT NULL ORDER BY id");
}

std::vector<std::string> Database::next(Table table, const std::string& id, std::size_t amount) {
  return list(std::string("SELECT id FROM ") + nameOf(table) + " WHERE id > ? ORDER BY id LIMIT " +
                  std::to_string(amount),
              {id});
}

bool Database::mentions(Table table, const std::string& id, const std::string& word) {
  return !list(std::string("SELECT id FROM ") + nameOf(table) + " WHERE id = ? AND instr(record, ?)",
               {id, word})
              .empty();
}

std::vector<std::string> Database::indexesOfExisting(Table table, const std::vector<std::string>& ids) {
  return list(std::string("SELECT key FROM json_each(?) WHERE value IN (SELECT id FROM ") + nameOf(table) +
                  ") ORDER BY key",
              {runtime::toJson(ids)});
}

bool Database::isEmpty(Table table) {
  return run(std::string("SELECT id FROM ") + nameOf(table) + " LIMIT 1").empty();
}

std::uint64_t Database::size(Table table, const std::string& id) {
  const std::string all = std::string("SELECT CAST(total(length(record)) AS INTEGER) FROM ") + nameOf(table);
  return std::stoull(id.empty() ? run(all) : run(all + " WHERE id = ?", {id}));
}

std::vector<std::string> Database::oldestDuels(std::size_t amount) {
  const std::string most = " LIMIT " + std::to_string(amount);
  const std::vector<std::string> againstBot = list(
      "SELECT id FROM duels WHERE json_extract(record, '$.player2') = 'ai' "
      "ORDER BY json_extract(record, '$.creation')" +
      most);
  return againstBot.empty() ? list("SELECT id FROM duels ORDER BY rowid" + most) : againstBot;
}

// Tries some random players first. If too few of them have such a rating, it is rare, and all players are
// searched.
std::vector<std::string> Database::playersRated(std::uint32_t least, std::uint32_t most, std::size_t amount) {
  const std::vector<std::string> values{std::to_string(least), std::to_string(most), std::to_string(amount)};
  std::vector<std::string> found = list(
      "WITH RECURSIVE"
      " players(number) AS MATERIALIZED (SELECT max(rowid) FROM ratings),"
      " lots(place) AS (SELECT 0 UNION ALL SELECT 1 + abs(random() % number) FROM lots, players LIMIT 80) "
      "SELECT DISTINCT id FROM lots JOIN ratings ON ratings.rowid = place "
      "WHERE rating BETWEEN ? AND ? LIMIT ?",
      values);
  if (found.size() == amount) return found;
  return list("SELECT id FROM ratings WHERE rating BETWEEN ? AND ? ORDER BY random() LIMIT ?", values);
}

std::vector<std::string> Database::clansWithRoom(std::size_t amount) {
  return list("SELECT id FROM clans WHERE room > 0 ORDER BY random() LIMIT " + std::to_string(amount));
}

void Database::save(Table table, const std::string& id, const runtime::Record& record) {
  const Key key{table, id};
  Known* known = recall(key);
  const std::uint32_t formerRating = known ? ratingOf(known->record) : 0;
  if (known && !renew(known->record, record)) return;
  written_.push_back(key);
  try {
    const std::string text = runtime::toJson(record);
    run(std::string("INSERT INTO ") + nameOf(table) +
            " (id, record) VALUES (?, ?) ON CONFLICT DO UPDATE SET record = excluded.record",
        {id, text});
    if (table == Table::players && (!known || ratingOf(record) != formerRating)) {
      run("INSERT INTO ratings (id, rating) VALUES (?, ?) ON CONFLICT DO UPDATE SET rating = excluded.rating",
          {id, std::to_string(ratingOf(record))});
    }
    known ? resize(*known, text.size()) : remember(key, record, text.size());
  } catch (...) {
    forget(key);
    throw;
  }
}

void Database::remove(Table table, const std::string& id) {
  forget({table, id});
  run(std::string("DELETE FROM ") + nameOf(table) + " WHERE id = ?", {id});
  if (table == Table::players) run("DELETE FROM ratings WHERE id = ?", {id});
}

// Scores

void Database::saveScore(const std::string& list, const Score& score, const char* value) {
  run("INSERT INTO scores (list, id, name, value) VALUES (?, ?, ?, CAST(? AS INTEGER)) "
      "ON CONFLICT DO UPDATE SET name = excluded.name, value = " +
          std::string(value) + " WHERE name != excluded.name OR value != " + value,
      {list, score.id, score.name, std::to_string(score.value)});
}

void Database::setScore(const std::string& list, const Score& score) {
  saveScore(list, score, "excluded.value");
}
void Database::addScore(const std::string& list, const Score& score) {
  saveScore(list, score, "value + excluded.value");
}

void Database::forgetScores(const std::string& list) { run("DELETE FROM scores WHERE list = ?", {list}); }
void Database::forgetScoresOf(const std::string& id) { run("DELETE FROM scores WHERE id = ?", {id}); }

std::vector<Database::Score> Database::bestScores(const std::string& list, std::size_t amount) {
  Statement statement(
      prepared_, connection_.get(), file_,
      "SELECT id, name, value FROM scores WHERE list = ? AND value > 0 ORDER BY value DESC LIMIT " +
          std::to_string(amount),
      {list});
  std::vector<Score> best;
  while (statement.step()) {
    best.push_back(
        {statement.text(0), statement.text(1), static_cast<std::uint32_t>(std::stoul(statement.text(2)))});
  }
  return best;
}

void Database::change(const std::function<void()>& changes) {
  // Requests the write lock at once, because SQLite doesn't wait for a lock that it needs later in a
  // transaction.
  run("BEGIN IMMEDIATE");
  written_.clear();
  try {
    if (std::string version = run("PRAGMA data_version");
        version != version_) {  // another program has written to the file
      forgetAll();
      version_ = std::move(version);
    }
    changes();
    run("COMMIT");
  } catch (...) {
    for (const Key& key : written_) forget(key);
    // If the disk is full, SQLite has already undone the transaction.
    if (!sqlite3_get_autocommit(connection_.get())) run("ROLLBACK");
    throw;
  }
}

void Database::durably(const std::function<void()>& change) {
  run("PRAGMA synchronous = FULL");
  try {
    change();
  } catch (...) {
    run("PRAGMA synchronous = NORMAL");
    throw;
  }
  run("PRAGMA synchronous = NORMAL");
}

}  // namespace server
