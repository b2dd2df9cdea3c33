#include "models/package_downloads.h"

#include <utility>

#include "runtime/application.h"

namespace models {

static constexpr int max_connections = 3;
static constexpr int max_tries = 3;  // for each package

// Starts the first downloads. Each one that ends starts the next one.
void PackageDownloads::start(ResultCallback result_callback) {
  result_callback_ = std::move(result_callback);
  for (int i = 0; i < max_connections; ++i) startNext();
}

void PackageDownloads::startNext() {
  const bool have_all_started = num_started_ == downloads_.size();
  if (have_all_started) return;
  Download& next = downloads_[num_started_];
  ++num_started_;
  send(next);
}

// Also called to try a download again after an error.
void PackageDownloads::send(Download& download) {
  const auto on_answer = [this, &download](runtime::HttpAnswer answer) {
    receive(download, std::move(answer));
  };
  download.call = http_.send({download.url}, on_answer);
}

void PackageDownloads::receive(Download& download, runtime::HttpAnswer answer) {
  const bool has_failed = !answer.error.empty() || answer.status != 200;
  if (has_failed) {
    ++download.tries;
    if (download.tries < max_tries) return send(download);

    std::string reason = answer.error;  // empty if the server has responded with an error
    if (reason.empty()) reason = "status " + std::to_string(answer.status);
    application_.log.write("package " + download.pkg + ": " + reason);
    return finish(/*success=*/false);
  }

  download.bytes = std::move(answer.body);
  received_bytes_ += download.bytes.size();
  ++num_finished_;
  reportProgress();
  const bool have_all_finished = num_finished_ == downloads_.size();
  if (have_all_finished) return finish(/*success=*/true);
  startNext();
}

void PackageDownloads::reportProgress() {
  if (!progress_callback_) return;
  const double fraction = double(num_finished_) / double(downloads_.size());
  application_.errors.guard([&] { progress_callback_(fraction, received_bytes_); });
}

void PackageDownloads::finish(bool success) {
  const ResultCallback callback = std::move(result_callback_);  // since the call may destroy this object
  callback(success);
}

}  // namespace models
