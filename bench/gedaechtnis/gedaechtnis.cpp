#include <cstdlib>
#include <fstream>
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

constexpr int64_t gespraech = 1;  // as in fuellen.sql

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
  std::ifstream datei(FUELLEN);
  const std::string sql(std::istreambuf_iterator<char>(datei), {});
  ok(speicher.db().transaction([&] { return speicher.db().script(sql); }));
}

// Vectors without a model.
class Wuerfel : public Einbetter {
public:
  const std::string& raum() const override { return raum_; }
  Result<std::vector<Vektor>> einbetten(const std::vector<std::string>& texte) override {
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
    vergleich("  beside a plain query of all facts", 12, arbeit, blank);
  };
  messen("the page's state, as JSON",
         [&] { base::to_json(ok(gedaechtnis_stand(speicher, gespraech, tamrek::now_ms()))); });
  messen("its first screen, as JSON",
         [&] { base::to_json(ok(gedaechtnis_stand(speicher, gespraech, tamrek::now_ms(), 40))); });
  messen("a search for words",
         [&] { ok(gedaechtnis_suchen(speicher, gespraech, "Was war der Wert im Angebot?")); });
  messen("the context of an answer", [&] {
    ok(zusammenstellen(speicher, gespraech, {}, {.system = "Du hilfst.", .max_tokens = 6'000},
                       Json::object({{"art", "chat"}, {"nutzerauftrag", "Was war der Wert im Angebot?"}}),
                       std::nullopt));
  });
  Wuerfel wuerfel;
  while (ok(gedaechtnis_suchen(speicher, gespraech, "Angebot", &wuerfel))["indexiert"].int64() < 5'000) {
  }
  messen("a search for words and meaning",
         [&] { ok(gedaechtnis_suchen(speicher, gespraech, "Angebot", &wuerfel)); });

  std::filesystem::remove_all(ordner);
  return vergleich.ergebnis();
}
