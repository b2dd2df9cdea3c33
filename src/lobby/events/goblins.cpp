#include "lobby/events/goblins.h"

#include <map>
#include <nlohmann/json.hpp>

#include "core/cell.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_events.h"
#include "lobby/events/goblin_riddle.h"
#include "runtime/lists.h"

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

bool Goblins::areHere() const {
  const WeeklyEvent* event = client_.session->active_weeklyevent();
  return event && event->type == WeeklyEventType::GOBLINS;
}

// Shows how long the goblins will stay, and when the next one appears.
void Goblins::showGoblins() {
  Dialog_WeeklyEventGoblin& dialog = client_.dialogs.get<Dialog_WeeklyEventGoblin>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const auto tick = [this, &dialog] {
    if (!areHere()) return client_.frame.closeModalDialog(dialog);
    const double now = client_.loop.clock.now();
    const double event_end = client_.session->active_weeklyevent()->finish_time;
    const double next_goblin = client_.session->user.nextWeeklyEventAttemptTime().value_or(now);
    const bool are_hiding = next_goblin > now && next_goblin < event_end;
    std::optional<double> seconds_to_next_goblin;
    if (are_hiding) seconds_to_next_goblin = next_goblin - now;
    dialog.update(/*seconds_left=*/event_end - now, seconds_to_next_goblin);
  };
  client_.frame.showModalDialog(dialog, {.onTick = tick});
}

// A map's cells by their coordinates. Each is a word that packs the coordinates and what is there into 32
// bits.
using StoredCells = std::map<std::uint32_t, std::uint32_t>;

// If a cell has several words, the last one counts.
static StoredCells latestCells(std::span<const std::uint32_t> storage) {
  StoredCells cells;
  for (const std::uint32_t word : storage) {
    const std::uint32_t coordinates = word & CellWord::COORD_BITS_MASK;
    cells[coordinates] = word;
  }
  return cells;
}

// Returns the places of the cells that the player has discovered, and that contain nothing.
static std::vector<core::OffsetCoord> emptyPlaces(const StoredCells& cells) {
  std::vector<core::OffsetCoord> places;
  for (const auto& [coordinates, word] : cells) {
    const Cell cell = Cell::Decode(CellWord::cell(word));
    const bool is_empty = cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_WILDERNESS;
    if (!is_empty) continue;
    places.push_back({static_cast<int>(CellWord::x(word)), static_cast<int>(CellWord::y(word))});
  }
  return places;
}

std::optional<CustomObject> Goblins::chooseGoblin(std::span<const std::uint32_t> storage) {
  const GameSession& session = *client_.session;
  const bool can_ask_riddle = areHere() && session.user.weeklyEventAttemptAllowed() && !riddles_.empty();
  if (!can_ask_riddle) return {};

  const StoredCells cells = latestCells(storage);
  const bool is_map_hardly_known = cells.size() < least_known_cells;
  if (is_map_hardly_known) return {};
  const std::vector<core::OffsetCoord> places = emptyPlaces(cells);
  const std::vector<std::uint32_t> elements = elementsWithPrizes();
  if (places.empty() || elements.empty()) return {};

  // The place may have become unexplored, since players can reset the map, also on another device.
  const bool can_stay = place_ && runtime::holds(places, *place_);
  if (!can_stay) place_ = places[rng_.Exclusive(static_cast<std::uint32_t>(places.size()))];

  CustomObject goblin;
  goblin.cell = *place_;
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
    place_.reset();  // the place of the next goblin is drawn again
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
  if (riddle_index < riddles_.size()) return showGoblinRiddle(client_, element, riddles_[riddle_index], rng_);
  client_.messages.showNoticeBox(
      client_.language.tr("ЗАГАДКА ГОБЛИНА", "GOBLIN'S RIDDLE"),
      client_.language.tr("Гоблин забыл свою загадку и убежал. Поищите его позже!",
                          "The goblin forgot his riddle and ran away. Look for him later!"));
}

}  // namespace lobby
