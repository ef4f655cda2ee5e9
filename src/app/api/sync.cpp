#include <algorithm>
#include <chrono>
#include <map>
#include <set>
#include <span>

#include "app/anbieter.h"
#include "app/api.h"
#include "app/dto/abgleich.h"
#include "app/einbetter.h"
#include "app/konto.h"
#include "base/leistung.h"
#include "base/try.h"
#include "core/texte.h"

namespace tamrek_app {

using tamrek_core::doc_key;
using tamrek_core::Folder;
using tamrek_core::FolderRole;
using tamrek_search::SearchIndex;
using tamrek_store::Store;
using tamrek_sync::Absprache;
using tamrek_sync::SyncEngine;
namespace queue = tamrek_search::queue;

namespace {

constexpr int64_t tag_ms = 86'400'000;
constexpr uint32_t texte_je_lauf = 64;      // that get their vector
constexpr uint32_t auftraege_je_lauf = 50;  // of the outbox

// Mail thrown away is kept out of search and embedding.
bool durchsuchbar(const Folder& ordner) {
  return ordner.role != FolderRole::trash && ordner.role != FolderRole::junk;
}

ApiResult<std::optional<int64_t>> grenze(Store& store, const std::string& konto, int64_t now) {
  const uint32_t tage = TRY(aufbewahrung(store, konto));
  return tage ? std::optional(now - tage * tag_ms) : std::nullopt;
}

// Brings the full-text index in line with the store; the caller commits.
ApiResult<void> index_nachziehen(Store& store, SearchIndex& index, const std::string& konto,
                                 const tamrek_sync::SyncReport& bericht, bool durchsuchbar,
                                 const std::function<void()>& nach_stueck = {}) {
  // A message may have been deleted and come back within one run, so what is gone goes first.
  for (const auto* weg : {&bericht.deleted_ids, &bericht.reported_ids})
    for (const std::string& id : *weg) TRY(index.remove(doc_key(konto, id)));
  const std::vector<std::string>& ids = bericht.upserted_ids;
  if (!durchsuchbar) {
    for (const std::string& id : ids) {
      TRY(index.remove(doc_key(konto, id)));
      TRY(store.embed_cancel(doc_key(konto, id)));
    }
    return {};
  }
  constexpr size_t stueck = 500;
  for (size_t i = 0; i < ids.size(); i += stueck) {
    const auto teil = std::span(ids).subspan(i, std::min(stueck, ids.size() - i));
    for (auto& zeile : TRY(store.indexzeilen(konto, {teil.begin(), teil.end()})))
      TRY(index.upsert({.key = doc_key(konto, zeile.id),
                        .account = konto,
                        .subject = std::move(zeile.subject),
                        .body = std::move(zeile.body_text),
                        .sender = std::move(zeile.sender),
                        .received_at = zeile.received_at}));
    if (nach_stueck) nach_stueck();
  }
  return {};
}

// For a provider that counts nothing itself: what is stored, and its estimate for folders never read.
ApiResult<void> ordner_zaehlen(SyncEngine& engine, std::vector<Folder>& ordner, std::optional<int64_t> seit) {
  struct Zahl {
    uint32_t gesamt = 0, ungelesen = 0;
  };
  std::map<std::string, Zahl> gezaehlt;
  for (const auto& mail : TRY(engine.store.messages_in_account(engine.account, 100'000))) {
    Zahl& zahl = gezaehlt[mail.folder];
    ++zahl.gesamt;
    zahl.ungelesen += !mail.is_read;
  }
  for (Folder& jeder : ordner) {
    if (const auto zahl = gezaehlt.find(jeder.id); zahl != gezaehlt.end()) {
      jeder.total = zahl->second.gesamt;
      jeder.unread = zahl->second.ungelesen;
    } else if (!TRY(engine.store.sync_state(engine.account, jeder.id))) {
      const auto anzahl = engine.backend->estimate(jeder.id, {.since = seit, .state = {}});
      jeder.total = static_cast<uint32_t>(std::min<uint64_t>(anzahl.value_or(0), UINT32_MAX));
    }
  }
  return {};
}

// The progress of one account, from the moment it is made.
class Verlauf {
public:
  Verlauf(const Api::Melder& melder, std::string praefix, const std::vector<Folder>& ordner, uint64_t bestand)
      : melder_(melder), praefix_(std::move(praefix)), ordner_(ordner.size()), anfangs_(bestand) {
    for (const Folder& jeder : ordner) erwartet_ += jeder.total;
  }

  void melden(const std::string& ordner, uint64_t fertig, uint64_t bestand) const {
    using namespace std::chrono;
    const int64_t dauer = duration_cast<milliseconds>(steady_clock::now() - beginn_).count();
    const uint64_t geholt = bestand > anfangs_ ? bestand - anfangs_ : 0;
    std::optional<int64_t> rest;
    // Earlier the estimate would only jump about.
    if (geholt >= 20 && dauer > 500 && erwartet_ > bestand)
      rest = static_cast<int64_t>(static_cast<double>(dauer) / static_cast<double>(geholt) *
                                  static_cast<double>(erwartet_ - bestand));
    melder_({.laeuft = true,
             .ordner = praefix_ + ordner,
             .ordnerFertig = fertig,
             .ordnerGesamt = ordner_,
             .geholt = bestand,
             .erwartet = erwartet_,
             .dauerMs = dauer,
             .restMs = rest});
  }

private:
  const Api::Melder& melder_;
  std::string praefix_;
  uint64_t ordner_, anfangs_, erwartet_ = 0;
  std::chrono::steady_clock::time_point beginn_ = std::chrono::steady_clock::now();
};

}  // namespace

ApiResult<void> Api::aus_dem_index(const std::string& konto, const std::vector<std::string>& nachrichten) {
  for (const std::string& id : nachrichten) TRY(index_.remove(doc_key(konto, id)));
  TRY(index_.commit());
  return {};
}

ApiResult<tamrek_search::QueueReport> Api::einbetten(Store& store) {
  // Until the model of this index is set up again, the texts wait instead of using up their tries.
  if (!einbetter_ && index_.vector_width() != tamrek_search::demo_breite)
    return tamrek_search::QueueReport{.backlog = TRY(store.embed_backlog())};
  return TRY(queue::run_once(store, index_, embedder(), texte_je_lauf));
}

ApiResult<SyncResultDto> Api::konto_abgleichen(SyncEngine& engine, const std::string& praefix,
                                               const Melder& fortschritt, int64_t now) {
  const std::string& konto = engine.account;
  Store& store = engine.store;
  std::optional<Absprache::Abruf> abruf(*engine.absprache);
  std::vector<Folder> ordner = TRY(vom_abgleich(engine.backend->folders()));
  const std::optional<int64_t> seit = TRY(grenze(store, konto, now));
  if (std::ranges::all_of(ordner, [](const Folder& jeder) { return jeder.total == 0; }))
    TRY(ordner_zaehlen(engine, ordner, seit));
  if (const auto recht = abruf->fuer(Absprache::ordnerliste)) TRY(store.set_folders(konto, ordner));
  abruf.reset();

  SyncResultDto ergebnis;
  const Verlauf verlauf(fortschritt, praefix, ordner, TRY(store.message_count(konto)));
  for (size_t i = 0; i < ordner.size(); ++i) {
    const auto melden = [&] {
      if (const auto bestand = store.message_count(konto)) verlauf.melden(ordner[i].name, i, *bestand);
    };
    melden();
    const bool suchbar = durchsuchbar(ordner[i]);
    const auto bericht = TRY(engine.sync_collection(ordner[i].id, seit, now, suchbar, melden));
    TRY(index_nachziehen(store, index_, konto, bericht, suchbar, melden));
    ergebnis.upserted += bericht.upserted;
    ergebnis.deleted += bericht.deleted;
  }
  verlauf.melden("", ordner.size(), TRY(store.message_count(konto)));

  if (seit) {
    const auto abgelaufen = TRY(store.delete_messages_older_than(konto, *seit));
    TRY(aus_dem_index(konto, abgelaufen));
    for (const std::string& id : abgelaufen) TRY(store.embed_cancel(doc_key(konto, id)));
    ergebnis.deleted += abgelaufen.size();
  }
  TRY(index_.commit());

  if (einbettungen_nachtragen_) {
    std::set<std::string> auslassen;
    for (const Folder& jeder : ordner)
      if (!durchsuchbar(jeder)) auslassen.insert(jeder.id);
    TRY(queue::autoantworten_austragen(store));
    ergebnis.restored = TRY(queue::nachtragen(store, index_, konto, 10'000, now, auslassen));
  }
  const auto eingebettet = TRY(einbetten(store));
  ergebnis.embedded = eingebettet.embedded;
  ergebnis.embedBacklog = eingebettet.backlog;
  ergebnis.versandt = TRY(engine.flush_outbox(auftraege_je_lauf, now)).sent;
  return ergebnis;
}

ApiResult<SyncResultDto> Api::sync_now(int64_t now) {
  return sync_now_mit_meldung([](const FortschrittDto&) {}, now);
}

ApiResult<SyncResultDto> Api::sync_now_mit_meldung(const Melder& fortschritt, int64_t now) {
  if (konto_id().empty()) return SyncResultDto{};
  SyncResultDto summe = TRY(konto_abgleichen(*haupt_, "", fortschritt, now));
  for (const Engine& engine : teilkonten_) {
    const auto teil = konto_abgleichen(*engine, engine->account + " · ", fortschritt, now);
    if (!teil) {
      if (!summe.teilFehler)
        summe.teilFehler = "Freigegebenes Postfach " + engine->account + ": " + teil.error().text();
      continue;
    }
    summe.upserted += teil->upserted;
    summe.deleted += teil->deleted;
    summe.embedded += teil->embedded;
    summe.embedBacklog += teil->embedBacklog;
    summe.restored += teil->restored;
    summe.versandt += teil->versandt;
  }
  einbettungen_nachtragen_ = false;
  einbettverbrauch_buchen(now);
  if (const auto gesichert = vektoren_sichern(); !gesichert)
    tamrek::leistung::fehler("Vektoren nicht sicherbar: " + gesichert.error().text());
  summe.haengtImPostausgang = TRY(store().outbox_stand(Store::haengt_ab)).offen;
  return summe;
}

ApiResult<uint64_t> Api::sync_ordner_von(const std::string& konto, const std::string& ordner, int64_t now) {
  SyncEngine* engine = konto.empty() ? nullptr : engine_von(konto);
  if (!engine) return 0;
  Store& store = engine->store;
  const auto alle = TRY(store.folders(konto));
  const auto gemeint = std::ranges::find(alle, ordner, &Folder::id);
  if (gemeint == alle.end()) return 0;  // the next full pass brings it

  const bool suchbar = durchsuchbar(*gemeint);
  const auto bericht = TRY(engine->sync_collection(ordner, TRY(grenze(store, konto, now)), now, suchbar));
  TRY(index_nachziehen(store, index_, konto, bericht, suchbar));
  if (!bericht.upserted_ids.empty()) TRY(index_.commit());
  TRY(einbetten(store));
  einbettverbrauch_buchen(now);
  return bericht.upserted;
}

}  // namespace tamrek_app
