#include <algorithm>
#include <map>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/gedaechtnis.h"
#include "mitarbeiter/worte.h"

namespace tamrek::mitarbeiter {

namespace {

bool sicher(double wert) {
  return wert >= sicher_genug && wert <= 1;
}

std::string nur_zeichen(std::string_view text) {
  const std::string klein = base::lower(text);
  std::string rest;
  for (const char32_t zeichen : base::chars(klein))
    if (base::is_alnum(zeichen) || zeichen == '@') base::append_char(rest, zeichen);
  return rest;
}

// Accounts, addresses and the like: what a mistake or a stranger would want to have remembered.
bool ist_angabe(std::string_view wort) {
  const auto ziffer = [](char c) { return c >= '0' && c <= '9'; };
  const std::string kern = nur_zeichen(wort);
  const auto ziffern = static_cast<size_t>(std::ranges::count_if(kern, ziffer));
  return wort.contains('@') || (kern.size() >= 4 && ziffern > 0 && ziffern < kern.size()) || ziffern > 8;
}

// The user may have said "yes" to an answer that repeats a stranger's mail. That isn't his statement.
bool in_eigenen_worten(std::string_view text, std::string_view zitat, std::string_view nachricht) {
  const std::string gesagt = nur_zeichen(nachricht), gerafft = base::collapse_space(text);
  return gesagter_anteil(text, zitat).gesagte > 0 &&
         std::ranges::all_of(base::split(gerafft, ' '), [&](std::string_view wort) {
           return !ist_angabe(wort) || gesagt.contains(nur_zeichen(wort));
         });
}

// Models name threads and facts as they like, "atlas/budget". Whatever says more than a name has to be his.
bool ist_name(std::string_view text) {
  const auto teile = worte(text);
  return teile.size() <= 3 && std::ranges::none_of(teile, ist_angabe);
}

bool hoechstens(std::string_view text, size_t zeichen) {
  return !base::blank(text) && base::char_count(text) <= zeichen;
}

struct Faktstand {
  int64_t aktuell = 0;
  bool gesperrt = false;
  FIELDS(aktuell, gesperrt)
};

// One analysis on its way into the tables, inside the transaction.
class Aufnahme {
public:
  Aufnahme(Speicher& speicher, int64_t gespraech, const Analyseherkunft& herkunft, int64_t jetzt)
      : speicher_(speicher), gespraech_(gespraech), db_(speicher.db()), herkunft_(herkunft), jetzt_(jetzt) {}

  Result<void> alles(const ThemenAnalyse& analyse) {
    auto text = TRY(
        db_.first<std::string>("SELECT text FROM nachrichten WHERE id=? AND gespraech=? AND rolle='nutzer'",
                               herkunft_.nachricht, gespraech_));
    if (!text) return std::unexpected("Diese Nachricht gibt es im Gespräch nicht.");
    nachricht_ = std::move(*text);
    for (const ThemenVorschlag& jedes : analyse.themen) TRY(zuordnen(jedes));
    for (const FaktVorschlag& jeder : analyse.fakten) TRY(aufnehmen(jeder));
    TRY(db_.run("INSERT INTO gedaechtnis_analysen VALUES(?,?)", herkunft_.nachricht, jetzt_));
    // An answer that is under way would be thrown away and asked for again.
    if (analyse.themen.empty() && analyse.fakten.empty()) return {};
    return speicher_.revision_erhoehen(gespraech_, jetzt_);
  }

private:
  // What the model has got wrong costs itself only.
  Result<void> zuordnen(const ThemenVorschlag& vorschlag) {
    std::string titel(base::trim(vorschlag.titel));
    if (!hoechstens(titel, 120) || !sicher(vorschlag.sicherheit)) return {};
    auto bekannt = TRY(faden_namens(titel));
    if (!bekannt && !darf_heissen(titel)) {
      titel = base::first_chars(TRY(speicher_.thema(gespraech_)).titel, 120);
      bekannt = TRY(faden_namens(titel));
    }
    const int64_t faden =
        bekannt
            ? TRY(faden_ziel(speicher_, gespraech_, *bekannt))
            : TRY(db_.one<int64_t>("INSERT INTO gedaechtnis_faeden(gespraech,titel) VALUES(?,?) RETURNING id",
                                   gespraech_, titel));
    // The database layer binds no fractions; their JSON text becomes one in the column.
    TRY(db_.run("INSERT OR IGNORE INTO gedaechtnis_zuordnung VALUES(?,?,CAST(? AS REAL))",
                herkunft_.nachricht, faden, base::to_json(vorschlag.sicherheit)));
    faeden_[base::lower(base::trim(vorschlag.titel))] = faden;
    return {};
  }

