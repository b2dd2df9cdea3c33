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
#include "runtime/crypto.h"
#include "runtime/file.h"
#include "runtime/picture.h"
#include "runtime/text.h"

extern char** environ;

namespace platform {

using runtime::Record;

// Returns the code of the system's usual store.
static const char* storeCode(const std::string& operatingSystem) {
  if (operatingSystem == "Android") return "gp";  // Google Play
  if (operatingSystem == "iOS") return "io";      // Apple's App Store
  return "se";                                    // without a store
}

// Returns the answers of calls that always need one, by the name of the call.
static Record defaultAnswers(const runtime::Device& device) {
  const std::string insets = Record(device.safeAreaInsets).dump();  // such as "[0,0,0,0]"
  return {{"Initialize", true},
          {"GetPlatformID", storeCode(device.operatingSystem)},
          {"GetVersion", "1.1.0"},
          {"iOS_GetSafeAreaInsets", insets}};
}

LocalExtension::LocalExtension(runtime::Application& application, const Record& answers)
    : application_(application), events_(application.timers) {
  Record allAnswers = defaultAnswers(application.device);
  allAnswers.update(answers);  // replaces defaults by the given answers
  answers_ = runtime::share(std::move(allAnswers));
}

LocalExtension::~LocalExtension() = default;

// Files

// Creates the file with the device's identity, and returns the identity.
static std::string createIdentity(const std::filesystem::path& file) {
  const std::filesystem::path folderPath = file.parent_path();
  std::filesystem::create_directories(folderPath);
  // Locks the folder. If two instances of the game are started for the first time at once, the second one
  // reads the identity that the first one has written. The lock ends when `folder` is closed.
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(folderPath.c_str()), closedir);
  if (folder) flock(dirfd(folder.get()), LOCK_EX);

  std::string identity;
  std::ifstream stream(file);
  const bool wasWrittenMeanwhile = static_cast<bool>(std::getline(stream, identity));
  if (wasWrittenMeanwhile) return identity;

  identity = runtime::randomHexDigits();
  runtime::writeDurably(file, identity + "\n");
  return identity;
}

// Returns the device's identity, which is created at the first start. If the file can't be read, this throws
// an error.
static std::string readOrCreateIdentity(const std::filesystem::path& file) {
  std::ifstream stream(file);
  if (!stream) {
    const bool isFirstStart = errno == ENOENT;  // there is no such file
    if (isFirstStart) return createIdentity(file);
    throw std::runtime_error(file.string() + ": can't be read: " + std::strerror(errno));
  }
  std::string identity;
  const bool isRead = static_cast<bool>(std::getline(stream, identity));  // false after an input error
  if (!isRead || identity.empty()) throw std::runtime_error(file.string() + ": contains no id of the device");
  return identity;
}

// Reads answers by the name of the call. Throws an error if there is no such call.
static Record readAnswers(const std::filesystem::path& file) {
  std::ifstream stream(file);
  const Record answers = Record::parse(stream, nullptr, /*allow_exceptions=*/false);
  if (!answers.is_object()) throw std::runtime_error(file.string() + ": not a JSON object");
  for (const auto& [name, answer] : answers.items()) {
    const bool isKnown = NativeCall::find(name) != nullptr;
    if (!isKnown) throw std::runtime_error(file.string() + ": \"" + name + "\" is unknown");
  }
  return answers;
}

std::unique_ptr<LocalExtension> LocalExtension::open(runtime::Application& application,
                                                     const std::filesystem::path& folder) {
  const std::filesystem::path file = folder / "device.json";
  Record answers = Record::object();
  if (std::filesystem::exists(file)) answers = readAnswers(file);

  const bool hasIdentity = answers.contains("GetUIDSource");
  if (!hasIdentity) answers["GetUIDSource"] = readOrCreateIdentity(folder / "identity");
  return std::make_unique<LocalExtension>(application, answers);
}

// Calls

// Returns the text of a string, and the JSON of any other value.
static std::string textOf(const Record& value) {
  if (value.is_string()) return value.get<std::string>();
  return value.dump();
}

// Finds the answer to a request by its method's name. Lists of friends may have a separate answer for each
// type, such as "apps.getFriendsList invite". `parameters` contains keys and values in turn, such as
// ["type", "invite"].
static const Record& answerOfVkontakte(const Record& answers, const std::string& method,
                                       const Record& parameters) {
  for (std::size_t i = 0; i + 1 < parameters.size(); i += 2) {
    const Record& key = parameters[i];
    const Record& value = parameters[i + 1];
    if (key != "type") continue;
    const Record& answerForType = runtime::member(answers, method + " " + textOf(value));
    if (!answerForType.is_null()) return answerForType;
  }
  return runtime::member(answers, method);
}

// Returns a picture as Steam does: width, height, a name of 16 bytes and the pixels.
static Record steamAvatar(const std::filesystem::path& file) {
  const std::shared_ptr<const runtime::Picture> picture = runtime::Picture::load(file);
  const std::string digest = runtime::md5(runtime::readFile(file));
  const std::string name = digest.substr(0, 16);  // differs for each picture

  std::string bytes;
  runtime::put<std::int32_t>(bytes, picture->width());  // appends four bytes
  runtime::put<std::int32_t>(bytes, picture->height());
  bytes += name;
  const int numPixels = picture->width() * picture->height();
  for (int i = 0; i < numPixels; ++i) runtime::put(bytes, picture->pixels()[i]);
  return Record::binary({bytes.begin(), bytes.end()});
}

