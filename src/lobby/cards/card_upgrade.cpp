#include "lobby/cards/card_upgrade.h"

#include <nlohmann/json.hpp>

#include "lobby/cards/answers.h"
#include "lobby/rewarded_videos.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/screens/screen_card_upgrade.h"

namespace lobby {

using platform::Metric;
using runtime::Record, runtime::toUnsigned;

namespace {

// Blocks input for this time and then calls `then`. If the session ends, input is released without the call.
void pause(Client& client, double seconds, std::function<void()> then) {
  client.loop.task.thread([&client, then = std::move(then), due = client.loop.clock.now() + seconds,
                           session = std::weak_ptr(client.session),
                           block = client.application.stage.blockInput()]() mutable {
    if (session.expired()) return false;
    if (client.loop.clock.now() < due) return true;
    block.reset();
    then();
    return false;
  });
}

// The screen's state from its opening until it closes. Owned by the screen's click handlers.
class Workshop : public std::enable_shared_from_this<Workshop> {
 public:
  Workshop(Client& client, std::string id) : client_(client), id_(std::move(id)) {}

  void open(const runtime::Done& on_close) {
    refill();  // also sets `unit_mode`
    const bool is_unit = screen_.unit_mode;
    client_.track.CustomEvent(is_unit ? Metric::OPENED_UNIT_UPGRADE : Metric::OPENED_SUPPORT_UPGRADE);
    client_.track.ScreenView("card_upgrade");
    wireHelp();
    Frame& frame = client_.frame;
    frame.onClick(screen_.btn_catalyst_slot, [self = shared_from_this()] { self->pressCatalystSlot(); });
    frame.onClick(screen_.btn_upgrade, [self = shared_from_this()] { self->pressUpgrade(); });
    const ServerVariables& variables = client_.session->server_vars;
    offerVideo(screen_.btn_catalysts_rewads, RewardedVideoType::CATALYSTS, variables.REWADS_CATALYSTS_REWARD);
    offerVideo(screen_.btn_scrolls_rewads, RewardedVideoType::SCROLLS, variables.REWADS_SCROLLS_REWARD);
    frame.showScreen(
        screen_,
        {.fill = [this, self = shared_from_this()] { comeBack(); },
         .on_open = [this] { client_.frame.announce("the forge is open", screen_.btn_catalyst_slot); },
         .on_tick =
             [this] {
               showBalances();
               screen_.update();
               const bool isReady = client_.videos && client_.videos->ready();
               screen_.btn_catalysts_rewads.visible = isReady;
               screen_.btn_scrolls_rewads.visible = isReady && !screen_.unit_mode;
             },
         .on_end = [this] { screen_.cleanup(); },
         .waiting = {on_close}});
  }

 private:
  InventoryCard& card() const {
    InventoryCard* card = client_.session->user.inventoryCard(id_);
    ASSERT(card, id_.c_str());
    return *card;
  }

  void offerVideo(gui::Button& button, const char* reward, std::uint32_t amount) {
    client_.frame.onClick(
        button, [this, reward, amount] { client_.videos->showRewardedVideo(reward, reward, amount); });
  }

  // Updates the screen when the player returns from another view. A catalyst that was in the slot is put
  // there again.
  void comeBack() {
    if (!client_.session->user.inventoryCard(id_)) return client_.frame.closeScreen(screen_);
    const bool catalysed = std::exchange(catalysed_, false);
    refill();
    if (catalysed && client_.session->user.catalysts() >= upgrade_.catalysts) putCatalyst();
  }

  void refill() {
    catalysed_ = false;
    upgrade_ = cardUpgrade(*client_.session, card());
    screen_.fillup(client_.icons, client_.session->server_vars, card(), upgrade_);
    showBalances();
  }
  void showBalances() {
    screen_.setBalances(client_.session->user.catalysts(), client_.session->user.scrolls());
  }

  void wireHelp() {
    const core::Language& language = client_.language;
    const auto help = [this, &language](runtime::DisplayObject& button, core::Text title, core::Text text) {
      client_.frame.onClick(button, [this, &language, title, text] {
        client_.requests.showNoticeBox(language.tr(title), language.tr(text));
      });
    };
    help(screen_.btn_info, {"СПРАВКА", "INFO"},
         {"Подлый гоблин может иногда снизить уровень карты, если отсутствует катализатор.\nVIP-аккаунт "
          "прогоняет его из здания.",
          "A vile goblin sometimes downgrades your card. Only a catalyst or a VIP account stops him."});
    help(screen_.btn_add_scrolls, {"СВИТКИ", "SCROLLS"},
         {"Вы можете получить свитки, распыляя Золотые карты в колоде.",
          "You can obtain ancient scrolls by disenchanting spare Golden cards."});
    client_.frame.onClick(screen_.btn_purchase_catalysts, [this] { buyCatalysts(); });
  }
  void buyCatalysts() { client_.navigator.showShop(ShopItemType::CATEGORY_CATALYSTS, {}); }

