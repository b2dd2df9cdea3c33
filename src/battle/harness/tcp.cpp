#include "battle/harness/tcp.h"

#include <utility>

#include "battle/game.h"

namespace battle {

static constexpr const char* relayHost = "127.0.0.1";  // this machine

TCP::TCP(Game& game, std::uint16_t port, std::function<void(const std::string& message)> onMessage)
    : game_(game), onMessage_(std::move(onMessage)), client_(game.application, relayHost, port) {
  runtime::Log& log = game.application.log;
  log.write("TCP: connecting to " + std::string(relayHost) + ":" + std::to_string(port));

  client_.opened = [this, &log] {
    log.write("TCP: connected");
    // "Connected" in Russian. The relay deals the cards when it has received this from both games.
    Send("@подключился");
  };
  client_.received = [this](const std::string& bytes) { Recive(bytes); };
  client_.closed = [&log](const std::string& reason) { log.write("TCP: " + reason); };
}

void TCP::Send(const std::string& message) {
  if (Connected()) {
    client_.send(message + "\n");
  } else {
    game_.application.log.write("TCP: not connected, message dropped: " + message);
  }
}

// The bytes may be a part of a message, or several messages at once.
void TCP::Recive(const std::string& bytes) {
  partialMessage_ += bytes;
  std::size_t end = partialMessage_.find('\n');
  while (end != std::string::npos && !game_.isDestroyed()) {
    const std::string message = partialMessage_.substr(0, end);
    partialMessage_.erase(0, end + 1);  // also removes the line break
    Handle(message);
    end = partialMessage_.find('\n');
  }
  EndMessageAfterSilence();
}

// A relay may omit the line break. In this case a message ends when no more bytes arrive for some time.
void TCP::EndMessageAfterSilence() {
  messageTimeout_.cancel();
  if (partialMessage_.empty()) return;
  constexpr double silence = 100;  // milliseconds
  const auto endMessage = [this] { Handle(std::exchange(partialMessage_, {})); };
  messageTimeout_ = runtime::DelayedCall(game_.timers, silence, endMessage);
}

void TCP::Handle(const std::string& message) {
  if (!message.empty() && !game_.isDestroyed()) onMessage_(message);
}

}  // namespace battle
