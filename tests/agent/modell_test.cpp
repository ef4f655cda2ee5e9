#include <gmock/gmock.h>

#include <mutex>

#include "agent/einbetten.h"
#include "agent/openai.h"
#include "agent/strom.h"
#include "base/bald.h"
#include "base/raw_server.h"
#include "base/unicode.h"

using namespace tamrek_agent;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr const char* kopf = "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\n";

// An endpoint that sends these bytes, with a pause after each piece.
struct Endpunktserver {
  std::vector<std::string> stuecke;
  std::mutex mutex;
  std::string anfrage;
  RawServer server{[this](const std::string& request, const RawServer::Connection& connection) {
    {
      const std::lock_guard sperre(mutex);
      anfrage = request;
    }
    for (const std::string& stueck : stuecke) {
      connection.send(stueck);
      std::this_thread::sleep_for(5ms);
    }
    return false;
  }};

  explicit Endpunktserver(std::vector<std::string> s) : stuecke(std::move(s)) {}
  Endpunkt endpunkt() { return {server.url("/v1//"), "probe", "schlüssel"}; }
  std::string koerper() {
    const std::lock_guard sperre(mutex);
    return anfrage.substr(anfrage.find("\r\n\r\n") + 4);
  }
};

std::string stueck(const std::string& inhalt) {
  return "data: " +
         base::Json::object({{"choices", base::Json::list({base::Json::object(
                                             {{"delta", base::Json::object({{"content", inhalt}})}})})}})
             .write() +
         "\n\n";
}
const std::string ende =
    "data: {\"choices\":[{\"delta\":{},\"finish_reason\":\"stop\"}]}\n\n"
    "data: {\"choices\":[],\"usage\":{\"prompt_tokens\":12.7,\"output_tokens\":3}}\n\ndata: [DONE]\n\n";

const JsonRequest frage{"System", "Nutzer", base::Json::object({{"type", "object"}}), 4000};

std::string ergebnis(const base::Result<LlmAntwort, LlmError>& antwort) {
  return antwort ? antwort->text : antwort.error().text();
}

}  // namespace

TEST(Modell, AnswersGrowAndArriveWholeHoweverTheyAreCutUp) {
  std::string strom = kopf + stueck("<think>hm</think>```json\n{\"antwort\":\"Gr") + stueck("üße") +
                      stueck("\"}\n```") + ende;
  Endpunktserver server({});
  for (size_t i = 0; i < strom.size(); i += 7) server.stuecke.push_back(strom.substr(i, 7));
  const OpenAiCompatible modell(server.endpunkt(), false);
  const auto antwort = modell.complete_json(frage);
  ASSERT_TRUE(antwort) << antwort.error().text();
  EXPECT_EQ(antwort->text, "{\"antwort\":\"Grüße\"}");
  EXPECT_EQ(antwort->verbrauch, (Verbrauch{12, 3}));
  EXPECT_EQ(server.koerper(),
            R"({"chat_template_kwargs":{"enable_thinking":false},"max_tokens":4000,)"
            R"("messages":[{"content":"System","role":"system"},{"content":"Nutzer","role":"user"}],)"
            R"("model":"probe","reasoning_effort":"none","response_format":{"json_schema":{"name":"antwort",)"
            R"("schema":{"type":"object"},"strict":true},"type":"json_schema"},"stream":true,)"
            R"("stream_options":{"include_usage":true},"temperature":0.2})");
  EXPECT_THAT(server.anfrage, AllOf(HasSubstr("POST /v1/chat/completions "),
                                    HasSubstr("Authorization: Bearer schlüssel\r\n")));

  Endpunktserver live(
      {kopf, stueck("{ \"antwort\": \"Hallo"), stueck(" Anna\\u00"), stueck("e4\",\"x\":1}"), ende});
  std::vector<std::string> gesehen;
  ASSERT_TRUE(OpenAiCompatible(live.endpunkt()).complete_json_live(frage, [&](auto& text) {
    gesehen.push_back(text);
  }));
  EXPECT_EQ(gesehen.back(), "Hallo Annaä");

  Endpunktserver zwei({kopf, stueck("Erst {\"a\":{}}\n{\"b\":1}"), ende});
  const auto beide = OpenAiCompatible(zwei.endpunkt()).complete_json(frage);
  ASSERT_TRUE(beide) << beide.error().text();
  EXPECT_EQ(beide->text, "{\"a\":{}}");
  EXPECT_EQ(beide->weitere, std::vector<std::string>{"{\"b\":1}"});
}

