#include "app/verbindungen.h"

#include <algorithm>
#include <cstdint>
#include <mutex>

#include "app/ablage.h"
#include "app/api.h"
#include "app/dto/abgleich.h"
#include "app/dto/konto.h"
#include "app/erinnerungen.h"
#include "app/konto.h"
#include "base/number.h"
#include "base/try.h"
#include "base/unicode.h"
#include "search/textpflege.h"
#include "search/vektorindex.h"
#include "store/einbettung.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/rettung.h"
#include "store/suche.h"

namespace tamrek_app {

using namespace tamrek_core;
using tamrek_store::Store;
using Text = std::optional<std::string>;

namespace {

// What is remembered of how to reach an account.
struct Gemerkt {
  std::optional<Postfachart> art;
  Text haupt, server, benutzer, geraet;
};
Result<Gemerkt> gemerkt(Store& store, const std::string& konto) {
  return Gemerkt{.art = TRY(postfachart(store, konto)),
                 .haupt = TRY(konto_wert(store, konto, "eas_haupt")),
                 .server = TRY(konto_wert(store, konto, "eas_server")),
                 .benutzer = TRY(konto_wert(store, konto, "eas_benutzer")),
                 .geraet = TRY(konto_wert(store, konto, "eas_geraet"))};
}

// None where what is needed to reach the mailbox wasn't remembered: it is left out then.
std::optional<Verbindung> verbindung(const Gemerkt& gemerktes, const std::string& konto) {
  const bool zugang = gemerktes.server && gemerktes.benutzer;
  if (gemerktes.art->weg == Postfachweg::graph) return Verbindung{.konto = konto};
  if (!zugang || (gemerktes.art->weg == Postfachweg::eas && !gemerktes.geraet)) return std::nullopt;
  return Verbindung{gemerktes.art->weg, konto, *gemerktes.server, *gemerktes.benutzer,
                    gemerktes.art->weg == Postfachweg::eas ? *gemerktes.geraet : ""};
}

std::unexpected<ApiError> fehlt(const char* art, const std::string& konto, const char* was) {
  return std::unexpected(ApiError::ablage("Zum gemerkten " + std::string(art) + "-Postfach " + konto +
                                          " fehlt " + was + ". Bitte neu verbinden."));
}

Result<std::vector<std::string>> abgewaehlt(Store& store, const std::string& haupt) {
  std::vector<std::string> liste;
  const std::string zeilen = TRY(konto_wert(store, haupt, "freigaben_abgewaehlt")).value_or("");
  for (const std::string_view zeile : base::split(zeilen, '\n'))
    if (!zeile.empty()) liste.emplace_back(zeile);
  return liste;
}

// Whether the mailbox `konto`, shared with `haupt`, is among those that the user has removed.
Result<void> abwaehlen(Store& store, const std::string& haupt, const std::string& konto, bool ja) {
  std::vector<std::string> liste = TRY(abgewaehlt(store, haupt));
  const bool vorher = std::erase_if(
      liste, [&](const std::string& jede) { return base::equal_ignoring_ascii_case(jede, konto); });
  if (vorher == ja) return {};
  if (ja) liste.push_back(konto);
  TRY(set_konto_wert(store, haupt, "freigaben_abgewaehlt", base::join(liste, "\n")));
  return {};
}

}  // namespace

// ---- without a kernel

Result<void> konto_eintragen(const std::filesystem::path& datenverzeichnis, const std::string& konto,
                             Postfachart art, const std::string& server, const std::string& benutzer,
                             const std::string& haupt) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  if (TRY(account_da(store, konto))) return {};
  const bool erstes = haupt == konto && !TRY(hauptkonto(store));
  TRY(store.dauerhaft([&]() -> tamrek_store::Result<void> {
    TRY(ensure_account(store, konto, konto));
    TRY(set_konto_wert(store, konto, "protokoll", art.text()));
    TRY(set_konto_wert(store, konto, "eas_haupt", haupt));
    if (!server.empty()) {
      TRY(set_konto_wert(store, konto, "eas_server", server));
      TRY(set_konto_wert(store, konto, "eas_benutzer", benutzer));
    }
    if (erstes) TRY(set_meta(store, "ms_konto", konto));
    return {};
  }));
  return {};
}

Result<std::string> hiesige_adresse(const std::filesystem::path& datenverzeichnis, std::string_view adresse) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  adresse = base::trim(adresse);
  return TRY(account_mit_adresse(store, adresse)).value_or(std::string(adresse));
}

Result<Text> gemerktes_konto(const std::filesystem::path& datenverzeichnis) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  return hauptkonto(store);
}

