#include "lobby/requests.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "gui/looks.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/rewards.h"
#include "lobby/rules/resources.h"
#include "lobby/unanswered.h"
#include "runtime/shape.h"

namespace lobby {

using gui::LAYER, gui::Symbol;

// Seconds
static constexpr double untilWaitingIsShown = 1.5, untilFailure = 7, betweenAttempts = 0.2;

// A request that the player waits for, until its callback has been called.
class Requests::Running : public std::enable_shared_from_this<Running> {
 public:
  Running(Requests& requests, AnswerCallback callback)
      : unanswered_(*requests.unanswered_),
        requests_(requests),
        client_(requests.client_),
        callback_(std::move(callback)),
        dialog_(client_.frame.modalDialog()),
        box_(client_.dialogs.get<Dialog_Process>()),
        block_(client_.application.stage.blockInput()) {
    client_.frame.locked = true;
    if (dialog_) dialog_->touchableChildren = false;
  }

  void press(const std::string& cmd, runtime::Record params, const Price& price) {
    press_ = unanswered_.beginRequest(cmd, std::move(params));
    price_ = price;
    again_ = client_.server.transport->reconnections.add(
        [this] {
          next_attempt_ = 0;
          sendPress();
        },
        Unanswered::afterResentMessages);
    sendPress();
    wait();
  }
  void report(const std::string& cmd, runtime::Record params) {
    unanswered_.report(cmd, std::move(params),
                       [self = weak_from_this(), callback = callback_](const auto& answer, bool refused) {
                         const std::shared_ptr<Running> running = self.lock();
                         if (running && running->callback_) return running->hear(answer, refused);
                         if (answer) callback(answer);
                       });
    wait();
  }

 private:
  void wait() {
    if (failed_ || !callback_) return;
    setDialogAvailable(false);
    frames_ = client_.loop.enterFrame.add([this] { watch(); });
  }

  // Sends the decision as soon as all reports are answered and the session is up to date. It is sent again
  // after connection errors and new logins; because of its number, the server executes it only once.
  void sendPress() {
    if (!press_ || request_.sent() || waited_ < next_attempt_) return;
    next_attempt_ = waited_ + betweenAttempts;
    unanswered_.sendPending();
    if (!unanswered_.isSettled()) return client_.server.transport->retryNow();
    const bool has_waited = renewals_at_start_ != unanswered_.renewals();
    // If the session was updated during a lesson, the request isn't sent, because the update may show that it
    // was executed already. If not, the lesson asks for the click again.
    if (has_waited && client_.frame.tutorialRuns()) return end(nullptr);
    runtime::Record sent = press_->numbered();
    if (has_waited || unanswered_.isRenewalScheduled()) sent["__price"] = price_;
    request_ = client_.server.Request(press_->cmd, std::move(sent), [this](const auto& answer) {
      const bool refused = request_.refused();
      if (answer && runtime::member(*answer, "error") == "other_price") {
        unanswered_.markAnswered();
        unanswered_.markStale();
        client_.gui.sounds.Play("gui_cancel");
        return end(nullptr);
      }
      if (!answer && !refused) {
        request_ = {};  // resets sent(), so that `watch` sends the request again
        return;
      }
      unanswered_.markAnswered();
      if (refused) unanswered_.markStale();
      hear(answer, refused);
    });
    if (request_.sent()) {
      unanswered_.markSent(*press_);  // already now, since the game may be closed before the answer
    } else {
      request_.withdraw();  // the next frame sends it again
      client_.server.transport->retryNow();
    }
  }

  void hear(const runtime::RecordPtr& answer, bool refused) {
    if (failed_) {
      late_ = answer;
    } else if (answer) {
      end(answer);
    } else {
      fail(refused);
    }
  }

  // Called in every frame. Adds at most a second per frame to the waiting time, so that standby doesn't
  // count.
  void watch() {
    const double now = client_.application.clock->milliseconds();
    waited_ += std::min(now - std::exchange(watched_at_, now), 1000.) / 1000;
    if (waited_ > untilWaitingIsShown && !isShown()) {
      show();
      box_.onShow();
      if (!press_ && !unanswered_.isAsking() && !unanswered_.isWaking()) return fail(false);
    } else if (waited_ > untilFailure) {
      return fail(false);
    }
    sendPress();
  }

