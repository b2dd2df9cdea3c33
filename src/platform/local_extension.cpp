#include "platform/local_extension.h"

#include <fstream>
#include <map>
#include <nlohmann/json.hpp>

#include "platform/browser.h"
#include "platform/device_identity.h"
#include "runtime/bytes.h"
#include "runtime/crypto.h"
#include "runtime/file.h"
#include "runtime/picture.h"
#include "runtime/text.h"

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

// Simulates a call of the game to the device.
Record LocalExtension::call(const std::string& name, const Arguments& arguments) {
  if (onCall) onCall(name, arguments);
  const NativeCall* call = NativeCall::find(name);
  ASSERT(call, "the device knows no such call");

  // Calls that need more than an answer from the table, or have several answers there
  using Handler = Record (LocalExtension::*)(const NativeCall&, const Arguments&);
  static const std::map<std::string_view, Handler> handlers{
      {"AlertDialog", &LocalExtension::showAlert},
      {"OpenURL", &LocalExtension::openAddress},
      {"RedirectUserToStore", &LocalExtension::logStorePage},
      {"TryRateApp", &LocalExtension::logRating},
      {"Steam_GetUserAvatarByteArray", &LocalExtension::avatarOfSteam},
      {"FB_api", &LocalExtension::sendResult},
      {"OK_request", &LocalExtension::sendResult},
      {"VK_request", &LocalExtension::sendVkontakteResponse}};
  const auto handler = handlers.find(name);
  if (handler != handlers.end()) return (this->*handler->second)(*call, arguments);

  const bool isAnsweredByEvent = call->success != nullptr;
  return isAnsweredByEvent ? sendSuccessOrFailure(*call, arguments) : answerOf(*call);
}

// Returns the answer from the table; null if it has none.
Record LocalExtension::answerOf(const NativeCall& call) const {
  const Record& entry = runtime::member(*answers_, call.name);
  const bool isObjectOrList = entry.is_structured();
  if (isObjectOrList) return entry.dump();  // devices return these as JSON text
  return entry;
}

Record LocalExtension::openAddress(const NativeCall&, const Arguments& arguments) {
  return openInBrowser(arguments.at(0));
}

Record LocalExtension::logStorePage(const NativeCall& call, const Arguments&) {
  application_.log.write("simulated: the game's page in the store opens");
  return answerOf(call);
}

Record LocalExtension::logRating(const NativeCall& call, const Arguments&) {
  application_.log.write("simulated: the store asks for a rating");
  return answerOf(call);
}

// Returns the avatar of a player; null if the player has none.
Record LocalExtension::avatarOfSteam(const NativeCall& call, const Arguments& arguments) {
  const Record& entry = runtime::member(*answers_, call.name);
  const bool listsPictures = entry.is_object();
  if (!listsPictures) return answerOf(call);  // the same bytes for all players
  const std::string playerId = textOf(arguments.at(0));
  const Record& file = runtime::member(entry, playerId);  // the name of a picture
  if (!file.is_string()) return Record();
  return steamAvatar(application_.files.path(textOf(file)));
}

// Sends the result of a path or method as an event with a new id, and returns this id. Returns null if the
// table has no such result.
Record LocalExtension::sendResult(const NativeCall& call, const Arguments& arguments) {
  const std::string pathOrMethod = textOf(arguments.at(1));
  const Record& results = runtime::member(*answers_, call.name);
  const Record& result = runtime::member(results, pathOrMethod);
  if (result.is_null()) return nullptr;
  lastResultId_++;
  const std::string id = "result" + std::to_string(lastResultId_);
  sendEvent(id, result.dump());
  return id;
}

// Sends the table's response. The arguments are the method, its parameters and the listener's id.
Record LocalExtension::sendVkontakteResponse(const NativeCall& call, const Arguments& arguments) {
  const std::string method = textOf(arguments.at(0));
  const Record& parameters = arguments.at(1);
  const Record& listenerId = arguments.at(2);
  const Record& responses = runtime::member(*answers_, call.name);            // by method
  const Record& response = answerOfVkontakte(responses, method, parameters);  // null if there is none

  const Record eventData{{"listenerID", listenerId}, {"response", response}};
  const char* event = response.is_null() ? call.failure : call.success;
  sendEvent(event, eventData.dump());
  return Record();
}

// Sends the event that reports the success or failure of a call. The call succeeds if the table of answers
// has data for it. Calls to the store are passed on instead, unless the table contains them.
Record LocalExtension::sendSuccessOrFailure(const NativeCall& call, const Arguments& arguments) {
  const auto send = [this, call](const std::string* eventData) {  // null after a failure
    if (eventData) {
      sendEvent(call.success, *eventData);
    } else {
      sendEvent(call.failure, "");
    }
  };

  const auto entry = answers_->find(call.name);
  const bool isInTable = entry != answers_->end();
  if (isInTable && !entry->is_null()) {
    const std::string eventData = textOf(*entry);
    send(&eventData);
    return Record();
  }
  bool isStoreCall = false;
  if (!isInTable && answerStoreCall) isStoreCall = answerStoreCall(call.name, arguments, send);
  if (!isStoreCall) send(nullptr);  // otherwise, the store calls `send`
  return Record();
}

// Sends an event in the next turn of the loop, since devices never send events during a call.
void LocalExtension::sendEvent(const std::string& code, const std::string& eventData) {
  events_.inNextTurn([this, code, eventData] { status.dispatch(application_.errors, code, eventData); });
}

// Shows a question with one or two buttons. The arguments are the title, the text and the buttons' captions,
// of which the second may be null. Returns false if the program can't show questions.
Record LocalExtension::showAlert(const NativeCall&, const Arguments& arguments) {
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
