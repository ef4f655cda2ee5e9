// What happens at the provider while the user waits: rules, out of office, folders, single messages.
#include "app/api.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/konto.h"
#include "base/leistung.h"
#include "core/textabgleich.h"
#include "shell/abgleich/postausgang.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"
#include "shell/rahmen/hintergrund.h"

namespace tamrek {
namespace {

using tamrek_app::Postfach;

Result<uint64_t> ordner_nachziehen(AppState& state, std::string ordner, Kontowahl konto) {
  std::string account = tamrek_app::konto_oder_verbundenes(konto, "");
  if (account.empty()) account = TRY(hauptkonto(*TRY(sperren(*state.leser, "leser")))).value_or("");
  return listen_neu(state,
                    tamrek_app::Api::ordner_abgleichen(kern_schrittweise(state), account, ordner, now_ms()));
}

Result<uint64_t> ordner_leeren(AppState& state, std::string ordner, Kontowahl konto) {
  auto postfach = TRY(state.postfaecher->oeffnen(konto));
  (void)postausgang_leeren(state, postfach.konto());  // what the user has just thrown away goes with the rest
  auto ergebnis = listen_neu(state, postfach.ordner_leeren(ordner));
  // What was to go into the folder has waited, and there may be room again for mail that found none.
  postausgang_im_hintergrund(state);
  auto geloescht = TRY(std::move(ergebnis));
  const uint64_t anzahl = geloescht.size();
  // The index may be busy for long.
  state.pool->post([&state, ordner, konto = postfach.konto(), geloescht = std::move(geloescht)] {
    (void)ordner_nachziehen(state, ordner, konto);  // what was thrown away meanwhile is still there
    if (const auto weg = tamrek_app::Api::aus_dem_index(kern_schrittweise(state), konto, geloescht); !weg)
      leistung::fehler("Suchindex nicht bereinigt: " + weg.error().text());
  });
  return anzahl;
}

// A message that is gone here but not at the provider. False: nor there, or its mailbox isn't connected.
Result<bool> nachricht_zurueckholen(AppState& state, std::string id, Kontowahl konto) {
  const bool da = TRY(TRY(state.postfaecher->oeffnen(konto)).nachricht_auffrischen(id));
  if (da) ++*state.sync_stand;
  return da;
}

}  // namespace

BEFEHLE(postfach) {
  return {
      befehl("abwesenheit", am_postfach(&Postfach::abwesenheit), "konto")
          .nebenher()
          .abriss("Das Nachsehen brach ab: "),
      befehl("abwesenheit_setzen", am_postfach(&Postfach::abwesenheit_setzen), "neu", "konto")
          .zu_ende()
          .abriss("Das Einstellen brach ab: "),
      befehl("html_mit_text", tamrek_core::html_mit_text, "html", "text"),
      befehl("kann_abwesenheit", am_postfach(&Postfach::kann_abwesenheit), "konto")
          .nebenher()
          .abriss("Das Nachsehen brach ab: "),
      befehl("nachricht_zurueckholen", nachricht_zurueckholen, "id", "konto")
          .zu_ende()
          .abriss("Das Zurueckholen brach ab: "),
      befehl("ordner_anlegen", postfach_aendern(&Postfach::ordner_anlegen), "name", "eltern", "konto")
          .zu_ende()
          .abriss("Das Anlegen brach ab: "),
      befehl("ordner_leeren", ordner_leeren, "ordner", "konto").zu_ende().abriss("Das Leeren brach ab: "),
      befehl("ordner_nachziehen", ordner_nachziehen, "ordner", "konto")
          .nebenher()
          .abriss("Das Nachziehen brach ab: "),
      befehl("regel_anlegen", am_postfach(&Postfach::regel_anlegen), "konto")
          .zu_ende()
          .abriss("Das Anlegen der Regel ist abgerissen."),
      befehl("regel_loeschen", am_postfach(&Postfach::regel_loeschen), "id", "konto")
          .zu_ende()
          .abriss("Das Löschen der Regel ist abgerissen."),
      befehl("regeln", am_postfach(&Postfach::regeln), "konto")
          .nebenher()
          .abriss("Die Regelabfrage ist abgerissen."),
  };
}

}  // namespace tamrek
