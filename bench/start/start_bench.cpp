// How long a user with 100,000 messages waits for the first list: from the start of the process to the
// answer, against the same list read by a process that does nothing else. Needs some 3 GB in the temporary
// folder.
#include <stdexcept>

#include "../store/post.h"
#include "app/dto/mail.h"
#include "app/leser.h"
#include "gesamt/programm.h"
#include "vergleich.h"

namespace {

template <class T, class E>
T ok(std::expected<T, E> ergebnis) {
  if (!ergebnis) throw std::runtime_error(ergebnis.error().text());
  if constexpr (!std::is_void_v<T>) return std::move(*ergebnis);
}

// Answers the account.
std::string fuellen(const std::filesystem::path& daten) {
  auto leser = ok(tamrek_app::Leser::oeffnen(daten));
  tamrek_store::Store& store = leser.store();
  bench::Post post;
  std::string konto;
  for (int i = 0; i < 1000; ++i)
    ok(store.gebuendelt([&]() -> tamrek_store::Result<void> {
      for (int j = 0; j < 100; ++j) {
        const auto mail = post.naechste();
        if (konto.empty()) {
          konto = mail.account;
          if (auto da = store.ensure_account(konto, konto, konto, "graph"); !da) return da;
        }
        if (auto gut = store.upsert_message(mail); !gut) return gut;
      }
      return {};
    }));
  ok(store.set_meta("ms_konto", konto));
  return konto;
}

}  // namespace

int main() {
  const auto basis = std::filesystem::temp_directory_path() / ("tamrek-bench-" + std::to_string(getpid()));
  const std::string konto = fuellen(basis / "TAMREK");
  bench::Vergleich vergleich;
  vergleich(
      "first list after the start", 2.5,
      [&] {
        Programm programm(basis);
        programm.rufen("messages", base::Json::object({{"folder", nullptr}, {"konto", konto}}));
        programm.abbrechen();
      },
      [&] {
        auto leser = ok(tamrek_app::Leser::oeffnen(basis / "TAMREK"));
        base::Json::parse(base::to_json(ok(leser.messages(konto, {}, 10'000)))).value();
      });
  std::filesystem::remove_all(basis);
  return vergleich.ergebnis();
}
