// Measures the game server with 500 players, each with a held poll, and how long a move takes to reach the
// opponent. Limits for the server's CPU time: 50 ms for a chat message to all of them, 5 ms for a ranking
// among 100,000 players, and 20 ms for the most expensive request that it accepts, with 10,000 players in its
// database.
#include <benchmark/benchmark.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <ctime>
#include <fstream>
#include <nlohmann/json.hpp>
#include <optional>

#include "core/duel_signature.h"
#include "net/message_extensions.h"
#include "runtime/application.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "runtime/http_client.h"
#include "server/game_server.h"
#include "server/login_record.h"
#include "server/model_players.h"
#include "tests/folders.h"

using runtime::member, runtime::Record;

namespace {

constexpr int numPlayers = 500;

// Runs the server in a process of its own, so that its memory can be measured.
class Server {
 public:
  // Starts the server with its output going into a pipe and takes the first line that it prints as
  // its address. The constructor thus returns only when that line has arrived or the output has
  // ended.
  Server() {
    int ends[2];
    if (pipe(ends) != 0) throw std::runtime_error("no pipe");
    process_ = fork();
    if (process_ == 0) {
      dup2(ends[1], STDOUT_FILENO);
      const std::string program = applicationFolder() / "game_server";
      execl(program.c_str(), program.c_str(), "--port", "0", "--database", ":memory:", nullptr);
      // Reached only if the program couldn't be started. _exit() ends the child without running
      // the exit handlers that it inherited from the benchmark.
      _exit(1);
    }
    // The parent must close its copy of the writing end. While that copy is open, read() would
    // wait forever if the server ended without printing a line.
    close(ends[1]);
    for (char letter; read(ends[0], &letter, 1) == 1 && letter != '\n';) address += letter;
    close(ends[0]);
  }
  ~Server() {
    kill(process_, SIGTERM);
    // Waiting for the process lets it finish and removes its entry from the process table.
    waitpid(process_, nullptr, 0);
  }
  // Returns the memory that the server has resident now. Linux gives it in units of 1024 bytes, so
  // 204800 becomes 200. The result is 0 if the line isn't found.
  double megabytes() const {
    std::ifstream status("/proc/" + std::to_string(process_) + "/status");
    for (std::string line; std::getline(status, line);) {
      if (line.starts_with("VmRSS:")) return std::stod(line.substr(6)) / 1024;
    }
    return 0;
  }
  double seconds() const {  // returns the CPU time that the server has used so far
    std::ifstream status("/proc/" + std::to_string(process_) + "/stat");
    std::string field;
    double ticks = 0;
    // Fields 14 and 15 are the ticks spent in user and in system mode. Fields are split at spaces,
    // which works because the program's name, the second field, has none. With 100 ticks a second,
    // 250 ticks are 2.5 seconds.
    for (int i = 1; i <= 15 && status >> field; ++i) {
      if (i >= 14) ticks += std::stod(field);
    }
    return ticks / static_cast<double>(sysconf(_SC_CLK_TCK));
  }
  std::string address;

 private:
  pid_t process_;
};

struct Crowd {
  struct Player {
    std::string id, cookie;
    int acknowledged = -1;
    runtime::HttpCall poll;
    std::vector<Record> received;
  };

  Server server;
  // The measured players have a loop of their own, so that the other players' polls don't slow them down.
  runtime::Application application{{}}, others{{}};
  // The vector must keep its size, because the callbacks of the polls hold references to its
  // elements.
  std::vector<Player> players{numPlayers};

