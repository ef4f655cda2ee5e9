#include "mcp/server.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/bald.h"
#include "base/http.h"

namespace tamrek_mcp {
namespace {

using base::Json;
using base::http::Headers;
using testing::HasSubstr;

// Echoes its arguments; "warten" answers when it is let go.
struct Echo : Backend {
  base::Result<std::vector<Json>> tools() override {
    return std::vector{Json::object({{"name", "echo"}}), Json::object({{"name", "warten"}})};
  }
  base::Result<Json> call(const Call& call) override {
    if (call.name == "echo") {
      if (call.arguments.find("fehler")) return std::unexpected(call.arguments["fehler"].text_or());
      return call.arguments;
    }
    ++wartende;
    while (!call.stop.stop_requested()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ++gestoppte;
    return Json();
  }
  std::atomic<int> wartende = 0, gestoppte = 0;
};

struct Mcp : testing::Test {
  using Antwort = base::http::Response;

  Mcp() { starten(); }
  void starten(std::chrono::seconds geduld = std::chrono::seconds(300)) {
    server.reset();
    server.emplace(Server::start({.token = schluessel,
                                  .name = "probe",
                                  .version = "1",
                                  .instructions = "Vorsicht",
                                  .clock = [this] { return jetzt; },
                                  .patience = geduld},
                                 backend, pool)
                       .value());
  }

  Headers kopf(const std::string& sitzung = "", const std::string& version = "2025-11-25") const {
    Headers kopf = {{"Authorization", "Bearer " + schluessel},
                    {"Content-Type", "application/json"},
                    {"Accept", "application/json, text/event-stream"}};
    if (!sitzung.empty()) kopf.emplace_back("Mcp-Session-Id", sitzung);
    if (!sitzung.empty() && !version.empty()) kopf.emplace_back("MCP-Protocol-Version", version);
    return kopf;
  }
  Antwort senden(const std::string& koerper, Headers kopf, const std::string& methode = "POST",
                 const std::string& pfad = "/mcp") const {
    auto antwort = http.send({.method = methode,
                              .url = "http://127.0.0.1:" + std::to_string(server->port()) + pfad,
                              .headers = std::move(kopf),
                              .body = koerper});
    return antwort ? std::move(*antwort) : Antwort{};
  }
  std::string eroeffnen(const std::string& version = "2025-11-25") const {
    const Antwort antwort =
        senden(R"({"jsonrpc":"2.0","id":0,"method":"initialize","params":{"protocolVersion":")" + version +
                   R"(","capabilities":{},"clientInfo":{"name":"a","version":"1"}}})",
               kopf());
    return std::string(antwort.header("mcp-session-id").value_or(""));
  }
  std::string bereit() const {
    const std::string sitzung = eroeffnen();
    EXPECT_EQ(senden(R"({"jsonrpc":"2.0","method":"notifications/initialized"})", kopf(sitzung)).status, 202);
    return sitzung;
  }
  std::string rufen(const std::string& sitzung, const std::string& id, const std::string& name,
                    const std::string& argumente = "{}") const {
    return senden(R"({"jsonrpc":"2.0","id":)" + id + R"(,"method":"tools/call","params":{"name":")" + name +
                      R"(","arguments":)" + argumente + "}}",
                  kopf(sitzung))
        .body;
  }

  const std::string schluessel = secret();
  std::chrono::steady_clock::time_point jetzt;
  std::shared_ptr<Echo> backend = std::make_shared<Echo>();
  base::Pool pool;
  std::optional<Server> server;
  base::http::Client http;
};

TEST_F(Mcp, LetsInWhoHasTheKeyAndIsNoBrowser) {
  const std::string gut = "Bearer " + schluessel, hier = "127.0.0.1:" + std::to_string(server->port());
  const struct {
    Headers kopf;
    int status;
  } faelle[] = {
      {{{"Authorization", gut}}, 405},
      {{{"Authorization", gut}, {"Origin", "http://" + hier}}, 403},
      {{{"Authorization", gut}, {"Host", "localhost:" + std::to_string(server->port())}}, 403},
      {{{"Host", "localhost"}}, 401},
      {{}, 401},
      {{{"Authorization", gut}, {"Authorization", gut}}, 401},
      {{{"Authorization", "bearer " + schluessel}}, 401},
      {{{"Authorization", gut.substr(0, gut.size() - 1)}}, 401},
      {{{"Authorization", gut + "0"}}, 401},
  };
  for (const auto& [kopf, status] : faelle)
    EXPECT_EQ(senden("", kopf, "GET").status, status) << (kopf.empty() ? "" : kopf.back().second);
  EXPECT_EQ(senden("", {{"Authorization", gut}}, "GET").header("allow"), "POST, DELETE");
  EXPECT_EQ(senden("", {}, "GET", "/").status, 404);
  EXPECT_EQ(senden(std::string((1 << 20) + 1, ' '), {}).status, 413);
  EXPECT_FALSE(Server::start({.token = std::string(31, 'x')}, backend, pool));
}

