// What happens at the provider while the user waits: rules, out of office, folders, single messages.
#include "app/api.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/konto.h"
#include "base/try.h"
#include "shell/befehle/hilfen.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {
namespace {

using tamrek_app::Api;
using tamrek_app::FolderDto;

// ---- rules. They don't wait for a running sync.

Antwort<base::Sperre<Api>::Griff> kern_sofort(AppState& state) {
  constexpr std::string_view belegt = "Der Kern gleicht gerade ab — gleich noch einmal versuchen.";
  return sofort_sperren(*state.kern, belegt, belegt);
}

Antwort<std::vector<tamrek_core::Regel>> regeln(AppState& state, Kontowahl konto) {
  return TRY(kern_sofort(state))->regeln(konto);
}
Antwort<void> regel_anlegen(AppState& state, tamrek_core::NeueRegel regel, Kontowahl konto) {
  return TRY(kern_sofort(state))->regel_anlegen(konto, regel);
}
Antwort<void> regel_loeschen(AppState& state, Kontowahl konto, std::string id) {
  return TRY(kern_sofort(state))->regel_loeschen(konto, id);
}

// ---- folders and messages. The lists are read again afterwards.

auto ordner_anlegen(AppState& state, Api& kern, std::string name, std::optional<std::string> eltern,
                    Kontowahl konto) {
  return listen_neu(state, kern.ordner_anlegen(konto, name, eltern));
}
auto ordner_leeren(AppState& state, Api& kern, std::string ordner, Kontowahl konto) {
  return listen_neu(state, kern.ordner_leeren(konto, ordner));
}

Antwort<uint64_t> ordner_nachziehen(AppState& state, std::string ordner, Kontowahl konto) {
  std::string account = tamrek_app::konto_oder_verbundenes(konto, "");
  if (account.empty()) account = TRY(TRY(sperren(*state.leser, "leser"))->konto()).value_or("");
  auto kern = TRY(sperren(*state.kern));
  return listen_neu(state, kern->sync_ordner_von(account, ordner, now_ms()));
}

tamrek_app::ApiResult<bool> nachricht_zurueckholen(AppState& state, Api& kern, std::string id,
                                                   Kontowahl konto) {
  auto da = kern.nachricht_auffrischen(konto, id);
  if (da.value_or(false)) ++*state.sync_stand;
  return da;
}

}  // namespace

BEFEHLE(postfach) {
  return {
      befehl("abwesenheit", &Api::abwesenheit, "konto").abriss("Das Nachsehen brach ab: "),
      befehl(
          "abwesenheit_setzen",
          [](Api& kern, tamrek_app::AbwesenheitDto neu, Kontowahl konto) {
            return kern.abwesenheit_setzen(konto, neu);
          },
          "neu", "konto")
          .abriss("Das Einstellen brach ab: "),
      befehl("kann_abwesenheit", &Api::kann_abwesenheit, "konto").abriss("Das Nachsehen brach ab: "),
      befehl("nachricht_zurueckholen", nachricht_zurueckholen, "id", "konto")
          .abriss("Das Zurueckholen brach ab: "),
      befehl("ordner_anlegen", ordner_anlegen, "name", "eltern", "konto").abriss("Das Anlegen brach ab: "),
      befehl("ordner_leeren", ordner_leeren, "ordner", "konto").abriss("Das Leeren brach ab: "),
      befehl("ordner_nachziehen", ordner_nachziehen, "ordner", "konto").abriss("Das Nachziehen brach ab: "),
      befehl("regel_anlegen", regel_anlegen, "konto").abriss("Das Anlegen der Regel ist abgerissen."),
      befehl("regel_loeschen", regel_loeschen, "konto", "id").abriss("Das Löschen der Regel ist abgerissen."),
      befehl("regeln", regeln, "konto").abriss("Die Regelabfrage ist abgerissen."),
  };
}

}  // namespace tamrek
