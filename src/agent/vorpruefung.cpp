#include "agent/vorpruefung.h"

#include <algorithm>
#include <span>

#include "agent/text.h"
#include "agent/worte.h"
#include "base/unicode.h"
#include "core/texte.h"

namespace tamrek_agent::vorpruefung {

using tamrek_core::Einladungsart;

namespace {

constexpr size_t genug_text = 20;  // characters that can be seen

struct Zeichen {
  std::string_view text;
  int punkte;
};

// Senders, by the part in front of the "@" and by the labels behind it.
constexpr Zeichen im_absender[] = {
    {"noreply", 2},      {"no-reply", 2},   {"no_reply", 2},     {"donotreply", 2},    {"do-not-reply", 2},
    {"do_not_reply", 2}, {"newsletter", 2}, {"notification", 2}, {"mailer-daemon", 2}, {"bounce", 2},
};
constexpr std::string_view in_der_domaene[] = {"mailer",   "bounce",   "mailing",    "noreply",    "bounces",
                                               "mailings", "no-reply", "newsletter", "newsletters"};
constexpr Zeichen schwach_im_absender[] = {{"mailer", 1}, {"mailing", 1}, {"automat", 1}, {"notify", 1}};

constexpr Zeichen im_betreff[] = {
    {"newsletter", 2},         {"[werbung]", 2},       {"[anzeige]", 2},       {"angebot der woche", 2},
    {"angebote der woche", 2}, {"deal der woche", 2},  {"deals der woche", 2}, {"black friday", 2},
    {"cyber monday", 2},       {"% rabatt", 1},        {"jetzt sparen", 1},    {"jetzt sichern", 1},
    {"nur heute", 1},          {"nicht verpassen", 1}, {"gratis", 1},
};

constexpr std::string_view abmeldeworte[] = {"abmelden",    "abmeldung",   "abzumelden",
                                             "abmeldelink", "abbestellen", "unsubscribe"};
constexpr std::string_view fuellworte[] = {
    "hier",       "klicken",   "klick",     "link",        "vom",     "von",   "diesem",
    "dieser",     "diese",     "der",       "die",         "das",     "den",   "sich",
    "sie",        "um",        "e",         "mail",        "mails",   "email", "emails",
    "newsletter", "verteiler", "impressum", "datenschutz", "kontakt", "abo",   "webansicht",
    "browser",    "jederzeit", "oder",      "und",         "view",    "this",  "in",
    "your",       "here",      "click",     "to",          "from",    "list",  "preferences"};
constexpr Zeichen abmeldung_im_text[] = {{"abmelden", 1},   {"abmeldung", 1},   {"abmeldelink", 1},
                                         {"abzumelden", 1}, {"abbestellen", 1}, {"unsubscribe", 1}};
constexpr Zeichen fusszeilen[] = {
    {"unsubscribe", 2},
    {"diese e-mail wurde automatisch", 2},
    {"diese nachricht wurde automatisch", 2},
    {"nicht auf diese e-mail antworten", 2},
    {"antworten sie nicht auf diese", 2},
    {"view this email in your browser", 2},
    {"im browser ansehen", 2},
    {"sie erhalten diese e-mail, weil", 2},
    {"sie erhalten diese nachricht, weil", 2},
    {"vom newsletter", 1},
    {"webansicht", 1},
    {"newsletter-anmeldung", 1},
    {"automatisch generiert", 1},
    {"automatisch erstellt", 1},
    {"automatisch erzeugt", 1},
    {"automatisch versendet", 1},
};

const Zeichen* erstes_in(std::string_view text, std::span<const Zeichen> alle) {
  const auto gefunden = std::ranges::find_if(alle, [&](const Zeichen& z) { return text.contains(z.text); });
  return gefunden == alle.end() ? nullptr : &*gefunden;
}

bool ist_eines(std::string_view wort, std::span<const std::string_view> worte) {
  return std::ranges::find(worte, wort) != worte.end();
}

// The bare address, in lower case.
std::string adresse(std::string_view text) {
  const size_t auf = text.rfind('<'), zu = text.rfind('>');
  if (auf != text.npos && zu != text.npos && zu >= auf + 2) text = text.substr(auf + 1, zu - auf - 1);
  return base::lower(base::trim(text));
}

std::pair<std::string_view, std::string_view> geteilt(std::string_view adresse) {
  const size_t at = adresse.rfind('@');
  if (at == adresse.npos) return {adresse, ""};
  return {adresse.substr(0, at), adresse.substr(at + 1)};
}

// A line that offers to unsubscribe and says nothing else.
bool ist_abmeldezeile(std::string_view zeile) {
  const auto woerter = worte(zeile, base::is_alnum);
  return std::ranges::any_of(woerter, [](auto wort) { return ist_eines(wort, abmeldeworte); }) &&
         std::ranges::all_of(
             woerter, [](auto wort) { return ist_eines(wort, abmeldeworte) || ist_eines(wort, fuellworte); });
}

bool sperrt(std::string_view eintrag, std::string_view absender) {
  std::string_view domaene = eintrag;
  if (domaene.starts_with('@'))
    domaene.remove_prefix(1);
  else if (domaene.contains('@'))
    return eintrag == absender;
  const std::string_view seine = geteilt(absender).second;
  return !domaene.empty() && !seine.empty() &&
         (seine == domaene || (seine.ends_with(domaene) && seine[seine.size() - domaene.size() - 1] == '.'));
}

std::string_view besprechungstext(Einladungsart art) {
  switch (art) {
    case Einladungsart::anfrage:
      return "Eine Besprechungsanfrage — die Angaben stehen im Balken darüber";
    case Einladungsart::aktualisierung:
      return "Eine geänderte Besprechung — die Angaben stehen im Balken darüber";
    case Einladungsart::absage:
      return "Eine abgesagte Besprechung — mehr steht nicht darin";
    case Einladungsart::antwort:
      break;
  }
  return "Die Zu- oder Absage eines Teilnehmers — mehr steht nicht darin";
}

size_t sichtbare_zeichen(std::string_view text) {
  size_t anzahl = 0;
  for (size_t i = 0; i < text.size();) anzahl += !base::is_space(base::next_char(text, i));
  return anzahl;
}

}  // namespace

std::vector<Rundschreibenmerkmal> rundschreiben_merkmale(std::string_view absender, std::string_view betreff,
                                                         std::string_view text) {
  std::vector<Rundschreibenmerkmal> merkmale;
  const auto merken = [&](const Zeichen& z, std::string_view satz) {
    merkmale.push_back({z.punkte, eingesetzt(satz, {z.text})});
  };

  const std::string von = adresse(absender);
  const auto [name, domaene] = geteilt(von);
  const auto teile = base::split(domaene, '.');
  const auto teil = std::ranges::find_if(teile, [](auto t) { return ist_eines(t, in_der_domaene); });
  if (const Zeichen* z = erstes_in(name, im_absender))
    merken(*z, "Absender „{}“");
  else if (teil != teile.end())
    merken({*teil, 2}, "Domäne „{}“");
  else if (const Zeichen* schwach = erstes_in(name, schwach_im_absender))
    merken(*schwach, "Absender „{}“");

  if (const Zeichen* z = erstes_in(base::lower(betreff), im_betreff)) merken(*z, "Betreff „{}“");

  const std::string klein = base::lower(text);
  if (std::ranges::any_of(base::split(klein, '\n'), ist_abmeldezeile))
    merkmale.push_back({2, "Abmelden-Link"});
  else if (const Zeichen* z = erstes_in(klein, abmeldung_im_text))
    merken(*z, "„{}“ im Text");
  for (const Zeichen& z : fusszeilen)
    if (klein.contains(z.text)) merken(z, "„{}“ im Text");
  return merkmale;
}

std::optional<std::string> gesperrt(std::string_view absender, const std::vector<std::string>& sperrliste) {
  const std::string von = adresse(absender);
  for (const std::string& eintrag : sperrliste)
    if (sperrt(base::lower(base::trim(eintrag)), von)) return std::string(base::trim(eintrag));
  return std::nullopt;
}

std::optional<std::string> ausschluss(const Eingang& nachricht, const std::vector<std::string>& sperrliste,
                                      const std::vector<std::string>& eigene) {
  if (const auto eintrag = gesperrt(nachricht.absender, sperrliste))
    return *eintrag + " steht auf der Sperrliste";
  const std::string von = adresse(nachricht.absender);
  for (const std::string& eigen : eigene)
    if (base::lower(base::trim(eigen)) == von)
      return eingesetzt("Von dir selbst ({}) — an eigener Post ist nichts einzuschätzen",
                        {base::trim(eigen)});
  if (nachricht.besprechung) return std::string(besprechungstext(*nachricht.besprechung));
  if (const auto wort = tamrek_core::automatische_antwort(nachricht.betreff))
    return eingesetzt("Automatische Antwort — „{}“ steht im Betreff", {*wort});
  if (const auto wort = tamrek_core::empfangsbestaetigung(nachricht.betreff))
    return eingesetzt("Eine Bestätigung zur eigenen Post — „{}“ steht im Betreff", {*wort});

  int punkte = 0;
  std::vector<std::string> gruende;
  for (auto& merkmal : rundschreiben_merkmale(nachricht.absender, nachricht.betreff, nachricht.text)) {
    punkte += merkmal.punkte;
    gruende.push_back(std::move(merkmal.text));
  }
  if (punkte >= 2) return "Sieht nach Rundschreiben aus (" + base::join(gruende, ", ") + ")";
  if (sichtbare_zeichen(nachricht.betreff) + sichtbare_zeichen(nachricht.text) < genug_text)
    return "Zu wenig Text für eine Zusammenfassung";
  return std::nullopt;
}

}  // namespace tamrek_agent::vorpruefung
