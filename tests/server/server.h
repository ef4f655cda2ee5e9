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
// With tls = true clients must trust ca_file(). Read and change mailboxes through Mailbox and Site; what they
// give by reference needs site.lock() while clients are active. See http.h for faults, steuerung.h for the
// same over HTTP.
#include "server/ews.h"
#include "server/http.h"
#include "server/postfach.h"
#include "server/zertifikat.h"
