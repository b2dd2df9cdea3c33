#include "server/duel.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "core/duel_signature.h"
#include "runtime/text.h"
#include "server/game.h"

using runtime::member, runtime::Record, runtime::toInteger, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr double gathering = 10000, loading = 60000, patience = 60000;  // milliseconds
static constexpr int mostSkips = 3;
static constexpr std::size_t longestLog = 100000;

// The operations that carry a signature, and what it covers between the duel's id and its salt
static const std::map<std::string, std::vector<const char*>> signedFields = {
    {"turn",
     {"turn", "card_id", "card_index", "cell_id", "my_hp", "enemy_hp", "my_turn_is_over", "fetched_card_id"}},
    {"pass", {"turn", "my_turn_is_over", "pass_card_id", "card_index", "fetched_card_id"}},
    {"endgame_check", {"my_hp", "enemy_hp"}},
    {"skip_turn", {}},
    {"anim_done", {}},
    {"chat", {"smile_id"}},
    {"retreat", {}},
};

Duel::Duel(Game& game, Setup given, Ended ended)
    : setup(std::move(given)),
      uuid(toText(member(*setup.battle, "session_uuid"))),
      players{toText((*setup.battle)["players"][0]), toText((*setup.battle)["players"][1])},
      game_(game),
      ended_(std::move(ended)),
      begun_(game.clock.milliseconds()),
      mover_(toInteger(member(*setup.battle, "first_turn_player_index"))) {
  if (!setup.againstComputer) due_ = game_.after(gathering, [this] { end(""); });
}

Record Duel::command(int side, const Record& request) {
  std::string command = toText(member(request, "command"));
  const bool isMove = command == "turn";
  if (isMove && request.contains("pass_card_id")) command = "pass";
  if (const auto fields = signedFields.find(command); fields != signedFields.end()) {
    std::vector<Record> values{uuid};
    for (const char* name : fields->second) values.push_back(member(request, name));
    values.push_back(setup.salt);
    demand(member(request, "signature") == core::calcSignature(values), "the signature doesn't fit");
  }

  Record answer = Record::object();
  if (command == "able_to_bootstrap") {
    getReady(side);
  } else if (command == "bootstrap_finished") {
    answer["opponent_bootstrapped"] = finishLoading(side);
  } else if (isMove) {
    move(side, request);
  } else if (command == "skip_turn") {
    skip(side);
  } else if (command == "chat") {
    tell(1 - side, "chat", {{"smile_id", toInteger(member(request, "smile_id"))}});
  } else if (command == "endgame_check") {
    checkEnd(side, request);
  } else if (command == "retreat") {
    if (playing()) {
      endBy(side, "RETREAT");
    } else {
      leave(side);
    }
  } else {
    demand(command == "anim_done", "no such command");
  }
  return answer;
}

// Before the first move

void Duel::getReady(int side) {
  if (ready[0] && ready[1]) return;
  ready[side] = true;
  if (!ready[1 - side]) return;
  for (const std::string& player : players) game_.push(player, {{"__cmd", "matchmaker.able_to_bootstrap"}});
  due_ = game_.after(loading, [this] { end("NOT_STARTED"); });
}

bool Duel::finishLoading(int side) {
  const bool first = !loaded_[side];
  loaded_[side] = true;
  if (first && loaded_[1 - side]) {
    tell(1 - side, "opponent_bootstrapped", {});
    begun_ = game_.clock.milliseconds();
    await();
  }
  return loaded_[1 - side];
}

void Duel::leave(int side) {
  if (setup.againstComputer && log_.empty()) return end("NOT_STARTED");  // he may not even have seen it
  if (playing()) return endBy(side, "GONE");
  if (ready[0] && ready[1]) return end("NOT_STARTED");
  ready[side] = false;
  ready[1 - side] = true;
  end("");
}

// Moves

void Duel::move(int side, const Record& request) {
  const bool passes = request.contains("pass_card_id"), isOver = member(request, "my_turn_is_over") == true;
  const auto card = [&](const char* name) {
    std::string id = toText(member(request, name));
    demand(id.empty() || game_.rules.items.find(id), "no such card");
    return id;
  };
  const std::string placed = card(passes ? "pass_card_id" : "card_id"), drawn = card("fetched_card_id");
  const std::string slot = std::to_string(toUnsigned(member(request, "card_index"))),
                    cell = std::to_string(toInteger(member(request, "cell_id")));
  if (setup.againstComputer) {  // the client sends both sides' moves
    side = mover_;
    turn = toInteger(member(request, "turn")) - isOver;
  }
  demand(playing() && side == mover_, "it's not your turn");
  demand(toInteger(member(request, "turn")) == turn + isOver, "another turn");
  if (ends_[1 - side]) return part();

  if (passes) {
    write(side, {"pass", placed, slot, drawn});
  } else {
    write(side, {"turn", placed, slot, cell, drawn});
    cards[side].push_back(placed);
  }
  turn += isOver;
  if (isOver) mover_ = 1 - mover_;

  Record told = {{"turn", turn}, {"turn_is_over", isOver}};
  for (const char* name : {"card_id", "cell_id", "fetched_card_id", "pass_card_id", "card_index"}) {
    told[name] = member(request, name);
  }
  tell(1 - side, "enemy_turn", std::move(told));
  await();
}

