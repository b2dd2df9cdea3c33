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
#include "lobby/tool/random_player.h"
#include "scenario.h"
#include "sensible_player.h"
#include "sound_recorder.h"

namespace {

double decibels(double factor) { return 20 * std::log10(factor); }

// Plays the game without a window, and prints how loud it is.
class Measuring {
 public:
  Measuring(std::uint64_t seed, bool listsSounds) : seed_(seed), listsSounds_(listsSounds) {}

  // Measures a duel between a player who makes random moves and the computer opponent.
  void measureDuel() {
    std::ifstream file(projectFolder() / "tests/ai/practice.json");
    duel::Record scenario = duel::Record::parse(file);
    auto& session = scenario["session"];
    // Both players have units, a spell and a weapon.
    for (const char* hand : {"my_hand", "enemy_hand"}) {
      session[hand] = {"c_red_musketer", "c_blue_sprite", "c_green_driad",
                       "c_yellow_imp",   "d_red_flame",   "w_blue_staff"};
    }
    for (const char* health : {"my_hp", "enemy_hp"}) session[health] = 9u;
    session["enemy_cards"] = session["my_cards"];

    const auto playCards = [&](duel::Arena& arena) {
      duel::Player player(arena, scenario);
      std::mt19937_64 random(seed_);
      player.begin();
      player.settle();
      while (!arena.game().mode->isEnded) {
        letPlayerThink(arena, /*seconds=*/2);
        const bool hasPlaced = player.placeAny(random);  // false if there is no possible move
        if (!hasPlaced) arena.game().mode->Skip();
        player.settle();
      }
      player.finish();
    };
    measureBattle("duel", duel::sessionOf(scenario, library_), "alchemists.mp3", playCards);
  }

  // Measures each file at the volume at which most files are played.
  void measureFiles() {
    measureFolder("sounds", loudestMoment, /*volume=*/0.5);
    measureFolder("gui/sounds", loudestMoment, /*volume=*/0.5);
    measureFolder("music", loudness, /*volume=*/0.2);
  }

  // Measures a run through the dungeon, with a player who makes sensible decisions.
  void measureDungeon() {
    const duel::Record scenario = {
        {"session", {{"dungeon_config", {{"hp", 400}, {"boss_encounter_room", 2}}}}}};
    const auto explore = [&](duel::Arena& arena) {
      crawl::Player player(arena);
      std::mt19937_64 random(seed_);
      const auto hero = static_cast<battle::DungeonClass>(seed_ % 4);  // such as `knight`
      player.begin(hero);
      crawl::SensiblePlayer sensible(player, random);
      while (!player.hasEnded()) {
        letPlayerThink(arena, /*seconds=*/0.7);
        const auto action = sensible.choose(player.offers());
        player.take(action);
      }
      player.finish();
    };
    measureBattle("dungeon", crawl::crawlSessionOf(scenario, library_), "dungeon.mp3", explore);
  }

  // Measures the loudness of what a player hears in the lobby. A random player opens its views.
  void measureLobby() {
    Mix mix(decoder_);
    std::vector<std::unique_ptr<SoundRecorder>> recorders;
    const auto recordGame = [&](runtime::Application& game) {  // called with each game that the player starts
      recorders.push_back(std::make_unique<SoundRecorder>(mix, game));
    };
    lobby::RandomPlayer player(
        {.seed = static_cast<std::uint32_t>(seed_), .presses = 200, .outages = 0, .watch = recordGame});
    const std::string fault = player.play();
    if (!fault.empty()) throw std::runtime_error(fault);
    print("lobby", mix);
  }

 private:
  // Prints the loudness of each file in a folder of the assets. `measure` returns that of its samples.
  void measureFolder(const char* folder, double (*measure)(const Mix::Samples&), double volume) {
    std::set<std::filesystem::path> files;  // sorted
    for (const auto& file : std::filesystem::directory_iterator(library_.folder / "assets" / folder)) {
      files.insert(file);
    }
    const double volumeInDecibels = decibels(volume);  // negative, since it is less than 1
    for (const std::filesystem::path& file : files) {
      const Mix::Samples samples = decoder_.read(file);
      const double level = measure(samples) + volumeInDecibels;
      const double levelOnPhone = measure(onPhone(samples)) + volumeInDecibels;
      std::printf("%-26s %5.1f   on a phone %5.1f\n", file.stem().c_str(), level, levelOnPhone);
    }
  }

