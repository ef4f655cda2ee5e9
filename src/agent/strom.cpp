#include "agent/strom.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "base/shortened.h"
#include "base/unicode.h"

namespace tamrek_agent {

namespace {

uint32_t anzahl(const base::Json& wert) {
  constexpr uint32_t hoechstens = std::numeric_limits<uint32_t>::max();
  if (const auto ganz = wert.uint64()) return static_cast<uint32_t>(std::min<uint64_t>(*ganz, hoechstens));
  const double zahl = wert.real().value_or(0);
  if (!std::isfinite(zahl) || zahl < 1) return 0;
  return zahl >= hoechstens ? hoechstens : static_cast<uint32_t>(zahl);
}

struct Utf8Anfang {
  size_t laenge = 0;           // of the valid beginning
  bool unvollstaendig = true;  // what follows may still become a character, or nothing follows
};

Utf8Anfang gueltiger_anfang(std::string_view text) {
  size_t i = 0;
  while (i < text.size()) {
    const auto byte = [&](size_t k) { return static_cast<unsigned char>(text[i + k]); };
    const unsigned char erstes = byte(0);
    if (erstes < 0x80) {
      ++i;
      continue;
    }
    const size_t laenge = erstes >= 0xC2 && erstes <= 0xDF   ? 2
                          : erstes >= 0xE0 && erstes <= 0xEF ? 3
                          : erstes >= 0xF0 && erstes <= 0xF4 ? 4
                                                             : 0;
    if (laenge == 0) return {i, false};
    const size_t da = std::min(laenge, text.size() - i);
    for (size_t k = 1; k < da; ++k) {
      // After some first bytes the second one has a narrower range.
      const unsigned char ab = k > 1 ? 0x80 : erstes == 0xE0 ? 0xA0 : erstes == 0xF0 ? 0x90 : 0x80;
      const unsigned char bis = k > 1 ? 0xBF : erstes == 0xED ? 0x9F : erstes == 0xF4 ? 0x8F : 0xBF;
      if (byte(k) < ab || byte(k) > bis) return {i, false};
    }
    if (da < laenge) return {i, true};
    i += laenge;
  }
  return {i, true};
}

}  // namespace

namespace {

// {"message": …} or "…"
std::string meldung_aus(const base::Json& fehler) {
  const std::string* meldung = fehler.is_object() ? fehler["message"].text() : fehler.text();
  return base::shortened(meldung ? *meldung : fehler.write(), 300);
}

// Many services say "too many requests" also when the credit is used up, and no waiting helps against that.
// Those that mean a limit for the minute may speak of a quota, too, but then they say when to try again.
int wahrer_status(int status, std::string_view klage, std::chrono::seconds warten = {}) {
  constexpr std::array guthaben = {
      "insufficient_quota", "insufficient balance", "insufficient_balance", "insufficient credit", "billing",
      "credit balance",     "out of credit"};
  const auto nennt = [&](const char* worte) { return klage.contains(worte); };
  const bool nur_jetzt = warten.count() > 0 || nennt("retry") || nennt("try again in");
  return status == 429 && !nur_jetzt && std::ranges::any_of(guthaben, nennt) ? 402 : status;
}

// {"error": {"message": …, "code": 429}} or {"error": "…"}, when the status had already told of success.
LlmError gemeldeter_fehler(const base::Json& fehler) {
  const std::string alles = base::lower_ascii(fehler.write());
  for (const char* name : {"code", "status"})
    if (const auto status = fehler[name].uint64(); status && *status >= 400 && *status < 600)
      return LlmError::abgelehnt(wahrer_status(static_cast<int>(*status), alles), meldung_aus(fehler));
  const bool zu_viel = alles.contains("rate limit") || alles.contains("rate_limit") ||
                       alles.contains("too many requests") || alles.contains("quota");
  return LlmError::abgelehnt(zu_viel ? wahrer_status(429, alles) : 0, meldung_aus(fehler));
}

}  // namespace

Verbrauch extract_usage(const base::Json& antwort) {
  const base::Json& usage = antwort["usage"];
  const auto eines = [&](std::string_view name, std::string_view anderer) {
    const base::Json* wert = usage.find(name);
    return anzahl(wert ? *wert : usage[anderer]);
  };
  return {eines("prompt_tokens", "input_tokens"), eines("completion_tokens", "output_tokens")};
}

void StromLeser::schlucken_bytes(std::string_view stueck) {
  bytepuffer_ += stueck;
  const auto [laenge, unvollstaendig] = gueltiger_anfang(bytepuffer_);
  if (laenge > 0) schlucken(std::string_view(bytepuffer_).substr(0, laenge));
  if (unvollstaendig) {
    bytepuffer_.erase(0, laenge);
  } else {
    beschaedigt = true;
    bytepuffer_.clear();
  }
}

void StromLeser::schlucken(std::string_view text) {
  if (!datenzeilen_) rohtext_ += text;
  size_t ab = 0, neues = zeilenpuffer_.size();  // what was there has no end of a line
  zeilenpuffer_ += text;
  for (size_t ende; (ende = zeilenpuffer_.find('\n', neues)) != std::string::npos; neues = ab = ende + 1)
    zeile(std::string_view(zeilenpuffer_).substr(ab, ende - ab));
  zeilenpuffer_.erase(0, ab);
}

void StromLeser::zeile(std::string_view zeile) {
  zeile = base::trim(zeile);
  if (zeile.size() <= 4 || !zeile.starts_with("data:")) return;
  const std::string_view daten = base::trim(zeile.substr(5));
  datenzeilen_ = true;
  rohtext_.clear();
  if (daten == "[DONE]") {
    fertig = true;
    return;
  }
  if (const auto wert = base::Json::parse(daten))
    haeppchen(*wert);
  else
    beschaedigt = true;
}

void StromLeser::haeppchen(const base::Json& wert) {
  if (!wert["usage"].is_null()) verbrauch = extract_usage(wert);
  if (!wert["error"].is_null()) fehler = gemeldeter_fehler(wert["error"]);
  const base::Json& auswahl = wert["choices"];
  if (!auswahl.is_list() || auswahl.size() == 0) return;
  const base::Json& erste = auswahl.at(0);
  if (const std::string* grund = erste["finish_reason"].text()) abbruchgrund = *grund;
  const base::Json* delta = erste.find("delta");
  const base::Json& neu = delta ? *delta : erste["message"];
  if (const std::string* text = neu["content"].text()) inhalt += *text;
  for (const char* schluessel : {"reasoning_content", "reasoning"})
    if (const std::string* text = neu[schluessel].text()) gedanken += *text;
}

void StromLeser::abschliessen() {
  if (!bytepuffer_.empty()) beschaedigt = true;
  zeile(std::exchange(zeilenpuffer_, {}));
  if (datenzeilen_) return;
  if (const auto ganzes = base::Json::parse(base::trim(rohtext_)))
    haeppchen(*ganzes);
  else if (base::trim(rohtext_).starts_with('<'))
    fehler = ablehnung_deuten(200, rohtext_);
}

namespace {

// The JSON objects in a text that says more than that.
std::vector<std::string> objekte_darin(std::string_view text) {
  std::vector<std::string> alle;
  for (size_t ab = text.find('{'); ab != text.npos; ab = text.find('{', ab + 1)) {
    int offen = 0;
    bool in_worten = false;
    for (size_t i = ab; i < text.size(); ++i) {
      const char c = text[i];
      if (in_worten && c == '\\')
        ++i;
      else if (c == '"')
        in_worten = !in_worten;
      else if (!in_worten && c == '{')
        ++offen;
      else if (!in_worten && c == '}' && --offen == 0) {
        const std::string_view objekt = text.substr(ab, i + 1 - ab);
        if (base::Json::parse(objekt)) alle.emplace_back(objekt);
        ab = i;  // its parts are no answers
        break;
      }
    }
    if (offen != 0) break;  // what begins later is a part of it
  }
  return alle;
}

}  // namespace

Ausgewickelt auswickeln(std::string_view text) {
  constexpr std::string_view auf = "<think>", zu = "</think>", zaun = "```";
  std::string gedanken;
  std::string_view rest = base::trim(text);
  while (rest.starts_with(auf)) {
    rest.remove_prefix(auf.size());
    const size_t ende = rest.find(zu);
    gedanken += rest.substr(0, ende);
    if (ende == rest.npos) return {gedanken, "", {}};
    rest = base::trim_start(rest.substr(ende + zu.size()));
  }
  // Some servers swallow the beginning of the thoughts.
  if (const size_t ende = rest.find(zu); ende != rest.npos && !rest.starts_with('{')) {
    gedanken += rest.substr(0, ende);
    rest.remove_prefix(ende + zu.size());
  }
  rest = base::trim(rest);
  if (rest.starts_with(zaun)) {
    const size_t zeilenende = rest.find('\n');
    rest = zeilenende == rest.npos ? "" : rest.substr(zeilenende + 1);
    rest = base::trim(rest.substr(0, rest.rfind(zaun)));
  }
  if (rest.starts_with('{') && rest.ends_with('}') && base::Json::parse(rest))
    return {gedanken, std::string(rest), {}};
  auto objekte = objekte_darin(rest);
  if (objekte.empty()) return {gedanken, std::string(rest), {}};
  std::string erstes = std::move(objekte.front());
  objekte.erase(objekte.begin());
  return {std::move(gedanken), std::move(erstes), std::move(objekte)};
}

namespace {

constexpr size_t laengste_vorschau = 16'000;  // characters

// The JSON string at the beginning of a text, which may end in the middle of it.
struct Zeichenkette {
  std::string_view roh;  // with its quotes, as far as it has come
  bool vollstaendig = false;

