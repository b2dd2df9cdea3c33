#include "arena.h"

#include "battle/modes/mode_base.h"

namespace duel {

Library::Library(const std::filesystem::path& applicationFolder)
    : folder(applicationFolder), cards(bridge::loadCardDatabase(folder / "assets/data/cards.json")) {
  for (const auto& file : std::filesystem::directory_iterator(folder / "assets/maps")) {
    auto document = std::make_shared<pugi::xml_document>();
    if (document->load_file(file.path().c_str())) maps_[file.path().stem()] = document;
  }
  runtime::Texture nothing(std::make_shared<runtime::Picture>(1, 1));
  pictures_ = std::make_shared<runtime::TextureAtlas>(nothing);
  for (const auto& file : std::filesystem::directory_iterator(folder / "assets/cards")) {
    pictures_->add(file.path().stem(), {0, 0, 1, 1});
  }
}

battle::Main::Loaded Library::loadedFor(runtime::Application& application) const {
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
      session_(std::move(session)),
      application_({.width = machine.width,
                    .height = machine.height,
                    .clock = clock_,
                    .device = plainDevice(),
                    .folder = library.folder}),
      lobby_(std::make_unique<Lobby>(application_)) {
  application_.random.seed(machine.random);
  application_.log.sink = [](const std::string&) {};
  application_.errors.handler = [this](const std::string& message) { errors.push_back(message); };
  lobby_->heard = [](const std::string&, const Record&) {};
  lobby_->closed = [this] { isClosed_ = true; };
  main_ = std::make_unique<battle::Main>(application_, application_.stage, *lobby_, session_,
                                         library.loadedFor(application_));
}

Arena::~Arena() {
  main_.reset();
  application_.turn();  // frees what the battle has released
}

void Arena::turn() {
  clock_->advance(frame_);
  application_.turn();
}

bool Arena::hasStarted() const { return game().mode && game().mode->isStarted; }

}  // namespace duel
