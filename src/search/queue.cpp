#include "search/queue.h"

#include <algorithm>

#include "core/texte.h"

namespace tamrek_search::queue {
namespace {

using tamrek_store::Store;
constexpr size_t max_text = 2000;  // characters
constexpr uint32_t seite = 2000;
constexpr size_t portion = 200;
constexpr const char* geputzt = "embed_autoantwort_geputzt";

}  // namespace

QueueResult<QueueReport> run_once(Store& store, SearchIndex& index, Embedder& embedder, uint32_t limit) {
  return ablegen(store, index, TRY(rechnen(store, embedder, limit)));
}

QueueResult<Ladung> rechnen(Store& store, Embedder& embedder, uint32_t limit) {
  Ladung ladung{TRY(store.embed_pending(limit, Store::haengt_ab)), {}};
  if (ladung.texte.empty()) return ladung;
  std::vector<std::string> texte;
  texte.reserve(ladung.texte.size());
  for (const auto& eintrag : ladung.texte) texte.push_back(eintrag.text);
  ladung.vektoren = embedder.embed(texte);
  return ladung;
}

QueueResult<QueueReport> ablegen(Store& store, SearchIndex& index, const Ladung& ladung) {
  QueueReport report;
  const auto& [eintraege, vektoren] = ladung;
  // What went wrong with the whole batch, and whether trying again can help.
  std::string fehler;
  bool wiederholen = true;
  if (!vektoren) {
    fehler = vektoren.error().text();
    wiederholen = vektoren.error().art() == EmbedError::Art::Unreachable;
  } else if (vektoren->size() != eintraege.size()) {
    fehler = "Modell lieferte " + std::to_string(vektoren->size()) + " Vektoren für " +
             std::to_string(eintraege.size()) + " Texte";
  }

  for (size_t i = 0; i < eintraege.size(); ++i) {
    const std::string& key = eintraege[i].key;
    if (!fehler.empty()) {
      const uint32_t versuche = TRY(store.embed_failed(key, fehler));
      ++(wiederholen && versuche < Store::haengt_ab ? report.deferred : report.given_up);
    } else if (auto abgelegt = index.attach_embedding(key, (*vektoren)[i]); !abgelegt) {
      TRY(store.embed_failed(key, abgelegt.error().text()));
      ++report.given_up;
    } else {
      TRY(store.embed_done(key));
      ++report.embedded;
    }
  }
  if (report.embedded > 0) {
    TRY(index.sichern(false));
  }
  report.backlog = TRY(store.embed_backlog());
  return report;
}

QueueResult<uint64_t> nachtragen(Store& store, const SearchIndex& index, std::string_view account,
                                 uint32_t limit, int64_t now, const std::set<std::string>& ordner_auslassen) {
  std::vector<std::string> fehlend;
  for (const auto& zeile : TRY(store.liste_in_account(account, limit))) {
    const std::string key = tamrek_core::doc_key(account, zeile.id);
    if (tamrek_core::automatische_nachricht(zeile.subject)) {
      TRY(store.embed_cancel(key));
      continue;
    }
    // A text that used up its tries does not count as queued: an hour without the model would otherwise keep
    // it from ever getting a vector.
    if (!ordner_auslassen.contains(zeile.folder) && !index.hat_vektor(key) && !TRY(store.embed_queued(key)))
      fehlend.push_back(zeile.id);
  }
  // Whole texts are read for these only, and a few at a time: ten thousand mails may be a lot of text.
  uint64_t anzahl = 0;
  for (size_t ab = 0; ab < fehlend.size(); ab += portion) {
    const auto ende = fehlend.begin() + static_cast<ptrdiff_t>(std::min(ab + portion, fehlend.size()));
    for (const auto& zeile :
         TRY(store.indexzeilen(account, {fehlend.begin() + static_cast<ptrdiff_t>(ab), ende}))) {
      TRY(store.enqueue_embedding(tamrek_core::doc_key(account, zeile.id), account,
                                  tamrek_core::text_zum_einbetten(zeile.subject, zeile.body_text, max_text),
                                  now));
      ++anzahl;
    }
  }
  return anzahl;
}

QueueResult<uint64_t> autoantworten_austragen(Store& store) {
  if (TRY(store.meta(geputzt))) return 0;
  uint64_t anzahl = 0;
  for (std::string zuletzt;;) {
    const auto koepfe = TRY(store.embed_koepfe(zuletzt, seite));
    if (koepfe.empty()) break;
    for (const auto& kopf : koepfe)
      if (tamrek_core::automatische_nachricht(kopf.erste_zeile)) {
        TRY(store.embed_cancel(kopf.key));
        ++anzahl;
      }
    zuletzt = koepfe.back().key;
  }
  TRY(store.set_meta(geputzt, "1"));
  return anzahl;
}

}  // namespace tamrek_search::queue
