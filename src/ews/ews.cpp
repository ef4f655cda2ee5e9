#include "ews/ews.h"

#include "base/try.h"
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

// Whoever got no answer saves again; neither the entry nor its invitations may go out a second time.
Result<ItemId> EwsBackend::anlegen(const Neuanlage& anlage, const Neues& neues) {
  const std::lock_guard allein(anlegen_);
  if (anlage.wiederholt) {
    const auto frueheres = TRY(zweifel_.suchen(
        anlage.marke, [&] { return dienst_->markiertes(neues.kontext, anlage.marke, {neues.ordner}); }));
    if (frueheres) return frueheres->id;
  }
  const auto id = TRY(zweifel_.merken(
      anlage.marke, dienst_->erstellen(neues.kontext, neues.attribute, neues.ordner, neues.item)));
  if (id) return *id;
  zweifel_.offen(anlage.marke);
  return std::unexpected(
      Error::protocol("Exchange hat " + std::string(neues.name) + " ohne Kennung bestaetigt."));
}

bool EwsBackend::erreichbar() {
  const auto antwort = dienst_->verlangen(
      "Verbindung prüfen", xml::stueck("<m:GetFolder>{}<m:FolderIds>{}</m:FolderIds></m:GetFolder>",
                                       ordner_form({}), dienst_->bekannt("inbox")));
  return antwort || !antwort.error().error.unbeantwortet();
}

std::optional<int64_t> EwsBackend::serverzeit() const {
  return dienst_->uebergang().serverzeit();
}

}  // namespace tamrek_ews
