// A device without store, social network and push service: this computer.
#pragma once

#include <filesystem>
#include <functional>

#include "platform/native_extension.h"
#include "runtime/application.h"

namespace platform {

// Answers come from a table, by the name of the call. For calls that are answered later it contains the data
// of the success event; without an entry they fail. Results of social networks are listed by method or path:
//   {"Login": "", "UserLoggedIn": {"id": "g1", "name": "Anna"}, "VK_request": {"users.get": [{"id": 7}]}}
// "apps.getFriendsList invite" answers that method for one type of friends. Steam's avatars are pictures in
// the application folder, by the player's id:
//   {"Steam_GetUserAvatarByteArray": {"76001": "assets/gui/avatar_tutor_girl.png"}}
class LocalExtension : public NativeExtension {
 public:
  LocalExtension(runtime::Application& application, const runtime::Record& answers);
  // The device whose files are in this folder: device.json replaces answers, and the first start creates an
  // identity. If a file can't be read, throws std::runtime_error with its name, since a new identity would be
  // another player.
  static std::unique_ptr<LocalExtension> open(runtime::Application& application,
                                              const std::filesystem::path& folder);
  ~LocalExtension() override;

  runtime::Record call(const std::string& name, const Arguments& arguments = none) override;

  // `alert` shows a question above everything. It isn't set if nothing can show one.
  struct Alert {
    std::string title, text;
    std::vector<std::string> buttons;
    std::function<void(int button)> onButton;
  };
  std::function<void(const Alert&)> alert;
  // Handles calls to a phone's store that the table doesn't contain. Calls back with the data of the success
  // event, or with null after a failure. Returns false if the call isn't for a store. If this function isn't
  // set, such calls fail.
  using StoreCallback = std::function<void(const std::string* carried)>;
  std::function<bool(const std::string& name, const Arguments&, const StoreCallback& answer)> answerStoreCall;
  std::function<void(const std::string& name, const Arguments&)> onCall;  // for every call, before its answer

 private:
  void sendEvent(const char* code, std::string carried);  // in the next loop iteration
  runtime::Record showAlert(const Arguments& arguments);

  runtime::Application& application_;
  runtime::RecordPtr answers_;
  runtime::DelayedCalls events_;
  int results_ = 0;
};

// Opens an address in the system's browser. Only http and https are allowed.
bool openInBrowser(const std::string& address);

}  // namespace platform
