#include "server/database.h"

#include <sqlite3.h>

#include <nlohmann/json.hpp>

using runtime::Record;

namespace server {

static const char* nameOf(Database::Table table) {
  static constexpr const char* names[] = {"players", "duels", "payments", "mailboxes",
                                          "chats",   "state", "clans",    "wars"};
  return names[static_cast<int>(table)];
}

// One command with its values; whatever goes wrong names the file. What SQLite makes of the command is kept
// for the next time.
class Statement {
 public:
  using Prepared = std::map<std::string, std::shared_ptr<sqlite3_stmt>>;

  Statement(Prepared& prepared, sqlite3* connection, const std::string& file, const std::string& command)
      : connection_(connection), file_(file) {
    static constexpr std::size_t most = 200;  // some commands hold numbers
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
  }
  ~Statement() {
    sqlite3_reset(statement_.get());
    sqlite3_clear_bindings(statement_.get());
  }
  Statement(const Statement&) = delete;

  void bind(int place, const std::string& value) {
    check(sqlite3_bind_text(statement_.get(), place, value.data(), static_cast<int>(value.size()),
                            SQLITE_TRANSIENT));
  }
  bool step() {  // true: there is a row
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
    if (result != SQLITE_OK) throw std::runtime_error(file_ + ": " + sqlite3_errmsg(connection_));
  }

