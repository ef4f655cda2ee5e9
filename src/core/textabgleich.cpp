#include "core/textabgleich.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "base/unicode.h"
#include "core/html_stuecke.h"
#include "core/html_zeichen.h"
#include "core/texte.h"
#include "core/textform.h"
#include "core/unterschied.h"

namespace tamrek_core {

namespace {

std::string mit_einfachen_umbruechen(std::string_view text) {
  return base::replace_all(base::trim_end(text), "\r\n", "\n");
}

// ---- lines

struct Zeilentext {
  std::vector<std::string_view> zeilen;
  std::vector<std::string> worte;  // of each line: every server puts spaces where it likes

  explicit Zeilentext(std::string_view text) {
    if (base::blank(text)) return;
    zeilen = base::split(text, '\n');
    for (const std::string_view zeile : zeilen) {
      std::string& ohne = worte.emplace_back();
      for (size_t i = 0; i < zeile.size();)
        if (const char32_t c = base::next_char(zeile, i); !base::is_space(c)) base::append_char(ohne, c);
    }
  }
  // Those that say something.
  std::vector<std::string> inhalt(size_t von, size_t bis) const {
    std::vector<std::string> alle(worte.begin() + static_cast<ptrdiff_t>(von),
                                  worte.begin() + static_cast<ptrdiff_t>(bis));
    std::erase(alle, "");
    return alle;
  }
};

bool enthaelt(const std::vector<std::string>& alle, const std::vector<std::string>& teil) {
  return !std::ranges::search(alle, teil).empty() || teil.empty();
}

// ---- HTML

struct Stelle {
  size_t von, bis;
  std::string neu;  // what stands there instead
};

bool an_zeichengrenze(std::string_view text, size_t stelle) {
  return stelle >= text.size() || (static_cast<unsigned char>(text[stelle]) & 0xC0) != 0x80;
}

// Without what stays at both ends.
void eingrenzen(std::string_view alt, Stelle& stelle) {
  const std::string_view bisher = alt.substr(stelle.von, stelle.bis - stelle.von), neu = stelle.neu;
  size_t vorn = static_cast<size_t>(std::ranges::mismatch(bisher, neu).in1 - bisher.begin());
  while (!an_zeichengrenze(bisher, vorn) || !an_zeichengrenze(neu, vorn)) --vorn;
  size_t hinten = 0;
  while (hinten < std::min(bisher.size(), neu.size()) - vorn &&
         bisher[bisher.size() - 1 - hinten] == neu[neu.size() - 1 - hinten])
    ++hinten;
  while (!an_zeichengrenze(bisher, bisher.size() - hinten) || !an_zeichengrenze(neu, neu.size() - hinten))
    --hinten;
  stelle = {stelle.von + vorn, stelle.bis - hinten,
            std::string(neu.substr(vorn, neu.size() - vorn - hinten))};
}

struct Worte {
  std::vector<std::string> worte;
  std::vector<std::pair<size_t, size_t>> orte;

