/*
 * Loads the player's friends from the social network, shows them in the lobby and lets the player
 * choose or invite one. `loadSocialUsermaps` starts a chain in which each answer leads to the next
 * request: friends who have authorized the game, then all friends, then those whom the game server
 * knows as players. The results are kept in the `GameSession`, from which `friendsFor` builds the
 * lists for the selector. A weak pointer to the session is passed along the chain, so that friends
 * of a previous account are never shown for the current one.
 */
#include "lobby/people/friends.h"

#include <algorithm>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_user_selector.h"
#include "lobby/screens/screen_lobby.h"
#include "runtime/lists.h"

namespace lobby {

using platform::SocialNetworkCapabilities;

// The navigator keeps callbacks that capture `this`, so this object must neither move nor be
// destroyed while they can be called.
Friends::Friends(Client& client) : client_(client) {
  Navigator& navigator = client.navigator;
  navigator.onInviteFriendsClick = [this] { onInviteFriendsClick(); };
  navigator.showUserSelector = [this](FriendFilter filter, Navigator::ChoiceCallback callback) {
    showUserSelector(filter, std::move(callback));
  };
}

// Loading the profiles

void Friends::loadSocialUsermaps() {
  platform::ISocialNetworkAPI& network = *client_.launcher.currentAccount()->social_api;
  const std::weak_ptr<GameSession> session = client_.session;
  // First those who have authorized the game, then all. A list isn't set if the network doesn't answer.
  const auto on_answer = [this, &network, session](const std::optional<Users>& authorized) {
    // A missing answer counts as an empty list, so the chain goes on and the other list can still
    // be shown.
    loadAllFriends(network, session, authorized.value_or(Users()));
  };
  network.requestAppFriendList(on_answer);
}

void Friends::loadAllFriends(platform::ISocialNetworkAPI& network, const std::weak_ptr<GameSession>& session,
                             const Users& authorized) {
  const auto on_answer = [this, session, authorized](const std::optional<Users>& all) {
    showFriendsAndFindPlayers(session, authorized, all.value_or(Users()));
  };
  network.requestFriendList(on_answer);
}

// Friends who have authorized the game may never have played it. So the game server is asked who has, and the
// friends are shown once more.
void Friends::showFriendsAndFindPlayers(const std::weak_ptr<GameSession>& session, const Users& authorized,
                                        const Users& all) {
  showFriends(session, authorized, all);
  const bool is_session_over = session.lock() != client_.session;
  // Without authorized friends there is nobody to ask the server about, so what has just been
  // shown is final.
  if (is_session_over || authorized.empty()) return;

  const auto show_players = [=, this](const std::optional<Users>& players) {
    // If the game server doesn't answer, all authorized friends still count as players, as in the
    // first display.
    showFriends(session, players.value_or(authorized), all);
  };
  platform::findPlayers(*client_.server.transport, authorized, show_players);
}

// `players` are those friends who play the game. Does nothing if the player has switched to another account
// since the friends were requested in `session`.
void Friends::showFriends(const std::weak_ptr<GameSession>& session, const Users& players, const Users& all) {
  const std::shared_ptr<GameSession> current = session.lock();
  // Null is checked separately, since two null pointers would compare as equal and `current` is
  // used below.
  if (!current || current != client_.session) return;
  current->setFriends(players, all);
  client_.screens.get<Screen_Lobby>().friends_ribbon.reconstructAppfriendsRibbon(*current);
}

static void storeProfiles(GameSession& session, const std::vector<platform::SocialNetworkUser>& users) {
  for (const platform::SocialNetworkUser& user : users) {
    // One of the two names is enough. Such a profile replaces an older one with the same uid.
    const bool has_name = !user.first_name.empty() || !user.last_name.empty();
    // A profile without a name mustn't replace one that was loaded in the meantime.
    if (has_name) session.socialuser_map[user.uid] = user;
  }
}

// Requests only profiles that aren't known yet, each once: if "a" is known, the list a, b, b leads
// to a request for "b". If nothing is unknown, `on_end` is called before this method returns. True
// means that the network has answered or wasn't needed, not that each profile is now in the map,
// as those without a name aren't stored.
void Friends::requestSocialUserProfiles(const std::vector<std::string>& uids,
                                        std::function<void(bool)> on_end) {
  std::vector<std::string> unknown;
  for (const std::string& uid : uids) {
    const bool is_known = client_.session->socialuser_map.contains(uid);
    if (!is_known) runtime::addOnce(unknown, uid);
  }
  if (unknown.empty()) return on_end(true);

  const std::weak_ptr<GameSession> session = client_.session;
  const auto handle_profiles = [session, on_end = std::move(on_end)](const std::optional<Users>& users) {
    const std::shared_ptr<GameSession> requesting_session = session.lock();  // null after a new login
    if (requesting_session && users) storeProfiles(*requesting_session, *users);
    // The caller is told the result even if the session has ended and nothing was stored.
    const bool has_answered = users.has_value();
    on_end(has_answered);
  };
  client_.launcher.currentAccount()->social_api->requestUsers(handle_profiles, unknown);
}

// Invitations

bool Friends::networkLetsPlayerChooseFriends() const {
  // Decides both which way `onInviteFriendsClick` takes and whether the selector offers its own
  // invite buttons.
  const platform::ISocialNetworkAPI& network = *client_.launcher.currentAccount()->social_api;
  return SocialNetworkCapabilities::canInviteFriendsViaDialog(network.capabilities());
}

void Friends::onInviteFriendsClick() {
  // There is no callback on this path, so the player isn't thanked afterwards.
  if (networkLetsPlayerChooseFriends()) return showInviteDialog(/*selected_uids=*/{});

  // Otherwise a friend is chosen here, before the network's dialog opens.
  const auto thank_if_invited = [this](const std::optional<std::vector<std::string>>& invited_uids) {
    if (!invited_uids) return;
    const std::string_view message = client_.language.tr(
        "Ваш друг получил приглашение в игру! Спасибо. Вы увидите его в списке друзей, когда он "
        "установит ее.",
        "Your friend has received your invitation to the game! Thank you. You'll see your friend in "
        "the list once the game is installed.");
    client_.messages.showNoticeBox(client_.language.tr("ПРИГЛАШЕНИЕ", "INVITE"), message);
  };
  const auto on_chosen = [this, thank_if_invited](const Profile* chosen) {
    // `chosen` is null if the selector was closed without a choice, and then no invitation
    // follows. The uid is copied, as the profile is only valid during this call.
    if (chosen) showInviteDialog({chosen->uid}, thank_if_invited);
  };
  showUserSelector(FriendFilter::nonPlayers, on_chosen);
}

// Opens the social network's own dialog for invitations.
void Friends::showInviteDialog(const std::vector<std::string>& selected_uids, InvitationCallback callback) {
  const std::string text(
      client_.language.tr("Интересная игра, советую попробовать.", "Awesome game, check it out!"));
  const auto on_closed = [callback](const std::optional<std::vector<std::string>>& invited_uids) {
    // The callback is optional, and calling an empty `std::function` would throw.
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
  // The profile is copied into the inner lambda, since the reference may no longer be valid when
  // the frame calls it. `callback` gets a pointer to this copy and mustn't keep it.
  const auto select_and_close = [this, &dialog, callback](const Profile& chosen) {
    client_.frame.closeModalDialog(dialog, [callback, chosen] { callback(&chosen); });
  };

  frame.onClick(dialog.btn_close, close_without_choice);
  frame.onClick(dialog.btn_scroll_left, [&dialog] { dialog.showPreviousPage(); });
  frame.onClick(dialog.btn_scroll_right, [&dialog] { dialog.showNextPage(); });
  for (gui::Button* invite : {&dialog.btn_invite_small, &dialog.btn_invite_big}) {
    // The selector stays open behind the network's dialog, so its own callback is still to come.
    frame.onClick(*invite, [this] { showInviteDialog(/*selected_uids=*/{}); });
  }
  dialog.fillup(friends, /*can_invite=*/networkLetsPlayerChooseFriends(), select_and_close);
  frame.showModalDialog(dialog);
}

std::vector<Friends::Profile> Friends::friendsFor(FriendFilter filter) const {
  const GameSession& session = *client_.session;
  // Each flag rules out a single filter value, so a filter that is neither `players` nor
  // `nonPlayers` lists both groups, players first.
  const bool lists_players = filter != FriendFilter::nonPlayers;
  const bool lists_non_players = filter != FriendFilter::players;
  std::vector<Profile> profiles;
  if (lists_players) {
    // Each listed uid needs a profile in the map, since `at` throws if there is none.
    for (const std::string& uid : session.appfriends) profiles.push_back(session.socialuser_map.at(uid));
  }
  if (lists_non_players) {
    // Despite their name, `appfoes` are friends, too. They don't play the game.
    for (const std::string& uid : session.appfoes) profiles.push_back(session.socialuser_map.at(uid));
  }
  return profiles;
}

std::vector<Friends::Profile> Friends::sortBestPossibleAudience(std::vector<Profile> profiles) {
  // The age is doubled from 30 to 55, and doubled again for women. A woman of 30 gets 120, a woman
  // of 56 gets 112, a man of 55 gets 110 and a man of 56 only 56, which is also their order. Equal
  // values keep the order they came in, as the sort is stable.
  const auto likelihood_to_play = [](const Profile& profile) {
    std::int32_t likelihood = profile.age;
    const bool is_best_age = profile.age >= 30 && profile.age <= 55;
    if (is_best_age) likelihood *= 2;
    if (!profile.is_man) likelihood *= 2;
    return likelihood;
  };
  std::ranges::stable_sort(profiles, std::greater(), likelihood_to_play);  // the most likely first
  return profiles;
}

}  // namespace lobby
