#pragma once

#include <cmath>
#include <random>

#include "core/modell.h"

namespace bench {

// Generated German business mail: words as unevenly frequent as in real text, bodies from a line to
// megabytes.
class Post {
public:
  tamrek_core::Message naechste() {
    const int nr = ++nr_;
    tamrek_core::Message m;
    m.account = "eva.muster@firma-beispiel.de";
    m.id = kennung(nr);
    m.folder = kennung(-1 - static_cast<int>(zahl(100) < 60 ? 0 : zahl(20)));
    m.thread = kennung(1'000'000 + static_cast<int>(zahl(static_cast<uint64_t>(nr) / 3 + 1)));
    m.received_at = 1'700'000'000'000 + nr * 60'000LL;
    m.is_read = zahl(10) > 0;
    m.from = person();
    m.to = {{"eva.muster@firma-beispiel.de", "Eva Muster"}};
    while (zahl(3) == 0) m.cc.push_back(person());
    m.subject = text(3 + zahl(8));
    if (zahl(20) == 0) m.kategorien = {"Wichtig"};
    if (zahl(5) == 0) {
      m.has_attachments = true;
      m.attachments = {{kennung(nr) + "/a", "Angebot.pdf", "application/pdf", 250'000}};
    }
    m.extensions = {{"graph.aenderung", "CQAAABYAAAA" + std::to_string(nr)}};
    m.body_text = text(zahl(200) == 0 ? 20'000 : 20 + zahl(400));
    m.body_html = "<html><body><div style=\"font-family:Calibri,sans-serif\"><p>" + *m.body_text +
                  "</p></div></body></html>";
    return m;
  }
  static std::string wort(size_t rang) {
    static constexpr const char* haeufig[] = {"der",   "die",    "und",      "wir",     "das",      "Angebot",
                                              "nicht", "Termin", "Rechnung", "bitte",   "Projekt",  "Grüße",
                                              "für",   "über",   "morgen",   "Vertrag", "Lieferung"};
    static constexpr const char* silben[] = {"ver",   "lich",    "keit", "ung", "bau", "mög",
                                             "stell", "schrift", "an",   "auf", "tag", "werk",
                                             "geld",  "über",    "plan", "heft"};
    if (rang < std::size(haeufig)) return haeufig[rang];
    std::string wort;
    for (; rang; rang /= std::size(silben)) wort += silben[rang % std::size(silben)];
    return wort;
  }

private:
  uint64_t zahl(uint64_t unter) { return zufall_() % unter; }
  std::string kennung(int nr) {  // as long as the servers make them
    return "AAMkAGI2NGVhZTVlLTI1OGMtNDI4My1iZmE5LTA5OGJiZGEzMTc0YQBGAAAAAADUuTJK1K9aTpCdqXop4" +
           std::to_string(100'000'000 + nr) + "AAA=";
  }
  tamrek_core::Address person() {
    const uint64_t nr = zahl(1 + zahl(3000));
    return {"person" + std::to_string(nr) + "@kunde" + std::to_string(nr % 300) + ".de",
            "Person " + wort(nr + 20)};
  }
  std::string text(uint64_t woerter) {
    std::string text;
    for (uint64_t i = 0; i < woerter; ++i) {
      const double z = static_cast<double>(zufall_()) / static_cast<double>(std::mt19937_64::max());
      text += wort(static_cast<size_t>(std::exp(z * std::log(60'000.0))) - 1);
      text += i % 12 == 11 ? ".\r\n" : " ";
    }
    return text;
  }

  std::mt19937_64 zufall_{7};
  int nr_ = 0;
};

}  // namespace bench
