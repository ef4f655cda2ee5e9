#pragma once

#include <deque>
#include <set>
#include <variant>

#include "agent/provider.h"
#include "app/abgleich.h"
#include "app/dto/abgleich.h"
#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "base/zeit.h"
#include "mitarbeiter/klingel.h"
#include "shell/mit_postfach.h"
#include "shell/mitarbeiter/scheitern.h"
#include "shell/mitarbeiter/schritt.h"

namespace tamrek::mitarbeiter {

// A model that decides what the test says, also what no good model would: a message may have talked it into
// anything.
class Drehbuch : public tamrek_agent::LlmProvider {
public:
  std::string name() const override { return "Drehbuch"; }

  void sagt(const std::string& antwort) { antwortet(schritt(antwort, "", Json::object()).write()); }
  void ruft(const std::string& werkzeug, std::initializer_list<Json::Member> argumente = {}) {
    antwortet(schritt("", werkzeug, Json::object(argumente)).write());
  }
  // Decides by what the request tells it. A further order is answered this way: a test that gave the model
  // the ids, numbers and words of the one before would know what nobody has told it.
  void liest(std::function<Json(const Json& anfrage)> entschluss) {
    kommt_.emplace_back(std::move(entschluss));
  }
  // … and changes what it has written: the newest that has these words.
  void aendert(const std::string& werkzeug, std::function<Json(const Json& bisher)> wie,
               const std::string& worte = "") {
    liest([=](const Json& anfrage) {
      const Json eintrag = geschriebenes(anfrage, worte);
      return schritt("", werkzeug, wie(eintrag["argumente"]).set("ersetzt", eintrag["nummer"]));
    });
  }
  void aendert(const std::string& werkzeug, std::initializer_list<Json::Member> was = {},
               const std::string& worte = "") {
    aendert(
        werkzeug, [neues = Json::object(was)](const Json&) { return neues; }, worte);
  }
  static Json geschriebenes(const Json& anfrage, const std::string& worte = "") {
    const Json& alle = anfrage["geschriebenes"];
    for (size_t i = 0; i < alle.size(); ++i)
      if (alle.at(i).write().contains(worte)) return alle.at(i);
    ADD_FAILURE() << "the model isn't told of it: " << worte << alle.write();
    return Json();
  }
  // Several steps in one answer.
  void antwortet_mit(const std::vector<Json>& schritte) {
    tamrek_agent::LlmAntwort antwort{schritte.at(0).write(), {100, 10}};
    for (size_t i = 1; i < schritte.size(); ++i) antwort.weitere.push_back(schritte[i].write());
    kommt_.emplace_back(std::move(antwort));
  }
  static Json schritt(const std::string& antwort, const std::string& werkzeug, const Json& argumente) {
    return Json::object({{"antwort", antwort}, {"werkzeug", werkzeug}, {"argumente", argumente.write()}});
  }
  void antwortet(std::string text) {
    kommt_.emplace_back(tamrek_agent::LlmAntwort{std::move(text), {100, 10}});
  }
  void verstummt() { kommt_.clear(); }  // forgets what it has not said yet
  void scheitert(tamrek_agent::LlmError fehler) { kommt_.emplace_back(std::unexpected(std::move(fehler))); }

  mutable std::vector<tamrek_agent::JsonRequest> gefragt;
  std::string gelernt = R"({"themen":[],"fakten":[]})";  // what it reads out of the user's messages
  std::function<void()> waehrenddessen;                  // while it thinks
  bool hat_mehr_zu_tun = false;  // … while the user looks at a card; else it has nothing to say to that step

private:
  base::Result<tamrek_agent::LlmAntwort, tamrek_agent::LlmError> fragen(
      const tamrek_agent::JsonRequest& anfrage, const Vorschau& vorschau, std::stop_token) const override {
    if (anfrage.system.starts_with("Ordne eine neue Nutzernachricht"))
      return tamrek_agent::LlmAntwort{gelernt, {100, 10}};
    if (!hat_mehr_zu_tun && zeigt_karte(anfrage))
      return tamrek_agent::LlmAntwort{schritt("", "", Json::object()).write(), {100, 10}};
    gefragt.push_back(anfrage);
    if (vorschau) vorschau("Moment");
    if (waehrenddessen) waehrenddessen();
    if (kommt_.empty()) return std::unexpected(tamrek_agent::LlmError::kein_endpunkt());
    auto naechste = std::move(kommt_.front());
    kommt_.pop_front();
    if (const auto* entschluss = std::get_if<Entschluss>(&naechste))
      return tamrek_agent::LlmAntwort{(*entschluss)(Json::parse(anfrage.user).value()).write(), {100, 10}};
    return std::get<Antwort>(std::move(naechste));
  }
  static bool zeigt_karte(const tamrek_agent::JsonRequest& anfrage) {
    const Json auftrag = Json::parse(anfrage.user).value_or(Json()), &schritte = auftrag["arbeitsschritte"];
    return schritte.is_list() && schritte.size() > 1 &&
           schritte.at(schritte.size() - 2)["argumente"].find("freigabe");
  }
  using Entschluss = std::function<Json(const Json& anfrage)>;
  using Antwort = base::Result<tamrek_agent::LlmAntwort, tamrek_agent::LlmError>;
  mutable std::deque<std::variant<Antwort, Entschluss>> kommt_;
};

// The assistant with a mailbox on a simulated server, a step at a time.
template <class Anbieter>
struct AssistentBei : MitPostfachBei<Anbieter> {
  using Basis = MitPostfachBei<Anbieter>;
  using Basis::api, Basis::box, Basis::daten, Basis::state;
  AssistentBei() {
    state.kern = std::make_shared<base::Sperre<tamrek_app::Api>>(OK(tamrek_app::Api::ohne_konto({})));
    state.modell = std::make_shared<base::Sperre<std::shared_ptr<tamrek_agent::LlmProvider>>>(modell);
    state.modell_bereit = std::make_shared<base::Sperre<bool>>(true);
    state.leser = std::make_shared<base::Sperre<tamrek_app::Leser>>(leser());
    state.mitarbeiter = std::make_shared<Klingel>();
    state.zeitraffer = 1'000;
  }

