#include <algorithm>
#include <array>
#include <charconv>
#include <limits>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/unicode.h"
#include "core/html_stuecke.h"
#include "core/html_zeichen.h"
#include "core/texte.h"
#include "core/textform.h"

namespace tamrek_core {

namespace {

constexpr std::string_view leerraum = " \t\n\f\r";

// How a list counts: "1", "a", "A", "i" or "I".
char zaehlweise(const std::vector<HtmlStuecke::Attribut>& attribute, char sonst) {
  char art = sonst;
  for (const auto& [attribut, wert] : attribute) {
    if (attribut == "type" && wert.size() == 1 && std::string_view("1aAiI").contains(wert[0])) art = wert[0];
    if (attribut != "style") continue;
    const std::string stil = base::lower_ascii(wert);
    for (const auto& [name, ihre] : std::to_array<std::pair<std::string_view, char>>({{"lower-alpha", 'a'},
                                                                                      {"lower-latin", 'a'},
                                                                                      {"upper-alpha", 'A'},
                                                                                      {"upper-latin", 'A'},
                                                                                      {"lower-roman", 'i'},
                                                                                      {"upper-roman", 'I'}}))
      if (stil.contains(name)) art = ihre;
  }
  return art;
}

std::string gezaehlt(int nummer, char art) {
  if (art == '1' || nummer < 1 || nummer > 3999) return std::to_string(nummer);
  std::string text;
  if (art == 'a' || art == 'A') {
    for (; nummer > 0; nummer = (nummer - 1) / 26)
      text.insert(text.begin(), static_cast<char>('a' + (nummer - 1) % 26));
  } else {
    static constexpr std::pair<int, std::string_view> ziffern[] = {
        {1000, "m"}, {900, "cm"}, {500, "d"}, {400, "cd"}, {100, "c"}, {90, "xc"}, {50, "l"},
        {40, "xl"},  {10, "x"},   {9, "ix"},  {5, "v"},    {4, "iv"},  {1, "i"}};
    for (const auto& [wert, ziffer] : ziffern)
      for (; nummer >= wert; nummer -= wert) text += ziffer;
  }
  if (art == 'A' || art == 'I')
    for (char& c : text) c = static_cast<char>(c - 'a' + 'A');
  return text;
}

int zahl_in(const std::vector<HtmlStuecke::Attribut>& attribute, std::string_view name, int sonst) {
  for (const auto& [attribut, wert] : attribute)
    if (attribut == name) std::from_chars(wert.data(), wert.data() + wert.size(), sonst);
  return sonst;
}

// The lists and quotations around the text of a letter, as signs at the beginning of its lines.
class Einrueckung {
public:
  void anfang(const std::string& name, const std::vector<HtmlStuecke::Attribut>& attribute) {
    if (name == "li" && !offen_.empty() && offen_.back().name == name) offen_.pop_back();
    if (offen_.size() == hoechstens) {  // foreign mail may nest without end
      ++tiefer_;
      return;
    }
    Element neu{.name = name, .erste = {}, .weitere = {}};
    if (name == "blockquote") {
      neu.erste = neu.weitere = "> ";
    } else if (name == "ol") {
      neu.nummer = zahl_in(attribute, "start", 1);
      neu.zaehlweise = zaehlweise(attribute, '1');
    } else if (name == "li") {
      neu.erste = "- ";
      if (!offen_.empty() && offen_.back().name == "ol") {
        Element& liste = offen_.back();
        const int nummer = zahl_in(attribute, "value", liste.nummer);
        liste.nummer = nummer == std::numeric_limits<int>::max() ? nummer : nummer + 1;
        neu.erste = gezaehlt(nummer, zaehlweise(attribute, liste.zaehlweise)) + ". ";
      }
      neu.weitere = std::string(neu.erste.size(), ' ');
    }
    offen_.push_back(std::move(neu));
  }
  void ende(const std::string& name) {
    if (tiefer_ > 0) {
      --tiefer_;
      return;
    }
    const auto ihres = std::ranges::find(offen_.rbegin(), offen_.rend(), name, &Element::name);
    if (ihres != offen_.rend()) offen_.erase(ihres.base() - 1, offen_.end());
  }
  std::string vorsatz() {
    std::string text;
    for (Element& e : offen_) {
      text += e.erste;
      e.erste = e.weitere;
    }
    return text;
  }
  size_t zitate() const {
    return static_cast<size_t>(std::ranges::count(offen_, "blockquote", &Element::name));
  }
  static bool kennt(std::string_view name) {
    return name == "blockquote" || name == "ol" || name == "ul" || name == "li";
  }

private:
  static constexpr size_t hoechstens = 20;
  struct Element {
    std::string name;
    std::string erste, weitere;  // before its first line, and before the others
    int nummer = 1;              // of the next entry
    char zaehlweise = '1';
  };
  std::vector<Element> offen_;
  size_t tiefer_ = 0;
};

// The lines of the text, with the white space rules of a page.
class Zeilen {
public:
  explicit Zeilen(Einrueckung* vorn) : vorn_(vorn) {}

