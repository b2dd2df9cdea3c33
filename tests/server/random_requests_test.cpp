// Sends requests with odd values to every operation, since any player may be malicious. Nothing may stop the
// server, take long or make anybody richer than playing does. A short run is part of the tests. For a longer
// one, where LIKE is the entry of `players` in server.json that new players start with:
//   cmake --preset sanitize && cmake --build build-sanitize --target server_tests
//   export ASAN_OPTIONS=hard_rss_limit_mb=2500 UBSAN_OPTIONS=halt_on_error=1
//   export MINUTES=10 SEED=7 PLAYERS=10000 LIKE=founder
//   build-sanitize/tests/server_tests --gtest_filter='RandomRequests*'
#include <ctime>
#include <fstream>
#include <iostream>
#include <random>
#include <regex>
#include <set>
#include <sstream>

#include "core/cell.h"
#include "core/duel_signature.h"
#include "game_fixture.h"
#include "lobby/rules/enums.h"
#include "runtime/bytes.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "runtime/text.h"
#include "server/operations.h"

namespace {

#ifdef __SANITIZE_ADDRESS__
// Raises the time limit from 20 to 400 ms in builds with AddressSanitizer, whose checks slow down
// memory accesses.
constexpr double slower = 20;
#else
constexpr double slower = 1;
#endif

// A variable that is set but holds no number counts as 0, since atof reports no error. The default
// applies only if the variable isn't set.
double setting(const char* name, double otherwise) {
  const char* value = std::getenv(name);
  return value ? std::atof(value) : otherwise;
}

// The constructor prepares the server and the players, then the test sends requests in a loop that
// feeds itself: `remember` keeps values from answers, and `acceptedParameters` keeps requests that
// succeeded, so that later requests can reuse both and get deeper into the game than purely random
// ones would. `playerNames` and `clients` have to stay in the same order, because a player's
// client is found by index.
struct RandomRequests : GameFixture {
  // Compared with the longest single turn of the server during a request, not with the sum of its
  // turns.
  static constexpr double timeLimit = 20 * slower;  // milliseconds of processor time for a request
  static constexpr int numPlayers = 6;
  // These settings are only for other or longer runs by hand.
  const double minutes = setting("MINUTES", 0);  // 0: a short run with a fixed number of requests
  // Also decides what is checked at the end: the test skips the checks of wealth for "keeper".
  const std::string playersModel = std::getenv("LIKE") ? std::getenv("LIKE") : "rich";

  // The same seed gives the same raw numbers. What is made of them also depends on the values
  // received so far, so a run repeats only as long as the server answers the same.
  std::mt19937 random{static_cast<std::mt19937::result_type>(setting("SEED", 1))};
  std::map<std::string, std::vector<std::string>> operations;  // by name, with the quoted words in their code
  std::vector<std::string> operationNames;
  std::vector<std::string> knownIds;   // ids of all kinds
  std::vector<Record> receivedValues;  // values from answers and messages
  std::vector<std::string> playerNames;
  // A newer success replaces the older one, so there is at most one example for each operation.
  std::map<std::string, Record> acceptedParameters;  // by operation
  int requestsSent = 0;
  double slowestTime = 0;  // milliseconds of processor time
  std::string slowestRequest;

  // Logs in six players who can afford much, and collects what their requests may contain.
  RandomRequests() {
    // The order matters: preparing needs the names and saved players that logging in creates, and
    // the other players are copies of the first one after it was prepared.
    restartServerWithPlayersLike(playersModel);
    logInPlayers();
    preparePlayers();
    addOtherPlayers(static_cast<int>(setting("PLAYERS", 0)));
    readOperations();
    collectKnownIds();
  }

  // Gives 0 to limit - 1. The limit must be at least 1, since 0 - 1 would wrap around to the
  // largest size.
  std::size_t below(std::size_t limit) {
    return std::uniform_int_distribution<std::size_t>(0, limit - 1)(random);
  }
  bool happens(double chance) { return std::uniform_real_distribution<>(0, 1)(random) < chance; }
  // The list must not be empty. The result refers to an element of the list, so if the list is a
  // temporary one, it has to be copied within the same expression.
  const auto& any(const auto& list) { return list[below(list.size())]; }