  bool darf_heissen(std::string_view name) const { return ist_name(name) || gedeckt(name, nachricht_); }

  Result<std::optional<int64_t>> faden_namens(std::string_view titel) {
    return TRY(
        db_.first<int64_t>("SELECT f.id FROM gedaechtnis_faeden f JOIN gespraech_themen g ON "
                           "g.gespraech=f.gespraech WHERE g.thema=(SELECT thema FROM gespraech_themen "
                           "WHERE gespraech=?) AND lower(f.titel)=lower(?) ORDER BY f.id LIMIT 1",
                           gespraech_, titel));
  }

  Result<void> aufnehmen(const FaktVorschlag& vorschlag) {
    const auto faden = faeden_.find(base::lower(base::trim(vorschlag.thema)));
    const auto zitat = woertlich(nachricht_, vorschlag.zitat);
    const auto satz = zitat ? aussage_mit(nachricht_, *zitat) : std::nullopt;
    if (!sicher(vorschlag.sicherheit) || faden == faeden_.end() || !satz || !hoechstens(*satz, 1000) ||
        !in_eigenen_worten(vorschlag.text, *zitat, nachricht_) || !hoechstens(vorschlag.schluessel, 200) ||
        !hoechstens(vorschlag.text, 1000) || !hoechstens(vorschlag.zitat, 1200) ||
        base::char_count(vorschlag.begruendung) > 500)
      return {};
    const auto erinnerung =
        TRY(fakt_fuer(vorschlag, base::lower(base::trim(vorschlag.schluessel)), faden->second));
    if (!erinnerung) return {};
    const Faktstand stand = TRY(
        db_.one<Faktstand>("SELECT aktuell,gesperrt FROM gedaechtnis_erinnerungen WHERE id=?", *erinnerung));
    if (stand.gesperrt) return {};  // only the user himself lets it count again
    if (TRY(bekannt(*erinnerung, *satz, stand))) return {};

    const int64_t version = TRY(version_einfuegen(speicher_, {.erinnerung = *erinnerung,
                                                              .text = *satz,
                                                              .beleg = herkunft_.nachricht,
                                                              .zitat = *zitat,
                                                              .quelle = "KI-Ableitung: " + herkunft_.modell,
                                                              .zeit = jetzt_}));
    // What the user corrects was wrong: nothing is left to decide.
    if (stand.aktuell == 0 || vorschlag.korrektur) {
      TRY(db_.run("UPDATE gedaechtnis_konflikte SET status='geklärt' WHERE erinnerung=? AND status='offen'",
                  *erinnerung));
      TRY(db_.run("UPDATE gedaechtnis_erinnerungen SET aktuell=? WHERE id=?", version, *erinnerung));
    } else {
      TRY(db_.run("INSERT INTO gedaechtnis_konflikte(erinnerung,alt,neu,grund,zeit) VALUES(?,?,?,?,?)",
                  *erinnerung, stand.aktuell, version, "Abweichende Aussage: " + vorschlag.begruendung,
                  jetzt_));
    }
    return {};
  }

  // None when the model names one that it can't mean.
  Result<std::optional<int64_t>> fakt_fuer(const FaktVorschlag& vorschlag, const std::string& schluessel,
                                           int64_t faden) {
    // It has only to be the same next time.
    const std::string verdeckt = base::fnv1a_hex(schluessel);
    const auto gleicher =
        TRY(db_.first<int64_t>("SELECT e.id FROM gedaechtnis_erinnerungen e JOIN gespraech_themen g ON "
                               "g.gespraech=e.gespraech WHERE g.thema=(SELECT thema FROM gespraech_themen "
                               "WHERE gespraech=?) AND e.schluessel IN (?,?) ORDER BY e.id LIMIT 1",
                               gespraech_, schluessel, verdeckt));
    if (vorschlag.bestehend <= 0) {
      if (gleicher) return *gleicher;
      return TRY(db_.one<int64_t>(
          "INSERT INTO gedaechtnis_erinnerungen(id,gespraech,faden,schluessel) VALUES(" NEUES_GEMERKTES
          ",?,?,?) RETURNING id",
          gespraech_, faden, darf_heissen(schluessel) ? schluessel : verdeckt));
    }
    const auto im_thema = TRY(fakten(speicher_, gespraech_));
    if (std::ranges::find(herkunft_.gezeigt, vorschlag.bestehend) == herkunft_.gezeigt.end() ||
        std::ranges::find(im_thema, vorschlag.bestehend, &Fakt::erinnerung) == im_thema.end() ||
        (gleicher && *gleicher != vorschlag.bestehend))
      return std::nullopt;
    return vorschlag.bestehend;
  }

