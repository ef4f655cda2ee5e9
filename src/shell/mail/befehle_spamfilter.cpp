// Tells the spam filter about mail that came through.
#include "app/dto/mail.h"
#include "app/konto.h"
#include "app/leser/mail.h"
#include "app/sperrwerk/sperrwerk.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

using base::Json;
using std::string;

Result<Json> mail_feedback(AppState& state, string id, Kontowahl konto, string aktion) {
  auto leser = TRY(sperren(*state.leser, "leser"));
  if (!konto) konto = TRY(hauptkonto(*leser));
  if (!konto) return std::unexpected("Kein Postfach verbunden.");
  const auto nachricht = TRY(message(*leser, konto, id));
  leser.loslassen();
  if (!nachricht) return std::unexpected("Nachricht nicht gefunden.");
  return state.sperrwerk->mail_feedback(aktion, *konto, *nachricht);
}

}  // namespace

BEFEHLE(spamfilter) {
  return {
      befehl("smtp_mail_feedback", mail_feedback, "id", "konto", "action").zu_ende(),
  };
}

}  // namespace tamrek
