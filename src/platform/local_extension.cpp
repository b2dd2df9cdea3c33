#include "platform/local_extension.h"

#include <dirent.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <nlohmann/json.hpp>

#include "runtime/bytes.h"
#include "runtime/file.h"
#include "runtime/picture.h"
#include "runtime/text.h"

extern char** environ;

namespace platform {

using runtime::Record;

static const char* storeCode(const std::string& operatingSystem) {
  if (operatingSystem == "Android") return "gp";  // Google Play
  if (operatingSystem == "iOS") return "io";      // Apple's App Store
  return "se";                                    // without a store
}

static Record defaultAnswers(const runtime::Device& device) {
  return {{"Initialize", true},
          {"GetPlatformID", storeCode(device.operatingSystem)},
          {"GetVersion", "1.1.0"},
          {"iOS_GetSafeAreaInsets", Record(device.safeAreaInsets).dump()}};
}

LocalExtension::LocalExtension(runtime::Application& application, const Record& answers)
    : application_(application), events_(application.timers) {
  Record all = defaultAnswers(application.device);
  all.update(answers);
  answers_ = runtime::share(std::move(all));
}

LocalExtension::~LocalExtension() = default;

// Files

static std::string fault(const std::filesystem::path& file, const char* what) {
  return file.string() + ": " + what + ": " + std::strerror(errno);
}

static std::string createIdentity(const std::filesystem::path& file) {
  std::filesystem::create_directories(file.parent_path());
  // Locks the folder. If two instances of the game are started for the first time at once, the second one
  // reads the identity that the first one has written.
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(file.parent_path().c_str()), closedir);
  if (folder) flock(dirfd(folder.get()), LOCK_EX);
  std::string identity;
  if (std::ifstream stream(file); std::getline(stream, identity)) return identity;

  identity = runtime::randomHexDigits();
  runtime::writeDurably(file, identity + "\n");
  return identity;
}

static std::string readIdentity(const std::filesystem::path& file) {
  std::ifstream stream(file);
  if (!stream) {
    const bool isFirstStart = errno == ENOENT;
    if (isFirstStart) return createIdentity(file);
    throw std::runtime_error(fault(file, "can't be read"));
  }
  std::string identity;
  if (!std::getline(stream, identity) || identity.empty()) {
    throw std::runtime_error(file.string() + ": contains no id of the device");
  }
  return identity;
}

static Record readAnswers(const std::filesystem::path& file) {
  std::ifstream stream(file);
  const Record answers = Record::parse(stream, nullptr, /*allow_exceptions=*/false);
  if (!answers.is_object()) throw std::runtime_error(file.string() + ": not a JSON object");
  for (const auto& [name, answer] : answers.items()) {
    if (!NativeCall::find(name)) throw std::runtime_error(file.string() + ": \"" + name + "\" is unknown");
  }
  return answers;
}

std::unique_ptr<LocalExtension> LocalExtension::open(runtime::Application& application,
                                                     const std::filesystem::path& folder) {
  const std::filesystem::path file = folder / "device.json";
  Record answers = std::filesystem::exists(file) ? readAnswers(file) : Record::object();
  if (!answers.contains("GetUIDSource")) answers["GetUIDSource"] = readIdentity(folder / "identity");
  return std::make_unique<LocalExtension>(application, answers);
}

// Calls

static std::string textOf(const Record& value) {
  return value.is_string() ? value.get<std::string>() : value.dump();
}

// Finds the answer to a request by its method's name. Lists of friends may have a separate answer for each
// type. `parameters` contains keys and values in turn, such as ["type", "invite"].
static const Record& answerOfVkontakte(const Record& answers, const std::string& method,
                                       const Record& parameters) {
  for (std::size_t i = 0; i + 1 < parameters.size(); i += 2) {
    const Record &key = parameters[i], &value = parameters[i + 1];
    if (key != "type") continue;
    const Record& answerForType = runtime::member(answers, method + " " + textOf(value));
    if (!answerForType.is_null()) return answerForType;
  }
  return runtime::member(answers, method);
}

// Returns a picture as Steam does: width, height, a name of 16 bytes and the pixels.
static Record steamAvatar(const std::filesystem::path& file) {
  const std::shared_ptr<const runtime::Picture> picture = runtime::Picture::load(file);
  const int count = picture->width() * picture->height();
  std::string bytes;
  runtime::put<std::int32_t>(bytes, picture->width());
  runtime::put<std::int32_t>(bytes, picture->height());
  bytes += runtime::md5(runtime::readFile(file)).substr(0, 16);  // a different name for each picture
  for (int i = 0; i < count; ++i) runtime::put(bytes, picture->pixels()[i]);
  return Record::binary({bytes.begin(), bytes.end()});
}

