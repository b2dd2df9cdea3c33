// Downloads the archives of several packages, a few at a time. Each is tried again after an error. If one of
// them fails nevertheless, the others are of no use and aren't downloaded to their end.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "runtime/http_client.h"

namespace models {

class PackageDownloads {
 public:
  struct Download {
    std::string pkg, url;
    std::string bytes = {};  // the archive; "" before it has arrived
    int tries = 0;
    runtime::HttpCall call = {};
  };
  // Reports how much was downloaded.
  using ProgressCallback = std::function<void(double fraction, std::size_t bytes)>;
  using ResultCallback = std::function<void(bool success)>;

  PackageDownloads(runtime::Application& application, runtime::HttpClient& http,
                   std::vector<Download> downloads, ProgressCallback progress_callback)
      : application_(application),
        http_(http),
        downloads_(std::move(downloads)),
        progress_callback_(std::move(progress_callback)) {}

  // Never calls back before it returns. `result_callback` may destroy this object.
  void start(ResultCallback result_callback);
  const std::vector<Download>& downloads() const { return downloads_; }

 private:
  void startNext();
  void send(Download& download);
  void receive(Download& download, runtime::HttpAnswer answer);
  void reportProgress();
  void finish(bool success);

  runtime::Application& application_;
  runtime::HttpClient& http_;
  std::vector<Download> downloads_;
  const ProgressCallback progress_callback_;  // may be null
  ResultCallback result_callback_;
  std::size_t num_started_ = 0, num_finished_ = 0, received_bytes_ = 0;
};

}  // namespace models