Result<std::optional<Verbindung>> gemerkte_verbindung(const std::filesystem::path& datenverzeichnis) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  const Text konto = TRY(hauptkonto(store));
  if (!konto) return std::nullopt;
  const Gemerkt gemerktes = TRY(gemerkt(store, *konto));
  const auto weg = gemerktes.art.value_or(Postfachart()).weg;
  if (weg == Postfachweg::ews) {
    if (!gemerktes.server) return fehlt("EWS", *konto, "die Serveradresse");
    return Verbindung{weg, *konto, *gemerktes.server, gemerktes.benutzer.value_or(*konto), ""};
  }
  if (weg == Postfachweg::eas) {
    if (!gemerktes.server) return fehlt("ActiveSync", *konto, "die Serveradresse");
    if (!gemerktes.geraet) return fehlt("ActiveSync", *konto, "die Geraetekennung");
    return Verbindung{weg, *konto, *gemerktes.server, gemerktes.benutzer.value_or(*konto), *gemerktes.geraet};
  }
  return Verbindung{.konto = *konto};
}

Result<std::vector<Verbindung>> geteilte_verbindungen(const std::filesystem::path& datenverzeichnis,
                                                      const std::string& haupt) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  std::vector<Verbindung> liste;
  for (const std::string& id : TRY(accounts(store))) {
    const Gemerkt gemerktes = TRY(gemerkt(store, id));
    if (gemerktes.haupt != haupt || !gemerktes.art || !gemerktes.art->geteilt) continue;
    if (auto jede = verbindung(gemerktes, id)) liste.push_back(std::move(*jede));
  }
  return liste;
}

Result<std::vector<std::string>> abgewaehlte_freigaben(const std::filesystem::path& datenverzeichnis,
                                                       const std::string& haupt) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  return abgewaehlt(store, haupt);
}

Result<std::vector<Verbindung>> weitere_eigene_verbindungen(const std::filesystem::path& datenverzeichnis,
                                                            const std::string& haupt) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  std::vector<Verbindung> liste;
  for (const std::string& id : TRY(accounts(store))) {
    if (id == haupt) continue;
    const Gemerkt gemerktes = TRY(gemerkt(store, id));
    if (gemerktes.haupt && gemerktes.haupt != id) continue;  // shared by another account
    if (!gemerktes.art || gemerktes.art->geteilt) continue;
    if (auto jede = verbindung(gemerktes, id)) liste.push_back(std::move(*jede));
  }
  return liste;
}

Result<uint32_t> entzug_zaehlen(const std::filesystem::path& datenverzeichnis, const std::string& konto) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  const Text bisher = TRY(konto_wert(store, konto, "entzug_verdacht"));
  const uint32_t anzahl = base::parse_u32(bisher.value_or("")).value_or(0) + 1;
  TRY(set_konto_wert(store, konto, "entzug_verdacht", std::to_string(anzahl)));
  return anzahl;
}

Result<void> entzug_verwerfen(const std::filesystem::path& datenverzeichnis, const std::string& konto) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  TRY(set_konto_wert(store, konto, "entzug_verdacht", "0"));
  return {};
}

// ---- attaching and remembering

Result<void> Api::geteilt_anbinden(const std::string& konto, std::unique_ptr<tamrek_core::Backend> backend) {
  if (!datenverzeichnis_)
    return std::unexpected(ApiError::ablage("Freigegebene Postfächer brauchen eine Ablage auf der Platte."));
  if (engine_von(konto)) return std::unexpected(ApiError::ablage(konto + " ist bereits angebunden."));
  Store eigener = TRY(store_oeffnen(*datenverzeichnis_));
  TRY(ensure_account(eigener, konto, konto));
  teilkonten_.emplace_back(new tamrek_sync::SyncEngine{std::move(backend), std::move(eigener), konto});
  bekanntgeben();
  return {};
}

Result<void> Api::geteilt_merken_fuer(const std::string& konto, Postfachart art, const std::string& server,
                                      const std::string& benutzer, const std::string& geraet,
                                      const std::string& haupt) {
  TRY(set_konto_wert(store(), konto, "protokoll", art.text()));
  TRY(set_konto_wert(store(), konto, "eas_haupt", haupt));
  TRY(set_konto_wert(store(), konto, "eas_server", server));
  TRY(set_konto_wert(store(), konto, "eas_benutzer", benutzer));
  TRY(set_konto_wert(store(), konto, "eas_geraet", geraet));
  TRY(abwaehlen(store(), haupt, konto, false));
  const int32_t tage =
      base::parse_number<int32_t>(TRY(konto_wert(store(), haupt, "aufbewahrung_tage")).value_or(""))
          .value_or(0);
  TRY(set_konto_wert(store(), konto, "aufbewahrung_tage", std::to_string(tage)));
  return {};
}

