#include "graph/backend.h"

#include "core/probezeit.h"

namespace tamrek_graph {

GraphBackend::GraphBackend(std::shared_ptr<Transport> transport, std::string konto,
                           std::optional<std::string> postfach, Einstellungen einstellungen)
    : zugang_(std::move(transport), postfach),
      konto_(std::move(konto)),
      eigenes_(!postfach),
      einstellungen_(std::move(einstellungen)),
      zweifel_(einstellungen_.unsichtbar) {}

Capabilities GraphBackend::capabilities() const {
  return {.mail = true,
          .calendar = true,
          .contacts = true,
          .tasks = true,
          .notes = eigenes_,
          .push = PushKind::LongPoll,
          .writable = true,
          .rules = eigenes_,
          .ordner_anlegen = true,
          .ablage_anlegen = true,
          .abwesenheit = eigenes_,
          .einladungen = true};
}

bool GraphBackend::erreichbar() {
  const Probezeit frist;
  const auto antwort =
      zugang_.hole(zugang_.wurzel() + "/mailFolders/inbox?$select=id", {}, {}, frist.token());
  return antwort || (!frist.token().stop_requested() && !antwort.error().unbeantwortet());
}

}  // namespace tamrek_graph
