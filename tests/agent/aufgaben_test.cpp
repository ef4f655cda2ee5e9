#include <gmock/gmock.h>

#include "agent/schreiben.h"
#include "agent/vorpruefung.h"

using namespace tamrek_agent;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// Answers what a test says and remembers the question.
struct Modell : LlmProvider {
  explicit Modell(std::string a) : antwort(std::move(a)) {}
  std::string name() const override { return "probe"; }
  std::string antwort;
  mutable JsonRequest frage;

  base::Result<LlmAntwort, LlmError> fragen(const JsonRequest& request, const Vorschau&,
                                            std::stop_token) const override {
    frage = request;
    return LlmAntwort{antwort, {10, 5}};
  }
};

AssistEingabe nachricht() {
  return {.von = "Anna Berg",
          .betreff = "Angebot",
          .text = "\nKannst du das prüfen?\n\nAm 3.2.2026 schrieb Bernd Kunde <b@kunde.example>:\n> Altes",
          .faden = {{"01.02.2026 10:00", "Bernd", " " + std::string(4001, 'x'), false},
                    {"02.02.2026 10:00", "anna@firma.example", "Von mir", true}},
          .anrede = Anredeform::du};
}

template <class T>
std::string ergebnis(const AgentErgebnis<T>& antwort) {
  if (antwort) return base::to_json(antwort->first);
  return antwort.error().text() + " " + std::to_string(antwort.error().verbrauch().summe());
}
const std::string form = "Antwort passt nicht zur erwarteten Form: ";

}  // namespace

TEST(Einschaetzung, GetsTheConversationAndChecksTheAnswer) {
  const Modell modell(R"({"priority":"hoch","bullets":[""," Anna fragt"],"needs_reply":true})");
  EXPECT_EQ(ergebnis(assess(modell, nachricht())),
            R"({"bullets":[""," Anna fragt"],"needs_reply":true,"priority":"hoch"})");
  EXPECT_EQ(modell.frage.user,
            "Bisheriger Verlauf dieser Unterhaltung, älteste Nachricht zuerst:\n\n"
            "--- 01.02.2026 10:00 · Bernd ---\n" +
                std::string(3999, 'x') +
                " …\n\n--- 02.02.2026 10:00 · ich ---\nVon mir\n\n=== Um diese Nachricht geht es ===\n"
                "Absender: Anna Berg\nBetreff: Angebot\nMit dieser Person wird geduzt.\n\n" +
                nachricht().text);
  EXPECT_EQ(build_prompt({"A", "B", "CD", {}, Anredeform::offen}, 1), "Absender: A\nBetreff: B\n\nC …");
  EXPECT_EQ(
      modell.frage.schema.write(),
      R"({"additionalProperties":false,"properties":{"bullets":{"items":{"type":"string"},"maxItems":4,)"
      R"("minItems":1,"type":"array"},"needs_reply":{"type":"boolean"},"priority":{"enum":["hoch",)"
      R"("mittel","niedrig"],"type":"string"}},"required":["priority","bullets","needs_reply"],)"
      R"("type":"object"})");

  EXPECT_EQ(
      ergebnis(assess(Modell(R"({"priority":"hoch","bullets":[" "],"needs_reply":true})"), nachricht())),
      form + "Kurzfassung ist leer 15");
  EXPECT_THAT(
      ergebnis(assess(Modell(R"({"priority":"eilig","bullets":["x"],"needs_reply":true})"), nachricht())),
      AllOf(StartsWith(form), HasSubstr(" — Antwort war: {\"priority\":\"eilig\"")));
}

