// How the user addresses people and signs, and what received signatures say.
#include "app/dto/signatur.h"
#include "app/leser/adressen.h"
#include "app/leser/signaturen.h"
#include "core/signaturkontakt.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"
#include "store/adressen.h"

namespace tamrek {
namespace {

using tamrek_core::Signaturkontakt;
using tamrek_store::Anrede;
using tamrek_store::AnredeEintrag;

struct AnredeDto {
  std::string adresse;
  Anrede anrede = Anrede::sie;
  bool gesetzt = false;  // by the user, not from the mail exchanged
  FIELDS(adresse, anrede, gesetzt)
};

AnredeDto anrede_dto(AnredeEintrag eintrag) {
  return {std::move(eintrag.adresse), eintrag.anrede,
          eintrag.herkunft == tamrek_store::AnredeHerkunft::gesetzt};
}

Result<std::optional<AnredeDto>> anrede(Leser& leser, std::string adresse, Kontowahl konto) {
  return TRY(tamrek_app::anrede(leser, konto, adresse)).transform(anrede_dto);
}

Result<std::vector<AnredeDto>> anreden(Leser& leser, Kontowahl konto) {
  std::vector<AnredeDto> liste;
  for (AnredeEintrag& eintrag : TRY(tamrek_app::anreden(leser, konto)))
    liste.push_back(anrede_dto(std::move(eintrag)));
  return liste;
}

Result<void> anrede_setzen(AppState& state, std::string adresse, std::string anrede, Kontowahl konto) {
  if (anrede != "du" && anrede != "sie") return std::unexpected("Unbekannte Anrede: " + anrede);
  auto leser = TRY(sperren(*state.leser, "leser"));
  if (!TRY(tamrek_app::anrede_setzen(*leser, konto, adresse, anrede == "du" ? Anrede::du : Anrede::sie,
                                     now_ms())))
    return std::unexpected("„" + adresse + "“ ist keine Mailadresse.");
  return {};
}

auto signaturkontakt_abgleich(Leser& leser, std::optional<std::string> id, Signaturkontakt kontakt,
                              Kontowahl konto) {
  return tamrek_app::signaturkontakt_abgleich(leser, konto, id.value_or(""), kontakt);
}

struct Uebernahme {
  std::string id;  // "" for a new contact
  Signaturkontakt kontakt;
  std::optional<std::string> ordner;
  FIELDS(id, kontakt, ordner)
  DEFAULTED(id)
};

Result<tamrek_app::KontaktUebernahmeDto> signaturkontakt_uebernehmen(AppState& state, Uebernahme neu,
                                                                     Kontowahl konto) {
  auto postfach = TRY(state.postfaecher->oeffnen(konto));
  return TRY(listen_neu(state, postfach.signaturkontakt_uebernehmen(neu.id, neu.kontakt, neu.ordner)));
}

}  // namespace

BEFEHLE(anreden) {
  return {
      befehl("anrede", anrede, "adresse", "konto"),
      befehl("anrede_setzen", anrede_setzen, "adresse", "anrede", "konto"),
      befehl("anrede_vergessen", konto_zuletzt(tamrek_app::anrede_vergessen), "adresse", "konto"),
      befehl("anreden", anreden, "konto"),
      befehl("signatur_angaben", tamrek_app::signatur_angaben),
      befehl("signatur_angaben_setzen", tamrek_app::signatur_angaben_setzen, "angaben"),
      befehl("signaturen", tamrek_app::signaturen),
      befehl("signaturen_setzen", tamrek_app::signaturen_setzen, "liste"),
      befehl("signaturkontakt_abgleich", signaturkontakt_abgleich, "id", "kontakt", "konto"),
      befehl("signaturkontakt_uebernehmen", signaturkontakt_uebernehmen, "konto")
          .zu_ende()
          .abriss("Das Uebernehmen brach ab: "),
  };
}

}  // namespace tamrek