  Result<bool> bekannt(int64_t erinnerung, std::string_view text, const Faktstand& stand) {
    return TRY(db_.one<bool>(
        "SELECT EXISTS(SELECT 1 FROM gedaechtnis_versionen v WHERE v.erinnerung=? AND v.text=? AND ("
        "v.id=? OR EXISTS(SELECT 1 FROM gedaechtnis_konflikte k WHERE k.neu=v.id AND k.status='offen')))",
        erinnerung, text, stand.aktuell));
  }

  Speicher& speicher_;
  const int64_t gespraech_;
  tamrek_store::Datenbank& db_;
  const Analyseherkunft& herkunft_;
  const int64_t jetzt_;
  std::string nachricht_;
  std::map<std::string, int64_t> faeden_;  // by title in lower case
};

}  // namespace

Result<bool> analyse_fertig(Speicher& speicher, int64_t nachricht) {
  return TRY(speicher.db().one<bool>("SELECT EXISTS(SELECT 1 FROM gedaechtnis_analysen WHERE nachricht=?)",
                                     nachricht));
}

Result<void> analyse_speichern(Speicher& speicher, int64_t gespraech, const Analyseherkunft& herkunft,
                               const ThemenAnalyse& analyse, int64_t jetzt) {
  if (!TRY(ged_beleg_erlaubt(speicher, herkunft.nachricht)))
    return std::unexpected("Die ursprüngliche Nachricht wurde aus der Gedächtnisnutzung entfernt.");
  if (analyse.themen.size() > 4 || analyse.fakten.size() > 8)
    return std::unexpected("Zu viele Themen oder Erinnerungen in einer Analyse.");
  return speicher.db().transaction([&]() -> Result<void> {
    if (TRY(speicher.gedaechtnis_revision()) != herkunft.revision ||
        TRY(speicher.abgebrochen(herkunft.arbeit)))
      return std::unexpected("Gedächtnis oder Auftrag hat sich geändert; Analyse verworfen.");
    if (TRY(analyse_fertig(speicher, herkunft.nachricht))) return {};
    return Aufnahme(speicher, gespraech, herkunft, jetzt).alles(analyse);
  });
}

Result<int64_t> version_einfuegen(Speicher& speicher, const Fakt& fakt) {
  return TRY(speicher.db().one<int64_t>(
      "INSERT INTO gedaechtnis_versionen(erinnerung,nummer,text,beleg,zitat,quelle,zeit) SELECT "
      "?1,coalesce(max(nummer),0)+1,?2,?3,?4,?5,?6 FROM gedaechtnis_versionen WHERE erinnerung=?1 RETURNING "
      "id",
      fakt.erinnerung, fakt.text, fakt.beleg, fakt.zitat, fakt.quelle, fakt.zeit));
}

Result<void> thema_verbinden(Speicher& speicher, int64_t gespraech, int64_t thema, int64_t jetzt) {
  auto& db = speicher.db();
  return db.transaction([&]() -> Result<void> {
    if (!TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM gedaechtnis_themen WHERE id=?)", thema)))
      return std::unexpected("Thema nicht gefunden.");
    if (TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM arbeit WHERE gespraech=? AND art IN "
                         "('chat','freigabe') AND status IN ('wartet','laeuft','freigabe'))",
                         gespraech)))
      return std::unexpected(
          "Bitte laufende Aufträge dieses Gesprächs vor dem Themenwechsel abschließen oder stoppen.");
    TRY(db.run("UPDATE gespraech_themen SET thema=? WHERE gespraech=?", thema, gespraech));
    TRY(speicher.revision_erhoehen(gespraech, jetzt));
    return speicher.setzen("kontextStand:" + std::to_string(gespraech), "");
  });
}

}  // namespace tamrek::mitarbeiter