  static constexpr int64_t alles_gesehen = std::numeric_limits<int64_t>::max();
  void sagen(const std::string& text, const std::optional<Json>& kontext = {}) {
    OK(speicher.annehmen({.text = text, .gespraech = hier, .kontext = kontext, .gesehen = alles_gesehen},
                         now_ms()));
  }
  // As the worker does it, without its pauses. Answers the error that ended the last job.
  std::string arbeiten() {
    const auto naechster = [&] {
      OK(speicher.hintergrund_einteilen(now_ms()));
      return OK(speicher.naechster());
    };
    while (auto arbeit = naechster()) {
      const int64_t id = arbeit->id;
      if (const auto getan = schritt(state, speicher, std::move(*arbeit)); !getan) {
        if (OK(gescheitert(speicher, id, getan.error().text()))) return getan.error().text();
      }
    }
    return "";
  }
  // What the user asks, and all that the model has decided for it.
  std::string auftrag(const std::string& text, const std::optional<Json>& kontext = {}) {
    sagen(text, kontext);
    return arbeiten();
  }

  std::string letzte(const std::string& rolle = "assistent") {
    Chatnachricht neueste;
    for (auto& jede : OK(speicher.verlauf(hier, 100)))
      if (jede.rolle == rolle && jede.id > neueste.id) neueste = std::move(jede);
    return neueste.text;
  }
  std::string aktionen() {  // "werkzeug status, …", the oldest first
    std::string alle;
    for (const Aktion& jede : OK(speicher.aktionen(hier)))
      alle =
          jede.werkzeug + " " + std::string(base::text_of(jede.status)) + (alle.empty() ? "" : ", ") + alle;
    return alle;
  }
  std::string status(int64_t arbeit) {
    return OK(speicher.db().one<std::string>("SELECT status FROM arbeit WHERE id=?", arbeit));
  }
  // The result that the model has seen last.
  Json ergebnis() {
    const Json schritte = Json::parse(modell->gefragt.back().user).value()["arbeitsschritte"];
    const Json letztes = schritte.at(schritte.size() - 1)["ergebnis"];
    return letztes.text() ? Json::parse(*letztes.text()).value_or(letztes) : letztes;
  }
  // A new message with files (name, content); answers its id here.
  std::string mail(const std::string& von, const std::string& betreff, const std::string& text,
                   const std::vector<std::pair<std::string, std::string>>& dateien = {}) {
    server::Content inhalt;
    (text.starts_with('<') ? inhalt.html : inhalt.text) = text;
    for (const auto& [name, daten] : dateien)
      inhalt.files.push_back({.name = name,
                              .type = "application/octet-stream",
                              .data = std::make_shared<const std::string>(daten)});
    server::Item neue{.subject = betreff};
    neue.content = std::make_shared<const server::Content>(std::move(inhalt));
    neue.data = server::Mail{.from = {von, von}, .to = {{anna, anna}}};
    // Something that was deleted before may be called the same, and be listed above it.
    std::set<std::string> bekannt;
    for (const auto& jede : OK(messages(leser(), anna, std::nullopt, 100))) bekannt.insert(jede.id);
    box.deliver(std::move(neue));
    OK(sync_now(api, now_ms()));
    for (const auto& jede : OK(messages(leser(), anna, std::nullopt, 100)))
      if (jede.subject == betreff && !bekannt.contains(jede.id)) return jede.id;
    throw std::runtime_error("not delivered: " + betreff);
  }
  std::string anhang(const std::string& nachricht) {  // the id of its first file
    return OK(message(leser(), anna, nachricht))->anhaenge.at(0).id;
  }
  tamrek_app::Leser leser() { return OK(tamrek_app::Leser::oeffnen(daten.pfad)); }
  static constexpr const char* anna = postfach::anna;

  std::shared_ptr<Drehbuch> modell = std::make_shared<Drehbuch>();
  Speicher speicher = Speicher::oeffnen(daten.pfad).value();
  int64_t hier = allgemein;  // the conversation
};
using Assistent = AssistentBei<postfach::Exchange>;

}  // namespace tamrek::mitarbeiter
