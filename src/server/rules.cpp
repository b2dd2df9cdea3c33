#include "server/rules.h"

#include <fstream>
#include <nlohmann/json.hpp>
#include <pugixml.hpp>

#include "runtime/text.h"
#include "server/login_record.h"
#include "server/lottery.h"

using runtime::member, runtime::Record;

namespace server {

// Reads a JSON file. Errors name the file.
static Record readJsonFile(const std::filesystem::path& path) {
  std::ifstream file(path);
  if (!file) throw std::runtime_error(path.string() + ": can't be read");
  try {
    return Record::parse(file);
  } catch (const std::exception& error) {
    throw std::runtime_error(path.string() + ": " + error.what());
  }
}

// Reads server.json, and replaces the values that the file `overrides` contains. Its path may be empty.
static runtime::RecordPtr readWithOverrides(const std::filesystem::path& path,
                                            const std::filesystem::path& overrides) {
  Record rules = readJsonFile(path);
  if (!overrides.empty()) rules.merge_patch(readJsonFile(overrides));
  return runtime::share(std::move(rules));
}

// Reads the variables from the login record of a player without data, as clients do.
static lobby::ServerVariables variablesOf(const Record& file) {
  const Record nobody = {{"session", Record::object()}};
  const Record login = loginRecord(file, nobody, /*qvuid=*/"", /*unixTime=*/0);
  // Both are JSON texts in the login record.
  const Record config = runtime::parse(runtime::toText(login["config"]));
  const Record session = runtime::parse(runtime::toText(login["session"]));

  lobby::Faults faults;
  lobby::ServerVariables variables(config, faults);
  variables.readSession(session, faults);
  faults.throwIfAny();
  return variables;
}

// Returns the number of cells by the map's name, such as "mode_arena".
static std::map<std::string, int> countCellsOfMaps(const std::filesystem::path& folder) {
  std::map<std::string, int> cellCounts;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    const std::filesystem::path& path = file.path();
    if (path.extension() != ".xml") continue;

    pugi::xml_document document;
    const bool isValid = document.load_file(path.c_str());
    if (!isValid) throw std::runtime_error(path.string() + ": not a valid map");
    const auto cells = document.child("map").child("cells").children("cell");
    const auto cellCount = std::distance(cells.begin(), cells.end());
    cellCounts[path.stem()] = static_cast<int>(cellCount);
  }
  return cellCounts;
}

// Adds a fault if the lottery has too few resources as prizes. Its other prizes are cards. Players who own
// all of these can only win resources, which must then fill the whole wheel.
static void checkLottery(const Record& file, lobby::Faults& faults) {
  const Record& prizes = member(member(member(file, "rules"), "lottery"), "prizes");
  std::size_t resourceCount = 0;
  for (const auto& [name, prize] : prizes.items()) {
    const bool isResource = !member(prize, "amount").is_null();  // cards have no amount
    if (!isResource) continue;
    ++resourceCount;
    if (!prize.contains("resource")) faults.add("rules.lottery.prizes." + name, "no resource");
  }
  if (resourceCount >= lotterySlotCount) return;

  const std::string needed = std::to_string(lotterySlotCount);
  faults.add("rules.lottery.prizes",
             std::to_string(resourceCount) + " prizes have an amount, " + needed + " are needed");
}

// Checks the rules when the server starts. Lobbies have places for exactly six daily bonuses, and show no
// items at all if one of them has no price.
static void throwIfIncomplete(const Record& file, const lobby::ServerVariables& variables,
                              const lobby::AllItemsDatabase& items) {
  lobby::Faults faults;
  checkLottery(file, faults);
  if (variables.dailybonus_tab.size() != 6) faults.add("config.dailybonus_tab", "not six days");

  const auto goodsForSale = {&items.boosters, &items.catalysts, &items.chests, &items.elixirs, &items.vips};
  for (const lobby::CatalogueList* goods : goodsForSale) {
    for (const std::string& id : *goods) {
      const bool hasPrice = variables.shop_pricelist.contains(id);
      if (!hasPrice) faults.add("config.SHOP_PRICELIST", "no price for " + id);
    }
  }
  faults.throwIfAny();
}

Rules::Rules(const std::filesystem::path& assets, const std::filesystem::path& overrides)
    : assets(assets),
      file(readWithOverrides(assets / "data/server.json", overrides)),
      packedConfig(packConfig(*file)),
      variables(variablesOf(*file)),
      items(bridge::loadCardDatabase(assets / "data/cards.json")),
      maps(countCellsOfMaps(assets / "maps")) {
  throwIfIncomplete(*file, variables, items);
}

const Record& Rules::value(const std::string& path) const {
  const Record* value = file.get();
  for (const std::string& name : runtime::split(path, ".")) {
    value = &member(*value, name);  // null if there is no such name
  }
  if (value->is_null()) throw std::runtime_error("server.json: " + path + " is missing");
  return *value;
}

std::uint32_t Rules::number(const std::string& path) const { return runtime::toUnsigned(value(path)); }

}  // namespace server