// Opens an address in the system's browser. Only http and https are allowed.
static bool openInBrowser(const std::string& address) {
  const bool isWebAddress = address.starts_with("https://") || address.starts_with("http://");
  if (!isWebAddress) return false;

  // setsid detaches the browser, so that the game doesn't have to wait for its end.
  std::string words[] = {"setsid", "--fork", "xdg-open", address};
  char* arguments[] = {words[0].data(), words[1].data(), words[2].data(), words[3].data(), nullptr};

  // The game has inherited locks from `./run` that mark it as running. The browser mustn't inherit them.
  constexpr int firstInherited = 3;  // after the three standard streams
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addclosefrom_np(&files, firstInherited);
  pid_t child;
  const bool isStarted = posix_spawnp(&child, arguments[0], &files, nullptr, arguments, environ) == 0;
  posix_spawn_file_actions_destroy(&files);
  if (!isStarted) return false;

  int status = 0;
  const bool hasEnded = waitpid(child, &status, 0) == child;
  return hasEnded && status == 0;
}

// Simulates a call of the game to the device.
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

// Answers a call from the table of answers. Returns the answer or, if devices answer this call later, sends
// it as an event.
Record LocalExtension::answerFromTable(const NativeCall& call, const Arguments& arguments) {
  const std::string_view name = call.name;
  const Record& entry = runtime::member(*answers_, name);  // null if the table has none
  const bool listsAvatars = name == "Steam_GetUserAvatarByteArray" && entry.is_object();
  if (listsAvatars) {
    const std::string playerId = textOf(arguments.at(0));
    const Record& file = runtime::member(entry, playerId);  // the name of a picture
    if (!file.is_string()) return Record();                 // this player has no avatar
    return steamAvatar(application_.files.path(textOf(file)));
  }
  if (name == "FB_api" || name == "OK_request") {  // the entry lists results by path or method
    const std::string pathOrMethod = textOf(arguments.at(1));
    const Record& result = runtime::member(entry, pathOrMethod);
    return sendResult(result);  // returns only the id of the result's event
  }

  const bool isAnsweredByEvent = call.success != nullptr;
  if (!isAnsweredByEvent) {
    const bool isObjectOrList = entry.is_structured();
    if (isObjectOrList) return entry.dump();  // devices return these as JSON text
    return entry;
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
  sendEvent(id, result.dump());
  return id;
}

// Sends the table's response. The arguments are the method, its parameters and the listener's id.
void LocalExtension::sendVkontakteResponse(const NativeCall& call, const Arguments& arguments) {
  const std::string method = textOf(arguments.at(0));
  const Record& parameters = arguments.at(1);
  const Record& listenerId = arguments.at(2);
  const Record& responses = runtime::member(*answers_, call.name);            // by method
  const Record& response = answerOfVkontakte(responses, method, parameters);  // null if there is none

  const Record eventData{{"listenerID", listenerId}, {"response", response}};
  const char* event = response.is_null() ? call.failure : call.success;
  sendEvent(event, eventData.dump());
}

// Sends the event that reports the success or failure of a call. The call succeeds if the table of answers
// has data for it. Calls to the store are passed on instead, unless the table contains them.
void LocalExtension::sendSuccessOrFailure(const NativeCall& call, const Arguments& arguments) {
  const auto send = [this, call](const std::string* eventData) {  // null after a failure
    if (eventData) {
      sendEvent(call.success, *eventData);
    } else {
      sendEvent(call.failure, "");
    }
  };

  const auto entry = answers_->find(call.name);
  const bool isInTable = entry != answers_->end();
  if (!isInTable) {
    bool isStoreCall = false;
    if (answerStoreCall) isStoreCall = answerStoreCall(call.name, arguments, send);  // the store calls `send`
    if (!isStoreCall) send(nullptr);
    return;
  }
  if (entry->is_null()) return send(nullptr);
  const std::string eventData = textOf(*entry);
  send(&eventData);
}

// Sends an event in the next turn of the loop, since devices never send events during a call.
void LocalExtension::sendEvent(const std::string& code, const std::string& eventData) {
  events_.inNextTurn([this, code, eventData] { status.dispatch(application_.errors, code, eventData); });
}

// Shows a question with one or two buttons. The arguments are the title, the text and the buttons' captions,
// of which the second may be null. Returns false if the program can't show questions.
Record LocalExtension::showAlert(const Arguments& arguments) {
  if (!alert) return false;
  Alert question;
  question.title = textOf(arguments.at(0));
  question.text = textOf(arguments.at(1));
  question.buttons.push_back(textOf(arguments.at(2)));
  const Record& secondCaption = arguments.at(3);
  if (!secondCaption.is_null()) question.buttons.push_back(textOf(secondCaption));
  question.onButton = [this](int button) { sendEvent("alertDialogResponse", std::to_string(button)); };
  alert(question);
  return true;
}

}  // namespace platform
