// How the user arranged folders, colours and clicks, and which addresses are the user's own.
#include "app/dto/konto.h"
#include "app/konto.h"
#include "app/leser/adressen.h"
#include "app/leser/antwortempfaenger.h"
#include "app/leser/einstellungen.h"
#include "app/leser/mail.h"
#include "base/try.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

tamrek_app::Result<void> folder_favorit(Leser& leser, std::string folder, bool favorit, Kontowahl konto) {
  return tamrek_app::folder_favorit(leser, konto, folder, favorit);
}

Result<void> bin_ich_setzen(AppState& state, std::vector<std::string> adressen, bool wert) {
  for (const std::string& adresse : adressen)
    if (!adresse.contains('@')) return std::unexpected("„" + adresse + "“ ist keine Mailadresse.");
  return tamrek_app::bin_ich_setzen(*TRY(sperren(*state.leser, "leser")), adressen, wert, now_ms());
}

// Whom an answer goes to, also when another device has just filed the message.
Result<tamrek_app::EmpfaengerDto> antwort_empfaenger(AppState& state, std::string id, Kontowahl konto,
                                                     bool allen) {
  id = nachricht_suchen(state, konto, id);
  return TRY(tamrek_app::antwort_empfaenger(*TRY(sperren(*state.leser, "leser")), konto, id, allen));
}

// The colours are read for every list; that one waits for another is nothing to log.
Result<std::vector<tamrek_app::KategorieDto>> kategorie_farben(AppState& state) {
  return tamrek_app::kategorie_farben(*TRY(sperren(*state.leser)));
}

}  // namespace

BEFEHLE(ansicht) {
  return {
      befehl("antwort_empfaenger", antwort_empfaenger, "id", "konto", "allen").nebenher(),
      befehl("bin_ich_setzen", bin_ich_setzen, "adressen", "wert"),
      befehl("eigene_adressen", tamrek_app::eigene_adressen),
      befehl("eingeklappt", tamrek_app::eingeklappt),
      befehl("favoriten_reihe", tamrek_app::favoriten_reihe),
      befehl("favoriten_reihe_setzen", tamrek_app::favoriten_reihe_setzen, "reihe"),
      befehl("folder_favorit", folder_favorit, "folder", "favorit", "konto"),
      befehl("folder_reihenfolge", tamrek_app::folder_reihenfolge, "kennungen"),
      befehl("kategorie_farbe_setzen", tamrek_app::kategorie_farbe_setzen, "name", "farbe"),
      befehl("kategorie_farben", kategorie_farben)
          .nebenher()
          .abriss("Die Kategorien liessen sich nicht holen: "),
      befehl("kategorie_vergessen", tamrek_app::kategorie_vergessen, "name"),
      befehl("klick_liest", tamrek_app::klick_liest),
      befehl("klick_liest_setzen", tamrek_app::klick_liest_setzen, "an"),
      befehl("set_eingeklappt", tamrek_app::set_eingeklappt, "ja"),
      befehl("telefon_waehlt", tamrek_app::telefon_waehlt),
      befehl("telefon_waehlt_setzen", tamrek_app::telefon_waehlt_setzen, "an"),
  };
}

}  // namespace tamrek
