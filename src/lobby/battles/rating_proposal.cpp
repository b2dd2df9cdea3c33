#include "lobby/battles/rating_proposal.h"

#include "lobby/client.h"
#include "lobby/dialogs/dialog_rate.h"

namespace lobby {

using platform::ApplicationPlatform;

static bool isDue(Client& client) {
  constexpr double first_delay = 1800, pause = 3 * 86400;  // seconds of the game clock
  const double now = client.loop.clock.now();
  const std::optional<double> last = client.options.last_rate_proposal_time;
  const bool isTime = now >= first_delay && (!last || now - *last >= pause);
  return isTime && !client.options.rate_proposal_accepted && !client.frame.tutorialRuns() &&
         client.device.canRedirectToStore();
}

// Each store has its own way to rate games; unknown ones have none.
static void rate(Client& client, const std::function<void()>& on_close) {
  const core::Language& language = client.language;
  const auto markAsRated = [&client] { client.options.rate_proposal_accepted = true; };
  switch (client.device.appPlatform()) {
    case ApplicationPlatform::GOOGLEPLAY:
      client.device.redirectUserToStore(client.config.MARKET_URL);
      markAsRated();
      return on_close();
    case ApplicationPlatform::APPLEAPPSTORE:
      client.device.tryRateApp(
          language.tr("Оценка игры", "Rate app"),
          language.tr("Пожалуйста, оцените нашу игру!", "Please rate our game if you wish!"),
          language.tr("Хорошо", "OK"), language.tr("Закрыть", "Close"), language.tr("Не хочу", "No, thanks"));
      markAsRated();
      return on_close();
    case ApplicationPlatform::VK_COM: {
      markAsRated();
      Dialog_RateProposalDesc& dialog = client.dialogs.get<Dialog_RateProposalDesc>();
      client.frame.closeOnClick(dialog.btn_close, dialog, on_close);
      return client.frame.showModalDialog(dialog);
    }
    case ApplicationPlatform::STEAM:
      return client.requests.showConfirmationBox(
          language.tr("ОТЗЫВ", "FEEDBACK"),
          language.tr("Хотите оставить отзыв об игре в Steam? Нам очень важно ваше мнение!",
                      "Do you want to review the game? We value your opinion!"),
          [&client, markAsRated, on_close](bool yes) {
            if (yes) {
              client.track.CustomEvent(platform::Metric::GOING_TO_STEAM_REVIEW);
              markAsRated();
              client.device.redirectUserToStore({});
            }
            on_close();
          });
    default:
      return on_close();
  }
}

void tryProposeToRateApp(Client& client, std::function<void()> on_close) {
  if (!on_close) on_close = [] {};
  if (!isDue(client)) return on_close();
  Dialog_RateProposal& dialog = client.dialogs.get<Dialog_RateProposal>();
  const auto closeAndCall = [&client, &dialog](const std::function<void()>& on_closed) {
    client.options.last_rate_proposal_time = client.loop.clock.now();
    client.frame.closeModalDialog(dialog, on_closed);
  };
  const auto closeWithoutRating = [closeAndCall, on_close] { closeAndCall(on_close); };
  const auto closeAndRate = [&client, closeAndCall, on_close] {
    closeAndCall([&client, on_close] { rate(client, on_close); });
  };
  client.frame.onClick(dialog.btn_close, closeWithoutRating);
  // Only players who choose the last star, the best rating, are sent to the store.
  for (gui::Button* star : dialog.wg_stars) client.frame.onClick(*star, closeWithoutRating);
  client.frame.onClick(*dialog.wg_stars.back(), closeAndRate);  // replaces the star's first handler
  client.frame.showModalDialog(dialog);
}

}  // namespace lobby
