#include "shell/werkzeuge/argumente.h"

#include <algorithm>
#include <array>
#include <utility>

#include "app/texte.h"
#include "base/unicode.h"

namespace tamrek::werkzeuge {

std::optional<std::string> Argumente::wortlaut(std::string_view feld) const {
  const std::string* text = werte_[feld].text();
  return text ? std::optional(*text) : std::nullopt;
}

std::string Argumente::text(std::string_view feld) const {
  const std::string* text = werte_[feld].text();
  return text ? std::string(base::trim(*text)) : "";
}

std::optional<std::string> Argumente::gefuellt(std::string_view feld) const {
  std::string wert = text(feld);
  return wert.empty() ? std::nullopt : std::optional(std::move(wert));
}

std::vector<std::string> Argumente::liste(std::string_view feld) const {
  std::vector<std::string> eintraege;
  const auto dazu = [&](std::string_view text) {
    if (text = base::trim(text); !text.empty()) eintraege.emplace_back(text);
  };
  const base::Json& wert = werte_[feld];
  if (const std::string* text = wert.text())
    for (const std::string_view teil : base::split(*text, ',')) dazu(teil);
  for (size_t i = 0; wert.is_list() && i < wert.size(); ++i) dazu(wert.at(i).text_or());
  return eintraege;
}

uint32_t Argumente::grenze(uint32_t sonst) const {
  return static_cast<uint32_t>(std::clamp<uint64_t>(werte_["grenze"].uint64().value_or(sonst), 1, 100));
}

bool Argumente::kommt_dazu(std::string_view feld) const {
  static constexpr std::string_view felder[] = {"text", "adressen", "telefone", "kategorien"};
  return ja_nein("ergaenzen").value_or(false) && std::ranges::count(felder, feld) != 0;
}

bool Argumente::verdraengt_text(std::string_view bisher) const {
  return hat("text") && !kommt_dazu("text") &&
         !base::collapse_space(text("text")).contains(base::collapse_space(bisher));
}

std::vector<std::string> Argumente::danach(std::string_view feld,
                                           const std::vector<std::string>& bisher) const {
  if (!hat(feld)) return bisher;
  std::vector<std::string> alle = kommt_dazu(feld) ? bisher : std::vector<std::string>();
  for (std::string& jeder : liste(feld))
    if (std::ranges::count(alle, jeder) == 0) alle.push_back(std::move(jeder));
  return alle;
}

base::Json ohne_feld(const base::Json& argumente, std::string_view feld) {
  base::Json rest = base::Json::object();
  for (const auto& [name, wert] : argumente.members())
    if (name != feld) rest.set(name, wert);
  return rest;
}

Result<std::string> Argumente::pflicht(std::string_view feld) const {
  if (auto wert = gefuellt(feld)) return std::move(*wert);
  return std::unexpected("Das Feld „" + std::string(feld) + "\" fehlt oder ist leer.");
}

Result<int64_t> Argumente::zahl(std::string_view feld) const {
  if (const auto wert = ganzzahl(feld)) return *wert;
  return std::unexpected("Das Feld „" + std::string(feld) + "\" fehlt oder ist keine Zahl.");
}

Result<std::vector<std::string>> mailadressen(const std::vector<std::string>& genannte) {
  std::vector<std::string> adressen;
  for (const std::string& jede : genannte) {
    std::string adresse = tamrek_app::blanke_adresse(jede);
    if (!tamrek_app::ist_mailadresse(adresse))
      return std::unexpected("„" + jede + "“ ist keine E-Mail-Adresse. kontakte.suchen nennt die bekannten.");
    // Models name somebody with his name and once more without.
    if (std::ranges::count(adressen, base::lower(adresse),
                           [](const auto& eine) { return base::lower(eine); }) == 0)
      adressen.push_back(std::move(adresse));
  }
  return adressen;
}

bool steht_daneben(const base::Json& neue, const base::Json& bisherige) {
  const std::string *art = neue["art"].text(), *hier = bisherige["art"].text();
  return art && hier && *art != *hier && std::ranges::any_of(neue.members(), [](const auto& jedes) {
           return jedes.first != "art" && !base::blank(jedes.second.text_or());
         });
}

std::string angefuegt(std::string_view bisher, std::string_view neues) {
  bisher = base::trim_end(bisher);
  return std::string(bisher) + (bisher.empty() ? "" : "\n") + std::string(neues);
}

std::string text_als_html(std::string_view text) {
  std::string html;
  for (const std::string_view zeile : base::split(text, '\n')) {
    if (base::blank(zeile)) {
      html += "<div><br></div>";
      continue;
    }
    std::string neu = base::replace_all(zeile, "&", "&amp;");
    for (const auto& [zeichen, html_zeichen] : std::to_array<std::pair<std::string_view, std::string_view>>(
             {{"<", "&lt;"},
              {">", "&gt;"},
              {"\t", "    "},
              {"  ", "\u00a0\u00a0"}}))  // of several one would remain
      neu = base::replace_all(neu, zeichen, html_zeichen);
    html += "<div>" + neu + "</div>";
  }
  return html;
}

}  // namespace tamrek::werkzeuge
