#include "dokument/docx.h"

#include <algorithm>

#include "base/try.h"
#include "base/unicode.h"
#include "dokument/nummerierung.h"
#include "dokument/paket.h"
#include "dokument/xml.h"
#include "dokument/zeichen.h"

namespace tamrek_dokument::docx {
namespace {

constexpr uint32_t spalten_hoechstens = 63;  // Word makes no more

uint32_t zahl_bis(const std::string& text, uint32_t hoechstens) {  // 0 when it is none
  const uint32_t zahl = base::parse_u32(text).value_or(0);
  return zahl <= hoechstens ? zahl : 0;
}

// Styles are known by their identifiers, which Word derives from their names in the user's language.
void stil_setzen(Absatzstil& stil, const std::string& kennung) {
  using Art = Absatzstil::Art;
  const std::string klein = base::lower(kennung);
  for (const std::string_view anfang : {"heading", "berschrift", "überschrift", "titre", "kop"}) {
    if (!klein.starts_with(anfang)) continue;
    const std::string rest(base::trim(std::string_view(klein).substr(anfang.size())));
    if (const uint32_t grad = zahl_bis(rest, 6)) {
      stil = {Art::ueberschrift, static_cast<uint8_t>(grad)};
      return;
    }
  }
  const auto enthaelt = [&](std::string_view wort) { return klein.find(wort) != klein.npos; };
  if (klein == "title" || klein == "titel")
    stil = {Art::ueberschrift, 1};
  else if (enthaelt("quote") || enthaelt("zitat"))
    stil = {Art::zitat};
  else if (enthaelt("listparagraph") || enthaelt("listenabsatz") || enthaelt("listbullet") ||
           enthaelt("listnumber") || enthaelt("aufzhlungszeichen") || enthaelt("listennummer"))
    stil = {Art::liste};
}

// What a tracked change removed or replaced. It stands in the file as if it were still there.
bool ist_ueberholt(std::string_view name) {
  return name == "del" || name == "moveFrom" || name.ends_with("PrChange") || name == "numberingChange" ||
         name == "delText" || name == "delInstrText";
}

// Programs write the same content in several forms, each for readers that know certain extensions. Here those
// are known whose content is text.
bool ist_verstanden(std::string_view erweiterungen) {
  return std::ranges::none_of(base::split(erweiterungen, ' '), [](std::string_view jede) {
    return !jede.empty() && !jede.starts_with("wp") && !jede.starts_with("w1");
  });
}

// The fields of a paragraph that are open. The code of one may hold others, whose results only it uses.
class Felder {
public:
  void weiter(std::string_view zeichen) {
    if (zeichen == "begin")
      im_code_.push_back(true);
    else if (im_code_.empty())
      return;
    else if (zeichen == "separate")
      im_code_.back() = false;
    else if (zeichen == "end")
      im_code_.pop_back();
  }
  bool im_code() const { return std::ranges::find(im_code_, true) != im_code_.end(); }

private:
  std::vector<bool> im_code_;
};

// One pass over the elements of the main part.
class Aufbau {
public:
  Aufbau(const Grenzen& grenzen, Nummerierung nummerierung)
      : grenzen_(grenzen), nummerierung_(std::move(nummerierung)) {}

  Warnkorb korb;
  bool fertig() const { return gestoppt_; }

  void nehmen(const xml::Stueck& stueck) {
    switch (stueck.art) {
      case xml::Stueck::Art::start:
        if (uebergangen_ > 0 || ist_zu_uebergehen(stueck))
          ++uebergangen_;
        else
          beginnen(stueck);
        break;
      case xml::Stueck::Art::ende:
        if (uebergangen_ > 0)
          --uebergangen_;
        else
          beenden(stueck.name);
        break;
      case xml::Stueck::Art::text:
        if (im_text_ && !im_feldcode_ && !felder_.im_code() && uebergangen_ == 0) text_anfuegen(stueck.text);
        break;
    }
  }

