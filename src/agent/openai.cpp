#include "agent/openai.h"

#include <algorithm>
#include <limits>

#include "agent/strom.h"
#include "base/result.h"
#include "base/retry_after.h"
#include "base/unicode.h"
#include "core/fehler.h"

namespace tamrek_agent {

using base::Json;

namespace {

std::string in_worten(const Json& schema) {
  return "\n\nAntworte ausschliesslich mit einem JSON-Objekt nach diesem Schema, ohne Text davor oder "
         "danach:\n" +
         schema.write();
}

Json antwortform(const Json& schema, uint32_t eigenheiten) {
  if (eigenheiten & nur_json) return Json::object({{"type", "json_object"}});
  return Json::object(
      {{"type", "json_schema"},
       {"json_schema", Json::object({{"name", "antwort"}, {"strict", true}, {"schema", schema}})}});
}

Json koerper(const std::string& modell, const JsonRequest& request, bool denken, uint32_t eigenheiten) {
  const auto nachricht = [](const char* rolle, const std::string& inhalt) {
    return Json::object({{"role", rolle}, {"content", inhalt}});
  };
  const std::string system =
      request.system + (eigenheiten & form_in_worten ? in_worten(request.schema) : std::string());
  Json koerper = Json::object(
      {{"model", modell},
       {"messages", Json::list({nachricht("system", system), nachricht("user", request.user)})},
       {eigenheiten & neue_antwortgrenze ? "max_completion_tokens" : "max_tokens", request.max_tokens},
       {"stream", true}});
  if (!(eigenheiten & keine_form)) koerper.set("response_format", antwortform(request.schema, eigenheiten));
  if (!(eigenheiten & ohne_temperatur)) koerper.set("temperature", 0.2);
  if (!(eigenheiten & ohne_strombericht))
    koerper.set("stream_options", Json::object({{"include_usage", true}}));
  if (!denken) {
    if (!(eigenheiten & ohne_denkschalter))
      koerper.set("chat_template_kwargs", Json::object({{"enable_thinking", false}}));
    koerper.set("reasoning_effort", "none");
  }
  return koerper;
}

// Question and answer share the model's window, and more is asked for than most answers need.
uint32_t antwortgrenze(const JsonRequest& request, uint32_t fenster) {
  constexpr size_t wenigstens = 512;
  const size_t frage =
      (request.system.size() + request.user.size() + request.schema.write().size()) / 3 + 128;  // a guess
  if (fenster < frage + wenigstens) return request.max_tokens;  // unknown, or no help
  return static_cast<uint32_t>(std::min<size_t>(request.max_tokens, fenster - frage));
}

// What to leave out after a refusal, beside what was left out already; the same when that is no help.
uint32_t nachgegeben(uint32_t eigenheiten, std::string_view klage) {
  const std::string klein = base::lower_ascii(klage);
  if (ist_zu_lang(klein)) return eigenheiten;
  const auto nennt = [&](const char* name) { return klein.contains(name); };
  uint32_t neue = 0;
  if (nennt("max_tokens")) neue |= neue_antwortgrenze;
  if (nennt("stream_options") || nennt("include_usage")) neue |= ohne_strombericht;
  if (nennt("temperature")) neue |= ohne_temperatur;
  if (nennt("chat_template_kwargs")) neue |= ohne_denkschalter;
  if (nennt("response_format") || nennt("json_schema"))
    neue |= form_in_worten | (eigenheiten & nur_json ? keine_form : nur_json);
  // Whether the model may think is the user's choice.
  if (!neue && !nennt("reasoning_effort")) neue = verdaechtige;
  return eigenheiten | neue;
}

// Whether an answer has at least the fields that were asked for.
bool hat_die_form(const Json& schema, const Json& antwort) {
  const Json& felder = schema["required"];
  for (size_t i = 0; felder.is_list() && i < felder.size(); ++i)
    if (!antwort.is_object() || !antwort.find(felder.at(i).text_or())) return false;
  return true;
}

base::Result<LlmAntwort, LlmError> antwort_aus(const StromLeser& leser, const Verbrauch& verbrauch) {
  using base::Grund;
  const auto unlesbar = [&](std::string meldung, Grund grund) {
    return std::unexpected(LlmError::unlesbar(std::move(meldung), verbrauch, grund));
  };
  if (leser.fehler) return std::unexpected(*leser.fehler);
  auto [gedanken, json, weitere] = auswickeln(leser.inhalt);
  if (json.empty()) {
    auto klage =
        leere_antwort_deuten(leser.abbruchgrund, !base::blank(leser.gedanken) || !base::blank(gedanken));
    return unlesbar(std::move(klage.text), klage.grund);
  }
  if (leser.abbruchgrund == "length")
    return unlesbar("Die KI-Antwort wurde am Ausgabelimit abgeschnitten.", Grund::modell_zu_lang);
  if (leser.beschaedigt)
    return unlesbar("Die KI-Antwort wurde nicht vollständig und fehlerfrei übertragen.", Grund::modell_halb);
  if (!Json::parse(json))
    return unlesbar("Die KI hat keine vollständige, gültige JSON-Antwort geliefert.", Grund::modell_halb);
  return LlmAntwort{std::move(json), verbrauch, std::move(weitere)};
}

// What the endpoint has told; where it tells nothing, about four bytes are a token.
Verbrauch verbrauch_von(const StromLeser& leser, const JsonRequest& request) {
  if (leser.verbrauch.summe() > 0) return leser.verbrauch;
  const auto token = [](size_t bytes) { return static_cast<uint32_t>((bytes + 3) / 4); };
  return {.eingabe_token = token(request.system.size() + request.user.size()),
          .ausgabe_token = token(leser.inhalt.size() + leser.gedanken.size()),
          .geschaetzt = true};
}

}  // namespace

base::http::Request anfrage_an(const Endpunkt& endpunkt, std::string_view pfad, const Json& koerper) {
  base::http::Request anfrage;
  anfrage.method = "POST";
  anfrage.url = endpunkt.basis;
  while (anfrage.url.ends_with('/')) anfrage.url.pop_back();
  anfrage.url += pfad;
  anfrage.headers = {{"Content-Type", "application/json"}};
  if (endpunkt.schluessel) anfrage.headers.emplace_back("Authorization", "Bearer " + *endpunkt.schluessel);
  anfrage.body = koerper.write();
  anfrage.repeatable = true;  // asking changes nothing
  return anfrage;
}

std::string klage_von(const Endpunkt& endpunkt, const base::http::Response& antwort) {
  const std::string text = base::valid_utf8(antwort.body);
  const std::string_view schluessel = endpunkt.schluessel ? std::string_view(*endpunkt.schluessel) : "";
  constexpr size_t geheim = 8;  // shorter ones are words for servers that want none
  return schluessel.size() < geheim ? text : base::replace_all(text, schluessel, "…");
}

base::Grund modellgrund(const base::http::Error& fehler) {
  using Kind = base::http::Error::Kind;
  switch (fehler.kind) {
    case Kind::url:
    case Kind::resolve:
    case Kind::connect:
    case Kind::files:
      return base::Grund::modell_unerreichbar;
    case Kind::tls:
      return base::Grund::modell_unsicher;
    case Kind::timeout:
      return base::Grund::modell_stumm;
    default:
      return base::Grund::modell_abgerissen;
  }
}

std::chrono::seconds wartezeit(const base::http::Response& ablehnung) {
  return std::chrono::seconds(base::http::retry_after(ablehnung).value_or(0));
}

Offene::Frage::Frage(Offene& offene) : offene_(offene) {
  const std::lock_guard lock(offene_.mutex_);
  platz_ = offene_.stumme_.insert(offene_.stumme_.end(), Uhr::now());
}
Offene::Frage::~Frage() {
  const std::lock_guard lock(offene_.mutex_);
  if (platz_)
    offene_.stumme_.erase(*platz_);
  else
    --offene_.beantwortete_;
}
void Offene::Frage::antwort_beginnt() {
  const std::lock_guard lock(offene_.mutex_);
  if (!platz_) return;
  offene_.geduld_ = std::max(offene_.geduld_, 2 * (Uhr::now() - **platz_));
  offene_.stumme_.erase(*std::exchange(platz_, std::nullopt));
  ++offene_.beantwortete_;
}
bool Offene::stockt() {
  const std::lock_guard lock(mutex_);
  return beantwortete_ == 0 && !stumme_.empty() && Uhr::now() - stumme_.back() > geduld_;
}

OpenAiCompatible::OpenAiCompatible(Endpunkt endpunkt, bool denken, uint32_t eigenheiten, Grenzen grenzen)
    : endpunkt_(std::move(endpunkt)),
      denken_(denken),
      eigenheiten_(eigenheiten),
      fenster_(grenzen.fenster),
      grenzen_(grenzen),
      offene_(grenzen.geduld) {}

uint32_t OpenAiCompatible::fenster_erfragen(std::stop_token stop) const {
  auto anfrage = anfrage_an(endpunkt_, "/models", Json());
  anfrage.method = "GET";
  anfrage.body.clear();
  anfrage.limits.total = std::chrono::seconds(10);
  anfrage.limits.max_body = 8 << 20;
  const auto antwort = client_.send(anfrage, stop);
  const auto liste = antwort && antwort->ok() ? Json::parse(antwort->body) : std::unexpected("");
  if (!liste) return 0;
  const Json& modelle = (*liste)["data"];
  for (size_t i = 0; modelle.is_list() && i < modelle.size(); ++i) {
    const Json& eines = modelle.at(i);
    if (modelle.size() > 1 && eines["id"] != Json(endpunkt_.modell)) continue;
    // Each server has its own word for it. What is loaded counts before what would be possible.
    for (const char* name :
         {"loaded_context_length", "max_model_len", "context_length", "context_window", "max_context_length"})
      if (const auto token = eines[name].uint64())
        return static_cast<uint32_t>(std::min<uint64_t>(*token, std::numeric_limits<uint32_t>::max()));
    return static_cast<uint32_t>(std::min<uint64_t>(eines["meta"]["n_ctx"].uint64().value_or(0),
                                                    std::numeric_limits<uint32_t>::max()));
  }
  return 0;
}

// How one request went.
struct OpenAiCompatible::Gespraech {
  base::Result<LlmAntwort, LlmError> ergebnis;
  std::string klage;         // of an endpoint that doesn't take the request as it is
  bool andere_form = false;  // a whole answer, but not what was asked for
};

base::Result<LlmAntwort, LlmError> OpenAiCompatible::fragen(const JsonRequest& gewuenscht,
                                                            const Vorschau& vorschau,
                                                            std::stop_token stop) const {
  std::optional<LlmError> erste_klage;
  Verbrauch bisher;
  JsonRequest request = gewuenscht;
  request.max_tokens = antwortgrenze(gewuenscht, fenster_);
  for (uint32_t eigenheiten = eigenheiten_;;) {
    Gespraech gespraech = einmal_fragen(request, eigenheiten, vorschau, stop);
    base::Result<LlmAntwort, LlmError>& ergebnis = gespraech.ergebnis;
    uint32_t weitere = eigenheiten;
    if (!gespraech.klage.empty()) {
      if (!erste_klage) erste_klage = ergebnis.error();
      if (const uint32_t fenster = genanntes_fenster(base::lower_ascii(gespraech.klage))) {
        fenster_ = fenster;
        const uint32_t kleiner = antwortgrenze(gewuenscht, fenster);
        if (kleiner < std::exchange(request.max_tokens, kleiner)) continue;
      }
      weitere = nachgegeben(eigenheiten, gespraech.klage);
      // Nothing was left to give way in, so the question itself is what it doesn't take.
      if (weitere == eigenheiten) return std::unexpected(*erste_klage);
    } else {
      if (ergebnis || ergebnis.error().art() == LlmError::Art::Unlesbar) eigenheiten_ |= eigenheiten;
      // It ignores the form, so it is told in words. That is found out once, not with every question.
      if (gespraech.andere_form && !(eigenheiten & form_in_worten)) {
        weitere |= form_in_worten;
        eigenheiten_ |= form_in_worten;
        bisher += ergebnis ? ergebnis->verbrauch : ergebnis.error().verbrauch();
      }
    }
    if (weitere == eigenheiten) {
      if (ergebnis)
        ergebnis->verbrauch += bisher;
      else
        ergebnis.error().dazu(bisher);
      return std::move(ergebnis);
    }
    eigenheiten = weitere;
  }
}

OpenAiCompatible::Gespraech OpenAiCompatible::einmal_fragen(const JsonRequest& request, uint32_t eigenheiten,
                                                            const Vorschau& vorschau,
                                                            std::stop_token stop) const {
  using Kind = base::http::Error::Kind;
  auto anfrage =
      anfrage_an(endpunkt_, "/chat/completions", koerper(endpunkt_.modell, request, denken_, eigenheiten));
  anfrage.limits.total = grenzen_.gesamt;
  anfrage.limits.connect = std::min<std::chrono::milliseconds>(grenzen_.gesamt, anfrage.limits.connect);
  anfrage.limits.idle = grenzen_.stillstand;
  anfrage.limits.idle_in_body = true;  // a long question takes a model minutes to read
  anfrage.limits.max_body = 64 << 20;

  StromLeser leser;
  Offene::Frage frage(offene_);
  bool begonnen = false;
  size_t gezeigt = 0;
  anfrage.on_headers = [&](int status, const auto&) { begonnen = status >= 200 && status < 300; };
  anfrage.on_data = [&](std::string_view stueck) {
    frage.antwort_beginnt();
    leser.schlucken_bytes(stueck);
    // A long answer is read anew in larger steps, or the work would grow with the square of its length.
    if (vorschau && leser.inhalt.size() > gezeigt + gezeigt / 64) {
      gezeigt = leser.inhalt.size();
      const auto lesbar =
          request.lesbar == Lesbar::texte ? textvorschau(leser.inhalt) : arbeitsvorschau(leser.inhalt);
      if (lesbar) vorschau(*lesbar);
    }
    return !leser.fertig;
  };

  const auto antwort = client_.send(anfrage, stop);
  // What breaks off in the middle has been paid for all the same.
  const Verbrauch verbrauch = begonnen ? verbrauch_von(leser, request) : Verbrauch();
  const auto gescheitert = [](LlmError fehler) {
    return Gespraech{std::unexpected(std::move(fehler)), "", false};
  };
  if (!antwort && antwort.error().kind == Kind::cancelled)
    return gescheitert(LlmError::unerreichbar(tamrek_core::netzursache(antwort.error()), verbrauch));
  const auto sekunden = [](std::chrono::seconds dauer) { return std::to_string(dauer.count()); };
  if (!antwort) {
    const bool zeit = antwort.error().kind == Kind::timeout;
    std::string ursache = tamrek_core::netzursache(antwort.error());
    if (begonnen && zeit)
      ursache = "Vom Modell kam " + sekunden(grenzen_.stillstand) +
                " Sekunden lang nichts mehr — der Strom steht. (Spätestens nach " +
                std::to_string(grenzen_.gesamt.count() / 60) + " Minuten wird ohnehin abgebrochen.)";
    else if (begonnen)
      ursache = "Der Strom des Modells riss ab: " + ursache;
    else if (zeit)
      ursache = "Das Modell hat innerhalb von " + sekunden(grenzen_.gesamt) + " Sekunden nicht geantwortet.";
    return gescheitert(LlmError::unerreichbar(std::move(ursache), verbrauch, modellgrund(antwort.error())));
  }
  if (!antwort->ok()) {
    const std::string klage = klage_von(endpunkt_, *antwort);
    Gespraech abgelehnt = gescheitert(ablehnung_deuten(antwort->status, klage, wartezeit(*antwort)));
    if (antwort->status == 400 || antwort->status == 422) abgelehnt.klage = klage.empty() ? "?" : klage;
    return abgelehnt;
  }
  leser.abschliessen();
  Gespraech gespraech{antwort_aus(leser, verbrauch_von(leser, request)), "", false};
  const std::string text = auswickeln(leser.inhalt).json;
  const auto json = Json::parse(text);
  gespraech.andere_form = !leser.fehler && !leser.beschaedigt && leser.abbruchgrund != "length" &&
                          !text.empty() && !(json && hat_die_form(request.schema, *json));
  return gespraech;
}

}  // namespace tamrek_agent
