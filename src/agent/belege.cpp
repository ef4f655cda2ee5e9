#include "agent/belege.h"

#include <algorithm>
#include <optional>
#include <set>

#include "agent/wortlaut.h"
#include "agent/zahlen.h"
#include "base/unicode.h"

namespace tamrek_agent {

namespace {

constexpr size_t meiste = 8;

bool ist_ziffer(char c) {
  return c >= '0' && c <= '9';
}

// A number as it is written, or a word in lower case.
struct Teil {
  std::string text;
  char danach = 0;  // the character behind it
  bool ist_zahl = false;
};

bool tausender_folgen(std::string_view text) {
  return text.size() >= 3 && std::ranges::all_of(text.substr(0, 3), ist_ziffer) &&
         (text.size() == 3 || (!ist_ziffer(text[3]) && text[3] != '-' && text[3] != '/'));
}

std::vector<Teil> teile(std::string_view text) {
  std::vector<Teil> alle;
  for (size_t i = 0; i < text.size();) {
    const size_t beginn = i;
    if (ist_ziffer(text[i])) {
      std::string zahl;
      const bool ist_rufnummer = beginn > 0 && text[beginn - 1] == '+';
      while (i < text.size()) {
        const bool marke =
            std::string_view(".,:").contains(text[i]) && i + 1 < text.size() && ist_ziffer(text[i + 1]);
        if (ist_ziffer(text[i]) || marke)
          zahl += text[i++];
        else if (text[i] == ' ' && i - beginn <= 3 && !ist_rufnummer &&
                 tausender_folgen(text.substr(i + 1)))  // "20 000"
          ++i;
        else
          break;
      }
      alle.push_back({std::move(zahl), i < text.size() ? text[i] : '\0', true});
      continue;
    }
    size_t ende = i;
    while (i < text.size() && !ist_ziffer(text[i]) && base::is_letter(base::next_char(text, i))) ende = i;
    if (ende == beginn) continue;
    alle.push_back({base::lower(text.substr(beginn, ende - beginn)), ende < text.size() ? text[ende] : '\0'});
    i = ende;
  }
  return alle;
}

std::string_view deutsch(std::string_view wort) {
  static constexpr std::pair<std::string_view, std::string_view> worte[] = {{"january", "Januar"},
                                                                            {"february", "Februar"},
                                                                            {"march", "März"},
                                                                            {"may", "Mai"},
                                                                            {"june", "Juni"},
                                                                            {"july", "Juli"},
                                                                            {"october", "Oktober"},
                                                                            {"december", "Dezember"},
                                                                            {"janvier", "Januar"},
                                                                            {"février", "Februar"},
                                                                            {"mars", "März"},
                                                                            {"avril", "April"},
                                                                            {"juin", "Juni"},
                                                                            {"juillet", "Juli"},
                                                                            {"août", "August"},
                                                                            {"septembre", "September"},
                                                                            {"octobre", "Oktober"},
                                                                            {"novembre", "November"},
                                                                            {"décembre", "Dezember"},
                                                                            {"april", "April"},
                                                                            {"august", "August"},
                                                                            {"september", "September"},
                                                                            {"november", "November"},
                                                                            {"mai", "Mai"},
                                                                            {"one", "1"},
                                                                            {"two", "2"},
                                                                            {"three", "3"},
                                                                            {"four", "4"},
                                                                            {"five", "5"},
                                                                            {"six", "6"},
                                                                            {"seven", "7"},
                                                                            {"eight", "8"},
                                                                            {"nine", "9"},
                                                                            {"ten", "10"},
                                                                            {"twelve", "12"},
                                                                            {"deux", "2"},
                                                                            {"trois", "3"},
                                                                            {"halb", "30"},
                                                                            {"half", "30"},
                                                                            {"demie", "30"},
                                                                            {"viertel", "15"},
                                                                            {"quarter", "15"},
                                                                            {"quart", "15"},
                                                                            {"quatre", "4"},
                                                                            {"cinq", "5"},
                                                                            {"dix", "10"}};
  const auto* eines = std::ranges::find(worte, wort, &std::pair<std::string_view, std::string_view>::first);
  return eines == std::end(worte) ? std::string_view() : eines->second;
}

// "Mai" for "may"; "" when it is none.
std::string_view monat(const Teil& teil) {
  static constexpr std::string_view deutsche[] = {"Januar", "Februar", "März",    "Juni",
                                                  "Juli",   "Oktober", "Dezember"};
  if (teil.ist_zahl) return "";
  if (const std::string_view name = deutsch(teil.text); !name.empty()) return ist_ziffer(name[0]) ? "" : name;
  const auto* name = std::ranges::find(deutsche, teil.text, [](auto wort) { return base::lower(wort); });
  return name == std::end(deutsche) ? "" : *name;
}
bool ist_monat(const Teil& teil) {
  return !monat(teil).empty();
}

// The dates and times of a text in other languages, as a German one would write them: "May 3rd, 2 pm". With
// `betraege` also what may be an amount: "1,500.00".
std::string deutsch_geschrieben(std::string_view text, bool betraege) {
  const std::vector<Teil> alle = teile(text);
  std::string deutsche;
  const auto wort = [&](size_t i) {
    return i < alle.size() && !alle[i].ist_zahl ? alle[i].text : std::string();
  };
  for (size_t i = 0; i < alle.size(); ++i) {
    const Teil& teil = alle[i];
    if (!teil.ist_zahl) {
      const std::string_view name = deutsch(teil.text);
      if (name.empty()) continue;
      deutsche += "\nim " + std::string(name);
      const bool tag_davor = i > 0 && alle[i - 1].ist_zahl;  // "3 May 2027"
      if (!tag_davor && i + 1 < alle.size() && alle[i + 1].ist_zahl && alle[i + 1].text.size() < 3)
        deutsche += "\n" + alle[i + 1].text + ". " + std::string(name);
      continue;
    }
    size_t danach = i + 1;
    for (const char* endung : {"st", "nd", "rd", "th", "er", "of", "de"})
      if (wort(danach) == endung) ++danach;
    if (const std::string_view name = deutsch(wort(danach)); !name.empty() && !ist_ziffer(name[0]))
      deutsche += "\n" + teil.text + ". " + std::string(name);
    if (const std::string halber_tag = wort(i + 1); halber_tag == "pm" || halber_tag == "p") {
      const size_t stunde = base::parse_u32(teil.text.substr(0, teil.text.find(':'))).value_or(12);
      deutsche += "\n" + std::to_string(stunde % 12 + 12) +
                  (teil.text.contains(':') ? teil.text.substr(teil.text.find(':')) : "") + " Uhr";
    }
    // Nobody knows which is the month.
    if (teil.danach == '/' && i + 2 < alle.size() && alle[i + 1].ist_zahl && alle[i + 1].danach == '/')
      for (const auto& [tag, monat] : {std::pair(i, i + 1), std::pair(i + 1, i)})
        deutsche += "\n" + alle[tag].text + "." + alle[monat].text + "." + alle[i + 2].text;
    if (!betraege) continue;
    if (teil.text.contains(',')) {
      std::string zahl = base::replace_all(teil.text, ",", "");
      std::ranges::replace(zahl, '.', ',');
      deutsche += "\n" + zahl;
    } else if (const size_t punkt = teil.text.find('.');
               punkt != teil.text.npos && !tausender_folgen(std::string_view(teil.text).substr(punkt + 1))) {
      deutsche += "\n" + base::replace_all(teil.text, ".", ",");
    }
  }
  return deutsche;
}

// The digits of all numbers. Each language has marks of its own between them, and its own order in dates.
class Ziffern {
public:
  explicit Ziffern(std::string_view text) : alle_(teile(text)) {
    for (const Teil& teil : alle_) {
      if (!teil.ist_zahl) {
        if (const std::string_view zahl = deutsch(teil.text); !zahl.empty() && ist_ziffer(zahl[0]))
          bekannt_.emplace(zahl);
        continue;
      }
      bekannt_.insert(ganz(teil.text));
      if (const auto zeit = uhrzeit(teil.text)) uhrzeiten_.insert(*zeit);
      if (ist_betrag(teil.text)) continue;
      const std::vector<std::string> seine = stuecke(teil.text);
      bekannt_.insert(seine.begin(), seine.end());
      if (const auto stunde = base::parse_u32(seine[0]); stunde && *stunde <= 24) {
        bekannt_.insert(std::to_string((*stunde + 12) % 24));
        bekannt_.insert(std::to_string(*stunde % 12));
      }
    }
    for (size_t i = 0; i < alle_.size(); ++i)
      if (std::string name = monat_am_tag(i); !name.empty()) monate_.insert(std::move(name));
  }

