// How long a user with 100,000 messages waits for the first screen of the list: from the start of the process
// to the answer, beside the same with an empty mailbox. Needs 1.5 GB.
//
//   bench_start [FOLDER]    keeps the mailbox in this folder and uses it again, as bench_leser does
#include "app/leser.h"
#include "gesamt/programm.h"
#include "postfach.h"
#include "vergleich.h"

namespace {

void erste_zeilen(const std::filesystem::path& daten) {
  Programm programm(daten);
  programm.rufen(
      "messages_neu",
      base::Json::object({{"konto", bench::konto}, {"anzahl", 100}, {"kennt", base::Json::list()}}));
  programm.abbrechen();
}

}  // namespace

int main(int argc, char** argv) {
  const bench::Ordner voll(argc > 1 ? argv[1] : ""), leer("");
  bench::fuellen(bench::ok(tamrek_app::Leser::oeffnen(voll.pfad / "TAMREK")).store(), 100'000);
  bench::Vergleich vergleich;
  vergleich(
      "first screen after the start", 1.5, [&] { erste_zeilen(voll.pfad); },
      [&] { erste_zeilen(leer.pfad); });
  return vergleich.ergebnis();
}
