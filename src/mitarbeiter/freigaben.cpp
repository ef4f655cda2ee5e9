#include <algorithm>
#include <array>
#include <charconv>

#include "base/try.h"
#include "base/unicode.h"
#include "mitarbeiter/karten.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

struct Aktionszeile {
  int64_t id = 0;
  std::string werkzeug, argumente;
  Aktionsstand status = Aktionsstand::laeuft;
  std::string ergebnis;
  int64_t zeit = 0;
  FIELDS(id, werkzeug, argumente, status, ergebnis, zeit)

  Aktion lesen() && {
    return {id,
            std::move(werkzeug),
            flaches_json(argumente).value_or(Json()),
            status,
            flaches_json(ergebnis).value_or(Json()),
            zeit};
  }
};

struct Getanes {
  Aktionszeile aktion;
  bool selbst = false;
  FIELDS(aktion, selbst)
};

struct Entscheidung {
  enum class Art {
    ja,
    nein,
    neu
  } art = Art::nein;  // neu: the time for a yes is over, he wants to see it again
  std::optional<int64_t> nummer;
};

std::optional<int64_t> ganze_zahl(std::string_view text) {
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  int64_t zahl = 0;
  const auto [ende, fehler] = std::from_chars(text.data(), text.data() + text.size(), zahl);
  if (fehler != std::errc() || ende != text.data() + text.size()) return std::nullopt;
  return zahl;
}

// In lower case, without what stands between them.
std::vector<std::string> blosse_worte(std::string_view text) {
  std::string klein = base::lower(text);
  std::ranges::replace_if(
      klein, [](char c) { return c == '!' || c == ',' || c == '.' || c == ':'; }, ' ');
  const std::string gerafft = base::collapse_space(klein);
  const auto worte = base::split(gerafft, ' ');
  return {worte.begin(), worte.end()};
}

// "Freigabe 17: ja, bitte senden!" and the like. Only whole messages of these words decide anything: what
// says more is for the model.
std::optional<Entscheidung> entscheidung_lesen(std::string_view text) {
  static constexpr std::array ja_worte = {
      "ja",           "senden",       "ja bitte",        "ja senden",       "freigeben",         "bestätigen",
      "bitte senden", "ja ausführen", "ja bitte senden", "bitte ausführen", "ja bitte ausführen"};
  static constexpr std::array nein_worte = {"nein",       "ablehnen",       "abbrechen",
                                            "nein danke", "nicht senden",   "bitte nicht senden",
                                            "doch nicht", "nein doch nicht"};
  std::vector<std::string> worte = blosse_worte(text);
  Entscheidung ergebnis;
  if (const auto stelle = std::ranges::find(worte, "freigabe"); stelle != worte.end()) {
    const auto zahl = stelle + 1 == worte.end() ? std::nullopt : ganze_zahl(*(stelle + 1));
    if (!zahl || *zahl < 1) return std::nullopt;
    ergebnis.nummer = zahl;
    worte.erase(stelle, stelle + 2);
  }
  const std::string rest = base::join(worte, " ");
  using enum Entscheidung::Art;
  if (std::ranges::find(ja_worte, rest) != ja_worte.end())
    ergebnis.art = ja;
  else if (ergebnis.nummer && rest == "neu vorbereiten")
    ergebnis.art = neu;
  else if (std::ranges::find(nein_worte, rest) == nein_worte.end())
    return std::nullopt;
  return ergebnis;
}

// The same as the button of that name.
bool ruft_halt(std::string_view text) {
  const std::string alles = base::join(blosse_worte(text), " ");
  return alles == "stopp" || alles == "stop" || alles == "halt";
}

