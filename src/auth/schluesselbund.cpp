#include "auth/schluesselbund.h"

#include <libsecret/secret.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>

#include "base/result.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_auth::schluesselbund {
namespace {

// Entries are found by their attributes alone, also those that other tools wrote under another schema.
const SecretSchema schema = {
    "de.tamrek.Schluessel",
    SECRET_SCHEMA_DONT_MATCH_NAME,
    {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}},
    0,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr};

using Attribute = std::unique_ptr<GHashTable, decltype(&g_hash_table_unref)>;
Attribute attribute(const std::string& service, const std::string& account) {
  return {secret_attributes_build(&schema, "service", service.c_str(), "account", account.c_str(), nullptr),
          &g_hash_table_unref};
}

std::string ursache(GError* fehler) {
  std::string text = fehler->message ? fehler->message : "unbekannter Fehler";
  g_clear_error(&fehler);
  return text;
}

std::unexpected<base::Klage> gesperrt(std::string text = "Der Schlüsselbund ist gesperrt.") {
  return std::unexpected(base::Klage{std::move(text), base::Grund::schluessel_gesperrt});
}

// On a new computer the keychain is made when the user has chosen a password for it, and is missing after a
// no.
bool nie_eingerichtet(const GError* fehler) {
  return g_error_matches(fehler, G_DBUS_ERROR, G_DBUS_ERROR_UNKNOWN_METHOD);
}

// There may be no session bus, or no keychain on it.
std::unexpected<base::Klage> fehlt(GError* fehler) {
  return std::unexpected(base::Klage{"Auf diesem Rechner läuft kein Schlüsselbund (" + ursache(fehler) + ").",
                                     base::Grund::schluessel_fehlt});
}

std::unexpected<base::Klage> gescheitert(GError* fehler) {
  if (g_error_matches(fehler, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN)) return fehlt(fehler);
  const bool nie = nie_eingerichtet(fehler);
  const bool zu = g_error_matches(fehler, SECRET_ERROR, SECRET_ERROR_IS_LOCKED);
  const std::string text = ursache(fehler);
  if (nie) return gesperrt("Der Schlüsselbund hat noch kein Kennwort.");
  if (zu) return gesperrt();
  return std::unexpected(base::Klage{"Der Schlüsselbund dieses Rechners arbeitet nicht (" + text + ").",
                                     base::Grund::schluessel_defekt});
}

// The user may leave the question for the keychain's password unanswered and close the program.
GCancellable* programmende() {
  static GCancellable* const abbruch = g_cancellable_new();
  static auto* const rufer =
      new std::stop_callback(base::shutdown_token(), [] { g_cancellable_cancel(abbruch); });
  (void)rufer;
  return abbruch;
}

// The library keeps its connection for good. When the keychain was restarted meanwhile, as updates do, the
// connection has to be made anew.
template <class F>
base::Result<std::invoke_result_t<F, GError**>, GError*> versuchen(const F& f) {
  GError* fehler = nullptr;
  auto ergebnis = f(&fehler);
  if (fehler && fehler->domain != SECRET_ERROR && !nie_eingerichtet(fehler)) {
    g_clear_error(&fehler);
    secret_service_disconnect();
    ergebnis = f(&fehler);
  }
  if (fehler) return std::unexpected(fehler);
  return ergebnis;
}

template <class F>
Result<std::invoke_result_t<F, GError**>> rufen(const F& f) {
  auto ergebnis = versuchen(f);
  if (!ergebnis) return gescheitert(ergebnis.error());
  return std::move(*ergebnis);
}

using Fundliste =
    std::unique_ptr<GList, decltype([](GList* alle) { g_list_free_full(alle, g_object_unref); })>;

struct Fund {
  bool vorhanden = false, gesperrt = false;
  std::optional<std::string> text;
};

// libsecret's own lookup answers "no such entry" when the user leaves the keychain locked; that would make us
// forget a sign-in that is still there.
Result<Fund> suchen(const std::string& service, const std::string& account, int flags) {
  const Fundliste liste = TRY(rufen([&](GError** fehler) {
    return Fundliste(secret_password_searchv_sync(&schema, attribute(service, account).get(),
                                                  static_cast<SecretSearchFlags>(flags), programmende(),
                                                  fehler));
  }));
  GError* fehler = nullptr;
  Fund fund;
  if (liste) {
    fund.vorhanden = true;
    fund.gesperrt = SECRET_IS_ITEM(liste->data) && secret_item_get_locked(SECRET_ITEM(liste->data));
    if (!fund.gesperrt && (flags & SECRET_SEARCH_LOAD_SECRETS)) {
      if (SecretValue* wert = secret_retrievable_retrieve_secret_sync(SECRET_RETRIEVABLE(liste->data),
                                                                      programmende(), &fehler)) {
        gsize laenge = 0;
        const gchar* bytes = secret_value_get(wert, &laenge);
        fund.text = std::string(bytes, laenge);
        secret_value_unref(wert);
      }
    }
  }
  if (fehler) return gescheitert(fehler);
  return fund;
}

