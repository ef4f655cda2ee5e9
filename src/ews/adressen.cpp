#include "ews/adressen.h"

#include "base/result.h"
#include "base/unicode.h"
#include "ews/xml.h"

namespace tamrek_ews {

namespace {
constexpr std::string_view kein_server = "Es fehlt der Servername.";

std::unexpected<std::string> keine_https(std::string_view text) {
  return std::unexpected("Keine https-Adresse: " + std::string(text));
}
std::string endpunkt(std::string_view wirt) {
  return "https://" + std::string(wirt) + "/EWS/Exchange.asmx";
}
}  // namespace

base::Result<std::string> adresse_normalisieren(std::string_view text) {
  text = base::trim(text);
  if (text.empty()) return std::unexpected("Es fehlt die Serveradresse.");
  std::string_view rest = text;
  if (base::equal_ignoring_ascii_case(rest.substr(0, 7), "http://"))
    return std::unexpected(
        "Ohne Verschluesselung geht es nicht: Die Anmeldung wuerde im Klartext uebertragen. "
        "Bitte eine https-Adresse angeben.");
  if (base::equal_ignoring_ascii_case(rest.substr(0, 8), "https://")) rest.remove_prefix(8);
  if (const size_t schema = rest.find("://"); schema != rest.npos && schema < rest.find('/'))
    return keine_https(text);

  const std::string_view wirt = rest.substr(0, rest.find_first_of("/?#"));
  if (wirt.empty()) return std::unexpected(std::string(kein_server));
  for (size_t i = 0; i < wirt.size();) {
    const char32_t c = base::next_char(wirt, i);
    if (c < 0x20 || c == 0x7F || base::is_space(c) ||
        (c < 0x80 && std::string_view("@\\%\"'<>").contains(char(c))))
      return keine_https(text);
  }
  return endpunkt(wirt);
}

base::Result<std::string> endpunkt_vom_wirt(std::string_view adresse) {
  if (!adresse.starts_with("https://")) return keine_https(adresse);
  const std::string_view rest = adresse.substr(8);
  const std::string_view wirt = rest.substr(0, rest.find('/'));
  if (wirt.empty()) return std::unexpected(std::string(kein_server));
  return endpunkt(wirt);
}

std::vector<Entdeckt> alternative_postfaecher(std::string_view koerper) {
  std::vector<Entdeckt> gefunden;
  const auto baum = xml::lesen(std::string(koerper));
  if (!baum) return gefunden;
  for (const xml::Element* postfach : baum->wurzel().nachkommen("AlternativeMailbox")) {
    std::string adresse = base::lower(base::trim(postfach->kind("SmtpAddress").text()));
    if (postfach->kind("Type").text() == "Delegate" && !adresse.empty())
      gefunden.push_back({std::move(adresse), std::string(postfach->kind("DisplayName").text())});
  }
  return gefunden;
}

}  // namespace tamrek_ews