// "Nein, morgen erst", "Stopp, ich frage erst Eva" and "Doch nicht": what is under way isn't meant any more.
// "Halt mir den Freitag frei" is another order.
bool widerruft(std::string_view text) {
  static constexpr std::string_view rufe[] = {"nein", "warte", "moment", "stopp", "stop", "halt"};
  const auto gelesen = entscheidung_lesen(text);
  const std::string klein = base::lower(base::trim(text));
  return (gelesen && gelesen->art == Entscheidung::Art::nein) ||
         std::ranges::any_of(rufe, [&](std::string_view ruf) {
           return klein.starts_with(ruf) &&
                  (klein.size() == ruf.size() || std::string_view(",.!;:\n").contains(klein[ruf.size()]));
         });
}

}  // namespace

std::string ohne_zustimmungen(std::string antwort) {
  constexpr std::string_view anfang = "```vorschlaege", ende = "```";
  const auto naechster = [&](size_t ab) {
    const auto gleich = [](char a, char b) { return (a >= 'A' && a <= 'Z' ? a + ('a' - 'A') : a) == b; };
    const auto rest = std::ranges::search(antwort.begin() + static_cast<ptrdiff_t>(ab), antwort.end(),
                                          anfang.begin(), anfang.end(), gleich);
    return rest.empty() ? antwort.npos : static_cast<size_t>(rest.begin() - antwort.begin());
  };
  for (size_t stelle = 0; (stelle = naechster(stelle)) != antwort.npos;) {
    stelle += anfang.size();
    const size_t schluss = antwort.find(ende, stelle);
    const auto alle = Json::parse(std::string_view(antwort).substr(stelle, schluss - stelle));
    if (schluss == antwort.npos || !alle || !alle->is_list()) continue;
    Json erlaubte = Json::list();
    for (size_t i = 0; i < alle->size(); ++i) {
      const auto gelesen = entscheidung_lesen(alle->at(i).text_or());
      const bool nur_nein = gelesen && gelesen->art == Entscheidung::Art::nein && !gelesen->nummer;
      if (!gelesen || nur_nein) erlaubte.push_back(alle->at(i));
    }
    if (erlaubte.size() < alle->size())
      antwort.replace(stelle, schluss - stelle, "\n" + erlaubte.write() + "\n");
  }
  return antwort;
}

namespace {

// `gefragt`: when the user was shown it; 0: he wasn't asked.
Result<int64_t> eintragen(Speicher& speicher, int64_t arbeit, std::string_view werkzeug,
                          const Json& argumente, Aktionsstand status, int64_t now, int64_t gefragt) {
  return TRY(speicher.db().one<int64_t>(
      "INSERT INTO aktionen(arbeit,werkzeug,argumente,status,zeit,gefragt,gespraech) VALUES "
      "(?1,?2,?3,?4,?5,?6,coalesce((SELECT gespraech FROM arbeit WHERE id=?1),1)) RETURNING id",
      arbeit, werkzeug, argumente.write(), status, now, gefragt));
}

}  // namespace

Result<int64_t> Speicher::aktion_beginnen(int64_t arbeit, std::string_view werkzeug, const Json& argumente,
                                          int64_t now) {
  return eintragen(*this, arbeit, werkzeug, argumente, Aktionsstand::laeuft, now, 0);
}

Result<void> Speicher::aktion_ende(int64_t aktion, Aktionsstand status, const Json& ergebnis) {
  TRY(db_->run("UPDATE aktionen SET status=?,ergebnis=? WHERE id=?", status, ergebnis.write(), aktion));
  return {};
}

Result<void> Speicher::klaeren_lassen(int64_t aktion, int64_t now) {
  return auftrag(TRY(db_->one<int64_t>("SELECT gespraech FROM aktionen WHERE id=?", aktion)),
                 Auftragsart::klaerung, {.aktion = aktion}, now);
}

Result<std::optional<Aktion>> Speicher::unklare(int64_t aktion) {
  auto zeile = TRY(db_->first<Aktionszeile>(
      "SELECT id,werkzeug,argumente,status,ergebnis,zeit FROM aktionen WHERE id=? AND status IN (?,?)",
      aktion, Aktionsstand::ausgang_pruefen, Aktionsstand::ausgang_unbekannt));
  if (!zeile) return std::nullopt;
  return std::move(*zeile).lesen();
}

