// The spam filter: telling it about mail that came through, and the calls of its page.
#include <array>
#include <charconv>

#include "app/dto/mail.h"
#include "app/sperrwerk/sperrwerk.h"
#include "shell/befehle/hilfen.h"
#include "shell/befehle/spamfilter.h"
#include "shell/rahmen/befehl.h"
#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek {
namespace {

using base::Json;
using std::string;
using tamrek_app::Recht;

Antwort<Json> mail_feedback(AppState& state, string id, Kontowahl konto, string aktion) {
  auto leser = TRY(sperren(*state.leser, "leser"));
  if (!konto) konto = TRY(leser->konto());
  if (!konto) return std::unexpected("Kein Postfach verbunden.");
  const auto nachricht = TRY(leser->message(konto, id));
  leser.loslassen();
  if (!nachricht) return std::unexpected("Nachricht nicht gefunden.");
  return state.sperrwerk->mail_feedback(aktion, *konto, *nachricht);
}

// ---- the page's calls of tools

string hexadezimal(int64_t zahl) {
  std::array<char, 16> ziffern;
  return {ziffern.data(), std::to_chars(ziffern.begin(), ziffern.end(), zahl, 16).ptr};
}

constexpr int64_t frage_gilt_ms = 300'000;

struct Rueckfrage {
  string marke, werkzeug, text;
  FIELDS(marke, werkzeug, text)
};

struct Rufantwort {
  std::optional<Json> ergebnis;
  std::optional<Rueckfrage> rueckfrage;
  FIELDS(ergebnis, rueckfrage)
};

// Only the page of the spam filter calls tools.
Antwort<std::vector<Recht>> rechte_von(std::string_view plugin) {
  if (plugin == "sperr-werk") return std::vector{Recht::quarantaene_lesen, Recht::quarantaene_schreiben};
  return std::unexpected("„" + string(plugin) + "“ ist nicht installiert.");
}

Antwort<Rufantwort> ausfuehren(AppState& state, const OffenerRuf& ruf) {
  const auto* werkzeug = TRY(werkzeuge::pruefen(ruf.werkzeug, TRY(rechte_von(ruf.plugin))));
  return Rufantwort{.ergebnis = TRY(werkzeuge::ausfuehren(state, *werkzeug, ruf.argumente))};
}

Antwort<Rufantwort> rufen(AppState& state, string plugin, string name, Json argumente) {
  const auto* werkzeug = TRY(werkzeuge::pruefen(name, TRY(rechte_von(plugin))));
  OffenerRuf ruf{std::move(plugin), std::move(name), std::move(argumente), now_ms()};
  if (!werkzeug->folgenreich()) return ausfuehren(state, ruf);

  Rueckfrage frage{.werkzeug = ruf.werkzeug, .text = werkzeuge::frage_text(*werkzeug, ruf.argumente)};
  auto offene = TRY(sperren(*state.offene_rufe));
  std::erase_if(*offene,
                [&](const auto& eintrag) { return ruf.angelegt - eintrag.second.angelegt >= frage_gilt_ms; });
  for (int64_t zeit = ruf.angelegt; frage.marke.empty() || offene->contains(frage.marke); ++zeit)
    frage.marke = "wz-" + hexadezimal(zeit);
  offene->emplace(frage.marke, std::move(ruf));
  return Rufantwort{.rueckfrage = std::move(frage)};
}

// Whatever the answer, the question is gone: a call is carried out once at most.
Antwort<Rufantwort> freigeben(AppState& state, string marke, bool ja) {
  const auto eintrag = TRY(sperren(*state.offene_rufe))->extract(marke);
  if (!eintrag)
    return std::unexpected(
        "Diese Rückfrage gilt nicht mehr — sie ist entweder beantwortet oder zu alt. Der Chat muss sie neu "
        "stellen.");
  const OffenerRuf& ruf = eintrag.mapped();
  if (ja) return ausfuehren(state, ruf);
  return Rufantwort{.ergebnis = Json::object({{"abgelehnt", true}, {"werkzeug", ruf.werkzeug}})};
}

}  // namespace

BEFEHLE(spamfilter) {
  return {
      befehl("smtp_mail_feedback", mail_feedback, "id", "konto", "action"),
      befehl("werkzeug_freigeben", freigeben, "marke", "ja"),
      befehl("werkzeug_rufen", rufen, "plugin", "werkzeug", "argumente"),
  };
}

}  // namespace tamrek
