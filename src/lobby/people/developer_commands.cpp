/*
 * Registers the console commands and turns what is typed into requests to the game server or into
 * local actions. `bindConsoleCommands` hands callbacks to the console; when a command needs the
 * server, its callback builds a record, with "me" or "my" replaced by `idOf` or `tagOf`, and
 * passes it to `ask`, which prints errors and leaves successful answers to the command.
 * `broadcast` contacts the server directly, because it prints something for each outcome.
 * `console_` has to be set before the four bind methods run. The callbacks capture `this`, so this
 * object must exist as long as commands or answers can arrive.
 */
#include "lobby/people/developer_commands.h"

#include <fstream>
#include <iterator>
#include <nlohmann/json.hpp>

#include "gui/developer_console.h"
#include "gui/display_tree.h"
#include "lobby/client.h"
#include "lobby/replays.h"
#include "lobby/rules/card_rules.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

// An empty text has to give no words, since callers compare the count with the number of
// arguments. With one empty word, `/reset` without a uid would pass as complete.
static std::vector<std::string> wordsOf(const std::string& text) {
  if (text.empty()) return {};  // `split` would return one empty word
  return runtime::split(text, " ");
}

void DeveloperCommands::bindConsoleCommands() {
  console_ = client_.frame.dev_console.get();
  bindInspection();
  bindChanges();
  bindRestrictions();
  bindClans();
}

// One string provides the name, the number of arguments and the help text. "addcard uid card_id"
// has three words, so `addcard` only runs with exactly two arguments, and `run` can index these
// without checking the size.
void DeveloperCommands::addWithSyntax(const std::string& syntax, std::function<void(const Words&)> run,
                                      SyntaxHint hint) {
  const Words words = wordsOf(syntax);  // the command's name, then a word for each argument
  // Captures copies, since the command runs long after `syntax` and `words` have gone out of
  // scope.
  const auto check_and_run = [=, this, run = std::move(run)](const std::string& text) {
    const Words arguments = wordsOf(text);
    const bool is_complete = arguments.size() == words.size() - 1;
    if (is_complete) {
      run(arguments);
    } else if (hint == SyntaxHint::asError) {
      console_->error("syntax: /" + syntax);
    } else {
      console_->info("syntax: /" + syntax);
    }
  };
  console_->addCommand(words[0], check_and_run);
}

// An answer ends in one of three ways: null is a timeout, which is printed only with `printError`;
// an `error_msg` that isn't null is printed; otherwise `on_success` gets the answer. So
// `on_success` needs no check for these two failures, but has to check errors that a command
// reports in other fields.
void DeveloperCommands::ask(const std::string& command, Record data, AnswerCallback on_success,
                            OnTimeout on_timeout) {
  const auto on_answer = [this, on_success = std::move(on_success), on_timeout](const RecordPtr& answer) {
    if (!answer) {
      if (on_timeout == OnTimeout::printError) console_->error("error: request timeout...");
      return;
    }
    const Record& error = member(*answer, "error_msg");
    if (error.is_null()) {
      on_success(*answer);
    } else {
      console_->error("error: " + toText(error));
    }
  };
  client_.server.Command("admin", command, std::move(data), on_answer);
}

// A field that isn't text is skipped silently, so `showUser` can try several fields and print
// those it finds. The console's variable then keeps the value that an earlier command has stored.
void DeveloperCommands::showRecord(const Record& answer, const char* field, const char* variable,
                                   const char* caption) {
  if (!member(answer, field).is_string()) return;
  // The field contains JSON as text. It is parsed so that the variable holds a record instead of
  // one long string.
  const Record record = runtime::parseOrNull(toText(answer[field]));
  console_->store(variable, record);
  console_->info(caption, record.dump());
}

// Other words are returned as they are, without checking that such a player exists. The session is
// read at each call, so "me" follows the account after a new login.
std::string DeveloperCommands::idOf(const std::string& word) const {
  if (word == "me") return client_.session->user_profile.uid;
  return word;
}

std::string DeveloperCommands::tagOf(const std::string& word) const {
  if (word != "my") return word;
  // A missing tag and an empty one both mean that the player has no clan.
  const std::string own_tag = client_.session->user.clanTag.value_or("");
  if (own_tag.empty()) console_->error("not in clan");
  return own_tag;
}

// Inspection