Result<std::vector<Aktion>> Speicher::aktionen(int64_t gespraech, bool nebenher) {
  std::vector<Aktion> alle;
  // A company system may have answered a megabyte, and the chat asks for this several times a second.
  for (Aktionszeile& jede : TRY(db_->all<Aktionszeile>(
           "SELECT id,werkzeug,argumente,status,CASE WHEN length(ergebnis)>4000 THEN "
           "json_quote(substr(ergebnis,1,4000)||' …') ELSE ergebnis END,zeit FROM "
           "aktionen WHERE gespraech=? OR ? AND arbeit IN (SELECT id FROM arbeit WHERE "
           "art IN ('ereignis','impuls')) ORDER BY id DESC LIMIT 100",
           gespraech, nebenher)))
    alle.push_back(std::move(jede).lesen());
  return alle;
}

Result<std::vector<Aktion>> Speicher::geschriebenes(int64_t gespraech) {
  std::vector<Aktion> alle;
  for (Aktionszeile& jede : TRY(db_->all<Aktionszeile>(
           "SELECT a.id,a.werkzeug,a.argumente,a.status,a.ergebnis,a.zeit FROM aktionen a JOIN arbeit b ON "
           "b.id=a.arbeit WHERE a.gespraech=? AND a.argumente<>'{}' AND (a.status IN "
           "('freigabe','abgelaufen') OR a.werkzeug IN ('mail.entwurf','mail.senden') AND a.status<>"
           "'nicht_ausgefuehrt' OR EXISTS(SELECT 1 FROM arbeit k WHERE k.art='klaerung' AND k.status IN "
           "('wartet','laeuft') AND json_extract(k.inhalt,'$.aktion')=a.id)) AND CASE WHEN "
           "json_valid(b.inhalt) THEN "
           "coalesce(json_extract(b.inhalt,'$.bereinigt'),0)=0 END ORDER BY a.id DESC LIMIT 40",
           gespraech)))
    alle.push_back(std::move(jede).lesen());
  return alle;
}

Result<std::vector<Frueheres>> Speicher::bisher(int64_t arbeit, std::string_view werkzeug) {
  std::vector<Frueheres> alle;
  for (Getanes& jedes : TRY(db_->all<Getanes>(
           "WITH nebenher AS (SELECT id FROM arbeit WHERE art IN ('ereignis','impuls')) SELECT "
           "id,werkzeug,argumente,status,ergebnis,zeit,arbeit IN (?1,(SELECT "
           "json_extract(inhalt,'$.teilVon') FROM arbeit WHERE id=?1 AND json_valid(inhalt))) IS TRUE FROM "
           "aktionen WHERE werkzeug=?2 AND (status!=?3 OR ergebnis=?4) AND (arbeit=?1 OR ?1 IN nebenher AND "
           "arbeit IN nebenher) ORDER BY id DESC LIMIT 500",
           arbeit, werkzeug, Aktionsstand::nicht_ausgefuehrt, Json(anders_gewollt).write())))
    alle.push_back({std::move(jedes.aktion).lesen(), jedes.selbst});
  return alle;
}

Result<std::optional<Aktion>> Speicher::letzte_tat(int64_t gespraech, std::string_view werkzeug,
                                                   int64_t vor_arbeit) {
  auto zeile = TRY(db_->first<Aktionszeile>(
      "SELECT id,werkzeug,argumente,status,ergebnis,zeit FROM aktionen WHERE "
      "gespraech=? AND werkzeug=? AND arbeit<? AND status=? ORDER BY id DESC LIMIT 1",
      gespraech, werkzeug, vor_arbeit, Aktionsstand::erledigt));
  if (!zeile) return std::nullopt;
  return std::move(*zeile).lesen();
}

