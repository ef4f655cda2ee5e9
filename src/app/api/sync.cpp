#include <algorithm>
#include <chrono>
#include <mutex>
#include <set>

#include "app/ablage.h"
#include "app/anbieter.h"
#include "app/api.h"
#include "app/dto/abgleich.h"
#include "app/einbetter.h"
#include "app/je_server.h"
#include "app/konto.h"
#include "app/postfach.h"
#include "base/leistung.h"
#include "base/portionen.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/texte.h"
#include "core/zeit.h"
#include "search/textpflege.h"
#include "search/vektorindex.h"
#include "store/einbettung.h"
#include "store/einige.h"
#include "store/kennungen.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/umzug.h"
#include "sync/aufnahme.h"
#include "sync/geduld.h"
#include "sync/ordnerwechsel.h"

namespace tamrek_app {

using tamrek_core::doc_key;
using tamrek_core::Folder;
using tamrek_core::Postfachart;
using tamrek_core::Postfachweg;
using tamrek_core::zeit::tag_ms;
using tamrek_store::Store;
using tamrek_sync::Absprache;
using tamrek_sync::durchsuchbar;
using tamrek_sync::SyncEngine;
namespace queue = tamrek_search::queue;

namespace {

constexpr uint32_t texte_je_lauf = 64;      // that get their vector
constexpr uint32_t auftraege_je_lauf = 50;  // of the outbox

constexpr int64_t uhr_geht_vor_ms = 600'000;
constexpr size_t genannte_ordner = 3;

constexpr size_t portion = 2000;  // of messages: others need the store and the kernel, too

// For a provider that counts nothing itself: what is stored, and its estimate for folders never read.
Result<void> ordner_zaehlen(SyncEngine& engine, std::vector<Folder>& ordner, std::optional<int64_t> seit) {
  const auto gezaehlt = TRY(ordner_zaehler(engine.store, engine.account));
  for (Folder& jeder : ordner) {
    if (const auto zahl = gezaehlt.find(jeder.id); zahl != gezaehlt.end()) {
      jeder.total = zahl->second.gesamt;
      jeder.unread = zahl->second.ungelesen;
    } else if (!TRY(sync_state(engine.store, engine.account, jeder.id))) {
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

// Who looks at the progress of a sync can follow one mailbox at a time: the others are shown after it.
class Anzeige {
public:
  explicit Anzeige(const Api::Melder& melder) : melder_(melder) {}

  Api::Melder fuer(size_t postfach) {
    return [this, postfach](const FortschrittDto& stand) {
      const std::lock_guard lock(mutex_);
      if (gezeigt_.value_or(postfach) != postfach) return;
      gezeigt_ = postfach;
      melder_(stand);
    };
  }
  void fertig(size_t postfach) {
    const std::lock_guard lock(mutex_);
    if (gezeigt_ == postfach) gezeigt_.reset();
  }

private:
  const Api::Melder& melder_;
  std::mutex mutex_;
  std::optional<size_t> gezeigt_;
};

// The sync of one mailbox. It has a connection to the store of its own, waits for the provider without the
// kernel and takes it only to change the index.
class Kontolauf {
public:
  Kontolauf(const Api::Zugriff& kern, SyncEngine& engine, int64_t now)
      : kern_(kern), engine_(engine), store_(engine.store), konto_(engine.account), now_(now) {}

  Result<SyncResultDto> laufen(const std::string& praefix, const Api::Melder& fortschritt, bool nachtragen,
                               tamrek_search::Textpflege* textpflege) {
    const std::vector<Folder> ordner = TRY(ordner_holen());
    // Before they are read: what was filed meanwhile would stand where it was for as long as that takes.
    if (anderer_server_) TRY(postausgang_leeren());
    const auto textpflege_ruht = textpflege ? textpflege->ruhe() : nullptr;
    const std::optional<int64_t> seit = TRY(grenze());
    const Verlauf verlauf(fortschritt, praefix, ordner, TRY(message_count(store_, konto_)));
    for (size_t i = 0; i < ordner.size(); ++i) {
      const auto melden = [&] {
        if (const auto bestand = message_count(store_, konto_)) verlauf.melden(ordner[i].name, i, *bestand);
      };
      melden();
      TRY(ordner_versuchen(ordner[i], seit, melden));
    }
    if (!ordner.empty() && gescheitert_.size() == ordner.size()) return std::unexpected(*erster_grund_);
    scheitern_nennen();
    TRY(aufgeloeste_leeren());
    verlauf.melden("", ordner.size(), TRY(message_count(store_, konto_)));

    if (seit && now_ <= serverzeit() + uhr_geht_vor_ms) {
      const auto abgelaufen = TRY(delete_messages_older_than(store_, konto_, *seit));
      TRY(vergessen(abgelaufen));
      ergebnis_.deleted += abgelaufen.size();
    }
    if (nachtragen) {
      std::shared_ptr<tamrek_search::Vektorindex> vektoren;
      TRY(kern_([&](Api& api) -> Result<void> {
        vektoren = api.vektoren();
        return {};
      }));
      ergebnis_.restored = TRY(Api::einbettungen_nachtragen(store_, *vektoren, konto_, now_));
    }
    TRY(einbetten());
    TRY(postausgang_leeren());
    return std::move(ergebnis_);
  }

  Result<uint64_t> nur(const std::string& id) {
    const auto alle = TRY(mail_folders(store_, konto_));
    const auto gemeint = std::ranges::find(alle, id, &Folder::id);
    if (gemeint == alle.end()) return 0;  // the next full pass brings it
    TRY(ordner_abgleichen(*gemeint, TRY(grenze()), {}));
    TRY(einbetten());
    return ergebnis_.upserted;
  }

private:
  Result<void> postausgang_leeren() {
    auto bericht = engine_.flush_outbox(auftraege_je_lauf, now_);
    ergebnis_.versandt += bericht.sent;
    ergebnis_.nachzulesen.merge(bericht.nachzulesen);
    if (bericht.gestoert) return std::unexpected(*bericht.gestoert);
    return {};
  }
  // Our own clock may be wrong, and what would be left out or deleted by it never came back.
  int64_t serverzeit() const {
    if (const auto zeit = engine_.backend->serverzeit()) return *zeit;
    (void)engine_.backend->erreichbar();  // its first answer tells
    return engine_.backend->serverzeit().value_or(now_);
  }
  // From when on messages are kept here; none: all of them. By the earlier clock: the server's may be ahead,
  // too.
  Result<std::optional<int64_t>> grenze() const {
    const uint32_t tage = TRY(aufbewahrung(store_, konto_));
    return tage ? std::optional(std::min(serverzeit(), now_) - tage * tag_ms) : std::nullopt;
  }

  // One folder that the provider fails to deliver must not keep those after it from ever syncing.
  Result<void> ordner_versuchen(const Folder& ordner, std::optional<int64_t> seit,
                                const std::function<void()>& melden) {
    const auto ergebnis = ordner_abgleichen(ordner, seit, melden);
    if (ergebnis) return {};
    if (!ordnerfehler_ || !tamrek_sync::liegt_an_der_frage(*engine_.backend, *ordnerfehler_)) return ergebnis;
    if (!erster_grund_) erster_grund_ = ergebnis.error();
    gescheitert_.push_back(ordner.name);
    return {};
  }
  void scheitern_nennen() {
    std::vector<std::string> saetze;
    const auto namen = [](const std::vector<std::string>& alle) {
      std::vector<std::string> erste;
      for (const std::string& name : alle)
        if (erste.size() < genannte_ordner) erste.push_back("„" + name + "“");
      std::string text = base::join(erste, ", ");
      if (alle.size() > erste.size())
        text += " und " + std::to_string(alle.size() - erste.size()) + " weitere";
      return text;
    };
    if (!gescheitert_.empty()) {
      saetze.push_back((gescheitert_.size() == 1 ? "Den Ordner " : "Die Ordner ") + namen(gescheitert_) +
                       " gibt der Server nicht heraus.");
      tamrek::leistung::fehler(erster_grund_->text());
    }
    if (!lueckenhaft_.empty())
      saetze.push_back("Einzelne Nachrichten in " + namen(lueckenhaft_) + " gibt der Server nicht heraus.");
    if (!saetze.empty()) ergebnis_.teilFehler = {konto_, {base::join(saetze, " ")}};
  }

  Result<std::vector<Folder>> ordner_holen() {
    const Absprache::Abruf abruf(*engine_.absprache);
    std::vector<Folder> ordner =
        TRY(vom_abgleich(tamrek_sync::mit_geduld([&] { return engine_.backend->folders(); })));
    TRY(unbekannte_ergaenzen(ordner));
    if (std::ranges::all_of(ordner, [](const Folder& jeder) { return jeder.total == 0; }))
      TRY(ordner_zaehlen(engine_, ordner, TRY(grenze())));
    {
      // Not held any longer than this: who removes the mailbox has the kernel, and waits for it.
      const auto recht = abruf.fuer(Absprache::ordnerliste);
      if (!recht) return ordner;
      const auto bisher = TRY(mail_folders(store_, konto_));
      anderer_server_ = tamrek_sync::auf_anderem_server(bisher, ordner);
      if (anderer_server_)
        TRY(tamrek_sync::mitziehen(store_, konto_, bisher, ordner));
      else
        TRY(tamrek_sync::weggeworfenes_meiden(store_, konto_, bisher, ordner));
      TRY(set_mail_folders(store_, konto_, ordner));
    }
    return ordner;
  }

  // What another device has deleted with its folder. Mail that was only filed elsewhere, or whose mailbox
  // lies on another server now, is known again once its folder is read, which may be later.
  Result<void> aufgeloeste_leeren() {
    const auto weg = TRY(aufgeloeste_ordner(store_, konto_));
    for (const std::string& ordner : weg) {
      const auto darin = TRY(nicht_genannte(store_, konto_, ordner, {}));
      std::vector<std::string> nachrichten;
      TRY(tamrek_store::nach_und_nach(store_, darin.size(), [&](size_t i) -> tamrek_store::Result<void> {
        if (TRY(zieht_um(store_, konto_, darin[i]))) return {};
        TRY(austragen(store_, tamrek_store::Eintragsart::mail, konto_, darin[i]));
        nachrichten.push_back(darin[i]);
        return {};
      }));
      TRY(vergessen(nachrichten));
      ergebnis_.deleted += nachrichten.size();
    }
    TRY(ordner_leeren(store_, konto_, weg, {}));
    return {};
  }

  // What lies in a folder that could not be listed is as it was before.
  Result<void> unbekannte_ergaenzen(std::vector<Folder>& ordner) {
    std::set<std::string> da, oben;
    for (const Folder& jeder : ordner) {
      da.insert(jeder.id);
      if (jeder.unterordner_unbekannt) oben.insert(jeder.id);
    }
    if (oben.empty()) return {};
    const auto bekannte = TRY(mail_folders(store_, konto_));
    for (size_t vorher = 0; vorher != ordner.size();) {
      vorher = ordner.size();
      for (const Folder& jeder : bekannte)
        if (jeder.parent && oben.contains(*jeder.parent) && da.insert(jeder.id).second) {
          oben.insert(jeder.id);
          ordner.push_back(jeder);
        }
    }
    return {};
  }

  Result<void> ordner_abgleichen(const Folder& ordner, std::optional<int64_t> seit,
                                 const std::function<void()>& melden) {
    const bool suchbar = durchsuchbar(ordner);
    const auto abgleich = engine_.sync_collection(ordner.id, seit, now_, suchbar, melden);
    ordnerfehler_ = abgleich ? std::nullopt : abgleich.error().backend();
    const auto& bericht = TRY(abgleich);
    if (bericht.fehlen) lueckenhaft_.push_back(ordner.name);
    ergebnis_.upserted += bericht.upserted;
    ergebnis_.deleted += bericht.deleted;
    // A message may have been deleted and come back within one run.
    std::set<std::string> da;
    if (suchbar) da = {bericht.upserted_ids.begin(), bericht.upserted_ids.end()};
    std::vector<std::string> weg;
    for (const auto* liste : {&bericht.deleted_ids, &bericht.reported_ids})
      std::ranges::copy_if(*liste, std::back_inserter(weg), [&](const auto& id) { return !da.contains(id); });
    if (!suchbar) weg.insert(weg.end(), bericht.upserted_ids.begin(), bericht.upserted_ids.end());
    return vergessen(weg);
  }

  // Takes messages out of the index and out of the queue for it.
  Result<void> vergessen(const std::vector<std::string>& nachrichten) {
    TRY(tamrek_store::nach_und_nach(store_, nachrichten.size(), [&](size_t i) {
      return embed_done(store_, doc_key(konto_, nachrichten[i]));
    }));
    return Api::aus_dem_index(kern_, konto_, nachrichten);
  }

  // A real model is asked in the background, where nobody waits for it.
  Result<void> einbetten() {
    std::shared_ptr<tamrek_search::Vektorindex> vektoren;
    std::shared_ptr<tamrek_search::Embedder> eingebauter;
    TRY(kern_([&](Api& api) -> Result<void> {
      vektoren = api.vektoren();
      if (!api.einbetter()) eingebauter = api.text_einbetter();
      return {};
    }));
    tamrek_search::QueueReport bericht{.backlog = TRY(embed_backlog(store_))};
    if (eingebauter) {
      const auto ladung = queue::rechnen(*eingebauter, TRY(embed_pending(store_, texte_je_lauf)));
      bericht = TRY(queue::ablegen(store_, *vektoren, ladung, [&](const auto& eintragen) {
        (void)kern_([&](Api& api) -> Result<void> {
          if (!api.einbetter()) eintragen();
          return {};
        });
      }));
    }
    ergebnis_.embedded = bericht.embedded;
    ergebnis_.embedBacklog = bericht.backlog;
    return {};
  }

  const Api::Zugriff& kern_;
  SyncEngine& engine_;
  Store& store_;
  const std::string& konto_;
  int64_t now_;
  SyncResultDto ergebnis_;
  bool anderer_server_ = false;                         // its folders have other ids than before
  std::optional<tamrek_core::Error> ordnerfehler_;      // why the last folder failed, if at the provider
  std::vector<std::string> gescheitert_, lueckenhaft_;  // names of folders
  std::optional<ApiError> erster_grund_;
};

void dazuzaehlen(SyncResultDto& summe, const SyncResultDto& teil) {
  summe.upserted += teil.upserted;
  summe.deleted += teil.deleted;
  summe.embedded += teil.embedded;
  summe.embedBacklog += teil.embedBacklog;
  summe.restored += teil.restored;
  summe.versandt += teil.versandt;
}

void fehler_nennen(SyncResultDto& summe, TeilfehlerDto fehler) {
  if (summe.teilFehler)
    summe.weitereFehler.push_back(std::move(fehler));
  else
    summe.teilFehler = std::move(fehler);
}

}  // namespace

// A kernel without files is the only one who can read its store, so it is kept for the whole time.
Result<void> Api::mit_engines(const Zugriff& kern, const Kontowahl& konto, const Arbeit& arbeit) {
  std::vector<Anschluss> postfaecher;
  Verzeichnis datenverzeichnis;
  TRY(kern([&](Api& api) -> Result<void> {
    if (!api.datenverzeichnis_) {
      if (api.konto_id().empty() || (konto && *konto != api.konto_id())) return {};
      return arbeit([&](const Schritt& schritt) { return schritt(api); }, {api.haupt_.get()});
    }
    datenverzeichnis = api.datenverzeichnis_;
    api.jede_engine([&](const SyncEngine& engine) {
      if (!engine.account.empty()) postfaecher.push_back({engine.account, engine.backend, engine.absprache});
    });
    return {};
  }));
  std::vector<Engine> engines;
  std::vector<SyncEngine*> alle;
  for (const Anschluss& jedes : postfaecher) {
    if (konto && *konto != jedes.konto) continue;
    Store eigener = TRY(store_oeffnen(*datenverzeichnis));
    TRY(eigener.fuer_grosse_mengen());
    engines.emplace_back(new SyncEngine{jedes.backend, std::move(eigener), jedes.konto, jedes.absprache,
                                        anderes_von(postfaecher, *datenverzeichnis)});
    alle.push_back(engines.back().get());
  }
  return alle.empty() ? Result<void>() : arbeit(kern, alle);
}

Result<SyncResultDto> Api::abgleichen(const Zugriff& zugriff, const Melder& fortschritt, int64_t now,
                                      const Postfachmelder& fertig) {
  SyncResultDto summe;
  TRY(mit_engines(zugriff, std::nullopt, [&](const Zugriff& kern, const auto& engines) -> Result<void> {
    bool nachtragen = false;
    std::shared_ptr<tamrek_search::Textpflege> textpflege;
    std::shared_ptr<tamrek_search::Vektorindex> vektoren;
    TRY(kern([&](Api& api) -> Result<void> {
      textpflege = api.textpflege_;
      // Only a model's vectors are ever searched. To look for missing ones takes as long as all else here.
      nachtragen = api.einbettungen_nachtragen_ && api.einbetter();
      vektoren = api.vektoren();
      return {};
    }));
    if (nachtragen && !vektoren->geladen()) (void)vektoren->abwarten(std::chrono::seconds(10));
    nachtragen &= vektoren->geladen();
    std::vector<std::string> konten;
    for (const SyncEngine* engine : engines) konten.push_back(engine->account);
    Anzeige anzeige(fortschritt);
    const auto holen = [&](size_t i) {
      SyncEngine& engine = *engines[i];
      // One after the other: a second pass would only do the same once more.
      const std::lock_guard allein(engine.absprache->abgleich);
      auto teil =
          Kontolauf(kern, engine, now)
              .laufen(i == 0 ? "" : engine.account + " · ", anzeige.fuer(i), nachtragen, textpflege.get());
      anzeige.fertig(i);
      fertig(engine.account, teil);
      return teil;
    };
    const auto teile = TRY(
        je_server(engines.front()->store, konten, holen, [&](size_t i, const Result<SyncResultDto>& teil) {
          return !teil && tamrek_sync::verstummt(*engines[i]->backend, teil.error().grund());
        }));
    for (size_t i = 0; i < teile.size(); ++i) {
      const auto& teil = teile[i];
      if (teil) dazuzaehlen(summe, *teil);
      if (!teil)
        fehler_nennen(summe, {konten[i], base::Klage::von(teil.error())});
      else if (teil->teilFehler)
        fehler_nennen(summe, *teil->teilFehler);
    }
    if (!teile.front()) return std::unexpected(teile.front().error());
    summe.haengtImPostausgang = TRY(outbox_stand(engines.front()->store, tamrek_store::haengt_ab)).offen;
    TRY(kern([&](Api& api) -> Result<void> {
      if (nachtragen) api.einbettungen_nachtragen_ = false;
      vektoren = api.vektoren();
      api.textindex_anstossen();
      return {};
    }));
    vektoren->sichern(/*force=*/true);
    if (const auto gesichert = vektoren->abwarten(); !gesichert)
      tamrek::leistung::fehler("Vektoren nicht sicherbar: " + gesichert.error().text());
    return {};
  }));
  // Nothing was fetched for an account whose password is missing, or that the keychain keeps back. Of a
  // shared mailbox that has to be entered anew the start tells.
  TRY(zugriff([&](Api& api) -> Result<void> {
    const auto haupt = TRY(api.konto());
    for (const std::string& konto : TRY(api.konten())) {
      if (api.ist_angebunden(konto) ||
          TRY(postfachart(api.store(), konto)) == Postfachart{Postfachweg::eas, true})
        continue;
      const auto warum = api.unverbunden_.find(konto);
      const auto fehler =
          ApiError::ablage(konto + " ist gerade nicht verbunden und wurde nicht abgeglichen.",
                           warum == api.unverbunden_.end() ? base::Grund::sonst : warum->second.grund);
      if (konto == haupt) return std::unexpected(fehler);
      fehler_nennen(summe, {konto, base::Klage::von(fehler)});
    }
    return {};
  }));
  return summe;
}

Result<uint64_t> Api::ordner_abgleichen(const Zugriff& zugriff, const std::string& konto,
                                        const std::string& ordner, int64_t now) {
  uint64_t neue = 0;
  if (konto.empty()) return neue;
  TRY(mit_engines(zugriff, konto, [&](const Zugriff& kern, const auto& engines) -> Result<void> {
    neue = TRY(Kontolauf(kern, *engines.front(), now).nur(ordner));
    return kern([](Api& api) -> Result<void> {
      api.textindex_anstossen();
      return {};
    });
  }));
  return neue;
}

// ---- the index

Result<void> Api::aus_dem_index(const Zugriff& kern, const std::string& konto,
                                const std::vector<std::string>& nachrichten) {
  for (const auto& teil : base::portionen(nachrichten, portion))
    TRY(kern([&](Api& api) -> Result<void> {
      for (const std::string& id : teil) api.vektoren()->entfernen(doc_key(konto, id));
      return {};
    }));
  return {};
}

void Api::textindex_anstossen() {
  if (textpflege_) textpflege_->anstossen();
}

}  // namespace tamrek_app