TEST(Modell, ShowsWhatIsReadableOfHalfAnAnswer) {
  EXPECT_EQ(arbeitsvorschau(" { \"antwort\" : \"Hallo\\nAnna\\u00"), "Hallo\nAnna");
  EXPECT_EQ(arbeitsvorschau("{\"antwort\":\"Grüße\\\"\\ud83d\\ude"), "Grüße\"");
  EXPECT_EQ(arbeitsvorschau("{\"antwort\":\"fertig\",\"x\":"), "fertig");
  EXPECT_EQ(arbeitsvorschau("{\"antwort\":"), std::nullopt);
  EXPECT_EQ(arbeitsvorschau("{\"werkzeug\":\"x\",\"antwort\":\"y\""), std::nullopt);
}

TEST(Modell, ShowsAllTextsOfAnAnswerFromTheBeginning) {
  const std::string antwort =
      "<think>{\"text\":\"hm\"}</think>```json\n"
      R"({"request":"Sollen wir \"zu\u00e4\" sagen?","options":[{"kind":"zusage","title":"Ja, {gern}",)"
      R"("effect":"Grüße\n\ud83d\ude00","needs":["a:b"," "]}],"priority":"hoch"})";
  EXPECT_EQ(textvorschau(antwort), "Sollen wir \"zuä\" sagen?\n\nJa, {gern}\nGrüße\n😀\na:b");
  EXPECT_EQ(textvorschau(R"({"drafts":[{"preview":"Gern.","title":"Zusage"},{"preview":"Lei)"),
            "Zusage\nGern.\n\nLei");
  // Cut anywhere, it is the beginning of the whole, and no half character shows.
  std::string bisher;
  for (size_t i = 0; i <= antwort.size(); ++i) {
    const std::string jetzt = textvorschau(std::string_view(antwort).substr(0, i)).value_or("");
    EXPECT_TRUE(jetzt.starts_with(bisher)) << i << ": " << bisher << " / " << jetzt;
    EXPECT_EQ(base::valid_utf8(jetzt), jetzt);
    bisher = jetzt;
  }
}

TEST(Modell, SaysWhatIsWrongWithTheAnswer) {
  const std::string gut = stueck("{\"a\":1}");
  const std::string plan = R"({"choices":[{"message":{"content":"{\"a\":1}"},"finish_reason":"stop"}]})";
  const std::pair<std::string, std::string> faelle[] = {
      {kopf + gut + "data: [DONE]\n", "{\"a\":1}"},
      {kopf + plan, "{\"a\":1}"},                                  // doesn't stream
      {kopf + stueck("hm, {x}</think>\n{\"a\":1}"), "{\"a\":1}"},  // the beginning of the thoughts is missing
      {kopf + stueck("Hier {wie gewünscht}:\n```json\n{\"a\":\"}\"}\n```\nFertig."), "{\"a\":\"}\"}"},
      {kopf + std::string("data: {\"error\":{\"message\":\"Rate limit exceeded\"}}\n\n"),
       "Modell meldet einen Fehler (429): Rate limit exceeded"},
      {kopf + std::string(R"({"error":{"message":"Überlast","code":503}})"),
       "Modell meldet einen Fehler (503): Überlast"},
      {kopf + std::string("<!DOCTYPE html><html><body>Anmelden</body></html>"),
       "Modell meldet einen Fehler (200): Der Endpunkt hat eine HTML-Seite"},
      {kopf + gut + "data: {\"choices\":[{\"delta\":null,\"finish_reason\":\"length\"}]}\n\n",
       "Antwort des Modells unlesbar: Die KI-Antwort wurde am Ausgabelimit abgeschnitten."},
      {kopf + gut + "data: \xC3\x28\n",
       "Antwort des Modells unlesbar: Die KI-Antwort wurde nicht vollständig und fehlerfrei übertragen."},
      {kopf + gut + ": noch ein halber \xC3",
       "Antwort des Modells unlesbar: Die KI-Antwort wurde nicht vollständig und fehlerfrei übertragen."},
      {kopf + stueck("{\"a\":"),
       "Antwort des Modells unlesbar: Die KI hat keine vollständige, gültige JSON-Antwort geliefert."},
      {kopf + stueck("<think>endlos"),
       "Antwort des Modells unlesbar: Das Modell hat nur seinen Gedankengang geliefert, keine Antwort. Am "
       "Endpunkt den Denkmodus abschalten oder ein Modell ohne ihn wählen."},
      {kopf + ende, "Antwort des Modells unlesbar: Das Modell hat keine Antwort geliefert (Grund: stop)."},
      {"HTTP/1.1 404 Not Found\r\n\r\n<HTML>weg",
       "Modell meldet einen Fehler (404): Der Endpunkt hat eine HTML-Seite"},
      {"HTTP/1.1 502 Bad Gateway\r\n\r\n<html>",
       "Modell meldet einen Fehler (502): Ein vorgelagerter Server"},
      {"HTTP/1.1 400 Bad Request\r\n\r\nMaximum context reached",
       "Modell meldet einen Fehler (400): Die Nachricht passt"},
      {"HTTP/1.1 401 Unauthorized\r\n\r\nkein Zutritt", "Modell meldet einen Fehler (401): kein Zutritt"},
      {"HTTP/1.1 401 Unauthorized\r\n\r\n„schlüssel“ gilt nicht",
       "Modell meldet einen Fehler (401): „…“ gilt nicht"},
      {"HTTP/1.1 200 OK\r\nContent-Length: 500\r\n\r\n" + gut,
       "Modell nicht erreichbar: Der Strom des Modells riss ab: "},
      {"", "Modell nicht erreichbar: "},
  };
  for (const auto& [bytes, erwartet] : faelle) {
    Endpunktserver server({bytes});
    EXPECT_THAT(ergebnis(OpenAiCompatible(server.endpunkt()).complete_json(frage)),
                testing::StartsWith(erwartet))
        << bytes;
  }
}