  // Notes from which piece of the HTML the text comes that `tun` adds.
  template <class F>
  void verorten(std::string_view quelle, bool umbruch, const F& tun) {
    inhalt_ab_.reset();
    tun();
    if (inhalt_ab_ && *inhalt_ab_ < out_.size())
      stellen_.push_back({*inhalt_ab_, out_.size(), quelle, umbruch});
  }

  void text(std::string_view text, bool woertlich, bool gestrichen) {
    if (!gestrichen) strich_beenden();
    size_t i = 0;
    while (i < text.size()) {
      const char c = text[i];
      if (c == '\0') {
        ++i;
      } else if (leerraum.find(c) == leerraum.npos) {
        size_t ende =
            std::min(text.find_first_of(std::string_view(" \t\n\f\r\0\xC2", 7), i + 1), text.size());
        leerzeichen_nachholen();
        if (gestrichen && !std::exchange(gestrichen_, true)) out_ += "~~";
        inhalt();
        if (text.substr(i, 2) == "\xC2\xA0") {  // a no-break space is content
          out_ += ' ';
          ende = i + 2;
        } else {
          out_.append(text, i, ende - i);
        }
        i = ende;
      } else if (!woertlich) {
        leerzeichen();
        ++i;
      } else if (c == '\n' || c == '\r') {
        zeilenende();
        i += text.substr(i, 2) == "\r\n" ? 2 : 1;
      } else {
        leerzeichen_nachholen();
        inhalt();
        out_ += c;
        ++i;
      }
    }
  }

  void leerzeichen() { leerzeichen_ = hat_inhalt(); }
  void zeilenende() {
    leerzeichen_ = false;
    blanke_weg();
    strich_beenden();
    if (vorn_ && hat_inhalt() && (vorsaetze_.empty() || vorsaetze_.back().zeile < beginn_))
      vorsaetze_.push_back({beginn_, vorn_->vorsatz(), vorn_->zitate()});
    inhalt();
    out_ += '\n';
    beginn_ = out_.size();
  }
  void blockgrenze() {
    if (hat_inhalt()) {
      zeilenende();
      leere_zeile_verorten();
    }
    leerzeichen_ = false;
  }
  void leerzeile() {
    blockgrenze();
    if (!out_.empty() && !out_.ends_with("\n\n")) zeilenende();
  }

  // Where the text of the next cell begins.
  size_t zelle() {
    blanke_weg();  // the end of the line would take them away, and the place with them
    strich_beenden();
    return out_.size();
  }
  // Puts one line in place of those that have come since then, behind the signs of the first.
  void ersetzen(size_t seit, std::string_view zeile) {
    const auto erster = std::ranges::lower_bound(vorsaetze_, seit, {}, &Vorsatz::zeile);
    if (erster != vorsaetze_.end()) {
      erster->zeile = seit;
      vorsaetze_.erase(erster + 1, vorsaetze_.end());
    }
    out_.resize(seit);
    beginn_ = seit;
    out_ += zeile;
    zeilenende();
  }

