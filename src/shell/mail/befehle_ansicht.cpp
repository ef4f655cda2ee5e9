// How the user arranged folders, colours and clicks, and which addresses are the user's own.
#include "app/antwortempfaenger.h"
#include "app/dto/konto.h"
#include "base/try.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

tamrek_app::Result<void> folder_favorit(Leser& leser, std::string folder, bool favorit, Kontowahl konto) {
  return leser.folder_favorit(konto, folder, favorit);
}

Result<void> bin_ich_setzen(AppState& state, std::vector<std::string> adressen, bool wert) {
  for (const std::string& adresse : adressen)
    if (!adresse.contains('@')) return std::unexpected("„" + adresse + "“ ist keine Mailadresse.");
  return TRY(sperren(*state.leser, "leser"))->bin_ich_setzen(adressen, wert, now_ms());
}

// The colours are read for every list; that one waits for another is nothing to log.
Result<std::vector<tamrek_app::KategorieDto>> kategorie_farben(AppState& state) {
  return TRY(sperren(*state.leser))->kategorie_farben();
}

}  // namespace

BEFEHLE(ansicht) {
  return {
      befehl("antwort_empfaenger", tamrek_app::antwort_empfaenger, "konto", "id", "allen"),
      befehl("bin_ich_setzen", bin_ich_setzen, "adressen", "wert"),
      befehl("eigene_adressen", &Leser::eigene_adressen),
      befehl("eingeklappt", &Leser::eingeklappt),
      befehl("favoriten_reihe", &Leser::favoriten_reihe),
      befehl("favoriten_reihe_setzen", &Leser::favoriten_reihe_setzen, "reihe"),
      befehl("folder_favorit", folder_favorit, "folder", "favorit", "konto"),
      befehl("folder_reihenfolge", &Leser::folder_reihenfolge, "kennungen"),
      befehl("kategorie_farbe_setzen", &Leser::kategorie_farbe_setzen, "name", "farbe"),
      befehl("kategorie_farben", kategorie_farben)
          .nebenher()
          .abriss("Die Kategorien liessen sich nicht holen: "),
      befehl("kategorie_vergessen", &Leser::kategorie_vergessen, "name"),
      befehl("klick_liest", &Leser::klick_liest),
      befehl("klick_liest_setzen", &Leser::klick_liest_setzen, "an"),
      befehl("set_eingeklappt", &Leser::set_eingeklappt, "ja"),
      befehl("telefon_waehlt", &Leser::telefon_waehlt),
      befehl("telefon_waehlt_setzen", &Leser::telefon_waehlt_setzen, "an"),
  };
}

}  // namespace tamrek