// Adds commands that show something, and change nothing in the game.
void DeveloperCommands::bindInspection() {
  // Commands added directly with `addCommand` get all their arguments as one text, without a check
  // of their number. Here it is ignored.
  console_->addCommand("me", [this](const auto&) { console_->info(client_.session->user_profile.uid); });
  console_->addCommand("exit", [this](const auto&) { console_->hide(); });
  console_->addCommand("tree", [this](const auto&) {
    const std::string tree = gui::TraceDisplayObject(client_.gui.displayList.container());
    console_->info(tree);
  });
  console_->addCommand("frames", [this](const std::string& off) {
    // Any other text adds the graph, even an empty one. The label is also what `removeGraph` finds
    // the graph by, so it has to be the same in both calls.
    if (off == "off") return console_->graphs->removeGraph("frame, ms");
    // The graph gets a function instead of a number, so it can read the time of later frames. The
    // factor turns seconds into milliseconds: 0.016 is shown as 16.
    const auto frame_time = [this] { return client_.loop.lastFrameTime() * 1000; };
    console_->graphs->addGraph("frame, ms", frame_time);
  });
  console_->addCommand("clear_options", [this](const auto&) {
    client_.options.clear();
    console_->info("done");
  });
  console_->addCommand("user", [this](const std::string& id) { showUser(idOf(id)); });
  // The example's id contains the tag, power and insignia of both clans, the setting, the map's size and the
  // start in Unix seconds.
  console_->addCommand("watch_clanwar", [this](const std::string& id) {
    if (!id.empty()) return client_.navigator.showClanWar(id);
    console_->info("syntax: /watch_clanwar WOLVES@4100@2@BEARS@4000@1@grass@6@1700000000");
  });
  console_->addCommand("duel_log", [this](const std::string& uuid) {
    if (uuid.empty()) return console_->info("syntax: /duel_log uuid");
    saveDuelLog(uuid);
  });
}

// Prints what the server has stored about a player.
void DeveloperCommands::showUser(const std::string& id) {
  const auto on_success = [this](const Record& answer) {
    showRecord(answer, "session", "user_session", "session:");
    showRecord(answer, "info", "user_info", "user:");
    showRecord(answer, "personal", "personal_info", "personal:");
    // Unlike the three parts above, this value isn't JSON packed into a text, so it is printed
    // directly and not stored as a variable.
    const Record& donation = member(answer, "donation_value");
    if (!donation.is_null()) console_->info("donation_value:", donation.dump());
  };
  ask("user_info", {{"uid", id}}, on_success);
}

// Saves a finished duel as duel_log.json, in the form that replays have.
void DeveloperCommands::saveDuelLog(const std::string& uuid) {
  const auto on_success = [this, uuid](const Record& answer) {
    // `ask` has only handled `error_msg`. This command can also report a failure in `error`, which
    // has to be checked before the duel is unpacked.
    const Record& error = member(answer, "error");
    if (!error.is_null()) return console_->error("error: " + toText(error));

    const std::string packed_duel = toText(member(answer, "duel"));
    const RecordPtr duel = parseAndPrepareDuelForReplay(client_.items, uuid, packed_duel);
    const std::string text = duel->dump();
    const std::filesystem::path file = client_.application.files.userPath("duel_log.json");
    // The temporary stream is closed at the end of this statement, so its buffer is written before
    // the size is printed. An earlier duel_log.json is overwritten.
    std::ofstream(file) << text;
    console_->info("done.", file.string(), "(" + std::to_string(text.size()) + " bytes)");
  };
  ask("fetch_duel", {{"uuid", uuid}}, on_success);
}

// Changes

// Adds commands that change what the server has stored about players.
void DeveloperCommands::bindChanges() {
  const auto done = [this](const Record&) { console_->info("done"); };
  const auto add_resource_cmd = [this](const std::string& args_str) { addResource(wordsOf(args_str)); };
  console_->addCommand("add", add_resource_cmd);
  // Puts the player in front, so "coins 500" becomes "me coins 500" and has the three words that
  // `addResource` expects. The lambda is captured by value, as it is a local variable of this
  // method.
  console_->addCommand(
      "addme", [add_resource_cmd](const std::string& arguments) { add_resource_cmd("me " + arguments); });
  // The first word is passed on unchanged, because `addCard` resolves "me" itself, whereas
  // `resetUser` expects an id.
  addWithSyntax("addcard uid card_id", [this](const Words& words) { addCard(words[0], words[1]); });
  console_->addCommand("reset_tops", [this, done](const std::string& id) {
    ask("reset_tops", {{"uid", idOf(id)}}, done);
  });
  addWithSyntax("reset uid", [this](const Words& words) { resetUser(idOf(words[0])); });
  addWithSyntax("copy uid", [this, done](const Words& words) {
    ask("copy_user", {{"uid", idOf(words[0])}}, done);
  });
  console_->addCommand("broadcast", [this](const std::string& pincode) { broadcast(pincode); });
}