  std::string_view text() const { return out_; }
  // Whether the next word goes on with the last one.
  bool geht_weiter() const { return !leerzeichen_ && hat_inhalt() && out_.back() != ' '; }
  bool nach_ziffer() const { return geht_weiter() && out_.back() >= '0' && out_.back() <= '9'; }

  VerorteterText fertig() && {
    zeilenende();
    if (vorn_) out_ = mit_vorsaetzen();
    const std::string_view text = base::trim_end(out_);
    const size_t erster = text.size() - base::trim_start(text).size();
    const size_t umbruch = erster == 0 ? text.npos : text.rfind('\n', erster - 1);
    const size_t vorn = umbruch == text.npos ? 0 : umbruch + 1;
    std::erase_if(stellen_, [&](Textstelle& stelle) {
      stelle.von = std::max(stelle.von, vorn) - vorn;
      stelle.bis = std::max(std::min(stelle.bis, text.size()), vorn) - vorn;
      return stelle.von >= stelle.bis;
    });
    return {std::string(text.substr(vorn)), std::move(stellen_)};
  }

private:
  bool hat_inhalt() const { return out_.size() > beginn_; }
  // Blank lines belong to the quotations that go on behind them.
  std::string mit_vorsaetzen() const {
    std::string alle;
    size_t bis = 0, zitate = 0;
    for (const Vorsatz& vorsatz : vorsaetze_) {
      for (; bis < vorsatz.zeile; ++bis) {
        if (out_[bis] == '\n' && (bis == 0 || out_[bis - 1] == '\n'))
          for (size_t i = 0; i < std::min(zitate, vorsatz.zitate); ++i) alle += i == 0 ? ">" : " >";
        alle += out_[bis];
      }
      alle += vorsatz.text;
      zitate = vorsatz.zitate;
    }
    return alle.append(out_, bis);
  }
  void blanke_weg() {
    while (hat_inhalt() && (out_.back() == ' ' || out_.back() == '\t' || out_.back() == '\f'))
      out_.pop_back();
    for (auto stelle = stellen_.rbegin(); stelle != stellen_.rend() && stelle->bis > out_.size(); ++stelle)
      stelle->bis = out_.size();
  }
  // An empty line that a no-break space keeps open comes from there, as another one comes from its <br>.
  void leere_zeile_verorten() {
    const size_t zeile = out_.size() - 1;
    if (zeile > 0 && out_[zeile - 1] != '\n') return;
    for (auto stelle = stellen_.rbegin(); stelle != stellen_.rend() && stelle->von >= zeile; ++stelle)
      *stelle = {zeile, out_.size(), stelle->quelle, true};
  }
  void inhalt() {
    if (!inhalt_ab_) inhalt_ab_ = out_.size();
  }
  void strich_beenden() {
    if (std::exchange(gestrichen_, false)) out_ += "~~";
  }
  void leerzeichen_nachholen() {
    if (std::exchange(leerzeichen_, false)) out_ += ' ';
  }

  struct Vorsatz {
    size_t zeile;  // where it begins
    std::string text;
    size_t zitate;  // around it
  };

  Einrueckung* vorn_;
  std::vector<Vorsatz> vorsaetze_;  // of the lines that say something
  std::string out_;
  size_t beginn_ = 0;  // of the current line
  bool leerzeichen_ = false;
  bool gestrichen_ = false;          // the last word, and it may go on
  std::optional<size_t> inhalt_ab_;  // of the piece that is being added
  std::vector<Textstelle> stellen_;
};

// The rows of tables, each in a line with bars between its cells. The text alone doesn't tell which of them
// are empty. What only stands in a table to have its place there, such as the columns of a newsletter, stays.
class Raster {
public:
  // The lines that a cell may have; `hoch`: as long as no row says that there are columns.
  static constexpr size_t hoechste = 3;
  Raster(Zeilen& zeilen, size_t hoch) : zeilen_(zeilen), hoch_(hoch) {}

