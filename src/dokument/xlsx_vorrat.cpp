#include "dokument/xlsx_vorrat.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "base/try.h"
#include "base/unicode.h"
#include "dokument/xml.h"

namespace tamrek_dokument::xlsx {

using xml::Stueck;

// ---- texts

Result<Textvorrat> Textvorrat::lesen(Paket& paket, const Grenzen& grenzen) {
  constexpr size_t hoechstens = 32'768;  // no cell of Excel holds more
  constexpr std::string_view name = "xl/sharedStrings.xml";
  Textvorrat vorrat;
  if (!paket.hat(name)) return vorrat;
  xml::Leser leser(TRY(paket.teil(name)), grenzen.tiefe);
  bool sammelt = false;
  size_t anfang = 0;
  while (const auto stueck = TRY(leser.weiter())) {
    if (stueck->art == Stueck::Art::text) {
      if (sammelt && vorrat.texte_.size() - anfang < hoechstens) vorrat.texte_ += stueck->text;
    } else if (stueck->name == "si") {
      sammelt = stueck->art == Stueck::Art::start;
      if (sammelt) {
        vorrat.texte_.resize(anfang);
      } else {
        anfang = vorrat.texte_.size();
        vorrat.enden_.push_back(static_cast<uint32_t>(anfang));
      }
    } else if (stueck->name == "rPh") {  // how the text is pronounced
      sammelt = stueck->art == Stueck::Art::ende;
    }
  }
  return vorrat;
}

std::string_view Textvorrat::operator[](size_t nummer) const {
  if (nummer >= enden_.size()) return {};
  const uint32_t anfang = nummer == 0 ? 0 : enden_[nummer - 1];
  return std::string_view(texte_).substr(anfang, enden_[nummer] - anfang);
}

// ---- formats

Zahlenformat zahlenformat(std::string_view muster) {
  Zahlenformat format;
  bool woertlich = false, tag = false, dauer = false;
  const auto zeitteil = [&](char c) {
    format.stunden |= c == 'h';
    format.minuten |= c == 'm';
    format.sekunden |= c == 's';
  };
  // Only the first section counts; the others are for negative numbers, zero and text.
  for (size_t i = 0; i < muster.size() && (woertlich || muster[i] != ';'); ++i) {
    const char c = static_cast<char>(muster[i] | 0x20);  // letters in lower case
    if (muster[i] == '"') {
      woertlich = !woertlich;
    } else if (woertlich) {
      continue;
    } else if (muster[i] == '\\' || muster[i] == '_' || muster[i] == '*') {
      ++i;  // a single character as it stands, as wide as it is, or repeated to fill the cell
    } else if (muster[i] == '[') {  // a colour, a condition or a currency; or hours beyond 24, as in "[h]:mm"
      const std::string klammer = base::lower_ascii(muster.substr(i + 1, muster.substr(i + 1).find(']')));
      if (!klammer.empty() && klammer.find_first_not_of(klammer.front()) == klammer.npos &&
          std::string_view("hms").find(klammer.front()) != std::string_view::npos) {
        dauer = true;
        zeitteil(klammer.front());
      }
      i += klammer.size() + 1;
    } else if (c == 'd' || c == 'y') {
      tag = true;
    } else {
      zeitteil(c);
    }
  }
  using Art = Zahlenformat::Art;
  if (dauer)
    format.art = Art::dauer;
  else if (tag || (format.minuten && !format.stunden && !format.sekunden))  // then "m" is the month
    format.art = Art::tag;
  else if (format.stunden || format.minuten || format.sekunden)
    format.art = Art::uhrzeit;
  return format;
}

namespace {

// The formats that every workbook has, by their numbers.
std::string_view eingebaut(uint32_t nummer) {
  if ((nummer >= 14 && nummer <= 17) || nummer == 22) return "d";
  if (nummer == 18 || nummer == 20) return "h:mm";
  if (nummer == 19 || nummer == 21) return "h:mm:ss";
  if (nummer == 45 || nummer == 47) return "mm:ss";
  if (nummer == 46) return "[h]:mm:ss";
  return "";
}

}  // namespace

std::vector<Zahlenformat> zahlenformate(Paket& paket, const Grenzen& grenzen) {
  auto teil = paket.hat("xl/styles.xml") ? paket.teil("xl/styles.xml") : scheitern(Fehler::Art::teil_fehlt);
  if (!teil) return {};
  xml::Leser leser(std::move(*teil), grenzen.tiefe);
  std::unordered_map<uint32_t, Zahlenformat> eigene;
  std::vector<Zahlenformat> formate;
  bool in_zellformaten = false;
  while (true) {
    const auto stueck = leser.weiter();
    if (!stueck) return {};
    if (!*stueck) return formate;
    const Stueck& element = **stueck;
    if (element.name == "cellXfs") in_zellformaten = element.art == Stueck::Art::start;
    if (element.art != Stueck::Art::start) continue;
    const auto nummer = [&] { return base::parse_u32(element.attr("numFmtId").value_or("")); };
    if (element.name == "numFmt") {
      const auto muster = element.attr("formatCode");
      if (const auto id = nummer(); id && muster) eigene[*id] = zahlenformat(*muster);
    } else if (element.name == "xf" && in_zellformaten) {
      const uint32_t id = nummer().value_or(0);
      const auto gefunden = eigene.find(id);
      formate.push_back(gefunden == eigene.end() ? zahlenformat(eingebaut(id)) : gefunden->second);
    }
  }
}

// ---- sheets

namespace {

constexpr std::string_view blattordner = "xl/worksheets/sheet";

std::string teil_an_stelle(size_t i) {
  return std::string(blattordner) + std::to_string(i + 1) + ".xml";
}

// The parts of the sheets by the identifiers that the workbook uses for them. Sheets without cells, such as
// charts, have an empty one.
std::unordered_map<std::string, std::string> beziehungen(Paket& paket, const Grenzen& grenzen) {
  auto teil = paket.teil("xl/_rels/workbook.xml.rels");
  if (!teil) return {};
  xml::Leser leser(std::move(*teil), grenzen.tiefe);
  std::unordered_map<std::string, std::string> teile;
  while (true) {
    const auto stueck = leser.weiter();
    if (!stueck) return {};
    if (!*stueck || teile.size() > grenzen.teile) return teile;
    const Stueck& element = **stueck;
    const auto id = element.attr("Id"), ziel = element.attr("Target");
    if (element.art != Stueck::Art::start || element.name != "Relationship" || !id || !ziel) continue;
    const bool hat_zellen = element.attr("Type").value_or("/worksheet").ends_with("/worksheet");
    teile.emplace(*id, !hat_zellen ? "" : ziel->starts_with('/') ? ziel->substr(1) : "xl/" + *ziel);
  }
}

}  // namespace

Result<Verzeichnis> verzeichnis(Paket& paket, const Grenzen& grenzen) {
  std::vector<Blattplatz> genannte;
  Verzeichnis verzeichnis;
  if (auto teil = paket.teil("xl/workbook.xml")) {
    const auto ziele = beziehungen(paket, grenzen);
    xml::Leser leser(std::move(*teil), grenzen.tiefe);
    while (const auto stueck = TRY(leser.weiter())) {
      if (stueck->art != Stueck::Art::start) continue;
      if (stueck->name == "workbookPr") {
        const auto ab_1904 = stueck->attr("date1904");
        verzeichnis.ab_1904 = ab_1904 == "1" || ab_1904 == "true";
      } else if (stueck->name == "sheet" && genannte.size() < grenzen.teile) {
        const auto ziel = ziele.find(stueck->attr("id").value_or(""));
        genannte.push_back({stueck->attr("name").value_or("Ohne Namen"),
                            ziel == ziele.end() ? teil_an_stelle(genannte.size()) : ziel->second});
      }
    }
    if (genannte.empty()) genannte.push_back({"Blatt 1", teil_an_stelle(0)});
  } else {
    const size_t anzahl = std::max<size_t>(paket.anzahl_mit(blattordner), 1);
    for (size_t i = 0; i < anzahl; ++i)
      genannte.push_back({"Blatt " + std::to_string(i + 1), teil_an_stelle(i)});
  }
  std::unordered_set<std::string> vergeben;
  for (Blattplatz& jeder : genannte)
    if (paket.hat(jeder.teil) && vergeben.insert(jeder.teil).second)
      verzeichnis.blaetter.push_back(std::move(jeder));
  return verzeichnis;
}

// ---- dates

namespace {

// From 1 January 1900 as day 1. The count knows a 29 February 1900 that never was.
constexpr double letzter_tag = 2'958'465, erfundener_tag = 60, tage_bis_1904 = 1462;

std::string zwei_ziffern(uint64_t zahl) {
  return (zahl < 10 ? "0" : "") + std::to_string(zahl);
}

bool ist_tag(double tage, bool ab_1904) {
  return tage >= 1 && tage + (ab_1904 ? tage_bis_1904 : 0) <= letzter_tag &&
         (ab_1904 || std::trunc(tage) != erfundener_tag);
}

std::string tagestext(double tage, bool ab_1904) {
  const double ganze = std::trunc(tage), rest = tage - ganze;
  const int nummer = static_cast<int>(ganze + (ab_1904 ? tage_bis_1904 : 0));
  const std::chrono::year_month_day tag(
      std::chrono::sys_days(std::chrono::days(nummer - (nummer < erfundener_tag ? 25'568 : 25'569))));
  std::string text = zwei_ziffern(static_cast<unsigned>(tag.day())) + "." +
                     zwei_ziffern(static_cast<unsigned>(tag.month())) + "." +
                     std::to_string(static_cast<int>(tag.year()));
  if (rest > 0) {
    const auto sekunden = std::min(static_cast<unsigned>(std::round(rest * 86'400)), 86'399u);
    text += " " + zwei_ziffern(sekunden / 3600) + ":" + zwei_ziffern(sekunden % 3600 / 60);
  }
  return text;
}

}  // namespace

std::optional<std::string> zeittext(double tage, Zahlenformat format, bool ab_1904) {
  using Art = Zahlenformat::Art;
  if (format.art == Art::tag)
    return ist_tag(tage, ab_1904) ? std::optional(tagestext(tage, ab_1904)) : std::nullopt;
  if (format.art == Art::zahl || tage < 0 || tage > letzter_tag) return std::nullopt;
  auto sekunden = static_cast<uint64_t>(std::round(tage * 86'400));
  if (format.art == Art::uhrzeit) sekunden %= 86'400;
  if (format.stunden)
    return zwei_ziffern(sekunden / 3600) + ":" + zwei_ziffern(sekunden % 3600 / 60) +
           (format.sekunden ? ":" + zwei_ziffern(sekunden % 60) : "");
  if (format.art == Art::uhrzeit) sekunden %= 3600;
  if (!format.minuten) return std::to_string(sekunden);
  return zwei_ziffern(sekunden / 60) + (format.sekunden ? ":" + zwei_ziffern(sekunden % 60) : "");
}

}  // namespace tamrek_dokument::xlsx
