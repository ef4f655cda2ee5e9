#include "graph/backend.h"

namespace tamrek_graph {

GraphBackend::GraphBackend(std::shared_ptr<Transport> transport, std::string konto,
                           std::optional<std::string> postfach, Einstellungen einstellungen)
    : zugang_(std::move(transport), postfach),
      konto_(std::move(konto)),
      eigenes_(!postfach),
      zeitzone_(einstellungen.zeitzone),
      zweifel_(einstellungen.unsichtbar) {}

Capabilities GraphBackend::capabilities() const {
  return {.mail = true,
          .calendar = true,
          .contacts = true,
          .tasks = true,
          .notes = eigenes_,
          .push = PushKind::Poll,
          .writable = true,
          .rules = eigenes_,
          .ordner_anlegen = true,
          .ablage_anlegen = true,
          .abwesenheit = eigenes_,
          .einladungen = true};
}

bool GraphBackend::erreichbar() {
  const auto antwort = zugang_.hole(zugang_.wurzel() + "/mailFolders/inbox?$select=id");
  return antwort || !antwort.error().unbeantwortet();
}

Result<std::vector<Notification>> GraphBackend::watch(const CollectionId&, std::stop_token) {
  return {};
}

}  // namespace tamrek_graph