  void anfang(std::string_view name, const std::vector<HtmlStuecke::Attribut>& attribute) {
    if (name == "table") {
      if (!tabellen_.empty()) tabellen_.back().umfasst = true;
      if (tabellen_.size() == hoechstens)
        ++tiefer_;
      else
        tabellen_.emplace_back().beginn = zeilen_.zelle();
    }
    if (tabellen_.empty() || tiefer_ > 0) return;
    if (name == "tr") {
      reihe_beenden();
    } else if (name == "td" || name == "th") {
      tabellen_.back().zellen.push_back(
          {zeilen_.zelle(), anzahl(attribute, "colspan"), anzahl(attribute, "rowspan")});
    }
  }
  void ende(std::string_view name) {
    if (tabellen_.empty() || (name != "table" && name != "tr")) return;
    if (tiefer_ > 0) {
      tiefer_ -= name == "table" ? 1 : 0;
      return;
    }
    reihe_beenden();
    if (name == "table") tabellen_.pop_back();
  }

private:
  // Foreign mail may nest without end, and small marks may stand for many cells.
  static constexpr size_t hoechstens = 20, meiste = 60, wiederholt = 40;
  struct Zelle {
    size_t beginn;
    int spalten, reihen;
  };
  struct Ueberhang {
    int reihen = 0;
    std::string text;
  };
  struct Tabelle {
    size_t beginn = 0;          // of the open row
    std::vector<Zelle> zellen;  // … and its cells
    bool umfasst = false;       // … with another table in one of them
    bool hat_spalten = false;
    std::vector<Ueberhang> ueberhaenge = {};  // by column: cells that go on in the rows below
  };

  static int anzahl(const std::vector<HtmlStuecke::Attribut>& attribute, std::string_view name) {
    int wert = 1;
    for (const auto& [attribut, text] : attribute)
      if (attribut == name) std::from_chars(text.data(), text.data() + text.size(), wert);
    return std::clamp(wert, 1, 50);
  }

  // None: it is longer than what stands in a column.
  static std::optional<std::string> zelltext(std::string_view text, size_t hoch) {
    constexpr size_t laengster = 300;
    text = base::trim(text);
    if (text.size() > laengster) return std::nullopt;
    std::string alle;
    size_t gefuellte = 0;
    for (const std::string_view zeile : base::split(text, '\n'))
      if (!base::blank(zeile)) {
        alle += (alle.empty() ? "" : " / ") + std::string(base::trim(zeile));
        ++gefuellte;
      }
    return gefuellte > hoch ? std::nullopt : std::optional(std::move(alle));
  }