Result<std::optional<Aktion>> Speicher::vorige_karte(int64_t aktion) {
  auto zeile = TRY(db_->first<Aktionszeile>(
      "SELECT id,werkzeug,argumente,status,ergebnis,zeit FROM aktionen WHERE id=(SELECT text->>'$.statt' "
      "FROM "
      "nachrichten WHERE rolle='freigabe' AND CASE WHEN json_valid(text) THEN text->>'$.id'=? END)",
      aktion));
  if (!zeile) return std::nullopt;
  return std::move(*zeile).lesen();
}

Result<Aktion> Speicher::freigabe(int64_t gespraech, int64_t aktion, bool verfallene) {
  auto zeile =
      TRY(db_->first<Aktionszeile>("SELECT id,werkzeug,argumente,status,ergebnis,zeit FROM aktionen WHERE "
                                   "id=? AND gespraech=? AND CASE WHEN ? THEN status IN "
                                   "('freigabe','abgelaufen') ELSE status='bestaetigt' END",
                                   aktion, gespraech, verfallene));
  if (!zeile) return std::unexpected("Diese Freigabe ist nicht mehr offen.");
  if (!flaches_json(zeile->argumente)) return std::unexpected("Diese Freigabe ist nicht lesbar.");
  return std::move(*zeile).lesen();
}

Result<bool> Speicher::freigabe_beginnen(int64_t aktion, bool einmalig) {
  return TRY(db_->changed("UPDATE aktionen SET status=? WHERE id=? AND status=?",
                          einmalig ? Aktionsstand::versendet : Aktionsstand::laeuft, aktion,
                          Aktionsstand::bestaetigt)) == 1;
}

Result<void> Speicher::freigabe_verschieben(int64_t aktion) {
  TRY(db_->run("UPDATE aktionen SET status=? WHERE id=?", Aktionsstand::bestaetigt, aktion));
  return {};
}

Result<bool> Speicher::vorschau(int64_t arbeit, std::string_view werkzeug, const Json& argumente, int64_t now,
                                int64_t statt) {
  return db_->transaction([&]() -> Result<bool> {
    // It may be doing the rest of its order. One that is through goes on with what is decided here.
    if (!TRY(db_->changed(
            "UPDATE arbeit SET status=CASE WHEN status IN ('wartet','laeuft') THEN status ELSE ? END "
            "WHERE id=? AND status!=?",
            Auftragsstand::freigabe, arbeit, Auftragsstand::abgebrochen)))
      return false;
    const int64_t id =
        TRY(eintragen(*this, arbeit, werkzeug, argumente, Aktionsstand::freigabe, now, laufzeit()));
    Json karte =
        base::as_json(Aktion{id, std::string(werkzeug), argumente, Aktionsstand::freigabe, Json(), now});
    if (statt) karte.set("statt", statt);
    TRY(sagen(arbeit, "freigabe", karte.write(), now));
    return true;
  });
}

Result<std::optional<Aktion>> Speicher::karte(int64_t arbeit, int64_t gehoert) {
  auto zeile = TRY(db_->first<Aktionszeile>(
      "SELECT id,werkzeug,argumente,status,ergebnis,zeit FROM aktionen WHERE arbeit=? AND "
      "gefragt>0 AND id>? ORDER BY id DESC LIMIT 1",
      arbeit, gehoert));
  if (!zeile) return std::nullopt;
  return std::move(*zeile).lesen();
}

Result<void> Speicher::auf_freigabe_warten(int64_t arbeit, const Auftrag& inhalt) {
  return db_->transaction([&]() -> Result<void> {
    TRY(fortsetzen(arbeit, inhalt));
    const auto offene = TRY(karte(arbeit, inhalt.gehoert));
    if (!offene || offene->entschieden()) return {};
    return db_->run("UPDATE arbeit SET status=? WHERE id=? AND status=?", Auftragsstand::freigabe, arbeit,
                    Auftragsstand::wartet);
  });
}

