#include "lobby/screens/screen_worldmap_clanwar.h"

#include <algorithm>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/screens/clan_war_slot.h"
#include "runtime/lists.h"

namespace lobby {

// The state of an action is its number plus this value.
static constexpr std::uint32_t firstActionState = ClanWar::CLANWAR_STATE_MOVE;

static constexpr core::Text clanWarHints[] = {
    {"Ваш ход! За ход каждое действие доступно один раз.",
     "Your turn! You can take each action once in a turn."},
    {},
    {"Выберите ячейку. Врага на ней вы ударите, а свободную, которую хотят оба, займет сильнейший.",
     "Choose a cell. You will strike an enemy who stands there. If both want a free one, the stronger gets "
     "it."},
    {"Выберите врага, которого ослабят ваши заклятия.", "Choose an enemy for your spells to weaken."},
    {"Выберите соратника, которого усилит ваше оружие.", "Choose a friend for your weapons to strengthen."}};
static_assert(runtime::goesUpTo(clanWarHints, ClanWar::CLANWAR_STATE_BUFF));

Screen_WorldMap_ClanWar::Screen_WorldMap_ClanWar(Gui& gui) : Screen(gui, "asset_dlg_worldmap_clanwar") {
  filter_button_glow_->blurX = filter_button_glow_->blurY = 16;
  filter_button_glow_->strength = 2;
}

runtime::Rgb Screen_WorldMap_ClanWar::colorOf(ClanWar::State state) {
  return state == ClanWar::CLANWAR_STATE_DEBUFF ? 0xC070FF
         : state == ClanWar::CLANWAR_STATE_BUFF ? 0x70F050
                                                : 0xFFD040;
}

void Screen_WorldMap_ClanWar::fillup(DisplayObject& wg_map, const ClanWar& clanwar,
                                     std::int32_t action_reward, std::optional<Actions> actions_available) {
  const std::optional<ClanWarId> id = ClanWarId::parse(clanwar.id);
  for (const Banner& clan : wg_clans_) clan.banner.visible = id.has_value();
  if (id) fillupClanWarBanners(*id, wg_clans_[0].banner, wg_clans_[1].banner);
  action_reward_ = "+" + std::to_string(action_reward);
  actions_available_ = actions_available;
  addChildAt(wg_map, 0);
  setState(ClanWar::CLANWAR_STATE_NONE);
}

void Screen_WorldMap_ClanWar::setState(ClanWar::State state) {
  const bool ends = state >= firstActionState && state == curr_state_;
  curr_state_ = ends ? ClanWar::CLANWAR_STATE_NONE : state;
  wg_history_.visible = !actions_available_ || curr_state_ == ClanWar::CLANWAR_STATE_HISTORY;
  wg_actions_.visible = actions_available_ && !wg_history_.visible;
  wg_fallen_.visible = false;
  if (!actions_available_) return;

  const bool chooses = curr_state_ >= firstActionState;
  for (std::size_t action = 0; action < action_buttons.size(); ++action) {
    Button& button = *action_buttons[action];
    const bool available = (*actions_available_)[action],
               active = chooses && action == curr_state_ - firstActionState;
    std::erase(button.filters, filter_button_glow_);
    button.setEnabled(available);
    button.setUnaffectedByInteractions(chooses && available && !active);
    button.alpha = button.touchable ? 1 : 0.35;
    if (active) {
      filter_button_glow_->color = colorOf(curr_state_);
      button.filters.push_back(filter_button_glow_);
    }
    button.textField("lbl_reward").setText(available ? action_reward_ : "0");
  }
  const bool done = std::ranges::count(*actions_available_, true) == 0;
  lbl_hint.setText(done ? gui.language.tr("Приказы отданы. Они исполнятся, когда закончится ход.",
                                          "Your orders are given. They are carried out when the turn ends.")
                        : gui.language.tr(clanWarHints[curr_state_]));
}

void Screen_WorldMap_ClanWar::markDone(ClanWar::Action action) {
  actions_available_->at(action) = false;
  setState(ClanWar::CLANWAR_STATE_NONE);
}

void Screen_WorldMap_ClanWar::showTurn(std::uint32_t turn, std::uint32_t last) {
  btn_prev.setEnabled(turn > 0);
  btn_next.setEnabled(turn < last);
  btn_latest.setEnabled(actions_available_ || turn < last);
  lbl_turn_.setText(std::to_string(turn) + "/" + std::to_string(last));
}

void Screen_WorldMap_ClanWar::showFallen() {
  hideHistory();
  wg_fallen_.visible = true;
}

void Screen_WorldMap_ClanWar::update(std::uint32_t team1_damage, std::uint32_t team2_damage,
                                     std::optional<double> next_turn_ms) {
  const auto show = [](const Banner& clan, std::uint32_t own, std::uint32_t other) {
    clan.wg_damage.visible = own > 0;
    clan.wg_mark.visible = own > other;
    if (own > 0) clan.lbl_damage.setText(core::FormatPrice(own));
  };
  show(wg_clans_[0], team1_damage, team2_damage);
  show(wg_clans_[1], team2_damage, team1_damage);
  if (wg_actions_.visible) {
    lbl_timer_.setText(next_turn_ms ? core::FormatClockTimeInterval(*next_turn_ms) : "---");
  }
}

}  // namespace lobby