  void reihe_beenden() {
    zeilen_.blockgrenze();
    Tabelle& tabelle = tabellen_.back();
    const auto zellen = std::exchange(tabelle.zellen, {});
    const bool umfasst = std::exchange(tabelle.umfasst, false);
    const size_t beginn = std::exchange(tabelle.beginn, zeilen_.zelle());
    if (zellen.empty() || zellen.size() > meiste || umfasst) return;

    std::vector<std::string> spalten;
    const auto von_oben = [&] {
      while (spalten.size() < tabelle.ueberhaenge.size() && tabelle.ueberhaenge[spalten.size()].reihen > 0) {
        --tabelle.ueberhaenge[spalten.size()].reihen;
        spalten.push_back(tabelle.ueberhaenge[spalten.size()].text);
      }
    };
    size_t gefuellte = 0;
    for (size_t i = 0; i < zellen.size(); ++i) {
      const size_t ende = i + 1 < zellen.size() ? zellen[i + 1].beginn : zeilen_.text().size();
      auto text = zelltext(zeilen_.text().substr(zellen[i].beginn, ende - zellen[i].beginn),
                           tabelle.hat_spalten ? hoechste : hoch_);
      if (!text) return;
      gefuellte += text->empty() ? 0 : 1;
      von_oben();
      if (spalten.size() + static_cast<size_t>(zellen[i].spalten) > meiste) return;
      for (int spalte = 0; spalte < zellen[i].spalten; ++spalte) {
        if (zellen[i].reihen > 1) {
          tabelle.ueberhaenge.resize(std::max(tabelle.ueberhaenge.size(), spalten.size() + 1));
          tabelle.ueberhaenge[spalten.size()] = {
              zellen[i].reihen - 1, std::string(base::first_chars(spalte == 0 ? *text : "", wiederholt))};
        }
        spalten.push_back(spalte == 0 ? *text : "");
      }
    }
    von_oben();
    if (gefuellte == 0 || (gefuellte == 1 && !tabelle.hat_spalten)) return;
    tabelle.hat_spalten = true;
    while (spalten.back().empty()) spalten.pop_back();
    zeilen_.ersetzen(beginn, base::join(spalten, " | "));
    tabelle.beginn = zeilen_.zelle();
  }

  Zeilen& zeilen_;
  size_t hoch_;
  std::vector<Tabelle> tabellen_;
  size_t tiefer_ = 0;
};

// Raised signs as characters of their own: "10⁶" isn't "106". What has none stays, apart from a number in
// front.
std::string hochgestellt(std::string_view text, bool nach_ziffer) {
  static constexpr std::pair<std::string_view, std::string_view> zeichen[] = {
      {"0", "⁰"}, {"1", "¹"}, {"2", "²"}, {"3", "³"}, {"4", "⁴"}, {"5", "⁵"},
      {"6", "⁶"}, {"7", "⁷"}, {"8", "⁸"}, {"9", "⁹"}, {"+", "⁺"}, {"-", "⁻"},
      {"−", "⁻"}, {"(", "⁽"}, {")", "⁾"}, {"n", "ⁿ"}, {" ", " "}};
  std::string hoch;
  for (std::string_view rest = text; !rest.empty();) {
    const auto* eines =
        std::ranges::find_if(zeichen, [&](const auto& z) { return rest.starts_with(z.first); });
    if (eines == std::end(zeichen))
      return (nach_ziffer && text[0] >= '0' && text[0] <= '9' ? "^" : "") + std::string(text);
    hoch += eines->second;
    rest.remove_prefix(eines->first.size());
  }
  return hoch;
}

// Puts the pieces together, knowing which elements begin a line and which are not shown.
class Leser {
public:
  enum class Form { text, verweise, brief, tabellen, alles };
  Leser(std::string_view html, Form form)
      : html_(html),
        brief_(form == Form::brief),
        verweise_(form == Form::verweise || form == Form::brief || form == Form::alles),
        tabellen_(form == Form::tabellen || form == Form::brief || form == Form::alles),
        alles_(form == Form::alles) {}

