#include "arena.h"

#include "battle/modes/mode_base.h"
#include "host/sessions.h"

namespace duel {

Library::Library(const std::filesystem::path& applicationFolder)
    : folder(applicationFolder), cards(bridge::loadCardDatabase(folder / "assets/data/cards.json")) {
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder / "assets/maps")) {
    if (file.is_directory()) continue;
    auto document = std::make_shared<pugi::xml_document>();
    if (document->load_file(file.path().c_str())) maps_[file.path().stem()] = document;
  }
  runtime::Texture nothing(std::make_shared<runtime::Picture>(1, 1));
  pictures_ = std::make_shared<runtime::TextureAtlas>(nothing);
  for (const auto& file : std::filesystem::directory_iterator(folder / "assets/cards")) {
    pictures_->add(file.path().stem(), {0, 0, 1, 1});
  }
}

bridge::BattleAssets Library::assetsFor(runtime::Application& application) const {
  auto assets = std::make_shared<runtime::Assets>(application);
  for (const auto& [name, document] : maps_) assets->addXml(name, document);
  return {assets, pictures_, pictures_};
}

static runtime::Device plainDevice() {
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
                    .device = plainDevice(),
                    .folder = library.folder}),
      lobby_(std::make_unique<Lobby>(application_)) {
  application_.log.sink = [this](const std::string& line) { logged += line + "\n"; };
  application_.errors.handler = [this](const std::string& message) { errors.push_back(message); };
  lobby_->commandReceived = [](const std::string&, const Record&) {};
  lobby_->onClosed = [this] { isClosed_ = true; };
  if (!film_.empty()) {
    host::Sessions sessions(application_);
    bridge::Session pictured = sessions.make();
    session_.cardImages = std::move(pictured.cardImages);
    session_.gameplayImages = std::move(pictured.gameplayImages);
    session_.sounds = std::move(pictured.sounds);
    sessions.drawPlayers(session_);
  }
  // Seeded only now, since drawing the players' pictures uses random numbers, too, but must not change the
  // battle.
  application_.random.seed(machine.random);
  if (film_.empty()) assets_ = library.assetsFor(application_);
  main_ = std::make_unique<battle::Main>(application_, application_.stage, *lobby_, session_, assets_);
}

Arena::~Arena() {
  main_.reset();
  application_.turn();  // frees what the battle has released
}

void Arena::turn() {
  clock_->advance(frame_);
  application_.turn();
  if (film_.empty() || isClosed_ || seconds() < nextPicture_) return;
  char name[20];
  std::snprintf(name, sizeof name, "%06.2f.png", seconds());
  application_.snapshot()->save(film_ / name);
  nextPicture_ += 0.25;
}

void Arena::wait(double seconds) {
  waitUntil([] { return false; }, seconds);
}

void Arena::waitUntil(const std::function<bool()>& condition, double limit) {
  for (const double end = seconds() + limit; !condition() && seconds() < end;) turn();
}

bool Arena::hasStarted() const { return game().mode && game().mode->isStarted; }

}  // namespace duel