  // Sends one message as an array with a single element. The player's id is added once the
  // handshake has provided it, and only messages with data are signed, so the data must be
  // complete before the call.
  runtime::HttpCall post(Player& player, Record message,
                         std::function<void(const runtime::HttpAnswer&)> answered, bool isUrgent = false) {
    if (!player.id.empty()) message["clientId"] = player.id;
    if (message.contains("data"))
      message["ext"] = {{"sig", net::SignatureExtension::signRequest(message["data"])}};
    // The first and the last player are the measured ones, so all their requests go through the
    // fast loop.
    isUrgent |= &player == &players.front() || &player == &players.back();
    return runtime::HttpClient(isUrgent ? application : others)
        .send({.url = server.address + "/pavlyte_release/bayeux/",
               .method = "POST",
               .headers = {{"Cookie", player.cookie}},
               .body = Record::array({message}).dump()},
              std::move(answered));
  }
  // Keeps one poll open for the player. The answer's acknowledgement number is stored for the next
  // poll, pushed data are collected in received, and the callback then polls again.
  void poll(Player& player) {
    player.poll = post(player, {{"channel", "/meta/connect"}, {"ext", {{"ack", player.acknowledged}}}},
                       [this, &player](const runtime::HttpAnswer& answer) {
                         for (const Record& message : runtime::parse(answer.body)) {
                           if (message["channel"] == "/meta/connect")
                             player.acknowledged = message["ext"]["ack"];
                           if (message.contains("data")) player.received.push_back(message["data"]);
                         }
                         poll(player);
                       });
  }
  // Turns only the loop of the measured players. A caller that waits for anybody else has to turn
  // the others' loop within its condition.
  void turnUntil(const std::function<bool()>& done) {
    while (!done()) {
      application.network.wait(1);
      application.turn();
    }
  }
  void ask(Player& player, const std::string& name, Record data) {
    bool answered = false;
    data["__cmd"] = name;
    // The request is marked urgent for every player, because turnUntil() turns only that loop and
    // would otherwise never see the answer. The callback may refer to a local variable, since the
    // function doesn't return before it has run.
    const auto call = post(
        player, {{"channel", "/do"}, {"data", data}}, [&](const auto&) { answered = true; }, true);
    turnUntil([&] { return answered; });
  }

