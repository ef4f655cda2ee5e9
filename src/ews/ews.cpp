#include "ews/ews.h"

#include "base/try.h"
#include "core/probezeit.h"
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

Result<std::vector<ItemId>> EwsBackend::vorhandene(const std::vector<ItemId>& ids) {
  constexpr size_t zugleich = 200;
  std::vector<ItemId> alle;
  TRY(in_stapeln(ids, zugleich, [&](std::span<const ItemId> teil) -> Result<void> {
    for (const Posten& posten : TRY(dienst_->posten("Einträge nachsehen", teil, item_form({}))).posten)
      if (!posten.weg()) alle.push_back(posten.id);
    return {};
  }));
  return alle;
}

Result<std::vector<Fundort>> EwsBackend::wiederfinden(const Wiederkennung& wiederkennung,
                                                      const std::vector<CollectionId>& ordner) {
  const Feld feld = wiederkennung.starts_with('<') ? Feld("message:InternetMessageId") : Feld(suchschluessel);
  return dienst_->suchen("Eintrag suchen", feld, wiederkennung, ordner);
}

Result<Stapel> EwsBackend::eintrag(std::string_view kontext, const ItemId& id, std::string_view art,
                                   const xml::Stueck& form) {
  Stapel gelesen = TRY(dienst_->posten(kontext, {&id, 1}, form));
  Posten& posten = gelesen.posten.front();
  if (!posten.element) return gelesen;
  const FolderId ordner(posten.element->kind("ParentFolderId").attribut("Id"));
  if (posten.element->name() != art || (!ordner.empty() && !TRY(hat_ordner(ordner)))) posten = {id};
  return gelesen;
}

// Whoever got no answer saves again; neither the entry nor its invitations may go out a second time.
Result<ItemId> EwsBackend::anlegen(const Neuanlage& anlage, const Neues& neues, std::optional<Sammlung> art) {
  const auto id = TRY(zweifel_.einmal(
      anlage,
      [&]() -> Result<std::optional<ItemId>> {
        std::vector<xml::Stueck> ordner{neues.ordner};
        if (art)
          for (const Sammelordner& jeder : TRY(collections(*art)))
            ordner.push_back(dienst_->ordner(jeder.id, ""));
        const auto fund = TRY(dienst_->markiertes(neues.kontext, anlage.marke, ordner));
        return fund ? std::optional(fund->id) : std::nullopt;
      },
      [&] { return dienst_->erstellen(neues.kontext, neues.attribute, neues.ordner, neues.item); }));
  if (id) return *id;
  return std::unexpected(
      Error::protocol("Exchange hat " + std::string(neues.name) + " ohne Kennung bestaetigt."));
}

// A moved entry has another id. Nobody can move it a second time under the old one, and when the answer that
// tells the new one got lost, a listing tells where the entry is: there is nothing to bring to an end.
Result<Fundort> EwsBackend::umziehen(std::string_view kontext, const Fundort& hier, const CollectionId& ziel,
                                     std::string_view sonst, const Neuanlage& umzug) const {
  if (umzug.nur_beenden) return hier;
  TRY(zweifel_.weitermachen());
  if (auto neue = TRY(dienst_->verschieben(kontext, hier.id, dienst_->ordner(ziel, sonst))))
    return Fundort{std::move(*neue), ziel};
  return std::unexpected(Error::not_found(std::string(kontext) + ": ErrorItemNotFound"));
}

bool EwsBackend::erreichbar() {
  const Probezeit frist;
  const auto antwort =
      dienst_->verlangen("Verbindung prüfen",
                         xml::stueck("<m:GetFolder>{}<m:FolderIds>{}</m:FolderIds></m:GetFolder>",
                                     ordner_form({}), dienst_->bekannt("inbox")),
                         frist.token());
  return antwort || !antwort.error().error.unbeantwortet();
}

std::optional<int64_t> EwsBackend::serverzeit() const {
  return dienst_->uebergang().serverzeit();
}

}  // namespace tamrek_ews
