#include "base/http.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <latch>
#include <thread>

#include "base/bald.h"
#include "base/open_files.h"
#include "base/pool.h"
#include "base/raw_server.h"
#include "base/retry_after.h"
#include "server/vanish.h"

namespace {

using namespace base::http;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Kind = Error::Kind;
using Clock = std::chrono::steady_clock;

Request get(std::string url) {
  return {.url = std::move(url)};
}

TEST(Http, SendsRequestsAsGivenAndKeepsTheConnection) {
  RawServer server([](const std::string& request, const RawServer::Connection& connection) {
    connection.send("HTTP/1.1 100 Continue\r\nX-Interim: 1\r\n\r\n");
    connection.answer("201 Created", "X-Eins: a\r\nx-zwei:  b \r\n", request);
    return true;
  });
  const Client client;
  auto posted = client.send({.method = "POST",
                             .url = server.url("/a b?q=ä"),
                             .headers = {{"Content-Type", "text/xml"}, {"X-Leer", ""}},
                             .body = std::string("x\0y", 3),
                             .login = {{"Aladdin", "open sesame"}}});
  ASSERT_TRUE(posted) << posted.error().text;
  EXPECT_EQ(posted->status, 201);
  EXPECT_EQ(posted->header("X-ZWEI"), "b");
  EXPECT_FALSE(posted->header("X-Interim"));
  EXPECT_THAT(posted->body, AllOf(StartsWith("POST /a%20b?q=%c3%a4 HTTP/1.1\r\n"), HasSubstr("X-Leer:\r\n"),
                                  HasSubstr("Authorization: Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ==\r\n"),
                                  HasSubstr("User-Agent: QXV Vemra/"), Not(HasSubstr("Expect")),
                                  testing::EndsWith(std::string("\r\n\r\nx\0y", 7))));

  auto empty = client.send({.method = "POST", .url = server.url()});
  EXPECT_THAT(empty->body, AllOf(HasSubstr("Content-Length: 0\r\n"), Not(HasSubstr("Content-Type"))));
  EXPECT_THAT(client.send({.method = "DELETE", .url = server.url()})->body, StartsWith("DELETE / "));
  EXPECT_EQ(server.connections(), 1);
}

TEST(Http, RefusesAddressesAndHeadersThatAreNoneOfOurs) {
  const Client client;
  for (const char* url :
       {"", "file:///etc/passwd", "ftp://127.0.0.1/", "127.0.0.1", "http://", "http://a b/"})
    EXPECT_EQ(client.send(get(url)).error().kind, Kind::url) << url;
  Request split = get("http://127.0.0.1:1/");
  split.headers = {{"X", "a\r\nY: b"}};
  EXPECT_EQ(client.send(split).error().kind, Kind::url);
}

TEST(Http, TellsFailuresApartWithoutTellingSecrets) {
  RawServer server([](const std::string& request, const RawServer::Connection& connection) {
    if (request.starts_with("GET /cut"))
      connection.send("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf");
    if (request.starts_with("GET /chunk"))
      connection.send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nhalf\r\n");
    if (request.starts_with("GET /large")) connection.answer("200 OK", "", std::string(5000, 'x'));
    if (request.starts_with("GET /endless"))
      connection.send("HTTP/1.1 200 OK\r\n\r\n" + std::string(5000, 'x'));
    if (request.starts_with("GET /noise")) connection.send("\x16\x03\x01 nonsense\r\n\r\n");
    return false;
  });
  const std::string there = "http://geheim:geheim@127.0.0.1:" + std::to_string(server.port());
  // Takes connections and never says a word in them.
  const int mute = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t length = sizeof address;
  ASSERT_EQ(bind(mute, reinterpret_cast<sockaddr*>(&address), length), 0);
  ASSERT_EQ(listen(mute, 8), 0);
  ASSERT_EQ(getsockname(mute, reinterpret_cast<sockaddr*>(&address), &length), 0);
  const std::pair<std::string, Kind> cases[] = {
      {"https://geheim@127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/?geheim", Kind::connect},
      {there + "/cut?geheim", Kind::network},
      {there + "/chunk?geheim", Kind::network},
      {there + "/large?geheim", Kind::too_large},
      {there + "/endless?geheim", Kind::too_large},
      {there + "/noise?geheim", Kind::network},
      {there + "/nothing?geheim", Kind::network},
      {"https://geheim:geheim@127.0.0.1:" + std::to_string(server.port()) + "/?geheim", Kind::connect},
      {"http://geheim@127.0.0.1:1/?geheim", Kind::connect},
      {"http://geheim@nirgends.invalid/?geheim", Kind::resolve},
  };
  const Client client;
  for (const auto& [url, kind] : cases) {
    Request request = get(url);
    request.limits.max_body = 4999;
    if (url.starts_with("https:")) request.limits.connect = 2s;
    const auto response = client.send(request);
    ASSERT_FALSE(response) << url;
    EXPECT_EQ(response.error().kind, kind) << url << ": " << response.error().text;
    EXPECT_THAT(response.error().text, AllOf(Not(testing::IsEmpty()), Not(HasSubstr("geheim"))));
  }
  close(mute);
}

TEST(Http, AProxyThatWantsASignInHasPassedNothingOn) {
  RawServer proxy([](const std::string&, const RawServer::Connection& connection) {
    connection.answer("407 Proxy Authentication Required", "Proxy-Authenticate: Basic\r\n", "<html>");
    return false;
  });
  setenv("https_proxy", proxy.url().c_str(), 1);
  const auto answer = Client().send({.method = "POST", .url = "https://firma.example/", .body = "x"});
  unsetenv("https_proxy");
  ASSERT_FALSE(answer);
  EXPECT_EQ(answer.error().kind, Kind::connect) << answer.error().text;
  EXPECT_EQ(proxy.connections(), 1);
}

TEST(Http, LimitsCountWhatTheyAreFor) {
  RawServer server([](const std::string& request, const RawServer::Connection& connection) {
    if (request.starts_with("GET /silent")) return !connection.wait_closed();
    const bool away = request.starts_with("GET /away");
    std::this_thread::sleep_for(300ms);
    connection.send(away ? "HTTP/1.1 302 Found\r\nLocation: /slow\r\n" : "HTTP/1.1 200 OK\r\n");
    connection.send("Content-Length: 12\r\n\r\n");
    for (int i = 0; i < 12; ++i) {
      std::this_thread::sleep_for(300ms);
      connection.send("x");
    }
    return true;
  });
  const Client client;
  Request slow = get(server.url("/slow"));
  slow.limits.idle = 3s;  // shorter than the whole answer, longer than each pause
  EXPECT_EQ(client.send(slow)->body.size(), 12u);
  Request away = slow;
  away.url = server.url("/away");
  away.max_redirects = 1;
  EXPECT_TRUE(client.send(away));

  slow.limits.total = 100ms;
  auto late = client.send(slow);
  ASSERT_FALSE(late);
  EXPECT_EQ(late.error().kind, Kind::timeout);
  EXPECT_EQ(late.error().elapsed, 100ms);

  Request silent = get(server.url("/silent"));
  silent.limits.idle = 50ms;
  EXPECT_EQ(client.send(silent).error().elapsed, 50ms);
}

TEST(Http, AnotherThreadEndsACallAtOnce) {
  std::atomic<int> arrived = 0;
  RawServer server([&](const std::string&, const RawServer::Connection& connection) {
    ++arrived;
    return !connection.wait_closed();
  });
  const Client client;
  const auto fastest = kuerzeste(100ms, [&, i = 0]() mutable {
    ++i;
    std::stop_source stop;
    Clock::time_point asked;
    std::jthread other([&] {
      while (arrived < i) std::this_thread::sleep_for(1ms);
      asked = Clock::now();
      stop.request_stop();
    });
    const auto response = client.send(get(server.url()), stop.get_token());
    const auto ended = Clock::now();
    other.join();
    EXPECT_TRUE(!response && response.error().kind == Kind::cancelled);
    EXPECT_EQ(client.send(get(server.url()), stop.get_token()).error().kind, Kind::cancelled);
    return ended - asked;
  });
  EXPECT_LT(fastest, 100ms);
}

TEST(Http, RedirectsGiveStrangersNothing) {
  std::string seen;
  RawServer stranger([&](const std::string& request, const RawServer::Connection& connection) {
    seen = request;
    connection.answer("200 OK", "", "fremd");
    return true;
  });
  RawServer server([&](const std::string& request, const RawServer::Connection& connection) {
    if (request.contains(" /away"))
      connection.answer("302 Found", "Location: " + stranger.url("/x") + "\r\n", "");
    else if (request.contains(" /keep"))
      connection.answer("307 Moved", "Location: " + stranger.url("/x") + "\r\n", "");
    else if (request.contains(" /loop"))
      connection.answer("301 Moved", "Location: loop\r\n", "");
    else if (request.contains(" /near"))
      connection.answer("307 Moved", "Location: ../here?z#f\r\n", "weg");
    else if (request.contains(" /file"))
      connection.answer("302 Found", "Location: file:///etc/passwd\r\n", "");
    else
      connection.answer("200 OK", "", request);
    return true;
  });
  const Client client;
  const auto send = [&](std::string path) {
    return client.send({.method = "POST",
                        .url = server.url(path),
                        .headers = {{"Authorization", "geheim"},
                                    {"Cookie", "geheim"},
                                    {"X-Api-Key", "geheim"},
                                    {"Accept", "a/b"}},
                        .body = "geheim",
                        .max_redirects = 5});
  };
  EXPECT_EQ(send("/away")->body, "fremd");
  EXPECT_THAT(seen, AllOf(StartsWith("GET /x "), HasSubstr("Accept: a/b"), Not(HasSubstr("geheim"))));
  seen.clear();
  EXPECT_EQ(send("/keep").error().kind, Kind::redirects);
  EXPECT_EQ(seen, "");

  auto near = send("/near/far");
  EXPECT_THAT(near->body, AllOf(StartsWith("POST /here?z "), HasSubstr("Cookie: geheim"),
                                testing::EndsWith("\r\n\r\ngeheim")));
  EXPECT_EQ(near->url, server.url("/here?z#f"));
  EXPECT_EQ(send("/loop").error().kind, Kind::redirects);
  EXPECT_EQ(send("/file").error().kind, Kind::redirects);
  EXPECT_EQ(client.send(get(server.url("/away")))->status, 302);  // none asked for
}

TEST(Http, ADeadConnectionNeverSendsTwice) {
  std::atomic<int> requests = 0;
  RawServer server([&](const std::string&, const RawServer::Connection& connection) {
    if (++requests % 2 == 0) return false;  // read, perhaps acted on, not answered
    connection.answer("200 OK", "", "");
    return true;
  });
  const Client client;
  const auto send = [&](std::string method, bool repeatable) {
    requests = 0;
    EXPECT_TRUE(client.send({.method = method, .url = server.url(), .repeatable = repeatable}));
    return client.send({.method = method, .url = server.url(), .repeatable = repeatable}).has_value();
  };
  EXPECT_FALSE(send("POST", false));
  EXPECT_EQ(requests, 2);
  EXPECT_TRUE(send("POST", true));
  EXPECT_EQ(requests, 3);
  EXPECT_TRUE(send("GET", false));
  EXPECT_EQ(requests, 3);
}

TEST(Http, StreamsGoodAnswersAndKeepsBadOnes) {
  RawServer server([](const std::string& request, const RawServer::Connection& connection) {
    if (request.contains("/bad")) {
      connection.answer("429 Too Many", "", "warum");
      return true;
    }
    connection.send("HTTP/1.1 200 OK\r\n\r\nerste");
    return !connection.wait_closed();  // endless: only the client can end it
  });
  const Client client;
  std::string log;
  Request request = get(server.url());
  request.on_headers = [&](int status, const Headers&) { log += std::to_string(status) + " "; };
  request.on_data = [&](std::string_view piece) {
    log += piece;
    return false;
  };
  EXPECT_TRUE(client.send(request));
  EXPECT_EQ(log, "200 erste");
  request.url = server.url("/bad");
  EXPECT_EQ(client.send(request)->body, "warum");
  EXPECT_EQ(log, "200 erste429 ");
  request.on_headers = [](int, const Headers&) { throw std::runtime_error("defect"); };
  EXPECT_THROW((void)client.send(request), std::runtime_error);
}

TEST(Http, UnpacksCompressedAnswers) {
  RawServer server([](const std::string& request, const RawServer::Connection& connection) {
    static constexpr char packed[] =
        "\x1f\x8b\x08\x00\x00\x00\x00\x00\x02\xff\x4b\x4c\x4a\x06\x00\xc2\x41\x24\x35\x03\x00\x00\x00";
    const bool asked = request.contains("Accept-Encoding: ") && request.contains("gzip");
    connection.answer("200 OK", asked ? "Content-Encoding: gzip\r\n" : "", std::string_view(packed, 23));
    return true;
  });
  const auto response = Client().send(get(server.url()));
  ASSERT_TRUE(response) << response.error().text;
  EXPECT_EQ(response->body, "abc");
  EXPECT_FALSE(response->header("Content-Length"));
}

TEST(Http, AThousandCallsAtOnce) {
  base::allow_many_open_files();
  constexpr int kCalls = 1000;
  std::latch all(kCalls);
  RawServer server([&](const std::string& request, const RawServer::Connection& connection) {
    // Answers only when all have arrived: nobody may wait for another one's answer.
    all.arrive_and_wait();
    connection.answer("200 OK", "", request.substr(0, request.find(" HTTP")));
    return true;
  });
  const Client client;
  std::vector<std::future<std::string>> answers;
  base::Pool pool(kCalls);
  for (int i = 0; i < kCalls; ++i)
    answers.push_back(pool.run([&, i] {
      auto response = client.send(get(server.url("/" + std::to_string(i))));
      return response ? response->body : response.error().text;
    }));
  for (int i = 0; i < kCalls; ++i) ASSERT_EQ(answers[i].get(), "GET /" + std::to_string(i));
}

// A pulled cable, a computer that slept, another VPN: the connection is dead, and nobody says so.
TEST(Http, ASilentlyDeadConnectionIsNoticedWithinSeconds) {
  if (!server::can_vanish()) GTEST_SKIP() << "Here only root may make connections die.";
  struct Case {
    const char* method;
    const char* when;  // the connection dies
    bool answered;
    std::chrono::seconds within;
  };
  constexpr Case cases[] = {
      {"GET", "before", true, 5s},
      {"GET", "waiting", true, 15s},
      {"GET", "amid", true, 15s},
      {"POST", "before", false, 15s},
      {"POST", "waiting", false, 15s},
      {"POST", "amid", false, 15s},
      // Nobody can have read what would be sent now, so it goes out on another connection.
      {"POST", "long before", true, 5s},
  };
  const auto run = [](const Case& one) {
    const std::string when = one.when;
    std::atomic<int> received = 0;
    const bool early = when.ends_with("before");
    std::atomic<bool> dead = !early;
    RawServer server([&](const std::string& request, const RawServer::Connection& connection) {
      if (request.starts_with("GET /first")) {
        connection.answer("200 OK", "", "");
        if (early) connection.vanish();
        dead = true;
        return true;
      }
      if (received++ == 0 && !early) {
        if (when == "amid") connection.send("HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nha");
        connection.vanish();
        return true;
      }
      connection.answer("200 OK", "", "half");
      return true;
    });
    const Client client;
    EXPECT_TRUE(client.send(get(server.url("/first"))));
    while (!dead) std::this_thread::yield();
    if (when == "long before") std::this_thread::sleep_for(1100ms);
    const auto begin = Clock::now();
    const auto response = client.send({.method = one.method, .url = server.url("/second")});
    EXPECT_LT(Clock::now() - begin, one.within) << one.method << " " << when;
    EXPECT_EQ(response ? response->body : "", one.answered ? "half" : "") << one.method << " " << when;
    // What may have been carried out never goes out again.
    EXPECT_EQ(received, early ? one.answered : 1 + one.answered) << one.method << " " << when;
  };
  std::vector<std::jthread> all;
  for (const Case& one : cases) all.emplace_back(run, one);
}

TEST(Http, WithoutFileHandlesACallFailsAtOnceAndSaysSo) {
  const Client client;
  rlimit usual{};
  getrlimit(RLIMIT_NOFILE, &usual);
  const int next = dup(0);
  close(next);
  for (int left = 0; left < 8; ++left) {  // then another part of the call goes without
    const rlimit few{static_cast<rlim_t>(next + left), usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    const auto response = client.send(get("https://localhost:1/"));
    setrlimit(RLIMIT_NOFILE, &usual);
    ASSERT_FALSE(response);
    EXPECT_EQ(response.error().kind, Kind::files) << left << ": " << response.error().text;
  }
}

TEST(Http, TheTimeToWaitIsANumberOrADate) {
  constexpr int64_t now = 1'798'365'600'500;  // Sun, 27 Dec 2026 10:00:00.5 GMT
  const std::pair<const char*, std::optional<uint32_t>> cases[] = {
      {" 2 ", 2},
      {"Sun, 27 Dec 2026 10:00:30 GMT", 30},
      {"Sunday, 27-Dec-26 10:02:00 GMT", 120},
      {"Sun, 27 Dec 2026 09:00:00 GMT", 0},
      {"Thu, 27 Dec 2096 10:00:00 GMT", 3600},
      {"4000000000", 3600},
      {"soon", std::nullopt},
      {"", std::nullopt},
  };
  for (const auto& [value, expected] : cases) EXPECT_EQ(retry_after(value, now), expected) << value;
  // The server's own clock counts, not this computer's.
  EXPECT_EQ(retry_after({.headers = {{"Date", "Sat, 01 Jan 2000 00:00:00 GMT"},
                                     {"Retry-After", "Sat, 01 Jan 2000 00:00:07 GMT"}},
                         .body = {},
                         .url = {}}),
            7);
}

TEST(Url, TakesAddressesApart) {
  const auto url = parse_url("HTTPS://Us%40er:p%3Aw@Mail.Example.ORG/EWS/a%20b?x=1&y#frag");
  ASSERT_TRUE(url);
  EXPECT_EQ(url->scheme, "https");
  EXPECT_EQ(url->user, "Us@er");
  EXPECT_EQ(url->password, "p:w");
  EXPECT_EQ(url->host, "mail.example.org");
  EXPECT_EQ(url->port, 443);
  EXPECT_EQ(url->path, "/EWS/a%20b");
  EXPECT_EQ(url->query, "x=1&y");
  EXPECT_EQ(url->fragment, "frag");
  EXPECT_EQ(url->origin(), "https://mail.example.org");
  EXPECT_EQ(parse_url("http://[::1]:443")->origin(), "http://[::1]:443");
  for (const char* bad : {"", "mail.example.org", "/path", "http://a:99999/", "http://a b/"})
    EXPECT_FALSE(parse_url(bad)) << bad;
}

}  // namespace