  void fail(bool refused) {
    failed_ = true;
    request_.withdraw();
    frames_.remove();
    again_.remove();
    block_.reset();
    if (dialog_) dialog_->touchableChildren = false;  // set again, since a transition may have changed it
    box_.onFailure(refused);
    shade();
    show();
    runtime::Stage& stage = client_.application.stage;
    filter_ = stage.pointerFilter.add([this](runtime::PointerEvent& event) {
      const auto holds = [&](const runtime::Container* view) {
        return view && event.target && view->contains(*event.target);
      };
      const Symbol* dialog = client_.frame.modalDialog();  // stays usable if it was opened after the request
      if (!holds(&client_.gui.displayList.container()) || holds(&box_)) return;
      if (dialog == dialog_ || !holds(dialog)) event.stop();  // blocks all other views, even above the notice
    });
    resized_ = stage.resized.add([this] {
      client_.gui.displayList.remove(*shade_);
      shade();
      show();
    });
    client_.gui.sounds.Play("window_flyout");
    client_.gui.pauseTaps();
    close_ = box_.btn_close.pointer().add([this](const runtime::PointerEvent& event) {
      if (event.kind != runtime::PointerEvent::tap) return;
      client_.gui.sounds.Play("gui_click_close");
      filter_.remove();
      resized_.remove();
      client_.gui.displayList.remove(*shade_);
      client_.track.CustomEvent(platform::Metric::MODAL_SERVER_COMMAND_FAILED);
      end(nullptr);
    });
  }

  void end(const runtime::RecordPtr& answer) {
    frames_.remove();
    again_.remove();
    close_.remove();
    block_.reset();
    setDialogAvailable(true);
    if (dialog_) dialog_->touchableChildren = true;
    if (isShown()) {
      client_.gui.displayList.remove(box_);
      client_.gui.pauseTaps();
    }
    client_.frame.locked = false;
    const AnswerCallback callback = std::exchange(callback_, nullptr);
    client_.application.release(std::exchange(requests_.running_, nullptr));
    // After a failure in a lesson, the session is updated, because it shows whether the request was executed.
    if (failed_ && client_.frame.tutorialRuns()) {
      unanswered_.giveUp();
      unanswered_.markStale();
    }
    callback(answer);
    if (late_) callback(late_);
  }

  void shade() {
    const runtime::Stage& stage = client_.application.stage;
    shade_ = std::make_shared<runtime::Shape>();
    shade_->rectangle({0, 0, double(stage.stageWidth()), double(stage.stageHeight())}, 0x8A8A8A);
    shade_->blendMode = runtime::BlendMode::multiply;
    client_.gui.displayList.insert(*shade_, LAYER::GUI_MODAL_DIALOG - 1);
  }
  bool isShown() const { return client_.gui.displayList.has(box_); }
  void show() {  // also called after the window was resized
    if (isShown()) client_.gui.displayList.remove(box_);
    box_.rescale(client_.frame.dialogScale());
    client_.gui.displayList.insertCentered(box_, LAYER::GUI_MODAL_DIALOG + 1);
  }
  void setDialogAvailable(bool available) {
    if (!dialog_ || is_grey_ == !available) return;
    is_grey_ = !available;
    gui::SetDialogAvailabilityDisplayState(client_.gui.looks, *dialog_, available);
  }

  Unanswered& unanswered_;
  Requests& requests_;
  Client& client_;
  AnswerCallback callback_;  // null after the call
  Symbol* const dialog_;     // null if a screen has sent the request
  Dialog_Process& box_;
  std::shared_ptr<void> block_;
  std::optional<Unanswered::Request> press_;  // not set for reports
  Price price_;                               // what the player has agreed to pay
  const int renewals_at_start_ = unanswered_.renewals();
  net::SentRequest request_;
  // The answer, if it arrived after the player was notified that there is none
  runtime::RecordPtr late_;
  bool failed_ = false, is_grey_ = false;
  double watched_at_ = client_.application.clock->milliseconds();
  double waited_ = 0, next_attempt_ = 0;  // seconds
  runtime::Listener frames_, again_, close_, filter_, resized_;
  std::shared_ptr<runtime::Shape> shade_;
};

Requests::Requests(Client& client) : client_(client), unanswered_(std::make_unique<Unanswered>(client)) {}
Requests::~Requests() = default;

std::shared_ptr<Requests::Running> Requests::startRequest(AnswerCallback callback) {
  ASSERT(!running_, "a request is waited for already");
  return running_ = std::make_shared<Running>(
             *this, [this, callback = std::move(callback)](const runtime::RecordPtr& answer) {
               if (answer) {
                 client_.application.errors.guard([&] { storeNewTrophyChest(client_, *answer); });
                 client_.session->updateQuest(runtime::member(*answer, "quest_update"));
               }
               callback(answer);
             });
}

void Requests::modalServerRequest(const std::string& cmd, runtime::Record params, AnswerCallback callback) {
  modalServerRequest(cmd, std::move(params), {}, std::move(callback));
}

void Requests::modalServerRequest(const std::string& cmd, runtime::Record params, const Price& price,
                                  AnswerCallback callback) {
  startRequest(std::move(callback))->press(cmd, std::move(params), price);
}

void Requests::modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                            AnswerCallback callback) {
  modalCommand(category, cmd, std::move(params), {}, std::move(callback));
}