TEST_F(Mcp, TakesOnlyWellFormedMessages) {
  const auto mit = [&](const char* name, const char* wert) {
    Headers alle = kopf();
    for (auto& [jeder, inhalt] : alle)
      if (jeder == name) inhalt = wert;
    return senden("{", std::move(alle)).status;
  };
  EXPECT_EQ(mit("Content-Type", "application/json;charset=utf-8"), 200);
  EXPECT_EQ(mit("Content-Type", "Application/json"), 415);
  EXPECT_EQ(mit("Accept", "text/event-stream, application/json"), 200);
  EXPECT_EQ(mit("Accept", "application/json"), 406);

  const std::pair<const char*, const char*> faelle[] = {
      {"{", "-32700"},
      {R"([{"jsonrpc":"2.0","id":1,"method":"ping"}])", "-32600"},
      {R"({"id":1,"method":"ping"})", "-32600"},
      {R"({"jsonrpc":"2.0","id":null,"method":"ping"})", "-32600"},
      {R"({"jsonrpc":"2.0","id":1.0,"method":"ping"})", "-32600"},
      {R"({"jsonrpc":"2.0","method":"x","params":[]})", R"("id":null)"},
      {R"({"jsonrpc":"2.0","id":1,"method":"initialize"})", "protocolVersion fehlt."},
      {R"({"jsonrpc":"2.0","id":1,"method":"initialize","params":{"protocolVersion":"1"}})", "clientInfo"},
  };
  for (const auto& [nachricht, antwort] : faelle)
    EXPECT_THAT(senden(nachricht, kopf()).body, HasSubstr(antwort)) << nachricht;
  EXPECT_EQ(senden(R"({"jsonrpc":"2.0","id":1})", kopf()).status, 400);
  EXPECT_EQ(senden(R"({"jsonrpc":"2.0","id":1,"method":"ping"})", kopf()).status, 404);
  // Deeper than anybody's stack.
  EXPECT_EQ(senden(std::string(1 << 20, '['), kopf()).status, 200);
  EXPECT_EQ(senden(std::string(1 << 19, '[') + std::string(1 << 19, ']'), kopf()).status, 200);
}

TEST_F(Mcp, KeepsASessionByItsRules) {
  const std::string sitzung = eroeffnen("2099-01-01");
  const auto sagen = [&](const std::string& rest, const std::string& version = "2025-11-25") {
    const Antwort antwort = senden(R"({"jsonrpc":"2.0",)" + rest + "}", kopf(sitzung, version));
    return antwort.status == 200 ? antwort.body : std::to_string(antwort.status);
  };
  EXPECT_EQ(sagen(R"("id":1,"method":"ping")"), R"({"id":1,"jsonrpc":"2.0","result":{}})");
  EXPECT_EQ(sagen(R"("id":2,"method":"ping")", ""), "400") << "this version's agents have to name it";
  EXPECT_THAT(sagen(R"("id":3,"method":"tools/list")"), HasSubstr("noch nicht bereit"));
  EXPECT_EQ(sagen(R"("method":"notifications/initialized")"), "202");
  EXPECT_THAT(sagen(R"("id":4,"method":"tools/list")"), HasSubstr(R"({"tools":[{"name":"echo"})"));
  EXPECT_THAT(sagen(R"("id":5,"method":"tools/list","params":{"cursor":null})"), HasSubstr("keinen Cursor"));
  EXPECT_THAT(sagen(R"("id":4,"method":"ping")"), HasSubstr("Neue Request-ID"));
  EXPECT_THAT(sagen(R"("id":"4","method":"ping")"), HasSubstr("result")) << "a text is another id";
  EXPECT_THAT(sagen(R"("id":6,"method":"resources/list")"), HasSubstr("-32601"));

  EXPECT_EQ(rufen(sitzung, "7", "echo", R"({"b":1,"a":"ä"})"),
            R"({"id":7,"jsonrpc":"2.0","result":{"content":[{"text":"{\"a\":\"ä\",\"b\":1}","type":"text"}],)"
            R"("isError":false}})");
  EXPECT_THAT(rufen(sitzung, "8", "echo", R"({"fehler":"Nein."})"),
              HasSubstr(R"("Nein.","type":"text"}],"isError":true)"));
  EXPECT_THAT(rufen(sitzung, "9", "Echo"), HasSubstr("nicht freigegeben"));

  jetzt += std::chrono::minutes(29);
  EXPECT_THAT(sagen(R"("id":10,"method":"ping")"), HasSubstr("result"));
  jetzt += std::chrono::minutes(30);
  EXPECT_EQ(sagen(R"("id":11,"method":"ping")"), "404");
  for (int i = 0; i < 16; ++i) EXPECT_NE(eroeffnen(), "");
  EXPECT_EQ(eroeffnen(), "") << "sixteen are enough";
}

