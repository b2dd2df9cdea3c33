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

static Record ownAnswers(const runtime::Device& device) {
  const bool android = device.operatingSystem == "Android", apple = device.operatingSystem == "iOS";
  return {{"Initialize", true},
          {"GetPlatformID", android ? "gp"
                            : apple ? "io"
                                    : "se"},
          {"GetVersion", "1.1.0"},
          {"iOS_GetSafeAreaInsets", Record(device.safeAreaInsets).dump()}};
}

LocalExtension::LocalExtension(runtime::Application& application, const Record& answers)
    : application_(application), events_(application.timers) {
  Record all = ownAnswers(application.device);
  all.update(answers);
  answers_ = runtime::share(std::move(all));
}

LocalExtension::~LocalExtension() = default;

// Files

static std::string fault(const std::filesystem::path& file, const char* what) {
  return file.string() + ": " + what + ": " + std::strerror(errno);
}

static std::string readIdentity(const std::filesystem::path& file) {
  std::string identity;
  if (std::ifstream stream(file); stream) {
    if (!std::getline(stream, identity) || identity.empty()) {
      throw std::runtime_error(file.string() + ": contains no id of the device");
    }
    return identity;
  }
  if (errno != ENOENT) throw std::runtime_error(fault(file, "can't be read"));
  std::filesystem::create_directories(file.parent_path());
  // Locks the folder. If two instances of the game are started for the first time at once, the second one
  // reads the identity that the first one has written.
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(file.parent_path().c_str()), closedir);
  if (folder) flock(dirfd(folder.get()), LOCK_EX);
  if (std::ifstream stream(file); std::getline(stream, identity)) return identity;
  identity = runtime::randomHexDigits();
  runtime::writeDurably(file, identity + "\n");
  return identity;
}

std::unique_ptr<LocalExtension> LocalExtension::open(runtime::Application& application,
                                                     const std::filesystem::path& folder) {
  Record answers = Record::object();
  if (const auto file = folder / "device.json"; std::filesystem::exists(file)) {
    std::ifstream stream(file);
    answers = Record::parse(stream, nullptr, false);
    if (!answers.is_object()) throw std::runtime_error(file.string() + ": not a JSON object");
    for (const auto& [name, value] : answers.items()) {
      if (!NativeCall::find(name)) throw std::runtime_error(file.string() + ": \"" + name + "\" is unknown");
    }
  }
  if (!answers.contains("GetUIDSource")) answers["GetUIDSource"] = readIdentity(folder / "identity");
  return std::make_unique<LocalExtension>(application, answers);
}

// Calls

static std::string textOf(const Record& value) {
  return value.is_string() ? value.get<std::string>() : value.dump();
}

// Finds the answer to a request by its method's name. Lists of friends may have a separate answer for each
// type.
static const Record& answerOfVkontakte(const Record& answers, const std::string& method,
                                       const Record& parameters) {
  for (std::size_t i = 0; i + 1 < parameters.size(); i += 2) {
    if (parameters[i] != "type") continue;
    const Record& own = runtime::member(answers, method + " " + textOf(parameters[i + 1]));
    if (!own.is_null()) return own;
  }
  return runtime::member(answers, method);
}

// Returns a picture as Steam does: width, height, a name of 16 bytes and the pixels.
static Record steamAvatar(const std::filesystem::path& file) {
  const runtime::PicturePtr picture = runtime::Picture::load(file);
  const int count = picture->width() * picture->height();
  std::string bytes;
  runtime::put<std::int32_t>(bytes, picture->width());
  runtime::put<std::int32_t>(bytes, picture->height());
  bytes += runtime::md5(runtime::readFile(file)).substr(0, 16);
  for (int i = 0; i < count; ++i) runtime::put(bytes, std::as_const(*picture).pixels()[i]);
  return Record::binary({bytes.begin(), bytes.end()});
}

Record LocalExtension::call(const std::string& name, const Arguments& arguments) {
  if (onCall) onCall(name, arguments);
  const NativeCall* call = NativeCall::find(name);
  ASSERT(call, "the device knows no such call");
  const Record& answer = runtime::member(*answers_, name);

  if (name == "AlertDialog") return showAlert(arguments);
  if (name == "OpenURL") return openInBrowser(arguments.at(0));
  if (name == "RedirectUserToStore") application_.log.write("simulated: the game's page in the store opens");
  if (name == "TryRateApp") application_.log.write("simulated: the store asks for a rating");
  if (name == "Steam_GetUserAvatarByteArray" && answer.is_object()) {
    const Record& file = runtime::member(answer, textOf(arguments.at(0)));
    return file.is_string() ? steamAvatar(application_.file(textOf(file))) : Record();
  }
  if (name == "VK_request") {
    const std::string method = textOf(arguments.at(0));
    const Record& response = answerOfVkontakte(answer, method, arguments.at(1));
    sendEvent(response.is_null() ? call->failure : call->success,
              Record{{"listenerID", arguments.at(2)}, {"response", response}}.dump());
  } else if (name == "FB_api" || name == "OK_request") {
    const Record& result = runtime::member(answer, textOf(arguments.at(1)));
    if (result.is_null()) return nullptr;
    const std::string id = "result" + std::to_string(++results_);
    events_.inNextTurn([this, id, result] { status.dispatch(application_.errors, id, result.dump()); });
    return id;
  } else if (call->success && !answers_->contains(name) && answerStoreCall &&
             answerStoreCall(name, arguments, [this, call](const std::string* eventData) {
               sendEvent(eventData ? call->success : call->failure, eventData ? *eventData : "");
             })) {
    return Record();
  } else if (call->success) {
    sendEvent(answer.is_null() ? call->failure : call->success, answer.is_null() ? "" : textOf(answer));
  } else if (answer.is_structured()) {
    return answer.dump();  // profiles are returned as a JSON string
  }
  return call->success ? Record() : answer;
}

void LocalExtension::sendEvent(const char* code, std::string eventData) {
  events_.inNextTurn([this, code, eventData = std::move(eventData)] {
    status.dispatch(application_.errors, code, eventData);
  });
}

Record LocalExtension::showAlert(const Arguments& arguments) {
  if (!alert) return false;
  Alert question{textOf(arguments.at(0)), textOf(arguments.at(1)), {}, {}};
  for (const std::size_t caption : {2, 3}) {
    if (!arguments.at(caption).is_null()) question.buttons.push_back(textOf(arguments[caption]));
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
  constexpr int firstInherited = 3;
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addclosefrom_np(&files, firstInherited);
  pid_t child;
  int status = 0;
  const bool isStarted = posix_spawnp(&child, arguments[0], &files, nullptr, arguments, environ) == 0;
  posix_spawn_file_actions_destroy(&files);
  return isStarted && waitpid(child, &status, 0) == child && status == 0;
}

}  // namespace platform
