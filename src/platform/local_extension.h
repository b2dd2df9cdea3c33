// A device without store, social network and push service: this computer.
#pragma once

#include <filesystem>
#include <functional>

#include "platform/native_extension.h"
#include "runtime/application.h"

namespace platform {

// Answers come from a table, by the name of the call. Of a call that is answered later it holds what the
// event of success carries; without an entry the call fails. Results of networks stand by method or path:
//   {"Login": "", "UserLoggedIn": {"id": "g1", "name": "Anna"}, "VK_request": {"users.get": [{"id": 7}]}}
// "apps.getFriendsList invite" answers that method for one type of friends. Steam's faces are pictures of the
// application folder, by the player's id:
//   {"Steam_GetUserAvatarByteArray": {"76001": "assets/gui/avatar_tutor_girl.png"}}
class LocalExtension : public NativeExtension {
 public:
  LocalExtension(runtime::Application& application, const runtime::Record& answers);
  // The device whose files lie in this folder: device.json replaces answers, and the first start makes an
  // identity. Throws std::runtime_error that names the file: another identity would be another player.
  static std::unique_ptr<LocalExtension> open(runtime::Application& application,
                                              const std::filesystem::path& folder);
  ~LocalExtension() override;

  runtime::Record call(const std::string& name, const Arguments& arguments = none) override;

  // Shows a question above everything; none: there is no place for one.
  struct Alert {
    std::string title, text;
    std::vector<std::string> buttons;
    std::function<void(int button)> onButton;
  };
  std::function<void(const Alert&)> alert;
  // Answers calls of a phone's store for which the table has no answer, with what the event of success
  // carries, or none. False: this isn't one. Without a store they fail.
  using StoreCallback = std::function<void(const std::string* carried)>;
  std::function<bool(const std::string& name, const Arguments&, const StoreCallback& answer)> answerStoreCall;
  std::function<void(const std::string& name, const Arguments&)> onCall;  // every call, before its answer

 private:
  void sendEvent(const char* code, std::string carried);  // in another turn
  runtime::Record showAlert(const Arguments& arguments);

  runtime::Application& application_;
  runtime::RecordPtr answers_;
  runtime::DelayedCalls events_;
  int results_ = 0;
};

// Shows an address in the system's browser: http and https, and nothing else.
bool openInBrowser(const std::string& address);

}  // namespace platform