TEST(Nachrichtenaufgaben, EachKindHasItsFormOfAnswer) {
  const std::string leere_entwuerfe = R"({"drafts":[]})";
  const std::string option = R"({"kind":"zusage","title":"T","effect":"E","needs":[]})";
  const struct {
    std::string task, antwort, erwartet;
  } faelle[] = {
      {R"({"art":"drafts","tone":"x"})", R"({"drafts":[{"title":"T","preview":"P"}]})",
       R"({"kind":"drafts","drafts":[{"title":"T","preview":"P"}]})"},
      {R"({"art":"drafts","tone":""})", leere_entwuerfe, form + "Ein Entwurf fehlt in der Antwort 15"},
      {R"({"art":"tasks"})", R"({"tasks":[]})", R"({"kind":"tasks","tasks":[]})"},
      {R"({"art":"meeting"})", R"({"title":"T","note":"","slots":["Di 14:00–15:00"," "]})",
       form + "Terminname oder Zeitvorschlag fehlt in der Antwort 15"},
      {R"({"art":"context"})", R"({"note":"N","points":[""]})",
       R"({"kind":"context","note":"N","points":[""]})"},
      {R"({"art":"translation","target":"Englisch"})", R"({"text":"\nHello"})",
       R"({"kind":"translation","text":"\nHello","zuPruefen":["3.2.2026"]})"},
      {R"({"art":"options"})",
       R"({"request":"R","options":[{"kind":"?","title":"T","effect":"E","needs":[]},)" +
           std::string(R"({"kind":"zusage","title":"T","effect":" ","needs":[]}]})"),
       form + "Titel oder Wirkung einer Entscheidung fehlt in der Antwort 15"},
      {R"({"art":"options"})", R"({"request":"R","options":[)" + option + "]}",
       R"({"kind":"options","request":"R","options":[)" + option + "]}"},
      {R"({"art":"contact"})", R"({"name":" Anna ","telefon":"keine","fax":"--","ort":null,"mehr":1})",
       R"({"kind":"contact","kontakt":{"name":"Anna"}})"},
  };
  for (const auto& fall : faelle) {
    const auto task = base::from_json<AssistTask>(fall.task);
    ASSERT_TRUE(task) << task.error().text();
    EXPECT_EQ(ergebnis(run_task(Modell(fall.antwort), nachricht(), *task)), fall.erwartet) << fall.task;
  }
  const Modell modell("{}");
  (void)run_task(modell, nachricht(), *base::from_json<AssistTask>(R"({"art":"options"})"));
  EXPECT_THAT(modell.frage.schema.write(), HasSubstr(R"("enum":["erledigt","zusage",)"));
  for (const char* falsch : {R"({"art":"singen"})", R"({"art":"drafts"})", R"({"art":"reply","choice":"x"})",
                             R"({"art":"reply","choice":"x","details":"","length":"ewig"})", "[]"})
    EXPECT_FALSE(base::from_json<AssistTask>(falsch)) << falsch;
}

TEST(Nachrichtenaufgaben, AnAnswerFollowsTheDecisionAndAContactOnlyTheSender) {
  const Modell modell(R"({"subject":"AW","text":"Hallo"})");
  const AssistTask antwort{.art = AssistArt::reply, .choice = "Nein {}", .details = " am\nFreitag "};
  ASSERT_TRUE(run_task(modell, nachricht(), antwort));
  EXPECT_THAT(
      modell.frage.system,
      AllOf(HasSubstr("\n\nAufgabe:\nDer Empfänger hat sich entschieden: „Nein {}“. Seine Angaben dazu: "
                      "„am\nFreitag“\nBeachte"),
            HasSubstr("geraten wird nicht. Der Ton ist freundlich"), HasSubstr("höchstens drei Sätze")));
  EXPECT_EQ(modell.frage.max_tokens, 8000u);
  AssistEingabe fremd = nachricht();
  fremd.anrede = Anredeform::offen;
  ASSERT_TRUE(run_task(modell, fremd, {.art = AssistArt::reply, .choice = "x", .length = ReplyLength::lang}));
  EXPECT_THAT(modell.frage.system, AllOf(HasSubstr("geraten wird nicht.\n"), HasSubstr("acht bis vierzehn"),
                                         HasSubstr("Er hat nichts ergänzt")));
  EXPECT_EQ(modell.frage.max_tokens, 12000u);

  AssistEingabe brief = nachricht();
  brief.text = "Bis dann\nEva Lang\nTel. (040) 55 51 - 234, Eva.Lang@hafen.example";
  const Modell erfinder(
      R"({"telefon":"+49 40 5551234","mobil":"+49 171 5551111","email":"eva.lang@hafen.example"})");
  EXPECT_EQ(ergebnis(run_task(erfinder, brief, {.art = AssistArt::contact})),
            R"({"kind":"contact","kontakt":{"telefon":"+49 40 5551234","email":"eva.lang@hafen.example"}})");

  const Modell leer("{}");
  ASSERT_TRUE(run_task(leer, nachricht(), {.art = AssistArt::contact}));
  EXPECT_THAT(leer.frage.user, AllOf(EndsWith("Kannst du das prüfen?"), Not(HasSubstr("Verlauf"))));
}