  Dokument abschliessen() && {
    while (!umgebend_.empty()) textfeld_beenden();
    absatz_ablegen(/*erzwingen=*/false);
    if (tabelle_ && !tabelle_->zeilen.empty()) bloecke_.push_back({std::move(*tabelle_)});
    return {std::move(bloecke_), std::move(korb).ernten()};
  }

private:
  // Whether nothing within this element counts.
  bool ist_zu_uebergehen(const xml::Stueck& element) {
    if (element.name == "del" || element.name == "moveFrom") {
      if (in_absatzeigenschaften_) absatzende_geloescht_ = true;
      if (in_zeileneigenschaften_ && tabellentiefe_ == 1) zeile_geloescht_ = true;
    }
    if (element.name == "Choice" || element.name == "Fallback") {
      if (alternativen_.empty()) return false;
      auto gewaehlt = alternativen_.back();
      const bool nehmen =
          !gewaehlt && (element.name == "Fallback" || ist_verstanden(element.attr("Requires").value_or("")));
      if (nehmen) gewaehlt = true;
      return !nehmen;
    }
    return ist_ueberholt(element.name);
  }

  void beginnen(const xml::Stueck& element) {
    const std::string_view name = element.name;
    const auto an = [&] { return docx::an(element.attr("val")); };
    if (name == "rPr") {
      in_laufeigenschaften_ = !in_absatzeigenschaften_;  // there it is the look of the paragraph's mark
    } else if (name == "pPr") {
      in_absatzeigenschaften_ = true;
      stelle_ = {};
      stilkennung_.clear();
    } else if (name == "trPr") {
      in_zeileneigenschaften_ = true;
    } else if (name == "t") {
      im_text_ = true;
    } else if (name == "sym") {
      text_anfuegen(symbol(element.attr("font").value_or(""), element.attr("char").value_or("")));
    } else if (name == "instrText") {
      korb.zaehlen(Warnart::feldfunktion);
      im_feldcode_ = true;
    } else if (name == "fldChar") {
      felder_.weiter(element.attr("fldCharType").value_or(""));
    } else if (name == "AlternateContent") {
      alternativen_.push_back(false);
    } else if (name == "drawing" || name == "pict") {
      zeichnungen_.push_back(Zeichnung::bild);
    } else if (name == "txbxContent") {
      textfeld_beginnen();
    } else if (name == "object" || name == "OLEObject") {
      korb.zaehlen(Warnart::eingebettetes_objekt);
    } else if (name == "checkBox") {
      haken_.emplace();
    } else if (haken_ && (name == "default" || name == "checked")) {
      haken_ = an();
    } else if (name == "tbl") {
      if (tabellentiefe_++ > 0) return;
      absatz_ablegen(/*erzwingen=*/false);
      tabelle_.emplace();
    } else if (name == "tr" && tabellentiefe_ == 1) {
      zeile_.clear();
    } else if (name == "tc" && tabellentiefe_ == 1) {
      zelle_ = {};
    } else if (name == "gridBefore" && tabellentiefe_ == 1) {
      leere_zellen(zahl_bis(element.attr("val").value_or(""), spalten_hoechstens));
    } else if (name == "gridSpan" && tabellentiefe_ == 1) {
      spalten_ = std::max(1u, zahl_bis(element.attr("val").value_or(""), spalten_hoechstens));
    } else if (in_laufeigenschaften_ && name == "b") {
      aussehen_.fett = an();
    } else if (in_laufeigenschaften_ && name == "i") {
      aussehen_.kursiv = an();
    } else if (in_laufeigenschaften_ && name == "strike") {
      aussehen_.durchgestrichen = an();
    } else if (in_laufeigenschaften_ && name == "u") {
      aussehen_.unterstrichen = element.attr("val") != "none";
    } else if (in_absatzeigenschaften_) {
      absatzeigenschaft(element);
    }
  }

  void absatzeigenschaft(const xml::Stueck& element) {
    using Art = Absatzstil::Art;
    if (element.name == "numPr") {
      if (stil_.art != Art::ueberschrift) stil_ = {Art::liste};
      return;
    }
    if (element.name == "numId") stelle_.liste = base::parse_u32(element.attr("val").value_or(""));
    if (element.name == "ilvl") stelle_.ebene = base::parse_u32(element.attr("val").value_or(""));
    const bool stil = element.name == "pStyle";
    if (!stil && (element.name != "ilvl" || stil_.art != Art::liste)) return;
    const auto wert = element.attr("val");
    if (!wert) return;
    if (stil)
      stil_setzen(stil_, stilkennung_ = *wert);
    else
      stil_.stufe = static_cast<uint8_t>(std::min(zahl_bis(*wert, 255), 8u));
  }