TEST_F(Mcp, AgentsThatEndedWithoutAWordKeepNobodyOut) {
  const std::string wartende = bereit();
  std::jthread ruf([&] { rufen(wartende, "1", "warten"); });
  ASSERT_TRUE(bald([&] { return backend->wartende == 1; }));
  jetzt += std::chrono::seconds(1);
  const std::string aelteste = bereit();
  jetzt += std::chrono::seconds(1);
  for (int i = 0; i < 14; ++i) EXPECT_NE(eroeffnen(), "");
  jetzt += std::chrono::seconds(58);
  EXPECT_EQ(eroeffnen(), "") << "they may be at work";
  jetzt += std::chrono::seconds(1);
  EXPECT_NE(eroeffnen(), "");
  EXPECT_EQ(eroeffnen(), "") << "only one of them was quiet for a minute";
  EXPECT_EQ(senden("", kopf(aelteste), "DELETE").status, 404);
  EXPECT_EQ(backend->gestoppte, 0);
  EXPECT_EQ(senden("", kopf(wartende), "DELETE").status, 204);
}

TEST_F(Mcp, StopsCallsThatNobodyWaitsFor) {
  const std::string sitzung = bereit(), andere = bereit();
  int gerufen = 0;
  const auto beenden = [&](const std::string& wo, auto tun) {
    std::string antwort;
    std::jthread agent([&] { antwort = rufen(wo, "5", "warten"); });
    EXPECT_TRUE(bald([&] { return backend->wartende == gerufen + 1; }));
    ++gerufen;
    tun();
    agent.join();
    EXPECT_TRUE(bald([&] { return backend->gestoppte == gerufen; }));
    return antwort;
  };
  EXPECT_THAT(
      beenden(sitzung,
              [&] {
                senden(R"({"jsonrpc":"2.0","method":"notifications/cancelled","params":{"requestId":"5"}})",
                       kopf(sitzung));
                EXPECT_EQ(backend->gestoppte, 0);
                senden(R"({"jsonrpc":"2.0","method":"notifications/cancelled","params":{"requestId":5}})",
                       kopf(sitzung));
              }),
      HasSubstr("Aufruf abgebrochen."));
  EXPECT_THAT(beenden(andere, [&] { EXPECT_EQ(senden("", kopf(andere), "DELETE").status, 204); }),
              HasSubstr("Aufruf abgebrochen."));
  EXPECT_THAT(beenden(bereit(), [&] { server.reset(); }), HasSubstr("Aufruf abgebrochen."));

  starten(std::chrono::seconds(1));
  EXPECT_THAT(beenden(bereit(), [] {}), HasSubstr("Zeitüberschreitung"));

  // An agent that dies hangs up.
  starten();
  std::stop_source tot;
  const std::string letzte = bereit();
  std::jthread agent([&] {
    (void)http.send({.method = "POST",
                     .url = "http://127.0.0.1:" + std::to_string(server->port()) + "/mcp",
                     .headers = kopf(letzte),
                     .body = R"({"jsonrpc":"2.0","id":1,"method":"tools/call","params":{"name":"warten"}})"},
                    tot.get_token());
  });
  EXPECT_TRUE(bald([&] { return backend->wartende == gerufen + 1; }));
  tot.request_stop();
  EXPECT_TRUE(bald([&] { return backend->gestoppte == gerufen + 1; }));
}

TEST_F(Mcp, Answers32AtOnceAndRefusesMore) {
  std::vector<std::jthread> agenten;
  std::vector<std::string> sitzungen;
  for (int i = 0; i < 4; ++i) sitzungen.push_back(bereit());
  for (int i = 0; i < 32; ++i)
    agenten.emplace_back([&, i] { rufen(sitzungen[i % 4], std::to_string(i), "warten"); });
  EXPECT_TRUE(bald([&] { return backend->wartende == 32; }));
  EXPECT_EQ(senden("{}", kopf()).status, 429);
  EXPECT_EQ(senden("", kopf(sitzungen[0]), "DELETE").status, 204) << "ending needs no place";
  for (const std::string& jede : sitzungen) senden("", kopf(jede), "DELETE");
  agenten.clear();
  EXPECT_NE(eroeffnen(), "");
}

}  // namespace
}  // namespace tamrek_mcp
