#include "dokument/nummerierung.h"

#include <algorithm>

#include "base/try.h"
#include "base/unicode.h"
#include "dokument/xml.h"

namespace tamrek_dokument::docx {
namespace {

using std::string;

// Far more than any document has; a list that only claims to exist costs memory, too.
constexpr size_t vorlagen_hoechstens = 4000, sonst_hoechstens = 50'000;
constexpr int grundlagen_hoechstens = 20;  // styles may be based on each other in a circle

string roemisch(uint32_t zahl) {
  static constexpr std::pair<uint32_t, const char*> ziffern[] = {
      {1000, "m"}, {900, "cm"}, {500, "d"}, {400, "cd"}, {100, "c"}, {90, "xc"}, {50, "l"},
      {40, "xl"},  {10, "x"},   {9, "ix"},  {5, "v"},    {4, "iv"},  {1, "i"}};
  string text;
  for (const auto& [wert, ziffer] : ziffern)
    for (; zahl >= wert; zahl -= wert) text += ziffer;
  return text;
}

string geschrieben(uint32_t zahl, std::string_view format) {
  string text;
  if (format.ends_with("Letter") && zahl >= 1 && zahl <= 26 * 30)
    text.assign((zahl - 1) / 26 + 1, static_cast<char>('a' + (zahl - 1) % 26));  // z is followed by aa, bb
  else if (format.ends_with("Roman") && zahl >= 1 && zahl < 4000)
    text = roemisch(zahl);
  else if (format != "none")
    text = (format == "decimalZero" && zahl < 10 ? "0" : "") + std::to_string(zahl);
  if (format.starts_with("upper"))
    for (char& c : text)
      if (c >= 'a') c = static_cast<char>(c - 'a' + 'A');
  return text;
}

}  // namespace

Nummerierung Nummerierung::lesen(Paket& paket, const Grenzen& grenzen) {
  Nummerierung neu;
  const auto liest = [&](const char* name, auto lesen) {
    auto teil = paket.hat(name) ? paket.teil(name) : string();
    return teil && (neu.*lesen)(std::move(*teil), grenzen);
  };
  if (!liest("word/numbering.xml", &Nummerierung::listen_lesen)) neu.listen_.clear();
  if (!liest("word/styles.xml", &Nummerierung::stile_lesen)) neu.stile_.clear();
  return neu;
}

Result<void> Nummerierung::listen_lesen(string teil, const Grenzen& grenzen) {
  xml::Leser leser(std::move(teil), grenzen.tiefe);
  Vorlage* vorlage = nullptr;
  Liste* liste = nullptr;
  Ebene* ebene = nullptr;
  uint32_t stufe = ebenen;
  while (const auto stueck = TRY(leser.weiter())) {
    const auto name = stueck->name;
    if (stueck->art == xml::Stueck::Art::ende) {
      if (name == "abstractNum") vorlage = nullptr;
      if (name == "num") liste = nullptr;
      if (name == "lvl") ebene = nullptr;
      continue;
    }
    if (stueck->art != xml::Stueck::Art::start) continue;
    const auto zahl = [&](std::string_view welche) {
      return base::parse_u32(stueck->attr(welche).value_or(""));
    };
    if (name == "abstractNum") {
      const auto id = zahl("abstractNumId");
      vorlage = id && vorlagen_.size() < vorlagen_hoechstens ? &vorlagen_[*id] : nullptr;
    } else if (name == "num") {
      const auto id = zahl("numId");
      liste = id && listen_.size() < sonst_hoechstens ? &listen_[*id] : nullptr;
    } else if (name == "lvl" || name == "lvlOverride") {
      stufe = zahl("ilvl").value_or(ebenen);
      ebene = vorlage && stufe < ebenen ? &vorlage->je_ebene[stufe] : nullptr;
    } else if (name == "abstractNumId" && liste) {
      liste->vorlage = zahl("val").value_or(0);
    } else if (name == "startOverride" && liste && stufe < ebenen) {
      liste->neu_ab[stufe] = zahl("val").value_or(1);
    } else if (ebene && name == "start") {
      ebene->anfang = zahl("val").value_or(1);
    } else if (ebene && name == "numFmt") {
      ebene->format = stueck->attr("val").value_or("decimal");
    } else if (ebene && name == "lvlText") {
      ebene->text = stueck->attr("val").value_or("");
    } else if (ebene && name == "pStyle") {
      ebene->stil = stueck->attr("val").value_or("");
    }
  }
  return {};
}

Result<void> Nummerierung::stile_lesen(string teil, const Grenzen& grenzen) {
  xml::Leser leser(std::move(teil), grenzen.tiefe);
  Stil* stil = nullptr;
  while (const auto stueck = TRY(leser.weiter())) {
    if (stueck->art != xml::Stueck::Art::start) continue;
    const auto wert = stueck->attr("val").value_or("");
    if (stueck->name == "style") {
      const auto id = stueck->attr("styleId");
      stil = id && stile_.size() < sonst_hoechstens ? &stile_[*id] : nullptr;
    } else if (stil && stueck->name == "basedOn") {
      stil->grundlage = wert;
    } else if (stil && stueck->name == "numId") {
      stil->stelle.liste = base::parse_u32(wert);
    } else if (stil && stueck->name == "ilvl") {
      stil->stelle.ebene = base::parse_u32(wert);
    }
  }
  return {};
}

// A style has what it doesn't say itself from the one that it is based on. Its level may stand at the list
// instead.
Nummerierung::Stelle Nummerierung::stelle_aus(const string& stil) const {
  Stelle stelle;
  auto i = stile_.find(stil);
  for (int n = 0; n < grundlagen_hoechstens && i != stile_.end(); ++n, i = stile_.find(i->second.grundlage)) {
    if (!stelle.ebene) stelle.ebene = i->second.stelle.ebene;
    if (!stelle.liste) stelle.liste = i->second.stelle.liste;
    if (stelle.liste) break;
  }
  if (stelle.ebene || !stelle.liste) return stelle;
  const auto liste = listen_.find(*stelle.liste);
  if (liste == listen_.end()) return stelle;
  if (const auto vorlage = vorlagen_.find(liste->second.vorlage); vorlage != vorlagen_.end())
    for (uint32_t e = 0; e < ebenen; ++e)
      if (vorlage->second.je_ebene[e].stil == stil) stelle.ebene = e;
  return stelle;
}

std::optional<Nummerierung::Zeichen> Nummerierung::weiter(Stelle eigene, const string& stil) {
  if (!eigene.liste) {
    const Stelle geerbt = stelle_aus(stil);
    eigene = {geerbt.liste, eigene.ebene ? eigene.ebene : geerbt.ebene};
  }
  if (!eigene.liste && !stile_.contains(stil)) return std::nullopt;
  if (eigene.liste.value_or(0) == 0) return Zeichen{};
  const auto liste = listen_.find(*eigene.liste);
  if (liste == listen_.end()) return std::nullopt;
  const auto gefunden = vorlagen_.find(liste->second.vorlage);
  if (gefunden == vorlagen_.end()) return std::nullopt;
  Vorlage& vorlage = gefunden->second;

  const uint32_t e = std::min(eigene.ebene.value_or(0), ebenen - 1);
  const Ebene& ebene = vorlage.je_ebene[e];
  auto& zaehler = vorlage.zaehler[e];
  if (const auto neu = std::exchange(liste->second.neu_ab[e], {}))
    zaehler = *neu;
  else
    zaehler = zaehler ? *zaehler + 1 : ebene.anfang;
  std::fill(vorlage.zaehler.begin() + e + 1, vorlage.zaehler.end(), std::nullopt);

  if (ebene.format == "bullet") return Zeichen{.art = Zeichen::Art::punkt, .ebene = e};
  string text = text_aus(vorlage, e);
  if (base::blank(text)) return Zeichen{};
  return Zeichen{.art = Zeichen::Art::nummer, .text = std::move(text), .ebene = e};
}

// "%1.%2" stands for the numbers of the first and the second level.
string Nummerierung::text_aus(const Vorlage& vorlage, uint32_t ebene) {
  const string& muster = vorlage.je_ebene[ebene].text;
  string text;
  for (size_t i = 0; i < muster.size(); ++i) {
    const uint32_t e =
        muster[i] == '%' && i + 1 < muster.size() ? static_cast<uint32_t>(muster[i + 1]) - '1' : ebenen;
    if (e >= ebenen) {
      text += muster[i];
      continue;
    }
    const Ebene& gemeint = vorlage.je_ebene[e];
    text += geschrieben(vorlage.zaehler[e].value_or(gemeint.anfang), gemeint.format);
    ++i;
  }
  return text;
}

}  // namespace tamrek_dokument::docx
