#include <algorithm>
#include <array>
#include <vector>

#include "base/unicode.h"
#include "core/texte.h"

// Finds where the earlier messages begin that mail programs put below an answer. Cautious: the user's own
// words must not be lost, so a line counts only when it is unmistakable.
namespace tamrek_core {

namespace {

bool ist_ziffer(char c) {
  return c >= '0' && c <= '9';
}
bool enthaelt(std::string_view text, std::string_view teil) {
  return text.find(teil) != text.npos;
}

// How lines are compared: without emphasis, differences of white space and case.
std::string vergleichsform(std::string_view zeile) {
  std::string text(zeile);
  std::erase(text, '*');
  return base::lower(base::collapse_space(text));
}

// "-----Ursprüngliche Nachricht-----"
bool ist_trenner(std::string_view n) {
  const size_t erstes = n.find_first_not_of("-_=: ");
  if (erstes == n.npos) return false;
  n = n.substr(erstes, n.find_last_not_of("-_=: ") + 1 - erstes);
  for (const std::string_view satz :
       {"ursprüngliche nachricht", "urspruengliche nachricht", "originalnachricht", "original-nachricht",
        "original message", "weitergeleitete nachricht", "forwarded message",
        "anfang der weitergeleiteten nachricht", "begin forwarded message"})
    if (n == satz) return true;
  return false;
}

// "Von: … Gesendet: … An: …", in one line or in the next ones.
bool ist_kopfblock(const std::vector<std::string>& zeilen, size_t i) {
  const std::string& n = zeilen[i];
  if (!n.starts_with("von:") && !n.starts_with("from:")) return false;
  const auto kommt_vor = [&](std::initializer_list<std::string_view> felder) {
    for (const std::string_view feld : felder)
      if (enthaelt(n, " " + std::string(feld))) return true;
    for (size_t j = i + 1, gesehen = 0; j < zeilen.size() && gesehen < 6; ++j) {
      if (zeilen[j].empty()) continue;
      ++gesehen;
      for (const std::string_view feld : felder)
        if (zeilen[j].starts_with(feld)) return true;
    }
    return false;
  };
  return kommt_vor({"gesendet:", "datum:", "sent:", "date:"}) &&
         kommt_vor({"an:", "to:", "betreff:", "subject:"});
}

bool hat_anschrift(std::string_view n) {
  for (size_t auf = n.find('<'); auf != n.npos; auf = n.find('<', auf + 1)) {
    const size_t zu = n.find_first_of("<> ", auf + 1);
    if (zu != n.npos && n[zu] == '>' && enthaelt(n.substr(auf, zu - auf), "@")) return true;
  }
  return false;
}
bool hat_uhrzeit(std::string_view n) {
  for (size_t i = 1; i + 2 < n.size(); ++i)
    if (n[i] == ':' && ist_ziffer(n[i - 1]) && ist_ziffer(n[i + 1]) && ist_ziffer(n[i + 2])) return true;
  return false;
}
bool am_schrieb(std::string_view n) {
  return (n.starts_with("am ") && enthaelt(n, " schrieb")) || (n.starts_with("on ") && enthaelt(n, " wrote"));
}

// "Am 3. Mai 2026 um 10:00 schrieb Eva <eva@x.de>:", which may be wrapped.
bool ist_einleitung(const std::vector<std::string>& zeilen, size_t i) {
  const std::string& n = zeilen[i];
  if (std::ranges::none_of(n, ist_ziffer)) return false;
  const bool doppelpunkt = n.ends_with(':');
  if (am_schrieb(n) && (doppelpunkt || hat_anschrift(n))) return true;
  if (doppelpunkt && (enthaelt(n, " schrieb") || enthaelt(n, " wrote")) && hat_anschrift(n)) return true;
  if (i + 1 == zeilen.size() || !hat_uhrzeit(n)) return false;
  const std::string& naechste = zeilen[i + 1];
  return naechste.ends_with(':') && !naechste.starts_with("am ") && !naechste.starts_with("on ") &&
         am_schrieb(n + " " + naechste);
}

bool ist_zitiert(std::string_view n) {
  return n.starts_with('>') || n.starts_with("&gt;");
}
bool ist_strich(std::string_view n) {
  return n.size() >= 5 && n.find_first_not_of("-_") == n.npos;
}

// The first line of what begins an earlier message.
bool ist_zitatkopf(const std::vector<std::string>& zeilen, size_t i) {
  return ist_trenner(zeilen[i]) || ist_kopfblock(zeilen, i) || ist_einleitung(zeilen, i);
}

// Where the earlier messages begin; the number of lines when there are none.
size_t zitatbeginn(const std::vector<std::string>& zeilen) {
  // From here on everything is quoted with ">"; quoted lines between own ones are the user's doing.
  size_t nur_zitiert = zeilen.size();
  while (nur_zitiert > 0 && (zeilen[nur_zitiert - 1].empty() || ist_zitiert(zeilen[nur_zitiert - 1])))
    --nur_zitiert;

  for (size_t i = 0; i < zeilen.size(); ++i) {
    if (zeilen[i].empty() || (i < nur_zitiert && !ist_zitatkopf(zeilen, i))) continue;
    for (size_t davor = i; davor-- > 0;)
      if (!zeilen[davor].empty()) return ist_strich(zeilen[davor]) ? davor : i;
    return i;
  }
  return zeilen.size();
}

// ---- quotations that repeat known messages

std::string ohne_zitatzeichen(std::string_view zeile) {
  const std::string form = vergleichsform(zeile);
  std::string_view n = form;
  while (ist_zitiert(n)) n = base::trim_start(n.substr(n.starts_with('>') ? 1 : 4));
  return std::string(n);
}

// The words of lines as one text, however they are wrapped, and where in it each line begins.
struct Wortlaut {
  std::string text;
  std::vector<size_t> zeilen;

