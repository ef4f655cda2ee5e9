#include <cstdlib>
#include <random>
#include <stdexcept>

#include "base/zeit.h"
#include "mitarbeiter/bedeutung.h"
#include "mitarbeiter/gedaechtnisstand.h"
#include "mitarbeiter/kontext.h"
#include "vergleich.h"

// What the user waits for with 20,000 messages and 5,000 facts in one topic: the page of the memory, a
// search, and what the model gets to see with each answer. The plain query beside them reads the same facts.
namespace {

using namespace tamrek::mitarbeiter;
using base::Json;

template <class T, class E>
T ok(std::expected<T, E> ergebnis) {
  if constexpr (requires { ergebnis.error().meldung(); }) {
    if (!ergebnis) throw std::runtime_error(ergebnis.error().meldung());
  } else {
    if (!ergebnis) throw std::runtime_error(ergebnis.error().text());
  }
  if constexpr (!std::is_void_v<T>) return std::move(*ergebnis);
}

void fuellen(Speicher& speicher) {
  auto& db = speicher.db();
  ok(db.transaction([&] {
    return db.script(R"(
      CREATE TEMP TABLE worte(nr INTEGER PRIMARY KEY, wort TEXT);
      WITH RECURSIVE z(i) AS (SELECT 0 UNION ALL SELECT i+1 FROM z WHERE i<4999)
        INSERT INTO worte SELECT i, lower(hex(randomblob(3)))||'wort' FROM z;
      WITH RECURSIVE z(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM z WHERE i<20000)
        INSERT INTO nachrichten(id,rolle,text,zeit,gespraech)
        SELECT i, CASE i%2 WHEN 1 THEN 'nutzer' ELSE 'assistent' END,
          (SELECT group_concat(wort,' ') FROM worte WHERE nr BETWEEN (i*37)%4900 AND (i*37)%4900+60)||' Angebot', i, 1
        FROM z;
      INSERT INTO gedaechtnis_faeden(id,gespraech,titel) SELECT nr+1, 1, 'Faden '||nr FROM worte WHERE nr<100;
      INSERT INTO gedaechtnis_zuordnung SELECT id, id%100+1, 0.9 FROM nachrichten WHERE rolle='nutzer';
      INSERT INTO gedaechtnis_erinnerungen(id,gespraech,faden,schluessel,aktuell)
        SELECT nr+1, 1, nr%100+1, wort||'/wert'||nr, nr+1 FROM worte;
      INSERT INTO gedaechtnis_versionen(id,erinnerung,nummer,text,beleg,zitat,quelle,zeit)
        SELECT nr+1, nr+1, 1, 'Der Wert von '||wort||' ist '||nr, nr*4+1, 'Angebot', 'KI-Ableitung: m', nr FROM worte;
      INSERT INTO gedaechtnis_abschnitte(gespraech,von,bis,inhalt,quelle_hash,modell,zeit)
        SELECT 1, nr*40+1, nr*40+40, '{"zusammenfassung":"Es ging um '||wort||'","behandelteNachrichten":[],"notizen":[]}',
          '', 'm', nr FROM worte WHERE nr<495;
      DROP TABLE worte;)");
  }));
}

// Vectors without a model.
class Wuerfel : public Einbetter {
public:
  const std::string& raum() const override { return raum_; }
  Ergebnis<std::vector<Vektor>> einbetten(const std::vector<std::string>& texte) override {
    std::vector<Vektor> alle;
    for (const std::string& text : texte) {
      std::mt19937 zufall(static_cast<unsigned>(std::hash<std::string>()(text)));
      Vektor& vektor = alle.emplace_back(384);
      for (float& wert : vektor) wert = static_cast<float>(zufall() % 2'000) - 1'000;
    }
    return alle;
  }

private:
  const std::string raum_ = "wuerfel";
};

}  // namespace

int main() {
  std::string ordner = "/tmp/bench_gedaechtnis.XXXXXX";
  if (!mkdtemp(ordner.data())) return 1;
  Speicher speicher = ok(Speicher::oeffnen(ordner));
  fuellen(speicher);

  bench::Vergleich vergleich;
  const auto blank = [&] {
    int64_t laenge = 0;
    ok(
        speicher.db().each("SELECT e.schluessel,v.text,v.zitat,n.text FROM gedaechtnis_erinnerungen e JOIN "
                           "gedaechtnis_versionen v "
                           "ON v.id=e.aktuell JOIN nachrichten n ON n.id=v.beleg",
                           [&](tamrek_store::Row& row) {
                             std::string a, b, c, d;
                             row.read(a, b, c, d);
                             laenge += static_cast<int64_t>(a.size() + b.size() + c.size() + d.size());
                           }));
    if (laenge == 0) std::abort();
  };
  const auto messen = [&](const char* name, auto&& arbeit) {
    vergleich.zeitgrenze(name, 0.1, arbeit);
    vergleich("  beside a plain query of all facts", 20, arbeit, blank);
  };
  messen("the page's state, as JSON",
         [&] { base::to_json(ok(gedaechtnis_stand(speicher, tamrek::now_ms()))); });
  messen("a search for words", [&] { ok(gedaechtnis_suchen(speicher, "Was war der Wert im Angebot?")); });
  messen("the context of an answer", [&] {
    ok(zusammenstellen(speicher, {}, {.system = "Du hilfst.", .max_tokens = 6'000},
                       Json::object({{"art", "chat"}, {"nutzerauftrag", "Was war der Wert im Angebot?"}}),
                       std::nullopt));
  });
  Wuerfel wuerfel;
  while (ok(gedaechtnis_suchen(speicher, "Angebot", &wuerfel))["indexiert"].int64() < 5'000) {
  }
  messen("a search for words and meaning", [&] { ok(gedaechtnis_suchen(speicher, "Angebot", &wuerfel)); });

  std::filesystem::remove_all(ordner);
  return vergleich.ergebnis();
}
