#include "lobby/kingdom/mine.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/rewards.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_mine.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toUnsigned;

Mine::Mine(Client& client) : client_(client) {
  client.navigator.showMine = [this](const std::string& type) { showMine(type); };
}

void Mine::showMine(const std::string& type) {
  type_ = type;
  client_.track.CustomEvent(Metric::VISIT_MINE);
  client_.track.ScreenView("mine_" + type);
  Screen_Mine& screen = client_.screens.get<Screen_Mine>();
  client_.frame.onClick(screen.btn_collect, [this] { collect(); });
  const auto fill = [this, &screen] {
    const auto assign_worker = [this](std::size_t slot_idx) { miner_choice_.show(type_, slot_idx); };
    screen.fillup(*client_.session, type_, assign_worker);
  };

  // A lesson may wait for the button that empties the mine. It is announced if the screen opens with it, and
  // when it appears.
  const auto announce_button = [this, &screen] {
    if (screen.btn_collect.visible) client_.frame.announce("a mine can be emptied", screen.btn_collect);
  };
  const auto tick = [this, &screen, announce_button] {
    const bool had_button = screen.btn_collect.visible;
    screen.update(*client_.session);
    if (!had_button) announce_button();
  };
  client_.frame.showScreen(screen, {.fill = fill, .onOpen = announce_button, .onTick = tick});
}

// Called when the player empties the mine.
void Mine::collect() {
  const auto on_answer = [this](const RecordPtr& answer) {
    const bool is_collected = answer && answer->contains("gain");
    if (is_collected) onCollected(*answer);
  };
  client_.requests.modalServerRequest("building.mine_collect", {{"building_id", type_}}, on_answer);
}

// Called when the server has emptied the mine. The answer contains the gain and the new balance.
void Mine::onCollected(const Record& answer) {
  const BuildingKind::Mine& kind = BuildingKind::of(type_).mine;
  client_.gui.sounds.Play("income");
  const std::uint32_t new_balance = toUnsigned(member(answer, kind.resource));
  client_.session->user.adjust(kind.resource, new_balance);  // replaces the old balance
  auto& mine = dynamic_cast<InventoryBuildingMine&>(*client_.session->user.inventoryBuilding(type_));
  mine.startRegen(runtime::toNumber(member(answer, "regen_end_time")));

  const std::uint32_t gain = toUnsigned(member(answer, "gain"));
  const auto on_close = [this] { announceEmptyMine(); };
  const std::string_view message = client_.language.tr(kind.found);  // says what the miners have found
  showCollectedResources(client_, message, kind.resource, gain, on_close);
  if (kind.collect_metric) client_.track.CustomEvent(*kind.collect_metric);
  client_.track.CustomEvent(Metric::COLLECTED_MINE);
}

// Lets the lesson explain the workers' slots.
void Mine::announceEmptyMine() {
  Symbol* row = client_.screens.get<Screen_Mine>().first_miner_row_for_tutorial;
  const bool is_gold_mine = type_ == BuildingType::GOLDMINE;
  if (is_gold_mine && row) client_.frame.announce("the gold mine has been emptied", *row);
}

}  // namespace lobby
