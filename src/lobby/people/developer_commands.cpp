#include "lobby/people/developer_commands.h"

#include <fstream>
#include <iterator>
#include <nlohmann/json.hpp>

#include "gui/developer_console.h"
#include "gui/tools.h"
#include "lobby/client.h"
#include "lobby/replays.h"
#include "lobby/rules/card_rules.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

static std::vector<std::string> wordsOf(const std::string& text) {
  return text.empty() ? std::vector<std::string>() : runtime::split(text, " ");
}

void DeveloperCommands::bindConsoleCommands() {
  console_ = client_.frame.dev_console.get();
  bindInspection();
  bindChanges();
  bindRestrictions();
  bindClans();
}

void DeveloperCommands::addWithSyntax(const std::string& name, std::size_t argument_count,
                                      const std::string& syntax, std::function<void(const Words&)> run) {
  const auto checkAndRun = [this, argument_count, syntax, run = std::move(run)](const std::string& text) {
    const Words arguments = wordsOf(text);
    if (arguments.size() != argument_count) return console_->info("syntax: /" + syntax);
    run(arguments);
  };
  console_->addCommand(name, checkAndRun);
}

void DeveloperCommands::ask(const std::string& command, Record data, AnswerCallback on_success,
                            OnTimeout on_timeout) {
  const auto on_answer = [this, on_success = std::move(on_success), on_timeout](const RecordPtr& answer) {
    if (!answer) {
      if (on_timeout == OnTimeout::printError) console_->error("error: request timeout...");
      return;
    }
    const Record& error = member(*answer, "error_msg");
    if (!error.is_null()) return console_->error("error: " + toText(error));
    on_success(*answer);
  };
  client_.server.Command("admin", command, std::move(data), on_answer);
}

void DeveloperCommands::showRecord(const Record& answer, const char* field, const char* variable,
                                   const char* caption) {
  if (!member(answer, field).is_string()) return;
  const Record record = runtime::parseOrNull(toText(answer[field]));
  console_->store(variable, record);
  console_->info(caption, record.dump());
}

std::string DeveloperCommands::idOf(const std::string& word) const {
  return word == "me" ? client_.session->user_profile.uid : word;
}

std::string DeveloperCommands::tagOf(const std::string& word) const {
  if (word != "my") return word;
  const std::string own_tag = client_.session->user.clanTag.value_or("");
  if (own_tag.empty()) console_->error("not in clan");
  return own_tag;
}

// Inspection