Result<void> Api::freigabe_abwaehlen(const std::string& konto) {
  // Whichever of the user's own accounts it is shared with would bring it back.
  for (const std::string& jedes : TRY(accounts(store()))) {
    const bool eigenes = TRY(konto_wert(store(), jedes, "eas_haupt")).value_or(jedes) == jedes;
    if (eigenes && jedes != konto) TRY(abwaehlen(store(), jedes, konto, true));
  }
  return {};
}

Result<void> Api::konto_merken(const std::string& konto) {
  // The one before may never have had time to remind, and does so from now on by what is stored.
  if (const auto bisher = TRY(hauptkonto(store())))
    if (const auto gemerkt = erinnerungen::Speicher::aendern(store(), *bisher, true,
                                                             [](auto&) { return base::Result<void>(); });
        !gemerkt)
      return std::unexpected(ApiError::ablage(gemerkt.error()));
  return store_schreiben("ms_konto", konto);
}
Result<void> Api::konto_vergessen() {
  return store_schreiben("ms_konto", "");
}

// Each provider has ids of its own: what was kept from another one would never be brought up to date again.
// That goes for the mailboxes shared with the account as well, which are reached the same way from now on.
Result<std::vector<std::string>> Api::andere_herkunft(Store& store, const std::string& konto,
                                                      Postfachweg weg) {
  std::vector<std::string> betroffen;
  const std::vector<std::string> alle = TRY(accounts(store));
  if (!std::ranges::count(alle, konto) || TRY(postfachart(store, konto)) == Postfachart{weg})
    return betroffen;
  betroffen.push_back(konto);
  for (const std::string& jedes : alle)
    if (jedes != konto && TRY(konto_wert(store, jedes, "eas_haupt")) == konto) betroffen.push_back(jedes);
  return betroffen;
}

Result<void> Api::anderes_leeren(const Zugriff& kern, const std::string& konto, Postfachweg weg) {
  std::vector<std::string> betroffen;
  Verzeichnis datenverzeichnis;
  TRY(kern([&](Api& api) -> Result<void> {
    datenverzeichnis = api.datenverzeichnis_;
    betroffen = TRY(andere_herkunft(api.store(), konto, weg));
    for (const std::string& jedes : betroffen) api.engine_abmelden(jedes);
    return {};
  }));
  if (betroffen.empty() || !datenverzeichnis) return {};
  Store store = TRY(store_oeffnen(*datenverzeichnis));
  for (const std::string& jedes : betroffen) {
    const auto nachrichten = TRY(konto_leeren(store, jedes));
    TRY(aus_dem_index(kern, jedes, nachrichten));
  }
  return {};
}

Result<void> Api::neu_holen(Postfachweg weg) {
  haupt_->absprache->beenden();  // nothing that is still under way with the old one may be stored
  haupt_->absprache = std::make_shared<tamrek_sync::Absprache>();
  bekanntgeben();
  for (const std::string& jedes : TRY(andere_herkunft(store(), konto_id(), weg))) {
    if (jedes != konto_id()) TRY(set_konto_wert(store(), jedes, "protokoll", Postfachart{weg, true}.text()));
    TRY(herkunft_vergessen(jedes));
  }
  return {};
}

Result<void> Api::herkunft_vergessen(const std::string& konto) {
  TRY(vom_anbieter_vergessen(store(), konto));
  return aus_dem_index([this](const Schritt& schritt) { return schritt(*this); }, konto,
                       TRY(konto_leeren(store(), konto)));
}

Result<void> Api::auf_ews_merken(const std::string& konto, const std::string& server,
                                 const std::string& benutzer) {
  TRY(herkunft_vergessen(konto));
  // The kind goes last: after a kill in between, the next start begins here once more.
  TRY(set_konto_wert(store(), konto, "eas_server", server));
  TRY(set_konto_wert(store(), konto, "eas_benutzer", benutzer));
  TRY(set_konto_wert(store(), konto, "protokoll", Postfachart{Postfachweg::ews}.text()));
  return {};
}

Result<void> Api::weg_merken(Postfachweg weg) {
  if (TRY(postfachart(store(), konto_id())) != Postfachart{weg}) TRY(neu_holen(weg));
  TRY(set_konto_wert(store(), konto_id(), "protokoll", Postfachart{weg}.text()));
  // It may have been shared by another account before.
  TRY(set_konto_wert(store(), konto_id(), "eas_haupt", konto_id()));
  return {};
}

Result<void> Api::graph_verbindung_merken() {
  return weg_merken(Postfachweg::graph);
}

Result<void> Api::ews_verbindung_merken(const std::string& server, const std::string& benutzer) {
  TRY(weg_merken(Postfachweg::ews));
  // The mailboxes shared with it are on the same server.
  for (const std::string& jedes : TRY(accounts(store()))) {
    if (jedes != konto_id() && TRY(konto_wert(store(), jedes, "eas_haupt")) != konto_id()) continue;
    TRY(set_konto_wert(store(), jedes, "eas_server", server));
    TRY(set_konto_wert(store(), jedes, "eas_benutzer", benutzer));
  }
  return {};
}

