#include "app/jsonschema.h"

#include <unicode/regex.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>

#include "app/jsonzeiger.h"
#include "base/bytes.h"
#include "base/record.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_app::jsonschema {
namespace {

using base::Json;
using Art = Json::Art;

// ---- values as JSON Schema sees them: 1 and 1.0 are the same integer

bool ist_zahl(const Json& wert) {
  return wert.art() == Art::integer || wert.art() == Art::real;
}

bool ist_ganz(const Json& wert) {
  return wert.art() == Art::integer || (wert.art() == Art::real && std::trunc(*wert.real()) == *wert.real());
}

// The same text for values that are equal.
std::string kennzeichen(const Json& wert) {
  std::string text;
  if (wert.art() == Art::real && ist_ganz(wert) && std::abs(*wert.real()) < 1e15) {
    text = std::to_string(static_cast<int64_t>(*wert.real()));
  } else if (wert.is_list() && !wert.bytes()) {
    for (size_t i = 0; i < wert.size(); ++i) text += (i ? "," : "[") + kennzeichen(wert.at(i));
    text += wert.size() ? "]" : "[]";
  } else if (wert.is_object()) {
    std::map<std::string, std::string> glieder;  // sorted
    for (const auto& [name, glied] : wert.members()) glieder[base::to_json(name)] = kennzeichen(glied);
    text = "{";
    for (const auto& [name, glied] : glieder) text += name + ":" + glied + ",";
  } else {
    wert.write_to(text);
  }
  return text;
}

bool hat_typ(const Json& wert, std::string_view typ) {
  switch (wert.art()) {
    case Art::null:
      return typ == "null";
    case Art::boolean:
      return typ == "boolean";
    case Art::text:
      return typ == "string";
    case Art::list:
      return typ == "array";
    case Art::object:
      return typ == "object";
    default:
      return typ == "number" || (typ == "integer" && ist_ganz(wert));
  }
}

// ---- patterns. They come from strangers, so their time is limited.

using Muster = std::unique_ptr<icu::RegexPattern>;

Muster muster_aus(const std::string& text) {
  UErrorCode status = U_ZERO_ERROR;
  UParseError wo;
  Muster muster(icu::RegexPattern::compile(icu::UnicodeString::fromUTF8(text), 0, wo, status));
  if (U_FAILURE(status)) muster.reset();
  return muster;
}

// None when there was no answer in time.
std::optional<bool> passt(const Muster& muster, const std::string& text) {
  if (!muster) return std::nullopt;
  UErrorCode status = U_ZERO_ERROR;
  const icu::UnicodeString eingabe = icu::UnicodeString::fromUTF8(text);
  const std::unique_ptr<icu::RegexMatcher> suche(muster->matcher(eingabe, status));
  if (U_FAILURE(status)) return std::nullopt;
  suche->setTimeLimit(100, status);
  const bool gefunden = suche->find(status);
  return U_SUCCESS(status) ? std::optional(gefunden) : std::nullopt;
}

// ---- the keywords, by the kind of value that they must have in a schema

enum class Form { schema, schemata, schemata_nach_name, zahl, anzahl, text, namen, ja_nein, muster, typ };

struct Wort {
  std::string_view name;
  Form form;
};

constexpr auto worte = std::to_array<Wort>({
    {"type", Form::typ},
    {"pattern", Form::muster},
    {"required", Form::namen},
    {"uniqueItems", Form::ja_nein},
    {"$ref", Form::text},
    {"additionalItems", Form::schema},
    {"additionalProperties", Form::schema},
    {"contains", Form::schema},
    {"else", Form::schema},
    {"if", Form::schema},
    {"not", Form::schema},
    {"propertyNames", Form::schema},
    {"then", Form::schema},
    {"allOf", Form::schemata},
    {"anyOf", Form::schemata},
    {"oneOf", Form::schemata},
    {"prefixItems", Form::schemata},
    {"$defs", Form::schemata_nach_name},
    {"definitions", Form::schemata_nach_name},
    {"dependentSchemas", Form::schemata_nach_name},
    {"patternProperties", Form::schemata_nach_name},
    {"properties", Form::schemata_nach_name},
    {"exclusiveMaximum", Form::zahl},
    {"exclusiveMinimum", Form::zahl},
    {"maximum", Form::zahl},
    {"minimum", Form::zahl},
    {"multipleOf", Form::zahl},
    {"maxContains", Form::anzahl},
    {"maxItems", Form::anzahl},
    {"maxLength", Form::anzahl},
    {"maxProperties", Form::anzahl},
    {"minContains", Form::anzahl},
    {"minItems", Form::anzahl},
    {"minLength", Form::anzahl},
    {"minProperties", Form::anzahl},
});

bool ist_typname(const Json& wert) {
  static constexpr std::string_view namen[] = {"null",   "boolean", "integer", "number",
                                               "string", "array",   "object"};
  const std::string* text = wert.text();
  return text && std::ranges::count(namen, *text) != 0;
}

template <class F>
bool alle_elemente(const Json& liste, F gilt) {
  if (!liste.is_list()) return false;
  for (size_t i = 0; i < liste.size(); ++i)
    if (!gilt(liste.at(i))) return false;
  return true;
}

const Json* ziel(const Json& wurzel, std::string_view verweis);

base::Result<void> schema_pruefen(const Json& wurzel, const Json& schema);

base::Result<void> wort_pruefen(const Json& wurzel, const Wort& wort, const Json& wert) {
  const auto falsch = [&] { return std::unexpected("not usable: \"" + std::string(wort.name) + "\""); };
  bool gut = true;
  switch (wort.form) {
    case Form::schema:
      return schema_pruefen(wurzel, wert);
    case Form::schemata:
      if (!wert.is_list() || wert.size() == 0) return falsch();
      for (size_t i = 0; i < wert.size(); ++i) TRY(schema_pruefen(wurzel, wert.at(i)));
      return {};
    case Form::schemata_nach_name:
      if (!wert.is_object()) return falsch();
      for (const auto& [name, jedes] : wert.members()) {
        if (wort.name == "patternProperties" && !muster_aus(name)) return falsch();
        TRY(schema_pruefen(wurzel, jedes));
      }
      return {};
    case Form::zahl:
      gut = ist_zahl(wert) && (wort.name != "multipleOf" || *wert.real() > 0);
      break;
    case Form::anzahl:
      gut = ist_zahl(wert) && ist_ganz(wert) && *wert.real() >= 0;
      break;
    case Form::text:
      gut = wert.text() && ziel(wurzel, *wert.text());
      break;
    case Form::namen:
      gut = alle_elemente(wert, [](const Json& name) { return name.text(); });
      break;
    case Form::ja_nein:
      gut = wert.boolean().has_value();
      break;
    case Form::muster:
      gut = wert.text() && muster_aus(*wert.text());
      break;
    case Form::typ:
      gut = ist_typname(wert) || (wert.size() > 0 && alle_elemente(wert, ist_typname));
      break;
  }
  if (!gut) return falsch();
  return {};
}

base::Result<void> schema_pruefen(const Json& wurzel, const Json& schema) {
  if (schema.boolean()) return {};
  if (!schema.is_object()) return std::unexpected(std::string("a schema is an object or a boolean"));
  for (const Wort& wort : worte)
    if (const Json* wert = schema.find(wort.name)) TRY(wort_pruefen(wurzel, wort, *wert));
  if (const Json* items = schema.find("items"))  // a list of schemas in older versions
    TRY(wort_pruefen(wurzel, {"items", items->is_list() ? Form::schemata : Form::schema}, *items));
  if (const Json* werte = schema.find("enum"); werte && !werte->is_list())
    return std::unexpected(std::string("not usable: \"enum\""));
  return {};
}

// ---- references: "#", "#/json/pointer", "#anchor"

const Json* anker(const Json& schema, std::string_view name) {
  if (schema.is_list()) {
    for (size_t i = 0; i < schema.size(); ++i)
      if (const Json* gefunden = anker(schema.at(i), name)) return gefunden;
  } else if (schema.is_object()) {
    if (schema["$anchor"] == Json(name) || schema["$id"] == Json("#" + std::string(name))) return &schema;
    for (const auto& [key, wert] : schema.members())
      if (const Json* gefunden = anker(wert, name)) return gefunden;
  }
  return nullptr;
}

const Json* ziel(const Json& wurzel, std::string_view verweis) {
  if (!verweis.starts_with('#')) return nullptr;
  const std::string rest = base::url_decode(verweis.substr(1));
  return rest.empty() || rest.starts_with('/') ? an_zeiger(wurzel, rest) : anker(wurzel, rest);
}

// ---- the check

// Of this thread alone, so that a busy computer changes no answer.
std::chrono::nanoseconds rechenzeit() {
  timespec zeit{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &zeit);
  return std::chrono::seconds(zeit.tv_sec) + std::chrono::nanoseconds(zeit.tv_nsec);
}

// The members of an object, for whoever asks for many of them.
class Glieder {
public:
  explicit Glieder(const Json& objekt) : objekt_(objekt) {
    if (objekt.members().size() > 16)
      for (const auto& [name, wert] : objekt.members()) nach_name_[name] = &wert;
  }
  const Json* find(std::string_view name) const {
    if (nach_name_.empty()) return objekt_.find(name);
    const auto gefunden = nach_name_.find(name);
    return gefunden == nach_name_.end() ? nullptr : gefunden->second;
  }

private:
  const Json& objekt_;
  std::unordered_map<std::string_view, const Json*> nach_name_;
};

class Pruefung {
public:
  explicit Pruefung(const Json& wurzel) : wurzel_(wurzel) {}