Result<bool> Speicher::rueckmeldung(int64_t aktion) {
  return TRY(db_->changed(
             "UPDATE arbeit SET status=? WHERE id=(SELECT arbeit FROM aktionen WHERE id=?) AND status=?",
             Auftragsstand::wartet, aktion, Auftragsstand::freigabe)) == 1;
}

Result<void> Speicher::steht_bei(int64_t aktion, int64_t frage) {
  TRY(db_->run("UPDATE arbeit SET frage=? WHERE id=(SELECT arbeit FROM aktionen WHERE id=?)", frage, aktion));
  return {};
}

Result<void> Speicher::entscheidung(int64_t aktion, bool ja, int64_t frage, int64_t now) {
  // A no is never too late: the job that asked may have more to do.
  const auto gefragt = TRY(db_->first<std::optional<int64_t>>(
      "SELECT iif(status='freigabe',gefragt,NULL) FROM aktionen WHERE id=? AND status IN "
      "('freigabe','abgelaufen')",
      aktion));
  if (!gefragt) return std::unexpected("Diese Freigabe ist nicht mehr offen.");
  if (ja && (!*gefragt || laufzeit() - **gefragt > freigabe_gilt_ms))
    return std::unexpected("Die Freigabe ist abgelaufen. Bitte im Chat neu vorbereiten lassen.");
  const auto gespraech =
      TRY(db_->one<int64_t>("UPDATE aktionen SET status=? WHERE id=? RETURNING gespraech",
                            ja ? Aktionsstand::bestaetigt : Aktionsstand::abgelehnt, aktion));
  TRY(steht_bei(aktion, frage));
  if (ja) return auftrag(gespraech, Auftragsart::freigabe, {.aktion = aktion}, now, frage);
  TRY(rueckmeldung(aktion));
  TRY(nachricht(gespraech, "assistent", "Aktion abgelehnt; sie wird nicht ausgeführt.", now, frage));
  return {};
}

Result<void> Speicher::entscheiden(int64_t gespraech, int64_t aktion, bool ja, int64_t now) {
  if (!TRY(db_->one<bool>("SELECT EXISTS(SELECT 1 FROM aktionen WHERE id=? AND gespraech=?)", aktion,
                          gespraech)))
    return std::unexpected("Diese Freigabe gehört zu einem anderen Gespräch.");
  // What comes of it stands where the card does, so that the job's next card comes after it.
  const auto frage =
      TRY(db_->first<int64_t>("SELECT frage FROM nachrichten WHERE rolle='freigabe' AND gespraech=? AND "
                              "CASE WHEN json_valid(text) THEN json_extract(text,'$.id')=? END",
                              gespraech, aktion));
  return db_->transaction([&] { return entscheidung(aktion, ja, frage.value_or(0), now); });
}