void Duel::skip(int side) {
  if (setup.againstComputer) side = mover_ = 0;
  demand(playing() && side == mover_, "it's not your turn");
  if (ends_[1 - side]) return part();
  write(side, {"skip"});
  mover_ = 1 - mover_;
  ++turn;
  if (++skips_[side] == mostSkips && !setup.againstComputer) return endBy(side, "AFK");
  tell(1 - side, "enemy_skip", {{"turn", turn}});
  await();
}

void Duel::write(int side, std::vector<std::string> event) {
  demand(log_.size() < longestLog, "this duel has no end");
  log_ += std::to_string(turn) + "," + std::to_string(side) + "," + runtime::join(event, ",") + ";";
}

// The end

void Duel::checkEnd(int side, const Record& request) {
  demand(playing(), "it hasn't begun");
  const Values values{toUnsigned(member(request, "my_hp")), toUnsigned(member(request, "enemy_hp"))};
  const std::optional<Values>& theirs = ends_[1 - side];
  ends_[side] = values;
  if (values.mine < values.theirs) {
    endBy(1 - side, "VICTORY");
  } else if (!theirs) {
    await();
  } else if (*theirs != Values{values.theirs, values.mine}) {
    part();
  } else if (values.mine > values.theirs) {
    endBy(side, "VICTORY");
  } else {
    end("DRAW");
  }
}

void Duel::part() {
  game_.log.write("Duel " + uuid + ": the two ends see different boards in turn " + std::to_string(turn));
  end("DRAW");
}

// Whoever has to move, or to agree that the board has ended, mustn't be silent for ever.
void Duel::await() {
  if (setup.againstComputer) return;
  const double timeout = toUnsigned(member(*setup.battle, "turn_timeout")) * 1000.0 + patience;
  due_ = game_.after(timeout, [this] {
    endBy(ends_[0].has_value() == ends_[1].has_value() ? mover_ : ends_[0] ? 1 : 0, "GONE");
  });
}

void Duel::endAgainstComputer(const std::string& result) {
  static const std::map<std::string, const char*> codes = {
      {"victory", "P1_VICTORY"}, {"draw", "DRAW"}, {"retreat", "P1_RETREAT"}, {"boss_retreat", "P2_RETREAT"}};
  if (result == "skip_turn_limit") {  // the player's, or the computer had nothing left to play
    return end(skips_[0] >= mostSkips ? "P1_AFK" : "P1_VICTORY");
  }
  const auto code = codes.find(result);
  end(code == codes.end() ? "P2_VICTORY" : code->second);
}

void Duel::end(const std::string& code) {
  due_.cancel();
  for (const int side : {0, 1}) tell(side, "endgame", {{"type", code}});
  const Ended call = std::move(ended_);
  if (call) call(code);  // this duel may be gone afterwards
}

// A module that is still loading doesn't listen yet.
void Duel::tell(int side, const char* event, Record data) {
  if (setup.againstComputer || !loaded_[side]) return;
  data["__cmd"] = "gameplay";
  data["event"] = event;
  game_.push(players[side], std::move(data));
}

// What remains

double Duel::seconds() const { return (game_.clock.milliseconds() - begun_) * 0.001; }

Record Duel::record(const std::string& code) const {
  const Record& battle = *setup.battle;
  Record record = {{"gamestart", {{"nm", {}}, {"hp", {}}, {"r", {}}, {"av", {}}}},
                   {"creation", game_.clock.unixTime()},
                   {"initial_seed", battle["seed"]},
                   {"map", battle["snapshot_id"]},
                   {"first_turn", battle["first_turn_player_index"]},
                   {"result", code},
                   {"log", log_}};
  for (const int side : {0, 1}) {
    const Record& player = battle[players[side]];
    const std::string prefix = "p" + std::to_string(side + 1) + "_init_";
    record["player" + std::to_string(side + 1)] = players[side];
    for (const auto& [short_name, name] : {std::pair("nm", "name"), std::pair("hp", "hp"),
                                           std::pair("r", "rating"), std::pair("av", "avatar")}) {
      record["gamestart"][short_name].push_back(player[name]);
    }
    record[prefix + "hand"] = runtime::join(player["hand"].get<std::vector<std::string>>(), ",");
    record[prefix + "skills"] = runtime::join(player["skilled_units"].get<std::vector<std::string>>(), ";");
    std::vector<std::string> levels;
    for (const auto& [card, level] : player["grinds"].items()) levels.push_back(card + ":" + toText(level));
    record[prefix + "grinds"] = runtime::join(levels, ";");
  }
  return record;
}

}  // namespace server
