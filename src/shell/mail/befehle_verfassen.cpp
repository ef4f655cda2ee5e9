// Sending, drafts and the outbox.
#include <algorithm>
#include <future>

#include "app/bearbeitungen.h"
#include "app/dto/mail.h"
#include "app/dto/sendung.h"
#include "app/entwurf.h"
#include "app/htmlsicherheit.h"
#include "app/leser/aenderungen.h"
#include "app/leser/mail.h"
#include "app/leser/senden.h"
#include "app/mime.h"
#include "app/uebernahme.h"
#include "base/bytes.h"
#include "base/unicode.h"
#include "core/mailteile.h"
#include "shell/abgleich/postausgang.h"
#include "shell/dateien/anlagen.h"
#include "shell/dateien/briefbilder.h"
#include "shell/mail/entwuerfe.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"

namespace tamrek {
namespace {

using anlagen::Anlage;
using tamrek_app::NeueSendung;
using Texte = std::vector<std::string>;

struct AnhangEingang {
  std::string name, art;
  std::string daten;  // in base64
  FIELDS(name, art, daten)
};

struct Ersetzter {
  std::string konto, id, fassung;
  FIELDS(konto, id, fassung)
};

struct Bezug {
  std::string konto, id;
  FIELDS(konto, id)
};

struct Brief {
  Texte an, cc, bcc;
  std::string betreff, html;
  std::vector<AnhangEingang> anhaenge;
  std::vector<Anlage> anlagen;       // attachments that the program keeps already
  std::string uebernahme;            // the marker of attachments that are taken over from a forwarded message
  std::string kennung;               // the same each time that a window sends its letter
  std::optional<Ersetzter> ersetzt;  // the draft that it goes on with
  std::optional<Bezug> antwortAuf;
  Texte verweise;       // of its conversation, when it was begun
  bool bleibt = false;  // in its window, which goes on with it after it was saved
  FIELDS(an, cc, bcc, betreff, html, anhaenge, anlagen, uebernahme, kennung, ersetzt, antwortAuf, verweise,
         bleibt)
  DEFAULTED(cc, bcc, anhaenge, anlagen, uebernahme, kennung, verweise, bleibt)
};

std::optional<tamrek_app::Vorgaenger> vorgaenger(const Brief& brief) {
  if (!brief.ersetzt) return std::nullopt;
  return tamrek_app::Vorgaenger{brief.ersetzt->konto, brief.ersetzt->id, brief.ersetzt->fassung};
}

Result<NeueSendung> sendung_bauen(AppState& state, Brief brief, const std::string& uebernahme) {
  const auto ordner = anlagen::ordner(state.datenverzeichnis);
  auto ersetzt = vorgaenger(brief);
  brief.html = TRY(briefbilder::einsetzen(ordner, brief.html));
  NeueSendung sendung{std::move(brief.an),      std::move(brief.cc),   std::move(brief.bcc),
                      std::move(brief.betreff), std::move(brief.html), {},
                      std::move(brief.kennung), std::move(ersetzt)};
  if (brief.antwortAuf) sendung.antwort_auf = {brief.antwortAuf->konto, brief.antwortAuf->id};
  sendung.verweise = std::move(brief.verweise);
  if (!uebernahme.empty()) sendung.anhaenge = TRY(state.uebernahmen->abholen(uebernahme));
  for (AnhangEingang& anhang : brief.anhaenge) {
    auto daten = tamrek_app::mime::b64_dekodieren(anhang.daten);
    if (!daten) return std::unexpected("Der Anhang „" + anhang.name + "“ kam unlesbar an.");
    anhang.daten.clear();
    anhang.daten.shrink_to_fit();
    sendung.anhaenge.push_back({std::move(anhang.name), std::move(anhang.art), std::move(*daten)});
  }
  for (const Anlage& anlage : brief.anlagen)
    sendung.anhaenge.push_back({anlage.name, anlage.art, TRY(anlagen::lesen(ordner, anlage))});
  return sendung;
}

struct Entwurfsfassung {
  tamrek_app::MessageDetailDto nachricht;
  std::string fassung;  // comes back with the letter that goes on with it
  std::optional<tamrek_store::Nachrichtenstelle> beantwortet;  // the message that it answers
  std::vector<std::string> verweise;                           // of its conversation
  bool geaendert = false;  // by somebody else, since the window that asks has seen it
  FIELDS(nachricht, fassung, beantwortet, verweise, geaendert)
};

struct Entwurfsfrage {
  std::string id, konto;
  std::optional<bool> ohneText;
  std::optional<std::string> gesehen;  // the `fassung` that its window has
  FIELDS(id, konto, ohneText, gesehen)
};
tamrek_app::Result<Entwurfsfassung> entwurf_oeffnen(AppState& state, Entwurfsfrage frage) {
  const std::string& konto = frage.konto;
  const tamrek_app::Vorgaenger gezeigt{konto, frage.id, frage.gesehen.value_or("")};
  auto leser = TRY(Leser::oeffnen(state.datenverzeichnis));
  const bool ohne_text = frage.ohneText.value_or(false);
  auto nachricht = TRY(neuester_entwurf(state, leser, konto, frage.id, !ohne_text));
  std::string fassung = TRY(heutige_fassung(leser.store(), konto, nachricht.id));
  const std::string damals = TRY(gesehene_fassung(leser.store(), gezeigt));
  const bool geaendert = !damals.empty() && !fassung.empty() && damals != fassung;
  auto beantwortet = TRY(tamrek_store::beantwortete(leser.store(), konto, nachricht.id));
  auto verweise = TRY(tamrek_store::verweise(leser.store(), konto, nachricht.id));
  if (ohne_text) {
    nachricht.html.reset();
    nachricht.body.clear();
  } else if (nachricht.html) {
    const auto bilder = tamrek_core::bilder_herausnehmen(*nachricht.html);
    nachricht.html = briefbilder::ablegen(anlagen::ordner(state.datenverzeichnis), *nachricht.html, bilder);
  }
  return Entwurfsfassung{std::move(nachricht), std::move(fassung), std::move(beantwortet),
                         std::move(verweise), geaendert};
}

// What a window goes on with that has saved its letter.
struct Entwurfsablage {
  std::string id;                                  // of the draft whose place the next version takes
  std::optional<std::vector<Anlage>> uebernommen;  // what was fetched for it is now among its own files
  FIELDS(id, uebernommen)
};

// The message that they were fetched from may be the very draft that has just been replaced.
Result<std::vector<Anlage>> uebernommenes_behalten(AppState& state, const std::string& marke) {
  const auto ordner = anlagen::ordner(state.datenverzeichnis);
  std::vector<Anlage> dateien;
  if (marke.empty()) return dateien;
  for (const auto& [name, art, daten] : TRY(state.uebernahmen->abholen(marke))) {
    auto eigene = anlagen::anfuegen(ordner, "", daten);
    if (!eigene) {
      for (const Anlage& datei : dateien) anlagen::freigeben(ordner, datei.marke);
      return std::unexpected(std::move(eigene).error());
    }
    dateien.push_back({std::move(*eigene), name, art, daten.size()});
  }
  return dateien;
}

// Answers as soon as the message lies in the outbox. From then on it goes out, so nothing may fail any more:
// the user would send it twice. Large attachments take a while, so this has a connection of its own.
template <auto operation, bool senden>
Result<std::optional<Entwurfsablage>> einreihen(AppState& state, Brief brief, Kontowahl konto) {
  const std::string marke(base::trim(brief.uebernahme));
  const std::vector<Anlage> mitgegeben = brief.anlagen;
  const std::string html = brief.html;
  const bool bleibt = !senden && brief.bleibt;
  auto leser = TRY(Leser::oeffnen(state.datenverzeichnis));
  // A window that is closed while it sends never hears that it went well, and its text is offered again. By
  // then its files are gone, so this comes first.
  if (senden) TRY(noch_ungesendet(leser, brief.kennung, vorgaenger(brief)));
  auto sendung = TRY(sendung_bauen(state, std::move(brief), marke));
  Entwurfsablage ablage{TRY(operation(leser, konto, std::move(sendung), now_ms())), {}};
  if (bleibt)
    if (auto behalten = uebernommenes_behalten(state, marke)) ablage.uebernommen = std::move(*behalten);
  if (!bleibt || ablage.uebernommen) {
    state.uebernahmen->freigeben(marke);
    state.bearbeitungen->versandt(marke);
  }
  if (!bleibt) {
    const auto ordner = anlagen::ordner(state.datenverzeichnis);
    for (const Anlage& anlage : mitgegeben) anlagen::freigeben(ordner, anlage.marke);
    briefbilder::freigeben(ordner, html);
  }
  postausgang_im_hintergrund(state);
  return bleibt ? std::optional(std::move(ablage)) : std::nullopt;
}

// `haengt` is what the user saw. A letter that was given up since may have gone out, which he hasn't read
// yet.
Result<void> postausgang_erneut(AppState& state, std::string marke, std::optional<bool> haengt) {
  TRY(tamrek_app::postausgang_erneut(*TRY(sperren(*state.leser, "leser")), marke, haengt.value_or(true)));
  postausgang_im_hintergrund(state);
  return {};
}

// An edit that is given up has to be undone in the local copy, too. If the provider can't be asked now, the
// next sync does.
Result<void> postausgang_verwerfen(AppState& state, std::string marke) {
  auto leser = TRY(sperren(*state.leser, "leser"));
  TRY(tamrek_app::postausgang_verwerfen(*leser, marke));
  leser.loslassen();
  ++*state.sync_stand;
  nach_dem_verwerfen(state);
  return {};
}

// Of all mailboxes at the same time: one whose server is silent must not hold up the others.
tamrek_app::Result<uint64_t> postausgang_anstossen(AppState& state) {
  std::vector<std::future<tamrek_app::Result<uint64_t>>> laeufe;
  for (const std::string& konto : state.postfaecher->konten())
    laeufe.push_back(state.pool->run([&state, konto]() -> tamrek_app::Result<uint64_t> {
      auto postfach = TRY(state.postfaecher->oeffnen(konto));
      TRY(ruhe_beenden(postfach.store(), konto));
      return postausgang_leeren(state, konto);
    }));
  uint64_t summe = 0;
  std::optional<tamrek_app::ApiError> fehler;
  for (auto& lauf : laeufe) {
    const auto versandt = lauf.get();
    if (!versandt && !fehler) fehler = versandt.error();
    summe += versandt.value_or(0);
  }
  if (fehler) return std::unexpected(*fehler);
  return summe;
}

Result<Anlage> anlage_von_platte(AppState& state, std::string pfad) {
  return anlagen::aus_datei(anlagen::ordner(state.datenverzeichnis), pfad);
}

// A file that only the page has comes in pieces, each in base64: no window stands still for one of them.
Result<std::string> anlage_anfuegen(AppState& state, std::string marke, std::string daten) {
  const auto stueck = base::base64_decode(daten);
  if (!stueck) return std::unexpected("Der Anhang kam unlesbar an.");
  return anlagen::anfuegen(anlagen::ordner(state.datenverzeichnis), marke, *stueck);
}

// A message that is too long to be quoted goes along as a file.
Result<Anlage> anlage_aus_nachricht(AppState& state, std::string id, Kontowahl konto) {
  auto leser = TRY(Leser::oeffnen(state.datenverzeichnis));
  const auto nachricht = TRY(message(leser, konto, nachricht_suchen(state, konto, id)));
  if (!nachricht) return std::unexpected("Die Nachricht liegt hier nicht mehr.");
  const std::string inhalt = nachricht->html ? "<!doctype html><meta charset=\"utf-8\">" +
                                                   tamrek_app::htmlsicherheit::bereinigen(*nachricht->html)
                                             : base::join(nachricht->body, "\n\n");
  return Anlage{TRY(anlagen::anfuegen(anlagen::ordner(state.datenverzeichnis), "", inhalt)),
                std::string("Ursprüngliche Nachricht") + (nachricht->html ? ".html" : ".txt"),
                nachricht->html ? "text/html" : "text/plain", inhalt.size()};
}

void anlage_freigeben(AppState& state, std::string marke) {
  anlagen::freigeben(anlagen::ordner(state.datenverzeichnis), marke);
}

struct Entwurfsvermerk {
  std::string id;
  Kontowahl konto;
  std::string betreff, text;
  FIELDS(id, konto, betreff, text)
};

tamrek_app::Result<void> entwurf_vermerken(Leser& leser, Entwurfsvermerk vermerk) {
  return tamrek_app::entwurf_vermerken(leser, vermerk.konto, vermerk.id, vermerk.betreff, vermerk.text,
                                       now_ms());
}

}  // namespace

BEFEHLE(verfassen) {
  return {
      befehl("anlage_anfuegen", anlage_anfuegen, "marke", "daten").nebenher(),
      befehl("anlage_aus_nachricht", anlage_aus_nachricht, "id", "konto").nebenher(),
      befehl("anlage_freigeben", anlage_freigeben, "marke").nebenher(),
      befehl("anlage_von_platte", anlage_von_platte, "pfad")
          .nebenher()
          .abriss("Das Lesen der Datei ist abgerissen."),
      befehl("entwuerfe_vorhanden", konto_zuletzt(tamrek_app::entwuerfe_vorhanden), "folder", "konto"),
      befehl("entwurf_oeffnen", entwurf_oeffnen).nebenher(),
      befehl("entwurf_speichern", einreihen<tamrek_app::entwurf_speichern, false>, "konto").zu_ende(),
      befehl("entwurf_vermerk", konto_zuletzt(tamrek_app::entwurf_vermerk), "id", "konto"),
      befehl("entwurf_vermerken", entwurf_vermerken),
      befehl("postausgang", tamrek_app::postausgang),
      befehl("postausgang_anstossen", postausgang_anstossen).nebenher().abriss("Der Postausgang brach ab: "),
      befehl("postausgang_erneut", postausgang_erneut, "marke", "haengt").nebenher(),
      befehl("postausgang_verwerfen", postausgang_verwerfen, "marke").zu_ende(),
      befehl("senden", einreihen<tamrek_app::senden_voll, true>, "konto").zu_ende(),
  };
}

}  // namespace tamrek
