// Sends requests with odd values to every operation: each player may be a vandal. Nothing may stop the
// server, take long or make anybody richer than play does. A small part of it runs with the other tests. To
// look for more:
//   cmake --preset sanitize && cmake --build build-sanitize --target server_tests
//   export ASAN_OPTIONS=hard_rss_limit_mb=2500 UBSAN_OPTIONS=halt_on_error=1
//   MINUTES=10 SEED=7 PLAYERS=10000 LIKE=founder build-sanitize/tests/server_tests
//   --gtest_filter='RandomRequests*'
#include <ctime>
#include <fstream>
#include <iostream>
#include <random>
#include <regex>
#include <set>
#include <sstream>

#include "core/duel_signature.h"
#include "game_fixture.h"
#include "runtime/bytes.h"
#include "runtime/text.h"
#include "server/operations.h"

namespace {

#ifdef __SANITIZE_ADDRESS__
constexpr double slower = 20;
#else
constexpr double slower = 1;
#endif

double setting(const char* name, double otherwise) {
  const char* value = std::getenv(name);
  return value ? std::atof(value) : otherwise;
}

struct RandomRequests : GameFixture {
  static constexpr double longest = 20 * slower;  // milliseconds of the processor's time, for a request
  static constexpr int numPlayers = 6;

  std::mt19937 random{static_cast<std::mt19937::result_type>(setting("SEED", 1))};
  std::map<std::string, std::vector<std::string>> operations;  // the words in the code of each
  std::vector<std::string> known;                              // ids of all kinds
  std::vector<Record> heard;                                   // values of answers and pushes
  std::vector<std::string> names;
  std::map<std::string, Record> accepted;  // parameters, by the operation
  double dearest = 0;
  std::string dearestRequest;

  std::size_t below(std::size_t limit) {
    return std::uniform_int_distribution<std::size_t>(0, limit - 1)(random);
  }
  bool happens(double chance) { return std::uniform_real_distribution<>(0, 1)(random) < chance; }
  const auto& any(const auto& list) { return list[below(list.size())]; }

