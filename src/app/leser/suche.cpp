#include <algorithm>

#include "app/konto.h"
#include "app/leser/dto.h"
#include "app/leser/suche.h"
#include "base/unicode.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/suche.h"

// The search for mail, and for the user's reply to a message.
namespace tamrek_app {

using tamrek_core::Folder;
using tamrek_core::FolderRole;
using tamrek_store::Store;

Result<SuchergebnisDto> suche(Store& store, Suchauftrag auftrag) {
  const std::string wort = base::lower_ascii(base::trim(auftrag.weite));
  SuchergebnisDto ergebnis;
  ergebnis.bereich = wort == "ordner" || wort == "alles" ? wort : "postfach";

  std::string &account = auftrag.filter.account, &folder = auftrag.filter.folder;
  account = folder = "";  // all of them
  if (ergebnis.bereich != "alles") {
    account = konto_oder_verbundenes(auftrag.konto, TRY(hauptkonto(store)).value_or(""));
    if (ergebnis.bereich == "ordner") {
      folder = base::trim(auftrag.ordner ? *auftrag.ordner : "");
      if (account.empty() || folder.empty())
        return std::unexpected(ApiError::ablage("Für die Suche im Ordner muss einer gewählt sein."));
    } else if (account.empty()) {
      return std::unexpected(ApiError::ablage(
          "Es ist kein Postfach verbunden — im Bereich „alles“ lässt sich trotzdem suchen."));
    }
  }
  auto funde =
      TRY(volltext_suchen(store, auftrag.anfrage, auftrag.filter, auftrag.grenze, auftrag.nach_datum));
  ergebnis.treffer = je(std::move(funde.treffer), treffer_dto);
  ergebnis.gesamt = funde.gesamt;
  ergebnis.aufbauOffen = TRY(volltext_offen(store));
  return ergebnis;
}

namespace {

// Why a reply may be missing here: tells what the local store has of the folder for sent mail.
std::string antwort_hinweis(const Folder* gesendet, uint32_t lokal, bool gefunden, bool ohne_faden) {
  if (!gesendet) {
    if (gefunden) return "";
    return "Die Antwort liegt nicht im lokalen Bestand. Ein Ordner „Gesendet“ ist in diesem Postfach nicht "
           "bekannt — solange er fehlt, kann die Antwort hier gar nicht liegen.";
  }
  const std::string ordner = "„" + gesendet->name + "“";
  const uint32_t gesamt = std::max(gesendet->total, lokal);  // what was just sent isn't counted there yet
  const std::string anzahl =
      std::to_string(lokal) + (gesendet->total ? " von " + std::to_string(gesamt) : "") + " Nachrichten";
  if (gefunden) {
    if (gesendet->total <= lokal) return "";
    return "Der Ordner " + ordner + " ist nur zum Teil abgeglichen (" + anzahl +
           ") — weitere Antworten können hier fehlen.";
  }
  std::string hinweis =
      lokal > 0 ? "Im lokalen Bestand steht keine Antwort in diesem Gesprächsfaden. Der Ordner " + ordner +
                      " hat " + anzahl + " hier — wurde von einem anderen Gerät geantwortet, fehlt sie noch."
                : "Die Antwort liegt nicht im lokalen Bestand; der Ordner " + ordner +
                      " ist nicht abgeglichen (" + anzahl + ").";
  if (ohne_faden)
    hinweis +=
        " Zu dieser Nachricht hat der Anbieter keinen Gesprächsfaden geliefert — sie steht in der Ablage für "
        "sich allein.";
  return hinweis;
}

}  // namespace

Result<AntwortSucheDto> antwort_suchen(Store& store, const Kontowahl& konto, std::string_view id) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  const auto nachricht = TRY(gezeigte_nachricht(store, account, id));
  if (!nachricht) return std::unexpected(ApiError::not_found(std::string(id)));
  const auto folders = TRY(mail_folders(store, account));
  const auto zaehler = TRY(ordner_zaehler(store, account));

  AntwortSucheDto ergebnis;
  for (auto& zeile : TRY(faden_leicht(store, account, nachricht->thread, 200))) {
    if (zeile.id == nachricht->id || zeile.received_at < nachricht->received_at) continue;
    const auto folder = std::ranges::find(folders, zeile.folder, &Folder::id);
    const FolderRole role = folder == folders.end() ? FolderRole::other : folder->role;
    // In the folder for sent mail a message is the user's whatever address it was sent from.
    const bool gesendet = role == FolderRole::sent;
    if (role == FolderRole::drafts) continue;
    if (!gesendet && !base::equal_ignoring_ascii_case(zeile.from_email, account)) continue;
    ergebnis.treffer.push_back({
        .id = std::move(zeile.id),
        .folder = std::move(zeile.folder),
        .folderName = folder == folders.end() ? "" : folder->name,
        .subject = std::move(zeile.subject),
        .an = std::move(zeile.empfaenger),
        .receivedAt = zeile.received_at,
        .woher = gesendet ? "gesendet" : "eigen",
    });
  }
  std::ranges::stable_sort(ergebnis.treffer, std::ranges::greater(), &AntwortTrefferDto::receivedAt);

  const auto gesendet = std::ranges::find(folders, FolderRole::sent, &Folder::role);
  const bool bekannt = gesendet != folders.end();
  const auto hier = bekannt ? zaehler.find(gesendet->id) : zaehler.end();
  ergebnis.hinweis =
      antwort_hinweis(bekannt ? &*gesendet : nullptr, hier == zaehler.end() ? 0 : hier->second.gesamt,
                      !ergebnis.treffer.empty(), nachricht->thread == nachricht->id);
  return ergebnis;
}

}  // namespace tamrek_app
