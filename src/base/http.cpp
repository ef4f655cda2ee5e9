#include "base/http.h"

#include <curl/curl.h>
#include <fcntl.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <exception>
#include <mutex>

#include "base/bytes.h"
#include "base/http_line.h"
#include "base/http_trust.h"
#include "base/result.h"
#include "base/shutdown.h"
#include "base/unicode.h"

namespace base::http {
namespace {

using std::chrono::milliseconds;
using Instant = std::chrono::steady_clock::time_point;

// As many connections stay open for later calls; what goes beyond is closed after use.
constexpr size_t kKept = 64;

// So long nobody may have confirmed what was sent. Sending again is harmless for some requests, and then a
// kept connection gets less patience.
constexpr milliseconds kUnheard{10'000}, kUnheardOnKept{3'000};
// After so long a silence the system asks whether the other side is still there, when an answer is due.
// A stream of news is silent for hours.
constexpr std::chrono::seconds kAsk{5}, kAskStream{15};

// Whether there are fewer file handles left than a call needs: for its line, looking up the name, the socket
// and the certificates.
bool out_of_files() {
  std::array<int, 8> handles;
  std::ranges::generate(handles, [] { return ::open("/dev/null", O_RDONLY | O_CLOEXEC); });
  const bool out = std::ranges::find(handles, -1) != handles.end();
  for (const int handle : handles)
    if (handle >= 0) ::close(handle);
  return out;
}

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> names) {
  return std::ranges::any_of(names, [&](auto name) { return equal_ignoring_ascii_case(text, name); });
}

bool is_redirect(int status) {
  return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

std::optional<std::string_view> find_header(const Headers& headers, std::string_view name) {
  for (const auto& [each, value] : headers)
    if (equal_ignoring_ascii_case(each, name)) return value;
  return std::nullopt;
}

// Such a request may be sent again when it is unknown what became of it.
bool changes_nothing(const Request& request) {
  return request.repeatable || is_one_of(request.method, {"GET", "HEAD", "OPTIONS"});
}

bool is_token(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return c > ' ' && c < 0x7f && c != ':'; });
}

// A line break in a value would start a header of its own.
bool is_sendable(const Request& request) {
  return is_token(request.method) && std::ranges::all_of(request.headers, [](const auto& header) {
           return is_token(header.first) &&
                  header.second.find_first_of(std::string_view("\r\n\0", 3)) == std::string::npos;
         });
}

Error::Kind kind_of(CURLcode code) {
  switch (code) {
    case CURLE_URL_MALFORMAT:
      return Error::Kind::url;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
      return Error::Kind::resolve;
    case CURLE_COULDNT_CONNECT:
    case CURLE_SSL_CONNECT_ERROR:   // broke off before there was a certificate to judge
    case CURLE_OPERATION_TIMEDOUT:  // has a limit for this only
      return Error::Kind::connect;
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_CERTPROBLEM:
    case CURLE_SSL_CIPHER:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_SSL_ISSUER_ERROR:
    case CURLE_SSL_INVALIDCERTSTATUS:
      return Error::Kind::tls;
    case CURLE_FILESIZE_EXCEEDED:
      return Error::Kind::too_large;
    default:
      return Error::Kind::network;
  }
}

Error no_files() {
  return {Error::Kind::files, "too many files are open"};
}

CURLcode take_certificates(CURL*, void* ssl_context, void* files) {
  const Certificates all = trusted(*static_cast<const std::vector<std::string>*>(files));
  if (!all) return CURLE_SSL_CACERT_BADFILE;
  SSL_CTX_set1_cert_store(static_cast<SSL_CTX*>(ssl_context), all.get());
  return CURLE_OK;
}

// One request and its answer, without following a redirect.
class Exchange {
public:
  Exchange(const Options& options, Line& line, const Request& request, Instant begin, milliseconds unheard)
      : options_(options), line_(line), request_(request), begin_(begin), unheard_(unheard) {}
  Exchange(const Exchange&) = delete;
  Exchange& operator=(const Exchange&) = delete;
  ~Exchange() {
    curl_multi_remove_handle(line_.multi, line_.easy);
    curl_slist_free_all(headers_);
    line_.end();
  }