  // What an operation reads and compares stands between quotation marks in its function, and in those that
  // get the request from it.
  void readOperations() {
    struct Function {
      std::set<std::string> words, calls;
    };
    std::map<std::string, Function> functions;
    std::map<std::string, std::string> rows;
    const std::regex name(R"re((\w+)\()re"), word(R"re("(\w+)")re"),
        call(R"re((\w+)(?:<[\w:]+>)?\([^()]*request)re"), row(R"re(\{"([^"\n]+)",\s+(?:\w+<)?(\w+)>?)re");
    const std::sregex_iterator end;
    for (const auto& file : std::filesystem::directory_iterator(projectFolder() / "src/server")) {
      std::stringstream text;
      text << std::ifstream(file.path()).rdbuf();
      for (const std::string& part : runtime::split(text.str(), "\n}\n")) {
        Function* function = nullptr;
        for (const std::string& line : runtime::split(part, "\n")) {
          std::smatch found;
          const bool begins = !line.empty() && std::isalpha(static_cast<unsigned char>(line[0]));
          if (begins && std::regex_search(line, found, name)) function = &functions[found[1]];
          if (!function) continue;
          for (std::sregex_iterator it(line.begin(), line.end(), word); it != end; ++it)
            function->words.insert((*it)[1]);
          for (std::sregex_iterator it(line.begin(), line.end(), call); it != end; ++it)
            function->calls.insert((*it)[1]);
        }
        for (std::sregex_iterator it(part.begin(), part.end(), row); it != end; ++it) {
          if (server::findOperation((*it)[1])) rows[(*it)[1]] = (*it)[2];
        }
      }
    }
    const std::function<void(std::set<std::string>&, const std::string&, int)> gather =
        [&](std::set<std::string>& words, const std::string& function, int depth) {
          words.insert(functions[function].words.begin(), functions[function].words.end());
          for (const std::string& called : functions[function].calls) {
            if (depth < 3) gather(words, called, depth + 1);
          }
        };
    for (const auto& [operation, function] : rows) {
      std::set<std::string> words{"id"};
      gather(words, function, 0);
      operations[operation] = {words.begin(), words.end()};
    }
    for (const char* command : {"able_to_bootstrap", "bootstrap_finished", "turn", "skip_turn", "chat",
                                "endgame_check", "retreat", "anim_done", "fetch_results"}) {
      operations["duel: " + std::string(command)] = {"uuid"};
    }
    ASSERT_GT(operations.size(), 90u);
  }

  Record oddNumber() {
    static const std::vector<Record> numbers{
        0,           1,    2,     3,     5, 12, -1, 0.5, -0.0, 4096, 65536, 2147483647, -2147483648LL,
        4294967295u, 1e18, 1e308, -1e308};
    return any(numbers);
  }
  Record oddValue(int depth = 0) {
    switch (below(depth < 3 ? 12 : 8)) {
      case 0:
        return nullptr;
      case 1:
        return happens(0.5);
      case 2:
        return oddNumber();
      case 3:
        return std::string(happens(0.02) ? 100000 : below(30), "x;:\n\x1B\"0"[below(7)]);
      case 4:
      case 5:
      case 6:
        return any(known);
      case 7:
        return heard.empty() ? Record() : any(heard);
      case 8:
      case 9: {
        Record list = Record::array();
        for (std::size_t i = happens(0.02) ? 300 : below(4); i > 0; --i) list.push_back(oddValue(depth + 1));
        return list;
      }
      default: {
        Record record = Record::object();
        for (std::size_t i = below(4); i > 0; --i) record[any(known)] = oddValue(depth + 1);
        return record;
      }
    }
  }
  // Mostly what the operation might want
  Record valueFor(const std::string& field, const std::vector<std::string>& words) {
    if (happens(0.1)) return oddValue();
    const auto isOneOf = [&](std::initializer_list<const char*> fields) {
      return std::ranges::find(fields, field) != fields.end();
    };
    if (isOneOf({"qvuid", "uid", "target_uid", "target", "victim_id"})) {
      const std::string name = any(names);
      return happens(0.5) ? name : "se@" + name;
    }
    if (field == "maps_list") return {"l1_morv_4x4", "mode_arena"};
    static const std::map<std::string, std::vector<Record>> likely{
        {"v", {20}},
        {"tag", {"Green Oath", "Vandals"}},
        {"table_type", {"RATING", "DUELMMR", "COINSINCOME", "CLANPOINTS"}},
        {"season_id", {1}},
        {"encounter_type", {"boss", "chest", "resource"}},
        {"sku_id",
         {"bld_clanhall", "bld_goldmine", "bld_castle", "bld_clancitadel", "bld_clanaltar", "mrank_1"}},
        {"id", {"daily_duels", "daily_raids", "daily_upgrades", "daily_trophies", "daily_boss_fights"}}};
    if (const auto values = likely.find(field); values != likely.end() && happens(0.4))
      return any(values->second);
    if (field == "bet") return 10000;
    if (field == "queue") {
      std::string queue;
      for (std::size_t i = happens(0.02) ? 8000 : below(8); i > 0; --i) {
        queue += (queue.empty() ? "" : ";") + std::to_string(below(20)) + ";" + std::to_string(random());
      }
      return queue;
    }
    if (isOneOf({"victory", "accept", "boss_defeated", "chest_received", "fixate", "full", "use_catalyst"}))
      return happens(0.7);
    if (field.ends_with("idx") || field.ends_with("index") || isOneOf({"x", "y", "turn"})) return below(4);
    if (happens(0.3)) return any(words);
    return happens(0.7) ? Record(any(known)) : oddNumber();
  }

  Record latest(const char* field) {  // of what was heard
    for (auto value = heard.rbegin(); value != heard.rend(); ++value) {
      if (value->is_object() && value->contains(field)) return (*value)[field];
    }
    return nullptr;
  }
  Record parametersOf(const std::string& operation) {
    const std::vector<std::string>& words = operations[operation];
    // What was accepted is tried again, with a change.
    const auto good = accepted.find(operation);
    Record data = good != accepted.end() && happens(0.5) ? good->second : Record::object();
    for (const std::string& word : words) {
      if (happens(data.contains(word) ? 0.2 : 0.7)) data[word] = valueFor(word, words);
    }
    if (operation == "raid: finish") {
      data["victory"] = true;
      data["signature"] = core::calcSignature({true, false, latest("salt")});
    }
    if (operation.starts_with("duel: ")) signMove(operation.substr(6), data);
    return data;
  }
  // Its signature fits, whatever else is wrong with it.
  void signMove(const std::string& command, Record& data) {
    const Record battle = latest("session_uuid").is_null() ? Record() : latest("battle");
    const std::string packed = runtime::toText(member(battle, "salt"));
    if (packed.empty()) return;
    data["uuid"] = battle["session_uuid"];
    std::vector<Record> values{data["uuid"]};
    const std::map<std::string, std::vector<const char*>> fields{
        {"turn",
         {"turn", "card_id", "card_index", "cell_id", "my_hp", "enemy_hp", "my_turn_is_over",
          "fetched_card_id"}},
        {"endgame_check", {"my_hp", "enemy_hp"}},
        {"chat", {"smile_id"}}};
    if (const auto found = fields.find(command); found != fields.end()) {
      for (const char* field : found->second) {
        data[field] = field == std::string("my_turn_is_over") ? Record(true) : valueFor(field, known);
        values.push_back(data[field]);
      }
    }
    values.push_back(runtime::inflate(runtime::fromBase64(packed)));
    data["signature"] = core::calcSignature(values);
  }

  void remember(const Record& record) {
    static constexpr std::size_t most = 400;
    if (!record.is_object()) return;
    heard.push_back(record);
    if (record.contains("session_uuid")) heard.push_back({{"battle", record}});
    if (record.contains("mailbox")) {
      const std::string packed = runtime::toText(record["mailbox"]);
      for (const Record& letter : runtime::parse(runtime::inflate(runtime::fromBase64(packed)))) {
        heard.push_back(runtime::split(letter.get<std::string>(), "\n")[0]);  // its id
      }
    }
    for (const Record& value : record) {
      if (!value.is_structured() && value.size() < 200) heard.push_back(value);
    }
    if (heard.size() > most) heard.erase(heard.begin(), heard.begin() + most / 2);
  }

  // Of this thread, so that a busy machine changes nothing
  static double processorTime() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
  }
  void send(const std::string& name, const std::string& operation) {
    const std::size_t place = std::ranges::find(names, name) - names.begin();
    Client& client = *clients[place];
    Record data = parametersOf(operation), parameters = data;
    const std::string said =
        name + ": " + operation + " " + data.dump(-1, ' ', false, Record::error_handler_t::replace);
    std::optional<Record> answer;
    const auto hear = [&](const runtime::RecordPtr& given) { answer = given ? *given : Record(); };
    if (operation.starts_with('/')) {
      client.link.serverPublish(operation, data, hear);
    } else {
      std::string request = operation;
      if (const std::size_t end = operation.find(": "); end != operation.npos) {
        request = operation.substr(0, end) + ".commands";
        data["command"] = operation.substr(end + 2);
      }
      client.link.enqueueRequest(request, std::move(data), hear);
    }
    for (int i = 0; i < 400 && !answer; ++i) {
      for (const auto& other : clients) other->application.turn();
      const double before = processorTime();
      server->turn(0);
      const double spent = processorTime() - before;
      if (spent > dearest) {
        dearest = spent;
        dearestRequest = said;
      }
      if (i > 20) usleep(50);
    }
    EXPECT_LT(dearest, longest) << dearestRequest.substr(0, 2000);
    if (answer) remember(*answer);
    if (answer && !isRefused(*answer)) accepted[operation] = std::move(parameters);
    for (const Record& push : std::exchange(client.pushes, {})) remember(push);
    if (!answer || !server->sessions.online("se@" + name)) {  // he was thrown out
      clients[place] = std::make_unique<Client>(clock, server->address(), name);
      until([&] { return clients[place]->connected || !clients[place]->refusal.empty(); });
    }
  }

  // What he owns was given to him at the start or earned since; a number that fell below 0 would be huge.
  // Coins he may also have bought, or won from others.
  void checkWealth(const std::string& name, const Record& start, double hours) {
    const Record user = saved(name)["user"], &stats = user["stats"];
    const auto number = [](const Record& record, const char* field) {
      return runtime::toNumber(member(record, field));
    };
    static constexpr std::pair<const char*, const char*> resources[] = {
        {"free_soft_currency", "softcurrency_earned"},
        {"free_hard_currency", "hardcurrency_earned"},
        {"catalysts", "catalysts_earned"},
        {"tomes", "tomes_acquired"},
        {"chestkeys", "chestkeys_earned"},
        {"runes", "runes_earned"},
        {"scrolls", "scrolls_earned"},
        {"honor", "honor_earned"},
        {"miners", "miners_acquired"}};
    for (const auto& [total, earned] : resources) {
      const double gained = number(stats, earned) - number(start["stats"], earned);
      const double unearned = total == std::string_view("free_soft_currency") ? 1e7 : 0;
      EXPECT_LE(number(user, total), number(start, total) + gained + unearned)
          << name << " has too much: " << total;
    }
    const double coins = number(stats, "softcurrency_earned") - number(start["stats"], "softcurrency_earned"),
                 emeralds =
                     number(stats, "hardcurrency_earned") - number(start["stats"], "hardcurrency_earned");
    if (std::getenv("MINUTES"))
      std::cout << name << " has earned " << coins << " coins, " << emeralds << " emeralds in " << hours
                << " h\n";
    EXPECT_LT(coins, 50000 + 20000 * hours) << name;
    EXPECT_LT(emeralds, 2000 + 100 * hours) << name;
  }
};

TEST_F(RandomRequests, NeitherStopTheServerNorMakeAnybodyRich) {
  readOperations();
  server.reset();
  const char* given = std::getenv("LIKE");
  const std::string like = given ? given : "rich";
  start({.port = 0, .like = like});
  const lobby::AllItemsDatabase& items = rules().items;
  for (const lobby::ItemIds* ids :
       {&items.unit_cards, &items.special_cards, &items.fuse2_cards, &items.boosters, &items.catalysts,
        &items.chests, &items.elixirs, &items.vips, &items.mines, &items.trophies, &items.goblin_cards,
        &items.warlock_cards}) {
    known.insert(known.end(), ids->begin(), ids->end());
  }
  for (const auto& [map, cells] : rules().maps) known.push_back(map);
  for (const char* other : {"Green Oath", "RATING", "global_en", "", "0", "-1", "se@", "@", "~"})
    known.push_back(other);
  std::map<std::string, Record> start;
  for (int i = 0; i < numPlayers; ++i) {
    names.push_back("vandal" + std::to_string(i));
    logIn(names.back());
    start[names.back()] = saved(names.back())["user"];
  }
  if (const double others = setting("PLAYERS", 0); others > 0) {  // whom searches have to pass
    Record player = saved(names.front());
    server->database.change([&] {
      for (int i = 0; i < others; ++i) {
        player["user"]["rating"] = i % 1000;
        server->database.save(server::Database::Table::players, "se@other" + std::to_string(i), player);
      }
    });
  }
  std::vector<std::string> kinds;
  for (const auto& [operation, words] : operations) kinds.push_back(operation);

  const double minutes = setting("MINUTES", 0), began = clock->milliseconds();
  const std::time_t end = std::time(nullptr) + static_cast<std::time_t>(minutes * 60);
  int sent = 0;
  for (; !HasFailure() && (minutes > 0 ? std::time(nullptr) < end : sent < 3000); ++sent) {
    send(any(names), any(kinds));
    clock->advance(happens(0.02) ? 20000 : 100);
    if (sent % 500 == 0) logged.clear();
  }
  const double hours = (clock->milliseconds() - began) / 3600e3;
  const bool canBeRich = like == "keeper";  // he gives himself what he likes
  for (const auto& [name, user] : start) canBeRich ? void() : checkWealth(name, user, hours);
  if (minutes > 0) {
    for (const std::string& kind : kinds)
      std::cout << (accepted.contains(kind) ? "" : "never accepted: " + kind + "\n");
    std::cout << sent << " requests; the dearest took " << dearest << " ms: " << dearestRequest.substr(0, 300)
              << "\n";
  }
}

}  // namespace