  // The number becomes the beginning of the paragraph's text.
  void nummerieren() {
    using Art = Absatzstil::Art;
    using Zeichen = Nummerierung::Zeichen;
    const auto zeichen = nummerierung_.weiter(stelle_, stilkennung_);
    if (!zeichen) return;
    if (zeichen->art == Zeichen::Art::nichts) {
      if (stil_.art == Art::liste) stil_ = {};
      return;
    }
    const bool nummer = zeichen->art == Zeichen::Art::nummer;
    if (stil_.art == Art::standard || stil_.art == Art::liste)
      stil_ = {Art::liste, static_cast<uint8_t>(zeichen->ebene), nummer};
    if (nummer) text_anfuegen(zeichen->text + "\t");
  }

  void beenden(std::string_view name) {
    if (name == "p") {
      felder_ = {};
      // Without its end a paragraph goes on in the next one.
      if (!std::exchange(absatzende_geloescht_, false)) absatz_ablegen(/*erzwingen=*/umgebend_.empty());
    } else if (name == "r") {
      aussehen_ = {};
    } else if (name == "t") {
      im_text_ = false;
    } else if (name == "rPr") {
      in_laufeigenschaften_ = false;
    } else if (name == "pPr") {
      in_absatzeigenschaften_ = false;
      nummerieren();
    } else if (name == "trPr") {
      in_zeileneigenschaften_ = false;
    } else if (name == "instrText") {
      im_feldcode_ = false;
    } else if (name == "tab") {
      if (!in_absatzeigenschaften_) text_anfuegen("\t");  // there it says where tabs lead
    } else if (name == "br" || name == "cr") {
      text_anfuegen("\n");
    } else if (name == "noBreakHyphen") {
      text_anfuegen("\u2011");
    } else if (name == "checkBox") {
      text_anfuegen(haken_ == true ? "☒" : "☐");
      haken_.reset();
    } else if (name == "AlternateContent") {
      alternativen_.pop_back();
    } else if (name == "drawing" || name == "pict") {
      if (zeichnungen_.back() == Zeichnung::bild) korb.zaehlen(Warnart::ohne_bilder);
      zeichnungen_.pop_back();
    } else if (name == "txbxContent") {
      textfeld_beenden();
    } else if (name == "tc" && tabellentiefe_ == 1) {
      if (noch_eines()) zeile_.push_back(std::exchange(zelle_, {}));
      leere_zellen(std::exchange(spalten_, 1) - 1);
    } else if (name == "tr" && tabellentiefe_ == 1) {
      if (!std::exchange(zeile_geloescht_, false) && tabelle_ && noch_eines())
        tabelle_->zeilen.push_back(std::exchange(zeile_, {}));
    } else if (name == "tbl") {
      if (tabellentiefe_ > 0) --tabellentiefe_;
      if (tabellentiefe_ == 0) tabelle_ablegen();
    }
  }

  // A text box stands within a run of the paragraph that it is tied to, and its own paragraphs before that
  // one.
  void textfeld_beginnen() {
    for (Zeichnung& jede : zeichnungen_) jede = Zeichnung::text;
    umgebend_.push_back({std::exchange(laeufe_, {}), std::exchange(stil_, {}), std::exchange(aussehen_, {})});
  }
  void textfeld_beenden() {
    absatz_ablegen(/*erzwingen=*/false);
    auto& [laeufe, stil, aussehen] = umgebend_.back();
    laeufe_ = std::move(laeufe);
    stil_ = stil;
    aussehen_ = std::move(aussehen);
    umgebend_.pop_back();
  }

  // Beside a cell that is several columns wide: the next ones stay below their headings.
  void leere_zellen(uint32_t anzahl) {
    for (; anzahl > 0 && noch_eines(); --anzahl) zeile_.emplace_back();
  }

  void stoppen() {
    if (!std::exchange(gestoppt_, true)) korb.zaehlen(Warnart::abgeschnitten);
  }

  // A document of nothing but empty elements would become thousands of times as large in the view.
  bool noch_eines() {
    if (bausteine_ == grenzen_.bausteine) {
      stoppen();
      return false;
    }
    ++bausteine_;
    return true;
  }