// ---- removing

Result<std::vector<std::string>> Api::konten_abmelden(const std::vector<std::string>& konten) {
  std::vector<std::string> betroffen = konten;
  const std::vector<std::string> alle = TRY(accounts(store()));
  std::string nachfolger;
  for (const std::string& jedes : alle) {
    if (std::ranges::count(konten, jedes)) continue;
    const std::string haupt = TRY(konto_wert(store(), jedes, "eas_haupt")).value_or(jedes);
    // Nobody could open the mailboxes any more that others share with it.
    if (std::ranges::count(konten, haupt)) betroffen.push_back(jedes);
    if (haupt == jedes && nachfolger.empty() &&
        TRY(postfachart(store(), jedes)) != Postfachart{Postfachweg::eas})
      nachfolger = jedes;
  }
  for (const std::string& jedes : betroffen) engine_abmelden(jedes);
  std::erase_if(teilkonten_,
                [&](const Engine& engine) { return std::ranges::count(betroffen, engine->account); });
  bekanntgeben();
  TRY(tamrek_store::konten_abmelden(store(), betroffen, nachfolger));
  return betroffen;
}

Result<void> Api::abgemeldete_loeschen(const Zugriff& kern) {
  static std::mutex einer_zugleich;
  std::unique_lock lock(einer_zugleich);
  Verzeichnis datenverzeichnis;
  std::shared_ptr<tamrek_search::Vektorindex> vektoren;
  std::shared_ptr<tamrek_search::Textpflege> textpflege;
  TRY(kern([&](Api& api) -> Result<void> {
    datenverzeichnis = api.datenverzeichnis_;
    vektoren = api.vektoren_;
    textpflege = api.textpflege_;
    return {};
  }));
  if (!datenverzeichnis) return {};
  Store store = TRY(store_oeffnen(*datenverzeichnis));
  const auto konten = TRY(entfernte_konten(store));
  if (konten.empty()) return {};
  TRY(store.fuer_das_entfernen());
  const auto datei = store.datei();
  TRY(tamrek_store::sicherheitskopie_erneuern(datei));  // or the accounts would come back with it
  std::vector<std::future<tamrek_search::Result<void>>> vektoren_weg;
  for (const std::string& konto : konten) {
    TRY(konto_leeren(store, konto));
    vektoren_weg.push_back(vektoren->konto_entfernen(konto));
  }
  const auto text_leer = textpflege->leeren();
  for (const auto& jede : vektoren_weg) jede.wait();
  bool dieselben = false;
  TRY(kern([&](Api& api) -> Result<void> {
    dieselben = api.vektoren_ == vektoren;
    return {};
  }));
  if (!dieselben) {  // the kernel was exchanged meanwhile, and nobody knows how far they came
    lock.unlock();
    return abgemeldete_loeschen(kern);
  }
  TRY(text_leer);
  for (auto& jede : vektoren_weg) TRY(tamrek_search::abgeholt(jede));
  TRY(store.spuren_tilgen());
  // The mark goes last: until then, the next start begins here once more.
  for (const std::string& konto : konten) TRY(delete_account(store, konto));
  tamrek_store::sicherheitskopie_loeschen(datei);  // its file keeps traces
  TRY(tamrek_store::sicherheitskopie_erneuern(datei));
  TRY(store.protokoll_leeren());
  textpflege->anstossen();
  return {};
}

Result<void> Api::platz_schaffen(const Zugriff& kern, const std::string& konto,
                                 const std::function<void()>& dauert) {
  bool belegt = false;
  TRY(kern([&](Api& api) -> Result<void> {
    belegt = std::ranges::count(TRY(entfernte_konten(api.store())), konto) > 0;
    return {};
  }));
  if (!belegt) return {};
  dauert();
  return abgemeldete_loeschen(kern);
}

Result<StatusDto> Api::status() {
  static constexpr const char* vektorstand[] = {"neu", "geladen", "verworfen"};
  StatusDto status{.account = konto_id(),
                   .messageCount = TRY(message_count(store(), konto_id())),
                   .embedBacklog = TRY(embed_backlog(store())),
                   .volltextOffen = TRY(volltext_offen(store())),
                   .indexedDocuments = textpflege_ ? textpflege_->anzahl() : 0,
                   .indexedVectors = vektoren()->anzahl(),
                   .storage = store().auf_platte() ? "Platte" : "Arbeitsspeicher",
                   .vectorStart = vektorstand[static_cast<size_t>(vektoren()->stand().art)],
                   .encrypted = store().verschluesselt()};
  status.semanticReady = status.embedBacklog == 0 && status.indexedVectors > 0;
  return status;
}

}  // namespace tamrek_app
