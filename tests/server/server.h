#pragma once

// The simulated servers. In a test:
//
//   server::Site site;
//   server::Mailbox& box = site.add_mailbox("anna@firma.example", "Anna Berg", "geheim");
//   box.deliver("bernd@kunde.example", "Angebot", "Anbei das Angebot.");
//   server::HttpServer ews(std::make_shared<server::EwsService>(site), /*tls=*/false);
//   // client: ews.url() + "/EWS/Exchange.asmx", user "anna@firma.example", password "geheim"
//   ews.fault({.kind = server::Fault::Kind::lose, .match = "SendItem"});   // acts, but never answers
//   ews.count("SendItem"); site.sent(); box.items("sentitems");            // what arrived
//
//   auto identity = std::make_shared<server::IdentityService>(site);
//   identity->sign_in_as("anna@firma.example");                            // no page, straight back
//   server::HttpServer login(identity, false);                             // platform: login.url()
//   server::HttpServer graph(std::make_shared<server::GraphService>(site, identity), false);
//   // client: graph.url() + "/v1.0", with a token from login or identity->issue("anna@firma.example")
//
//   server::HttpServer model(std::make_shared<server::ModelService>(), false);
//   // client: model.url() + "/v1", model "probemodell"; see modell.h for how its answers can go wrong
//
// With tls = true clients must trust ca_file(). Read and change mailboxes through Mailbox and Site; what they
// give by reference needs site.lock() while clients are active. See http.h for faults, steuerung.h for the
// same over HTTP.
#include "server/dokumentsuche.h"
#include "server/ews.h"
#include "server/graph.h"
#include "server/http.h"
#include "server/identitaet.h"
#include "server/kundenregister.h"
#include "server/modell.h"
#include "server/postfach.h"
#include "server/relais.h"
#include "server/zertifikat.h"