  explicit Wortlaut(const std::vector<std::string>& liste) {
    for (const std::string& zeile : liste) {
      zeilen.push_back(text.size());
      if (!zeile.empty()) text += zeile + " ";
    }
  }
};

// The first line below the head of a quotation.
size_t hinter_zitatkopf(const std::vector<std::string>& zeilen, size_t i) {
  const auto leere = [&] {
    while (i < zeilen.size() && zeilen[i].empty()) ++i;
    return i < zeilen.size();
  };
  while (leere() && (ist_strich(zeilen[i]) || ist_trenner(zeilen[i]))) ++i;
  if (i == zeilen.size()) return i;
  if (ist_kopfblock(zeilen, i)) {
    const auto ist_feld = [](std::string_view n) {
      return std::ranges::any_of(
          std::to_array<std::string_view>({"von:", "from:", "gesendet:", "sent:", "datum:", "date:", "an:",
                                           "to:", "cc:", "kopie:", "betreff:", "subject:", "priorität:",
                                           "wichtigkeit:", "importance:", "antwort an:", "reply-to:"}),
          [&](std::string_view feld) { return n.starts_with(feld); });
    };
    while (leere() && ist_feld(zeilen[i])) ++i;
  } else if (ist_einleitung(zeilen, i)) {
    i += zeilen[i].ends_with(':') || i + 1 == zeilen.size() || !zeilen[i + 1].ends_with(':') ? 1 : 2;
  }
  leere();
  return i;
}

}  // namespace

std::string_view zitat_unten(std::string_view text) {
  const std::vector<std::string_view> original = base::split(text, '\n');
  std::vector<std::string> zeilen;
  zeilen.reserve(original.size());
  for (const std::string_view zeile : original) zeilen.push_back(vergleichsform(zeile));
  const size_t beginn = zitatbeginn(zeilen);
  return beginn == zeilen.size() ? ""
                                 : text.substr(static_cast<size_t>(original[beginn].data() - text.data()));
}

std::string ohne_zitat(std::string_view text) {
  const size_t zitat = zitat_unten(text).size();
  const auto eigenes = text.substr(0, text.size() - zitat);
  return std::string(zitat == 0 || base::blank(eigenes) ? text : base::trim_end(eigenes));
}

std::string ohne_bekanntes_zitat(std::string_view text, const std::vector<std::string>& bekannte) {
  const std::vector<std::string_view> original = base::split(text, '\n');
  std::vector<std::string> zeilen;
  zeilen.reserve(original.size());
  for (const std::string_view zeile : original) zeilen.push_back(vergleichsform(zeile));
  const size_t beginn = zitatbeginn(zeilen);
  for (size_t i = beginn; i < zeilen.size(); ++i) zeilen[i] = ohne_zitatzeichen(original[i]);
  const Wortlaut hier(zeilen);

  std::vector<std::string> wortlaute;
  for (const std::string& nachricht : bekannte) {
    std::vector<std::string> form;
    for (const std::string_view zeile : base::split(nachricht, '\n'))
      form.push_back(ohne_zitatzeichen(zeile));
    if (std::string wortlaut = Wortlaut(form).text; !wortlaut.empty())
      wortlaute.push_back(std::move(wortlaut));
  }

  // The line below the message that is quoted from line i on; i when it is none of the known ones, or when
  // something was written into it or below it.
  const auto hinter_bekanntem = [&](size_t i) {
    const size_t inhalt = hinter_zitatkopf(zeilen, i);
    if (inhalt == zeilen.size()) return inhalt;
    for (const std::string& wortlaut : wortlaute) {
      const size_t ab = hier.zeilen[inhalt];
      if (hier.text.compare(ab, wortlaut.size(), wortlaut) != 0) continue;
      if (ab + wortlaut.size() == hier.text.size()) return zeilen.size();
      // Of lines that begin at the same place all but the last are empty.
      const auto danach = std::ranges::upper_bound(hier.zeilen, ab + wortlaut.size()) - 1;
      const auto naechste = static_cast<size_t>(danach - hier.zeilen.begin());
      if (*danach == ab + wortlaut.size() &&
          (ist_strich(zeilen[naechste]) || ist_zitatkopf(zeilen, naechste)))
        return naechste;
    }
    return i;
  };
  size_t rest = beginn;
  while (rest < zeilen.size()) {
    const size_t danach = hinter_bekanntem(rest);
    if (danach == rest) break;
    rest = danach;
  }
  if (rest == beginn) return std::string(text);
  const auto ab_zeile = [&](size_t i) {
    return i == original.size() ? text.size() : static_cast<size_t>(original[i].data() - text.data());
  };
  std::string ergebnis(base::trim_end(text.substr(0, ab_zeile(beginn))));
  if (rest < zeilen.size()) {
    if (!ergebnis.empty()) ergebnis += "\n\n";
    ergebnis += text.substr(ab_zeile(rest));
  }
  return base::blank(ergebnis) ? std::string(text) : ergebnis;
}

bool weitergeleitet(std::string_view subject) {
  const std::string betreff = base::lower(base::trim(subject));
  return betreff.starts_with("wg:") || betreff.starts_with("fw:") || betreff.starts_with("fwd:") ||
         betreff.starts_with("weitergeleitet");
}

std::string text_zum_einbetten(std::string_view subject, const std::optional<std::string>& body,
                               size_t limit) {
  std::string text(base::trim(subject));
  std::ranges::replace(text, '\r', ' ');
  std::ranges::replace(text, '\n', ' ');
  if (body && !base::blank(*body)) {
    text += '\n';
    text += base::trim(weitergeleitet(subject) ? *body : ohne_zitat(*body));
  }
  return std::string(base::first_chars(text, limit));
}

}  // namespace tamrek_core
