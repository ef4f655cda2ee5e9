#include <algorithm>
#include <atomic>
#include <map>

#include "app/dto/mail.h"
#include "app/kennung.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/mime.h"
#include "base/try.h"
#include "core/auftrag.h"

// Edits of mail, which show here at once and wait in the outbox for the provider, and the outbox itself.
namespace tamrek_app {

using tamrek_core::Mutation;
using tamrek_store::Store;

namespace {

// Changes the stored message with `setzen` and queues the job that tells the provider; answers the job's
// mark. Both happen or neither: a change that was never queued would stay here alone for good.
template <class F>
ApiResult<std::string> einreihen(Store& store, std::string_view art, const std::string& account,
                                 const Mutation& aenderung, int64_t now, F&& setzen,
                                 std::string_view betreff = {}) {
  static std::atomic<uint64_t> zaehler = 0;
  std::string marke = auftragsmarke(art, now, zaehler);
  std::string auftrag = mutation_json(aenderung);
  if (!betreff.empty()) {  // for the outbox alone; whoever carries out the job reads past it
    auftrag.resize(auftrag.size() - 2);
    auftrag += ",\"betreff\":";
    base::write_json_text(auftrag, betreff);
    auftrag += "}}";
  }
  TRY(store.gebuendelt([&]() -> tamrek_store::Result<void> {
    TRY(setzen(account));
    TRY(store.enqueue(marke, account, auftrag, now));
    return {};
  }));
  return marke;
}

std::string betreff_von(Store& store, std::string_view account, std::string_view id) {
  const auto zeile = store.message_row(account, id);
  return zeile && *zeile ? (*zeile)->subject : "";
}

// Gives the message the new value, here with `setzen` and at the provider with the edit. It may have been
// filed since a window showed it, or while an answer to it was being written, and has another id then.
template <class M, class F, class T>
ApiResult<void> vermerken(Leser& leser, const Kontowahl& konto, std::string_view art, M aenderung,
                          int64_t now, F setzen, const T& wert) {
  const std::string account = konto_oder_verbundenes(konto, TRY(leser.sicht()).account);
  if (account.empty()) return {};
  Store& store = leser.store();
  aenderung.id = TRY(store.heutige_kennung(account, aenderung.id));
  TRY(einreihen(store, art, account, aenderung, now,
                [&](const std::string& dieses) { return (store.*setzen)(dieses, aenderung.id, wert); }));
  return {};
}

ApiResult<std::string> wegnehmen(Store& store, std::string_view art, const std::string& account,
                                 std::string_view id, const Mutation& aenderung, int64_t now) {
  return einreihen(
      store, art, account, aenderung, now,
      [&](const std::string& konto) -> tamrek_store::Result<void> {
        if (std::holds_alternative<tamrek_core::Move>(aenderung)) TRY(store.antwort_aufheben(konto, id));
        return store.delete_message(konto, id);
      },
      betreff_von(store, account, id));
}

struct Beschreibung {
  std::string titel, an, text;
  std::string nachricht{};  // id of the one that an edit is about
};

// The subject of the message that a job is about: the job's own note of it when the message has left.
std::string betreff_zu(Store& store, std::string_view account, const Mutation& aenderung,
                       std::string_view auftrag) {
  if (const auto* entwurf = std::get_if<tamrek_core::SaveDraft>(&aenderung))
    return mime::kopf_feld(entwurf->raw_mime, "Subject").value_or("");
  const auto json = base::Json::parse(auftrag);
  if (json && json->is_object() && json->size() == 1)
    if (const std::string* notiert = json->members().front().second["betreff"].text()) return *notiert;
  const auto* id = tamrek_core::betrifft(aenderung);
  return id ? betreff_von(store, account, *id) : "";
}

Beschreibung beschreiben(Store& store, std::string_view account, std::string auftrag) {
  // Of a message with large attachments only the beginning is here, which has all that is shown. It is closed
  // after its last whole line.
  if (auftrag.size() >= Store::anfang) {
    auftrag.resize(std::min(auftrag.rfind("\\r\\n"), auftrag.size()));
    auftrag += "\"}}";
  }
  const auto aenderung = tamrek_core::mutation_from_json(auftrag);
  if (!aenderung) return {"(unlesbarer Auftrag)"};
  if (const auto* sendung = std::get_if<tamrek_core::Send>(&*aenderung))
    return {mime::kopf_feld(sendung->raw_mime, "Subject").value_or("(ohne Betreff)"),
            mime::kopf_feld(sendung->raw_mime, "To").value_or(""), mime::rumpf_text(sendung->raw_mime)};
  constexpr std::string_view titel[] = {
      "Gelesen-Markierung", "Merker setzen",         "Antwortvermerk",
      "Kategorien setzen",  "Nachricht verschieben", "Nachricht löschen",
      "Entwurf ablegen",    "Nachricht senden",      "Früheren Entwurf entfernen"};
  const auto* id = tamrek_core::betrifft(*aenderung);
  return {std::string(titel[aenderung->index()]), "", betreff_zu(store, account, *aenderung, auftrag),
          id ? *id : ""};
}

}  // namespace

ApiResult<void> Leser::gelesen_setzen(const Kontowahl& konto, std::string_view id, bool read, int64_t now) {
  return vermerken(*this, konto, "lese", tamrek_core::MarkRead{std::string(id), read}, now, &Store::set_read,
                   read);
}

ApiResult<void> Leser::markiert_setzen(const Kontowahl& konto, std::string_view id, bool flagged,
                                       int64_t now) {
  return vermerken(*this, konto, "stern", tamrek_core::Flag{std::string(id), flagged}, now,
                   &Store::set_flagged, flagged);
}

ApiResult<void> Leser::antwort_setzen(const Kontowahl& konto, std::string_view id,
                                      tamrek_core::Antwort antwort, int64_t now) {
  return vermerken(*this, konto, "antwort", tamrek_core::MarkAnswered{std::string(id), antwort}, now,
                   &Store::set_antwort, antwort);
}

ApiResult<void> Leser::kategorien_setzen(const Kontowahl& konto, std::string_view id,
                                         const std::vector<std::string>& namen, int64_t now) {
  return vermerken(*this, konto, "etikett", tamrek_core::SetCategories{std::string(id), namen}, now,
                   &Store::set_kategorien, namen);
}

ApiResult<std::string> Leser::verschieben(const Kontowahl& konto, std::string_view id, std::string_view ziel,
                                          int64_t now) {
  const std::string account = konto_oder_verbundenes(konto, TRY(sicht()).account);
  if (account.empty()) return "";
  const auto heute = TRY(store_.heutige_kennung(account, id));
  return wegnehmen(store_, "ruecke", account, heute, tamrek_core::Move{heute, std::string(ziel)}, now);
}

ApiResult<std::string> Leser::loeschen(const Kontowahl& konto, std::string_view id, int64_t now) {
  const std::string account = konto_oder_verbundenes(konto, TRY(sicht()).account);
  if (account.empty()) return "";
  const auto heute = TRY(store_.heutige_kennung(account, id));
  const auto ordner = TRY(store_.folders(account));
  const auto papierkorb =
      std::ranges::find(ordner, tamrek_core::FolderRole::trash, &tamrek_core::Folder::role);
  if (papierkorb != ordner.end())
    return wegnehmen(store_, "weg", account, heute, tamrek_core::Move{heute, papierkorb->id}, now);
  TRY(wegnehmen(store_, "weg", account, heute, tamrek_core::Delete{heute}, now));
  return "";  // nothing to undo
}

// ---- the outbox

ApiResult<std::vector<PostausgangDto>> Leser::postausgang() {
  std::vector<PostausgangDto> liste;
  std::map<std::string, std::string> betreffe;  // of messages that several edits are about, by their ids
  std::vector<std::string> nachrichten;
  for (const std::string& konto : TRY(store_.accounts()))
    for (auto& auftrag : TRY(store_.outbox_offen(konto))) {
      // Nobody needs to hear of it unless it fails.
      if (auftrag.client_token.starts_with("ersetzt-") && !auftrag.attempts) continue;
      Beschreibung inhalt = beschreiben(store_, konto, std::move(auftrag.payload));
      if (auftrag.client_token.starts_with("weg-")) inhalt.titel = "Nachricht löschen";  // into the trash
      if (!inhalt.text.empty()) betreffe.emplace(inhalt.nachricht, inhalt.text);
      nachrichten.push_back(std::move(inhalt.nachricht));
      liste.push_back({.marke = std::move(auftrag.client_token),
                       .konto = konto,
                       .text = std::move(inhalt.text),
                       .betreff = std::move(inhalt.titel),
                       .an = std::move(inhalt.an),
                       .versuche = auftrag.attempts,
                       .fehler = std::move(auftrag.last_error),
                       .haengt = auftrag.attempts >= Store::haengt_ab,
                       .eingereihtMs = auftrag.created_at});
    }
  // Of a message that has left, only the job that took it away knows the subject.
  for (size_t i = 0; i < liste.size(); ++i)
    if (liste[i].text.empty() && !nachrichten[i].empty()) liste[i].text = betreffe[nachrichten[i]];
  std::ranges::stable_sort(liste, {}, &PostausgangDto::eingereihtMs);
  return liste;
}

ApiResult<void> Leser::postausgang_erneut(std::string_view marke) {
  return store_.outbox_zuruecksetzen(marke);
}
ApiResult<std::optional<Betroffene>> Leser::postausgang_verwerfen(std::string_view marke) {
  std::optional<Betroffene> betroffen;
  for (const std::string& konto : TRY(store_.accounts()))
    for (const auto& auftrag : TRY(store_.outbox_offen(konto))) {
      if (auftrag.client_token != marke) continue;
      if (const auto mutation = tamrek_core::mutation_from_json(auftrag.payload))
        if (const auto* id = tamrek_core::betrifft(*mutation)) betroffen = {konto, *id};
    }
  if (!TRY(store_.outbox_verwerfen_falls_offen(marke))) {
    const auto stand = TRY(store_.outbox_stand_von(marke));
    if (stand && !stand->erledigt)  // a mail would go out that the user believes discarded
      return std::unexpected(ApiError::ungueltig("Der Auftrag wird gerade ausgeführt."));
    TRY(store_.outbox_verwerfen(marke));
  } else if (auto entwurf = TRY(store_.ersatz_aufheben(marke))) {
    betroffen = {std::move(entwurf->account), std::move(entwurf->id)};
  }
  return betroffen;
}
ApiResult<std::optional<tamrek_store::AuftragStand>> Leser::auftrag_stand(std::string_view marke) {
  return TRY(store_.outbox_stand_von(marke));
}
ApiResult<bool> Leser::auftrag_verwerfen_falls_offen(std::string_view marke) {
  return TRY(store_.outbox_verwerfen_falls_offen(marke));
}

}  // namespace tamrek_app