  // Words and the ends of lines.
  Worte(std::string_view text, size_t von, size_t bis) {
    for (size_t i = von; i < bis;) {
      size_t ende = i;
      if (text[i] == '\n')
        ++ende;
      else
        while (ende < bis && text[ende] != '\n' && text[ende] != ' ' && text[ende] != '\t') ++ende;
      if (ende == i) {
        ++i;
        continue;
      }
      worte.emplace_back(text.substr(i, ende - i));
      orte.emplace_back(i, ende);
      i = ende;
    }
  }
};

// What has to be done to the one text so that it says what the other does.
std::vector<Stelle> aenderungen(std::string_view alt, std::string_view neu) {
  const auto zeilen = [](std::string_view text) {
    std::vector<std::string> alle;
    for (const std::string_view zeile : base::split(text, '\n')) alle.emplace_back(zeile);
    return alle;
  };
  const auto alte = zeilen(alt), neue = zeilen(neu);
  // Where the line begins; behind the last one, the end of the text and one more.
  const auto anfaenge = [](const std::vector<std::string>& alle) {
    std::vector<size_t> orte{0};
    for (const std::string& zeile : alle) orte.push_back(orte.back() + zeile.size() + 1);
    return orte;
  };
  const auto ort_alt = anfaenge(alte), ort_neu = anfaenge(neue);
  std::vector<Stelle> alle;
  for (Unterschied u : unterschiede(alte, neue)) {
    // A new line belongs to the end of the one before it, and a line that goes takes its end along.
    const bool nur_eines = u.alt_von == u.alt_bis || u.neu_von == u.neu_bis;
    const size_t umbruch = nur_eines && u.alt_von > 0 ? 1 : 0, danach = nur_eines && !umbruch ? 0 : 1;
    const size_t von = ort_alt[u.alt_von] - umbruch, bis = ort_alt[u.alt_bis] - danach,
                 neu_von = ort_neu[u.neu_von] - umbruch, neu_bis = ort_neu[u.neu_bis] - danach;
    const Worte hier(alt, von, bis), dort(neu, neu_von, neu_bis);
    for (const Unterschied& w : unterschiede(hier.worte, dort.worte)) {
      const auto rand = [](const Worte& worte, size_t erstes, size_t letztes, size_t anfang, size_t ende) {
        return std::pair(erstes == 0 ? anfang : worte.orte[erstes - 1].second,
                         letztes == worte.orte.size() ? ende : worte.orte[letztes].first);
      };
      const auto [ab, bis_hier] = rand(hier, w.alt_von, w.alt_bis, von, bis);
      const auto [neu_ab, neu_bis_hier] = rand(dort, w.neu_von, w.neu_bis, neu_von, neu_bis);
      Stelle stelle{ab, bis_hier, std::string(neu.substr(neu_ab, neu_bis_hier - neu_ab))};
      eingrenzen(alt, stelle);
      alle.push_back(std::move(stelle));
    }
  }
  return alle;
}

std::string als_html(std::string_view text) {
  std::string html(text);
  for (const auto& [zeichen, statt] : {std::pair("&", "&amp;"), {"<", "&lt;"}, {">", "&gt;"}, {"\n", "<br>"}})
    html = base::replace_all(html, zeichen, statt);
  return html;
}

// The tags of HTML and their places.
class Marken {
public:
  explicit Marken(std::string_view html) : html_(html) {
    HtmlStuecke stuecke(html);
    while (stuecke.weiter())
      if (stuecke.art() == HtmlStuecke::Art::anfang || stuecke.art() == HtmlStuecke::Art::ende) {
        const std::string& name = stuecke.name();
        static constexpr std::string_view raeume[] = {"td", "th", "caption", "body", "html", "head"};
        const bool zeichnet = !ist_block(name) && !hat_kein_ende(name) && !std::ranges::count(raeume, name);
        const size_t von = ort(stuecke.quelle());
        alle_.push_back(
            {von, von + stuecke.quelle().size(), stuecke.art() == HtmlStuecke::Art::anfang, name, zeichnet});
      }
  }
  size_t ort(std::string_view quelle) const { return static_cast<size_t>(quelle.data() - html_.data()); }