  explicit Zeichenkette(std::string_view text) : roh(text) {
    for (size_t i = 1; i < text.size(); ++i) {
      if (text[i] == '\\') {
        ++i;
      } else if (text[i] == '"') {
        roh = text.substr(0, i + 1);
        vollstaendig = true;
        return;
      }
    }
  }

  // Without a character that has come only in part.
  std::optional<std::string> text() const {
    constexpr int versuche = 13;  // a half-received pair of \u escapes is up to 11 characters
    const auto entziffert = [](const std::string& json) -> std::optional<std::string> {
      const auto wert = base::Json::parse(json);
      if (!wert || !wert->text()) return std::nullopt;
      return std::string(base::first_chars(*wert->text(), laengste_vorschau));
    };
    constexpr size_t genug = 12 * laengste_vorschau;  // if every character is a pair of escapes
    if (vollstaendig && roh.size() <= genug) return entziffert(std::string(roh));
    std::string_view teil = roh.substr(0, genug);
    for (int i = 0; i < versuche; ++i) {
      if (auto vorschau = entziffert(std::string(teil) + '"')) return vorschau;
      if (teil.size() < 2) break;
      while ((static_cast<unsigned char>(teil.back()) & 0xC0) == 0x80) teil.remove_suffix(1);
      teil.remove_suffix(1);
    }
    return std::nullopt;
  }
};

}  // namespace

std::optional<std::string> arbeitsvorschau(std::string_view text) {
  for (const std::string_view teil : {"{", "\"antwort\"", ":"}) {
    text = base::trim_start(text);
    if (!text.starts_with(teil)) return std::nullopt;
    text.remove_prefix(teil.size());
  }
  text = base::trim_start(text);
  if (!text.starts_with('"')) return std::nullopt;
  return Zeichenkette(text).text();
}

std::optional<std::string> textvorschau(std::string_view text) {
  constexpr std::array<std::string_view, 2> nur_fuers_programm = {"priority", "kind"};
  const std::string json = auswickeln(text).json;
  std::string vorschau, schluessel;
  std::string klammern;   // those that are open
  bool ist_wert = false;  // the next string is no key
  size_t abschnitt = 0;   // where the texts of the object begin that is being read
  const auto zeige = [&](std::string_view zeile) {
    // Models write the keys in alphabetical order, so a title comes after what it stands for.
    const size_t ort = schluessel == "title" ? abschnitt : vorschau.size();
    vorschau.insert(ort, std::string(zeile) + '\n');
  };
  for (size_t i = 0; i < json.size() && vorschau.size() < laengste_vorschau; ++i) {
    const char c = json[i];
    if (c == '{' || c == '[') {
      klammern += c;
      ist_wert = c == '[';
      if (c == '{' && !vorschau.empty()) {
        if (!vorschau.ends_with("\n\n")) vorschau += '\n';
        abschnitt = vorschau.size();
      }
    } else if ((c == '}' || c == ']') && !klammern.empty()) {
      klammern.pop_back();
    } else if (c == ':') {
      ist_wert = true;
    } else if (c == ',') {
      ist_wert = klammern.ends_with('[');
    } else if (c == '"') {
      const Zeichenkette kette(std::string_view(json).substr(i));
      i += kette.roh.size() - 1;
      const std::string gelesen = kette.text().value_or("");
      if (!ist_wert)
        schluessel = gelesen;
      else if (!base::blank(gelesen) &&
               std::ranges::find(nur_fuers_programm, schluessel) == nur_fuers_programm.end())
        zeige(base::trim(gelesen));
    }
  }
  vorschau.resize(base::trim_end(vorschau).size());
  if (vorschau.empty()) return std::nullopt;
  return vorschau;
}

bool ist_zu_lang(std::string_view klage) {
  return std::ranges::any_of(
      std::array{"context length", "context_length", "maximum context", "context size", "too many tokens"},
      [&](const char* worte) { return klage.contains(worte); });
}

uint32_t genanntes_fenster(std::string_view klage) {
  constexpr size_t nah = 30;
  for (const std::string_view worte :
       {"n_ctx\":", "context length is", "context length of", "context size of"}) {
    const size_t platz = klage.find(worte);
    if (platz == std::string_view::npos) continue;
    const std::string_view danach = klage.substr(platz + worte.size(), nah);
    const size_t zahl = danach.find_first_of("0123456789");
    if (zahl == std::string_view::npos) continue;
    const size_t ende = danach.find_first_not_of("0123456789", zahl);
    return base::parse_u32(danach.substr(zahl, ende - zahl)).value_or(0);
  }
  return 0;
}

LlmError ablehnung_deuten(int status, std::string_view koerper, std::chrono::seconds warten) {
  const std::string klein = base::lower_ascii(koerper);
  const auto nennt = [&](auto... teile) { return (klein.contains(teile) || ...); };
  const auto gedeutet = [&](std::string text, base::Grund grund = {}) {
    return LlmError::abgelehnt(status, base::Klage{std::move(text), grund}, warten);
  };
  const std::string nummer = std::to_string(status);
  if (ist_zu_lang(klein))
    return gedeutet(
        "Die Nachricht passt samt Antwortbudget nicht in das Fenster des Modells. Der Endpunkt meldet: " +
            base::shortened(koerper, 200),
        base::Grund::modell_fenster);
  if (status == 502 || status == 504)
    return gedeutet(
        "Ein vorgelagerter Server hat die Verbindung abgebrochen (" + nummer +
        "), nicht das Modell selbst. Meist ist es der `proxy_read_timeout` eines nginx: Er zählt die Zeit "
        "**zwischen** zwei Datenpaketen. QXV Vemra fragt im Datenstrom an, damit die Uhr nicht abläuft — "
        "bleibt es dabei, muss am Übergang gepuffert werden (`proxy_buffering off;` für diesen Ort).");
  if (nennt("<html", "<body"))
    return gedeutet(
        "Der Endpunkt hat eine HTML-Seite geschickt statt einer Antwort (" + nummer +
        "). Das kommt von einem Server davor, nicht vom Modell — steht die Adresse richtig, und endet sie "
        "**ohne** `/chat/completions`?");
  const auto json = base::Json::parse(koerper);
  const base::Json& fehler = json ? (*json)["error"] : base::Json();
  return LlmError::abgelehnt(wahrer_status(status, klein, warten),
                             fehler.is_null() ? base::shortened(koerper, 300) : meldung_aus(fehler), warten);
}

base::Klage leere_antwort_deuten(const std::optional<std::string>& abbruchgrund, bool nachgedacht) {
  using base::Grund;
  if (abbruchgrund == "length" && nachgedacht)
    return {
        "Das Modell hat nur nachgedacht und keine Antwort mehr geschrieben — sein Denkschritt hat das ganze "
        "Token-Budget verbraucht. Entweder das Budget erhöhen oder den Denkmodus am Endpunkt abschalten (bei "
        "Qwen3 etwa `enable_thinking: false`).",
        Grund::modell_gruebelt};
  if (abbruchgrund == "length")
    return {"Die Antwort des Modells wurde vom Token-Budget abgeschnitten und ist deshalb unvollständig.",
            Grund::modell_zu_lang};
  if (nachgedacht)
    return {
        "Das Modell hat nur seinen Gedankengang geliefert, keine Antwort. Am Endpunkt den Denkmodus "
        "abschalten oder ein Modell ohne ihn wählen.",
        Grund::modell_gruebelt};
  if (abbruchgrund)
    return {"Das Modell hat keine Antwort geliefert (Grund: " + *abbruchgrund + ").", Grund::modell_unlesbar};
  return {
      "Das Modell hat nichts geschickt, was sich als Antwort lesen liesse — kein Inhalt, kein Gedankengang, "
      "kein Abbruchgrund.",
      Grund::modell_unlesbar};
}

}  // namespace tamrek_agent