using namespace std::chrono_literals;

// Much may need the keychain at the same time, and some of it tries for ever. So a no holds for all of it,
// and each further one for longer: the question takes the keyboard from whatever the user is doing.
constexpr std::chrono::minutes ruhen[] = {1min, 5min, 15min, 60min};
std::atomic<size_t> abgelehnt = 0;  // in a row

Result<Fund> aufgeschlossen_suchen(const std::string& service, const std::string& account, bool fragt) {
  using Uhr = std::chrono::steady_clock;
  static std::mutex frage;
  static Uhr::time_point zuletzt;
  auto fund = suchen(service, account, SECRET_SEARCH_LOAD_SECRETS);
  if (fund && fund->text) abgelehnt = 0;
  if (!fund || !fund->gesperrt || !fragt) return fund;
  const std::lock_guard lock(frage);
  const size_t neins = abgelehnt;
  const bool eben = neins && Uhr::now() - zuletzt < ruhen[std::min(neins, std::size(ruhen)) - 1];
  fund = suchen(service, account, SECRET_SEARCH_LOAD_SECRETS | (eben ? 0 : SECRET_SEARCH_UNLOCK));
  if (eben || !fund || !fund->gesperrt) return fund;
  zuletzt = Uhr::now();
  ++abgelehnt;
  return fund;
}

}  // namespace

Result<Eintrag> eintrag(std::string service, std::string account) {
  const auto dienst = versuchen(
      [](GError** fehler) { return secret_service_get_sync(SECRET_SERVICE_NONE, programmende(), fehler); });
  if (!dienst) return fehlt(dienst.error());
  g_object_unref(*dienst);
  return Eintrag(std::move(service), std::move(account));
}

void wieder_fragen() {
  abgelehnt = 0;
}

bool offen(const std::string& service) {
  const std::unique_ptr<GHashTable, decltype(&g_hash_table_unref)> alle(
      secret_attributes_build(&schema, "service", service.c_str(), nullptr), &g_hash_table_unref);
  const auto liste = versuchen([&](GError** fehler) {
    return Fundliste(
        secret_password_searchv_sync(&schema, alle.get(), SECRET_SEARCH_ALL, programmende(), fehler));
  });
  if (!liste) return false;
  for (const GList* jeder = liste->get(); jeder; jeder = jeder->next)
    if (SECRET_IS_ITEM(jeder->data) && secret_item_get_locked(SECRET_ITEM(jeder->data))) return false;
  return true;
}

Result<void> Eintrag::setzen(const std::string& text) const {
  if (text.contains('\0')) return std::unexpected(base::Klage{"Der Text enthält ein Nullzeichen."});
  const std::string name = service_ + ": " + account_;
  const bool gesetzt = TRY(rufen([&](GError** fehler) {
    return secret_password_storev_sync(&schema, attribute(service_, account_).get(),
                                       SECRET_COLLECTION_DEFAULT, name.c_str(), text.c_str(), programmende(),
                                       fehler);
  }));
  if (!gesetzt) return gesperrt();
  return {};
}

Result<std::optional<std::string>> Eintrag::lesen(bool fragt) const {
  auto fund = aufgeschlossen_suchen(service_, account_, fragt);
  if (!fund) return std::unexpected(std::move(fund).error());
  if (fund->gesperrt) return gesperrt();
  return std::move(fund->text);
}

Result<bool> Eintrag::loeschen() const {
  const bool geloescht = TRY(rufen([&](GError** fehler) {
    return secret_password_clearv_sync(&schema, attribute(service_, account_).get(), programmende(), fehler);
  }));
  if (geloescht) return true;
  auto fund = suchen(service_, account_, SECRET_SEARCH_NONE);
  if (!fund) return std::unexpected(std::move(fund).error());
  if (fund->vorhanden) return gesperrt();
  return false;
}

std::vector<std::string> stuecke(std::string_view text) {
  std::vector<std::string> ergebnis(1);
  constexpr size_t laenge_hoechstens = 900;  // UTF-16 code units
  size_t einheiten = 0;
  for (size_t position = 0; position < text.size();) {
    const size_t beginn = position;
    const size_t breite = base::next_char(text, position) > 0xFFFF ? 2 : 1;
    if (einheiten + breite > laenge_hoechstens) {
      ergebnis.emplace_back();
      einheiten = 0;
    }
    ergebnis.back() += text.substr(beginn, position - beginn);
    einheiten += breite;
  }
  return ergebnis;
}

}  // namespace tamrek_auth::schluesselbund