  // Lets `play` play a battle, and prints how loud its sounds and its music are.
  template <class Play>
  void measureBattle(const char* name, bridge::Session session, const char* musicFile, const Play& play) {
    for (const auto& file : std::filesystem::directory_iterator(library_.folder / "assets/sounds")) {
      const std::string soundName = file.path().stem();
      session.sounds[soundName] = runtime::Sound::load(file.path());
    }
    duel::Arena arena(library_, std::move(session), {.random = seed_});
    runtime::Application& application = arena.game().application;
    application.mixer.setLevel(0.5);  // as in the game
    const auto music = runtime::Sound::load(library_.folder / "assets/music" / musicFile);
    const auto channel = application.mixer.play(music, /*volume=*/0.4, /*repeats=*/1000);

    Mix mix(decoder_);
    const SoundRecorder recorder(mix, application);  // adds to the mix what is played from here on
    play(arena);
    channel->stop();
    print(name, mix);
  }

  // Runs the battle without a move.
  static void letPlayerThink(duel::Arena& arena, double seconds) {
    const double end = arena.seconds() + seconds;
    while (arena.seconds() < end && !arena.isOver()) arena.turn();
  }

  // Prints a line about a whole mix, and with --sounds one for each sound.
  void print(const char* name, Mix& mix) const {
    Mix::Samples all = mix.effects;
    double peak = 0;
    for (std::size_t i = 0; i < all.size(); ++i) {
      Decoder::Pair& sample = all[i];
      sample.left += mix.music[i].left;
      sample.right += mix.music[i].right;
      const double left = std::abs(sample.left);
      const double right = std::abs(sample.right);
      peak = std::max({peak, left, right});
    }

    const double seconds = double(all.size()) / SAMPLE_RATE;
    const double effectsOnPhone = loudness(onPhone(mix.effects));
    const double musicOnPhone = loudness(onPhone(mix.music));
    const bool clips = peak > 1;  // the sum is louder than a speaker can play
    std::printf("%-8s %4.0f s   all %5.1f   effects %5.1f   music %5.1f   ", name, seconds, loudness(all),
                loudness(mix.effects), loudness(mix.music));
    std::printf("on a phone: %5.1f and %5.1f   peak %5.1f dB%s\n", effectsOnPhone, musicOnPhone,
                decibels(peak), clips ? ": CLIPS" : "");
    if (listsSounds_) printSounds(mix);
  }

  // Prints how often and how loudly each sound was played.
  static void printSounds(Mix& mix) {
    for (const auto& [file, played] : mix.sounds) {
      const std::string name = std::filesystem::path(file).stem().string();
      const Mix::Samples& samples = mix.samplesOf(file);
      const double volume = decibels(std::max(played.volume, 1e-6));  // 0 has no logarithm
      const double level = loudestMoment(samples) + volume;
      const double levelOnPhone = loudestMoment(onPhone(samples)) + volume;
      std::printf("  %-26s %4d times   %5.1f   on a phone %5.1f\n", name.c_str(), played.times, level,
                  levelOnPhone);
    }
  }

  const std::uint64_t seed_;
  const bool listsSounds_;
  // The game's files, which are in the folder of this program
  const duel::Library library_{std::filesystem::read_symlink("/proc/self/exe").parent_path()};
  const Decoder decoder_;
};

}  // namespace

int main(int count, char** words) {
  bool listsSounds = false;
  bool listsFiles = false;
  std::uint64_t seed = 1;
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    if (word == "--sounds") listsSounds = true;
    if (word == "--files") listsFiles = true;
    const bool hasNextWord = i + 1 < count;
    if (word == "--seed" && hasNextWord) {
      ++i;
      seed = std::stoull(words[i]);
    }
  }

  try {
    Measuring measuring(seed, listsSounds);
    if (listsFiles) {
      measuring.measureFiles();
      return 0;
    }
    measuring.measureDuel();
    measuring.measureDungeon();
    measuring.measureLobby();
  } catch (const std::exception& error) {
    std::fprintf(stderr, "mix: %s\n", error.what());
    return 1;
  }
}
