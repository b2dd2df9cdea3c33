#include "lobby/people/friends.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_friends.h"
#include "lobby/rewards.h"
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
  const platform::ISocialNetworkAPI& network = *client_.launcher.currentAccount()->social_api;
  return SocialNetworkCapabilities::canInviteFriendsViaDialog(network.capabilities());
}

void Friends::onInviteFriendsClick() {
  if (networkLetsPlayerChooseFriends()) return showInviteDialog(/*selected_uids=*/{});

  // Otherwise a friend is chosen here, before the network's dialog opens.
  const auto thank_if_invited = [this](const std::optional<std::vector<std::string>>& invited_uids) {
    if (!invited_uids) return;
    const std::string_view message = client_.language.tr(
        "Ваш друг получил приглашение в игру! Спасибо. Вы увидите его в списке друзей, когда он "
        "установит ее.",
        "Your friend has received your invitation to the game! Thank you. You'll see your friend in "
        "the list once the game is installed.");
    client_.requests.showNoticeBox(client_.language.tr("ПРИГЛАШЕНИЕ", "INVITE"), message);
  };
  const auto on_chosen = [this, thank_if_invited](const Profile* chosen) {
    if (chosen) showInviteDialog({chosen->uid}, thank_if_invited);
  };
  showUserSelector(FriendFilter::nonPlayers, on_chosen);
}

// Opens the social network's own dialog for invitations.
void Friends::showInviteDialog(const std::vector<std::string>& selected_uids, InvitationCallback callback) {
  const std::string text(
      client_.language.tr("Интересная игра, советую попробовать.", "Awesome game, check it out!"));
  const auto on_closed = [callback](const std::optional<std::vector<std::string>>& invited_uids) {
    if (callback) callback(invited_uids);
  };
  client_.launcher.currentAccount()->social_api->showInvitationDialog(on_closed, text, selected_uids);
}

// Choosing a friend

void Friends::showUserSelector(FriendFilter filter, std::function<void(const Profile*)> callback) {
  const std::vector<Profile> friends = friendsFor(filter);
  Dialog_UserSelector& dialog = client_.dialogs.get<Dialog_UserSelector>();
  Frame& frame = client_.frame;
  const auto close_without_choice = [this, &dialog, callback] {
    client_.frame.closeModalDialog(dialog, [callback] { callback(nullptr); });
  };
  const auto select_and_close = [this, &dialog, callback](const Profile& chosen) {
    client_.frame.closeModalDialog(dialog, [callback, chosen] { callback(&chosen); });
  };

  frame.onClick(dialog.btn_close, close_without_choice);
  frame.onClick(dialog.btn_scroll_left, [&dialog] { dialog.setPage(dialog.page() - 1); });
  frame.onClick(dialog.btn_scroll_right, [&dialog] { dialog.setPage(dialog.page() + 1); });
  for (gui::Button* invite : {&dialog.btn_invite_small, &dialog.btn_invite_big}) {
    frame.onClick(*invite, [this] { showInviteDialog(/*selected_uids=*/{}); });
  }
  dialog.fillup(friends, /*can_invite=*/networkLetsPlayerChooseFriends(), select_and_close);
  frame.showModalDialog(dialog);
}

std::vector<Friends::Profile> Friends::friendsFor(FriendFilter filter) const {
  const GameSession& session = *client_.session;
  const bool lists_players = filter != FriendFilter::nonPlayers;
  const bool lists_non_players = filter != FriendFilter::players;
  std::vector<Profile> profiles;
  if (lists_players) {
    for (const std::string& uid : session.appfriends) profiles.push_back(session.socialuser_map.at(uid));
  }
  if (lists_non_players) {
    // Despite their name, `appfoes` are friends, too. They don't play the game.
    for (const std::string& uid : session.appfoes) profiles.push_back(session.socialuser_map.at(uid));
  }
  return profiles;
}

std::vector<platform::SocialNetworkUser> sortBestPossibleAudience(
    std::vector<platform::SocialNetworkUser> profiles) {
  const auto likelihood_to_play = [](const platform::SocialNetworkUser& profile) {
    std::int32_t likelihood = profile.age;
    const bool is_best_age = profile.age >= 30 && profile.age <= 55;
    if (is_best_age) likelihood *= 2;
    if (!profile.is_man) likelihood *= 2;
    return likelihood;
  };
  std::ranges::stable_sort(profiles, std::greater(), likelihood_to_play);  // the most likely first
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
void Friends::showQuestProgress() {
  const User& user = client_.session->user;
  const std::uint32_t named_referrers = user.referrer ? 1 : 0;
  const auto referrals = static_cast<std::uint32_t>(user.referrals().size());
  client_.dialogs.get<Dialog_ReferralProgram>().fillup(named_referrers, referrals);
}

// Lets the player choose the friend who sent the invitation.
void Friends::nameReferrer() {
  showUserSelector(FriendFilter::players, [this](const Profile* chosen) {
    if (chosen) sendReferrer(chosen->uid);
  });
}

void Friends::sendReferrer(const std::string& uid) {
  const auto on_answer = [this, uid](const RecordPtr& answer) {
    if (!answer) return;
    const bool is_rejected = answer->contains("error");
    if (is_rejected) {
      client_.requests.showNoticeBox(client_.language.tr("УВЕДОМЛЕНИЕ", "MESSAGE"),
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
void Friends::onReferrerNamed(const std::string& uid) {
  client_.track.CustomEvent(Metric::REFPROG_COMMITED_REFERRER);
  client_.session->user.referrer = uid;
  showQuestProgress();
}

void Friends::takePrize() {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (answer) onPrizeTaken(*answer);
  };
  client_.requests.modalCommand("misc", "take_referral_program_prize", runtime::Record::object(), on_answer);
}

// Adds the card that the player has got, closes the quest and shows the card.
void Friends::onPrizeTaken(const runtime::Record& answer) {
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