  base::Result<Response, Error> run(CURLU* url, bool loopback, bool may_redirect,
                                    const std::stop_token& stop) {
    may_redirect_ = may_redirect;
    prepare(url, loopback);
    // The callback outlives nothing it uses: it is gone before the line serves anybody else.
    const std::stop_callback wake(stop, [multi = line_.multi] { curl_multi_wakeup(multi); });
    curl_multi_add_handle(line_.multi, line_.easy);
    for (;;) {
      if (stop.stop_requested()) return std::unexpected(Error{Error::Kind::cancelled, "cancelled"});
      int running = 0;
      const CURLMcode code = curl_multi_perform(line_.multi, &running);
      if (thrown_) std::rethrow_exception(thrown_);
      if (code != CURLM_OK) return std::unexpected(Error{Error::Kind::network, curl_multi_strerror(code)});
      int left = 0;
      while (const CURLMsg* message = curl_multi_info_read(line_.multi, &left))
        if (message->msg == CURLMSG_DONE) {
          out_of_date_ = certificate_out_of_date(message->data.result);
          return result(message->data.result);
        }
      const auto wait = time_left();
      if (!wait) return std::unexpected(wait.error());
      curl_multi_poll(line_.multi, nullptr, 0, static_cast<int>(wait->count()), nullptr);
    }
  }

  // The connection died without a word, before anybody got a piece of the answer.
  bool broken() const { return broken_ && !handed_on_; }

  // By this computer's clock; none when no certificate was judged.
  std::optional<bool> out_of_date() const { return out_of_date_; }

private:
  template <class T>
  void set(CURLoption option, T value) {
    curl_easy_setopt(line_.easy, option, value);
  }

