// Measures the mix as players hear it: `mix [--sounds] [--seed N]`, or each file by itself: `mix --files`.
// Plays a duel against the computer opponent, a run through the dungeon and visits to the lobby, as loud as
// the game does. Music should be 6 to 10 dB below the effects, and no sound more than 10 dB above the others.
// --sounds lists each sound.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <set>

#include "battle/modes/mode_base.h"
#include "crawl.h"
#include "ear.h"
#include "lobby/tool/random_player.h"
#include "scenario.h"
#include "sensible_player.h"

namespace {

class Measuring {
 public:
  Measuring(std::uint64_t seed, bool listsSounds) : seed_(seed), listsSounds_(listsSounds) {}

  void duel() {
    std::ifstream file(projectFolder() / "tests/ai/practice.json");
    ::duel::Record scenario = ::duel::Record::parse(file);
    auto& session = scenario["session"];
    for (const char* hand : {"my_hand", "enemy_hand"}) {
      session[hand] = {"c_red_musketer", "c_blue_sprite", "c_green_driad",
                       "c_yellow_imp",   "d_red_flame",   "w_blue_staff"};
    }
    session["my_hp"] = session["enemy_hp"] = 9u;
    session["enemy_cards"] = session["my_cards"];
    play("duel", ::duel::sessionOf(scenario, library_), "alchemists", [&](::duel::Arena& arena) {
      ::duel::Player player(arena, scenario);
      std::mt19937_64 random(seed_);
      player.begin();
      for (player.settle(); !arena.game().mode->isEnded; player.settle()) {
        wait(arena, 2);
        if (!player.placeAny(random)) arena.game().mode->Skip();
      }
      player.finish();
    });
  }

  // Measures each file at the volume at which most files are played.
  void files() {
    for (const char* folder : {"sounds", "gui/sounds", "music"}) {
      std::set<std::filesystem::path> files;
      for (const auto& file : std::filesystem::directory_iterator(library_.folder / "assets" / folder))
        files.insert(file);
      const bool isMusic = std::string_view(folder) == "music";
      const double volume = 20 * std::log10(isMusic ? 0.2 : 0.5);
      for (const auto& file : files) {
        const Mix::Samples samples = decoder_.read(file), heard = onPhone(samples);
        std::printf("%-26s %5.1f   on a phone %5.1f\n", file.stem().c_str(),
                    (isMusic ? loudness(samples) : loudestMoment(samples)) + volume,
                    (isMusic ? loudness(heard) : loudestMoment(heard)) + volume);
      }
    }
  }

  void dungeon() {
    const ::duel::Record scenario = {
        {"session", {{"dungeon_config", {{"hp", 400}, {"boss_encounter_room", 2}}}}}};
    play("dungeon", crawl::crawlSessionOf(scenario, library_), "dungeon", [&](::duel::Arena& arena) {
      crawl::Player player(arena);
      std::mt19937_64 random(seed_);
      player.begin(static_cast<int>(seed_ % 4));
      crawl::SensiblePlayer sensible(player, random);
      while (!player.hasEnded()) {
        wait(arena, 0.7);
        player.take(sensible.choose(player.offers()));
      }
      player.finish();
    });
  }

  // Lets a random player open the lobby's views.
  void lobby() {
    Mix mix(decoder_);
    std::vector<std::unique_ptr<Ear>> ears;
    ::lobby::RandomPlayer player(
        {.seed = static_cast<std::uint32_t>(seed_),
         .presses = 200,
         .cuts = 0,
         .watch = [&](runtime::Application& game) { ears.push_back(std::make_unique<Ear>(mix, game)); }});
    if (const std::string fault = player.play(); !fault.empty()) throw std::runtime_error(fault);
    print("lobby", mix);
  }

 private:
  template <class Course>
  void play(const char* name, bridge::Session session, const std::string& music, const Course& course) {
    for (const auto& file : std::filesystem::directory_iterator(library_.folder / "assets/sounds"))
      session.sounds[file.path().stem()] = runtime::Sound::load(file.path());
    ::duel::Arena arena(library_, std::move(session), {.random = seed_});
    runtime::Application& application = arena.game().application;
    application.mixer.setLevel(0.5);
    const auto piece = runtime::Sound::load(library_.folder / "assets/music" / (music + ".mp3"));
    const auto channel = application.mixer.play(piece, 0.4, 1000);
    Mix mix(decoder_);
    const Ear ear(mix, application);
    course(arena);
    channel->stop();
    print(name, mix);
  }

  // Runs the battle while the player thinks.
  static void wait(::duel::Arena& arena, double seconds) {
    for (const double end = arena.seconds() + seconds; arena.seconds() < end && !arena.isOver();)
      arena.turn();
  }

  void print(const char* name, Mix& mix) const {
    Mix::Samples all = mix.effects;
    double peak = 0;
    for (std::size_t i = 0; i < all.size(); ++i) {
      all[i].left += mix.music[i].left;
      all[i].right += mix.music[i].right;
      peak = std::max({peak, std::abs(double(all[i].left)), std::abs(double(all[i].right))});
    }
    std::printf(
        "%-8s %4.0f s   all %5.1f   effects %5.1f   music %5.1f   on a phone: %5.1f and %5.1f   peak %5.1f dB%s\n",
        name, double(all.size()) / SAMPLE_RATE, loudness(all), loudness(mix.effects), loudness(mix.music),
        loudness(onPhone(mix.effects)), loudness(onPhone(mix.music)), 20 * std::log10(peak),
        peak > 1 ? ": CLIPS" : "");
    if (!listsSounds_) return;
    for (const auto& [file, heard] : mix.sounds) {
      const auto& samples = mix.recorded(file);
      const double volume = 20 * std::log10(std::max(heard.volume, 1e-6));
      std::printf("  %-26s %4d times   %5.1f   on a phone %5.1f\n",
                  std::filesystem::path(file).stem().c_str(), heard.times, loudestMoment(samples) + volume,
                  loudestMoment(onPhone(samples)) + volume);
    }
  }

  const std::uint64_t seed_;
  const bool listsSounds_;
  const ::duel::Library library_{std::filesystem::read_symlink("/proc/self/exe").parent_path()};
  const Decoder decoder_;
};

}  // namespace

int main(int count, char** words) {
  bool listsSounds = false, listsFiles = false;
  std::uint64_t seed = 1;
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    if (word == "--sounds") listsSounds = true;
    if (word == "--files") listsFiles = true;
    if (word == "--seed" && i + 1 < count) seed = std::stoull(words[++i]);
  }
  try {
    Measuring measuring(seed, listsSounds);
    if (listsFiles) return measuring.files(), 0;
    measuring.duel();
    measuring.dungeon();
    measuring.lobby();
  } catch (const std::exception& error) {
    std::fprintf(stderr, "mix: %s\n", error.what());
    return 1;
  }
}
