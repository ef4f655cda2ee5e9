#include "ews/ews.h"

#include "ews/dienst.h"
#include "ews/horchen.h"

namespace tamrek_ews {

std::unique_ptr<EwsBackend> EwsBackend::neu(std::shared_ptr<Uebergang> uebergang, std::string postfach,
                                            Einstellungen einstellungen) {
  return std::unique_ptr<EwsBackend>(
      new EwsBackend(std::move(uebergang), std::move(postfach), std::move(einstellungen)));
}

EwsBackend::EwsBackend(std::shared_ptr<Uebergang> uebergang, std::string postfach,
                       Einstellungen einstellungen)
    : dienst_(std::make_unique<Dienst>(std::move(uebergang), std::move(postfach))),
      einstellungen_(std::move(einstellungen)),
      zweifel_(einstellungen_.unsichtbar),
      abo_(std::make_unique<base::Sperre<Abo>>()) {}

EwsBackend::~EwsBackend() = default;

// The server decides for shared mailboxes: what it refuses there shows when it is tried.
Capabilities EwsBackend::capabilities() const {
  return {.mail = true,
          .calendar = true,
          .contacts = true,
          .tasks = true,
          .notes = true,
          .push = PushKind::LongPoll,
          .writable = true,
          .rules = true,
          .ordner_anlegen = true,
          .ablage_anlegen = true,
          .abwesenheit = true,
          .einladungen = true};
}

}  // namespace tamrek_ews
