#include "plugin/nachschub.h"

#include <charconv>
#include <fstream>

#include "base/systemfehler.h"
#include "base/unicode.h"
#include "core/fehler.h"
#include "plugin/lager.h"
#include "plugin/ordner.h"

namespace tamrek_plugin {
namespace {

using namespace std::chrono_literals;
using std::string;
using std::string_view;
using tamrek_core::netzursache;

constexpr uint64_t auskunft_hoechstens = 65'536;
constexpr uint64_t archiv_hoechstens = 2'500'000'000;

bool ist_https(string_view adresse) {
  return adresse.starts_with("https://");
}

string megabyte(uint64_t bytes) {
  return std::to_string(bytes >> 20) + " MB";
}

uint64_t angekuendigt(const base::http::Headers& kopf) {
  uint64_t bytes = 0;
  for (const auto& [name, wert] : kopf)
    if (base::equal_ignoring_ascii_case(name, "content-length"))
      std::from_chars(wert.data(), wert.data() + wert.size(), bytes);
  return bytes;
}

}  // namespace

tamrek_app::Result<std::optional<Nachschub>> nachschub_lesen(const string& text,
                                                             const Manifest& installiert) {
  const string auskunft = "Die Auskunft unter " + installiert.nachschub;
  auto gelesen = base::from_json<Nachschub>(text);
  if (!gelesen) return scheitern(auskunft + " ist unlesbar: " + gelesen.error().text());
  if (gelesen->kennung != installiert.kennung)
    return scheitern(auskunft + " gilt für „" + gelesen->kennung + "“, installiert ist aber „" +
                     installiert.kennung + "“ — das wäre ein anderes Paket und keine neue Fassung.");
  if (!ist_https(gelesen->paket))
    return scheitern(auskunft + " nennt ein Archiv, das nicht über https liegt.");
  TRY(fassung_pruefen(gelesen->fassung, "fassung"));
  if (gelesen->fassung == installiert.fassung) return std::nullopt;
  return std::move(*gelesen);
}

tamrek_app::Result<std::optional<Nachschub>> nachschub_fragen(const base::http::Client& netz,
                                                              const Manifest& installiert) {
  const string& adresse = installiert.nachschub;
  if (!ist_https(adresse))
    return scheitern("Die Nachschubadresse von „" + installiert.kennung +
                     "“ ist keine https-Adresse — es wird nicht gefragt.");
  const auto antwort = netz.send({.url = adresse,
                                  .limits{.connect = 8s, .total = 15s, .max_body = auskunft_hoechstens},
                                  .max_redirects = 10});
  if (!antwort && antwort.error().kind == base::http::Error::Kind::too_large)
    return scheitern("Die Auskunft unter " + adresse + " ist zu gross.");
  if (!antwort) return scheitern(adresse + " liess sich nicht abrufen: " + netzursache(antwort.error()));
  if (!antwort->ok())
    return scheitern(adresse + " antwortete mit " + base::http::status_text(antwort->status) +
                     " — dort steht keine Auskunft.");
  if (!base::is_valid_utf8(antwort->body))
    return scheitern(adresse + " liess sich nicht lesen: Die Antwort ist kein Text.");
  return nachschub_lesen(antwort->body, installiert);
}

tamrek_app::Result<uint64_t> herunterladen(const base::http::Client& netz, const string& adresse,
                                           const std::filesystem::path& ziel, const Fortschritt& fortschritt,
                                           std::stop_token stop) {
  if (!ist_https(adresse))
    return scheitern(
        "Ein Plugin wird nur über `https` geholt. Die Prüfsummen liegen im Archiv — sie zeigen, dass nichts "
        "verrutscht ist, nicht von wem es kommt. Wer eine Datei schon heruntergeladen hat, gibt hier ihren "
        "Pfad "
        "an.");
  std::ofstream datei;
  uint64_t geholt = 0, gesamt = 0;
  string klage;  // why the rest is not wanted
  const auto stueck_nehmen = [&](string_view stueck) {
    if (gesamt > archiv_hoechstens) {
      klage = "Das Archiv ist " + megabyte(gesamt) + " gross — mehr als die Grenze von " +
              megabyte(archiv_hoechstens) + ".";
      return false;
    }
    if (!datei.is_open()) datei.open(ziel, std::ios::binary);
    if (!datei) {
      klage = gezeigt(ziel) + " liess sich nicht schreiben: " + base::systemfehler();
      return false;
    }
    geholt += stueck.size();
    if (geholt > archiv_hoechstens) {
      klage = "Der Server schickt mehr als " + megabyte(archiv_hoechstens) + " — abgebrochen.";
      return false;
    }
    if (!datei.write(stueck.data(), static_cast<std::streamsize>(stueck.size()))) {
      klage = "Das Schreiben schlug fehl: " + base::systemfehler();
      return false;
    }
    fortschritt(geholt, gesamt);
    return true;
  };
  const auto antwort =
      netz.send({.url = adresse,
                 .headers{{"Accept-Encoding", "identity"}},  // packed again, its length would not be known
                 .limits{.connect = 20s, .idle = 60s, .max_body = archiv_hoechstens + (1 << 20)},
                 .max_redirects = 10,
                 .on_data = stueck_nehmen,
                 .on_headers = [&](int, const base::http::Headers& kopf) { gesamt = angekuendigt(kopf); }},
                stop);
  if (!klage.empty()) return scheitern(klage);
  if (stop.stop_requested()) return scheitern(abgebrochen);
  if (!antwort)
    return scheitern(geholt > 0 ? "Die Verbindung brach ab: Es kam nur ein Teil des Pakets."
                                : adresse + " liess sich nicht abrufen: " + netzursache(antwort.error()));
  if (!antwort->ok())
    return scheitern(adresse + " antwortete mit " + base::http::status_text(antwort->status) +
                     " — dort liegt kein Paket.");
  datei.close();
  if (!datei) return scheitern("Das Schreiben schlug fehl: " + base::systemfehler());
  return geholt;
}

}  // namespace tamrek_plugin
