#include "lobby/battles/rating_proposal.h"

#include "lobby/client.h"
#include "lobby/dialogs/dialog_rate.h"

namespace lobby {

using platform::ApplicationPlatform;

static bool isDue(Client& client) {
  constexpr double first = 1800, again = 3 * 86400;  // seconds of the game clock
  const double now = client.loop.clock.now();
  const std::optional<double> last = client.options.last_rate_proposal_time;
  return !client.options.rate_proposal_accepted && now >= first && !client.frame.tutorialRuns() &&
         (!last || now - *last >= again) && client.device.canRedirectToStore();
}

// Each store has its own way to rate games; unknown ones have none.
static void rate(Client& client, const std::function<void()>& on_close) {
  const core::Language& language = client.language;
  const auto accept = [&client] { client.options.rate_proposal_accepted = true; };
  switch (client.device.appPlatform()) {
    case ApplicationPlatform::GOOGLEPLAY:
      client.device.redirectUserToStore(client.config.MARKET_URL);
      accept();
      return on_close();
    case ApplicationPlatform::APPLEAPPSTORE:
      client.device.tryRateApp(
          language.tr("Оценка игры", "Rate app"),
          language.tr("Пожалуйста, оцените нашу игру!", "Please rate our game if you wish!"),
          language.tr("Хорошо", "OK"), language.tr("Закрыть", "Close"), language.tr("Не хочу", "No, thanks"));
      accept();
      return on_close();
    case ApplicationPlatform::VK_COM: {
      accept();
      Dialog_RateProposalDesc& dialog = client.dialogs.get<Dialog_RateProposalDesc>();
      client.frame.closeOnClick(dialog.btn_close, dialog, on_close);
      return client.frame.showModalDialog(dialog);
    }
    case ApplicationPlatform::STEAM:
      return client.requests.showConfirmationBox(
          language.tr("ОТЗЫВ", "FEEDBACK"),
          language.tr("Хотите оставить отзыв об игре в Steam? Нам очень важно ваше мнение!",
                      "Do you want to review the game? We value your opinion!"),
          [&client, accept, on_close](bool yes) {
            if (yes) {
              client.track.CustomEvent(platform::Metric::GOING_TO_STEAM_REVIEW);
              accept();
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
  const auto leave = [&client, &dialog](const std::function<void()>& next) {
    client.options.last_rate_proposal_time = client.loop.clock.now();
    client.frame.closeModalDialog(dialog, next);
  };
  client.frame.onClick(dialog.btn_close, [leave, on_close] { leave(on_close); });
  for (gui::Button* star : dialog.wg_stars) {
    const bool isLast = star == dialog.wg_stars.back();
    client.frame.onClick(*star, [&client, leave, on_close, isLast] {
      leave(isLast ? [&client, on_close] { rate(client, on_close); } : on_close);
    });
  }
  client.frame.showModalDialog(dialog);
}

}  // namespace lobby
