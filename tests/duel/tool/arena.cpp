/*
 * Runs a battle frame by frame on a clock that moves only when told to, so game time doesn't
 * depend on real time. The data that is slow to load is read once, and each game gets its own
 * assets object that refers to it. Constructing a game first sets up the application and its
 * callbacks, then the pictures, then the random seed, and creates the battle last. After that,
 * each turn advances the clock, runs one frame and may save a picture, and the waiting functions
 * merely repeat turns.
 */
#include "arena.h"

#include "battle/modes/mode_base.h"
#include "host/sessions.h"

namespace duel {

Library::Library(const std::filesystem::path& applicationFolder)
    : folder(applicationFolder), cards(bridge::loadCardDatabase(folder / "assets/data/cards.json")) {
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder / "assets/maps")) {
    if (file.is_directory()) continue;
    auto map = std::make_shared<pugi::xml_document>();
    const bool isValid = map->load_file(file.path().c_str());
    // The key is the file's name without folder and extension, so maps in different subfolders
    // need different names. Files that don't parse as XML are left out.
    if (isValid) maps_[file.path().stem()] = map;
  }

  // All cards share one empty picture.
  runtime::Texture emptyPicture(std::make_shared<runtime::Picture>(1, 1));
  pictures_ = std::make_shared<runtime::TextureAtlas>(emptyPicture);
  const runtime::Rectangle wholePicture{0, 0, 1, 1};
  for (const auto& file : std::filesystem::directory_iterator(folder / "assets/cards")) {
    // Only the name of the file is used. The picture itself is never opened.
    pictures_->add(file.path().stem(), wholePicture);
  }
}

bridge::BattleAssets Library::assetsFor(runtime::Application& application) const {
  auto assets = std::make_shared<runtime::Assets>(application);
  for (const auto& [name, map] : maps_) assets->addXml(name, map);
  return {.files = assets, .unitAtlas = pictures_, .spellAtlas = pictures_};
}

static runtime::Device englishDevice() {
  runtime::Device device;
  device.language = "en";
  return device;
}

Arena::Arena(const Library& library, bridge::Session session, const Machine& machine)
    : frame_(machine.frame),
      film_(machine.film),
      session_(std::move(session)),
      application_({.display = film_.empty() ? runtime::Application::Display::none
                                             : runtime::Application::Display::offscreen,
                    .width = machine.width,
                    .height = machine.height,
                    .clock = clock_,
                    .device = englishDevice(),
                    .folder = library.folder}),
      lobby_(std::make_unique<Lobby>(application_)) {
  // Set before the battle is created, so that messages from its construction are caught as well.
  application_.log.sink = [this](const std::string& line) { logged += line + "\n"; };
  application_.errors.handler = [this](const std::string& message) { errors.push_back(message); };
  lobby_->commandReceived = [](const std::string&, const Record&) {};
  lobby_->onClosed = [this] { isClosed_ = true; };

  const bool isFilmed = !film_.empty();
  if (isFilmed) {
    loadPicturesAndSounds();
  } else {
    assets_ = library.assetsFor(application_);
  }
  // Seeded only now, since drawing the players' pictures uses random numbers, too, but must not change the
  // battle.
  application_.random.seed(machine.random);
  main_ = std::make_unique<battle::Main>(application_, application_.stage, *lobby_, session_, assets_);
}

void Arena::loadPicturesAndSounds() {
  host::Sessions sessions(application_);
  bridge::Session sample = sessions.make();
  // The sample session only provides pictures and sounds. Cards, names and hit points stay those
  // of the given session.
  session_.cardImages = std::move(sample.cardImages);
  session_.gameplayImages = std::move(sample.gameplayImages);
  session_.sounds = std::move(sample.sounds);
  sessions.drawPlayers(session_);
}

Arena::~Arena() {
  // The battle goes first, while the application and the lobby that it was given still exist.
  main_.reset();
  application_.turn();  // frees what the battle has released
}

void Arena::turn() {
  clock_->advance(frame_);
  application_.turn();

  const bool isFilmed = !film_.empty();
  const bool isPictureDue = seconds() >= nextPicture_;
  if (isFilmed && isPictureDue && !isClosed_) savePicture();
}

void Arena::savePicture() {
  char name[20];  // the time in seconds, such as "010.25.png"
  std::snprintf(name, sizeof name, "%06.2f.png", seconds());
  application_.snapshot()->save(film_ / name);
  // Counts on from the due time, not from the current one, so delays don't add up: the first
  // picture is taken after the first frame, at about 0.02 seconds by default, but the second is
  // still due at 0.25.
  nextPicture_ += 0.25;
}

void Arena::wait(double seconds) {
  const auto never = [] { return false; };
  waitUntil(never, /*limit=*/seconds);
}

void Arena::waitUntil(const std::function<bool()>& condition, double limit) {
  // The condition is checked before the first frame, so nothing runs if it already holds. Time
  // passes in whole frames: a limit of 0.01 seconds still runs a full frame of 16.7 milliseconds.
  // Reaching the limit isn't reported, so callers must check the condition themselves.
  const double end = seconds() + limit;
  while (!condition() && seconds() < end) turn();
}

bool Arena::hasStarted() const {
  const battle::Mode* mode = game().mode.get();  // null while the battle is loading
  return mode && mode->isStarted;
}

}  // namespace duel