namespace {

// Gives each text back as its translation, as long as it can.
struct Uebersetzer : LlmProvider {
  std::string name() const override { return "probe"; }
  size_t hoechstens = 1'000'000;   // bytes
  size_t nach_zeichen = SIZE_MAX;  // … the service is gone
  mutable size_t gelesen = 0;

private:
  base::Result<LlmAntwort, LlmError> fragen(const JsonRequest& request, const Vorschau& vorschau,
                                            std::stop_token) const override {
    const std::string text = request.user.substr(request.user.find("\n\n") + 2);
    if (gelesen >= nach_zeichen) return std::unexpected(LlmError::unerreichbar("weg"));
    if (text.size() > hoechstens) return std::unexpected(LlmError::unlesbar("zu lang", {10, 5}));
    gelesen += text.size();
    if (vorschau) vorschau(text);
    return LlmAntwort{base::Json::object({{"text", text}}).write(), {10, 5}};
  }
};

}  // namespace

TEST(Nachrichtenaufgaben, ALongMessageIsTranslatedWholeOrSaysWhereItEnds) {
  AssistEingabe lang = nachricht();
  lang.text = "Anfang";
  for (int i = 1; i <= 40; ++i)
    lang.text += (i % 3 ? "\n\nAbsatz " : "\nZeile ") + std::to_string(i) + std::string(i * 50, 'x');
  const AssistTask task{.art = AssistArt::translation, .target = "Englisch"};
  const auto text = [](const AgentErgebnis<AssistResult>& antwort) {
    return antwort ? std::get<Translation>(antwort->first).text : antwort.error().text();
  };
  std::string gezeigt;
  const Wartender wartender{.vorschau = [&](const std::string& bisher) { gezeigt = bisher; }, .stop = {}};
  EXPECT_EQ(text(run_task(Uebersetzer(), lang, task, wartender)), lang.text);
  EXPECT_EQ(gezeigt, lang.text);

  Uebersetzer schwacher;
  schwacher.hoechstens = 3'000;
  EXPECT_EQ(text(run_task(schwacher, lang, task)), lang.text);
  schwacher.hoechstens = 1'495;  // the last paragraphs are longer
  EXPECT_THAT(text(run_task(schwacher, lang, task)),
              AllOf(StartsWith("Anfang\n\nAbsatz 1x"),
                    HasSubstr("nicht zurechtkam. Die Nachricht geht weiter mit: „")));

  Uebersetzer fluechtiger;
  fluechtiger.nach_zeichen = 5'000;
  EXPECT_THAT(
      text(run_task(fluechtiger, lang, task)),
      AllOf(HasSubstr("Absatz 20x"), HasSubstr("weil das Modell nicht mehr antwortet. Die Nachricht geht")));
  fluechtiger.nach_zeichen = 0;
  EXPECT_EQ(text(run_task(fluechtiger, lang, task)), "Modell nicht erreichbar: weg");
  std::stop_source stop;
  const Wartender geht{.vorschau = [&](const std::string&) { stop.request_stop(); },
                       .stop = stop.get_token()};
  fluechtiger = {};
  fluechtiger.nach_zeichen = 1;
  EXPECT_EQ(text(run_task(fluechtiger, lang, task, geht)), "Modell nicht erreichbar: weg");
}

