#include "base/shutdown.h"
#include "base/unicode.h"
#include "graph/backend.h"

// New mail. The service calls nobody who has no address on the internet, so it is asked: one small request,
// far below what it allows for a mailbox, and what has changed is then fetched as usual.
namespace tamrek_graph {

using base::Json;

// What changes with every new, changed or missing message.
Result<std::string> GraphBackend::ordnerabdruck(const CollectionId& ordner,
                                                const std::stop_token& stop) const {
  const std::string pfad = zugang_.wurzel() + "/mailFolders/" + segment(ordner);
  auto antworten = TRY(zugang_.stapel({pfad + "?$select=id,totalItemCount,unreadItemCount",
                                       pfad + "/messages?$select=id,lastModifiedDateTime&$top=1&$orderby="
                                              "lastModifiedDateTime%20desc"},
                                      stop));
  std::string abdruck;
  for (Antwort& antwort : antworten) {
    const Json json = TRY(pruefen(std::move(antwort), "Neue Mail"));
    for (const char* feld : {"totalItemCount", "unreadItemCount", "value"})
      abdruck += json[feld].write() + " ";
  }
  return abdruck;
}

Result<std::vector<Notification>> GraphBackend::watch(const CollectionId& collection, std::stop_token stop) {
  const auto schluss = std::chrono::steady_clock::now() + einstellungen_.abfragedauer;
  while (!stop.stop_requested()) {
    std::string abdruck = TRY(ordnerabdruck(collection, stop));
    {
      const std::lock_guard lock(abdruecke_mutex_);
      std::string& gesehen = abdruecke_[collection];
      // The first look counts as news: something may have come before it.
      if (gesehen != abdruck) {
        gesehen = std::move(abdruck);
        return std::vector{Notification{collection}};
      }
    }
    if (std::chrono::steady_clock::now() >= schluss) break;
    base::rest(einstellungen_.abfrage, stop);
  }
  return {};
}

}  // namespace tamrek_graph
