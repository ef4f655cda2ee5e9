// One walk through all servers over real connections. What they answer in detail the clients' tests show.
#include <curl/curl.h>
#include <gmock/gmock.h>

#include "server/server.h"
#include "server/text.h"

namespace {

using testing::HasSubstr;

struct Result {
  CURLcode code;
  long status = 0;
  std::string body;
};

Result post(const std::string& url, const std::string& body, const std::string& type,
            const std::string& authorization) {
  Result result{};
  CURL* curl = curl_easy_init();
  curl_slist* headers = curl_slist_append(nullptr, ("Content-Type: " + type).c_str());
  headers = curl_slist_append(headers, ("Authorization: " + authorization).c_str());
  curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
  curl_easy_setopt(curl, CURLOPT_CAINFO, server::ca_file().c_str());
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers);
  if (!body.empty()) curl_easy_setopt(curl, CURLOPT_POSTFIELDS, body.c_str());
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, &result.body);
  curl_easy_setopt(
      curl, CURLOPT_WRITEFUNCTION, +[](char* data, size_t size, size_t count, void* into) {
        static_cast<std::string*>(into)->append(data, size * count);
        return size * count;
      });
  result.code = curl_easy_perform(curl);
  curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &result.status);
  curl_slist_free_all(headers);
  curl_easy_cleanup(curl);
  return result;
}

TEST(Server, MailSentThroughExchangeArrivesAndShowsInGraph) {
  server::Site site;
  site.add_mailbox("anna@firma.example", "Anna Berg");
  server::Mailbox& bernd = site.add_mailbox("bernd@firma.example", "Bernd Jäger");
  server::HttpServer ews(std::make_shared<server::EwsService>(site), true);
  const auto soap = [&](const std::string& operation) {
    return post(ews.url() + "/EWS/Exchange.asmx",
                "<soap:Envelope xmlns:soap=\"http://schemas.xmlsoap.org/soap/envelope/\" "
                "xmlns:m=\"http://schemas.microsoft.com/exchange/services/2006/messages\" "
                "xmlns:t=\"http://schemas.microsoft.com/exchange/services/2006/types\"><soap:Header>"
                "<t:RequestServerVersion Version=\"Exchange2010_SP2\"/></soap:Header><soap:Body>" +
                    operation + "</soap:Body></soap:Envelope>",
                "text/xml", "Basic " + server::base64("anna@firma.example:geheim"));
  };
  const std::string recipient =
      "<t:ToRecipients><t:Mailbox><t:EmailAddress>bernd@firma.example</t:EmailAddress></t:Mailbox></"
      "t:ToRecipients>";
  const std::string send =
      "<m:CreateItem "
      "MessageDisposition=\"SendAndSaveCopy\"><m:Items><t:Message><t:Subject>Grüße</t:Subject>" +
      recipient + "</t:Message></m:Items></m:CreateItem>";

  // An answer that is lost after the server has acted.
  ews.fault({.kind = server::Fault::Kind::lose, .match = "CreateItem"});
  EXPECT_EQ(soap(send).code, CURLE_GOT_NOTHING);
  EXPECT_EQ(bernd.count("inbox"), 1);
  EXPECT_THAT(soap(send).body, HasSubstr("NoError"));
  EXPECT_EQ(site.sent().size(), 2);

  // What the schema does not allow is refused whole: the recipients stand before the subject.
  const Result refused = soap("<m:CreateItem MessageDisposition=\"SaveOnly\"><m:Items><t:Message>" +
                              recipient + "<t:Subject>x</t:Subject></t:Message></m:Items></m:CreateItem>");
  EXPECT_EQ(refused.status, 500);
  EXPECT_THAT(refused.body, HasSubstr("ErrorSchemaValidation"));

  auto identity = std::make_shared<server::IdentityService>(site);
  server::HttpServer graph(std::make_shared<server::GraphService>(site, identity), true);
  const Result inbox = post(graph.url() + "/v1.0/me/mailFolders/inbox/messages?$select=subject", "",
                            "text/plain", "Bearer " + identity->issue("bernd@firma.example"));
  EXPECT_EQ(inbox.status, 200);
  EXPECT_THAT(inbox.body, HasSubstr("Grüße"));
}

TEST(Server, TheModelReadsANewsletterWithoutAFullStop) {
  server::HttpServer model(std::make_shared<server::ModelService>(), false);
  std::string rows;
  for (int i = 0; i < 1500; ++i) rows += "Sommerkleid jetzt nur 49,90 EUR\\n";
  const Result answer =
      post(model.url() + "/v1/chat/completions",
           R"({"model":"m","messages":[{"role":"user","content":"Betreff: Angebote\n\n)" + rows +
               R"("}],"response_format":{"json_schema":{"schema":{"properties":{"tasks":{}}}}}})",
           "application/json", "");
  EXPECT_THAT(answer.body, HasSubstr("tasks"));
}

}  // namespace