  // Lets the players in one after another. A handshake may run in either loop, depending on the
  // player, so both are turned until the id arrives. Polling starts only then, because it needs
  // the id and the cookie.
  Crowd() {
    for (int i = 0; i < numPlayers; ++i) {
      Player& player = players[i];
      const Record who = {{"pid", "se"}, {"uid", "player" + std::to_string(i)}};
      const auto call = post(player, {{"channel", "/meta/handshake"}, {"ext", {{"authentication", who}}}},
                             [&](const runtime::HttpAnswer& answer) {
                               player.id = runtime::parse(answer.body)[0]["clientId"];
                               const std::string cookie = answer.headers.find("Set-Cookie")->second;
                               // Only the part before the first semicolon is sent back: "a=b;
                               // Path=/" becomes "a=b".
                               player.cookie = cookie.substr(0, cookie.find(';'));
                             });
      turnUntil([&] {
        others.turn();
        return !player.id.empty();
      });
      poll(player);
      others.turn();
    }
  }
};

void moveReachesOpponent(benchmark::State& state) {
  Crowd crowd;
  // These two are the ones whose polls run in the fast loop. After the battle's data arrive, they
  // are swapped if necessary, so that one is the player to move.
  Crowd::Player *one = &crowd.players[0], *two = &crowd.players[numPlayers - 1];
  for (Crowd::Player* player : {one, two}) {
    crowd.ask(*player, "matchmaker.enqueue", {{"v", 1}, {"maps_list", {"l1_morv_4x4"}}});
  }
  crowd.turnUntil([&] { return !one->received.empty() && !two->received.empty(); });
  const Record battle = one->received[0];
  if (battle["first_turn_player_index"] == 1) std::swap(one, two);
  const Record uuid = battle["session_uuid"];
  const std::string first = battle["players"][battle["first_turn_player_index"].get<int>()];
  const Record card = battle[first]["hand"][0];
  const std::string salt = runtime::inflate(runtime::fromBase64(battle["salt"].get<std::string>()));
  // Both players send the first command before either sends the second.
  for (const char* command : {"able_to_bootstrap", "bootstrap_finished"}) {
    for (Crowd::Player* player : {one, two})
      crowd.ask(*player, "duel.commands", {{"uuid", uuid}, {"command", command}});
  }

  int turn = 0;
  for (auto _ : state) {
    // Without this, the push from an earlier turn would end the wait at once.
    two->received.clear();
    const Record fields = {
        {"turn", ++turn}, {"card_id", card}, {"card_index", 0},         {"cell_id", 1},
        {"my_hp", 3},     {"enemy_hp", 3},   {"my_turn_is_over", true}, {"fetched_card_id", nullptr}};
    // The signature covers the values in a fixed order: the battle's id, the fields in the order
    // in which the record yields them, and the salt. The command and its name are added to the
    // data separately and aren't signed here.
    std::vector<Record> values{uuid};
    for (const Record& value : fields) values.push_back(value);
    values.push_back(salt);
    Record data = fields;
    data["uuid"] = uuid;
    data["command"] = "turn";
    data["__cmd"] = "duel.commands";
    data["signature"] = core::calcSignature(values);
    const auto call = crowd.post(*one, {{"channel", "/do"}, {"data", data}}, {});
    crowd.turnUntil([&] {
      return std::ranges::any_of(two->received,
                                 [](const Record& push) { return member(push, "event") == "enemy_turn"; });
    });
    // The move ended the player's turn, so the opponent makes the next one.
    std::swap(one, two);
  }
  state.counters["server_MB"] = crowd.server.megabytes();
}
BENCHMARK(moveReachesOpponent)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(300);  // because a duel can't last forever

void chatMessageReachesEveryone(benchmark::State& state) {
  Crowd crowd;
  int subscribed = 0;
  std::vector<runtime::HttpCall> calls;
  for (Crowd::Player& player : crowd.players) {
    calls.push_back(crowd.post(player, {{"channel", "/meta/subscribe"}, {"subscription", "/chat/global_en"}},
                               [&](const auto&) { ++subscribed; }));
  }
  // Most players poll through the others' loop, so it must turn as well, or their messages would
  // never be seen.
  const auto turnUntil = [&](const std::function<bool()>& done) {
    crowd.turnUntil([&] {
      crowd.others.turn();
      return done();
    });
  };
  // Everybody has to be subscribed before the first message, or the wait for all of them might not
  // end.
  turnUntil([&] { return subscribed == numPlayers; });
  const double before = crowd.server.seconds();
  int line = 0;
  for (auto _ : state) {
    for (Crowd::Player& player : crowd.players) player.received.clear();
    // A different player writes each time, because each may send only one message a second.
    const auto call =
        crowd.post(crowd.players[++line % numPlayers],
                   {{"channel", "/chat/global_en/say"}, {"data", {{"text", "Hello, everybody"}}}}, {});
    turnUntil([&] {
      return std::ranges::all_of(crowd.players,
                                 [](const Crowd::Player& player) { return !player.received.empty(); });
    });
  }
  // CPU seconds become milliseconds for each message: 2.5 seconds over 100 messages are 25 ms.
  state.counters["server_ms"] =
      (crowd.server.seconds() - before) * 1000 / static_cast<double>(state.iterations());
}
BENCHMARK(chatMessageReachesEveryone)->Unit(benchmark::kMillisecond)->Iterations(100);

void rankingAmongMany(benchmark::State& state) {
  const server::Rules rules(applicationFolder() / "assets");
  runtime::SystemClock clock;
  runtime::Log log;
  server::GameServer server(rules, clock, log, {.port = 0});
  server::Game& game = server.game();
  game.runTransaction([&] {
    for (std::uint32_t i = 0; i < 100000; ++i) {
      // Multiplying by a prime and taking the remainder scatters the scores, so that they aren't
      // stored in sorted order. The largest product, 99,999 * 7919, still fits in 32 bits.
      game.database.setScore("RATING", {"se@" + std::to_string(i), "Somebody", i * 7919 % 100003});
    }
  });
  for (auto _ : state)
    game.runTransaction([&] { benchmark::DoNotOptimize(game.ranking.fetch("RATING", 1)); });
}
BENCHMARK(rankingAmongMany)->Unit(benchmark::kMillisecond);

// Measures emptying a mine. Each player buys a new one for it.
void mineIsEmptied(benchmark::State& state) {
  Crowd crowd;
  // With numPlayers - 2 = 498 iterations, this uses players 1 to 498, each of them once, and
  // leaves out the two at the ends.
  int next = 1;
  for (auto _ : state) {
    // The purchase is only preparation, so the timer stands still until the mine is there.
    state.PauseTiming();
    crowd.ask(crowd.players[next], "shop.purchase", {{"sku_id", "bld_goldmine"}});
    state.ResumeTiming();
    crowd.ask(crowd.players[next++], "building.mine_collect", {{"building_id", "bld_goldmine"}});
  }
}
BENCHMARK(mineIsEmptied)->Unit(benchmark::kMillisecond)->Iterations(numPlayers - 2);

// Measures how long single requests keep the server busy. It can't answer others meanwhile.
struct Busy {
  static constexpr int numPlayers = 10000;
  const server::Rules rules{applicationFolder() / "assets"};
  runtime::SystemClock clock;
  runtime::Log log;
  server::GameServer server{rules, clock, log, {.port = 0}};
  runtime::Application application{{}};
  std::string cookie, id;