  // What is in a function of the server's code
  struct Function {
    std::set<std::string> quotedWords;
    std::set<std::string> calledFunctions;  // to which it passes the request
  };
  struct ServerCode {
    std::map<std::string, Function> functions;                 // by name
    std::map<std::string, std::string> functionsOfOperations;  // such as {"deck.save", "saveDecks"}
  };
  // Returns the first group of each match.
  static std::vector<std::string> allMatches(const std::string& text, const std::regex& pattern) {
    // Group 0 would be the whole match, so patterns used here need a group of their own around the
    // wanted part.
    std::vector<std::string> matches;
    for (std::sregex_iterator match(text.begin(), text.end(), pattern), end; match != end; ++match) {
      matches.push_back((*match)[1]);
    }
    return matches;
  }
  // Adds the function that this code defines, if there is one.
  static void readFunction(const std::string& definition, ServerCode& code) {
    // Works line by line on the text up to a closing brace in the first column. An unindented line
    // that starts with a letter and contains a name before a parenthesis starts a function, and
    // the lines after it belong to that function until another such line follows. Functions of the
    // same name in several files share one entry, which collects the words of all of them.
    static const std::regex functionName(R"re((\w+)\()re");
    static const std::regex quotedWord(R"re("(\w+)")re");
    // The request has to come before any inner parenthesis: `load(id, request)` counts as a call
    // of `load`, but `load(key(), request)` doesn't. A function's first line matches too if its
    // parameters mention `request`, so a function may list itself as called.
    static const std::regex callWithRequest(R"re((\w+)(?:<[\w:]+>)?\([^()]*request)re");
    Function* function = nullptr;
    for (const std::string& line : runtime::split(definition, "\n")) {
      std::smatch name;
      // The cast is needed because isalpha is undefined for negative values, which a plain char
      // can have outside ASCII.
      const bool isIndented = line.empty() || !std::isalpha(static_cast<unsigned char>(line[0]));
      // The pointer stays valid while further functions are added, since a std::map doesn't move
      // its elements.
      if (!isIndented && std::regex_search(line, name, functionName)) function = &code.functions[name[1]];
      // Skips whatever precedes the first function, such as includes and indented lines of a
      // table.
      if (!function) continue;
      for (const std::string& word : allMatches(line, quotedWord)) function->quotedWords.insert(word);
      for (const std::string& called : allMatches(line, callWithRequest)) {
        function->calledFunctions.insert(called);
      }
    }
  }
  // Adds the rows of a table of operations, such as {"deck.save", saveDecks}.
  static void readOperationRows(const std::string& text, ServerCode& code) {
    // The name may be wrapped in a template: both {"deck.save", saveDecks} and {"deck.save",
    // wrapped<saveDecks>} give "deck.save" and "saveDecks".
    static const std::regex row(R"re(\{"([^"\n]+)",\s+(?:\w+<)?(\w+)>?)re");
    for (std::sregex_iterator match(text.begin(), text.end(), row), end; match != end; ++match) {
      const std::string operation = (*match)[1], function = (*match)[2];
      // Other braces in the code can look like such a row, so only names that the server knows as
      // operations count.
      if (server::findOperation(operation)) code.functionsOfOperations[operation] = function;
    }
  }
  static ServerCode readServerCode() {
    ServerCode code;
    // Reads the sources while the test runs, so they must be present in the project's folder.
    // Subfolders aren't entered. The order of the files is unspecified, but the maps sort what is
    // found by name.
    for (const auto& file : std::filesystem::directory_iterator(projectFolder() / "src/server")) {
      std::stringstream text;
      text << std::ifstream(file.path()).rdbuf();
      // A closing brace alone in the first column ends a function, so each piece holds at most the
      // end of one such block.
      for (const std::string& definition : runtime::split(text.str(), "\n}\n")) {
        readFunction(definition, code);
        readOperationRows(definition, code);
      }
    }
    return code;
  }
  // Adds the quoted words in a function, and in those that it calls, up to this depth.
  static void addQuotedWords(const ServerCode& code, const std::string& name, int depth,
                             std::set<std::string>& words) {
    const auto function = code.functions.find(name);
    // Calls of functions that aren't defined in the files read, such as those of libraries, end
    // here.
    if (function == code.functions.end()) return;
    const auto& [quotedWords, calledFunctions] = function->second;
    words.insert(quotedWords.begin(), quotedWords.end());
    // The depth also ends the recursion when functions call each other or list themselves. With a
    // depth of 3, words come from the operation's own function and from three levels of calls
    // below it.
    if (depth == 0) return;
    for (const std::string& called : calledFunctions) addQuotedWords(code, called, depth - 1, words);
  }
  // Finds possible parameters of the operations: quoted words in the function of each, and in those to which
  // it passes the request.
  void readOperations() {
    const ServerCode code = readServerCode();
    for (const auto& [operation, function] : code.functionsOfOperations) {
      // Starting with "id" ensures that the list isn't empty, which `valueFor` relies on when it
      // picks one of the words.
      std::set<std::string> words{"id"};
      addQuotedWords(code, function, /*depth=*/3, words);
      operations[operation] = {words.begin(), words.end()};
    }
    // These commands are added by name instead of being found in a table. `parametersOf`
    // recognizes the prefix "duel: " and cuts off its six characters before signing.
    for (const char* command : {"able_to_bootstrap", "bootstrap_finished", "turn", "skip_turn", "chat",
                                "endgame_check", "retreat", "anim_done", "fetch_results"}) {
      operations["duel: " + std::string(command)] = {"uuid"};
    }
    // Guards against a change in the style of the server's code that the patterns no longer match,
    // which would silently leave operations untested. A fatal failure in a fixture's constructor
    // keeps GoogleTest from running the test's body, so nothing is picked from an empty list of
    // names.
    ASSERT_GT(operations.size(), 90u) << "the server's code should contain all operations";
    for (const auto& [operation, words] : operations) operationNames.push_back(operation);
  }

  // Contains the limits of 32-bit integers and numbers that overflow in simple arithmetic: 1e308
  // doubled is already infinite as a double.
  Record oddNumber() {
    static const std::vector<Record> numbers{
        0,           1,    2,     3,     5, 12, -1, 0.5, -0.0, 4096, 65536, 2147483647, -2147483648LL,
        4294967295u, 1e18, 1e308, -1e308};
    return any(numbers);
  }
  // Repeats a single character, mostly 0 to 29 times, so the text may be empty. One text in 50 has
  // 100000 characters, to find code whose time grows too fast with the length.
  std::string oddText() {
    const std::size_t length = happens(0.02) ? 100000 : below(30);
    const std::string characters = "x;:\n\x1B\"0";
    return std::string(length, any(characters));
  }
  // Mostly 0 to 3 elements, but 300 in one list of 50. The depth given here is that of the
  // elements.
  Record oddList(int depth) {
    Record list = Record::array();
    const std::size_t size = happens(0.02) ? 300 : below(4);
    for (std::size_t i = 0; i < size; ++i) list.push_back(oddValue(depth));
    return list;
  }
  // Keys are drawn from known ids and may repeat, so the record can have fewer fields than `size`.
  Record oddRecord(int depth) {
    Record record = Record::object();
    const std::size_t size = below(4);
    for (std::size_t i = 0; i < size; ++i) record[any(knownIds)] = oddValue(depth);
    return record;
  }
  // Lists and records contain further values, up to a depth of 3.
  Record oddValue(int depth = 0) {
    // Kinds 0 to 7 are simple and 8 to 11 contain further values. At depth 3 only the first eight
    // can be drawn, which ends the recursion: a list at depth 1 may hold one at depth 2, and that
    // one at depth 3, whose elements are simple. Ids take three of the cases to be more frequent.
    const std::size_t simpleKinds = 8, allKinds = 12;
    switch (below(depth < 3 ? allKinds : simpleKinds)) {
      case 0:
        return nullptr;
      case 1:
        return happens(0.5);
      case 2:
        return oddNumber();
      case 3:
        return oddText();
      case 4:
      case 5:
      case 6:
        return any(knownIds);
      case 7:
        return receivedValues.empty() ? Record() : any(receivedValues);
      case 8:
      case 9:
        return oddList(depth + 1);
      default:
        return oddRecord(depth + 1);
    }
  }
  // Mostly a value that the operation might expect
  Record valueFor(const std::string& field, const std::vector<std::string>& words) {
    // The checks go from special to general: a field that has a fitting kind of value returns
    // early, and what is left gets a word, an id or an odd number.
    if (happens(0.1)) return oddValue();
    const auto isOneOf = [&](std::initializer_list<const char*> fields) {
      return std::ranges::find(fields, field) != fields.end();
    };
    if (isOneOf({"qvuid", "uid", "target_uid", "target", "victim_id"})) {
      const std::string name = any(playerNames);
      // The server stores players under "se@" and their name, so both spellings are tried.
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
    // In the other 60% the field is treated like any other, so for example "id" also gets ids of
    // cards or odd numbers.
    if (const auto values = likely.find(field); values != likely.end() && happens(0.4))
      return any(values->second);
    if (field == "bet") return 10000;
    if (field == "queue") {
      std::string queue;
      // Each round adds two numbers, and semicolons separate all of them: two rounds may give
      // "4;17;9;250". No round gives an empty text, and one queue in 50 has 8000 rounds.
      for (std::size_t i = happens(0.02) ? 8000 : below(8); i > 0; --i) {
        queue += (queue.empty() ? "" : ";") + std::to_string(below(20)) + ";" + std::to_string(random());
      }
      return queue;
    }
    if (isOneOf({"victory", "accept", "boss_defeated", "chest_received", "fixate", "full", "use_catalyst"}))
      return happens(0.7);
    if (field.ends_with("idx") || field.ends_with("index") || isOneOf({"x", "y", "turn"})) return below(4);
    // For the remaining fields, 30% get one of the operation's own words, 49% a known id and 21%
    // an odd number.
    if (happens(0.3)) return any(words);
    return happens(0.7) ? Record(any(knownIds)) : oddNumber();
  }

  // Gives players resources, encounters, golden cards and a complete clan, so that requests can be accepted.
  void preparePlayers() {
    using core::Cell, core::CellWord;
    // Runs before the test notes what the players own, so these gifts belong to their wealth at
    // the start and don't count as unearned.
    server::Game& game = server->game();
    Record encounters = Record::array();
    for (std::uint32_t i = 0; i < 60; ++i) {
      // The three kinds of encounter take turns, and the value rises after each three cells. Cell
      // 9 gets kind 1 and value 3 % 4 = 3, cell 10 gets kind 2 and value 3 % 3 = 0. Kind 1 has
      // four values and the others three, which matches the tables at the end of `encounter`.
      const Cell cell{.state = Cell::STATE_DISCOVERED,
                      .content = Cell::CONTENT_ENCOUNTER,
                      .encounter = i % 3 + 1,
                      .encounter_value = i / 3 % (i % 3 == 0 ? 4 : 3)};
      // The index serves as the x coordinate, so no two cells share a place.
      encounters.push_back(CellWord::PackCellWithCoords(cell.storageValue(), i, 0));
    }
    game.runTransaction([&] {
      for (const std::string& name : playerNames) {
        server::Player& player = game.player("se@" + name);
        for (const char* good : {"scrolls", "runes", "tomes", "honor", "catalysts"}) player.gain(good, 10000);
        player.record["worldmap"] = encounters;
        // Makes a list of 20 copies of the first cell, which has kind 1 and value 0.
        player.record["revived"] = Record(20, encounters.front());
        player.session()["vip_ends_ms"] = player.now * 2;
        Record& items = player.user()["inv_items"]["items"];
        // These are the lessons that the parameters for "misc: finalize_tutorial" choose from.
        for (const char* lesson : {"tut_fd", "tut_goldmine", "tut_complex"}) items.erase(lesson);
        for (const std::string& card : rules().items.special_cards) items[card] = {{"N", 30}, {"L", 0}};
        for (const std::string& card : rules().items.unit_cards) {
          // Only cards that the player already has are raised. `sacrifice` leaves out cards of
          // level 0 and needs cards of equal level, so a common level gives it larger groups to
          // choose from.
          if (items.contains(card)) items[card]["L"] = 2;
        }
      }
      server::Clan* clan = game.player("se@" + playerNames.front()).clan();
      // Leaves only this function: the players' changes above are kept even if the first player
      // has no clan.
      if (!clan) return;
      clan->gain(100000000);
      for (const char* building : {"bld_clanaltar", "bld_clanfountain", "bld_clanobelisk"})
        clan->build(building, 1);
      // Makes a member the leader whose last login is at time 0, so that the clan has a long
      // absent leader when "clan: switch_leader" is sent.
      const std::string absent = clan->members().begin().key();
      game.player(absent).user()["last_login_ms"] = 0;
      clan->setLeader(absent);
    });
  }

  // Chooses among the first 20 ids of the table, which keeps this quick when many players were
  // added. An empty table gives an empty text.
  std::string anyIn(server::Database::Table table) {
    const std::vector<std::string> ids = server->database().idsAfter(table, "", 20);
    return ids.empty() ? "" : any(ids);
  }
  // The map must not be empty. Walking to the chosen entry takes time in proportion to its
  // position, which is fine for small maps.
  std::string anyKey(const auto& map) {
    return std::next(map.begin(), static_cast<int>(below(map.size())))->first;
  }

  // Parameters that the operation probably accepts from that player
  Record probablyValidParameters(const std::string& operation, const std::string& name) {
    using Table = server::Database::Table;
    // The table is built anew for each call, but only the chosen function runs, so the others draw
    // no random numbers and read nothing from the database. An operation without an entry gets an
    // empty record, which `parametersOf` then fills with random values.
    const lobby::AllItemsDatabase& items = rules().items;
    const lobby::ServerVariables& variables = rules().variables;
    const std::map<std::string, std::function<Record()>> all{
        {"building.mine_assign_slot",
         [&] {
           return Record{{"building_id", any(items.mines)}, {"index", below(24)}};
         }},
        {"building.upgrade",
         [&] {
           return Record{{"sku_id", any(items.allowed_buildings)}};
         }},
        {"trophy.open",
         [&] {
           return Record{{"sku_id", any(items.trophies)}};
         }},
        {"shop.purchase",
         [&] {
           return Record{{"sku_id", anyKey(variables.shop_pricelist)}};
         }},
        {"payment.bootstrap",
         [&] {
           return Record{{"sku_id", "emeralds." + std::to_string(below(3))}};
         }},
        {"support_card.upgrade",
         [&] {
           return Record{{"id", happens(0.5) ? any(items.spell_cards) : any(items.weapon_cards)}};
         }},
        {"unit_card.unlock_skill",
         [&] {
           return Record{{"id", any(items.unit_cards)}, {"tomes", below(3)}};
         }},
        {"fuse.card",
         [&] {
           const std::string card = anyKey(variables.fusing_recipes);
           const auto& [base, special] = variables.fusing_recipes.at(card);
           // The recipe names both ingredients with a plus sign between them, as the entry for
           // that card in the rules gives them.
           return Record{{"desired_sku", card}, {"recipe", base + "+" + special}};
         }},
        {"card: sacrifice", [&] { return sacrifice(name); }},
        {"clan: kick_member",
         [&] {
           const auto clan = server->database().find(Table::clans, "WOLVES");
           const Record members = member(clan.value_or(Record()), "members");
           // Picking a member needs at least one, so a clan without members gives an empty record.
           return members.empty()
                      ? Record::object()
                      : Record{{"qvuid",
                                std::next(members.begin(), static_cast<int>(below(members.size()))).key()}};
         }},
        {"clan: switch_leader", [] { return Record::object(); }},
        {"clan: shop_purchase",
         [&] {
           return Record{{"sku_id", anyKey(variables.clanshop_pricelist)}};
         }},
        {"clan: upgrade_building",
         [&] {
           return Record{{"sku_id", any(items.allowed_clan_buildings)}};
         }},
        {"clanwar: fetch",
         [&] {
           return Record{{"id", anyIn(Table::wars)}};
         }},
        {"clanwar: player_action", [&] { return warAction(); }},
        {"mail: action",
         [&] {
           return Record{{"id", letterTo(name)}, {"accept", happens(0.8)}};
         }},
        {"mail: delete",
         [&] {
           return Record{{"id", letterTo(name)}};
         }},
        {"misc: commit_referrer",
         [&] {
           return Record{{"uid", any(playerNames)}};
         }},
        {"misc: take_referral_program_prize", [] { return Record::object(); }},
        {"misc: fetch_duel",
         [&] {
           return Record{{"uuid", anyIn(Table::duels)}};
         }},
        {"admin: fetch_duel",
         [&] {
           return Record{{"uuid", anyIn(Table::duels)}};
         }},
        {"misc: finalize_tutorial",
         [&] {
           return Record{{"sku_id", any(std::vector{"tut_fd", "tut_goldmine", "tut_complex"})},
                         {"steps_done", below(60)}};
         }},
        {"misc: start_weeklyevent_warlock_session",
         [&] {
           return Record{{"target_card_id", any(items.warlock_cards)}};
         }},
        {"misc: weeklyevent_goblin_commit_prize",
         [&] {
           return Record{{"possible_cards", {any(items.goblin_cards)}}};
         }},
        {"worldmap: consume_encounter", [&] { return encounter(name); }},
        {"worldmap: consume_ressurected_boss", [&] {
           return Record{{"boss_power", 0.5}};
         }}};
    const auto found = all.find(operation);
    return found == all.end() ? Record::object() : found->second();
  }
  // Two of the player's cards of the same kind and level
  Record sacrifice(const std::string& name) {
    // Groups the cards by tier, subtier and level, with keys such as "3 1 2", and takes both cards
    // from one group. They are drawn independently, so they may be the same card, and in a group
    // of one they are.
    const Record owned = savedUser(name)["inv_items"]["items"];
    std::map<std::string, std::vector<std::string>> cardsByKind;
    for (const std::string& id : rules().items.unit_cards) {
      const auto* card = rules().items.find<lobby::InventoryUnitCardSKU>(id);
      const std::uint32_t level = runtime::toUnsigned(member(member(owned, id), "L"));
      if (level == 0 || card->tierless()) continue;
      const std::string kind =
          std::to_string(card->tier) + " " + std::to_string(card->subtier) + " " + std::to_string(level);
      cardsByKind[kind].push_back(id);
    }
    // Has to come before `anyKey`, which needs at least one group.
    if (cardsByKind.empty()) return Record::object();
    const auto& cards = cardsByKind[anyKey(cardsByKind)];
    return {{"id", any(cards)}, {"victim_id", any(cards)}};
  }
  Record warAction() {
    const std::string id = anyIn(server::Database::Table::wars);
    if (id.empty()) return Record::object();
    std::uint32_t turn = 0;
    // Settles the war first, so the request names the turn that the server itself has reached, and
    // not an outdated one.
    server->game().runTransaction([&] { turn = server->game().wars.loadAndSettle(id).turn(); });
    return {{"war_id", id},   {"action", any(std::vector{"move", "buff", "debuff"})},
            {"turn", turn},   {"x", below(12)},
            {"y", below(12)}, {"target", below(12)}};
  }
  Record letterTo(const std::string& name) {
    const auto letters = server->database().find(server::Database::Table::mailboxes, "se@" + name);
    // Without a mailbox or letters the id is null, so the request is still sent, but with an odd
    // value.
    return letters && !letters->empty() ? (*letters)[below(letters->size())]["id"] : Record();
  }
  // Parameters for taking something that the player has found on the map
  Record encounter(const std::string& name) {
    using core::Cell, core::CellWord;
    const Record savedMap = member(savedPlayer(name), "worldmap");
    std::vector<std::uint32_t> packedCells;
    if (savedMap.is_array()) {  // as `preparePlayers` has saved it
      savedMap.get_to(packedCells);
    } else {
      // Otherwise the map is base64 text of cells with four bytes each. Up to three bytes left
      // over at the end are ignored.
      const std::string bytes = runtime::fromBase64(runtime::toText(savedMap));
      runtime::ByteReader reader(bytes);
      while (reader.left() >= 4) packedCells.push_back(reader.read<std::uint32_t>());
    }
    // Draws cells at random instead of searching all. As more encounters are consumed, fewer cells
    // fit, so it gives up after 100 tries and returns an empty record.
    for (int tries = 0; tries < 100 && !packedCells.empty(); ++tries) {
      const std::size_t index = below(packedCells.size());
      const std::uint32_t packedCell = packedCells[index];
      const Cell cell = Cell::Decode(CellWord::cell(packedCell));
      if (cell.content != Cell::CONTENT_ENCOUNTER || cell.encounter == Cell::NO_ENCOUNTER) continue;
      // Keeps the value within the four entries of each table below.
      const std::uint32_t value = cell.encounter_value % 4;
      // The request contains the cell as it looks after it was consumed, with its coordinates
      // unchanged.
      const std::uint32_t consumedCell =
          Cell::EncodeContent(CellWord::cell(packedCell), Cell::CONTENT_CONSUMED_ENCOUNTER);
      // Sends the fields for all kinds of encounters, whichever kind it is. For kind 2 with value
      // 0 that means "chest", "runes", "SMALL" and "coins". The empty texts fill places that the
      // kind or value doesn't use, so that both can serve directly as indices.
      return {{"index", index},
              {"cell",
               CellWord::PackCellWithCoords(consumedCell, CellWord::x(packedCell), CellWord::y(packedCell))},
              {"encounter_type", std::vector{"", "boss", "chest", "resource"}[cell.encounter]},
              {"boss_power", 1},
              {"reward", std::vector{"runes", "chestkeys", "tomes", "chestkeys"}[value]},
              {"chest_type", std::vector{"SMALL", "MEDIUM", "BIG", ""}[value]},
              {"resource_type", std::vector{"coins", "catalysts", "emeralds", ""}[value]}};
    }
    return Record::object();
  }

  // Searches backwards, so the newest record with the field wins. Only fields at the top level
  // count, and the result is null if there are none.
  Record latest(const char* field) {  // the field's latest value in all received records
    for (auto value = receivedValues.rbegin(); value != receivedValues.rend(); ++value) {
      if (value->is_object() && value->contains(field)) return (*value)[field];
    }
    return nullptr;
  }
  Record parametersOf(const std::string& operation, const std::string& name) {
    const std::vector<std::string>& words = operations[operation];
    // Parameters that probably fit, or that were accepted before, are sent both unchanged and with changes.
    const auto accepted = acceptedParameters.find(operation);
    // Half of the requests start from accepted parameters, once there are some. Of the others, 70%
    // start from probably valid ones and the rest from an empty record.
    const bool usesAccepted = accepted != acceptedParameters.end() && happens(0.5);
    Record data = Record::object();
    if (usesAccepted) {
      data = accepted->second;
    } else if (happens(0.7)) {
      data = probablyValidParameters(operation, name);
      const bool staysUnchanged = !data.empty() && happens(0.5);
      // Returns before any signing, which is harmless for raids and duels, since
      // `probablyValidParameters` has no entries for them and gives an empty record.
      if (staysUnchanged) return data;
    }
    for (const std::string& word : words) {
      // Replaces a present field in 20% of the cases and adds a missing one in 70%. A request with
      // three known fields thus stays as it was about half of the time, as 0.8 * 0.8 * 0.8 is
      // 0.51.
      if (happens(data.contains(word) ? 0.2 : 0.7)) data[word] = valueFor(word, words);
    }
    // Comes after the random changes, which could otherwise overwrite the signature or the victory
    // that it covers.
    if (operation == "raid: finish") {
      data["victory"] = true;
      data["signature"] = core::calcSignature({/*victory=*/true, /*isDraw=*/false, latest("salt")});
    }
    if (operation.starts_with("duel: ")) signMove(operation.substr(6), data);
    return data;
  }
  // Signs a move correctly, whatever else is wrong with it.
  void signMove(const std::string& command, Record& data) {
    // `remember` adds the battle right after the record with the session's id, and the oldest
    // values are dropped first. So as long as that record is found, its battle is there too.
    const Record battle = latest("session_uuid").is_null() ? Record() : latest("battle");
    const std::string packed = runtime::toText(member(battle, "salt"));
    // Without a known battle the command is sent unsigned, with whatever parameters it has.
    if (packed.empty()) return;
    data["uuid"] = battle["session_uuid"];
    // The signature depends on the order of the values: first the duel's id, then the command's
    // fields as listed below, and the unpacked salt last. Commands that aren't listed sign only
    // the id and the salt.
    std::vector<Record> values{data["uuid"]};
    const std::map<std::string, std::vector<const char*>> fields{
        {"turn",
         {"turn", "card_id", "card_index", "cell_id", "my_hp", "enemy_hp", "my_turn_is_over",
          "fetched_card_id"}},
        {"endgame_check", {"my_hp", "enemy_hp"}},
        {"chat", {"smile_id"}}};
    if (const auto found = fields.find(command); found != fields.end()) {
      for (const char* field : found->second) {
        // Each value is stored before it is signed, so the signature fits the request even if the
        // value is nonsense.
        data[field] = field == std::string("my_turn_is_over") ? Record(true) : valueFor(field, knownIds);
        values.push_back(data[field]);
      }
    }
    // The salt arrives compressed and in base64, so both are undone before signing.
    values.push_back(runtime::inflate(runtime::fromBase64(packed)));
    data["signature"] = core::calcSignature(values);
  }

  void remember(const Record& record) {
    static constexpr std::size_t most = 400;
    if (!record.is_object()) return;
    receivedValues.push_back(record);
    // Wraps the whole record as "battle", so that `latest` can later return the id and the salt of
    // the same duel together.
    if (record.contains("session_uuid")) receivedValues.push_back({{"battle", record}});
    if (record.contains("mailbox")) {
      const std::string packed = runtime::toText(record["mailbox"]);
      // The mailbox is a packed list of texts. The first line of each is the id, which requests
      // about letters need.
      for (const Record& letter : runtime::parse(runtime::inflate(runtime::fromBase64(packed)))) {
        receivedValues.push_back(runtime::split(letter.get<std::string>(), "\n")[0]);  // the message's id
      }
    }
    for (const Record& value : record) {
      // Adds simple values one by one, so that they can turn up in other fields. Lists and records
      // inside the answer are only kept as parts of it.
      if (!value.is_structured() && value.size() < 200) receivedValues.push_back(value);
    }
    // Drops the oldest 200 values once there are more than 400. This limits the memory in long
    // runs and favours recent values, which are more likely to be still valid.
    if (receivedValues.size() > most)
      receivedValues.erase(receivedValues.begin(), receivedValues.begin() + most / 2);
  }

  // Returns the processor time that this thread has used, in milliseconds. Other programs hardly influence
  // it.
  static double processorTime() {
    timespec time{};
    // Counts only the calling thread. That suffices because `sendAndMeasure` calls the server's
    // turn directly in this thread.
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
  }
  struct Reply {
    // A rejected request is different from a missing answer: it gives a null record, which counts
    // as an answer.
    std::optional<Record> answer;  // not set if none arrived
    double spent = 0;              // milliseconds of the server's longest turn
  };
  Reply sendAndMeasure(Client& client, const std::string& operation, Record data) {
    Reply reply;
    // Shared with the callback, because an answer may still arrive after this function has given
    // up waiting and its local variables are gone.
    const auto answer = std::make_shared<std::optional<Record>>();  // null if the server rejects the request
    const auto onAnswer = [answer](const runtime::RecordPtr& given) { *answer = given ? *given : Record(); };
    if (operation.starts_with('/')) {
      client.link.serverPublish(operation, std::move(data), onAnswer);
    } else {
      client.send(operation, std::move(data), onAnswer);
    }
    // Waits for at most 400 turns. All clients take their turns, so that they also handle messages
    // caused by this request, but only the server's turn is measured.
    for (int i = 0; i < 400 && !*answer; ++i) {
      for (const auto& other : clients) other->application.turn();
      const double before = processorTime();
      server->turn(0);
      // Keeps the longest turn, since a single long one is what makes all other players wait.
      reply.spent = std::max(reply.spent, processorTime() - before);
      awaitSentPackets();
    }
    reply.answer = std::move(*answer);
    return reply;
  }
  // Sends a request with random parameters, and expects that the server handles it within the time limit.
  void sendRandomRequest(const std::string& name, const std::string& operation) {
    ++requestsSent;
    if (requestsSent % 500 == 0) serverLog.clear();  // saves memory
    // Relies on the names and the clients having the same order. A new login below replaces the
    // client in its place, which keeps it so.
    const std::size_t index = std::ranges::find(playerNames, name) - playerNames.begin();
    std::unique_ptr<Client>& client = clients[index];
    const Record data = parametersOf(operation, name);
    // Sends a copy, as the same data may be sent again below and kept as accepted.
    auto [answer, spent] = sendAndMeasure(*client, operation, data);
    if (answer) remember(*answer);
    if (answer && !hasFailed(*answer)) acceptedParameters[operation] = data;
    // Takes the messages out of the client, so that none is remembered twice.
    for (const Record& message : std::exchange(client->messages, {})) remember(message);

    // Requests may end a session, for instance by breaking the protocol. Without a new login, the
    // player's later requests would go unanswered and test nothing.
    const bool hasSessionEnded = !answer || !server->sessions().online("se@" + name);
    if (hasSessionEnded) {  // logs in again
      client = std::make_unique<Client>(*this, clock, server->address(), name);
      runUntil([&] { return client->isLoggedIn || !client->loginError.empty(); });
    }

    // On a busy machine any request may seem slow, so slow ones are repeated. Those that really are will be
    // slow again, or take even longer.
    for (int i = 0; i < 3 && spent > timeLimit && spent < 50 * timeLimit; ++i)
      spent = std::min(spent, sendAndMeasure(*client, operation, data).spent);
    // By now `spent` is the least of up to four measurements. Times of 50 limits or more, which is
    // one second in a normal build, aren't measured again, because a busy machine hardly explains
    // them and repeating would take long.
    if (spent > slowestTime) {
      slowestTime = spent;
      // Random data may contain invalid UTF-8, for which dump throws an exception by default.
      // Replacing such bytes keeps the report working.
      slowestRequest =
          name + ": " + operation + " " + data.dump(-1, ' ', false, Record::error_handler_t::replace);
    }
    // A failure here also ends the run, as the loop in `sendRandomRequests` stops at the first
    // one.
    EXPECT_LT(slowestTime, timeLimit) << "too slow: " << slowestRequest.substr(0, 2000);
  }

  static double numberIn(const Record& record, const char* field) {
    return runtime::toNumber(member(record, field));
  }
  // Players may own no more than what they had at the start and have earned since; this also finds numbers
  // that fell below 0, since they become huge.
  void expectNoUnearnedWealth(const std::string& name, const Record& userAtStart) {
    // Compares with the server's own counters of earnings: with 10000 runes at the start and a
    // counter that rose from 500 to 700, at most 10200 are allowed. This finds goods that were
    // gained without being counted, while `expectPlausibleEarnings` finds counters that rose too
    // far.
    const Record user = savedUser(name);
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
      const double earnedSince = numberIn(user["stats"], earned) - numberIn(userAtStart["stats"], earned);
      const bool isCoins = total == std::string_view("free_soft_currency");
      const double unearned = isCoins ? 1e7 : 0;  // coins may also be bought, or won from others
      EXPECT_LE(numberIn(user, total), numberIn(userAtStart, total) + earnedSince + unearned)
          << name << " has too much: " << total;
    }
  }
  // Players may earn no more than this in so many hours of the game's clock.
  void expectPlausibleEarnings(const std::string& name, const Record& userAtStart, double hours) {
    // The limits have a fixed part, so that short runs with a few large rewards pass, and a part
    // that grows with time. After 10 hours they are 250000 coins and 3000 emeralds.
    const Record stats = savedUser(name)["stats"];
    const Record& statsAtStart = userAtStart["stats"];
    const double coins =
        numberIn(stats, "softcurrency_earned") - numberIn(statsAtStart, "softcurrency_earned");
    const double emeralds =
        numberIn(stats, "hardcurrency_earned") - numberIn(statsAtStart, "hardcurrency_earned");
    if (minutes > 0) {
      std::cout << name << " has earned " << coins << " coins, " << emeralds << " emeralds in " << hours
                << " h\n";
    }
    EXPECT_LT(coins, 50000 + 20000 * hours) << name << " has earned too many coins";
    EXPECT_LT(emeralds, 2000 + 100 * hours) << name << " has earned too many emeralds";
  }

  void printReport() {
    // Operations that were never accepted were only tested up to their checks. An entry in
    // `probablyValidParameters` can get them further.
    for (const std::string& operation : operationNames) {
      const bool wasAccepted = acceptedParameters.contains(operation);
      if (!wasAccepted) std::cout << "never accepted: " << operation << "\n";
    }
    std::cout << requestsSent << " requests; the slowest took " << slowestTime
              << " ms: " << slowestRequest.substr(0, 300) << "\n";
  }

  // Ids and other texts that requests may contain
  void collectKnownIds() {
    // Besides real ids the list gets texts at the edge of validity, such as an empty one, numbers
    // as text and a player's prefix without a name. It also supplies the keys of odd records.
    const lobby::AllItemsDatabase& items = rules().items;
    for (const lobby::CatalogueList* ids :
         {&items.unit_cards, &items.special_cards, &items.fuse2_cards, &items.boosters, &items.catalysts,
          &items.chests, &items.elixirs, &items.vips, &items.mines, &items.trophies, &items.goblin_cards,
          &items.warlock_cards}) {
      knownIds.insert(knownIds.end(), ids->begin(), ids->end());
    }
    for (const auto& [map, cells] : rules().maps) knownIds.push_back(map);
    for (const char* other : {"Green Oath", "RATING", "global_en", "", "0", "-1", "se@", "@", "~"})
      knownIds.push_back(other);
  }
  void logInPlayers() {
    for (int i = 0; i < numPlayers; ++i) {
      // The name is added before the login, and both follow the same order, on which finding a
      // player's client depends.
      playerNames.push_back("vandal" + std::to_string(i));
      logIn(playerNames.back());
      skipTime(1s);
    }
  }
  // Adds players who are never online, but whom searches have to skip.
  void addOtherPlayers(int count) {
    // Copies the first player, so the others have a complete and plausible record. Ratings repeat
    // after 1000 players: with 10000 of them, ten share each rating from 0 to 999.
    Record player = savedPlayer(playerNames.front());
    server->database().runTransaction([&] {
      for (int i = 0; i < count; ++i) {
        player["user"]["rating"] = i % 1000;
        server->database().save(server::Database::Table::players, "se@other" + std::to_string(i), player);
      }
    });
  }

  // Sends requests with random parameters, many of which are valid or nearly so. Ends when enough were sent,
  // the time is up, or the server has needed too long for one of them.
  void sendRandomRequests() {
    // Real time, unlike the game's clock that `skipRandomTime` moves on.
    const std::time_t end = std::time(nullptr) + static_cast<std::time_t>(minutes * 60);
    while (!HasFailure()) {
      // Repeated measurements don't count as requests, so the short run draws exactly 3000 random
      // ones unless something fails.
      const bool isDone = minutes > 0 ? std::time(nullptr) >= end : requestsSent == 3000;
      if (isDone) return;
      const std::string& player = any(playerNames);
      const std::string& operation = any(operationNames);
      sendRandomRequest(player, operation);
      skipRandomTime();
    }
  }
  // Moves the game's clock so that timers run out and days change. In a short run about 60 jumps
  // of 20 seconds are to be expected, and a jump of three days in roughly every second run.
  void skipRandomTime() {
    if (happens(0.0002)) return skipTime(3 * 24h);
    if (happens(0.02)) return skipTime(20s);
    skipTime(100ms);
  }
};

// Usually a short run with rich players. Developers can start longer ones, and with other players.
TEST_F(RandomRequests, OddRequestsNeitherStopTheServerNorMakeAnybodyRich) {
  // Taken after the constructor has given the players their goods, and before the first random
  // request.
  std::map<std::string, Record> usersAtStart;
  for (const std::string& name : playerNames) usersAtStart[name] = savedUser(name);
  const double startTime = clock->milliseconds();

  sendRandomRequests();
  const bool wasStartedByHand = minutes > 0;
  if (wasStartedByHand) printReport();
  // A new player has to get in, which also shows that the server still handles connections and not
  // just the sessions it already had.
  EXPECT_TRUE(logIn("newcomer").isLoggedIn) << "the server should still work";

  const bool areSuperusers = playersModel == "keeper";
  // The time limit and the login above are still checked for them.
  if (areSuperusers) return;  // they can give themselves anything
  // The game's clock is in milliseconds and includes the skipped time, so a jump of three days
  // allows for 72 more hours of earnings.
  const double hours = (clock->milliseconds() - startTime) / 3600e3;
  for (const auto& [name, userAtStart] : usersAtStart) {
    expectNoUnearnedWealth(name, userAtStart);
    expectPlausibleEarnings(name, userAtStart, hours);
  }
}

}  // namespace
