#include "shell/werkzeuge/benennen.h"

#include "base/try.h"
#include "base/unicode.h"

namespace tamrek::werkzeuge {

Antwort<Betrifft> benennen(const std::filesystem::path& datenverzeichnis, const Werkzeug& werkzeug,
                           const base::Json& argumente) {
  const std::string kennung(base::trim(argumente["kennung"].text_or())),
      ordner(base::trim(argumente["ordner"].text_or()));
  std::string konto(base::trim(argumente["konto"].text_or()));
  if (kennung.empty() || !werkzeug.ziel) return Betrifft{};
  auto einblick = tamrek_store::Einblick::oeffnen(datenverzeichnis);
  if (!einblick) return std::unexpected(einblick.error().meldung());
  Betrifft betrifft;
  const auto suchen = [&](const std::string& in) -> Antwort<bool> {
    auto titel = einblick->titel(*werkzeug.ziel, in, kennung);
    if (!titel) return std::unexpected(titel.error().meldung());
    betrifft.eintrag = std::move(*titel);
    if (betrifft.eintrag) konto = in;
    return betrifft.eintrag.has_value();
  };
  if (!konto.empty()) {
    TRY(suchen(konto));
  } else {
    const auto konten = einblick->konten();
    if (!konten) return std::unexpected(konten.error().meldung());
    for (const std::string& jedes : *konten)
      if (TRY(suchen(jedes))) break;
  }
  if (!betrifft.eintrag)
    return std::unexpected("Diesen Eintrag gibt es im Postfach " + konto + " nicht: " + kennung);
  if (werkzeug.ziel != Ziel::mail || ordner.empty()) return betrifft;
  auto ordnername = einblick->titel(Ziel::ordner, konto, ordner);
  if (!ordnername || !*ordnername)
    return std::unexpected("Diesen Ordner gibt es im Postfach " + konto + " nicht: " + ordner);
  betrifft.ordner = std::move(*ordnername);
  return betrifft;
}

Antwort<void> noch_wie_gefragt(const std::filesystem::path& datenverzeichnis, const Werkzeug& werkzeug,
                               const base::Json& argumente, const Betrifft& gefragt) {
  if (TRY(benennen(datenverzeichnis, werkzeug, argumente)) == gefragt) return {};
  return std::unexpected("„" + gefragt.eintrag.value_or("") +
                         "“ wurde seit der Rückfrage geändert. Es wurde nichts ausgeführt.");
}

}  // namespace tamrek::werkzeuge
