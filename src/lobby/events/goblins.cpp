#include "lobby/events/goblins.h"

#include <map>
#include <nlohmann/json.hpp>
#include <utility>

#include "core/cell.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_events.h"
#include "lobby/rewards.h"

namespace lobby {

using core::Cell, core::CellWord;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toNumber, runtime::toText,
    runtime::toUnsigned;

static constexpr std::size_t least_known_cells = 25;  // before a goblin appears on the map

Goblins::Goblins(Client& client) : client_(client), rng_(runtime::PRNG::seededBy(*client.application.clock)) {
  client.navigator.showGoblins = [this] { showGoblins(); };
  // If the file is missing or broken, the error is logged, and there are no riddles.
  client.application.errors.guard([&] {
    const Record lists = runtime::parse(client.application.files.readText("assets/data/riddles.json"));
    const std::string language(client.language.code());  // such as "en"
    riddles_ = readRiddles(member(lists, language.c_str()), client.application.log);
  });
}

static bool isText(const Record& value) { return value.is_string(); }

std::vector<Riddle> Goblins::readRiddles(const Record& list, runtime::Log& log) {
  std::vector<Riddle> riddles;
  // Such as ["What has keys but opens no doors?", "A piano", "A thief", "A castle", "A goblin"];
  // the first answer is correct.
  for (const Record& texts : list) {
    const bool has_five_entries = texts.is_array() && texts.size() == 5;
    const bool is_valid = has_five_entries && std::ranges::all_of(texts, isText);
    if (is_valid) {
      riddles.push_back({texts[0], {texts[1], texts[2], texts[3], texts[4]}});
    } else {
      log.write("riddles.json: a riddle needs a question and four answers: " + texts.dump());
    }
  }
  return riddles;
}

bool Goblins::areHere() const {
  const WeeklyEvent* event = client_.session->active_weeklyevent();
  return event && event->type == WeeklyEventType::GOBLINS;
}

// Shows how long the goblins will stay.
void Goblins::showGoblins() {
  Dialog_WeeklyEventGoblin& dialog = client_.dialogs.get<Dialog_WeeklyEventGoblin>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const auto tick = [this, &dialog] {
    if (!areHere()) return client_.frame.closeModalDialog(dialog);
    const double event_end = client_.session->active_weeklyevent()->finish_time;
    const double seconds_left = event_end - client_.loop.clock.now();
    dialog.update(seconds_left);
  };
  client_.frame.showModalDialog(dialog, {.onTick = tick});
}

std::optional<CustomObject> Goblins::chooseGoblin(std::span<const std::uint32_t> storage) {
  const GameSession& session = *client_.session;
  const bool can_ask_riddle = areHere() && session.user.weeklyEventAttemptAllowed() && !riddles_.empty();
  if (!can_ask_riddle) return {};

  // Each word of the storage packs what is in a cell and the cell's coordinates into 32 bits. If a cell has
  // several words, the last one counts.
  std::map<std::uint32_t, std::uint32_t> words_by_coordinates;
  for (const std::uint32_t word : storage) {
    const std::uint32_t coordinates = word & CellWord::COORD_BITS_MASK;
    words_by_coordinates[coordinates] = word;
  }
  const bool is_map_hardly_known = words_by_coordinates.size() < least_known_cells;
  if (is_map_hardly_known) return {};

  std::vector<std::uint32_t> empty_cells;
  for (const auto& [coordinates, word] : words_by_coordinates) {
    const Cell cell = Cell::Decode(CellWord::cell(word));
    const bool is_empty = cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_WILDERNESS;
    if (is_empty) empty_cells.push_back(word);
  }
  const std::vector<std::uint32_t> elements = elementsWithPrizes();
  if (empty_cells.empty() || elements.empty()) return {};

  const auto num_cells = static_cast<std::uint32_t>(empty_cells.size());
  const std::uint32_t word = empty_cells[rng_.Exclusive(num_cells)];
  CustomObject goblin;
  goblin.cell = {static_cast<int>(CellWord::x(word)), static_cast<int>(CellWord::y(word))};
  goblin.element = elements[session.currentHour() % elements.size()];  // a different one every hour
  return goblin;
}

// There is a goblin for each element. Returns the elements whose goblin has a card that the player lacks.
std::vector<std::uint32_t> Goblins::elementsWithPrizes() const {
  const GameSession& session = *client_.session;
  const auto& cards_by_element = session.items.goblin_cards_by_element;
  std::vector<std::uint32_t> elements;
  for (std::uint32_t element = 0; element < cards_by_element.size(); ++element) {
    const ItemIds missing = session.user.missingCards(cards_by_element[element]);
    if (!missing.empty()) elements.push_back(element);
  }
  return elements;
}

void Goblins::requestRiddle(const CustomObject& goblin, std::function<void()> remove_goblin) {
  client_.gui.sounds.Play("gui_click_crisp");
  const auto on_answer = [this, element = goblin.element,
                          remove_goblin = std::move(remove_goblin)](const RecordPtr& answer) {
    const bool can_try_again = !answer && areHere();
    if (can_try_again) return;  // the goblin stays on the map
    remove_goblin();
    if (answer) askRiddle(element, *answer);
  };
  const std::size_t num_riddles = riddles_.size();  // the server draws one of them
  client_.requests.modalCommand("misc", "start_weeklyevent_goblin_session", {{"nq", num_riddles}}, on_answer);
}

// Shows the riddle that the server has drawn for the player.
void Goblins::askRiddle(std::uint32_t element, const Record& answer) {
  const double next_attempt_ms = toNumber(member(answer, "new_cd_ms"));
  client_.session->user.resetWeeklyEventCooldown(next_attempt_ms * 0.001);  // in seconds

  const std::uint32_t riddle_index = toUnsigned(member(answer, "qidx"));
  if (riddle_index < riddles_.size()) return showGoblinRiddle(element, riddles_[riddle_index]);
  client_.requests.showNoticeBox(
      client_.language.tr("ЗАГАДКА ГОБЛИНА", "GOBLIN'S RIDDLE"),
      client_.language.tr("Гоблин забыл свою загадку и убежал. Поищите его позже!",
                          "The goblin forgot his riddle and ran away. Look for him later!"));
}

void Goblins::showGoblinRiddle(std::uint32_t element, const Riddle& riddle) {
  Dialog_Riddle& dialog = client_.dialogs.get<Dialog_Riddle>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);