  static std::string nameOf(int i) { return "player" + std::to_string(i); }

  // Fills the database in a single transaction and logs in as one more player. Ratings run from 0
  // to 999, so ten players share each. The handshake must come last, since every later message
  // needs its id and cookie.
  Busy() {
    log.sink = [](const std::string&) {};
    Record player = server::modelPlayer(*rules.file, "rich");
    player["user"]["reg_date"] = clock.unixTime();
    player["worldmap"] = std::string(20000, 'A');
    server.database().runTransaction([&] {
      for (int i = 0; i < numPlayers; ++i) {
        player["user"]["rating"] = i % 1000;
        server.database().save(server::Database::Table::players, "se@" + nameOf(i), player);
      }
    });
    const Record who = {{"pid", "se"}, {"uid", "asker"}};
    const runtime::HttpAnswer answer =
        post(Record::array({{{"channel", "/meta/handshake"}, {"ext", {{"authentication", who}}}}}).dump());
    id = runtime::parse(answer.body)[0]["clientId"];
    cookie = answer.headers.find("Set-Cookie")->second;
    cookie.resize(cookie.find(';'));
  }

  double spent = 0;  // CPU seconds of the server for the last request
  // Client and server take turns in one thread, and the clock is read only around the server's
  // turn. The client's own work is thus left out. The sum starts again with each request.
  runtime::HttpAnswer post(const std::string& body) {
    std::optional<runtime::HttpAnswer> answer;
    const auto call = runtime::HttpClient(application)
                          .send({.url = server.address() + "/pavlyte_release/bayeux/",
                                 .method = "POST",
                                 .headers = {{"Cookie", cookie}},
                                 .body = body},
                                [&](const runtime::HttpAnswer& given) { answer = given; });
    spent = 0;
    while (!answer) {
      application.turn();
      const std::clock_t before = std::clock();
      server.turn(0);
      spent += static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
    }
    return *answer;
  }
  std::string messages(const std::string& name, Record data, int number) const {
    data["__cmd"] = name;
    data["__cbid"] = 1;
    const Record message = {{"channel", "/do"},
                            {"clientId", id},
                            {"data", data},
                            {"ext", {{"sig", net::SignatureExtension::signRequest(data)}}}};
    // This constructor makes an array of equal elements, so number = 20 gives twenty copies of the
    // signed message in one request.
    return Record(static_cast<std::size_t>(number), message).dump();
  }
};

void oneRequest(benchmark::State& state, const std::function<std::string(Busy&)>& request) {
  // Created once and shared by all the requests measured below, because filling the database is
  // slow. What one of them changes there is still present for the next.
  static Busy busy;
  for (auto _ : state) {
    const std::string body = request(busy);
    busy.post(body);
    // The time has to be taken before the following post(), which sets it back to zero.
    state.SetIterationTime(busy.spent);
    // Polls with a timeout of zero, so that the server needn't hold the request and can hand over
    // what it has queued for the player.
    busy.post(
        Record::array({{{"channel", "/meta/connect"}, {"clientId", busy.id}, {"advice", {{"timeout", 0}}}}})
            .dump());
  }
}

std::function<std::string(const Busy&)> asking(const char* name, const Record& data, int number = 1) {
  // The arguments are captured by value, because the returned function is called long after this
  // one has ended.
  return [=](const Busy& busy) { return busy.messages(name, data, number); };
}
std::string namesOfMany(const Busy& busy) {
  Record ids = Record::array();
  // The numbers go up to 199 * 37 = 7363, so all of these players exist in the database.
  for (int i = 0; i < 200; ++i) ids.push_back("se@" + Busy::nameOf(i * 37));
  return busy.messages("users.fetch_personal_data", {{"qvuids", ids}}, 1);
}
// Joins slots and values with semicolons, from first up to but not including last: 0 and 2 give
// "0;1048576;1;1048577". The values repeat after 4096 slots.
std::string commitOf(const Busy& busy, int first, int last) {
  std::string queue;
  for (int slot = first; slot < last; ++slot) {
    queue += (slot > first ? ";" : "") + std::to_string(slot) + ";" + std::to_string(1048576u + slot % 4096);
  }
  return busy.messages("worldmap.commands", {{"command", "commit_queue"}, {"queue", queue}}, 1);
}
std::string aWholeMap(const Busy& busy) { return commitOf(busy, 0, 15000); }
// Loads a map with all its cells, twenty times in one request.
std::string loadTwentyTimes(Busy& busy) {
  static bool isExplored = false;
  // The map is filled only on the first call. That request isn't part of the result, because the
  // measured one resets the time.
  if (!std::exchange(isExplored, true)) busy.post(aWholeMap(busy));
  return busy.messages("worldmap.commands", {{"command", "load"}}, 20);
}
// Changes the player's record twenty times in one request. The record is as large as the server allows.
std::string changeMuchTwentyTimes(Busy& busy) {
  static bool isFull = false;
  if (!std::exchange(isFull, true)) {
    busy.post(busy.messages("worldmap.commands", {{"command", "reset"}}, 1));
    // Three requests cover the slots from 0 to 32,999, with 11,000 in each.
    for (int first = 0; first < 32000; first += 11000) busy.post(commitOf(busy, first, first + 11000));
  }
  Record all = Record::array();
  for (int i = 0; i < 20; ++i) {
    // The preset alternates between 0 and 1, so each message changes what the one before it saved.
    // The last one sets 1 and the next request begins with 0, so this holds between requests too.
    all.push_back(runtime::parse(busy.messages("deck.save", {{"curr_deck_preset", i % 2}}, 1))[0]);
  }
  return all.dump();
}
std::string newcomer(Busy&) {
  // The growing number gives every handshake a name that hasn't been used before.
  static int number = 0;
  const Record who = {{"pid", "se"}, {"uid", "newcomer" + std::to_string(++number)}};
  return Record::array({{{"channel", "/meta/handshake"}, {"ext", {{"authentication", who}}}}}).dump();
}
std::string manyRecords(const Busy&) {
  // Every empty record adds three characters, so the loop stops at 250,002 with 83,334 records.
  std::string text = "[{}";
  while (text.size() < 250000) text += ",{}";
  return text + "]";
}
// Manual time makes the benchmark report what oneRequest() passes to SetIterationTime() and not
// the time that has gone by.
#define MEASURE(name, request) \
  BENCHMARK_CAPTURE(oneRequest, name, request)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(50)
MEASURE(ownData, asking("users.fetch_own_data", Record::object()));
MEASURE(ownDataTwentyTimes, asking("users.fetch_own_data", Record::object(), 20));
MEASURE(raidOpponents, asking("raid.commands", {{"command", "search_candidates"}}));
MEASURE(raidOpponentsTwentyTimes, asking("raid.commands", {{"command", "search_candidates"}}, 20));
MEASURE(namesOfMany, namesOfMany);
MEASURE(aWholeMap, aWholeMap);
MEASURE(loadTwentyTimes, loadTwentyTimes);
MEASURE(newcomer, newcomer);
MEASURE(changeMuchTwentyTimes, changeMuchTwentyTimes);
MEASURE(manyRecords, manyRecords);

}  // namespace
