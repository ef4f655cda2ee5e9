// What the assistant does on its own: nothing of it gets lost because of something else.
#include "app/dto/ablage.h"
#include "app/leser/ablage.h"
#include "assistent/umgebung.h"

namespace tamrek::mitarbeiter {
namespace {

using tamrek_agent::LlmError;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

struct Hintergrund : Assistent {
  Hintergrund() {
    OK(speicher.setzen("einstellungen", R"({"aktiv":true,"tageslimit":2000})"));
    OK(speicher.merken(hier, "regel", "Rechnungen werden Aufgaben", "Nutzer", now_ms()));
    state.zeitraffer = 1'000'000;
  }

  Json neue_mail(const std::string& betreff) {
    return Json::object({{"art", "mail"},
                         {"konto", anna},
                         {"kennung", mail("x@fremd.example", betreff, "Bitte zahlen.")},
                         {"titel", betreff}});
  }
  void alles_abarbeiten() {
    const auto ende =
        std::chrono::steady_clock::now() + std::chrono::minutes(1);  // what failed waits for its next try
    while (OK(speicher.spaeter_etwas()) && std::chrono::steady_clock::now() < ende) arbeiten();
    EXPECT_FALSE(OK(speicher.spaeter_etwas()));
  }
  std::vector<std::string> aufgaben() {
    std::vector<std::string> titel;
    for (const auto& jede : OK(tamrek_app::aufgaben(leser(), anna, 100))) titel.push_back(jede.titel);
    std::ranges::sort(titel);
    return titel;
  }
  // A sensible model: a task for the first invoice that has none yet.
  void legt_aufgaben_an() {
    const Json frage = Json::parse(modell->gefragt.back().user).value();
    const Json& neues = frage["ereignisse"];
    const std::string getan = frage["arbeitsschritte"].write();
    for (size_t i = 0; i < neues.size(); ++i)
      if (const std::string kennung = neues.at(i)["kennung"].text_or(); !getan.contains(kennung))
        return modell->ruft("aufgaben.speichern",
                            {{"titel", neues.at(i)["titel"]}, {"konto", anna}, {"quelle", kennung}});
    modell->sagt("");
  }
};

TEST_F(Hintergrund, OneBadMailCostsItself) {
  const std::function<void()> stoerungen[] = {
      [&] { modell->scheitert(LlmError::abgelehnt(400, "Das lehne ich ab.")); },
      [&] { modell->scheitert(LlmError::unlesbar("Nur Prosa.")); },
      [&] {
        modell->ruft("mail.suchen", {{"frage", "Rechnung"}});
      }};
  std::vector<std::string> erwartete;
  for (size_t art = 0; art < std::size(stoerungen); ++art) {
    const std::string nummer = std::to_string(art), boese = "Böse Rechnung " + nummer;
    Json alle = Json::list();
    for (const char* name : {"Rechnung A", "Rechnung B"}) {
      erwartete.push_back(name + nummer);
      alle.push_back(neue_mail(erwartete.back()));
    }
    alle.push_back(neue_mail(boese));
    modell->waehrenddessen = [&] {
      if (modell->gefragt.back().user.contains("\"titel\":\"" + boese))
        stoerungen[art]();
      else
        legt_aufgaben_an();
    };
    OK(speicher.auftrag(hier, Auftragsart::ereignis, {.ereignisse = alle}, now_ms()));
    alles_abarbeiten();
    EXPECT_THAT(letzte(), AllOf(HasSubstr("habe ich ausgelassen"), HasSubstr(boese)));
  }
  std::ranges::sort(erwartete);
  EXPECT_EQ(aufgaben(), erwartete);
  EXPECT_EQ(std::ranges::count(OK(speicher.verlauf(hier, 100)), "assistent", &Chatnachricht::rolle),
            std::ssize(stoerungen))
      << "nothing else is said";
}

// A shop sends its invoices in one go, and all of them are called the same.
TEST_F(Hintergrund, MailsThatLookAlikeAreSeveral) {
  OK(speicher.ereignisse(daten.pfad, now_ms() - 1'000));
  for (int i = 0; i < 7; ++i) mail("x@fremd.example", "Rechnung", "Betrag " + std::to_string(i));
  OK(OK(tamrek_store::Datenbank::open(daten.pfad / "tamrek.db"))
         ->run("UPDATE messages SET received_at=? WHERE subject='Rechnung'", now_ms()));
  modell->waehrenddessen = [&] { legt_aufgaben_an(); };
  OK(speicher.ereignisse(daten.pfad, now_ms()));
  alles_abarbeiten();
  EXPECT_EQ(aufgaben(), std::vector<std::string>(7, "Rechnung"));
}

// Of two things that a mail asks for, one is done when another mail breaks off the work on both.
TEST_F(Hintergrund, WhatIsStillToDoForAMailIsDone) {
  const Json alle = Json::list({neue_mail("Bauplan"), neue_mail("Böse")});
  const auto lege = [&](const char* titel) {
    modell->ruft("aufgaben.speichern",
                 {{"titel", titel}, {"konto", anna}, {"quelle", alle.at(0)["kennung"]}});
  };
  modell->waehrenddessen = [&] {
    const Json frage = Json::parse(modell->gefragt.back().user).value();
    const std::string getan = frage["arbeitsschritte"].write();
    const bool nur_boese = !frage["ereignisse"].write().contains("Bauplan");
    if (!nur_boese && !getan.contains("Halle messen")) return lege("Halle messen");
    if (frage["ereignisse"].size() > 1 || nur_boese)
      return modell->scheitert(LlmError::abgelehnt(400, "Das lehne ich ab."));
    if (getan.contains("bereitsVorhanden") || aufgaben().size() == 2) return modell->sagt("");
    lege("Statiker anrufen");
  };
  OK(speicher.auftrag(hier, Auftragsart::ereignis, {.ereignisse = alle}, now_ms()));
  alles_abarbeiten();
  EXPECT_EQ(aufgaben(), (std::vector<std::string>{"Halle messen", "Statiker anrufen"}));
}

// The server has not said whether the first one was made, and the model calls it something else.
TEST_F(Hintergrund, WhatMayBeDoneIsNotDoneAgainInOtherWords) {
  const Json alle = Json::list({neue_mail("Bauplan"), neue_mail("Lieferschein")});
  modell->waehrenddessen = [&, schritt = 0]() mutable {
    const Json neues = Json::parse(modell->gefragt.back().user).value()["ereignisse"];
    const auto lege = [&](const char* titel) {
      modell->ruft("aufgaben.speichern",
                   {{"titel", titel}, {"konto", anna}, {"quelle", alle.at(0)["kennung"]}});
    };
    if (schritt++ == 0) return lege("Halle messen");
    if (neues.size() > 1) {
      OK(speicher.db().run("UPDATE aktionen SET status='ausgang_pruefen'"));
      return modell->scheitert(LlmError::abgelehnt(400, "Das lehne ich ab."));
    }
    if (schritt > 3 || !neues.write().contains("Bauplan")) return modell->sagt("");
    lege("Die Halle ausmessen");
  };
  OK(speicher.auftrag(hier, Auftragsart::ereignis, {.ereignisse = alle}, now_ms()));
  alles_abarbeiten();
  EXPECT_EQ(aufgaben(), std::vector<std::string>{"Halle messen"});
}

// A card may wait all night.
TEST_F(Hintergrund, AQuestionHoldsUpNoOtherMail) {
  Json alle = Json::list();
  for (const char* name : {"Angebot", "Rechnung 1", "Rechnung 2"}) alle.push_back(neue_mail(name));
  const std::string angebot = alle.at(0)["kennung"].text_or();
  modell->waehrenddessen = [&] {
    const Json frage = Json::parse(modell->gefragt.back().user).value();
    const std::string getan = frage["arbeitsschritte"].write();
    if (!frage["ereignisse"].write().contains("Angebot")) return legt_aufgaben_an();
    if (!getan.contains("mail.entwurf"))
      modell->ruft("mail.entwurf", {{"an", "a@b.example"},
                                    {"betreff", "Danke"},
                                    {"text", "Danke."},
                                    {"konto", anna},
                                    {"antwortAuf", angebot}});
    else
      modell->ruft("mail.senden", {{"an", "a@b.example"}, {"betreff", "Danke"}, {"text", "Danke."}});
  };
  OK(speicher.auftrag(hier, Auftragsart::ereignis, {.ereignisse = alle}, now_ms()));
  OK(schritt(state, speicher, *OK(speicher.naechster())));  // the draft
  OK(speicher.wiederanlauf(now_ms()));
  alles_abarbeiten();
  EXPECT_EQ(aktionen().find("mail.entwurf"), aktionen().rfind("mail.entwurf")) << aktionen();
  EXPECT_THAT(aktionen(), HasSubstr("mail.senden freigabe"));
  EXPECT_EQ(aufgaben(), (std::vector<std::string>{"Rechnung 1", "Rechnung 2"}));
}

TEST_F(Hintergrund, StopEndsWhatTheUserAskedForThere) {
  for (int i = 0; i < 4; ++i)
    OK(speicher.auftrag(hier, Auftragsart::ereignis,
                        {.ereignisse = Json::list({neue_mail("Rechnung " + std::to_string(i))})}, now_ms()));
  // The work on the side has a question of its own, which was just answered with yes.
  modell->ruft("mail.senden", {{"an", Json::list({"a@b.example"})}, {"betreff", "x"}, {"text", "y"}});
  OK(schritt(state, speicher, *OK(speicher.naechster())));
  OK(speicher.entscheiden(hier, 1, true, now_ms()));
  sagen("Fass den Tag zusammen");
  OK(speicher.abbrechen(hier, now_ms()));
  EXPECT_EQ(status(1), "freigabe");
  EXPECT_EQ(aktionen(), "mail.senden freigabe");
  modell->waehrenddessen = [&] { legt_aufgaben_an(); };
  alles_abarbeiten();
  EXPECT_EQ(aufgaben(), (std::vector<std::string>{"Rechnung 1", "Rechnung 2", "Rechnung 3"}));
  EXPECT_THAT(letzte(), HasSubstr("sind gestoppt"));
  EXPECT_TRUE(site.sent().empty());
}

}  // namespace
}  // namespace tamrek::mitarbeiter