  void pressCatalystSlot() {
    if (screen_.catalystUsed()) {
      screen_.setCatalystUsed(catalysed_ = false);
      screen_.setChances(upgrade_.chance, upgrade_.downgrade_chance);
    } else if (client_.session->user.catalysts() < upgrade_.catalysts) {
      client_.requests.showConfirmationBox(
          client_.language.tr("КАТАЛИЗАТОР", "CATALYST"),
          client_.language.tr(
              "К сожалению, у вас недостаточно катализаторов. Хотите приобрести их в магазине?",
              "Unfortunately, you don't have enough catalysts. Do you want to buy some in the Magic Shop?"),
          [this, self = shared_from_this()](bool yes) {
            if (yes) buyCatalysts();
          });
    } else {
      putCatalyst();
      client_.frame.announce("a catalyst is put down", screen_.btn_upgrade);
    }
  }
  void putCatalyst() {
    const Clan* clan = client_.session->user_clan();
    screen_.setCatalystUsed(catalysed_ = true);
    screen_.setChances(catalysedChance(client_.session->server_vars, upgrade_.chance,
                                       clan ? clan->catalystExtraPercents() : 0),
                       0);
  }

  void pressUpgrade() {
    screen_.lbl_failure.visible = false;
    client_.purchases.showPurchaseConfirmation(
        upgrade_.price, screen_.unit_mode ? CurrencyType::CURRENCY_COINS : CurrencyType::CURRENCY_SCROLLS,
        [self = shared_from_this()](bool yes, const Requests::Price& agreed) {
          if (yes) self->attempt(agreed);
        },
        {.purchased = Metric::PURCHASEINTENT_UNITUPGRADE_SUCCESS,
         .skipped = Metric::PURCHASEINTENT_UNITUPGRADE_FAILED});
  }

  void attempt(Requests::Price price) {
    const char* request = screen_.unit_mode ? "unit_card.upgrade" : "support_card.upgrade";
    const InventoryCardSKU& sku = card().sku();
    const bool catalysed = screen_.catalystUsed();
    screen_.btn_upgrade.visible = false;
    const Record params{{"id", id_},
                        {"use_catalyst", catalysed},
                        {"t", sku.tier},
                        {"st", sku.subtier},
                        {"tutorial", client_.frame.tutorial == TutorialStages::STAGE_COMPLEX},
                        {"f", screen_.unit_mode && sku.fused}};
    const auto on_answer = [self = shared_from_this(), request, catalysed](const runtime::RecordPtr& answer) {
      if (succeeded(self->client_, request, answer, {self->screen_.unit_mode ? "softcurrency" : "scrolls"})) {
        self->conclude(*answer, catalysed);
      } else {
        self->screen_.btn_upgrade.visible = true;
      }
    };
    if (catalysed) price[ResourceType::CATALYSTS] = upgrade_.catalysts;
    client_.requests.modalServerRequest(request, params, price, on_answer);
  }

  void conclude(const Record& answer, bool catalysed) {
    User& user = client_.session->user;
    client_.requests.applyTotals(answer);
    if (catalysed) client_.track.Purchase("card_upgrade", "catalysts", upgrade_.catalysts);
    if (user.catalysts() == 0) screen_.setCatalystUsed(false);
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.track.Purchase("card_upgrade", screen_.unit_mode ? "coins" : "scrolls", upgrade_.price);
    ++user.stats.card_upgrade_attempts;
    screen_.setAnimationState(true);
    client_.gui.sounds.Play("prize_mystery");
    if (answer.contains("new_level")) {
      changeLevel(answer, toUnsigned(answer["new_level"]));
    } else {
      fail(answer);
    }
  }

  void changeLevel(const Record& answer, std::uint32_t level) {
    const bool is_unit = screen_.unit_mode, downgraded = level < card().level;
    card().setLevel(level);
    client_.track.CustomEvent(downgraded ? is_unit ? Metric::UNIT_DOWNGRADED : Metric::SUPPORT_DOWNGRADED
                              : is_unit  ? Metric::UNIT_UPGRADE_SUCCESS
                                         : Metric::SUPPORT_UPGRADE_SUCCESS);
    pause(client_, 2, [this, self = shared_from_this(), answer, downgraded] {
      screen_.lbl_failure.setText(client_.language.tr("ОТКАТ", "DOWNGRADE..."));
      screen_.lbl_failure.visible = downgraded;
      screen_.lbl_success.visible = !downgraded;
      client_.gui.sounds.Play(downgraded ? "gong" : "win");
      screen_.setAnimationState(false);
      showUnitCardUpgradeResult(client_, card().sku(), card(), downgraded,
                                [this, self, answer] { settle(answer); });
    });
  }

  void fail(const Record& answer) {
    client_.track.CustomEvent(screen_.unit_mode ? Metric::UNIT_UPGRADE_FAILURE
                                                : Metric::SUPPORT_UPGRADE_FAILURE);
    pause(client_, 2, [this, self = shared_from_this(), answer] {
      screen_.lbl_failure.setText(client_.language.tr("НЕУДАЧА...", "FAILURE..."));
      screen_.lbl_failure.visible = true;
      screen_.setAnimationState(false);
      pause(client_, 1, [this, self, answer] { settle(answer); });
    });
  }

  void settle(const Record& answer) {
    refill();
    checkAndShowNewTrophyChest(client_, answer);
  }

  Client& client_;
  const std::string id_;
  Screen_CardUpgrade& screen_ = client_.screens.get<Screen_CardUpgrade>();
  CardUpgrade upgrade_;
  bool catalysed_ = false;  // a catalyst is in the slot
};

}  // namespace

void showCardUpgrade(Client& client, const std::string& card, runtime::Done on_close) {
  std::make_shared<Workshop>(client, card)->open(on_close);
}

}  // namespace lobby
