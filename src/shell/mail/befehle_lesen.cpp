// Lists of mail, single messages and the search.
#include "app/leser/adressen.h"
#include "app/leser/mail.h"
#include "app/leser/suche.h"
#include "base/result.h"
#include "shell/mail/suchlauf.h"

#include <algorithm>
#include <set>

#include "app/api.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/einbetter.h"
#include "app/konto.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "core/mailteile.h"
#include "core/zeit.h"
#include "core/zeitzone.h"
#include "search/queue.h"
#include "shell/dateien/anlagen.h"
#include "shell/dateien/briefbilder.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/unversehrt.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/suche.h"

namespace tamrek {
namespace {

using tamrek_app::FolderDto;
using tamrek_app::Jsonliste;
using tamrek_app::MessageDetailDto;
using tamrek_app::SuchergebnisDto;
using tamrek_app::SuchtrefferDto;

// ---- lists. They are asked for in numbers; that one waits for another is nothing to log.

constexpr uint32_t listenlaenge = 10'000;

Result<std::vector<FolderDto>> folders(AppState& state, Kontowahl konto) {
  return tamrek_app::folders(*TRY(sperren(*state.ansicht)), konto);
}

// Due dates lie on the UTC midnights of their days. By the clock on the wall a task is due when its day
// begins here.
tamrek_app::Result<tamrek_app::BestandDto> bestand(Leser& leser, Kontowahl konto) {
  const int64_t jetzt = now_ms();
  const auto wanduhr = tamrek_core::zeit::wanduhr_aus_iso(tamrek_core::Zeitzone("").wanduhr(jetzt));
  return tamrek_app::bestand(leser, konto, wanduhr.value_or(jetzt));
}

// A page may ask for a part: the first screen, and the rest while nobody waits for it.
struct Listenwahl {
  std::optional<std::string> folder;
  Kontowahl konto;
  std::optional<uint32_t> ab, anzahl;
  FIELDS(folder, konto, ab, anzahl)
};
Result<std::vector<tamrek_app::MessageDto>> messages(AppState& state, Listenwahl wahl) {
  const uint32_t anzahl = std::min(wahl.anzahl.value_or(listenlaenge), listenlaenge);
  return tamrek_app::messages(*TRY(sperren(*state.ansicht)), wahl.konto, wahl.folder, anzahl,
                              wahl.ab.value_or(0));
}

// Most of what a page has is as it was whenever it asks again.
struct Listenfrage : Listenwahl {
  std::vector<uint64_t> kennt;
  FIELDS_AFTER(Listenwahl, kennt)
};
struct Listenneues : Jsonliste {
  using Inhalt = tamrek_app::ListenneuesDto;
};
Result<Listenneues> messages_neu(AppState& state, Listenfrage wahl) {
  const uint32_t anzahl = std::min(wahl.anzahl.value_or(listenlaenge), listenlaenge);
  return Listenneues{TRY(listenneues_json(*TRY(sperren(*state.ansicht)), wahl.konto, wahl.folder, anzahl,
                                          wahl.ab.value_or(0), wahl.kennt))};
}

// A list may have been read just before the message was filed, or just after.
Result<std::vector<std::string>> message_kennungen(AppState& state, std::string id, Kontowahl konto) {
  auto leser = TRY(sperren(*state.ansicht));
  return tamrek_store::alle_kennungen(leser->store(), TRY(gemeintes_konto(*leser, konto)), id);
}

// Has a connection of its own, for gathering the addresses may take a while.
Result<std::vector<tamrek_store::BekannteAdresse>> adressen(AppState& state) {
  return tamrek_app::adressen(*TRY(sperren(*state.zweitleser)));
}

// ---- a message

// Whether the provider has more of it than the stored copy.
bool ist_unvollstaendig(const MessageDetailDto& nachricht) {
  return (nachricht.html && nachricht.html->contains("cid:")) ||
         (nachricht.hasAttachments && nachricht.anhaenge.empty()) ||
         (nachricht.anlass && nachricht.anlass->art == "termin" && !nachricht.anlass->einladung);
}

using Texte = std::vector<std::string>;

// What a page shows of a message at once. `html`, or without it `body`, is one part of so many.
struct Nachrichtansicht : MessageDetailDto {
  uint32_t teile = 1;
  std::vector<std::string> bilder;  // long ones that `html` names "qd:0", "qd:1" and so on
  bool entwurf = false;             // other programs file letters among the drafts, too
  FIELDS_AFTER(MessageDetailDto, teile, bilder, entwurf)
};

Nachrichtansicht ansicht_von(MessageDetailDto nachricht, uint32_t teil) {
  auto text = tamrek_core::absatz_teil(std::move(nachricht.body), nachricht.html ? 0 : teil);
  nachricht.body = std::move(text.absaetze);
  if (!nachricht.html) return {std::move(nachricht), text.teile, {}};
  auto html = tamrek_core::html_teil(std::move(*nachricht.html), teil);
  auto bilder = tamrek_core::bilder_herausnehmen(html.html);
  nachricht.html = std::move(html.html);
  return {std::move(nachricht), html.teile, std::move(bilder)};
}

Result<std::optional<Nachrichtansicht>> message(AppState& state, std::string id, Kontowahl konto,
                                                std::optional<uint32_t> teil) {
  auto leser = TRY(sperren(*state.ansicht, "ansicht"));
  auto nachricht = TRY(tamrek_app::message(*leser, konto, id));
  const bool entwurf =
      nachricht && TRY(ist_entwurf(leser->store(), TRY(gemeintes_konto(*leser, konto)), nachricht->id));
  leser.loslassen();
  // The user reads what is there. What is missing shows up later.
  if (nachricht && ist_unvollstaendig(*nachricht))
    state.pool->post([&state, id = nachricht->id, konto = std::move(konto)] {
      auto postfach = state.postfaecher->oeffnen(konto);
      if (postfach && postfach->nachricht_auffrischen(id).value_or(false)) ++*state.sync_stand;
    });
  if (!nachricht) return std::nullopt;
  Nachrichtansicht ansicht = ansicht_von(std::move(*nachricht), teil.value_or(0));
  ansicht.entwurf = entwurf;
  return ansicht;
}

struct Zitat : Nachrichtansicht {
  std::string kopf;  // the lines above it when it is forwarded
  FIELDS_AFTER(Nachrichtansicht, kopf)
};

// The same for a letter that quotes it, also when another device has just filed it.
Result<std::optional<Zitat>> nachricht_zitieren(AppState& state, std::string id, Kontowahl konto) {
  id = nachricht_suchen(state, konto, id);
  auto nachricht = TRY(message(state, std::move(id), std::move(konto), std::nullopt));
  if (!nachricht) return std::nullopt;
  std::string kopf = weiterleitungskopf(*nachricht);
  if (nachricht->html)
    nachricht->html = briefbilder::ablegen(anlagen::ordner(state.datenverzeichnis), *nachricht->html,
                                           std::exchange(nachricht->bilder, {}));
  return Zitat{std::move(*nachricht), std::move(kopf)};
}

// ---- search

constexpr std::chrono::milliseconds tipppause(300);

// Why the search by meaning has no result, as SuchergebnisDto tells it.
struct OhneBedeutung {
  std::string bedeutung;
  std::optional<base::Klage> klage = {};
};

base::Result<std::vector<SuchtrefferDto>, OhneBedeutung> nach_bedeutung(
    AppState& state, const std::string& anfrage, const tamrek_store::Suchfilter& filter,
    std::stop_token stop) {
  const auto kern_nehmen = [&]() -> base::Result<base::Sperre<tamrek_app::Api>::Griff, OhneBedeutung> {
    auto kern = state.kern->try_lock();
    if (kern) return std::move(*kern);
    if (kern.error() == base::SperreFehler::belegt) return std::unexpected(OhneBedeutung{"besetzt"});
    return std::unexpected(OhneBedeutung{"fehler", base::Klage{std::string(unklarer_zustand)}});
  };
  const auto gescheitert = [](const auto& fehler) {
    return std::unexpected(
        OhneBedeutung{"fehler", base::Klage::von(fehler, "Die Bedeutungssuche ging nicht: ")});
  };

  auto kern = TRY(kern_nehmen());
  const auto einbetter = unversehrt(kern, [&] { return kern->frage_einbetter(); });
  const auto index = kern->vektoren();
  kern.loslassen();
  if (!einbetter) return gescheitert(einbetter.error());
  if (!*einbetter) return std::unexpected(OhneBedeutung{"unverfuegbar"});
  // The page searches with each key, and a model is asked about whole words.
  if (!base::rest(tipppause, stop)) return std::unexpected(OhneBedeutung{"unverfuegbar"});
  std::vector<std::string> texte = tamrek_app::unsinnsworte();
  texte.push_back(anfrage);
  auto vektoren = (*einbetter)->embed(texte, std::move(stop));
  if (!vektoren) return gescheitert(vektoren.error());
  const std::vector<float> frage = std::move(vektoren->back());
  vektoren->pop_back();

  auto wieder = TRY(kern_nehmen());
  unversehrt(wieder, [&] { wieder->einbettverbrauch_buchen(**einbetter, now_ms()); });
  wieder.loslassen();
  // A connection of its own: the search for the next letter typed needs the other one.
  auto leser = Leser::oeffnen(state.datenverzeichnis);
  if (!leser) return gescheitert(leser.error());
  auto treffer = tamrek_app::Api::bedeutung_suchen(leser->store(), *index, frage, *vektoren, filter, 8);
  if (!treffer) return gescheitert(treffer.error());
  return std::move(*treffer);
}

struct Suchanfrage {
  std::string query, bereich;
  Kontowahl konto;
  std::optional<std::string> ordner;
  std::optional<int64_t> vonMs, bisMs;
  bool nurAnhang = false;
  std::string vonAdresse;
  bool nurBetreff = false, nachDatum = false;
  FIELDS(query, bereich, konto, ordner, vonMs, bisMs, nurAnhang, vonAdresse, nurBetreff, nachDatum)
  DEFAULTED(nurAnhang, vonAdresse, nurBetreff, nachDatum)
};

Result<SuchergebnisDto> suche(AppState& state, Leitung& leitung, Suchanfrage anfrage) {
  tamrek_store::Suchfilter filter{.von_ms = anfrage.vonMs,
                                  .bis_ms = anfrage.bisMs,
                                  .von_adresse = std::string(base::trim(anfrage.vonAdresse)),
                                  .nur_anhang = anfrage.nurAnhang,
                                  .nur_betreff = anfrage.nurBetreff};
  const uint64_t nummer = ++state.suchlauf->nummer;
  const auto ueberholt = [&] { return state.suchlauf->nummer != nummer; };
  if (const auto laufende = state.suchlauf->abbrechen.lock_trotzdem(); *laufende) (*laufende)();
  // A search through much mail takes long enough to be felt when a message is opened meanwhile.
  auto leser = TRY(sperren(*state.zweitleser, "leser"));
  if (ueberholt()) return SuchergebnisDto{};
  const std::string account =
      tamrek_app::konto_oder_verbundenes(anfrage.konto, TRY(hauptkonto(*leser)).value_or(""));
  *state.suchlauf->abbrechen.lock_trotzdem() = leser->store().abbrecher();
  auto gesucht = tamrek_app::suche(*leser, {.anfrage = anfrage.query,
                                            .weite = anfrage.bereich,
                                            .konto = account,
                                            .ordner = anfrage.ordner,
                                            .filter = filter,
                                            .nach_datum = anfrage.nachDatum});
  *state.suchlauf->abbrechen.lock_trotzdem() = nullptr;
  leser.loslassen();
  if (ueberholt()) return SuchergebnisDto{};
  SuchergebnisDto ergebnis = TRY(std::move(gesucht));
  // To a model even punctuation means something.
  if (std::ranges::none_of(base::chars(anfrage.query), base::is_alnum)) return ergebnis;
  if (anfrage.nurBetreff) {  // what a message means as a whole says nothing about its subject
    ergebnis.bedeutung = "nichts";
    return ergebnis;
  }

  // A model takes its time, and what holds the words is there already.
  leitung.zeigen(base::to_json(ergebnis));
  if (ergebnis.bereich != "alles") filter.account = account;
  if (ergebnis.bereich == "ordner") filter.folder = base::trim(*anfrage.ordner);
  auto verwandt = nach_bedeutung(state, anfrage.query, filter, leitung.stop());
  if (!verwandt) {
    ergebnis.bedeutung = std::move(verwandt.error().bedeutung);
    ergebnis.klage = std::move(verwandt.error().klage);
    return ergebnis;
  }
  std::set<std::pair<std::string, std::string>> gefunden;
  for (const SuchtrefferDto& treffer : ergebnis.treffer) gefunden.emplace(treffer.konto, treffer.id);
  std::erase_if(*verwandt, [&](const SuchtrefferDto& t) { return gefunden.contains({t.konto, t.id}); });
  ergebnis.bedeutung = verwandt->empty() ? "nichts" : "beigetragen";
  ergebnis.gesamt += verwandt->size();
  std::ranges::move(*verwandt, std::back_inserter(ergebnis.treffer));
  return ergebnis;
}

}  // namespace

BEFEHLE(lesen) {
  return {
      befehl("adressen", adressen).nebenher().abriss("Die Adressen liessen sich nicht holen: "),
      befehl("antwort_suchen", konto_zuletzt(tamrek_app::antwort_suchen), "id", "konto"),
      befehl("bestand", bestand, "konto"),
      befehl("folders", folders, "konto").nebenher().abriss("Die Ordnerliste liess sich nicht holen: "),
      befehl("message", message, "id", "konto", "teil"),
      befehl("message_kennungen", message_kennungen, "id", "konto").nebenher(),
      befehl("messages", messages).nebenher().abriss("Die Liste liess sich nicht holen: "),
      befehl("messages_neu", messages_neu).nebenher().abriss("Die Liste liess sich nicht holen: "),
      befehl("nachricht_zitieren", nachricht_zitieren, "id", "konto").nebenher(),
      befehl("suche", suche).nebenher(),  // may ask a model
  };
}

}  // namespace tamrek