  VerorteterText lesen() && {
    HtmlStuecke stuecke(html_);
    while (stuecke.weiter()) switch (stuecke.art()) {
        case HtmlStuecke::Art::text:
          zeilen_.verorten(stuecke.quelle(), false, [&] { text(html_text(stuecke.text())); });
          break;
        case HtmlStuecke::Art::woertlich:
          zeilen_.verorten(stuecke.quelle(), false, [&] { text(stuecke.text()); });
          break;
        case HtmlStuecke::Art::anfang: {
          const bool hoch = formen_.jetzt().hochgestellt;
          formen_.anfang(stuecke.name(), stuecke.attribute());
          if (stuecke.name() == "br")
            zeilen_.verorten(stuecke.quelle(), true, [&] { marke("br", false); });
          else
            marke(stuecke.name(), false);
          if (brief_) zeichen(stuecke.name(), stuecke.attribute());
          if (brief_ && !hoch) hochstellen();
          if (verweise_) verweis(stuecke.name(), stuecke.attribute());
          if (tabellen_) raster_.anfang(stuecke.name(), stuecke.attribute());
          break;
        }
        case HtmlStuecke::Art::ende:
          formen_.ende(stuecke.name());
          marke(stuecke.name(), true);
          if (brief_ && Einrueckung::kennt(stuecke.name())) vorn_.ende(stuecke.name());
          if (verweise_)
            zeilen_.verorten(stuecke.quelle().substr(stuecke.quelle().size()), false,
                             [&] { verweis_ende(stuecke.name()); });
          if (tabellen_) raster_.ende(stuecke.name());
          break;
      }
    return std::move(zeilen_).fertig();
  }

private:
  void text(std::string_view text) {
    const Textform form = formen_.jetzt();
    if (verborgen_ || (!alles_ && (vorlagen_ > 0 || !form.zu_sehen()))) return;
    if (zeilenumbruch_fressen_ && !text.empty()) {  // the first line break of a pre
      if (text.starts_with('\r')) text.remove_prefix(1);
      if (text.starts_with('\n')) text.remove_prefix(1);
      zeilenumbruch_fressen_ = false;
    }
    const bool woertlich = pre_ > 0 || form.woertlich;
    if (form.hochgestellt && !brief_ && !text.empty() && zeilen_.geht_weiter())
      zeilen_.text(hochgestellt(text, zeilen_.nach_ziffer()), woertlich, form.gestrichen);
    else
      zeilen_.text(text, woertlich, form.gestrichen);
  }

  void marke(std::string_view name, bool endmarke) {
    verborgen_ = !endmarke && (name == "style" || (!alles_ && (name == "script" || name == "title")));
    if (name == "template") {
      if (!endmarke)
        ++vorlagen_;
      else if (vorlagen_ > 0)
        --vorlagen_;
    }
    if (vorlagen_ > 0 && !alles_) return;

    zeilenumbruch_fressen_ = false;
    if (name == "br") {
      if (alles_ || formen_.jetzt().zu_sehen()) zeilen_.zeilenende();
      return;
    }
    if (name == "td" || name == "th") return zeilen_.leerzeichen();  // a start ends the open cell as well
    if (!ist_block(name) && formen_.abstand() != Textformen::Abstand::zeile) {
      if (formen_.abstand() == Textformen::Abstand::luecke) zeilen_.leerzeichen();
      return;
    }
    zeilen_.blockgrenze();
    if (name != "pre") return;
    if (!endmarke) {
      ++pre_;
      zeilenumbruch_fressen_ = true;
    } else if (pre_ > 0) {
      --pre_;
    }
  }

  // A letter's own paragraphs lie as close as lines. Others have the distance that a page gives them.
  static bool hat_abstand(const std::vector<HtmlStuecke::Attribut>& attribute) {
    for (const auto& [attribut, wert] : attribute)
      if (attribut == "style" && wert.find("margin") != wert.npos) return false;
    return true;
  }

  void zeichen(const std::string& name, const std::vector<HtmlStuecke::Attribut>& attribute) {
    if (name == "p") {
      if (std::exchange(abstand_, hat_abstand(attribute)) && abstand_) zeilen_.leerzeile();
    } else if (ist_block(name) || name == "td" || name == "th") {
      abstand_ = false;
    }
    if (Einrueckung::kennt(name)) vorn_.anfang(name, attribute);
  }
  void hochstellen() {
    const Textform form = formen_.jetzt();
    if (form.hochgestellt && form.zu_sehen() && zeilen_.geht_weiter())
      zeilen_.text("^", true, form.gestrichen);
  }

