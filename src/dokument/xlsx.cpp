#include "dokument/xlsx.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/try.h"
#include "base/unicode.h"
#include "dokument/xlsx_vorrat.h"
#include "dokument/xml.h"

namespace tamrek_dokument::xlsx {
namespace {

constexpr size_t spalten = 256, zeilen_hoechstens = 20'000, wert_bytes = 4096;

// From a position such as "AB12". What lies further right than the last column gets its index.
size_t spalte_aus(std::string_view stelle) {
  size_t wert = 0;
  for (const char c : base::lower_ascii(stelle.substr(0, 4))) {
    if (c < 'a' || c > 'z') break;
    wert = wert * 26 + static_cast<size_t>(c - 'a') + 1;
    if (wert > spalten) return spalten;
  }
  return wert == 0 ? 0 : wert - 1;
}

std::optional<double> als_zahl(std::string_view text) {
  double zahl = 0;
  const auto [ende, fehler] = std::from_chars(text.data(), text.data() + text.size(), zahl);
  if (fehler != std::errc() || ende != text.data() + text.size() || !std::isfinite(zahl)) return std::nullopt;
  return zahl;
}

// What all sheets share, and what may still be stored of them.
struct Arbeitsmappe {
  const Grenzen& grenzen;
  Textvorrat texte;
  std::vector<Zahlenformat> formate;  // by the number of a cell's style
  bool ab_1904 = false;
  Warnkorb korb = {};
  uint64_t zellen = 0, bytes = 0;

  // A filled cell takes more room in the view than its text. Of the empty ones before them and of empty rows
  // there may be six million.
  bool nimmt(uint64_t luecken, uint64_t felder = 0, size_t text = 0) {
    constexpr uint64_t je_feld = 40;
    const uint64_t je_luecke = grenzen.luecken_fuellen ? je_feld : 7;
    const uint64_t mehr = luecken * je_luecke + felder * je_feld + text;
    if (mehr > grenzen.mappe_bytes - bytes) return false;
    bytes += mehr;
    return true;
  }
};

class Blattleser {
public:
  explicit Blattleser(Arbeitsmappe& mappe) : mappe_(mappe) {}

  // False when the rest of the sheet is left out.
  bool nehmen(const xml::Stueck& stueck) {
    switch (stueck.art) {
      case xml::Stueck::Art::start:
        beginnen(stueck);
        return true;
      case xml::Stueck::Art::ende:
        return beenden(stueck.name);
      case xml::Stueck::Art::text:
        if (im_wert_ && !in_formel_ && wert_.size() < wert_bytes) wert_ += stueck.text;
        return true;
    }
    return true;
  }

  std::vector<Zeile> zeilen() && {
    const auto leer = [](const Zeile& zeile) {
      return std::ranges::all_of(zeile, [](const auto& feld) { return !feld || feld->text.empty(); });
    };
    while (!zeilen_.empty() && leer(zeilen_.back())) zeilen_.pop_back();
    return std::move(zeilen_);
  }

private:
  void beginnen(const xml::Stueck& element) {
    const std::string_view name = element.name;
    if (name == "row") {
      zeile_.clear();
      naechste_spalte_ = 0;
      zeilennummer_ = base::parse_u32(element.attr("r").value_or("")).value_or(zeilennummer_ + 1);
    } else if (name == "c") {
      const auto stelle = element.attr("r");
      spalte_ = stelle ? spalte_aus(*stelle) : naechste_spalte_;
      naechste_spalte_ = std::max(naechste_spalte_, spalte_ + 1);
      art_ = element.attr("t").value_or("n");
      const auto format = base::parse_u32(element.attr("s").value_or(""));
      format_ = format && *format < mappe_.formate.size() ? mappe_.formate[*format] : Zahlenformat();
      wert_.clear();
      hat_formel_ = false;
    } else if (name == "f") {
      mappe_.korb.zaehlen(Warnart::formeln);
      in_formel_ = hat_formel_ = true;
    } else if (name == "v" || name == "t") {
      im_wert_ = true;
    }
  }

