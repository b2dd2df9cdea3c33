// The search for a clan: any clan, or one by its tag. Opened by `Navigator::showClanSearch`.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "lobby/screens/screen.h"
#include "runtime/input_field.h"

namespace lobby {

class Clan;

class Screen_ClanSearch : public Screen {
 public:
  using Clans = std::vector<Clan*>;
  using Choose = std::function<void(Clan& clan)>;

  explicit Screen_ClanSearch(Gui& gui);
  void fillup(std::uint32_t search_price, Choose on_slot_chosen);
  void searchOptionAnyClan();
  void searchOptionByTag();
  bool searchesByTag() const { return searches_by_tag_; }
  // Offers the first three clans. If `clan_variants` isn't set, offers to create a clan instead.
  void setVariants(std::optional<Clans> clan_variants);
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");
  Button& btn_search = child("btn_search");
  Button& btn_create_clan = child("wg_creation.btn_create_clan");
  // The check boxes "any clan" and "by tag". Each consists of two buttons in the same place: a ticked one
  // ("yes") and an empty one ("no").
  Button& btn_anyclan_no = child("btn_anyclan_no");
  Button& btn_anyclan_yes = child("btn_anyclan_yes");
  Button& btn_tagclan_no = child("btn_tagclan_no");
  Button& btn_tagclan_yes = child("btn_tagclan_yes");
  runtime::InputField& lbl_tag = child("lbl_tag");

 private:
  void selectSearchOption(bool by_tag);

  std::array<Symbol*, 3> wg_slots_ = children("wg_slot");
  std::array<Button*, 3> btn_slots_ = children("btn_choose");
  DisplayObject& wg_creation_ = child("wg_creation");
  DisplayObject& wg_tag_ = child("wg_tag");  // the background of the input field
  bool searches_by_tag_ = false;
  std::optional<Clans> clan_variants_;
  Choose on_slot_chosen_;
};

}  // namespace lobby
