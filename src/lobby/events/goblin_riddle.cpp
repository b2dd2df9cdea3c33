#include "lobby/events/goblin_riddle.h"

#include <algorithm>
#include <memory>
#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"
#include "lobby/rewards.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

static bool isText(const Record& value) { return value.is_string(); }

std::vector<Riddle> readRiddles(const Record& list, runtime::Log& log) {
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

namespace {

// Exists as long as the riddle is open or its prize is awaited. Owned by the callbacks.
class OpenRiddle : public std::enable_shared_from_this<OpenRiddle> {
 public:
  OpenRiddle(Client& client, std::uint32_t element) : client_(client), element_(element) {}
  void show(const Riddle& riddle, runtime::PRNG& rng);

 private:
  void chooseAnswer(bool is_correct);
  void showVerdict(bool correct, std::function<void()> on_closed);
  void requestPrize();
  void onPrizeAnswer(const RecordPtr& answer);

  Client& client_;
  const std::uint32_t element_;
  Dialog_Riddle& dialog_ = client_.dialogs.get<Dialog_Riddle>();
  bool knows_verdict_ = false;  // whether the player has been told that the answer was correct
};

void OpenRiddle::show(const Riddle& riddle, runtime::PRNG& rng) {
  client_.frame.closeOnClick(dialog_.btn_close, dialog_);

  // The index of the answer on each button. Answer 0 is correct.
  std::array<std::size_t, 4> answers_by_button{0, 1, 2, 3};
  for (std::size_t i = 0; i < answers_by_button.size(); ++i) {
    // Exchanges this answer for a random one of those that haven't got their place yet.
    const auto answers_left = static_cast<std::uint32_t>(answers_by_button.size() - i);
    const std::size_t chosen = i + rng.Exclusive(answers_left);
    std::swap(answers_by_button[i], answers_by_button[chosen]);
    const bool is_correct = answers_by_button[i] == 0;
    client_.frame.onClick(*dialog_.btn_answers[i],
                          [self = shared_from_this(), is_correct] { self->chooseAnswer(is_correct); });
  }
  dialog_.fillup(riddle, answers_by_button, element_);
  client_.frame.showModalDialog(dialog_, {.onTick = [&dialog = dialog_] { dialog.update(); }});
}

// Called when the player clicks one of the riddle's answers.
void OpenRiddle::chooseAnswer(bool is_correct) {
  client_.gui.sounds.Play(is_correct ? "win" : "gong");
  dialog_.stopTimer();
  if (is_correct) {
    requestPrize();
  } else {
    showVerdict(/*correct=*/false, /*on_closed=*/{});
  }
}

// Shows for a while whether the answer was correct, then closes the riddle.
void OpenRiddle::showVerdict(bool correct, std::function<void()> on_closed) {
  const auto close = [self = shared_from_this(), on_closed = std::move(on_closed)] {
    self->client_.frame.closeModalDialog(self->dialog_, on_closed, Frame::instantly);
  };
  dialog_.onAnswer(correct, /*on_verdict_shown=*/close);
}

// Requests the prize for the correct answer: shards of a card that the player lacks.
void OpenRiddle::requestPrize() {
  const GameSession& session = *client_.session;
  ItemIds cards = session.user.missingCards(session.items.goblin_cards_by_element[element_]);
  if (cards.size() > 1) cards.resize(1);  // the first one is the prize
  client_.requests.modalReport(
      "misc", "weeklyevent_goblin_commit_prize", {{"possible_cards", cards}},
      [self = shared_from_this()](const RecordPtr& answer) { self->onPrizeAnswer(answer); });
}

// Shows the verdict, and then the prize. If the server can't be reached, this is called with null first, and
// again when the server has answered: the verdict doesn't wait for that.
void OpenRiddle::onPrizeAnswer(const RecordPtr& answer) {
  if (!answer) {
    knows_verdict_ = true;
    return showVerdict(/*correct=*/true, /*on_closed=*/{});
  }

  const std::string card_id = toText(member(*answer, "card_id"));
  const std::uint32_t shards_gain = toUnsigned(member(*answer, "shards_gain"));
  client_.session->user.appendConquestCardShards(card_id, shards_gain);
  const auto show_prize = [&client = client_, card_id] {
    client.gui.sounds.Play("prize_mystery");
    client.gui.sounds.Play("victory");
    showShards(client, card_id);
  };
  if (knows_verdict_) {
    show_prize();
  } else {
    showVerdict(/*correct=*/true, /*on_closed=*/show_prize);
  }
}

}  // namespace

void showGoblinRiddle(Client& client, std::uint32_t element, const Riddle& riddle, runtime::PRNG& rng) {
  std::make_shared<OpenRiddle>(client, element)->show(riddle, rng);
}

}  // namespace lobby
