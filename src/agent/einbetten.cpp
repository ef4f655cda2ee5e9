#include "agent/einbetten.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/fehler.h"

namespace tamrek_agent {

using base::Json;

namespace {

// A body in an error message: one line, at most 300 characters.
std::string kurz(std::string_view text) {
  std::string zeile;
  for (size_t i = 0; i < text.size();) {
    const char32_t zeichen = base::next_char(text, i);
    base::append_char(zeile, zeichen < 0x20 || (zeichen >= 0x7F && zeichen <= 0x9F) ? U' ' : zeichen);
  }
  if (base::char_count(zeile) <= 300) return zeile;
  return std::string(base::first_chars(zeile, 299)) + "…";
}

// Where the endpoint tells nothing, about four bytes are a token.
Verbrauch verbrauch(const Json& antwort, const std::vector<std::string>& texte) {
  const Json& usage = antwort["usage"];
  auto token = usage["prompt_tokens"].uint64();
  if (!token) token = usage["total_tokens"].uint64();
  if (!token) {
    size_t bytes = 0;
    for (const std::string& text : texte) bytes += text.size();
    return {.eingabe_token = static_cast<uint32_t>((bytes + 3) / 4), .geschaetzt = true};
  }
  return {.eingabe_token =
              static_cast<uint32_t>(std::min<uint64_t>(*token, std::numeric_limits<uint32_t>::max()))};
}

base::Result<std::vector<float>> vektor(const Json& zahlen) {
  if (!zahlen.is_list()) return std::unexpected("Ein Eintrag der Antwort trägt kein `embedding`");
  std::vector<float> vektor;
  vektor.reserve(zahlen.size());
  for (size_t i = 0; i < zahlen.size(); ++i) {
    const auto zahl = zahlen.at(i).real();
    if (!zahl || !std::isfinite(static_cast<float>(*zahl)))
      return std::unexpected("Einbettungsvektor enthält ungültige Zahlen");
    vektor.push_back(static_cast<float>(*zahl));
  }
  return vektor;
}

// One vector for each text, or the German reason why not.
base::Result<std::vector<std::vector<float>>> vektoren_aus(const Json& antwort, size_t anzahl) {
  const Json& liste = antwort["data"];
  if (!liste.is_list()) return std::unexpected("Antwort ohne `data`");
  const std::string texte = std::to_string(anzahl) + " Texte";
  if (liste.size() != anzahl) return std::unexpected(std::to_string(liste.size()) + " Vektoren für " + texte);
  std::vector<std::vector<float>> vektoren(anzahl);
  for (size_t i = 0; i < anzahl; ++i) {
    const uint64_t platz = liste.at(i)["index"].uint64().value_or(i);
    if (platz >= anzahl)
      return std::unexpected("Vektor mit index " + std::to_string(platz) + " bei " + texte + "n");
    vektoren[platz] = TRY(vektor(liste.at(i)["embedding"]));
  }
  const auto leer = std::ranges::find_if(vektoren, &std::vector<float>::empty);
  if (leer != vektoren.end())
    return std::unexpected("Zu Text " + std::to_string(leer - vektoren.begin()) +
                           " kam kein Vektor — der Endpunkt hat die Stapelreihenfolge verschoben");
  return vektoren;
}

}  // namespace

base::Result<Einbettungen, LlmError> EinbettAnbieter::einbetten(const std::vector<std::string>& texte,
                                                                std::stop_token stop) const {
  if (texte.empty()) return Einbettungen{};
  auto anfrage =
      anfrage_an(endpunkt_, "/embeddings", Json::object({{"model", endpunkt_.modell}, {"input", texte}}));
  anfrage.limits.total = zeitlimit_;
  int status = 0;
  anfrage.on_headers = [&](int gemeldet, const auto&) { status = gemeldet; };
  const auto antwort = client_.send(anfrage, std::move(stop));
  if (!antwort) {
    const std::string ursache = tamrek_core::netzursache(antwort.error());
    if (status) return std::unexpected(LlmError::unlesbar("Antwort nicht lesbar: " + ursache));
    return std::unexpected(LlmError::unerreichbar(ursache + " (Endpunkt " + anfrage.url + ")", {},
                                                  modellgrund(antwort.error())));
  }
  if (!antwort->ok())
    return std::unexpected(
        LlmError::abgelehnt(antwort->status, kurz(klage_von(endpunkt_, *antwort)), wartezeit(*antwort)));
  const std::string koerper = base::valid_utf8(antwort->body);
  const auto json = Json::parse(koerper);
  if (!json) return std::unexpected(LlmError::unlesbar("Kein JSON: " + json.error() + " — " + kurz(koerper)));
  auto vektoren = vektoren_aus(*json, texte.size());
  if (!vektoren)
    return std::unexpected(LlmError::unlesbar(std::move(vektoren).error(), verbrauch(*json, texte)));
  return Einbettungen{std::move(*vektoren), verbrauch(*json, texte)};
}

base::Result<uint64_t, LlmError> EinbettAnbieter::breite_erfragen(std::stop_token stop) const {
  const auto probe = TRY(einbetten({"Test"}, std::move(stop)));
  return probe.vektoren.front().size();
}

}  // namespace tamrek_agent