namespace {

constexpr const char* noch_nicht_zu_sehen =
    "Diese Vorschau war noch nicht ganz zu sehen. Bitte prüfe sie und entscheide sie mit ihren "
    "Schaltflächen. Ich habe nichts freigegeben.";

// The card that a yes or no without a number is about, or what the program says to it. Neither: it answers no
// card, but the assistant.
struct Gemeint {
  std::optional<int64_t> karte;
  std::string einwand = {};
};

// It must be the one that stands last, and the only one. What was done meanwhile may stand below it, and what
// has decided nothing: of that no job came.
Result<Gemeint> gemeinte_karte(Speicher& speicher, int64_t gespraech, int64_t gesehen, bool ja) {
  const auto letzte = TRY(speicher.db().first<Chatnachricht>(
      "SELECT id,rolle,text,zeit,vom_modell FROM nachrichten WHERE gespraech=? AND rolle IN "
      "('nutzer','assistent','freigabe') AND (frage=0 OR frage IN (SELECT frage FROM arbeit)) ORDER BY CASE "
      "frage WHEN 0 THEN id ELSE frage END DESC,id DESC LIMIT 1",
      gespraech));
  if (!letzte || letzte->rolle != "freigabe") return Gemeint{};
  const auto karte = Json::parse(letzte->text).value_or(Json())["id"].int64();
  // Older ones that nobody can approve any more aren't meant.
  const auto offene = TRY(speicher.db().all<int64_t>(
      "SELECT id FROM aktionen WHERE gespraech=? AND (id=? AND status IN ('freigabe','abgelaufen') OR "
      "status='freigabe' AND gefragt>=?) ORDER BY id",
      gespraech, karte, speicher.laufzeit() - freigabe_gilt_ms));
  if (offene.empty() || !karte) return Gemeint{};
  // What the work on the side wants he has not asked for: it may have come from a stranger's mail.
  const bool bestellt = TRY(speicher.db().one<bool>(
                 "SELECT EXISTS(SELECT 1 FROM aktionen a JOIN arbeit b ON b.id=a.arbeit WHERE a.id=? AND "
                 "b.art='chat')",
                 *karte)),
             ungesehen = letzte->id > gesehen;
  if (ungesehen && !bestellt) return Gemeint{};
  if (offene != std::vector{*karte}) {
    std::string nummern;  // the page says what they are
    for (const int64_t jede : offene) nummern += (nummern.empty() ? "" : ", ") + std::to_string(jede);
    return Gemeint{.einwand = "Bitte nenne die Freigabenummer, zum Beispiel „Freigabe " +
                              std::to_string(*karte) +
                              ": ja bitte senden“. Ich habe nichts freigegeben. Offen: " + nummern};
  }
  // What appeared while he wrote he can't say yes to, nor to a card whose end he hasn't come to. A no is to
  // what he has ordered, whether he has read it or not.
  if (ungesehen && ja) return Gemeint{.einwand = noch_nicht_zu_sehen};
  if (!bestellt)
    return Gemeint{.einwand =
                       "Diese Vorschau kommt aus der Hintergrundarbeit. Bitte entscheide sie mit ihren "
                       "Schaltflächen. Ich habe nichts freigegeben."};
  return Gemeint{.karte = karte};
}

}  // namespace

Result<void> Speicher::annehmen(const Eingabe& eingabe, int64_t now,
                                const std::function<Result<std::string>()>& noch) {
  const int64_t gespraech = eingabe.gespraech.value_or(allgemein);
  return db_->transaction([&]() -> Result<void> {
    if (TRY(db_->first<bool>("SELECT archiviert FROM gespraeche WHERE id=?", gespraech)).value_or(true))
      return std::unexpected("Bitte das Gespräch vor dem Fortsetzen wieder öffnen.");
    const auto gelesen = eingabe.vorgeschlagen ? std::nullopt : entscheidung_lesen(eingabe.text);
    const Entscheidung::Art art = gelesen.value_or(Entscheidung()).art;
    const bool ja = art == Entscheidung::Art::ja;
    Gemeint gemeint{.karte = gelesen ? gelesen->nummer : std::nullopt};
    if (gelesen && !gelesen->nummer)
      gemeint = TRY(gemeinte_karte(*this, gespraech, eingabe.gesehen.value_or(0), ja));
    const int64_t id = TRY(nachricht(gespraech, "nutzer", eingabe.text, now));
    TRY(db_->run("UPDATE nachrichten SET frage=id WHERE id=?", id));

    if (!eingabe.vorgeschlagen && ruft_halt(eingabe.text))
      return abbrechen(gespraech, now, noch ? TRY(noch()) : "");
    std::string antwort = std::move(gemeint.einwand);
    if (!gemeint.karte && antwort.empty()) return beantworten(eingabe, id, now);
    if (gemeint.karte)
      antwort = art == Entscheidung::Art::neu ? TRY(erneut(gespraech, *gemeint.karte, id, now))
                                              : TRY(getippt(eingabe, *gemeint.karte, ja, id, now));
    if (!antwort.empty()) TRY(nachricht(gespraech, "assistent", antwort, now, id));
    return {};
  });
}

