// How long a user with 100,000 messages waits for the first list: from the start of the process to the
// answer, against the same list read by a process that does nothing else. Needs 1.5 GB.
//
//   bench_start [FOLDER]    keeps the mailbox in this folder and uses it again, as bench_leser does
#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "gesamt/programm.h"
#include "postfach.h"
#include "vergleich.h"

namespace {

using bench::ok;

}  // namespace

int main(int argc, char** argv) {
  const bench::Ordner ordner(argc > 1 ? argv[1] : "");
  const auto daten = ordner.pfad / "TAMREK";
  bench::fuellen(ok(tamrek_app::Leser::oeffnen(daten)).store(), 100'000);
  bench::Vergleich vergleich;
  vergleich(
      "first list after the start", 2.5,
      [&] {
        Programm programm(ordner.pfad);
        programm.rufen("messages", base::Json::object({{"folder", nullptr}, {"konto", bench::konto}}));
        programm.abbrechen();
      },
      [&] {
        auto leser = ok(tamrek_app::Leser::oeffnen(daten));
        base::Json::parse(base::to_json(ok(messages(leser, bench::konto, {}, 10'000)))).value();
      });
  return vergleich.ergebnis();
}