void DeveloperCommands::bindInspection() {
  console_->addCommand("me", [this](const auto&) { console_->info(client_.session->user_profile.uid); });
  console_->addCommand("exit", [this](const auto&) { console_->hide(); });
  console_->addCommand("tree", [this](const auto&) {
    console_->info(gui::TraceDisplayObject(client_.gui.displayList.container()));
  });
  console_->addCommand("frames", [this](const std::string& off) {
    if (off == "off") return console_->removeGraph("frame, ms");
    console_->addGraph("frame, ms", [this] { return client_.loop.lastFrameTime() * 1000; });
  });
  console_->addCommand("clear_options", [this](const auto&) {
    client_.options.clear();
    console_->info("done");
  });
  console_->addCommand("user", [this](const std::string& id) {
    ask("user_info", {{"uid", idOf(id)}}, [this](const Record& answer) {
      showRecord(answer, "session", "user_session", "session:");
      showRecord(answer, "info", "user_info", "user:");
      showRecord(answer, "personal", "personal_info", "personal:");
      if (const Record& value = member(answer, "donation_value"); !value.is_null()) {
        console_->info("donation_value:", value.dump());
      }
    });
  });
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

void DeveloperCommands::saveDuelLog(const std::string& uuid) {
  ask("fetch_duel", {{"uuid", uuid}}, [this, uuid](const Record& answer) {
    if (const Record& error = member(answer, "error"); !error.is_null()) {
      return console_->error("error: " + toText(error));
    }
    const std::string text =
        parseAndPrepareDuelForReplay(client_.items, uuid, toText(member(answer, "duel")))->dump();
    const std::filesystem::path file = client_.application.userFile("duel_log.json");
    std::ofstream(file) << text;
    console_->info("done.", file.string(), "(" + std::to_string(text.size()) + " bytes)");
  });
}

// Changes

void DeveloperCommands::bindChanges() {
  const auto done = [this](const Record&) { console_->info("done"); };
  console_->addCommand("add", [this](const std::string& arguments) { add_resource_cmd(arguments); });
  console_->addCommand(
      "addme", [this](const std::string& arguments) { add_resource_cmd(idOf("me") + " " + arguments); });
  addWithSyntax("addcard", 2, "addcard uid card_id", [this, done](const Words& words) {
    const std::string& player = words[0];
    const std::string& card_id = words[1];
    const auto* card = client_.items.find<InventoryCardSKU>(card_id);
    if (!card) return console_->error("card " + card_id + " is not found in database");
    const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(card);
    const bool isSkilled = unit && unit->tierless();  // other units unlock their skill later
    ask("add_card", {{"uid", idOf(player)}, {"card_id", card_id}, {"skilled", isSkilled}}, done);
  });
  console_->addCommand("reset_tops", [this, done](const std::string& id) {
    ask("reset_tops", {{"uid", idOf(id)}}, done);
  });
  addWithSyntax("reset", 1, "reset uid", [this, done](const Words& words) {
    const std::string id = idOf(words[0]);
    ask("reset_user", {{"uid", id}}, [this, id, done](const Record& answer) {
      if (id == idOf("me")) client_.options.clear();
      done(answer);
    });
  });
  addWithSyntax("copy", 1, "copy uid", [this, done](const Words& words) {
    ask("copy_user", {{"uid", idOf(words[0])}}, done);
  });
  console_->addCommand("broadcast", [this](const std::string& pincode) { broadcast(pincode); });
}

// Arguments: player, resource, amount
void DeveloperCommands::add_resource_cmd(const std::string& args_str) {
  const Words words = wordsOf(args_str);
  if (words.size() != 3) {
    const std::string resources =
        "[emeralds|coins|catalysts|miners|scrolls|tomes|rating|honor|base|league|all] amount";
    console_->info("syntax: /add uid " + resources);
    return console_->info("syntax: /addme " + resources);
  }
  // Support cards (spells and weapons) by id. The server adds them if the resource is "base" or "all".
  Record highest_levels = Record::object();
  for (std::uint32_t tier = 1; tier <= 5; ++tier) {
    const auto& set = client_.items.cards_by_tier[tier];
    for (const auto* ids : {&set.spells, &set.weapons}) {
      for (const std::string& id : *ids) highest_levels[id] = supportCardMaxLevel(tier);
    }
  }
  ask(
      "add_resource",
      {{"uid", idOf(words[0])},
       {"resource", words[1]},
       {"amount", runtime::toInteger(std::string_view(words[2]))},
       {"support_cards", highest_levels}},
      [this](const Record& answer) { console_->info(toText(member(answer, "result"))); },
      OnTimeout::printError);
}

// Sends the letter in broadcast.json to all players.
void DeveloperCommands::broadcast(const std::string& pincode) {
  const std::filesystem::path file = client_.application.userFile("broadcast.json");
  std::ifstream stream(file);
  if (!stream) return console_->error(file.string() + " is missing");
  console_->info("It reads " + file.string());
  const Record letter = runtime::parseOrNull(std::string(std::istreambuf_iterator(stream), {}));
  if (!letter.is_object()) return console_->error("JSON file corrupted");
  Record data = {{"pincode", pincode}};
  for (const char* field : {"locale", "text", "reward_type", "reward_amount", "expiration_days"}) {
    if (!letter.contains(field)) return console_->error("'" + std::string(field) + "' field not found");
    data[field] = letter[field];
  }
  for (const char* number : {"reward_amount", "expiration_days"})
    data[number] = runtime::toUnsigned(data[number]);
  client_.server.Command("admin", "broadcast_email", data, [this](const RecordPtr& answer) {
    if (!answer) {
      console_->error("unknown server error occurred");
    } else if (const Record& error = member(*answer, "error_msg"); !error.is_null()) {
      console_->error("error occurred: " + toText(error));
    }
    console_->info("done.");  // marks the end of the command, even if it has failed
  });
}

// Bans

void DeveloperCommands::bindRestrictions() {
  for (const std::string type : {"ban", "mute"}) {
    const auto restrict_user = [this](Record data) {
      ask(
          "restrict_user", std::move(data), [this](const Record&) { console_->info("done"); },
          OnTimeout::printError);
    };
    addWithSyntax(type, 3, type + " uid minutes reason", [=, this](const Words& words) {
      restrict_user({{"type", type},
                     {"uid", idOf(words[0])},
                     {"period", runtime::toInteger(std::string_view(words[1]))},
                     {"reason", words[2]}});
    });
    addWithSyntax("un" + type, 1, "un" + type + " uid", [=, this](const Words& words) {
      restrict_user({{"type", "un" + type}, {"uid", idOf(words[0])}});
    });
  }
}

// Clans

void DeveloperCommands::bindClans() {
  // Short for "delete clan war"
  console_->addCommand("dcw", [this](const std::string& id) {
    ask("delete_clan_war", {{"id", id}}, [this](const Record&) { console_->info("done"); });
  });
  console_->addCommand("clan_info", [this](const std::string& arguments) {
    const Words words = wordsOf(arguments);
    if (words.size() != 1) return console_->error("syntax: /clan_info tag");
    const std::string tag = tagOf(words[0]);
    if (tag.empty()) return;  // tagOf has printed the error
    ask("clan_info", {{"tag", tag}},
        [this](const Record& answer) { showRecord(answer, "clan", "clan_info", "clan:"); });
  });
  console_->addCommand("clan_add_funds", [this](const std::string& arguments) {
    const Words words = wordsOf(arguments);
    if (words.size() != 2) return console_->error("syntax: /clan_add_funds amount tag");
    const std::uint32_t amount = runtime::toUnsigned(Record(words[0]));  // 0 if it isn't a number
    const std::string tag = tagOf(words[1]);
    if (tag.empty()) return;  // tagOf has printed the error
    ask("clan_add_funds", {{"tag", tag}, {"amount", amount}}, [this](const Record& answer) {
      if (member(answer, "clan").is_string()) console_->info("done");
    });
  });
}

}  // namespace lobby