Record LocalExtension::call(const std::string& name, const Arguments& arguments) {
  if (onCall) onCall(name, arguments);
  const NativeCall* call = NativeCall::find(name);
  ASSERT(call, "the device knows no such call");

  if (name == "AlertDialog") return showAlert(arguments);
  if (name == "OpenURL") return openInBrowser(arguments.at(0));
  // These two are logged, and then answered from the table like all others.
  if (name == "RedirectUserToStore") application_.log.write("simulated: the game's page in the store opens");
  if (name == "TryRateApp") application_.log.write("simulated: the store asks for a rating");
  return answerFromTable(*call, arguments);
}

// Returns the table's answer, or sends it as an event if devices answer this call later.
Record LocalExtension::answerFromTable(const NativeCall& call, const Arguments& arguments) {
  const std::string_view name = call.name;
  const Record& entry = runtime::member(*answers_, name);             // null if there is none
  if (name == "Steam_GetUserAvatarByteArray" && entry.is_object()) {  // lists files by player id
    const std::string playerId = textOf(arguments.at(0));
    const Record& file = runtime::member(entry, playerId);
    return file.is_string() ? steamAvatar(application_.file(textOf(file))) : Record();
  }
  if (name == "FB_api" || name == "OK_request") {  // the entry lists results by path or method
    const std::string pathOrMethod = textOf(arguments.at(1));
    return sendResult(runtime::member(entry, pathOrMethod));  // returns only the id of the result's event
  }

  const bool isAnsweredByEvent = call.success != nullptr;
  if (!isAnsweredByEvent) {
    const bool isObjectOrList = entry.is_structured();  // which devices return as JSON text
    return isObjectOrList ? Record(entry.dump()) : entry;
  }
  if (name == "VK_request") {
    sendVkontakteResponse(call, arguments);
  } else {
    sendSuccessOrFailure(call, arguments);
  }
  return Record();  // the answer follows as an event
}

// Sends the result as an event with a new id, and returns this id. Returns null if there is no result.
Record LocalExtension::sendResult(const Record& result) {
  if (result.is_null()) return nullptr;
  lastResultId_++;
  const std::string id = "result" + std::to_string(lastResultId_);
  events_.inNextTurn([this, id, result] { status.dispatch(application_.errors, id, result.dump()); });
  return id;
}

// Sends the table's response. The arguments are the method, its parameters and the listener's id.
void LocalExtension::sendVkontakteResponse(const NativeCall& call, const Arguments& arguments) {
  const Record& responses = runtime::member(*answers_, call.name);
  const Record& response = answerOfVkontakte(responses, textOf(arguments.at(0)), arguments.at(1));
  const Record eventData{{"listenerID", arguments.at(2)}, {"response", response}};
  sendEvent(response.is_null() ? call.failure : call.success, eventData.dump());
}

// Answers a call by its success or failure event. It fails if its entry in the table is null.
void LocalExtension::sendSuccessOrFailure(const NativeCall& call, const Arguments& arguments) {
  const auto entry = answers_->find(call.name);
  const bool isInTable = entry != answers_->end();
  if (isInTable) {
    const bool fails = entry->is_null();
    return sendEvent(fails ? call.failure : call.success, fails ? "" : textOf(*entry));
  }
  const auto sendStoreAnswer = [this, call](const std::string* eventData) {  // null after a failure
    sendEvent(eventData ? call.success : call.failure, eventData ? *eventData : "");
  };
  const bool isStoreCall = answerStoreCall && answerStoreCall(call.name, arguments, sendStoreAnswer);
  if (!isStoreCall) sendEvent(call.failure, "");
}

void LocalExtension::sendEvent(const char* code, std::string eventData) {
  events_.inNextTurn([this, code, eventData = std::move(eventData)] {
    status.dispatch(application_.errors, code, eventData);
  });
}

// The arguments are the title, the text and the captions of two buttons. The second caption may be null.
Record LocalExtension::showAlert(const Arguments& arguments) {
  if (!alert) return false;
  Alert question{
      .title = textOf(arguments.at(0)), .text = textOf(arguments.at(1)), .buttons = {}, .onButton = {}};
  for (const Record& caption : {arguments.at(2), arguments.at(3)}) {
    if (!caption.is_null()) question.buttons.push_back(textOf(caption));
  }
  question.onButton = [this](int button) { sendEvent("alertDialogResponse", std::to_string(button)); };
  alert(question);
  return true;
}

bool openInBrowser(const std::string& address) {
  if (!address.starts_with("https://") && !address.starts_with("http://")) return false;
  // setsid detaches the browser, so that the game doesn't have to wait for its end.
  std::string words[] = {"setsid", "--fork", "xdg-open", address};
  char* arguments[] = {words[0].data(), words[1].data(), words[2].data(), words[3].data(), nullptr};
  // The game has inherited locks from `./run` that mark it as running. The browser mustn't inherit them.
  constexpr int firstInherited = 3;  // after the three standard streams
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addclosefrom_np(&files, firstInherited);
  pid_t child;
  int status = 0;
  const bool isStarted = posix_spawnp(&child, arguments[0], &files, nullptr, arguments, environ) == 0;
  posix_spawn_file_actions_destroy(&files);
  const bool hasEnded = isStarted && waitpid(child, &status, 0) == child;
  return hasEnded && status == 0;
}

}  // namespace platform
