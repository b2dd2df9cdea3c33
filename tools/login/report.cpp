#include "report.h"

#include "core/durations.h"
#include "core/formats.h"
#include "lobby/data/login_data.h"
#include "lobby/rules/enums.h"

namespace {

using namespace lobby;

class Report {
 public:
  Report(GameSession& session, std::ostream& out)
      : session_(session), user_(session.user), language_(session.language), out_(out) {}

  void print() {
    printPlayer();
    printBalances();
    printCards();
    printDecks();
    printBuildings();
    printChests();
    if (const Clan* clan = session_.user_clan()) printClan(*clan);
    printQuests();
    out_ << "MAIL\n  " << (session_.mailbox.has_unfetched_mail ? "unread" : "none unread") << '\n';
  }

 private:
  void printPlayer() {
    const std::string_view league = language_.tr(LeagueType::names.at(user_.league()));
    const std::string_view rank = language_.tr(MilitaryRankType::names.at(user_.militaryRank()));
    out_ << user_.personalData().name << ", " << user_.qvuid() << '\n';
    out_ << "  " << league << " league, rating " << user_.rating() << ", MMR " << user_.MMR() << ", " << rank
         << '\n';
    const std::optional<double> vipEnd = user_.vipEndsTime();  // not set for players without VIP
    if (vipEnd) out_ << "  VIP for " << timeUntil(*vipEnd) << '\n';
  }

  void printBalances() {
    out_ << "BALANCES\n";
    out_ << "  " << core::FormatPrice(user_.softCurrency()) << " coins, ";
    out_ << core::FormatPrice(user_.hardCurrency()) << " emeralds, ";
    out_ << user_.catalysts() << " catalysts, ";
    out_ << user_.scrolls() << " scrolls, ";
    out_ << user_.honor() << " honor\n";

    out_ << "  " << user_.tomes() << " tomes, ";
    out_ << user_.runes() << " runes, ";
    out_ << user_.miners() << " miners (" << user_.assignedMiners() << " at work), ";
    out_ << user_.chestkeys() << " chest keys, ";
    out_ << user_.lotteryTickets() << " lottery tickets\n";

    out_ << "  " << user_.explorationPoints() << " exploration points, ";
    out_ << user_.raidTrials() << " raids\n";
  }

  // Lists the golden, fused and upgraded cards, and only counts the others.
  void printCards() {
    out_ << "CARDS\n";
    std::size_t numBaseCards = 0;
    for (const auto& [id, card] : user_.cards()) {
      const bool isGolden = dynamic_cast<const InventorySpecialCard*>(card.get());
      const bool isBaseCard = !isGolden && card->level() == 0 && !card->sku().fused;
      if (isBaseCard) {
        ++numBaseCards;
      } else {
        printCard(*card);
      }
    }
    out_ << "  and " << numBaseCards << " base cards of the first level\n";
  }

  // Prints the name and the level, and the skill of a unit if it is unlocked. Golden cards have no level.
  // Black ones aren't used up, so only the others have an amount.
  void printCard(const InventoryCard& card) {
    out_ << "  " << card.sku().name;
    const auto* golden = dynamic_cast<const InventorySpecialCard*>(&card);
    if (!golden) {
      out_ << ' ' << card.level() + 1;  // levels count from 0
    } else if (golden->black) {
      out_ << " (black)";
    } else {
      out_ << " x" << golden->amount;
    }

    const auto* unit = dynamic_cast<const InventoryUnitCard*>(&card);
    const bool hasSkill = unit && unit->fused_skill_level;
    if (hasSkill) out_ << ", " << unit->sku().fused_skill_name;
    out_ << '\n';
  }

  // The session only describes the current deck, so each one is made current for a moment.
  void printDecks() {
    out_ << "DECKS\n";
    const std::uint32_t current = user_.currentDeckIndex();
    for (std::uint32_t i = 0; i < User::num_decks; ++i) {
      user_.switchCurrentDeck(i);
      const DeckPreset& deck = user_.currentDeck();
      out_ << (i == current ? "> " : "  ");
      out_ << deck.unit_cards_num() << " units, ";
      out_ << deck.support_cards_num() << " spells and weapons, ";
      out_ << deck.special_cards_num() << " golden cards";
      if (!deck.complete()) out_ << " (incomplete)";
      out_ << '\n';
    }
    user_.switchCurrentDeck(current);
  }

  void printBuildings() {
    out_ << "BUILDINGS\n";
    for (const std::string& id : session_.items.buildings) {
      const InventoryBuilding* building = user_.inventoryBuilding(id);
      if (!building) continue;  // the player hasn't built it
      printNameAndLevel(*building);
      if (building->upgrading()) out_ << ", the next level in " << timeUntil(*building->upgrade_end_time);
      const auto* mine = dynamic_cast<const InventoryBuildingMine*>(building);
      if (mine) printMine(*mine);
      out_ << '\n';
    }
  }

  void printNameAndLevel(const InventoryBuilding& building) {
    const std::uint32_t level = building.level() + 1;  // levels count from 0
    out_ << "  " << building.sku().name << ' ' << level;
  }

  void printMine(const InventoryBuildingMine& mine) {
    out_ << ", " << mine.occupied_slots() << " miners, ready";
    if (mine.regenerating()) out_ << " in " << timeUntil(*mine.regen_end_time);
  }

  // Prints the trophy chests in the warehouse.
  void printChests() {
    for (const std::string& id : session_.items.trophies) {
      const InventoryTrophy* chest = user_.inventoryTrophy(id);
      if (!chest) continue;  // this place of the warehouse is empty
      out_ << "  " << chest->chest_type << " chest with ";
      out_ << chest->content_amount << ' ' << chest->content_type;
      const double openingTime = chest->timer_end_time.value_or(0);  // not set if it can be opened
      if (openingTime > session_.clock.now()) out_ << ", opens in " << timeUntil(openingTime);
      out_ << '\n';
    }
  }

  void printClan(const Clan& clan) {
    out_ << "CLAN\n";
    out_ << "  " << clan.tag << " of " << clan.leader_name << ", ";
    out_ << clan.members_count << " members of " << clan.membersCapacity() << ", ";
    out_ << core::FormatPrice(clan.softcurrency) << " coins\n";
    for (const std::string& id : session_.items.buildings) {
      const InventoryBuilding* building = clan.inventoryBuilding(id);
      if (!building) continue;
      printNameAndLevel(*building);
      out_ << '\n';
    }
  }

  // Prints lines such as "  For 3 card upgrade attempts each day you'll receive: 2 catalysts (2/3)".
  void printQuests() {
    out_ << "QUESTS\n";
    for (const auto& [id, quest] : session_.login->daily_quests_tracker) {
      std::string progress = std::to_string(quest.progress) + "/" + std::to_string(quest.threshold);
      if (quest.consumed()) progress = "collected";
      out_ << "  " << QuestType::Description(id, quest.threshold, language_) << ' ';
      out_ << quest.rewardAmount() << ' ' << quest.rewardResourceType();
      out_ << " (" << progress << ")\n";
    }
  }

  // Returns the time that is left, such as "2d. 3h.". `time` is in seconds of the game's clock.
  std::string timeUntil(double time) const {
    const double seconds = time - session_.clock.now();
    return core::FormatTimeIntervalInLongForm(language_, /*ms=*/seconds * 1000);
  }

  GameSession& session_;
  User& user_;
  const core::Language& language_;
  std::ostream& out_;
};

}  // namespace

void report(GameSession& session, std::ostream& out) { Report(session, out).print(); }