  void prepare(CURLU* url, bool loopback) {
    curl_easy_reset(line_.easy);
    line_.begin(request_.on_data ? kAskStream : kAsk);
    set(CURLOPT_CURLU, url);
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    // One exchange a connection: nothing to gain from HTTP/2.
    set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // a cancelled call does not wait for the name server
    set(CURLOPT_ERRORBUFFER, error_text_.data());
    set(CURLOPT_USERAGENT, options_.user_agent.c_str());
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request_.limits.connect.count()));
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    if (loopback) set(CURLOPT_PROXY, "");  // whatever the environment says
    // The library would read all certificates for each new connection.
    set<const char*>(CURLOPT_CAINFO, nullptr);
    set<const char*>(CURLOPT_CAPATH, nullptr);
    set(CURLOPT_SSL_CTX_FUNCTION, take_certificates);
    set(CURLOPT_SSL_CTX_DATA, &options_.ca_files);
    set(CURLOPT_WRITEFUNCTION, &Exchange::on_body);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_HEADERFUNCTION, &Exchange::on_header);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_PREREQFUNCTION, &Exchange::before_sending);
    set(CURLOPT_PREREQDATA, this);
    prepare_method();
    prepare_headers();
  }

  void prepare_method() {
    if (request_.method == "HEAD") {
      set(CURLOPT_NOBODY, 1L);
      return;
    }
    if (!request_.body.empty() || is_one_of(request_.method, {"POST", "PUT", "PATCH"})) {
      set(CURLOPT_POST, 1L);
      set(CURLOPT_POSTFIELDS, request_.body.data());
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body.size()));
    }
    set(CURLOPT_CUSTOMREQUEST, request_.method.c_str());
  }

  void prepare_headers() {
    const auto add = [this](const std::string& line) {
      headers_ = curl_slist_append(headers_, line.c_str());
    };
    for (const auto& [name, value] : request_.headers) add(value.empty() ? name + ";" : name + ": " + value);
    // "Name:" keeps the library from adding its own.
    add("Expect:");
    if (!find_header(request_.headers, "Content-Type")) add("Content-Type:");
    if (request_.login) prepare_login(*request_.login, add);
    set(CURLOPT_HTTPHEADER, headers_);
    if (!find_header(request_.headers, "Accept-Encoding") && !find_header(request_.headers, "Range")) {
      set(CURLOPT_ACCEPT_ENCODING, "");  // all that the library can undo
      decoded_ = true;
    }
  }

  void prepare_login(const std::pair<std::string, std::string>& login, const auto& add_header) {
    const auto& [user, password] = login;
    if (request_.sign_in == Request::SignIn::basic)
      return add_header("Authorization: Basic " + base64_encode(user + ":" + password));
    set(CURLOPT_HTTPAUTH, request_.sign_in == Request::SignIn::ntlm ? CURLAUTH_NTLM : CURLAUTH_NEGOTIATE);
    set(CURLOPT_USERNAME, user.c_str());
    set(CURLOPT_PASSWORD, password.c_str());
  }

  // The library sends a request again when a kept connection dies before the answer. The server may have
  // read the first one, though, and nothing may be sent or booked twice.
  static int before_sending(void* self, char*, char*, int, int) {
    auto& exchange = *static_cast<Exchange*>(self);
    // A second deletion may reach what the first one has only thrown into a bin.
    const bool repeatable = changes_nothing(exchange.request_) || exchange.request_.method == "PUT";
    // What was refused for want of a sign-in was not carried out; the next step of the sign-in follows.
    const bool refused = std::exchange(exchange.response_.status, 0) == 401;
    if (std::exchange(exchange.sent_, true) && !repeatable && !refused) {
      exchange.dead_connection_ = true;
      return CURL_PREREQFUNC_ABORT;
    }
    return CURL_PREREQFUNC_OK;
  }

  static size_t on_header(char* data, size_t, size_t size, void* self) {
    return static_cast<Exchange*>(self)->guarded(size, [&](Exchange& exchange) {
      exchange.take_header(std::string_view(data, size));
      return true;
    });
  }

  static size_t on_body(char* data, size_t, size_t size, void* self) {
    return static_cast<Exchange*>(self)->guarded(
        size, [&](Exchange& exchange) { return exchange.take_body(std::string_view(data, size)); });
  }

  // Exceptions must not pass through the C library.
  template <class F>
  size_t guarded(size_t size, F function) {
    bool go_on = false;
    try {
      go_on = function(*this);
    } catch (...) {
      thrown_ = std::current_exception();
    }
    moved(size);
    return go_on ? size : CURL_WRITEFUNC_ERROR;
  }

  void take_header(std::string_view line) {
    if (line.starts_with("HTTP/")) {  // also after an interim answer
      response_.headers.clear();
      response_.body.clear();
      headers_done_ = false;
      return;
    }
    if (headers_done_) return;  // trailers of the body
    line = trim(line);
    if (line.empty()) {
      long status = 0;
      curl_easy_getinfo(line_.easy, CURLINFO_RESPONSE_CODE, &status);
      response_.status = static_cast<int>(status);
      if (status < 200) return;
      headers_done_ = true;
      finish_headers();
      return;
    }
    const size_t colon = line.find(':');
    if (colon != line.npos)
      response_.headers.emplace_back(trim(line.substr(0, colon)), trim(line.substr(colon + 1)));
  }

  void finish_headers() {
    // The body arrives decoded, so these would describe something else.
    if (decoded_ && find_header(response_.headers, "Content-Encoding"))
      std::erase_if(response_.headers, [](const auto& header) {
        return is_one_of(header.first, {"Content-Encoding", "Content-Length"});
      });
    const bool followed = may_redirect_ && is_redirect(response_.status) && response_.header("Location");
    if (request_.on_headers && !followed) request_.on_headers(response_.status, response_.headers);
  }

  bool take_body(std::string_view piece) {
    received_ += piece.size();
    if (received_ > request_.limits.max_body) {
      too_large_ = true;
      return false;
    }
    if (!request_.on_data || !response_.ok()) {
      response_.body += piece;
      return true;
    }
    handed_on_ = true;
    enough_ = !request_.on_data(piece);
    return !enough_;
  }

  base::Result<Response, Error> result(CURLcode code) {
    if (code == CURLE_OK || enough_) return std::move(response_);
    broken_ = line_.given_up();
    if (too_large_)
      return std::unexpected(Error{Error::Kind::too_large, "the answer is larger than allowed"});
    if (dead_connection_)
      return std::unexpected(
          Error{Error::Kind::network, "the server closed the connection without an answer"});
    // What can't be opened for want of a file handle looks like a fault of the network.
    if (out_of_files()) return std::unexpected(no_files());
    return std::unexpected(Error{refused_by_proxy() ? Error::Kind::connect : kind_of(code),
                                 error_text_[0] ? error_text_.data() : curl_easy_strerror(code)});
  }

  // Mostly it wants a sign-in. Then nothing of the request has left this computer.
  bool refused_by_proxy() const {
    long status = 0;
    curl_easy_getinfo(line_.easy, CURLINFO_HTTP_CONNECTCODE, &status);
    return status != 0 && status / 100 != 2;
  }

  // Whether there was a certificate, and whether it counts today. What broke off says nothing of it.
  std::optional<bool> certificate_out_of_date(CURLcode code) const {
    if (response_.status) return false;
    if (kind_of(code) != Error::Kind::tls) return std::nullopt;
    long verdict = X509_V_OK;
    curl_easy_getinfo(line_.easy, CURLINFO_SSL_VERIFYRESULT, &verdict);
    return verdict == X509_V_ERR_CERT_NOT_YET_VALID || verdict == X509_V_ERR_CERT_HAS_EXPIRED;
  }

  void moved(uint64_t bytes) {
    moved_ += bytes;
    if (moved_ < request_.limits.idle_bytes) return;
    moved_ = 0;
    active_ = std::chrono::steady_clock::now();
  }

  // Until the next limit is reached.
  base::Result<milliseconds, Error> time_left() {
    curl_off_t uploaded = 0;
    curl_easy_getinfo(line_.easy, CURLINFO_SIZE_UPLOAD_T, &uploaded);
    moved(static_cast<uint64_t>(uploaded - std::exchange(uploaded_, uploaded)));
    const Instant now = std::chrono::steady_clock::now();

    const bool may_be_idle = request_.limits.idle_in_body && !headers_done_;
    auto left = milliseconds(60'000);
    for (const auto& [limit, since] :
         {std::pair{request_.limits.total, begin_},
          std::pair{may_be_idle ? milliseconds(0) : request_.limits.idle, active_}}) {
      if (limit.count() == 0) continue;
      if (now - since >= limit)
        return std::unexpected(Error{Error::Kind::timeout, "no answer in time", limit});
      left = std::min(left, std::chrono::ceil<milliseconds>(since + limit - now));
    }
    if (const auto unheard = line_.unheard()) {
      broken_ = *unheard >= unheard_;
      if (broken_) return std::unexpected(Error{Error::Kind::network, "nobody is at the other end any more"});
      left = std::min(left, unheard_ - *unheard);
    }
    return left;
  }

  const Options& options_;
  Line& line_;
  const Request& request_;
  Instant begin_;                                      // of the whole call, redirects included
  Instant active_ = std::chrono::steady_clock::now();  // when something last moved
  milliseconds unheard_;                               // so long nobody may confirm what was sent
  curl_slist* headers_ = nullptr;
  Response response_;
  uint64_t received_ = 0, moved_ = 0;
  curl_off_t uploaded_ = 0;
  std::exception_ptr thrown_;
  bool may_redirect_ = false, decoded_ = false, headers_done_ = false, sent_ = false;
  bool too_large_ = false, enough_ = false, dead_connection_ = false, broken_ = false, handed_on_ = false;
  std::optional<bool> out_of_date_;
  std::array<char, CURL_ERROR_SIZE> error_text_{};
};

