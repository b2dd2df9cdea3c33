#include "report.h"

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
    out_ << user_.personalData().name << ", " << user_.qvuid() << '\n';
    out_ << "  " << language_.tr(LeagueType::names.at(user_.league())) << " league, rating " << user_.rating()
         << ", MMR " << user_.MMR() << ", " << language_.tr(MilitaryRankType::names.at(user_.militaryRank()))
         << '\n';
    if (const auto vip = user_.vipEndsTime()) out_ << "  VIP for " << until(*vip) << '\n';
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
  void printBalances() {
    out_ << "BALANCES\n  " << core::FormatPrice(user_.softCurrency()) << " coins, "
         << core::FormatPrice(user_.hardCurrency()) << " emeralds, " << user_.catalysts() << " catalysts, "
         << user_.scrolls() << " scrolls, " << user_.honor() << " honor\n  " << user_.tomes() << " tomes, "
         << user_.runes() << " runes, " << user_.miners() << " miners (" << user_.assignedMiners()
         << " at work), " << user_.chestkeys() << " chest keys, " << user_.lotteryTickets()
         << " lottery tickets\n  " << user_.explorationPoints() << " exploration points, "
         << user_.raidTrials() << " raids\n";
  }

  void printCards() {
    out_ << "CARDS\n";
    std::size_t baseCards = 0;
    for (const auto& [id, card] : user_.cards()) {
      const auto* golden = dynamic_cast<const InventorySpecialCard*>(card.get());
      const bool isBaseCard = !golden && card->level == 0 && !card->sku().fused;
      if (isBaseCard) {
        ++baseCards;
        continue;
      }
      out_ << "  " << card->sku().name;
      if (golden) {
        out_ << (golden->black ? " (black)" : " x" + std::to_string(golden->amount));
      } else {
        out_ << ' ' << card->level + 1;
      }
      const auto* unit = dynamic_cast<const InventoryUnitCard*>(card.get());
      if (unit && unit->fused_skill_level) out_ << ", " << unit->sku().fused_skill_name;
      out_ << '\n';
    }
    out_ << "  and " << baseCards << " base cards of the first level\n";
  }

  // The session only describes the current deck, so each one is made current for a moment.
  void printDecks() {
    out_ << "DECKS\n";
    const std::uint32_t current = user_.currentDeckIndex();
    for (std::uint32_t i = 0; i < User::numDecks; ++i) {
      user_.switchCurrentDeck(i);
      const DeckPreset& deck = user_.currentDeck();
      out_ << (i == current ? "> " : "  ") << deck.unit_cards_num() << " units, " << deck.support_cards_num()
           << " spells and weapons, " << deck.special_cards_num() << " golden cards"
           << (deck.complete() ? "" : " (incomplete)") << '\n';
    }
    user_.switchCurrentDeck(current);
  }

  void printBuildings() {
    out_ << "BUILDINGS\n";
    for (const std::string& id : session_.items.buildings) {
      const InventoryBuilding* building = user_.inventoryBuilding(id);
      if (!building) continue;
      out_ << "  " << building->sku().name << ' ' << building->level() + 1;
      if (building->upgrading()) out_ << ", the next level in " << until(*building->upgrade_end_time);
      if (const auto* mine = dynamic_cast<const InventoryBuildingMine*>(building)) {
        out_ << ", " << mine->occupied_slots() << " miners, "
             << (mine->regenerating() ? "ready in " + until(*mine->regen_end_time) : "ready");
      }
      out_ << '\n';
    }
  }

  void printChests() {
    for (const std::string& id : session_.items.trophies) {
      const InventoryTrophy* chest = user_.inventoryTrophy(id);
      if (!chest) continue;
      out_ << "  " << chest->chest_type << " chest with " << chest->content_amount << ' '
           << chest->content_type;
      const double openingTime = chest->timer_end_time.value_or(0);
      if (openingTime > session_.clock.now()) out_ << ", opens in " << until(openingTime);
      out_ << '\n';
    }
  }

  void printClan(const Clan& clan) {
    out_ << "CLAN\n  " << clan.tag << " of " << clan.leader_name << ", " << clan.members_count
         << " members of " << clan.membersCapacity() << ", " << core::FormatPrice(clan.softcurrency)
         << " coins\n";
    for (const std::string& id : session_.items.buildings) {
      if (const InventoryBuilding* building = clan.inventoryBuilding(id)) {
        out_ << "  " << building->sku().name << ' ' << building->level() + 1 << '\n';
      }
    }
  }

  void printQuests() {
    out_ << "QUESTS\n";
    for (const auto& [id, quest] : session_.login->daily_quests_tracker) {
      const std::string progress = std::to_string(quest.progress) + "/" + std::to_string(quest.threshold);
      out_ << "  " << QuestType::Description(id, quest.threshold, language_) << ' ' << quest.rewardAmount()
           << ' ' << quest.rewardResourceType() << " (" << (quest.consumed() ? "collected" : progress)
           << ")\n";
    }
  }

  // Returns the time that is left, such as "2 hours".
  std::string until(double time) const {
    return core::FormatTimeIntervalInLongForm(language_, (time - session_.clock.now()) * 1000);
  }

  GameSession& session_;
  User& user_;
  const core::Language& language_;
  std::ostream& out_;
};

}  // namespace

void report(GameSession& session, std::ostream& out) { Report(session, out).print(); }