  // Outside of the links and the like that end or begin at this place.
  size_t hinter(size_t stelle) const {
    for (const Marke& marke : alle_)
      if (marke.von == stelle && marke.zeichnet && !marke.anfang) stelle = marke.bis;
    return stelle;
  }
  size_t vor(size_t stelle) const {
    for (auto marke = alle_.rbegin(); marke != alle_.rend(); ++marke)
      if (marke->bis == stelle && marke->zeichnet && marke->anfang) stelle = marke->von;
    return stelle;
  }
  // Below the tables and lists that end between the two places.
  size_t unter(size_t stelle, size_t naechster_text) const {
    static constexpr std::string_view kaesten[] = {"table", "ul", "ol"};
    for (const Marke& marke : alle_)
      if (marke.von >= stelle && marke.bis <= naechster_text && !marke.anfang &&
          std::ranges::count(kaesten, marke.name) != 0)
        stelle = marke.bis;
    return stelle;
  }
  size_t textende() const {
    for (const Marke& marke : alle_)
      if (!marke.anfang && (marke.name == "body" || marke.name == "html")) return marke.von;
    return html_.size();
  }

private:
  struct Marke {
    size_t von, bis;
    bool anfang;
    std::string name;
    bool zeichnet;  // gives the words in it a form, and no place of their own
  };
  std::string_view html_;
  std::vector<Marke> alle_;
};

struct Verweis {
  size_t von, innen, ende, bis;  // its tags, and what stands between them
  std::string ziel, worte;       // with an address that stands in the line behind them
};

std::vector<Verweis> verweise(std::string_view html) {
  std::vector<Verweis> alle;
  bool offen = false;
  for (HtmlStuecke stuecke(html); stuecke.weiter();) {
    const bool anfang = stuecke.art() == HtmlStuecke::Art::anfang;
    if ((!anfang && stuecke.art() != HtmlStuecke::Art::ende) || stuecke.name() != "a") continue;
    const size_t von = static_cast<size_t>(stuecke.quelle().data() - html.data()),
                 bis = von + stuecke.quelle().size();
    if (anfang) {
      alle.push_back({von, bis, bis, bis, "", ""});
      for (const auto& [name, wert] : stuecke.attribute())
        if (base::equal_ignoring_ascii_case(name, "href")) alle.back().ziel = base::trim(html_attribut(wert));
    } else if (offen) {
      Verweis& dieser = alle.back();
      const std::string_view danach = html.substr(bis), zeile = danach.substr(0, danach.find('<'));
      dieser.ende = von;
      dieser.bis = bis;
      dieser.worte = html.substr(dieser.innen, von - dieser.innen);
      if (zeile.contains("http"))
        dieser.worte += zeile;
      else if (dieser.worte.starts_with("http"))  // it goes on there
        dieser.worte += zeile.substr(0, zeile.find_first_of(" \n"));
    }
    offen = anfang;
  }
  return alle;
}

// Whoever has replaced the words of a link, or typed another address behind them, doesn't want it any more.
// Words that now stand where another one was take their own link along.
std::string ohne_ersetzte_verweise(std::string_view vorher, const std::string& html, std::string_view text) {
  const auto davor = verweise(vorher), danach = verweise(html);
  if (davor.size() != danach.size()) return html;  // half a tag has become a whole one
  std::string ergebnis;
  size_t bis_hier = 0;
  for (size_t i = 0; i < danach.size(); ++i) {
    const auto& [von, innen, ende, bis, ziel, worte] = danach[i];
    if (worte == davor[i].worte || ziel.empty()) continue;
    size_t eigener = 0;
    while (eigener < davor.size() && (davor[eigener].worte != worte || danach[eigener].worte == worte))
      ++eigener;
    const bool umgezogen = eigener < davor.size();
    if (!umgezogen && text.contains("<" + ziel + ">")) continue;
    ergebnis.append(html, bis_hier, von - bis_hier);
    if (umgezogen) ergebnis += vorher.substr(davor[eigener].von, davor[eigener].innen - davor[eigener].von);
    ergebnis.append(html, innen, (umgezogen ? bis : ende) - innen);
    bis_hier = bis;
  }
  return ergebnis.append(html, bis_hier);
}

}  // namespace

std::string nachgetragen(std::string_view vorher, std::string_view neu, std::string_view dort) {
  const std::string texte[] = {mit_einfachen_umbruechen(vorher), mit_einfachen_umbruechen(neu),
                               mit_einfachen_umbruechen(dort)};
  const Zeilentext alte(texte[0]), eigene(texte[1]), ihre(texte[2]);
  if (ihre.worte == alte.worte || ihre.worte == eigene.worte) return std::string(neu);

  std::vector<bool> weg(alte.zeilen.size());
  std::vector<Unterschied> von_hier = unterschiede(alte.worte, eigene.worte),
                           von_dort = unterschiede(alte.worte, ihre.worte);
  for (const auto* alle : {&von_hier, &von_dort})
    for (const Unterschied& u : *alle)
      for (size_t i = u.alt_von; i < u.alt_bis; ++i) weg[i] = true;
  for (Unterschied& hier : von_hier)
    for (Unterschied& da : von_dort) {
      if (da.alt_von > hier.alt_bis || da.alt_bis < hier.alt_von) continue;
      const auto neues = eigene.inhalt(hier.neu_von, hier.neu_bis),
                 ihres = ihre.inhalt(da.neu_von, da.neu_bis);
      if (enthaelt(ihres, neues))
        hier.neu_bis = hier.neu_von;
      else if (enthaelt(neues, ihres))
        da.neu_bis = da.neu_von;
    }

  std::vector<std::string> zeilen;
  for (size_t i = 0; i <= weg.size(); ++i) {
    const auto dazu = [&](const std::vector<Unterschied>& alle, const Zeilentext& text) {
      const size_t bisher = zeilen.size();
      for (const Unterschied& u : alle)
        if (u.alt_von == i)
          zeilen.insert(zeilen.end(), text.zeilen.begin() + static_cast<ptrdiff_t>(u.neu_von),
                        text.zeilen.begin() + static_cast<ptrdiff_t>(u.neu_bis));
      return zeilen.size() - bisher;
    };
    const size_t eigenes = dazu(von_hier, eigene), mitte = zeilen.size();
    if (dazu(von_dort, ihre) > 0 && eigenes > 0)
      zeilen.insert(zeilen.begin() + static_cast<ptrdiff_t>(mitte), "");
    if (i < weg.size() && !weg[i]) zeilen.emplace_back(alte.zeilen[i]);
  }
  return base::join(zeilen, "\n");
}

std::string html_mit_text(std::string_view html, std::string_view text) {
  const std::string neu = mit_einfachen_umbruechen(text);
  const auto [alt, stellen] = text_mit_stellen(html);
  const Marken marken(html);
  std::vector<std::string> inhalte;  // what each place says from now on
  for (const Textstelle& stelle : stellen) inhalte.push_back(alt.substr(stelle.von, stelle.bis - stelle.von));
  std::vector<bool> ohne_abstand(stellen.size());  // the blank in front of it belongs to a change
  std::multimap<size_t, std::string> dazu;         // new HTML, by its place in the old one

  auto aendern = aenderungen(alt, neu);
  // From behind, so that the places in front stay valid.
  for (auto jede = aendern.rbegin(); jede != aendern.rend(); ++jede) {
    // Where a link leads is no text of the HTML. What was typed there is new, also where it is alike.
    for (const Textstelle& stelle : stellen) {
      if (!stelle.quelle.empty() || stelle.von >= jede->bis || stelle.bis <= jede->von) continue;
      if (stelle.von < jede->von) jede->neu.insert(0, alt, stelle.von, jede->von - stelle.von);
      if (stelle.bis > jede->bis) jede->neu.append(alt, jede->bis, stelle.bis - jede->bis);
      jede->von = std::min(jede->von, stelle.von);
      jede->bis = std::max(jede->bis, stelle.bis);
    }
    // Of two line ends in a row the one that an element makes can go. Words go without the empty line above
    // them.
    const auto macht_umbruch = [&](const Textstelle& stelle) {
      return stelle.von <= jede->von && stelle.bis > jede->von;
    };
    const auto unter_leerer_zeile = [&] {
      return (jede->von == 0 || alt[jede->von - 1] == '\n') &&
             !base::blank(std::string_view(alt).substr(jede->von, jede->bis - jede->von));
    };
    if (jede->neu.empty() && jede->von < jede->bis && alt[jede->von] == '\n' && jede->bis < alt.size() &&
        alt[jede->bis] == '\n' && (std::ranges::none_of(stellen, macht_umbruch) || unter_leerer_zeile()))
      ++jede->von, ++jede->bis;
    std::string rest = jede->neu;
    const auto trifft = [&](const Textstelle& stelle) {
      return stelle.von < jede->bis && stelle.bis > jede->von && !stelle.quelle.empty();
    };
    // Words take the place of words; in that of a line's end they stand only when nothing else goes.
    const auto getroffen = std::ranges::find_if(
        stellen, [&](const Textstelle& stelle) { return trifft(stelle) && !stelle.umbruch; });
    for (size_t i = stellen.size(); i-- > 0;) {
      const Textstelle& stelle = stellen[i];
      if (!trifft(stelle)) continue;
      const size_t von = std::max(jede->von, stelle.von) - stelle.von,
                   bis = std::min(jede->bis, stelle.bis) - stelle.von;
      const bool hierher =
          getroffen == stellen.end() ? i == 0 || !trifft(stellen[i - 1]) : &*getroffen == &stelle;
      inhalte[i].replace(von, bis - von, hierher ? std::exchange(rest, {}) : "");
      if (jede->von < stelle.von) ohne_abstand[i] = true;
    }
    if (rest.empty()) continue;
    const auto naechste =
        std::ranges::find_if(stellen, [&](const Textstelle& stelle) { return stelle.von >= jede->von; });
    size_t ort = marken.textende();
    const Textstelle* davor = naechste == stellen.begin() ? nullptr : &*std::prev(naechste);
    const std::string abstand = davor ? alt.substr(davor->bis, jede->von - davor->bis) : "";
    // At the beginning of a line it belongs to what follows there, not to what has ended the one before.
    const bool am_anfang = davor && davor->umbruch && naechste != stellen.end() && naechste->von == jede->von;
    if (davor && !abstand.contains('\n') && !am_anfang) {
      rest = abstand + rest;
      ort = marken.hinter(marken.ort(davor->quelle) + davor->quelle.size());
      // A new line below the last row isn't one of its cell.
      const size_t danach = naechste == stellen.end() ? html.size() : marken.ort(naechste->quelle);
      if (const size_t darunter = marken.unter(ort, danach); darunter != ort && rest.starts_with('\n')) {
        dazu.emplace_hint(dazu.lower_bound(darunter), darunter,
                          "<div>" + als_html(rest.substr(1)) + "</div>");
        continue;
      }
    } else if (naechste != stellen.end()) {
      ort = marken.vor(marken.ort(naechste->quelle));
    }
    if (!base::blank(rest) || rest.contains('\n'))
      dazu.emplace_hint(dazu.lower_bound(ort), ort, als_html(rest));
  }

  std::string ergebnis;
  size_t bis_hier = 0;
  const auto bis = [&](size_t ort) {
    for (auto naechstes = dazu.begin(); naechstes != dazu.end() && naechstes->first <= ort;
         naechstes = dazu.erase(naechstes)) {
      ergebnis += html.substr(bis_hier, naechstes->first - bis_hier);
      ergebnis += naechstes->second;
      bis_hier = naechstes->first;
    }
    ergebnis += html.substr(bis_hier, ort - bis_hier);
    bis_hier = ort;
  };
  for (size_t i = 0; i < stellen.size(); ++i) {
    const Textstelle& stelle = stellen[i];
    if (inhalte[i] == std::string_view(alt).substr(stelle.von, stelle.bis - stelle.von)) continue;
    bis(marken.ort(stelle.quelle));
    const std::string_view quelle = stelle.quelle, ohne = base::trim_start(quelle);
    const std::string_view ende = quelle.substr(base::trim_end(quelle).size());
    if (!stelle.umbruch && !ohne_abstand[i]) ergebnis += quelle.substr(0, quelle.size() - ohne.size());
    ergebnis += als_html(inhalte[i]);
    if (!stelle.umbruch) ergebnis += ende;
    bis_hier += quelle.size();
  }
  bis(html.size());
  return ohne_ersetzte_verweise(html, ergebnis, neu);
}

}  // namespace tamrek_core
