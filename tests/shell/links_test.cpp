#include <gtest/gtest.h>

#include <future>

#include "ohne_fenster.h"
#include "shell/rahmen/verteiler.h"

namespace tamrek {
namespace {

// Links come from mails, so they are what strangers wrote.
TEST(Links, OnlyHarmlessKindsReachTheSystem) {
  OhneFenster plattform;
  base::Pool pool;
  Verteiler verteiler(nullptr, plattform, pool);
  const auto geoeffnet = [&](const std::string& url) {
    std::promise<bool> antwort;
    verteiler.rufen("link_oeffnen", base::Json::object({{"url", url}}).write(), "main",
                    [&](const Befehlsantwort& a) { antwort.set_value(a.gelungen); });
    return antwort.get_future().get();
  };
  for (const char* gut : {"https://a.example/x y", " HTTPS://A.example ", "http://a", "mailto:a@b", "tel:1"})
    EXPECT_TRUE(geoeffnet(gut)) << gut;
  for (const char* schlecht : {"", "tel:", "https://", "ftp://a", "file:///etc/passwd", "javascript:alert(1)",
                               "/bin/sh", "-x", "https://a/\nb", "https://a/'b", "https://a/\"b",
                               "https://a/\xc2\x85"
                               "b"})
    EXPECT_FALSE(geoeffnet(schlecht)) << schlecht;
}

}  // namespace
}  // namespace tamrek