Result<void> Speicher::widerrufen(int64_t gespraech, int64_t frage, int64_t now) {
  TRY(halbe_antwort_behalten(gespraech, now));
  const auto aktionen = TRY(db_->all<std::optional<int64_t>>(
      // Other orders that wait go on: they are about something else.
      "UPDATE arbeit SET status='abgebrochen' WHERE gespraech=?1 AND status IN ('wartet','laeuft') AND "
      "(id=(SELECT id FROM arbeit WHERE gespraech=?1 AND art='chat' AND status IN ('wartet','laeuft') ORDER "
      "BY "
      "status='laeuft' DESC,id DESC LIMIT 1) OR art='freigabe' AND frage=(SELECT max(id) FROM nachrichten "
      "WHERE gespraech=?1 AND "
      "rolle='nutzer' AND id<?2)) RETURNING iif(art='freigabe',json_extract(inhalt,'$.aktion'),NULL)",
      gespraech, frage));
  for (const auto& jede : aktionen)
    if (jede &&
        TRY(db_->changed("UPDATE aktionen SET status='freigabe' WHERE id=? AND status='bestaetigt'", *jede)))
      TRY(entscheidung(*jede, /*ja=*/false, frage, now));
  return {};
}

Result<void> Speicher::beantworten(const Eingabe& eingabe, int64_t frage, int64_t now) {
  const int64_t gespraech = eingabe.gespraech.value_or(allgemein);
  // What answers no card is about what is under way.
  if (!eingabe.vorgeschlagen && widerruft(eingabe.text)) TRY(widerrufen(gespraech, frage, now));
  return auftrag(gespraech, Auftragsart::chat,
                 {.text = eingabe.text,
                  .nachricht = frage,
                  .eingefuegt = eingabe.eingefuegt,
                  .vorgeschlagen = eingabe.vorgeschlagen,
                  .postfach = eingabe.postfach.value_or(""),
                  .kontext = eingabe.kontext.value_or(Json())},
                 now, frage);
}

Result<std::string> Speicher::getippt(const Eingabe& eingabe, int64_t karte, bool ja, int64_t frage,
                                      int64_t now) {
  const auto vorschau =
      TRY(db_->first<int64_t>("SELECT id FROM nachrichten WHERE rolle='freigabe' AND json_valid(text) AND "
                              "json_extract(text,'$.id')=? AND gespraech=?",
                              karte, eingabe.gespraech.value_or(allgemein)));
  if (!vorschau) return "Für diese Freigabe liegt keine Vorschau im Chat vor. Bitte neu vorbereiten lassen.";
  // Whoever wrote it before the card was there had its number from somebody else.
  if (ja && eingabe.gesehen && *vorschau > *eingabe.gesehen) return noch_nicht_zu_sehen;
  TRY(db_->run("SAVEPOINT entscheidung"));  // a decision that fails leaves nothing of itself
  const auto entschieden = entscheidung(karte, ja, frage, now);
  if (!entschieden) TRY(db_->run("ROLLBACK TO entscheidung"));
  TRY(db_->run("RELEASE entscheidung"));
  if (!entschieden) {
    TRY(steht_bei(karte, frage));
    return entschieden.error().text();
  }
  return "Freigabe " + std::to_string(karte) + ": " +
         (ja ? "Bestätigt. Ich führe genau die gezeigte Aktion aus."
             : "Abgelehnt. Die Aktion wird nicht ausgeführt.");
}

Result<std::string> Speicher::erneut(int64_t gespraech, int64_t karte, int64_t frage, int64_t now) {
  if (const auto verfallen = freigabe(gespraech, karte, /*verfallene=*/true); !verfallen)
    return verfallen.error().text();
  TRY(steht_bei(karte, frage));
  TRY(auftrag(gespraech, Auftragsart::freigabe, {.aktion = karte, .neu = true}, now, frage));
  return "";
}

}  // namespace tamrek::mitarbeiter
