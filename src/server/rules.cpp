#include "server/rules.h"

#include <algorithm>
#include <fstream>
#include <nlohmann/json.hpp>
#include <pugixml.hpp>

#include "runtime/text.h"
#include "server/login_record.h"
#include "server/lottery.h"

using runtime::member, runtime::Record;

namespace server {

static Record read(const std::filesystem::path& path) {
  std::ifstream file(path);
  if (!file) throw std::runtime_error(path.string() + ": can't be read");
  try {
    return Record::parse(file);
  } catch (const std::exception& error) {
    throw std::runtime_error(path.string() + ": " + error.what());
  }
}

static runtime::RecordPtr readWithOverrides(const std::filesystem::path& path,
                                            const std::filesystem::path& overrides) {
  Record rules = read(path);
  if (!overrides.empty()) rules.merge_patch(read(overrides));
  return runtime::share(std::move(rules));
}

// Reads the variables from the login record of a player without data, as clients do.
static lobby::ServerVariables variablesOf(const Record& file) {
  const Record nobody = {{"session", Record::object()}};
  const Record login = loginRecord(file, nobody, /*qvuid=*/"", /*unixTime=*/0);
  lobby::Faults faults;
  lobby::ServerVariables variables(runtime::parse(runtime::toText(login["config"])), faults);
  variables.readSession(runtime::parse(runtime::toText(login["session"])), faults);
  faults.throwIfAny();
  return variables;
}

static std::map<std::string, int> countCellsOfMaps(const std::filesystem::path& folder) {
  std::map<std::string, int> cellCounts;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    if (file.path().extension() != ".xml") continue;
    pugi::xml_document map;
    if (!map.load_file(file.path().c_str()))
      throw std::runtime_error(file.path().string() + ": not a valid map");
    const auto cells = map.child("map").child("cells").children("cell");
    cellCounts[file.path().stem()] = static_cast<int>(std::distance(cells.begin(), cells.end()));
  }
  return cellCounts;
}

// Prizes with an amount are resources; the others are cards, which can't be won by a player who owns them
// all. The resources must then fill the wheel.
static void checkLottery(const Record& file, lobby::Faults& faults) {
  const Record& prizes = member(member(member(file, "rules"), "lottery"), "prizes");
  const auto resources =
      std::ranges::count_if(prizes, [](const Record& prize) { return !member(prize, "amount").is_null(); });
  if (static_cast<std::size_t>(resources) >= lotterySlotCount) return;
  faults.add("rules.lottery.prizes", std::to_string(resources) + " prizes have an amount, " +
                                         std::to_string(lotterySlotCount) + " are needed");
}

// Lobbies have places for exactly six daily bonuses, and show no items at all if one of them has no price.
static void throwIfIncomplete(const Record& file, const lobby::ServerVariables& variables,
                              const lobby::AllItemsDatabase& items) {
  lobby::Faults faults;
  checkLottery(file, faults);
  if (variables.dailybonus_tab.size() != 6) faults.add("config.dailybonus_tab", "not six days");
  for (const auto* goods : {&items.boosters, &items.catalysts, &items.chests, &items.elixirs, &items.vips}) {
    for (const std::string& id : *goods) {
      if (!variables.shop_pricelist.contains(id)) faults.add("config.SHOP_PRICELIST", "no price for " + id);
    }
  }
  faults.throwIfAny();
}

Rules::Rules(const std::filesystem::path& assets, const std::filesystem::path& overrides)
    : assets(assets),
      file(readWithOverrides(assets / "data/server.json", overrides)),
      packedConfig(server::packedConfig(*file)),
      variables(variablesOf(*file)),
      items(bridge::loadCardDatabase(assets / "data/cards.json")),
      maps(countCellsOfMaps(assets / "maps")) {
  throwIfIncomplete(*file, variables, items);
}

const Record& Rules::value(const std::string& path) const {
  const Record* value = file.get();
  for (const std::string& name : runtime::split(path, ".")) value = &member(*value, name);
  if (value->is_null()) throw std::runtime_error("server.json: " + path + " is missing");
  return *value;
}

std::uint32_t Rules::number(const std::string& path) const { return runtime::toUnsigned(value(path)); }

}  // namespace server