  void fehlende(const Ziffern& woanders, std::vector<std::string>& fehlen) const {
    // Languages write small numbers as words, and months have names.
    const auto steht_dort = [&](const std::string& stueck) {
      return stueck.size() < 2 || stueck == "10" || stueck == "11" || stueck == "12" ||
             woanders.bekannt_.contains(stueck);
    };
    for (size_t i = 0; i < alle_.size(); ++i) {
      const Teil& teil = alle_[i];
      if (const std::string name = monat_am_tag(i); !name.empty() && ist_anderer_monat(name, woanders))
        nennen(fehlen, name);
      if (const auto zeit = uhrzeit(teil.text); teil.ist_zahl && zeit && woanders.hat_andere_stunde(*zeit))
        nennen(fehlen, teil.text);
      if (!teil.ist_zahl || fehlen.size() == meiste || std::ranges::count(fehlen, teil.text) != 0) continue;
      if (woanders.bekannt_.contains(ganz(teil.text))) continue;
      const std::vector<std::string> seine = stuecke(teil.text);
      // … but no language writes the day of a date otherwise than in digits.
      const bool beginnt_mit_tag = seine.size() == 3 || (i > 0 && ist_monat(alle_[i - 1])) ||
                                   (i + 1 < alle_.size() && ist_monat(alle_[i + 1]));
      if (ist_betrag(teil.text) || !std::ranges::all_of(seine, steht_dort) ||
          (beginnt_mit_tag && !woanders.bekannt_.contains(seine[0])))
        fehlen.push_back(teil.text);
    }
  }

private:
  using Uhrzeit = std::pair<uint32_t, std::string>;  // the hour in half a day, and the minutes

