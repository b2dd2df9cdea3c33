#include "lobby/events/goblins.h"

#include <map>
#include <nlohmann/json.hpp>
#include <utility>

#include "core/cell.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/events/event_cards.h"
#include "lobby/rewards.h"

namespace lobby {

using core::Cell, core::CellWord;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toNumber, runtime::toText,
    runtime::toUnsigned;

static constexpr std::size_t leastKnownCells = 25;

Goblins::Goblins(Client& client) : client_(client), rng_(runtime::PRNG::seededBy(*client.application.clock)) {
  client.navigator.showGoblins = [this] { showGoblins(); };
  client.application.errors.guard([&] {
    const Record file = runtime::parse(client.application.readText("assets/data/riddles.json"));
    riddles_ = readRiddles(member(file, std::string(client.language.code()).c_str()), client.application.log);
  });
}

std::vector<Riddle> Goblins::readRiddles(const Record& list, runtime::Log& log) {
  std::vector<Riddle> riddles;
  for (const Record& texts : list) {
    const bool whole = texts.is_array() && texts.size() == 5 &&
                       std::ranges::all_of(texts, [](const Record& text) { return text.is_string(); });
    if (whole) {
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

void Goblins::showGoblins() {
  Dialog_WeeklyEventGoblin& dialog = client_.dialogs.get<Dialog_WeeklyEventGoblin>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const auto tick = [this, &dialog] {
    if (!areHere()) return client_.frame.closeModalDialog(dialog);
    dialog.update(client_.session->active_weeklyevent()->finish_time - client_.loop.clock.now());
  };
  client_.frame.showModalDialog(dialog, {.on_tick = tick});
}

std::optional<CustomObject> Goblins::chooseGoblin(std::span<const std::uint32_t> storage) {
  const GameSession& session = *client_.session;
  if (!areHere() || !session.user.weeklyEventAttemptAllowed() || riddles_.empty()) return {};

  std::map<std::uint32_t, std::uint32_t> known;  // by cell; later words in the storage replace earlier ones
  for (const std::uint32_t word : storage) known[word & CellWord::COORD_BITS_MASK] = word;
  if (known.size() < leastKnownCells) return {};
  std::vector<std::uint32_t> empty;
  for (const auto& [place, word] : known) {
    const Cell cell = Cell::Decode(CellWord::cell(word));
    if (cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_WILDERNESS)
      empty.push_back(word);
  }

  std::vector<std::uint32_t> elements;
  const auto& cards = session.items.goblin_cards_by_element;
  for (std::uint32_t element = 0; element < cards.size(); ++element) {
    if (!missingCards(session.user, cards[element]).empty()) elements.push_back(element);
  }
  if (empty.empty() || elements.empty()) return {};
  const std::uint32_t word = empty[rng_.Exclusive(static_cast<std::uint32_t>(empty.size()))];
  return CustomObject{.cell = {static_cast<int>(CellWord::x(word)), static_cast<int>(CellWord::y(word))},
                      .element = elements[currentHour(session) % elements.size()]};
}

void Goblins::touched(const CustomObject& goblin, std::function<void()> leave) {
  client_.gui.sounds.Play("gui_click_crisp");
  client_.requests.modalCommand(
      "misc", "start_weeklyevent_goblin_session", {{"nq", riddles_.size()}},
      [this, element = goblin.element, leave = std::move(leave)](const RecordPtr& answer) {
        if (!answer) return areHere() ? void() : leave();
        leave();
        client_.session->user.resetWeeklyEventCooldown(toNumber(member(*answer, "new_cd_ms")) * 0.001);
        const std::uint32_t index = toUnsigned(member(*answer, "qidx"));
        if (index >= riddles_.size()) {
          return client_.requests.showNoticeBox(
              client_.language.tr("ЗАГАДКА ГОБЛИНА", "GOBLIN'S RIDDLE"),
              client_.language.tr("Гоблин забыл свою загадку и убежал. Поищите его позже!",
                                  "The goblin forgot his riddle and ran away. Look for him later!"));
        }
        showGoblinRiddle(element, riddles_[index]);
      });
}

void Goblins::showGoblinRiddle(std::uint32_t element, const Riddle& riddle) {
  Dialog_Riddle& dialog = client_.dialogs.get<Dialog_Riddle>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  std::array<std::size_t, 4> permutations{0, 1, 2, 3};
  for (std::size_t i = 0; i < permutations.size(); ++i) {
    const auto left = static_cast<std::uint32_t>(permutations.size() - i);
    std::swap(permutations[i], permutations[i + rng_.Exclusive(left)]);
    client_.frame.onClick(*dialog.btn_answers[i], [this, &dialog, element, correct = permutations[i] == 0] {
      client_.gui.sounds.Play(correct ? "win" : "gong");
      dialog.stopTimer();
      correct ? collectPrize(element) : showVerdict(false, {});
    });
  }
  dialog.fillup(riddle, permutations, element);
  client_.frame.showModalDialog(dialog, {.on_tick = [&dialog] { dialog.update(); }});
}

// Shows the verdict for a while, then closes the riddle.
void Goblins::showVerdict(bool correct, std::function<void()> next) {
  Dialog_Riddle& dialog = client_.dialogs.get<Dialog_Riddle>();
  dialog.onAnswer(correct, [this, &dialog, next = std::move(next)] {
    client_.frame.closeModalDialog(dialog, next, Frame::instantly);
  });
}

// The prize is credited before the verdict is shown.
void Goblins::collectPrize(std::uint32_t element) {
  const GameSession& session = *client_.session;
  ItemIds cards = missingCards(session.user, session.items.goblin_cards_by_element[element]);
  if (cards.size() > 1) cards.resize(1);
  client_.requests.modalReport(
      "misc", "weeklyevent_goblin_commit_prize", {{"possible_cards", cards}},
      [this, isJudged = std::make_shared<bool>()](const RecordPtr& answer) {
        std::string card;
        if (answer) {
          card = toText(member(*answer, "card_id"));
          client_.session->user.appendConquestCardShards(card, toUnsigned(member(*answer, "shards_gain")));
        }
        const auto show = [this, card] {
          if (card.empty()) return;
          client_.gui.sounds.Play("prize_mystery");
          client_.gui.sounds.Play("victory");
          showShards(client_, card);
        };
        std::exchange(*isJudged, true) ? show() : showVerdict(true, show);  // called again for a late answer
      });
}

}  // namespace lobby