// Every server takes other requests. The rules here answer a complaint, or nothing when they take it.
TEST(Modell, AsksEachServerInTheWayThatItUnderstands) {
  const std::string antwort = kopf + stueck(R"({"a":1})") + "data: [DONE]\n\n";
  const auto verlangt = [](const char* fehlt, const char* klage) {
    return [=](const std::string& frage) { return frage.contains(fehlt) ? "" : klage; };
  };
  const auto verbietet = [](const char* zuviel, const char* klage) {
    return [=](const std::string& frage) { return frage.contains(zuviel) ? klage : ""; };
  };
  const struct {
    const char* name;
    std::function<std::string(const std::string&)> klage;
    int fragen;
  } server[] = {
      {"new models", verlangt("max_completion_tokens", "Unsupported parameter: 'max_tokens'."), 2},
      {"only JSON", verbietet("json_schema", "response_format.type must be json_object"), 2},
      {"no form", verbietet("response_format", "response_format: extra fields not permitted"), 3},
      {"no usage", verbietet("stream_options", "stream_options: extra fields not permitted"), 2},
      {"own temperature", verbietet("temperature", "Unsupported value: 'temperature'"), 2},
      {"silent", verbietet("temperature", "Bad Request"), 2},
  };
  for (const auto& fall : server) {
    int fragen = 0;
    std::string letzte;
    RawServer dienst([&](const std::string& frage, const RawServer::Connection& verbindung) {
      ++fragen;
      letzte = frage;
      const std::string klage = fall.klage(frage);
      verbindung.send(klage.empty() ? antwort : "HTTP/1.1 400 Bad Request\r\n\r\n" + klage);
      return false;
    });
    const JsonRequest bitte{"System", "Nutzer", *base::Json::parse(R"({"required":["a"]})"), 4000};
    const OpenAiCompatible modell({dienst.url(), "m", {}});
    EXPECT_EQ(ergebnis(modell.complete_json(bitte)), "{\"a\":1}") << fall.name;
    EXPECT_EQ(fragen, fall.fragen) << fall.name;
    EXPECT_EQ(ergebnis(modell.complete_json(bitte)), "{\"a\":1}");
    EXPECT_EQ(fragen, fall.fragen + 1) << "learned: " << fall.name;
    EXPECT_EQ(letzte.contains("nach diesem Schema"), !letzte.contains("json_schema")) << fall.name;
    EXPECT_TRUE(OpenAiCompatible({dienst.url(), "m", {}}, true, modell.eigenheiten()).complete_json(bitte));
    EXPECT_EQ(fragen, fall.fragen + 2) << "and kept: " << fall.name;
  }

  // This one takes everything and keeps to nothing that isn't said in words.
  int fragen = 0;
  RawServer plaudertasche([&](const std::string& frage, const RawServer::Connection& verbindung) {
    ++fragen;
    verbindung.send(kopf + stueck(frage.contains("nach diesem Schema") ? R"({"a":1})" : "Gern: {\"b\":2}") +
                    "data: {\"usage\":{\"prompt_tokens\":5}}\n\ndata: [DONE]\n\n");
    return false;
  });
  const JsonRequest bitte{"System", "Nutzer", *base::Json::parse(R"({"required":["a"]})"), 4000};
  const OpenAiCompatible modell({plaudertasche.url(), "m", {}});
  const auto erste = modell.complete_json(bitte);
  EXPECT_EQ(ergebnis(erste), "{\"a\":1}");
  EXPECT_EQ(erste->verbrauch.eingabe_token, 10u) << "both were paid";
  EXPECT_EQ(modell.complete_json(bitte)->verbrauch.eingabe_token, 5u);
}