  static void nennen(std::vector<std::string>& fehlen, const std::string& was) {
    if (fehlen.size() < meiste && std::ranges::count(fehlen, was) == 0) fehlen.push_back(was);
  }

  // "9:30"
  static std::optional<Uhrzeit> uhrzeit(std::string_view zahl) {
    const size_t marke = zahl.find(':');
    if (marke == zahl.npos || zahl.size() != marke + 3) return std::nullopt;
    const auto stunde = base::parse_u32(zahl.substr(0, marke));
    if (!stunde || *stunde > 24) return std::nullopt;
    return Uhrzeit(*stunde % 12, zahl.substr(marke + 1));
  }
  // Small numbers may be words elsewhere, but whoever writes the minutes in digits does so with the hour.
  bool hat_andere_stunde(const Uhrzeit& zeit) const {
    return !uhrzeiten_.contains(zeit) && std::ranges::count(uhrzeiten_, zeit.second, &Uhrzeit::second) != 0;
  }

  // "Januar" for the month of "14 January"; "" for any other word.
  std::string monat_am_tag(size_t i) const {
    const bool am_tag = (i > 0 && alle_[i - 1].ist_zahl) || (i + 1 < alle_.size() && alle_[i + 1].ist_zahl);
    return am_tag ? std::string(monat(alle_[i])) : "";
  }
  // Each text names a month that the other one doesn't.
  bool ist_anderer_monat(const std::string& name, const Ziffern& woanders) const {
    return !woanders.monate_.contains(name) &&
           std::ranges::any_of(woanders.monate_, [&](const auto& m) { return !monate_.contains(m); });
  }

  // "1.250", "1,250.00"
  static bool ist_betrag(std::string_view zahl) {
    const size_t marke = zahl.find_first_of(".,");
    if (marke == zahl.npos) return false;
    const size_t naechste = std::min(zahl.find_first_of(".,:", marke + 1), zahl.size());
    return naechste - marke == 4;
  }
  // All digits, without ",00" at the end.
  static std::string ganz(std::string_view zahl) {
    for (const std::string_view nichts : {",00", ".00"})
      if (zahl.ends_with(nichts)) zahl.remove_suffix(nichts.size());
    std::string ziffern(zahl);
    std::erase_if(ziffern, [](char c) { return !ist_ziffer(c); });
    return ziffern;
  }
  // … between its marks, without zeros in front.
  static std::vector<std::string> stuecke(std::string_view zahl) {
    std::vector<std::string> alle(1);
    for (const char c : zahl) {
      if (!ist_ziffer(c))
        alle.emplace_back();
      else if (c != '0' || !alle.back().empty())
        alle.back() += c;
    }
    return alle;
  }

  std::vector<Teil> alle_;
  std::set<std::string> bekannt_, monate_;
  std::set<Uhrzeit> uhrzeiten_;
};

}  // namespace

std::vector<std::string> unbelegt(std::string_view nachricht, std::string_view empfangen,
                                  std::string_view text) {
  const std::string quelle = std::string(nachricht) + deutsch_geschrieben(nachricht, /*betraege=*/true) +
                             "\n" + std::string(empfangen);
  const std::string gesagt = std::string(text) + deutsch_geschrieben(text, /*betraege=*/false);
  std::vector<std::string> fremde;
  const auto nennen = [&](std::string was) {
    if (fremde.size() < meiste && std::ranges::count(fremde, was) == 0) fremde.push_back(std::move(was));
  };
  for (const std::string_view zahl : fremde_zahlen(quelle, gesagt, meiste, Zahlenwahl::angaben))
    nennen(std::string(zahl));
  for (std::string& wort : fremde_worte(quelle, text, /*auch_neben_daten=*/false)) nennen(std::move(wort));
  return fremde;
}

std::vector<std::string> anders_uebersetzt(std::string_view nachricht, std::string_view uebersetzung) {
  const Ziffern dort(nachricht), hier(uebersetzung);
  std::vector<std::string> andere;
  hier.fehlende(dort, andere);
  dort.fehlende(hier, andere);
  return andere;
}

}  // namespace tamrek_agent
