#include "lobby/screens/screen_worldmap_clanwar.h"

#include <algorithm>

#include "core/durations.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/screens/clan_war_slot.h"
#include "runtime/lists.h"

namespace lobby {

// The modes in which the player chooses the target of an action
struct ClanWarActionMode {
  ClanWar::Action action;
  Screen_WorldMap_ClanWar::State state;
};
static constexpr ClanWarActionMode clan_war_action_modes[] = {
    {ClanWar::CLANWAR_ACTION_MOVE, Screen_WorldMap_ClanWar::CLANWAR_STATE_MOVE},
    {ClanWar::CLANWAR_ACTION_DEBUFF, Screen_WorldMap_ClanWar::CLANWAR_STATE_DEBUFF},
    {ClanWar::CLANWAR_ACTION_BUFF, Screen_WorldMap_ClanWar::CLANWAR_STATE_BUFF}};

// What the player can do, by state. Past turns have no hint.
static constexpr core::Text clan_war_hints[] = {
    {"Ваш ход! За ход каждое действие доступно один раз. Без ваших приказов армия действует сама.",
     "Your turn! You can take each action once in a turn. If you take none, your army acts on its own."},
    {},
    {"Выберите ячейку. Врага на ней вы ударите, а свободную, которую хотят оба, займет сильнейший.",
     "Choose a cell. You will strike an enemy who stands there. If both want a free one, the stronger gets "
     "it."},
    {"Выберите врага, которого ослабят ваши заклятия.", "Choose an enemy for your spells to weaken."},
    {"Выберите соратника, которого усилит ваше оружие.", "Choose a friend for your weapons to strengthen."}};
static_assert(runtime::goesUpTo(clan_war_hints, Screen_WorldMap_ClanWar::CLANWAR_STATE_BUFF));

Screen_WorldMap_ClanWar::Screen_WorldMap_ClanWar(Gui& gui) : Screen(gui, "asset_dlg_worldmap_clanwar") {
  filter_button_glow_->blurX = 16;
  filter_button_glow_->blurY = 16;
  filter_button_glow_->strength = 2;
}

runtime::Rgb Screen_WorldMap_ClanWar::colorOf(ClanWar::Action action) {
  constexpr runtime::Rgb violet = 0xC070FF, green = 0x70F050, yellow = 0xFFD040;
  if (action == ClanWar::CLANWAR_ACTION_DEBUFF) return violet;
  if (action == ClanWar::CLANWAR_ACTION_BUFF) return green;
  return yellow;
}

void Screen_WorldMap_ClanWar::fillup(DisplayObject& wg_map, const ClanWar& clanwar,
                                     std::int32_t action_reward, std::optional<Actions> actions_available) {
  const std::optional<ClanWarId> id = ClanWarId::parse(clanwar.id);  // contains what the banners show
  for (const Banner& clan : wg_clans_) clan.banner.visible = id.has_value();
  if (id) fillupClanWarBanners(*id, wg_clans_[0].banner, wg_clans_[1].banner);
  action_reward_ = "+" + std::to_string(action_reward);
  actions_available_ = actions_available;
  addChildAt(wg_map, /*index=*/0);  // below the controls
  setState(CLANWAR_STATE_NONE);
}

std::optional<ClanWar::Action> Screen_WorldMap_ClanWar::chosenAction() const {
  for (const ClanWarActionMode& mode : clan_war_action_modes) {
    if (mode.state == curr_state_) return mode.action;
  }
  return std::nullopt;
}

void Screen_WorldMap_ClanWar::toggleAction(ClanWar::Action action) {
  const bool is_chosen = chosenAction() == action;
  if (is_chosen) return setState(CLANWAR_STATE_NONE);
  const auto* mode = std::ranges::find(clan_war_action_modes, action, &ClanWarActionMode::action);
  setState(mode->state);
}

void Screen_WorldMap_ClanWar::setState(State state) {
  curr_state_ = state;
  const bool takes_part = actions_available_.has_value();
  const bool shows_history = !takes_part || state == CLANWAR_STATE_HISTORY;
  showOnly(shows_history ? &wg_history_ : &wg_actions_);
  if (!takes_part) return;

  for (const ClanWarActionMode& mode : clan_war_action_modes) updateActionButton(mode.action);
  const bool is_any_action_left = runtime::holds(*actions_available_, true);
  if (is_any_action_left) {
    lbl_hint.setText(gui.language.tr(clan_war_hints[state]));
  } else {
    lbl_hint.setText(gui.language.tr("Приказы отданы. Они исполнятся, когда закончится ход.",
                                     "Your orders are given. They are carried out when the turn ends."));
  }
}

// Hides all parts below the clans if `part` is null.
void Screen_WorldMap_ClanWar::showOnly(const DisplayObject* part) {
  for (DisplayObject* other : {&wg_history_, &wg_actions_, &wg_fallen_}) other->visible = other == part;
}

// While the player chooses the target of one action, the buttons of the others are pale and can't be clicked.
void Screen_WorldMap_ClanWar::updateActionButton(ClanWar::Action action) {
  Button& button = *action_buttons[action];
  const bool is_available = (*actions_available_)[action];
  const bool is_active = chosenAction() == action;
  const bool is_other_active = chosenAction() && !is_active;
  const bool is_blocked = is_available && is_other_active;
  button.setEnabled(is_available);
  button.setUnaffectedByInteractions(is_blocked);
  button.alpha = is_blocked ? 0.35 : 1;
  button.textField("lbl_reward").setText(is_available ? action_reward_ : "0");

  // The button of the selected action glows.
  std::erase(button.filters, filter_button_glow_);
  if (is_active) {
    filter_button_glow_->color = colorOf(action);
    button.filters.push_back(filter_button_glow_);
  }
}

void Screen_WorldMap_ClanWar::markDone(ClanWar::Action action) {
  actions_available_->at(action) = false;
  setState(CLANWAR_STATE_NONE);
}

void Screen_WorldMap_ClanWar::showTurn(std::uint32_t turn, std::uint32_t last) {
  btn_prev.setEnabled(turn > 0);
  const bool is_last = turn >= last;
  btn_next.setEnabled(!is_last);
  const bool leads_to_actions = actions_available_.has_value();  // btn_latest then also ends the history
  btn_latest.setEnabled(leads_to_actions || !is_last);
  lbl_turn_.setText(std::to_string(turn) + "/" + std::to_string(last));
}

void Screen_WorldMap_ClanWar::update(std::uint32_t team1_damage, std::uint32_t team2_damage,
                                     std::optional<double> next_turn_ms) {
  const auto show_damage = [](const Banner& clan, std::uint32_t damage, std::uint32_t enemy_damage) {
    clan.wg_damage.visible = damage > 0;
    clan.wg_mark.visible = damage > enemy_damage;
    if (damage > 0) clan.lbl_damage.setText(core::FormatPrice(damage));
  };
  show_damage(wg_clans_[0], team1_damage, team2_damage);
  show_damage(wg_clans_[1], team2_damage, team1_damage);
  if (wg_actions_.visible) {
    lbl_timer_.setText(next_turn_ms ? core::FormatClockTimeInterval(*next_turn_ms) : "---");
  }
}

void Screen_WorldMap_ClanWar::showPower(std::uint32_t team1_health, std::uint32_t team2_health) {
  wg_clans_[0].lbl_power.setText(core::FormatPrice(team1_health));
  wg_clans_[1].lbl_power.setText(core::FormatPrice(team2_health));
}

}  // namespace lobby