  // Where links lead, and that there are pictures.
  void verweis(std::string_view name, const std::vector<HtmlStuecke::Attribut>& attribute) {
    std::string adresse;
    for (const auto& [attribut, wert] : attribute)
      if (base::equal_ignoring_ascii_case(attribut, name == "a" ? "href" : "src"))
        adresse = base::trim(html_attribut(wert));
    const bool gestrichen = formen_.jetzt().gestrichen;
    if (name == "a") {
      ziel_ = std::move(adresse);
      zeilen_.text("", false, gestrichen);  // the sign that ends what is struck out isn't the link's text
      linktext_ = zeilen_.text().size();
    } else if (name == "img" && alles_) {
      const std::string art = base::lower_ascii(adresse.substr(0, adresse.find(':')));
      const bool liegt_bei = adresse.empty() || art == "data" || art == "cid";
      zeilen_.text(liegt_bei ? "[Bild]" : "[Bild: " + adresse + "]", false, gestrichen);
    }
  }
  void verweis_ende(std::string_view name) {
    if (name != "a") return;
    const std::string ziel = std::exchange(ziel_, {});
    const std::string_view alles = zeilen_.text();
    const std::string_view text = base::trim(alles.substr(std::min(linktext_, alles.size())));
    if (ziel.empty() || text.empty() || (!alles_ && !fuehrt_hin(ziel)) || nennt(text, ziel)) return;
    zeilen_.text(" <" + ziel + ">", false, formen_.jetzt().gestrichen);
  }
  // To the web, or to a file that others reach as well.
  static bool fuehrt_hin(std::string_view ziel) {
    return ziel.starts_with("http") || ziel.starts_with("file:") || ziel.starts_with("\\\\");
  }
  // An address that was typed says it already.
  static bool nennt(std::string_view text, std::string_view ziel) {
    const auto blank = [](std::string_view adresse) {
      for (const std::string_view anfang : {"http://", "https://", "mailto:", "tel:"})
        if (adresse.starts_with(anfang)) adresse.remove_prefix(anfang.size());
      if (adresse.ends_with('/')) adresse.remove_suffix(1);
      return adresse;
    };
    return base::equal_ignoring_ascii_case(blank(text), blank(ziel));
  }

  std::string_view html_;
  bool brief_, verweise_, tabellen_, alles_;
  Einrueckung vorn_;
  Zeilen zeilen_{brief_ ? &vorn_ : nullptr};
  Raster raster_{zeilen_, brief_ ? 1 : Raster::hoechste};  // a signature keeps its lines
  std::string ziel_;                                       // of the open link
  size_t linktext_ = 0;
  bool abstand_ = false;  // behind the last paragraph
  Textformen formen_{html_};
  size_t vorlagen_ = 0, pre_ = 0;  // open elements
  bool verborgen_ = false;         // the text that follows
  bool zeilenumbruch_fressen_ = false;
};

}  // namespace

std::string text_aus_html(std::string_view html) {
  return Leser(html, Leser::Form::text).lesen().text;
}

VerorteterText text_mit_stellen(std::string_view html) {
  return Leser(html, Leser::Form::verweise).lesen();
}

std::string text_mit_verweisen(std::string_view html) {
  return text_mit_stellen(html).text;
}

std::string text_mit_tabellen(std::string_view html) {
  return Leser(html, Leser::Form::tabellen).lesen().text;
}

std::string ganzer_text(std::string_view html) {
  return Leser(html, Leser::Form::alles).lesen().text;
}

std::string brieftext(std::string_view html) {
  return Leser(html, Leser::Form::brief).lesen().text;
}

bool gleicher_text(const std::optional<std::string>& a, const std::optional<std::string>& b) {
  const auto form = [](const std::optional<std::string>& text) {
    return base::replace_all(base::trim(text ? std::string_view(*text) : ""), "\r\n", "\n");
  };
  return form(a) == form(b);
}

}  // namespace tamrek_core