using UrlHandle = std::unique_ptr<CURLU, decltype(&curl_url_cleanup)>;

std::string text_of(CURLU* url) {
  char* text = nullptr;
  if (curl_url_get(url, CURLUPART_URL, &text, 0) != CURLUE_OK) return {};
  const std::unique_ptr<char, decltype(&curl_free)> owner(text, curl_free);
  return text;
}

// What the next request of a redirect may carry.
void adapt_to_redirect(Request& request, int status, bool same_origin) {
  const bool becomes_get =
      (status == 303 && request.method != "HEAD") || (status <= 302 && request.method == "POST");
  if (becomes_get) request.method = "GET";
  if (becomes_get || !same_origin) {
    request.body.clear();
    std::erase_if(request.headers, [](const auto& header) {
      return is_one_of(header.first, {"Content-Type", "Content-Length", "Content-Encoding"});
    });
  }
  if (same_origin) return;
  request.login.reset();
  // Keys travel in headers of many names, so only known harmless ones go to strangers.
  std::erase_if(request.headers, [](const auto& header) {
    return !is_one_of(header.first, {"Accept", "Accept-Encoding", "Accept-Language", "Range", "User-Agent"});
  });
}

}  // namespace

std::optional<std::string_view> Response::header(std::string_view name) const {
  return find_header(headers, name);
}

std::optional<int64_t> parse_date(std::string_view text) {
  const time_t seconds = curl_getdate(std::string(text).c_str(), nullptr);
  if (seconds < 0) return std::nullopt;
  return int64_t{seconds} * 1000;
}

std::optional<int64_t> Response::date() const {
  return header("Date").and_then(parse_date);
}

struct Client::State {
  Options options;
  std::mutex mutex;
  std::vector<std::unique_ptr<Line>> idle;  // the one used last is at the end

  // A line that was at this origin before has a connection ready.
  std::unique_ptr<Line> take(const std::string& origin) {
    const std::lock_guard lock(mutex);
    const auto known = std::ranges::find(idle.rbegin(), idle.rend(), origin, &Line::origin);
    if (known == idle.rend()) return nullptr;
    auto line = std::move(*known);
    idle.erase(std::next(known).base());
    return line;
  }

  std::unique_ptr<Line> take_living(const std::string& origin, const Request& request) {
    auto line = take(origin);
    while (line && !line->current()) line = take(origin);
    // On a dead connection nobody could tell whether the server has read what must not be sent twice.
    if (!line || changes_nothing(request) || line->answers()) return line;
    forget(origin);
    return nullptr;
  }

