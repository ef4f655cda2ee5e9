#include <algorithm>
#include <atomic>

#include "app/dto/mail.h"
#include "app/kennung.h"
#include "app/konto.h"
#include "app/leser/aenderungen.h"
#include "app/leser/senden.h"
#include "app/mime.h"
#include "base/try.h"
#include "core/auftrag.h"
#include "core/mimekopf.h"
#include "core/namen.h"
#include "store/assistent.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/umzug.h"

// Edits of mail, which show here at once and wait in the outbox for the provider, and the outbox itself.
namespace tamrek_app {

using tamrek_core::Auftragsart;
using tamrek_core::FolderRole;
using tamrek_core::Mutation;
using tamrek_store::Store;

namespace {

std::string neue_marke(std::string_view art, int64_t now) {
  static std::atomic<uint64_t> zaehler = 0;
  return auftragsmarke(art, now, zaehler);
}

// Changes the stored message with `setzen` and queues the job that tells the provider; answers the job's
// mark. Both happen or neither: a change that was never queued would stay here alone for good. The message
// may have been filed since a window showed it, or while an answer to it was being written, and has another
// id then. It is looked up in the same transaction, for the outbox may just be noting a new one.
template <class M, class F>
Result<std::string> einreihen(Store& store, const std::string& marke, const std::string& account, M aenderung,
                              int64_t now, F&& setzen, std::string_view nach = "") {
  // A window may still show mail of a mailbox that was removed. Nobody would ever carry the job out.
  if (!TRY(account_da(store, account)))
    return std::unexpected(ApiError::ungueltig(account + " ist hier nicht mehr verbunden."));
  if (!TRY(war_nachricht(store, account, aenderung.id)))
    return std::unexpected(ApiError::not_found(aenderung.id));
  TRY(store.gebuendelt([&]() -> tamrek_store::Result<void> {
    aenderung.id = TRY(heutige_kennung(store, account, aenderung.id));
    auto auftrag = tamrek_store::NeuerAuftrag::aus(marke, account, aenderung, now);
    auftrag.nach = nach;
    TRY(enqueue(store, auftrag));  // first: it notes what the message is like
    return setzen(auftrag);
  }));
  return marke;
}

// Gives the message the new value, here with `setzen` and at the provider with the edit.
template <class M, class F>
Result<void> vermerken(Store& store, const Kontowahl& konto, const std::string& marke, M aenderung,
                       int64_t now, F&& setzen, std::string_view nach = "") {
  const std::string account = TRY(heutiges_konto(store, konto));
  if (account.empty()) return {};
  TRY(einreihen(store, marke, account, std::move(aenderung), now, setzen, nach));
  return {};
}

Result<std::string> umziehen(Store& store, std::string_view art, const std::string& account,
                             std::string_view id, const std::string& ziel, int64_t now) {
  return einreihen(store, neue_marke(art, now), account, tamrek_core::Move{std::string(id), ziel}, now,
                   [&](const auto& auftrag) { return umzug_zeigen(store, auftrag.client_token); });
}

// "" when the account has none.
Result<std::string> ordner_mit_rolle(Store& store, std::string_view account, FolderRole rolle) {
  for (tamrek_core::Folder& ordner : TRY(mail_folders(store, account)))
    if (ordner.role == rolle) return std::move(ordner.id);
  return "";
}

struct Beschreibung {
  std::string titel, an, text;
};

// `papierkorb`: of the account, "" when it has none.
Beschreibung beschreiben(const tamrek_store::OffenerAuftrag& auftrag, std::string_view papierkorb) {
  using enum Auftragsart;
  if (!auftrag.art) return {"(unlesbarer Auftrag)", "", auftrag.betreff};
  const auto feld = [&](std::string_view name) { return mime::kopf_feld(auftrag.anfang, name); };
  switch (*auftrag.art) {
    case Send:
      return {feld("Subject").value_or("(ohne Betreff)"),
              empfaengerzeile(tamrek_core::mime_personen_aus(feld("To").value_or(""))),
              mime::rumpf_text(auftrag.anfang)};
    case SaveDraft:
      return {"Entwurf ablegen", "", feld("Subject").value_or("")};
    case MarkRead:
      return {"Gelesen-Markierung", "", auftrag.betreff};
    case Flag:
      return {"Merker setzen", "", auftrag.betreff};
    case MarkAnswered:
      return {"Antwortvermerk", "", auftrag.betreff};
    case SetCategories:
      return {"Kategorien setzen", "", auftrag.betreff};
    case Move:
      if (auftrag.ziel != papierkorb) return {"Nachricht verschieben", "", auftrag.betreff};
      break;
    case Delete:
      break;
    case DropDraft:
    case TakeBack:
      return {"Früheren Entwurf entfernen", "", auftrag.betreff};
  }
  return {"Nachricht löschen", "", auftrag.betreff};
}

}  // namespace

Result<void> gelesen_setzen(Store& store, const Kontowahl& konto, std::string_view id, bool read,
                            int64_t now) {
  return vermerken(
      store, konto, neue_marke("lese", now), tamrek_core::MarkRead{std::string(id), read}, now,
      [&](const auto& auftrag) { return set_read(store, auftrag.account, auftrag.nachricht, read); });
}

Result<void> markiert_setzen(Store& store, const Kontowahl& konto, std::string_view id, bool flagged,
                             int64_t now) {
  return vermerken(
      store, konto, neue_marke("stern", now), tamrek_core::Flag{std::string(id), flagged}, now,
      [&](const auto& auftrag) { return set_flagged(store, auftrag.account, auftrag.nachricht, flagged); });
}

Result<void> antwort_setzen(Store& store, const Kontowahl& konto, std::string_view id,
                            tamrek_core::Antwort antwort, int64_t now, std::string_view brief) {
  return vermerken(
      store, konto, neue_marke("antwort", now), tamrek_core::MarkAnswered{std::string(id), antwort}, now,
      [&](const auto& auftrag) -> tamrek_store::Result<void> {
        // A prepared answer that is still offered would be sent a second time.
        if (antwort != tamrek_core::Antwort::weitergeleitet)
          TRY(assist_weglegen(store, auftrag.client_token, entwurf_art));
        return set_antwort(store, auftrag.account, auftrag.nachricht, antwort);
      },
      brief);
}

Result<void> kategorien_setzen(Store& store, const Kontowahl& konto, std::string_view id,
                               const std::vector<std::string>& namen, int64_t now,
                               const std::optional<std::vector<std::string>>& vorher) {
  tamrek_core::SetCategories aenderung{std::string(id), namen, vorher};
  if (!vorher) {
    const std::string account = TRY(heutiges_konto(store, konto));
    aenderung.vorher = TRY(kategorien_von(store, account, TRY(heutige_kennung(store, account, id))));
  }
  return vermerken(store, konto, neue_marke("etikett", now), aenderung, now,
                   [&](const auto& auftrag) -> tamrek_store::Result<void> {
                     const auto hier = TRY(kategorien_von(store, auftrag.account, auftrag.nachricht));
                     return set_kategorien(store, auftrag.account, auftrag.nachricht, aenderung.auf(hier));
                   });
}

Result<std::string> verschieben(Store& store, const Kontowahl& konto, std::string_view id,
                                std::string_view ziel, int64_t now) {
  const std::string account = TRY(heutiges_konto(store, konto));
  if (account.empty()) return "";
  const auto ordner = TRY(mail_folders(store, account));
  if (std::ranges::find(ordner, ziel, &tamrek_core::Folder::id) == ordner.end())
    return std::unexpected(ApiError::ungueltig("Diesen Ordner gibt es in diesem Postfach nicht."));
  return umziehen(store, "ruecke", account, id, std::string(ziel), now);
}

Result<std::string> loeschen(Store& store, const Kontowahl& konto, std::string_view id, int64_t now) {
  const std::string account = TRY(heutiges_konto(store, konto));
  if (account.empty()) return "";
  if (const std::string papierkorb = TRY(ordner_mit_rolle(store, account, FolderRole::trash));
      !papierkorb.empty())
    return umziehen(store, "weg", account, id, papierkorb, now);
  TRY(einreihen(store, neue_marke("weg", now), account, tamrek_core::Delete{std::string(id)}, now,
                [&](const auto& auftrag) { return umzug_zeigen(store, auftrag.client_token); }));
  return "";  // nothing to undo
}

// ---- the outbox

Result<std::vector<PostausgangDto>> postausgang(Store& store) {
  std::vector<PostausgangDto> liste;
  for (const std::string& konto : TRY(accounts(store))) {
    const std::string papierkorb = TRY(ordner_mit_rolle(store, konto, FolderRole::trash));
    for (auto& auftrag : TRY(outbox_offen(store, konto))) {
      if (auftrag.still) continue;
      Beschreibung inhalt = beschreiben(auftrag, papierkorb);
      liste.push_back({.marke = std::move(auftrag.client_token),
                       .konto = konto,
                       .text = std::move(inhalt.text),
                       .betreff = std::move(inhalt.titel),
                       .an = std::move(inhalt.an),
                       .versuche = auftrag.attempts,
                       .fehler = std::move(auftrag.last_error),
                       .haengt = auftrag.attempts >= tamrek_store::haengt_ab,
                       .nachricht = std::move(auftrag.nachricht),
                       .eingereihtMs = auftrag.created_at,
                       .vielleichtGesendet = auftrag.abgelegt});
    }
  }
  std::ranges::stable_sort(liste, {}, &PostausgangDto::eingereihtMs);
  return liste;
}

Result<void> postausgang_erneut(Store& store, std::string_view marke, bool auch_angehalten) {
  return outbox_zuruecksetzen(store, marke, auch_angehalten);
}

Result<void> postausgang_verwerfen(Store& store, std::string_view marke) {
  if (TRY(outbox_verwerfen_falls_offen(store, marke))) return {};
  const auto stand = TRY(outbox_stand_von(store, marke));
  if (stand && !stand->erledigt)  // a mail would go out that the user believes discarded
    return std::unexpected(ApiError::ungueltig("Der Auftrag wird gerade ausgeführt."));
  return {};
}
Result<std::optional<tamrek_store::AuftragStand>> auftrag_stand(Store& store, std::string_view marke) {
  auto stand = TRY(outbox_stand_von(store, marke));
  return stand && stand->verworfen ? std::nullopt : std::move(stand);
}
Result<bool> auftrag_verwerfen_falls_offen(Store& store, std::string_view marke, bool auch_gesendet) {
  return TRY(outbox_verwerfen_falls_offen(store, marke, auch_gesendet));
}

}  // namespace tamrek_app
