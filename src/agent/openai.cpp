#include "agent/openai.h"

#include "agent/strom.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/fehler.h"

namespace tamrek_agent {

using base::Json;

namespace {

Json koerper(const std::string& modell, const JsonRequest& request, bool denken) {
  const auto nachricht = [](const char* rolle, const std::string& inhalt) {
    return Json::object({{"role", rolle}, {"content", inhalt}});
  };
  Json koerper = Json::object(
      {{"model", modell},
       {"messages", Json::list({nachricht("system", request.system), nachricht("user", request.user)})},
       {"response_format",
        Json::object({{"type", "json_schema"},
                      {"json_schema",
                       Json::object({{"name", "antwort"}, {"strict", true}, {"schema", request.schema}})}})},
       {"max_tokens", request.max_tokens},
       {"temperature", 0.2},
       {"stream", true},
       {"stream_options", Json::object({{"include_usage", true}})}});
  if (!denken) {
    koerper.set("chat_template_kwargs", Json::object({{"enable_thinking", false}}));
    koerper.set("reasoning_effort", "none");
  }
  return koerper;
}

LlmErgebnis antwort_aus(const StromLeser& leser) {
  const auto unlesbar = [&](std::string meldung) {
    return std::unexpected(LlmError::unlesbar(std::move(meldung), leser.verbrauch));
  };
  auto [gedanken, json] = auswickeln(leser.inhalt);
  if (json.empty())
    return unlesbar(
        leere_antwort_deuten(leser.abbruchgrund, !base::blank(leser.gedanken) || !base::blank(gedanken)));
  if (leser.abbruchgrund == "length") return unlesbar("Die KI-Antwort wurde am Ausgabelimit abgeschnitten.");
  if (leser.beschaedigt) return unlesbar("Die KI-Antwort wurde nicht vollständig und fehlerfrei übertragen.");
  if (!Json::parse(json)) return unlesbar("Die KI hat keine vollständige, gültige JSON-Antwort geliefert.");
  return LlmAntwort{std::move(json), leser.verbrauch};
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

OpenAiCompatible::OpenAiCompatible(Endpunkt endpunkt, bool denken, Grenzen grenzen)
    : endpunkt_(std::move(endpunkt)), denken_(denken), grenzen_(grenzen) {}

LlmErgebnis OpenAiCompatible::fragen(const JsonRequest& request, const Vorschau& vorschau,
                                     std::stop_token stop) const {
  using Kind = base::http::Error::Kind;
  auto anfrage = anfrage_an(endpunkt_, "/chat/completions", koerper(endpunkt_.modell, request, denken_));
  anfrage.limits.total = grenzen_.gesamt;
  anfrage.limits.connect = std::min<std::chrono::milliseconds>(grenzen_.gesamt, anfrage.limits.connect);
  anfrage.limits.idle = grenzen_.stillstand;
  anfrage.limits.idle_in_body = true;  // a long question takes a model minutes to read
  anfrage.limits.max_body = 64 << 20;

  StromLeser leser;
  bool begonnen = false;
  size_t gezeigt = 0;
  anfrage.on_headers = [&](int status, const auto&) { begonnen = status >= 200 && status < 300; };
  anfrage.on_data = [&](std::string_view stueck) {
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

  const auto antwort = client_.send(anfrage, std::move(stop));
  // What a call that the user ended has cost is known only when the endpoint has told it meanwhile.
  if (!antwort && antwort.error().kind == Kind::cancelled)
    return std::unexpected(
        LlmError::unerreichbar(tamrek_core::netzursache(antwort.error()), leser.verbrauch));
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
    return std::unexpected(LlmError::unerreichbar(std::move(ursache)));
  }
  if (!antwort->ok())
    return std::unexpected(LlmError::abgelehnt(
        antwort->status, ablehnung_deuten(antwort->status, base::valid_utf8(antwort->body))));
  leser.abschliessen();
  return antwort_aus(leser);
}

}  // namespace tamrek_agent
