#include "lobby/battles/arena_announcements.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "gui/symbol.h"
#include "gui/text_field.h"
#include "lobby/client.h"
#include "lobby/frame/popup.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText;

void ArenaAnnouncements::subscribeToArenaOffers() {
  const auto on_news = [this](const Record& news) { announce(toText(member(news, "offer"))); };
  const auto subscribe = [this, on_news] {
    new_offers_ = client_.server.transport->subscribeChannel("/arena/newoffers", on_news);
  };
  subscribe();
  reconnection_ = client_.server.transport->reconnections.add(subscribe);
}

// Shows a small notice with the name of the player who has made the offer. `text` is a JSON list of the
// player's id and name.
void ArenaAnnouncements::announce(const std::string& text) {
  const Record offer = runtime::parseOrNull(text);
  const bool is_valid = offer.is_array() && offer.size() >= 2;
  if (!is_valid) return;
  const Record& player_id = offer[0];
  const Record& player_name = offer[1];
  const bool is_own = player_id == client_.session->user.qvuid();
  if (is_own) return;
  const ServerVariables::Amounts& thresholds = client_.session->server_vars.league_thresholds;
  const bool is_arena_locked = !thresholds.empty() && client_.session->user.rating() < thresholds.back();
  if (is_arena_locked) return;  // players stay in the top league when their rating falls

  constexpr double pause = 30;  // seconds
  const double now = client_.loop.clock.now();
  if (now < last_announcement_at_ + pause) return;
  last_announcement_at_ = now;

  const auto popup = std::make_shared<gui::Symbol>(client_.gui, "asset_mc_arena_popup");
  const std::string short_name = core::TruncateCompositeName(toText(player_name), /*max_len=*/24);
  popup->textField("lbl_player_name").setText(short_name);
  popup->setUnaffectedByInteractions(true);
  slideIn(client_, popup,
          {.job = "arena_offer", .place = 0.035, .arrival_sec = 0.4, .stay_sec = 2.5, .departure_sec = 0.2});
}

}  // namespace lobby