  // An error is the place below `ort`.
  base::Result<void> gilt(const Json& schema, const Json& wert, const std::string& ort) {
    if (!schritt()) return std::unexpected(std::string());
    if (const auto immer = schema.boolean()) return wenn(*immer, ort);
    ++tiefe_;
    auto ergebnis = alle_worte(schema, wert, ort);
    --tiefe_;
    return ergebnis;
  }

private:
  // References can lead in a circle, alternatives multiply, and a single step may go through a large value.
  bool schritt() {
    constexpr int tiefe_hoechstens = 300, schritte_hoechstens = 1'000'000;
    if (tiefe_ > tiefe_hoechstens || ++schritte_ > schritte_hoechstens ||
        (schritte_ % 32 == 0 && rechenzeit() > ende_))
      erschoepft_ = true;
    return !erschoepft_;
  }
  static base::Result<void> wenn(bool bedingung, const std::string& ort) {
    if (!bedingung) return std::unexpected(ort);
    return {};
  }
  bool passt_muster(const std::string& muster, const std::string& text) {
    if (!schritt()) return false;
    const auto [fertig, neu] = muster_.try_emplace(muster);
    if (neu) fertig->second = muster_aus(muster);
    const auto ergebnis = passt(fertig->second, text);
    erschoepft_ = erschoepft_ || !ergebnis;
    return ergebnis.value_or(false);
  }
  bool passt_zu(const Json& schema, const Json& wert) { return gilt(schema, wert, "").has_value(); }