void Requests::modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                            const Price& price, AnswerCallback callback) {
  params["command"] = cmd;
  modalServerRequest(category + ".commands", std::move(params), price, std::move(callback));
}

void Requests::modalReport(const std::string& category, const std::string& cmd, runtime::Record params,
                           AnswerCallback callback) {
  params["command"] = cmd;
  startRequest(std::move(callback))->report(category + ".commands", std::move(params));
}

void Requests::report(const std::string& cmd, runtime::Record params, AnswerCallback callback) {
  unanswered_->report(cmd, std::move(params),
                      [callback = std::move(callback)](const runtime::RecordPtr& answer, bool) {
                        if (callback) callback(answer);
                      });
}

void Requests::cancelUnanswered() { unanswered_->giveUp(); }
void Requests::renewSession() { unanswered_->markStale(); }
void Requests::markBattleStarted() { unanswered_->markBattleStarted(); }
void Requests::markBattleEnded() { unanswered_->markBattleEnded(); }
void Requests::renewSessionWhenFree(double seconds) { unanswered_->renewSessionWhenFree(seconds * 1000); }

runtime::Record Requests::storedReports(const std::string& cmd) const {
  return unanswered_->storedReports(cmd);
}

bool Requests::trySync() {
  unanswered_->sendPending();
  return unanswered_->isSettled();
}

bool Requests::isRenewalScheduled() const { return unanswered_->isRenewalScheduled(); }

bool Requests::waitForSync(Callback next, bool anyway) {
  if (!anyway && unanswered_->isSettled()) return false;
  modalServerRequest("time.sync", runtime::Record::object(), [next = std::move(next)](const auto& answer) {
    if (answer && next) next();
  });
  return true;
}

void Requests::applyTotals(const runtime::Record& answer) {
  for (const Resource& resource : resources) {
    const runtime::Record& total = runtime::member(answer, resource.total_key);
    if (!total.is_null()) client_.session->user.adjust(resource.name, runtime::toUnsigned(total));
  }
}

// Boxes

void Requests::showNoticeBox(std::string_view title, std::string_view msg, Callback callback) {
  Dialog_DefaultMsgBox& box = client_.dialogs.get<Dialog_NoticeMsgBox>();
  client_.frame.showInTurn(box, [=, this, &box, title = std::string(title), msg = std::string(msg)] {
    client_.frame.closeOnClick(box.btn_close, box, callback);
    box.fillup(title, msg);
    client_.frame.showModalDialog(
        box, {.on_open = [this, &box] { client_.frame.announce("the notice is open", box.btn_close); }});
  });
}

void Requests::showDefaultBox(std::string_view title, std::string_view msg, Callback callback) {
  Dialog_DefaultMsgBox& box = client_.dialogs.get<Dialog_DefaultMsgBox>();
  client_.frame.showInTurn(box, [=, this, &box, title = std::string(title), msg = std::string(msg)] {
    client_.frame.closeOnClick(box.btn_close, box, callback);
    box.fillup(title, msg);
    client_.frame.showModalDialog(box);
  });
}

void Requests::showConfirmationBox(std::optional<std::string_view> title, std::string_view message,
                                   std::function<void(bool)> on_result) {
  Dialog_ConfirmationMsgBox& box = client_.dialogs.get<Dialog_ConfirmationMsgBox>();
  client_.frame.showInTurn(
      box, [=, this, &box, title = std::optional<std::string>(title), message = std::string(message)] {
        for (const bool yes : {true, false}) {
          client_.frame.onClick(yes ? box.btn_yes : box.btn_no, [=, this, &box] {
            client_.frame.closeModalDialog(box, [on_result, yes] { on_result(yes); });
          });
        }
        box.fillup(title, message);
        client_.frame.showModalDialog(box);
      });
}

void Requests::showFatalNotice(std::string_view title, std::string_view msg, Callback on_close) {
  client_.stopPlaying();  // otherwise a battle or a lesson would cover the notice
  Dialog_DefaultMsgBox& box = client_.dialogs.get<Dialog_FatalMsgBox>();
  box.fillup(title, msg);
  box.btn_close.visible = on_close != nullptr;
  client_.frame.onClick(box.btn_close, [on_close] {
    if (on_close) on_close();
  });
  client_.frame.showModalDialog(box);
}

}  // namespace lobby