  // The index of the answer on each button. Answer 0 is correct.
  std::array<std::size_t, 4> answers_by_button{0, 1, 2, 3};
  for (std::size_t i = 0; i < answers_by_button.size(); ++i) {
    // Exchanges this answer for a random one of those that haven't got their place yet.
    const auto answers_left = static_cast<std::uint32_t>(answers_by_button.size() - i);
    const std::size_t chosen = i + rng_.Exclusive(answers_left);
    std::swap(answers_by_button[i], answers_by_button[chosen]);
    const bool is_correct = answers_by_button[i] == 0;
    client_.frame.onClick(*dialog.btn_answers[i],
                          [this, element, is_correct] { chooseAnswer(element, is_correct); });
  }
  dialog.fillup(riddle, answers_by_button, element);
  client_.frame.showModalDialog(dialog, {.onTick = [&dialog] { dialog.update(); }});
}

// Called when the player clicks one of the riddle's answers.
void Goblins::chooseAnswer(std::uint32_t element, bool is_correct) {
  client_.gui.sounds.Play(is_correct ? "win" : "gong");
  client_.dialogs.get<Dialog_Riddle>().stopTimer();
  if (is_correct) {
    collectPrize(element);
  } else {
    showVerdict(/*correct=*/false, /*on_closed=*/{});
  }
}

// Shows for a while whether the answer was correct, then closes the riddle.
void Goblins::showVerdict(bool correct, std::function<void()> on_closed) {
  Dialog_Riddle& dialog = client_.dialogs.get<Dialog_Riddle>();
  const auto close = [this, &dialog, on_closed = std::move(on_closed)] {
    client_.frame.closeModalDialog(dialog, on_closed, Frame::instantly);
  };
  dialog.onAnswer(correct, /*on_verdict_shown=*/close);
}

// Requests the prize for the correct answer, and shows the verdict and then the prize.
void Goblins::collectPrize(std::uint32_t element) {
  const GameSession& session = *client_.session;
  ItemIds cards = session.user.missingCards(session.items.goblin_cards_by_element[element]);
  if (cards.size() > 1) cards.resize(1);  // the first one is the prize

  const auto is_verdict_shown = std::make_shared<bool>(false);
  const auto on_answer = [this, is_verdict_shown](const RecordPtr& answer) {
    // If the server can't be reached, this is called with null first, and again when it has answered.
    if (!answer) {
      *is_verdict_shown = true;
      return showVerdict(/*correct=*/true, /*on_closed=*/{});
    }

    const std::string card_id = toText(member(*answer, "card_id"));
    const std::uint32_t shards_gain = toUnsigned(member(*answer, "shards_gain"));
    client_.session->user.appendConquestCardShards(card_id, shards_gain);
    const auto show_prize = [this, card_id] {
      client_.gui.sounds.Play("prize_mystery");
      client_.gui.sounds.Play("victory");
      showShards(client_, card_id);
    };
    if (*is_verdict_shown) {
      show_prize();
    } else {
      showVerdict(/*correct=*/true, /*on_closed=*/show_prize);
    }
  };
  client_.requests.modalReport("misc", "weeklyevent_goblin_commit_prize", {{"possible_cards", cards}},
                               on_answer);
}

}  // namespace lobby