  base::Result<void> alle_worte(const Json& schema, const Json& wert, const std::string& ort) {
    TRY(wenn(allgemein(schema, wert), ort));
    if (ist_zahl(wert)) TRY(wenn(zahl(schema, wert), ort));
    if (const std::string* text = wert.text()) TRY(wenn(zeichenfolge(schema, *text), ort));
    if (wert.is_list()) TRY(liste(schema, wert, ort));
    if (wert.is_object()) TRY(objekt(schema, wert, ort));
    TRY(verbunden(schema, wert, ort));
    return wenn(!erschoepft_, "");  // "not" would take an unfinished check for a "no"
  }

  bool allgemein(const Json& schema, const Json& wert) {
    if (const Json& typ = schema["type"]; typ.text()) {
      if (!hat_typ(wert, *typ.text())) return false;
    } else if (typ.is_list()) {
      if (alle_elemente(typ, [&](const Json& jeder) { return !hat_typ(wert, jeder.text_or()); }))
        return false;
    }
    const Json *werte = schema.find("enum"), *fest = schema.find("const");
    if (!werte && !fest) return true;
    const std::string dieser = kennzeichen(wert);
    const auto anders = [&](const Json& jeder) { return schritt() && kennzeichen(jeder) != dieser; };
    return !(werte && alle_elemente(*werte, anders)) && !(fest && anders(*fest));
  }

  static bool zahl(const Json& schema, const Json& wert) {
    const double z = *wert.real();
    const auto grenze = [&](std::string_view wort, auto vergleich) {
      const auto soll = schema[wort].real();
      return !soll || vergleich(z, *soll);
    };
    if (const auto teiler = schema["multipleOf"].real()) {
      const double quotient = z / *teiler;
      if (std::abs(quotient - std::round(quotient)) > 1e-9 * std::max(1.0, std::abs(quotient))) return false;
    }
    return grenze("maximum", std::less_equal()) && grenze("minimum", std::greater_equal()) &&
           grenze("exclusiveMaximum", std::less()) && grenze("exclusiveMinimum", std::greater());
  }

  static bool anzahl(const Json& schema, std::string_view wenigstens, std::string_view hoechstens, size_t n) {
    return static_cast<double>(n) >= schema[wenigstens].real().value_or(0) &&
           static_cast<double>(n) <= schema[hoechstens].real().value_or(INFINITY);
  }

  bool zeichenfolge(const Json& schema, const std::string& text) {
    const std::string* muster = schema["pattern"].text();
    return anzahl(schema, "minLength", "maxLength", base::char_count(text)) &&
           (!muster || passt_muster(*muster, text));
  }

