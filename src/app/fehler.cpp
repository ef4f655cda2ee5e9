#include "app/fehler.h"

#include "base/grund.h"
#include "search/index.h"
#include "search/queue.h"
#include "sync/engine.h"

namespace tamrek_app {

ApiError::ApiError(const tamrek_store::StoreError& error)
    : ApiError(Art::Store, "Speicher: " + error.text()) {}
ApiError::ApiError(const tamrek_search::SearchError& error)
    : ApiError(Art::Search, "Index: " + error.text()) {}
ApiError::ApiError(const tamrek_search::QueueError& error)
    : ApiError(Art::Queue, "Einbettungen: " + error.text()) {}
ApiError::ApiError(const tamrek_sync::SyncError& error)
    : ApiError(Art::Sync, "Synchronisierung: " + error.text(),
               error.backend() ? error.backend()->grund() : base::Grund::sonst) {}

// Callers that wanted a change have to know whether it may have happened all the same: only then is it
// Art::Anbieter. A refusal changes nothing, and neither does a request that never reached the server or
// wasn't let in.
ApiError ApiError::anbieter(const tamrek_core::Error& error) {
  using tamrek_core::ErrorKind;
  if (error.ist_vielleicht_getan()) return ungueltig(error.text());
  const auto art = [&] {
    if (error.nie_angekommen()) return Art::Ablage;
    switch (error.kind()) {
      case ErrorKind::RateLimited:
      case ErrorKind::Auth:
        return Art::Ablage;
      case ErrorKind::NotFound:
      case ErrorKind::Unsupported:
        return Art::Ungueltig;
      case ErrorKind::Server:
        return error.retry() ? Art::Anbieter : Art::Ungueltig;
      case ErrorKind::Other:
        return error.ist_abgebrochen() ? Art::Anbieter : Art::Ungueltig;
      default:
        return Art::Anbieter;
    }
  };
  return {art(), "Postfach: " + error.text(), error.grund()};
}
ApiError ApiError::abgleich(const tamrek_core::Error& error) {
  return tamrek_sync::SyncError(error);
}
ApiError ApiError::agent(const std::string& text, base::Grund grund) {
  return {Art::Agent, "Assistent: " + text, grund};
}
ApiError ApiError::not_found(const std::string& id) {
  return {Art::NotFound, "Nachricht " + id + " nicht gefunden", base::Grund::weg};
}
ApiError ApiError::weg() {
  return {Art::Ungueltig, "Diesen Eintrag gibt es nicht mehr: Er wurde woanders gelöscht.", base::Grund::weg};
}
ApiError ApiError::nicht_angebunden(const std::string& konto) {
  return {Art::NotFound, "Ablage: " + konto + " ist hier nicht angebunden."};
}
ApiError ApiError::ablage(const std::string& text, base::Grund grund) {
  return {Art::Ablage, "Ablage: " + text, grund};
}

}  // namespace tamrek_app
