// New versions of the program.
#include "base/result.h"
#include "shell/start/updates.h"

#include <unistd.h>

#ifdef __linux__
#include <linux/close_range.h>
#endif

#include <algorithm>
#include <cerrno>
#include <iostream>

#include "base/datei.h"
#include "base/shutdown.h"
#include "base/systemfehler.h"
#include "base/try.h"
#include "shell/abgleich/postausgang.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/fassung.h"

namespace tamrek {

using namespace std::chrono_literals;
using std::string;

Updates::Updates(const Optionen& optionen)
    : quelle(optionen.updates.empty()
                 ? tamrek_update::Quelle::einrichten(TAMREK_UPDATE_URL, TAMREK_UPDATE_KEY)
                 : tamrek_update::Quelle::einrichten(optionen.updates, optionen.updates_schluessel)) {
  // Now, because the system no longer tells once the file was replaced.
  std::error_code egal;
  programm = std::filesystem::read_symlink("/proc/self/exe", egal);
  const string zeile = base::datei_lesen("/proc/self/cmdline").value_or("");
  for (size_t ab = 0; ab < zeile.size(); ab = zeile.find('\0', ab) + 1) argumente.emplace_back(&zeile[ab]);
}

void Updates::neu_starten() const {
  std::vector<char*> zeiger;
  for (const string& jedes : argumente) zeiger.push_back(const_cast<char*>(jedes.c_str()));
  zeiger.push_back(nullptr);
  std::cout.flush();
  ::close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
  ::execv(programm.c_str(), zeiger.data());
  std::cerr << programm.string() << " liess sich nicht starten: " << base::systemfehler() << "\n";
}

namespace {

// scripts/update-packen finds the program's version by this in its file.
[[gnu::used]] constexpr char fassungsmarke[] = "tamrek-fassung:" TAMREK_FASSUNG;

struct UpdateDto {
  bool verfuegbar = false;
  std::string_view jetzige = fassung;
  std::optional<string> neue, hinweise;
  bool eingerichtet = true;
  FIELDS(verfuegbar, jetzige, neue, hinweise, eingerichtet)
};

// Puts a text before an error.
template <class T>
Result<T> oder(string text, base::Result<T> ergebnis) {
  if (!ergebnis) return std::unexpected(std::move(text) + ergebnis.error());
  return ergebnis;
}

Result<std::optional<tamrek_update::Angebot>> suchen(const AppState& state,
                                                     const tamrek_update::Quelle& quelle) {
  return oder("Die Suche nach Aktualisierungen ging nicht: ", quelle.fragen(*state.netz, fassung));
}

Result<UpdateDto> update_pruefen(AppState& state) {
  if (!state.updates->quelle) return UpdateDto{.eingerichtet = false};
  auto angebot = TRY(suchen(state, *state.updates->quelle));
  if (!angebot) return UpdateDto{};
  return UpdateDto{
      .verfuegbar = true, .neue = std::move(angebot->fassung), .hinweise = std::move(angebot->hinweise)};
}

// The editor keeps its changes to itself until they are saved there.
base::Result<void> nichts_offen(fenster::Plattform& plattform) {
  if (std::ranges::none_of(plattform.offene(), [](const string& f) { return f.starts_with("bearbeiten-"); }))
    return {};
  return std::unexpected(
      "ein Dokument ist noch zum Bearbeiten offen — bitte speichern und sein Fenster schließen");
}

// Ends the program as if the user closed all windows: the pages keep what is written in them.
void zum_neustart(AppState& state) {
  // Better now than with no window to be seen.
  for (auto frist = std::chrono::steady_clock::now() + 5min / state.zeitraffer;
       postausgang_laeuft(state) && std::chrono::steady_clock::now() < frist;)
    if (!base::rest(50ms)) return;
  state.updates->neustart = true;
  for (const string& label : state.plattform->offene()) (void)state.plattform->schliessen(label);
}

Result<void> update_einspielen(AppState& state) {
  const Updates& updates = *state.updates;
  const auto quelle = TRY(oder("Der Update-Weg ist nicht eingerichtet: ", updates.quelle));
  const auto angebot = TRY(suchen(state, quelle));
  if (!angebot) return std::unexpected("Es liegt keine neuere Fassung bereit.");
  TRY(oder("Die Aktualisierung liess sich nicht einspielen: ", [&]() -> base::Result<void> {
    TRY(tamrek_update::ersetzbar(updates.programm));
    TRY(nichts_offen(*state.plattform));
    const string neues = TRY(quelle.holen(*state.netz, *angebot));
    TRY(nichts_offen(*state.plattform));
    return tamrek_update::ersetzen(updates.programm, neues);
  }()));
  zum_neustart(state);
  while (base::rest(1h)) {
  }  // The new start is the answer.
  return {};
}

}  // namespace

BEFEHLE(update) {
  return {
      befehl("update_einspielen", update_einspielen).nebenher(),
      befehl("update_pruefen", update_pruefen).nebenher(),
  };
}

}  // namespace tamrek