// `words` are player, resource and amount, such as "me", "coins" and "500".
void DeveloperCommands::addResource(const Words& words) {
  // Checked here and not by `addWithSyntax`, since the help consists of two lines, for `add` and
  // `addme`. Both commands end up in this method.
  if (words.size() != 3) {
    const std::string resources =
        "[emeralds|coins|catalysts|miners|scrolls|tomes|rating|honor|base|league|all] amount";
    console_->info("syntax: /add uid " + resources);
    console_->info("syntax: /addme " + resources);
    return;
  }

  const std::string id = idOf(words[0]);
  const std::string& resource = words[1];
  const auto amount = runtime::toInteger(std::string_view(words[2]));
  // The card levels are sent with every resource, so that the choice of what to add is left to the
  // server.
  const Record data = {
      {"uid", id}, {"resource", resource}, {"amount", amount}, {"support_cards", highestSupportCardLevels()}};
  const auto on_success = [this](const Record& answer) { console_->info(toText(member(answer, "result"))); };
  // Without `printError`, a timeout would look like a command that is still waiting for its
  // answer.
  ask("add_resource", data, on_success, OnTimeout::printError);
}

// Returns the highest level of each support card (spells and weapons) by id. The server adds these cards if
// the resource is "base" or "all".
Record DeveloperCommands::highestSupportCardLevels() const {
  // Starts as an object, so that it is sent as {} and not as null if there are no cards.
  Record levels = Record::object();
  // The tier itself is the index, so entry 0 is never read. The highest level depends on the tier
  // alone: all spells and weapons of tier 3 get `supportCardMaxLevel(3)`.
  for (std::uint32_t tier = 1; tier <= 5; ++tier) {
    const auto& cards = client_.items.cards_by_tier[tier];
    const std::uint32_t highest_level = supportCardMaxLevel(tier);
    for (const std::string& spell : cards.spells) levels[spell] = highest_level;
    for (const std::string& weapon : cards.weapons) levels[weapon] = highest_level;
  }
  return levels;
}

// Gives the player a card.
void DeveloperCommands::addCard(const std::string& player, const std::string& card_id) {
  // The id is looked up locally first, so a mistyped one is reported at once and no request is
  // sent.
  const auto* card = client_.items.find<InventoryCardSKU>(card_id);
  if (!card) return console_->error("card " + card_id + " is not found in database");
  const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(card);  // null for spells and weapons
  // For spells and weapons, `&&` stops at the null pointer before `tierless` is read, and
  // `skilled` is sent as false.
  const bool is_skilled = unit && unit->tierless();                    // other units unlock their skill later
  const Record data = {{"uid", idOf(player)}, {"card_id", card_id}, {"skilled", is_skilled}};
  ask("add_card", data, [this](const Record&) { console_->info("done"); });
}

// Lets a player start from the beginning.
void DeveloperCommands::resetUser(const std::string& id) {
  const auto on_success = [this, id](const Record&) {
    // Ids are compared instead of the typed words, so typing one's own id in full works like "me".
    // As this happens when the answer arrives, the local options are only cleared if the reset
    // account is the one logged in by then.
    const bool is_own_id = id == idOf("me");
    if (is_own_id) client_.options.clear();
    console_->info("done");
  };
  ask("reset_user", {{"uid", id}}, on_success);
}

