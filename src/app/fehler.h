#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "base/result.h"
#include "core/fehler.h"
#include "store/fehler.h"

namespace base {
enum class Grund : uint8_t;  // base/grund.h
}
namespace tamrek_search {
class QueueError;
class SearchError;
}  // namespace tamrek_search
namespace tamrek_sync {
class SyncError;
}

namespace tamrek_app {

// What the operations of Api and Leser fail with. Errors of store, index, queue and sync engine convert to
// it; for one of the provider the operation says how the user meets it: anbieter(), or as a failed sync.
class ApiError {
public:
  enum class Art { Store, Search, Sync, Queue, Agent, NotFound, Ablage, Anbieter, Ungueltig };

  ApiError(const tamrek_store::StoreError& error);
  ApiError(const tamrek_search::SearchError& error);
  ApiError(const tamrek_search::QueueError& error);
  ApiError(const tamrek_sync::SyncError& error);

  static ApiError anbieter(const tamrek_core::Error& error);
  static ApiError abgleich(const tamrek_core::Error& error);
  static ApiError agent(const std::string& text, base::Grund grund = {});
  static ApiError not_found(const std::string& id);  // of a message
  static ApiError weg();                             // of any other entry
  static ApiError nicht_angebunden(const std::string& konto);
  static ApiError ablage(const std::string& text, base::Grund grund = {});  // files and connections
  static ApiError ungueltig(std::string text) {  // a finished sentence about the user's input
    return {Art::Ungueltig, std::move(text)};
  }

  Art art() const { return art_; }
  bool fehlt() const { return art_ == Art::NotFound; }  // what was named isn't here
  base::Grund grund() const { return grund_; }          // what kind of failure the sentence tells of
  const std::string& text() const { return text_; }     // the German sentence shown to the user
  operator std::string() const { return text_; }        // where callers answer nothing but sentences

private:
  ApiError(Art art, std::string text, base::Grund grund = {})
      : art_(art), grund_(grund), text_(std::move(text)) {}

  Art art_;
  base::Grund grund_;
  std::string text_;
};

template <class T, class E = ApiError>
using Result = base::Result<T, E>;

}  // namespace tamrek_app
