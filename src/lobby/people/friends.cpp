#include "lobby/people/friends.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_friends.h"
#include "lobby/screens/screen_lobby.h"

namespace lobby {

using platform::Metric, platform::SocialNetworkCapabilities, runtime::RecordPtr;

Friends::Friends(Client& client) : client_(client) {
  Navigator& navigator = client.navigator;
  navigator.onInviteFriendsClick = [this] { onInviteFriendsClick(); };
  navigator.showReferralProgram = [this] { showReferralProgram(); };
  navigator.showUserSelector = [this](FriendFilter filter, Navigator::ChoiceCallback callback) {
    showUserSelector(filter, std::move(callback));
  };
}

// Invitations

bool Friends::networkLetsPlayerChooseFriends() const {
  return SocialNetworkCapabilities::canInviteFriendsViaDialog(
      client_.launcher.currentAccount()->social_api->capabilities());
}

void Friends::onInviteFriendsClick() {
  if (networkLetsPlayerChooseFriends()) return showInviteDialog(/*selected_uids=*/{});
  // Otherwise a friend is chosen here, before the network's dialog opens.
  const auto thankIfInvited = [this](const auto& invited_uids) {
    if (!invited_uids) return;
    client_.requests.showNoticeBox(
        client_.language.tr("ПРИГЛАШЕНИЕ", "INVITE"),
        client_.language.tr(
            "Ваш друг получил приглашение в игру! Спасибо. Вы увидите его в списке друзей, когда он "
            "установит ее.",
            "Your friend has received your invitation to the game! Thank you. You'll see your friend in "
            "the list once the game is installed."));
  };
  showUserSelector(FriendFilter::nonPlayers, [this, thankIfInvited](const Profile* chosen) {
    if (chosen) showInviteDialog({chosen->uid}, thankIfInvited);
  });
}

void Friends::showInviteDialog(const std::vector<std::string>& selected_uids, InvitationCallback callback) {
  client_.launcher.currentAccount()->social_api->showInvitationDialog(
      [callback = std::move(callback)](const auto& invited) {
        if (callback) callback(invited);
      },
      std::string(
          client_.language.tr("Интересная игра, советую попробовать.", "Awesome game, check it out!")),
      selected_uids);
}

// Choosing a friend

void Friends::showUserSelector(FriendFilter filter, std::function<void(const Profile*)> callback) {
  const GameSession& session = *client_.session;
  std::vector<Profile> profiles;
  const auto addProfiles = [&](const std::vector<std::string>& uids) {
    for (const std::string& uid : uids) profiles.push_back(session.socialuser_map.at(uid));
  };
  const bool listsAll = filter == FriendFilter::all;
  if (listsAll || filter == FriendFilter::players) addProfiles(session.appfriends);
  // Despite their name, these are friends, too. They don't play the game.
  if (listsAll || filter == FriendFilter::nonPlayers) addProfiles(session.appfoes);

  Dialog_UserSelector& dialog = client_.dialogs.get<Dialog_UserSelector>();
  const auto select_and_close = [this, &dialog,
                                 callback = std::move(callback)](const std::optional<Profile>& chosen) {
    client_.frame.closeModalDialog(dialog, [callback, chosen] { callback(chosen ? &*chosen : nullptr); });
  };
  Frame& frame = client_.frame;
  frame.onClick(dialog.btn_close, [select_and_close] { select_and_close(std::nullopt); });
  frame.onClick(dialog.btn_scroll_left, [&dialog] { dialog.setPage(dialog.page() - 1); });
  frame.onClick(dialog.btn_scroll_right, [&dialog] { dialog.setPage(dialog.page() + 1); });
  for (gui::Button* invite : {&dialog.btn_invite_small, &dialog.btn_invite_big}) {
    frame.onClick(*invite, [this] { showInviteDialog(/*selected_uids=*/{}); });
  }
  dialog.fillup(std::move(profiles), /*can_invite=*/networkLetsPlayerChooseFriends(), select_and_close);
  frame.showModalDialog(dialog);
}

std::vector<platform::SocialNetworkUser> sortBestPossibleAudience(
    std::vector<platform::SocialNetworkUser> profiles) {
  const auto likelihoodToPlay = [](const platform::SocialNetworkUser& profile) {
    const bool isBestAge = profile.age >= 30 && profile.age <= 55;
    return profile.age * (isBestAge ? 2 : 1) * (profile.is_man ? 1 : 2);
  };
  std::ranges::stable_sort(profiles, std::greater(), likelihoodToPlay);
  return profiles;
}

// The referral quest: the player gets a card after naming a referrer and being named by two others.

void Friends::showReferralProgram() {
  client_.track.CustomEvent(Metric::VISIT_REFPROG);
  Dialog_ReferralProgram& dialog = client_.dialogs.get<Dialog_ReferralProgram>();
  Frame& frame = client_.frame;
  frame.closeOnClick(dialog.btn_close, dialog);
  frame.onClick(dialog.btn_take, [this] { takePrize(); });
  frame.onClick(dialog.btn_task1, [this] { nameReferrer(); });
  frame.onClick(dialog.btn_task2, [this] {
    client_.track.CustomEvent(Metric::REFPROG_INVITED_FRIENDS);
    onInviteFriendsClick();
  });
  const auto fill = [this, &dialog] {
    const bool hasPrize =
        client_.session->user.inventoryGenericItem(platform::StaticConfig::REFPROG_PRIZE_ID) != nullptr;
    if (hasPrize) return client_.frame.closeModalDialog(dialog);
    fillQuest();
  };
  frame.showModalDialog(dialog, {.fill = fill});
}

void Friends::fillQuest() {
  const User& user = client_.session->user;
  client_.dialogs.get<Dialog_ReferralProgram>().fillup(user.referrer.has_value(),
                                                       static_cast<std::uint32_t>(user.referrals().size()));
}

void Friends::nameReferrer() {
  showUserSelector(FriendFilter::players, [this](const Profile* chosen) {
    if (chosen) sendReferrer(chosen->uid);
  });
}

void Friends::sendReferrer(const std::string& uid) {
  client_.requests.modalCommand("misc", "commit_referrer", {{"uid", uid}},
                                [this, uid](const RecordPtr& answer) {
                                  if (!answer) return;
                                  if (answer->contains("error")) {
                                    return client_.requests.showNoticeBox(
                                        client_.language.tr("УВЕДОМЛЕНИЕ", "MESSAGE"),
                                        client_.language.tr("Этот игрок пришел в игру после вас.",
                                                            "This player joined the game after you."));
                                  }
                                  client_.track.CustomEvent(Metric::REFPROG_COMMITED_REFERRER);
                                  client_.session->user.referrer = uid;
                                  fillQuest();
                                });
}

void Friends::takePrize() {
  client_.requests.modalCommand(
      "misc", "take_referral_program_prize", runtime::Record::object(), [this](const RecordPtr& answer) {
        if (!answer) return;
        client_.track.CustomEvent(Metric::GOT_REFPROG_PRIZE);
        GameSession& session = *client_.session;
        // Owning this item means that the quest is complete. The lobby then hides its button.
        session.user.putGenericItem(
            std::make_unique<InventoryItem>(*client_.items.find(platform::StaticConfig::REFPROG_PRIZE_ID)));
        client_.screens.get<Screen_Lobby>().fillup(
            session, client_.launcher.currentAccount()->social_api->capabilities());
        const auto* card =
            client_.items.find<InventoryUnitCardSKU>(runtime::toText(runtime::member(*answer, "card_id")));
        if (card) session.user.putInventoryConquestUnitCard(*card);
        const auto showCard = [this, card] {
          if (!card) return;
          client_.gui.sounds.Play("win");
          client_.navigator.showCardInfo({.sku = card,
                                          .item = client_.session->user.inventoryCard(card->id),
                                          .disable_dissipation = true,
                                          .disable_upgrade = true});
        };
        client_.frame.closeModalDialog(client_.dialogs.get<Dialog_ReferralProgram>(), showCard,
                                       Frame::instantly);
      });
}

}  // namespace lobby