  // One of its lines was dead, and the others are as dead.
  void forget(const std::string& origin) {
    while (take(origin)) {
    }
  }

  void give_back(std::unique_ptr<Line> line) {
    std::unique_ptr<Line> oldest;  // closes its connections after the lock is free
    const std::lock_guard lock(mutex);
    idle.push_back(std::move(line));
    if (idle.size() > kKept) {
      oldest = std::move(idle.front());
      idle.erase(idle.begin());
    }
  }

  base::Result<Response, Error> exchange(CURLU* url, const Request& request, const Url& target,
                                         bool may_redirect, Instant begin, const std::stop_token& stop) {
    const std::string origin = target.origin();
    const bool loopback = is_one_of(target.host, {"localhost", "127.0.0.1", "[::1]"});
    auto line = take_living(origin, request);
    std::optional<bool> out_of_date;
    const auto attempt = [&](milliseconds unheard, bool& broken) -> base::Result<Response, Error> {
      if (!line) line = Line::open(origin);
      if (!line) return std::unexpected(no_files());
      Exchange exchange(options, *line, request, begin, unheard);
      auto answer = exchange.run(url, loopback, may_redirect, stop);
      out_of_date = exchange.out_of_date();
      broken = exchange.broken();
      return answer;
    };
    bool broken = false;
    auto response = attempt(line && changes_nothing(request) ? kUnheardOnKept : kUnheard, broken);
    if (broken) {
      line = nullptr;
      forget(origin);
    }
    if (broken && changes_nothing(request)) response = attempt(kUnheard, broken);
    if (line) give_back(std::move(line));
    if (options.on_certificate && target.scheme == "https" && out_of_date)
      options.on_certificate(target.host, *out_of_date);
    return response;
  }
};

Client::Client(Options options) : state_(std::make_unique<State>()) {
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
  if (ready != CURLE_OK) throw std::runtime_error("the HTTP library cannot be started");
  state_->options = std::move(options);
}
Client::~Client() = default;

base::Result<Response, Error> Client::send(const Request& first, const std::stop_token& stop) const {
  const auto fail = [](Error::Kind kind, const char* text) { return std::unexpected(Error{kind, text}); };
  const Instant begin = std::chrono::steady_clock::now();
  const StopSign sign(stop);
  if (!is_sendable(first)) return fail(Error::Kind::url, "the method or a header holds forbidden characters");

  const UrlHandle address(curl_url(), curl_url_cleanup);
  if (!address || first.url.contains('\0') ||
      curl_url_set(address.get(), CURLUPART_URL, first.url.c_str(), CURLU_URLENCODE) != CURLUE_OK)
    return fail(Error::Kind::url, "no valid address");

  std::optional<Request> redirected;  // a copy only when one is needed
  for (int redirects = 0;; ++redirects) {
    const Request& request = redirected ? *redirected : first;
    const auto here = parse_url(text_of(address.get()));
    if (!here || (here->scheme != "http" && here->scheme != "https"))
      return fail(Error::Kind::url, "only http and https addresses can be fetched");

    auto response =
        state_->exchange(address.get(), request, *here, first.max_redirects > 0, begin, sign.token());
    if (!response) return response;
    response->url = text_of(address.get());
    const auto location = response->header("Location");
    if (first.max_redirects == 0 || !is_redirect(response->status) || !location) return response;

    if (redirects == first.max_redirects) return fail(Error::Kind::redirects, "too many redirects");
    if (curl_url_set(address.get(), CURLUPART_URL, std::string(*location).c_str(), CURLU_URLENCODE) !=
        CURLUE_OK)
      return fail(Error::Kind::redirects, "redirected to an invalid address");
    const auto next = parse_url(text_of(address.get()));
    if (!next || (next->scheme != "https" && (next->scheme != "http" || here->scheme == "https")))
      return fail(Error::Kind::redirects, "redirected to an unprotected address");
    const bool same_origin = next->origin() == here->origin();
    if (!same_origin) {
      curl_url_set(address.get(), CURLUPART_USER, nullptr, 0);
      curl_url_set(address.get(), CURLUPART_PASSWORD, nullptr, 0);
    }
    if (!redirected) redirected = first;
    adapt_to_redirect(*redirected, response->status, same_origin);
    if (!same_origin && redirected->method != "GET" && redirected->method != "HEAD")
      return fail(Error::Kind::redirects, "redirected to another server, which may not get this request");
  }
}

std::string own_name() {
  return "QXV Vemra/" TAMREK_FASSUNG;
}

}  // namespace base::http
