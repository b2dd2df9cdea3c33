#include "lobby/people/referral_quest.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_referral_program.h"
#include "lobby/rewards.h"
#include "lobby/screens/screen_lobby.h"

namespace lobby {

using platform::Metric, runtime::RecordPtr;

ReferralQuest::ReferralQuest(Client& client) : client_(client) {
  client.navigator.showReferralProgram = [this] { showReferralProgram(); };
}

void ReferralQuest::showReferralProgram() {
  client_.track.CustomEvent(Metric::VISIT_REFPROG);
  Dialog_ReferralProgram& dialog = client_.dialogs.get<Dialog_ReferralProgram>();
  Frame& frame = client_.frame;
  frame.closeOnClick(dialog.btn_close, dialog);
  frame.onClick(dialog.btn_take, [this] { takePrize(); });
  frame.onClick(dialog.btn_task1, [this] { nameReferrer(); });
  frame.onClick(dialog.btn_task2, [this] {
    client_.track.CustomEvent(Metric::REFPROG_INVITED_FRIENDS);
    client_.navigator.onInviteFriendsClick();
  });

  const auto fill = [this, &dialog] {
    // Players who have the prize own this item.
    const InventoryItem* mark =
        client_.session->user.inventoryGenericItem(platform::StaticConfig::REFPROG_PRIZE_ID);
    const bool has_prize = mark != nullptr;
    if (has_prize) {
      client_.frame.closeModalDialog(dialog);
    } else {
      showQuestProgress();
    }
  };
  frame.showModalDialog(dialog, {.fill = fill});
}

// Shows the progress of both tasks.
void ReferralQuest::showQuestProgress() {
  const User& user = client_.session->user;
  const std::uint32_t named_referrers = user.referrer ? 1 : 0;
  const auto referrals = static_cast<std::uint32_t>(user.referrals().size());
  client_.dialogs.get<Dialog_ReferralProgram>().fillup(named_referrers, referrals);
}

// Lets the player choose the friend who sent the invitation.
void ReferralQuest::nameReferrer() {
  const auto on_chosen = [this](const platform::SocialNetworkUser* chosen) {
    if (chosen) sendReferrer(chosen->uid);
  };
  client_.navigator.showUserSelector(FriendFilter::players, on_chosen);
}

void ReferralQuest::sendReferrer(const std::string& uid) {
  const auto on_answer = [this, uid](const RecordPtr& answer) {
    if (!answer) return;
    const bool is_rejected = answer->contains("error");
    if (is_rejected) {
      client_.messages.showNoticeBox(client_.language.tr("УВЕДОМЛЕНИЕ", "MESSAGE"),
                                     client_.language.tr("Этот игрок пришел в игру после вас.",
                                                         "This player joined the game after you."));
    } else {
      onReferrerNamed(uid);
    }
  };
  client_.requests.modalCommand("misc", "commit_referrer", {{"uid", uid}}, on_answer);
}

// Called when the server has accepted the friend who, as the player says, sent the invitation. That was one
// of the quest's two tasks.
void ReferralQuest::onReferrerNamed(const std::string& uid) {
  client_.track.CustomEvent(Metric::REFPROG_COMMITED_REFERRER);
  client_.session->user.referrer = uid;
  showQuestProgress();
}

// The server rejects this request unless both tasks are done. The answer is null then.
void ReferralQuest::takePrize() {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (answer) onPrizeTaken(*answer);
  };
  client_.requests.modalCommand("misc", "take_referral_program_prize", runtime::Record::object(), on_answer);
}

// Adds the card that the player has got, closes the quest and shows the card.
void ReferralQuest::onPrizeTaken(const runtime::Record& answer) {
  client_.track.CustomEvent(Metric::GOT_REFPROG_PRIZE);
  GameSession& session = *client_.session;
  // Owning this item means that the quest is complete. The lobby then hides its button.
  const InventorySKU& mark = *client_.items.find(platform::StaticConfig::REFPROG_PRIZE_ID);
  session.user.putGenericItem(std::make_unique<InventoryItem>(mark));
  const std::uint32_t capabilities = client_.launcher.currentAccount()->social_api->capabilities();
  client_.screens.get<Screen_Lobby>().fillup(session, capabilities);

  const std::string card_id = runtime::toText(runtime::member(answer, "card_id"));
  const auto* card = client_.items.find<InventoryUnitCardSKU>(card_id);
  if (card) session.user.putInventoryConquestUnitCard(*card);
  const auto show_card = [this, card] {
    if (!card) return;
    client_.gui.sounds.Play("win");
    showCompleteCard(client_, *card);
  };
  client_.frame.closeModalDialog(client_.dialogs.get<Dialog_ReferralProgram>(), show_card, Frame::instantly);
}

}  // namespace lobby