  bool beenden(std::string_view name) {
    if (name == "f")
      in_formel_ = false;
    else if (name == "v" || name == "t")
      im_wert_ = false;
    else if (name == "c")
      return spalte_ >= spalten || zelle_ablegen();
    else if (name == "row")
      return zeile_ablegen();
    return true;
  }

  Feld feld() const {
    const auto als = [&](std::string text, bool zahl = false) {
      return Feld{std::move(text), zahl, hat_formel_};
    };
    if (art_ == "b") return als(wert_ == "1" ? "WAHR" : "FALSCH");
    if (art_ == "s") {
      const auto nummer = base::parse_u32(wert_);
      return als(nummer ? std::string(mappe_.texte[*nummer]) : "");
    }
    const auto zahl = art_ == "n" || art_.empty() ? als_zahl(wert_) : std::nullopt;
    if (!zahl) return als(wert_);
    if (format_.art == Zahlenformat::Art::zahl) return als(wert_, /*zahl=*/true);
    return als(zeittext(*zahl, format_, mappe_.ab_1904).value_or(wert_));
  }

  bool zelle_ablegen() {
    if (mappe_.zellen >= mappe_.grenzen.zellen) return false;
    Feld neues = feld();
    // Sheets are full of cells that only have a colour or a frame.
    if (neues.text.empty() && !neues.formel && spalte_ >= zeile_.size()) return true;
    const size_t breite = std::max(zeile_.size(), spalte_ + 1);
    if (!mappe_.nimmt(breite - zeile_.size(), 1, neues.text.size())) return false;
    ++mappe_.zellen;
    zeile_.resize(breite, mappe_.grenzen.luecken_fuellen ? std::optional<Feld>(Feld()) : std::nullopt);
    zeile_[spalte_] = std::move(neues);
    return true;
  }

  // Rows that the file leaves out stand as empty ones.
  bool zeile_ablegen() {
    if (zeilennummer_ > zeilen_hoechstens) return false;
    const size_t danach = std::max<size_t>(zeilen_.size() + 1, zeilennummer_);
    if (!mappe_.nimmt(danach - zeilen_.size())) return false;
    zeilen_.resize(danach);
    zeilen_.back() = std::exchange(zeile_, {});
    return true;
  }

  Arbeitsmappe& mappe_;
  std::vector<Zeile> zeilen_;
  Zeile zeile_;
  uint64_t zeilennummer_ = 0;
  size_t spalte_ = 0, naechste_spalte_ = 0;
  std::string art_, wert_;  // of the cell that is being read
  Zahlenformat format_;
  bool hat_formel_ = false, im_wert_ = false, in_formel_ = false;
};

}  // namespace

Result<Mappe> lesen(std::string daten, const Grenzen& grenzen) {
  Paket paket = TRY(Paket::oeffnen(std::move(daten), grenzen));
  Arbeitsmappe mappe{.grenzen = grenzen,
                     .texte = TRY(Textvorrat::lesen(paket, grenzen)),
                     .formate = zahlenformate(paket, grenzen)};
  paket.makros_vermerken(mappe.korb);
  const Verzeichnis inhalt = TRY(verzeichnis(paket, grenzen));
  if (inhalt.blaetter.empty()) return scheitern(Fehler::Art::teil_fehlt, "xl/worksheets/sheet1.xml");
  mappe.ab_1904 = inhalt.ab_1904;

  Mappe gelesen;
  for (const auto& [name, teil] : inhalt.blaetter) {
    xml::Leser leser(TRY(paket.teil(teil)), grenzen.tiefe);
    Blattleser blatt(mappe);
    while (const auto stueck = TRY(leser.weiter()))
      if (!blatt.nehmen(*stueck)) {
        mappe.korb.zaehlen(Warnart::abgeschnitten);
        break;
      }
    gelesen.blaetter.push_back({name, std::move(blatt).zeilen()});
  }
  gelesen.warnungen = std::move(mappe.korb).ernten();
  return gelesen;
}

}  // namespace tamrek_dokument::xlsx