// Sends the letter in broadcast.json to all players.
void DeveloperCommands::broadcast(const std::string& pincode) {
  const std::filesystem::path file = client_.application.files.userPath("broadcast.json");
  std::ifstream stream(file);
  if (!stream) return console_->error(file.string() + " is missing");
  console_->info("It reads " + file.string());
  // The empty braces stand for the end of the stream. This iterator reads the characters as they
  // are, including spaces and line breaks.
  const auto text = std::string(std::istreambuf_iterator(stream), {});
  const Record letter = runtime::parseOrNull(text);
  // The fields are looked up by name below, so an array or a single number is rejected just like
  // text that can't be parsed.
  if (!letter.is_object()) return console_->error("JSON file corrupted");

  Record data = {{"pincode", pincode}};
  // Only these five fields are copied, and others in the file aren't sent. The first missing one
  // ends the command before anything is sent; a field that is null counts as present.
  for (const char* field : {"locale", "text", "reward_type", "reward_amount", "expiration_days"}) {
    if (!letter.contains(field)) return console_->error("'" + std::string(field) + "' field not found");
    data[field] = letter[field];
  }
  // These may be written as texts.
  data["reward_amount"] = runtime::toUnsigned(data["reward_amount"]);
  data["expiration_days"] = runtime::toUnsigned(data["expiration_days"]);

  // `ask` isn't used here, since it would call `on_success` only if there is no error, while
  // "done." has to follow all three outcomes.
  const auto on_answer = [this](const RecordPtr& answer) {
    if (!answer) {
      console_->error("unknown server error occurred");
    } else if (const Record& error = member(*answer, "error_msg"); !error.is_null()) {
      console_->error("error occurred: " + toText(error));
    }
    console_->info("done.");  // marks the end of the command, even if it has failed
  };
  client_.server.Command("admin", "broadcast_email", data, on_answer);
}

// Bans

// Adds the commands ban, unban, mute and unmute.
void DeveloperCommands::bindRestrictions() {
  // `type` has to be a `std::string`, as `+` can't join two character pointers. The first round
  // adds "ban" with three arguments and "unban" with one, the second does the same for "mute".
  for (const std::string type : {"ban", "mute"}) {
    // The reason has to be a single word: a space in it would start a fourth argument, and the
    // syntax would be printed instead.
    addWithSyntax(type + " uid minutes reason", [this, type](const Words& words) {
      const std::string id = idOf(words[0]);
      const auto minutes = runtime::toInteger(std::string_view(words[1]));
      const std::string& reason = words[2];
      restrictUser({{"type", type}, {"uid", id}, {"period", minutes}, {"reason", reason}});
    });

    const std::string opposite = "un" + type;
    addWithSyntax(opposite + " uid", [this, opposite](const Words& words) {
      // Lifting a restriction needs neither a period nor a reason, so these fields are left out.
      restrictUser({{"type", opposite}, {"uid", idOf(words[0])}});
    });
  }
}

void DeveloperCommands::restrictUser(Record data) {
  const auto on_success = [this](const Record&) { console_->info("done"); };
  ask("restrict_user", std::move(data), on_success, OnTimeout::printError);
}

// Clans

void DeveloperCommands::bindClans() {
  // Short for "delete clan war"
  console_->addCommand("dcw", [this](const std::string& id) {
    ask("delete_clan_war", {{"id", id}}, [this](const Record&) { console_->info("done"); });
  });
  const auto show_clan = [this](const Words& words) {
    const std::string tag = tagOf(words[0]);
    if (!tag.empty()) showClan(tag);  // otherwise tagOf has printed the error
  };
  const auto add_funds = [this](const Words& words) {
    // The amount comes before the tag here, while in `add` it is the last word.
    const std::uint32_t amount = runtime::toUnsigned(Record(words[0]));  // 0 if it isn't a number
    const std::string tag = tagOf(words[1]);
    if (!tag.empty()) addClanFunds(tag, amount);  // otherwise tagOf has printed the error
  };
  addWithSyntax("clan_info tag", show_clan, SyntaxHint::asError);
  addWithSyntax("clan_add_funds amount tag", add_funds, SyntaxHint::asError);
}

void DeveloperCommands::showClan(const std::string& tag) {
  const auto on_success = [this](const Record& answer) { showRecord(answer, "clan", "clan_info", "clan:"); };
  ask("clan_info", {{"tag", tag}}, on_success);
}

// "done" is only printed if the answer contains the clan as text. An answer with neither `clan`
// nor `error_msg` prints nothing.
void DeveloperCommands::addClanFunds(const std::string& tag, std::uint32_t amount) {
  const auto on_success = [this](const Record& answer) {
    const bool is_added = member(answer, "clan").is_string();
    if (is_added) console_->info("done");
  };
  ask("clan_add_funds", {{"tag", tag}, {"amount", amount}}, on_success);
}

}  // namespace lobby