// Models write back in German; the services around them don't.
TEST(Modell, ARefusalIsExplainedAndUsedUpCreditIsNoMatterOfWaiting) {
  const auto klage = [](const std::string& kopfzeilen, const std::string& worte) {
    Endpunktserver server({"HTTP/1.1 " + kopfzeilen + "\r\n\r\n{\"error\":{\"message\":\"" + worte +
                           "\",\"type\":\"insufficient_quota\"}}"});
    return OpenAiCompatible(server.endpunkt()).complete_json(frage).error();
  };
  const LlmError leer = klage("429 Too Many Requests", "You exceeded your current quota.");
  EXPECT_EQ(
      leer.erklaert(),
      "Das Guthaben beim KI-Dienst ist aufgebraucht. Lade es dort auf, oder wähle unter Einstellungen → "
      "KI einen anderen Dienst. (Er meldet: „You exceeded your current quota.“)");
  EXPECT_TRUE(leer.ausfall()->dauerhaft);
  for (const LlmError& voll :
       {klage("429 Too Many Requests\r\nRetry-After: 20", "You exceeded your current quota."),
        klage("429 Too Many Requests", "You exceeded your current quota. Please retry in 33s."),
        klage("429 Too Many Requests", "Rate limit reached. Please try again in 20s, or see /billing.")}) {
    EXPECT_FALSE(voll.ausfall()->dauerhaft);
    EXPECT_THAT(voll.erklaert(), testing::StartsWith("Der KI-Dienst nimmt gerade keine Anfragen mehr an."));
  }
  EXPECT_THAT(klage("401 Unauthorized", "Incorrect API key provided").erklaert(),
              testing::StartsWith("Der KI-Dienst nimmt den Schlüssel nicht an."));
}

TEST(Modell, OnlyLongerSilenceThanEverHoldsUpNobodyElse) {
  Offene offene(100ms);
  EXPECT_FALSE(offene.stockt());
  std::optional<Offene::Frage> lange(offene);
  EXPECT_FALSE(offene.stockt());
  std::this_thread::sleep_for(700ms);
  EXPECT_TRUE(offene.stockt());
  {
    const Offene::Frage andere(offene);
    EXPECT_FALSE(offene.stockt()) << "it may be answered";
  }
  lange->antwort_beginnt();
  EXPECT_FALSE(offene.stockt()) << "a long answer";
  lange.reset();
  const Offene::Frage naechste(offene);
  std::this_thread::sleep_for(150ms);
  EXPECT_FALSE(offene.stockt()) << "it is slow, and answers all the same";
}

