#pragma once

#include <gmock/gmock.h>

#include "base/bald.h"
#include "base/testordner.h"
#include "gesamt/programm.h"
#include "server/server.h"

inline constexpr const char* anna = "anna@firma.example";

// Anna's mailbox on a simulated Exchange and a simulated Microsoft 365, and the whole program before them.
struct Gesamt : testing::Test {
  void TearDown() override;  // ends the program while its servers still answer

  // Anew on the same data. Its background tasks pause shorter by the factor `schneller`.
  void starten(int schneller = 100);
  // The same with this library loaded into it, which changes what it learns of its computer.
  void starten_mit_bibliothek(const std::string& bibliothek, int schneller = 100);

  base::Json rufen(const std::string& befehl, std::initializer_list<base::Json::Member> argumente = {});
  // The text of its error.
  std::string klage(const std::string& befehl, std::initializer_list<base::Json::Member> argumente = {});

  // An order whose answer gets lost, and the server with it: whether it was done, nobody learns.
  void unbeantwortet(server::HttpServer& dienst, const std::string& anfrage, const std::string& befehl,
                     const base::Json& argumente, server::Fault::Kind art = server::Fault::Kind::lose);

  Programm::Antwort exchange(const std::string& kennwort = "geheim", const std::string& adresse = anna);
  Programm::Antwort microsoft(const base::Json& adresse = anna, int aufbewahrung_tage = 0);
  // Opens the next address that the program gave to the browser, and follows it to its end.
  std::string im_browser();

  base::Json nachricht(const std::string& betreff);  // the listed one, null when there is none
  std::vector<std::string> versandt();               // the subjects of what has gone out

  const Testordner eigener;
  const std::filesystem::path& daten = eigener.pfad;
  server::Site site;
  server::Mailbox& box = site.add_mailbox(anna, "Anna Berg");
  std::shared_ptr<server::IdentityService> identitaet = std::make_shared<server::IdentityService>(site);
  std::shared_ptr<server::EwsService> ewsdienst = std::make_shared<server::EwsService>(site);
  std::shared_ptr<server::GraphService> graphdienst =
      std::make_shared<server::GraphService>(site, identitaet);
  server::HttpServer ews{ewsdienst, /*tls=*/true};
  server::HttpServer login{identitaet, /*tls=*/false};
  server::HttpServer graph{graphdienst, /*tls=*/true};
  std::unique_ptr<Programm> programm;

private:
  const std::string& ca_ = server::ca_file();  // made here, whatever TMPDIR a test gives the program
  int besucht_ = 0;
};
