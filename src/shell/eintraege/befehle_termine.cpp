// Appointments at the provider, invitations, the calendars' colours and the reminders.
#include "app/dto/ablage.h"
#include "app/erinnerungen.h"
#include "app/konto.h"
#include "app/leser/einstellungen.h"
#include "shell/eintraege/einladung.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

using std::optional;
using std::string;
using tamrek_app::Postfach;

struct Einladungsbescheid {
  string id, antwort;
  optional<string> kommentar;
  bool senden = false;
  FIELDS(id, antwort, kommentar, senden)
};

Result<void> beantworten(AppState& state, Einladungsbescheid bescheid, Kontowahl konto) {
  const string& wort = bescheid.antwort;
  using enum tamrek_core::Einladungsantwort;
  optional<tamrek_core::Einladungsantwort> antwort;
  if (wort == "zusagen") antwort = zusagen;
  if (wort == "vorbehalt") antwort = vorlaeufig;
  if (wort == "absagen") antwort = absagen;
  if (!antwort) return std::unexpected("Unbekannte Antwort auf eine Einladung: „" + wort + "“.");
  return einladung_beantworten(state, konto, bescheid.id, *antwort, bescheid.kommentar, bescheid.senden);
}

// Nobody is invited to what has begun long ago without the user's looking at it.
bool einladung_gilt(const base::Json& termin) {
  return !termin["id"].text_or().empty() || !termin["teilnehmer"].size() ||
         termin["beginnMs"].int64().value_or(0) > now_ms();
}

// The colours are asked for beside the calendar; that one waits for another is nothing to log.
Result<std::map<string, string>> kalender_farben(AppState& state) {
  return tamrek_app::kalender_farben(*TRY(sperren(*state.leser)));
}
Result<void> kalender_farbe_setzen(AppState& state, string adresse, optional<string> farbe) {
  return tamrek_app::kalender_farbe_setzen(*TRY(sperren(*state.leser)), adresse, farbe);
}

// ---- reminders

namespace erinnerungen = tamrek_app::erinnerungen;

using erinnerungen::Speicher;

Result<int32_t> erinnerung_vorlauf(Leser& leser, Kontowahl konto) {
  const string account = TRY(erinnerungen::konto_fuer(leser.store(), konto));
  return TRY(Speicher::lesen(leser.store(), account, TRY(hauptkonto(leser)) == account)).minuten;
}

Result<void> erinnerung_einstellen(Leser& leser, Kontowahl konto, int32_t minuten) {
  const string account = TRY(erinnerungen::konto_fuer(leser.store(), konto));
  return Speicher::aendern(leser.store(), account, false,
                           [&](Speicher& speicher) { return speicher.einstellen(minuten); });
}

Result<void> erinnerung_quittieren(Leser& leser, string konto, string schluessel,
                                   optional<uint32_t> schlummer_minuten) {
  const string account = TRY(erinnerungen::konto_fuer(leser.store(), konto));
  return Speicher::aendern(leser.store(), account, false, [&](Speicher& speicher) {
    return speicher.quittieren(schluessel, schlummer_minuten, now_ms());
  });
}

}  // namespace

BEFEHLE(termine) {
  return {
      befehl("einladung_beantworten", beantworten, "konto").bestellt().abriss("Die Antwort brach ab: "),
      befehl("erinnerung_einstellen", erinnerung_einstellen, "konto", "minuten").nebenher(),
      befehl("erinnerung_quittieren", erinnerung_quittieren, "konto", "schluessel", "schlummerMinuten")
          .nebenher(),
      befehl("erinnerung_vorlauf", erinnerung_vorlauf, "konto").nebenher(),
      befehl("erinnerungen", [](Leser& leser) { return erinnerungen::abfragen(leser.store(), now_ms); })
          .nebenher(),
      befehl("kalender_farbe_setzen", kalender_farbe_setzen, "adresse", "farbe")
          .nebenher()
          .abriss("Die Farbe liess sich nicht setzen: "),
      befehl("kalender_farben", kalender_farben)
          .nebenher()
          .abriss("Die Kalenderfarben liessen sich nicht holen: "),
      befehl("serie_verschieben", am_postfach(&Postfach::serie_verschieben), "konto")
          .bestellt()
          .abriss("Das Speichern brach ab: "),
      befehl("serie_verluste", am_postfach(&Postfach::serie_verluste), "konto")
          .nebenher()
          .abriss("Das Nachschlagen brach ab: "),
      befehl("termin_entfernen", am_postfach(&Postfach::termin_entfernen), "id", "beginnMs", "konto")
          .bestellt()
          .abriss("Das Loeschen brach ab: "),
      befehl("termin_holen", am_postfach(&Postfach::termin_holen), "id", "konto")
          .nebenher()
          .abriss("Das Nachschlagen brach ab: "),
      befehl("termin_speichern", am_postfach(&Postfach::termin_speichern), "konto")
          .bestellt(einladung_gilt)
          .abriss("Das Speichern brach ab: "),
  };
}

}  // namespace tamrek