TEST(Modell, ASilentStreamEndsAndLongThinkingDoesNot) {
  RawServer server([](const std::string& request, const RawServer::Connection& connection) {
    std::this_thread::sleep_for(2200ms);  // reads the question, for longer than it may fall silent afterwards
    const bool still = request.contains("still");
    connection.send(kopf + stueck("{\"a\":1}") + (still ? "" : "data: [DONE]\n\n"));
    return still && !connection.wait_closed();
  });
  const Grenzen grenzen{.gesamt = 50s, .stillstand = 2s};
  EXPECT_EQ(ergebnis(OpenAiCompatible({server.url(), "laut", {}}, true, 0, grenzen).complete_json(frage)),
            "{\"a\":1}");
  EXPECT_EQ(ergebnis(OpenAiCompatible({server.url(), "still", {}}, true, 0, grenzen).complete_json(frage)),
            "Modell nicht erreichbar: Vom Modell kam 2 Sekunden lang nichts mehr — der Strom steht. "
            "(Spätestens nach 0 Minuten wird ohnehin abgebrochen.)");

  const auto dauer = kuerzeste(1s, [&] {
    std::stop_source stop;
    const std::jthread andere([&] {
      std::this_thread::sleep_for(100ms);
      stop.request_stop();
    });
    const auto beginn = std::chrono::steady_clock::now();
    const OpenAiCompatible modell({server.url(), "still", {}});
    EXPECT_EQ(ergebnis(modell.complete_json(frage, stop.get_token())),
              "Modell nicht erreichbar: Der Vorgang wurde abgebrochen.");
    return std::chrono::steady_clock::now() - beginn;
  });
  EXPECT_LT(dauer, 1s) << "before the answer has begun";

  // What the endpoint told of the cost until then is kept.
  std::atomic<bool> getrennt = false;
  RawServer gespraechig([&](const std::string&, const RawServer::Connection& connection) {
    connection.send(kopf + std::string("data: {\"usage\":{\"prompt_tokens\":9}}\n\n") +
                    stueck("{\"text\":\"Hal"));
    getrennt = connection.wait_closed();
    return false;
  });
  std::stop_source genug;
  const auto halb = OpenAiCompatible({gespraechig.url(), "m", {}})
                        .complete_json_live(
                            {"", "", {}, 1, Lesbar::texte},
                            [&](const std::string& text) {
                              EXPECT_EQ(text, "Hal");
                              genug.request_stop();
                            },
                            genug.get_token());
  ASSERT_FALSE(halb);
  EXPECT_EQ(halb.error().verbrauch().eingabe_token, 9u);
  EXPECT_TRUE(bald([&] { return getrennt.load(); }));
}

TEST(Einbetten, EachTextGetsItsVector) {
  const auto antwort = [](const std::string& json) {
    Endpunktserver server({"HTTP/1.1 200 OK\r\n\r\n" + json});
    const auto ergebnis = EinbettAnbieter(server.endpunkt()).einbetten({"eins", "zwei"});
    if (!ergebnis)
      return ergebnis.error().text() + " " + std::to_string(ergebnis.error().verbrauch().eingabe_token);
    return base::to_json(ergebnis->vektoren) + " " + std::to_string(ergebnis->verbrauch.eingabe_token);
  };
  const std::string eins = R"({"embedding":[1,0.5]})", zwei = R"({"embedding":[2,0]})";
  const std::string usage = R"("usage":{"total_tokens":7})";
  EXPECT_EQ(antwort("{\"data\":[" + eins + "," + zwei + "]," + usage + "}"), "[[1.0,0.5],[2.0,0.0]] 7");
  EXPECT_EQ(antwort(R"({"data":[{"index":1,"embedding":[1]},{"index":0,"embedding":[2]}]})"),
            "[[2.0],[1.0]] 2");
  const std::pair<std::string, std::string> falsch[] = {
      {"{" + usage + "}", "Antwort ohne `data` 7"},
      {"{\"data\":[" + eins + "]," + usage + "}", "1 Vektoren für 2 Texte 7"},
      {R"({"data":[{"index":0,"embedding":[1]},{"index":0,"embedding":[2]}]})",
       "Zu Text 1 kam kein Vektor — der Endpunkt hat die Stapelreihenfolge verschoben 2"},
      {R"({"data":[{"index":9,"embedding":[1]},{"embedding":[2]}]})", "Vektor mit index 9 bei 2 Texten 2"},
      {"{\"data\":[" + eins + ",{\"embedding\":[1e99]}]}", "Einbettungsvektor enthält ungültige Zahlen 2"},
  };
  for (const auto& [json, text] : falsch) EXPECT_EQ(antwort(json), "Antwort des Modells unlesbar: " + text);

  Endpunktserver zu({"HTTP/1.1 401 Unauthorized\r\n\r\n" + std::string(500, 'x') + "\n"});
  EXPECT_EQ(EinbettAnbieter(zu.endpunkt()).breite_erfragen().error().text(),
            "Modell meldet einen Fehler (401): " + std::string(299, 'x') + "…");
}