  base::Result<void> liste(const Json& schema, const Json& wert, const std::string& ort) {
    TRY(wenn(anzahl(schema, "minItems", "maxItems", wert.size()), ort));
    if (schema["uniqueItems"].boolean() == true) {
      std::set<std::string> verschiedene;
      for (size_t i = 0; i < wert.size(); ++i)
        TRY(wenn(schritt() && verschiedene.insert(kennzeichen(wert.at(i))).second, ort));
    }

    const Json* items = schema.find("items");
    const bool alt = items && items->is_list();
    const Json& vorne = alt ? *items : schema["prefixItems"];
    const Json* rest = alt ? schema.find("additionalItems") : items;
    size_t passend = 0;
    const Json* enthalten = schema.find("contains");
    for (size_t i = 0; i < wert.size(); ++i) {
      const Json* jedes = i < vorne.size() ? &vorne.at(i) : rest;
      if (jedes) TRY(gilt(*jedes, wert.at(i), ort + "/" + std::to_string(i)));
      if (enthalten && passt_zu(*enthalten, wert.at(i))) ++passend;
    }
    if (!enthalten) return {};
    return wenn(static_cast<double>(passend) >= schema["minContains"].real().value_or(1) &&
                    static_cast<double>(passend) <= schema["maxContains"].real().value_or(INFINITY),
                ort);
  }

  base::Result<void> objekt(const Json& schema, const Json& wert, const std::string& ort) {
    TRY(wenn(anzahl(schema, "minProperties", "maxProperties", wert.members().size()), ort));
    const Glieder glieder(wert), eigenschaften(schema["properties"]);
    const auto alle_da = [&](const Json& namen) {
      return !namen.is_list() ||
             alle_elemente(namen, [&](const Json& n) { return schritt() && glieder.find(n.text_or()); });
    };
    TRY(wenn(alle_da(schema["required"]), ort));
    for (const std::string_view wort : {"dependentRequired", "dependentSchemas", "dependencies"})
      for (const auto& [name, folge] : schema[wort].members()) {
        if (!glieder.find(name)) continue;
        if (folge.is_list())
          TRY(wenn(alle_da(folge), ort));
        else
          TRY(gilt(folge, wert, ort));
      }

    for (const auto& [name, glied] : wert.members()) {
      if (!schritt()) return std::unexpected(std::string());
      const std::string dort = ort + "/" + zeigerteil(name);
      if (const Json* namen = schema.find("propertyNames")) TRY(gilt(*namen, Json(name), dort));
      bool bekannt = false;
      if (const Json* eigenes = eigenschaften.find(name)) {
        bekannt = true;
        TRY(gilt(*eigenes, glied, dort));
      }
      for (const auto& [muster, eigenes] : schema["patternProperties"].members())
        if (passt_muster(muster, name)) {
          bekannt = true;
          TRY(gilt(eigenes, glied, dort));
        }
      const Json* weitere = schema.find("additionalProperties");
      if (!bekannt && weitere) TRY(gilt(*weitere, glied, dort));
    }
    return {};
  }

  base::Result<void> verbunden(const Json& schema, const Json& wert, const std::string& ort) {
    if (const std::string* verweis = schema["$ref"].text()) {
      const Json* dort = ziel(wurzel_, *verweis);
      if (!dort) return std::unexpected(ort);
      TRY(gilt(*dort, wert, ort));
    }
    const auto passende = [&](const Json& schemata) {
      size_t n = 0;
      for (size_t i = 0; i < schemata.size(); ++i) n += passt_zu(schemata.at(i), wert);
      return n;
    };
    if (const Json& alle = schema["allOf"]; alle.is_list())
      for (size_t i = 0; i < alle.size(); ++i) TRY(gilt(alle.at(i), wert, ort));
    if (const Json& eines = schema["anyOf"]; eines.is_list()) TRY(wenn(passende(eines) > 0, ort));
    if (const Json& genau_eines = schema["oneOf"]; genau_eines.is_list())
      TRY(wenn(passende(genau_eines) == 1, ort));
    if (const Json* nicht = schema.find("not")) TRY(wenn(!passt_zu(*nicht, wert), ort));
    if (const Json* bedingung = schema.find("if"))
      if (const Json* folge = schema.find(passt_zu(*bedingung, wert) ? "then" : "else"))
        TRY(gilt(*folge, wert, ort));
    return {};
  }

  const Json& wurzel_;
  std::map<std::string, Muster> muster_;
  const std::chrono::nanoseconds ende_ = rechenzeit() + std::chrono::seconds(1);
  int tiefe_ = 0, schritte_ = 0;
  bool erschoepft_ = false;
};

}  // namespace

base::Result<void> pruefen(const Json& schema) {
  return schema_pruefen(schema, schema);
}

base::Result<void> erfuellt(const Json& schema, const Json& wert) {
  return Pruefung(schema).gilt(schema, wert, "");
}

}  // namespace tamrek_app::jsonschema