  sqlite3* connection_;
  const std::string& file_;
  std::shared_ptr<sqlite3_stmt> statement_;
};

// Of the tables. Whoever changes them raises it, and brings older files up to it in the constructor.
static constexpr int formOfTables = 1;

Database::Database(const std::string& file) : file_(file) {
  sqlite3* connection = nullptr;
  const int result = sqlite3_open(file.c_str(), &connection);
  connection_ = {connection, sqlite3_close};
  if (result != SQLITE_OK) throw std::runtime_error(file + ": " + sqlite3_errmsg(connection));
  sqlite3_busy_timeout(connection, 2000);  // others may look into the file
  if (const std::string fault = run("PRAGMA quick_check"); fault != "ok") {
    throw std::runtime_error(file + ": " + fault);
  }
  if (const int form = std::stoi(run("PRAGMA user_version")); form > formOfTables) {
    throw std::runtime_error(file + " is of a newer game server: its tables have form " +
                             std::to_string(form) + ", and this one knows " + std::to_string(formOfTables));
  }
  run("PRAGMA journal_mode = WAL");
  run("PRAGMA synchronous = NORMAL");
  for (const Table table : {Table::players, Table::duels, Table::payments, Table::mailboxes, Table::chats,
                            Table::state, Table::wars}) {
    run(std::string("CREATE TABLE IF NOT EXISTS ") + nameOf(table) + " (id TEXT PRIMARY KEY, record TEXT)");
    if (run("SELECT count(*) FROM pragma_table_info('" + std::string(nameOf(table)) +
            "') WHERE name IN ('id', 'record')") != "2") {
      throw std::runtime_error(file + " is no database of a game server: its table \"" + nameOf(table) +
                               "\" has other columns");
    }
  }
  // Most wars are over.
  run("CREATE INDEX IF NOT EXISTS lasting_wars ON wars (json_extract(record, '$.lasts')) "
      "WHERE json_extract(record, '$.lasts') IS NOT NULL");
  // Thousands of clans are searched in no time.
  run("CREATE TABLE IF NOT EXISTS clans (id TEXT PRIMARY KEY, record TEXT, "
      "room INTEGER AS (json_extract(record, '$.room')))");
  run("CREATE INDEX IF NOT EXISTS clans_by_room ON clans (room, id)");
  run("CREATE TABLE IF NOT EXISTS scores "
      "(list TEXT, id TEXT, name TEXT, value INTEGER, PRIMARY KEY (list, id)) WITHOUT ROWID");
  run("CREATE INDEX IF NOT EXISTS scores_by_value ON scores (list, value)");
  run("PRAGMA user_version = " + std::to_string(formOfTables));
}

std::string Database::run(const std::string& command, const std::vector<std::string>& values) {
  Statement statement(prepared_, connection_.get(), file_, command);
  for (std::size_t i = 0; i < values.size(); ++i) statement.bind(static_cast<int>(i) + 1, values[i]);
  return statement.step() ? statement.text() : "";
}

// Records are kept as they were read or written last: to parse them costs more than all else.
const Record& Database::remember(Table table, const std::string& id, std::string text, Record record) {
  static constexpr std::size_t most = 4 << 20;  // bytes of text, of which records take ten times as much
  if (knownBytes_ > most) forget();
  knownBytes_ += text.size();
  return (known_[{table, id}] = {std::move(text), std::move(record)}).record;
}

void Database::forget() {
  known_.clear();
  knownBytes_ = 0;
}

std::optional<runtime::Record> Database::find(Table table, const std::string& id) {
  if (const auto known = known_.find({table, id}); known != known_.end()) return known->second.record;
  Statement statement(prepared_, connection_.get(), file_,
                      std::string("SELECT record FROM ") + nameOf(table) + " WHERE id = ?");
  statement.bind(1, id);
  if (!statement.step()) return std::nullopt;
  std::string text = statement.text();
  Record record = runtime::parse(text);
  return remember(table, id, std::move(text), std::move(record));
}

Record Database::values(Table table, const std::string& id, std::span<const char* const> paths) {
  std::string command = "SELECT json_array(";
  for (const char* path : paths) {
    command += (path == paths.front() ? "" : ", ") + ("json_extract(record, '$." + std::string(path)) + "')";
  }
  Statement statement(prepared_, connection_.get(), file_,
                      command + ") FROM " + nameOf(table) + " WHERE id = ?");
  statement.bind(1, id);
  return statement.step() ? runtime::parse(statement.text()) : Record(paths.size(), nullptr);
}

std::vector<std::string> Database::list(const std::string& command) {
  Statement statement(prepared_, connection_.get(), file_, command);
  std::vector<std::string> ids;
  while (statement.step()) ids.push_back(statement.text());
  return ids;
}

std::vector<std::string> Database::having(Table table, const std::string& path) {
  return list(std::string("SELECT id FROM ") + nameOf(table) + " WHERE json_extract(record, '$." + path +
              "') IS NOT NULL ORDER BY id");
}

bool Database::isEmpty(Table table) {
  return run(std::string("SELECT id FROM ") + nameOf(table) + " LIMIT 1").empty();
}

std::vector<std::string> Database::playersRated(std::uint32_t least, std::uint32_t most, std::size_t amount) {
  return list("SELECT id FROM players WHERE ifnull(json_extract(record, '$.user.rating'), 0) BETWEEN " +
              std::to_string(least) + " AND " + std::to_string(most) + " ORDER BY random() LIMIT " +
              std::to_string(amount));
}

std::vector<std::string> Database::clansWithRoom(std::size_t amount) {
  return list("SELECT id FROM clans WHERE room > 0 ORDER BY random() LIMIT " + std::to_string(amount));
}

void Database::save(Table table, const std::string& id, const runtime::Record& record) {
  std::string text = record.dump();
  if (const auto known = known_.find({table, id}); known != known_.end() && known->second.text == text) {
    return;
  }
  run(std::string("INSERT OR REPLACE INTO ") + nameOf(table) + " (id, record) VALUES (?, ?)", {id, text});
  remember(table, id, std::move(text), record);
}

void Database::remove(Table table, const std::string& id) {
  known_.erase({table, id});
  run(std::string("DELETE FROM ") + nameOf(table) + " WHERE id = ?", {id});
}

// Scores

void Database::saveScore(const std::string& list, const Score& score, const char* value) {
  run("INSERT INTO scores VALUES (?, ?, ?, CAST(? AS INTEGER)) "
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
          std::to_string(amount));
  statement.bind(1, list);
  std::vector<Score> best;
  while (statement.step()) {
    best.push_back(
        {statement.text(0), statement.text(1), static_cast<std::uint32_t>(std::stoul(statement.text(2)))});
  }
  return best;
}

void Database::change(const std::function<void()>& changes) {
  run("BEGIN IMMEDIATE");  // otherwise nothing waits for a lock that comes later
  try {
    if (std::string version = run("PRAGMA data_version");
        version != version_) {  // another program has written
      forget();
      version_ = std::move(version);
    }
    changes();
    run("COMMIT");
  } catch (...) {
    forget();
    if (!sqlite3_get_autocommit(connection_.get())) run("ROLLBACK");  // a full disk has done that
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