  void text_anfuegen(std::string_view text) {
    if (gestoppt_ || text.empty()) return;
    if (text.size() > grenzen_.text_bytes - textbytes_) return stoppen();
    textbytes_ += text.size();
    const auto gleich = [&](const Lauf& lauf) {
      return lauf.fett == aussehen_.fett && lauf.kursiv == aussehen_.kursiv &&
             lauf.unterstrichen == aussehen_.unterstrichen &&
             lauf.durchgestrichen == aussehen_.durchgestrichen;
    };
    if (laeufe_.empty() || !gleich(laeufe_.back())) {
      if (!noch_eines()) return;
      laeufe_.push_back(aussehen_);
    }
    laeufe_.back().text += text;
  }

  // Outside of tables `erzwingen` also keeps empty paragraphs: they are blank lines.
  void absatz_ablegen(bool erzwingen) {
    if (laeufe_.empty() && stil_.art == Absatzstil::Art::standard && (tabelle_ || !erzwingen)) return;
    Absatz absatz{std::exchange(stil_, {}), std::exchange(laeufe_, {})};
    if (tabelle_ &&
        std::ranges::all_of(absatz.laeufe, [](const Lauf& lauf) { return base::blank(lauf.text); }))
      return;
    if (!gestoppt_ && !noch_eines()) return;
    if (tabelle_)
      zelle_.absaetze.push_back(std::move(absatz));
    else
      bloecke_.push_back({std::move(absatz)});
  }

  void tabelle_ablegen() {
    if (tabelle_ && !tabelle_->zeilen.empty()) {
      if (bloecke_.size() >= grenzen_.bloecke)
        stoppen();
      else
        bloecke_.push_back({std::move(*tabelle_)});
    }
    tabelle_.reset();
  }

  enum class Zeichnung { bild, text };
  struct Umgebend {
    std::vector<Lauf> laeufe;
    Absatzstil stil;
    Lauf aussehen;
  };

  const Grenzen& grenzen_;
  Nummerierung nummerierung_;
  Nummerierung::Stelle stelle_;  // of the paragraph that is being read, as it says itself
  std::string stilkennung_;      // likewise
  Felder felder_;
  std::vector<Block> bloecke_;
  std::vector<Lauf> laeufe_;  // of the paragraph that is being read
  Absatzstil stil_;           // likewise
  Lauf aussehen_;             // of the text to come; its own text stays empty
  std::optional<Tabelle> tabelle_;
  uint64_t tabellentiefe_ = 0;  // cells take the paragraphs of the tables within them
  std::vector<Zelle> zeile_;
  Zelle zelle_;
  uint32_t spalten_ = 1;                // that the cell takes
  std::vector<Umgebend> umgebend_;      // the paragraphs around the text box that is being read
  std::vector<Zeichnung> zeichnungen_;  // open ones
  std::vector<bool> alternativen_;      // open ones, and whether one of their forms was taken
  std::optional<bool> haken_;           // of a form's check box that is being read
  uint64_t uebergangen_ = 0;            // open elements that don't count
  uint64_t textbytes_ = 0, bausteine_ = 0;
  bool gestoppt_ = false;
  bool in_laufeigenschaften_ = false, in_absatzeigenschaften_ = false, in_zeileneigenschaften_ = false,
       zeile_geloescht_ = false, im_text_ = false, im_feldcode_ = false, absatzende_geloescht_ = false;
};

}  // namespace

bool an(const std::optional<std::string>& wert) {
  return wert != "0" && wert != "off" && wert != "false";
}

Result<Dokument> lesen(std::string bytes, const Grenzen& grenzen) {
  Paket paket = TRY(Paket::oeffnen(std::move(bytes), grenzen));
  std::string text = TRY(paket.teil("word/document.xml"));
  Aufbau aufbau(grenzen, Nummerierung::lesen(paket, grenzen));
  paket.makros_vermerken(aufbau.korb);
  xml::Leser leser(std::move(text), grenzen.tiefe);
  while (!aufbau.fertig()) {
    const auto stueck = TRY(leser.weiter());
    if (!stueck) break;
    aufbau.nehmen(*stueck);
  }
  return std::move(aufbau).abschliessen();
}

}  // namespace tamrek_dokument::docx
