#include "search/queue.h"

#include <algorithm>
#include <iterator>

#include "base/result.h"
#include "core/texte.h"
#include "search/vektorindex.h"
#include "store/einbettung.h"
#include "store/einige.h"
#include "store/nachrichten_lesen.h"
#include "store/postausgang.h"

namespace tamrek_search::queue {

using tamrek_store::Store;

Ladung rechnen(Embedder& embedder, std::vector<tamrek_store::EinbettAuftrag> auftraege) {
  Ladung ladung{std::move(auftraege), {}};
  if (ladung.texte.empty()) return ladung;
  std::vector<std::string> texte;
  texte.reserve(ladung.texte.size());
  for (const auto& eintrag : ladung.texte) texte.push_back(eintrag.text);
  auto vektoren = embedder.embed(texte);
  if (vektoren && vektoren->size() != texte.size())
    vektoren =
        std::unexpected(EmbedError::unreachable("Modell lieferte " + std::to_string(vektoren->size()) +
                                                " Vektoren für " + std::to_string(texte.size()) + " Texte"));
  if (vektoren) {
    std::ranges::move(*vektoren, std::back_inserter(ladung.vektoren));
  } else if (vektoren.error().any_text() || texte.size() == 1) {
    ladung.vektoren.assign(texte.size(), std::unexpected(vektoren.error()));
  } else {
    const auto mitte = ladung.texte.begin() + static_cast<ptrdiff_t>(texte.size() / 2);
    for (auto& teil : {std::pair(ladung.texte.begin(), mitte), std::pair(mitte, ladung.texte.end())})
      std::ranges::move(rechnen(embedder, {teil.first, teil.second}).vektoren,
                        std::back_inserter(ladung.vektoren));
  }
  return ladung;
}

base::Result<QueueReport, QueueError> ablegen(Store& store, Vektorindex& vektoren, const Ladung& ladung,
                                              const Pruefer& wenn_gueltig) {
  QueueReport report;
  // While the model worked, the message may have gone or changed; and again while its vector is entered.
  std::vector<size_t> wartende;
  for (size_t i = 0; i < ladung.texte.size(); ++i)
    if (TRY(embed_wartet(store, ladung.texte[i].key, ladung.texte[i].text))) wartende.push_back(i);
  std::vector<Result<void>> abgelegt(ladung.texte.size());
  bool gueltig = false;
  wenn_gueltig([&] {
    gueltig = true;
    for (const size_t i : wartende)
      if (ladung.vektoren[i]) abgelegt[i] = vektoren.ablegen(ladung.texte[i].key, *ladung.vektoren[i]);
  });
  if (!gueltig) wartende.clear();
  const auto abschliessen = [&](size_t i) -> tamrek_store::Result<void> {
    const auto& [key, account, text] = ladung.texte[i];
    const auto& vektor = ladung.vektoren[i];
    if (!TRY(embed_wartet(store, key, text))) {
      if (!TRY(absender_von(store, account, std::string_view(key).substr(account.size() + 1))))
        vektoren.entfernen(key);
    } else if (!vektor) {
      const bool wiederholen = vektor.error().any_text();
      const uint32_t versuche = TRY(embed_failed(store, key, vektor.error().text()));
      ++(wiederholen && versuche < tamrek_store::haengt_ab ? report.deferred : report.given_up);
    } else if (!abgelegt[i]) {
      TRY(embed_failed(store, key, abgelegt[i].error().text()));
      ++report.given_up;
    } else {
      TRY(embed_done(store, key));
      ++report.embedded;
    }
    return {};
  };
  // One by one, each would have to wait for its turn beside a first sync, and keep that waiting.
  TRY(tamrek_store::nach_und_nach(store, wartende.size(),
                                  [&](size_t i) { return abschliessen(wartende[i]); }));
  // Only many at once: a search by meaning would wait for the disk meanwhile. The rest is
  // saved when the queue is empty.
  if (report.embedded > 0) vektoren.sichern(/*force=*/false);
  report.backlog = TRY(embed_backlog(store));
  return report;
}

base::Result<uint64_t, QueueError> nachtragen(Store& store, const Vektorindex& vektoren,
                                              std::string_view account, int64_t now,
                                              const std::set<std::string>& ordner_auslassen) {
  // Nearly all mails have their vector, and this runs at every start: so it looks at the others only.
  std::vector<std::string> ohne_vektor;
  TRY(jede_kennung(store, account, [&](std::string_view id) {
    if (!vektoren.hat(tamrek_core::doc_key(account, id))) ohne_vektor.emplace_back(id);
  }));
  std::vector<std::pair<int64_t, std::string>> nach_alter;
  for (const auto& kopf : TRY(koepfe(store, account, ohne_vektor))) {
    const std::string key = tamrek_core::doc_key(account, kopf.id);
    // A text that used up its tries does not count as queued: an hour without the model would otherwise keep
    // it from ever getting a vector.
    if (tamrek_core::automatische_nachricht(kopf.subject))
      TRY(embed_done(store, key));
    else if (!ordner_auslassen.contains(kopf.folder) && !TRY(embed_queued(store, key)))
      nach_alter.emplace_back(-kopf.received_at, kopf.id);
  }
  std::ranges::sort(nach_alter);
  TRY(tamrek_store::nach_und_nach(store, nach_alter.size(), [&](size_t i) {
    return enqueue_embedding(store, tamrek_core::doc_key(account, nach_alter[i].second), account, now);
  }));
  return nach_alter.size();
}

}  // namespace tamrek_search::queue