TEST(Einschaetzung, ReadsTheWholeMessageOrElseItsBeginningAndEnd) {
  struct Kleines : Modell {
    using Modell::Modell;
    base::Result<LlmAntwort, LlmError> fragen(const JsonRequest& request, const Vorschau& vorschau,
                                              std::stop_token stop) const override {
      if (request.user.size() > hoechstens)
        return std::unexpected(LlmError::abgelehnt(400, "too long", {}, base::Grund::modell_fenster));
      return Modell::fragen(request, vorschau, stop);
    }
    size_t hoechstens = 1'000'000;
  };
  AssistEingabe lang = nachricht();
  lang.text = "Anfang" + std::string(60'000, 'x') + "Zahlen Sie heute.";
  Kleines modell(R"({"priority":"hoch","bullets":["Ja"],"needs_reply":true})");
  ASSERT_TRUE(assess(modell, lang));
  EXPECT_THAT(modell.frage.user, EndsWith("\n" + lang.text));
  modell.hoechstens = 20'000;
  ASSERT_TRUE(assess(modell, lang));
  EXPECT_THAT(modell.frage.user, AllOf(HasSubstr("\nAnfangx"), EndsWith("xZahlen Sie heute.")));
}

TEST(Schreibhilfe, InventsAndLosesNoNumbers) {
  const auto hilfe = [](const char* art, const std::string& text, const std::string& ergebnis_) {
    const auto bitte = base::from_json<Schreibhilfe>(art);
    EXPECT_TRUE(bitte) << art;
    const std::string feld = bitte->art == Schreibart::betreff ? "betreff" : "text";
    const Modell modell(base::Json::object({{feld, ergebnis_}}).write());
    return ergebnis(run_schreibhilfe(modell, *bitte, {text, "Angebot 7", "", Anredeform::offen}));
  };
  EXPECT_EQ(hilfe(R"({"art":"kuerzen"})", "es sind 20.000 Euro", "20 000 Euro"),
            R"({"kind":"text","text":"20 000 Euro"})");
  EXPECT_EQ(hilfe(R"({"art":"kuerzen"})", "es sind 20.000 Euro", "viel"),
            form + "„20.000“ aus dem eigenen Text fehlt im Ergebnis von „kuerzen“ 15");
  EXPECT_EQ(hilfe(R"({"art":"ausformulieren"})", "Termin um 07", "Der Termin ist um 8."),
            form + "„8“ steht nicht im eigenen Text — „ausformulieren“ erfindet keine Angaben 15");
  EXPECT_EQ(hilfe(R"({"art":"ausformulieren"})", "Termin um 07", "Der Termin."),
            R"({"kind":"text","text":"Der Termin."})");
  // The same value may be written in another way.
  const std::pair<const char*, const char*> gleiche[] = {
      {"Treffen um 14:00 Uhr", "Treffen um 14 Uhr"},
      {"am 03.02.2026", "am 3. Februar 2026"},
      {"es sind 20.000 Euro", "20 Tausend Euro"},
      {"1,50 Euro", "1,5 Euro"},
      {"23.450,50 Euro", "23,450.50 euro"},
      {"zwei Winden, 3 Seile", "2 Winden, drei Seile"},
      {"Schicken Sie uns beide Winden.", "Schickt uns die zwei Winden."},
      {"Wir brauchen zwei Winden und Seile.", "Wir brauchen Winden und Seile."},
      {"Erst messen, dann bohren.", "1. Messen\n2. Bohren"},
      {"1,2 Mio. Umsatz", "1.200.000 Umsatz"},
      {"um 9.30 Uhr", "um 09:30 Uhr"},
      {"1 Fass am 1.2. und 2.1.", "ein Fass am 2. Januar und 1. Februar"},
      {"Angebot 2024-118 vom 3.2.26", "Angebot 2024-118 (3.2.2026)"},
      {"Ruf 040 / 555-0199 an", "Ruf 040 5550199 an"},
      {"Ruf 040 5550199 an", "Ruf +49 (0)40 555-0199 an"},
      {"Das geht am 8. Mai.", "8. Mai geht."},
      {"am 8. und 9. Mai", "Am 8. Mai und am 9.5."},
      {"am 2026-05-08 um 9.10 Uhr", "am 8. Mai 2026 um 09:10 Uhr"},
      {"in einer Woche, eine Frage", "In 1 Woche, 1 Frage"},
      {"siehe 3.2, Eva Mai", "Siehe Abschnitt 3.2"},
      {"Treffen um halb drei", "Treffen um 14:30 Uhr"},
      {"Treffen um 14:30 Uhr", "Treffen um halb drei"},
      {"Um Viertel nach neun geht es los", "Beginn 9.15 Uhr"},
      {"Das Büro ist im zweiten Stock", "Büro: 2. Stock"},
      {"Es dauert eineinhalb Stunden", "Dauer: 1,5 Stunden"}};
  for (const auto& [eigener, neuer] : gleiche)
    EXPECT_EQ(hilfe(R"({"art":"kuerzen"})", eigener, neuer),
              R"({"kind":"text","text":)" + base::Json(neuer).write() + "}");
  for (const auto& [eigener, neuer] : {std::pair("Treffen um halb drei", "Treffen um 15:30 Uhr"),
                                       std::pair("um 14:00 Uhr", "um 14:30 Uhr"),
                                       std::pair("20.000 Euro", "20 Euro"),
                                       std::pair("23.450,50 Euro", "23,540.50 euro"),
                                       std::pair("am 3. Februar", "am 3. März 9"),
                                       std::pair("bis 01.02.2027", "bis 02.01.2027"),
                                       std::pair("am 1. Februar", "am 2.1."),
                                       std::pair("am 1.2.", "am 2. Januar"),
                                       std::pair("Wir liefern am 8. Mai", "Wir liefern am 9. Mai"),
                                       std::pair("Komm am 8. Mai", "Komm bald"),
                                       std::pair("8. Mai passt", "9. Mai passt"),
                                       std::pair("Ruf 040 / 555-0199 an", "Ruf 040 5550198 an"),
                                       std::pair("am 3. Mai", "am 5. Mai"),
                                       std::pair("am 10. November", "am 11. November"),
                                       std::pair("am 3. Mai", "am 3. Juni"),
                                       std::pair("am 1. Mai und 2. Juni", "am 2. Mai und 1. Juni"),
                                       std::pair("Lieferung im Mai", "5 Stück im Mai"),
                                       std::pair("Lieferung im Mai", "Lieferung im Juni"),
                                       std::pair("zwei Exemplare bis Montag", "drei Exemplare bis Montag"),
                                       std::pair("eine Rückfrage", "1 % Skonto"),
                                       std::pair("2. Rate fällig", "3. Rate fällig"),
                                       std::pair("Das Büro ist im zweiten Stock", "Büro im dritten Stock"),
                                       std::pair("Anzahlung\n2. Rate fällig", "Anzahlung\n3. Rate fällig")})
    EXPECT_THAT(hilfe(R"({"art":"kuerzen"})", eigener, neuer), StartsWith(form)) << neuer;
  EXPECT_EQ(hilfe(R"({"art":"betreff"})", "x", " Angebot 7 "), R"({"kind":"betreff","betreff":"Angebot 7"})");
  EXPECT_EQ(hilfe(R"({"art":"ton","ton":"sachlicher"})", "x", " "),
            form + "Der bearbeitete Text kam leer zurück 15");
  EXPECT_THAT(hilfe(R"({"art":"kuerzen"})", " \n", "x"), StartsWith(form + "„kuerzen“ braucht einen Text: "));
}

TEST(Schreibwunsch, NamesNumbersThatTheUserDidNotGive) {
  const Modell modell(R"({"text":"1 2 3 4 5 6 7 8 9 10 11 3"})");
  EXPECT_EQ(ergebnis(run_schreibwunsch(modell, {"Schreib 1", "und 2"})),
            R"({"text":"1 2 3 4 5 6 7 8 9 10 11 3","ungedeckteZahlen":["3","4","5","6","7","8","9","10"]})");
  const Modell frei(R"({"text":"Zahlbar in 5 Tagen, sonst 1 % Zinsen."})");
  EXPECT_EQ(run_schreibwunsch(frei, {"Schreib eine Mahnung für Mai", ""}).value().first.ungedeckteZahlen,
            (std::vector<std::string>{"5", "1"}));
  EXPECT_THAT(modell.frage.user, EndsWith("--- Anfang der Vorlage ---\nund 2\n--- Ende der Vorlage ---"));
  ASSERT_TRUE(run_schreibwunsch(modell, {"x", std::string(40'000, ' ').replace(0, 20'000, "")}));
  EXPECT_THAT(modell.frage.user, EndsWith("Im Dokument steht bisher nichts."));
  EXPECT_EQ(ergebnis(run_schreibwunsch(modell, {"x", std::string(20'001, 'x')})),
            form +
                "Das Dokument ist zu lang für den Assistenten (20001 Zeichen, höchstens 20000). Markiere den "
                "Abschnitt, um den es geht. 0");
}

// Each language writes times and amounts in its own way.
TEST(Schreibwunsch, KnowsNumbersAgainInAnotherLanguage) {
  const std::string deutsch =
      "Wir treffen uns am Montag von 14 bis 15:30 Uhr, und es geht um 20.000 Euro und 1,5 Tonnen.";
  const auto englisch = [](const std::string& von, const std::string& bis, const std::string& betrag) {
    return "We will meet on Monday from " + von + " to " + bis + ", and it is about " + betrag +
           " euros and 1.5 tons.";
  };
  const auto fremde = [](const std::string& auftrag, const std::string& vorlage, const std::string& text) {
    const Modell modell(base::Json::object({{"text", text}}).write());
    return run_schreibwunsch(modell, {auftrag, vorlage}).value().first.ungedeckteZahlen;
  };
  using Zahlen = std::vector<std::string>;
  const std::string gleich = englisch("2", "3:30 pm", "20,000");
  EXPECT_EQ(fremde("Übersetze das ins Englische", deutsch, gleich), Zahlen());
  EXPECT_EQ(fremde("Übersetze das ins Deutsche", gleich, deutsch), Zahlen());
  EXPECT_EQ(fremde("Übersetze das ins Englische", deutsch, englisch("2 p.m.", "4:30 pm", "2,000")),
            (Zahlen{"4:30", "2,000"}));
  EXPECT_EQ(fremde("Schreib das kürzer", deutsch, "Es geht am Montag um 14 Uhr nur noch um 20,000 Euro."),
            Zahlen{"20,000"})
      << "in German that is 20";
}

TEST(Vorpruefung, LeavesOutWhatNeedsNoModel) {
  const std::string text = "Guten Tag, können wir morgen über das Angebot sprechen?";
  const struct {
    std::string von, betreff, text, erwartet;
    std::optional<tamrek_core::Einladungsart> besprechung;
  } faelle[] = {
      {"anna@kunde.example", "Angebot", text, "", {}},
      {"Anna <anna@Post.Firma.de>", "x", text, "@Firma.DE steht auf der Sperrliste",
       tamrek_core::Einladungsart::anfrage},
      {"anna@meinefirma.de", "x", text, "", {}},
      {"ICH@firma.example",
       "Automatische Antwort: x",
       text,
       "Von dir selbst (ich@firma.example) — an eigener Post ist nichts einzuschätzen",
       {}},
      {"a@b.example", "x", text, "Eine abgesagte Besprechung — mehr steht nicht darin",
       tamrek_core::Einladungsart::absage},
      {"noreply@b.example", "x", text, "Sieht nach Rundschreiben aus (Absender „noreply“)", {}},
      {"mailer@b.example", "x", text, "", {}},
      {"a@mail.newsletter.b.example", "x", text, "Sieht nach Rundschreiben aus (Domäne „newsletter“)", {}},
      {"a@b.example", "Nur heute: 20 % Rabatt", text, "", {}},
      {"a@b.example",
       "Hallo",
       text + "\nHier klicken, um sich abzumelden\r\n",
       "Sieht nach Rundschreiben aus (Abmelden-Link)",
       {}},
      {"a@b.example", "Hallo", text + "\nBitte hier abmelden", "", {}},
      {"a@b.example",
       "Hi",
       text + "\nclick here to unsubscribe from this list",
       "Sieht nach Rundschreiben aus (Abmelden-Link, „unsubscribe“ im Text)",
       {}},
      {"a@b.example", "Hi", "neunzehn Zeichen da\n", "Zu wenig Text für eine Zusammenfassung", {}},
  };
  for (const auto& fall : faelle)
    EXPECT_EQ(vorpruefung::ausschluss({fall.von, fall.betreff, fall.text, fall.besprechung},
                                      {" ", "@Firma.DE "}, {"ich@firma.example"})
                  .value_or(""),
              fall.erwartet)
        << fall.von << " " << fall.betreff;
}
