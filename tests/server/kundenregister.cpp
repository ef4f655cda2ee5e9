#include "server/kundenregister.h"

#include <algorithm>
#include <mutex>
#include <nlohmann/json.hpp>

#include "server/erzeugen_texte.h"
#include "server/text.h"

namespace server {

using nlohmann::ordered_json;

namespace {

Response json(int status, const ordered_json& body) {
  return {status, {{"Content-Type", "application/json"}}, body.dump(), {}};
}

Response problem(int status, const std::string& text) {
  return json(status, {{"fehler", text}});
}

ordered_json customer(size_t number) {
  const auto& [company, domain] = companies[number];
  const size_t people = std::size(first_names);
  ordered_json contacts = ordered_json::array();
  for (size_t i = 0; i < 2; ++i) {
    const std::string first(first_names[(number * 3 + i) % people]);
    const std::string last(last_names[(number * 5 + i * 2) % std::size(last_names)]);
    contacts.push_back({{"name", first + " " + last},
                        {"funktion", i == 0 ? "Einkauf" : "Technik"},
                        {"telefon", "+49 40 5550" + std::to_string(100 + number * 10 + i)}});
  }
  ordered_json orders = ordered_json::array();
  for (size_t i = 0; i <= number % 3; ++i)
    orders.push_back({{"auftrag", "A-" + std::to_string(24'000 + number * 17 + i)},
                      {"projekt", projects[(number + i) % std::size(projects)]},
                      {"wertEuro", 18'500 + (number * 7 + i * 3) * 4'250},
                      {"stand", i == 0 ? "in Arbeit" : "abgeschlossen"}});
  return {{"nummer", "K-" + std::to_string(1001 + number)},
          {"firma", company},
          {"ort", places[number % std::size(places)]},
          {"web", "https://www." + std::string(domain)},
          {"betreuung", "Anna Berg"},
          {"offenePostenEuro", number % 2 == 0 ? 0 : 3'480 + number * 615},
          {"ansprechpartner", contacts},
          {"auftraege", orders},
          {"notizen", ordered_json::array()}};
}

}  // namespace

struct CustomerRegister::Inner {
  std::string key;
  std::mutex mutex;
  std::vector<ordered_json> customers;

  Response search(const Request& request) const {
    const std::string wanted = lower(request.parameter("suche"));
    std::vector<const ordered_json*> found;
    for (const ordered_json& each : customers)
      if (lower(each.dump()).find(wanted) != std::string::npos) found.push_back(&each);
    const size_t page = std::max(1, std::atoi(request.parameter("seite").c_str())), length = 20;
    ordered_json rows = ordered_json::array();
    for (size_t i = (page - 1) * length; i < std::min(found.size(), page * length); ++i)
      rows.push_back({{"nummer", (*found[i])["nummer"]},
                      {"firma", (*found[i])["firma"]},
                      {"ort", (*found[i])["ort"]},
                      {"offenePostenEuro", (*found[i])["offenePostenEuro"]}});
    return json(200, {{"kunden", rows}, {"gesamt", found.size()}, {"seite", page}});
  }

  static Response add_note(ordered_json& customer, const Request& request) {
    if (!request.header("Content-Type").starts_with("application/json"))
      return problem(415, "Erwartet wird application/json.");
    const auto note = ordered_json::parse(request.body, nullptr, false);
    if (!note.is_object() || !note.contains("text") || !note["text"].is_string() || note["text"].empty())
      return problem(422, "Es fehlt „text“.");
    customer["notizen"].push_back({{"nummer", customer["notizen"].size() + 1}, {"text", note["text"]}});
    return json(201, customer["notizen"].back());
  }
};

CustomerRegister::CustomerRegister(std::string key) : inner_(std::make_unique<Inner>()) {
  inner_->key = std::move(key);
  for (size_t i = 0; i < std::size(companies); ++i) inner_->customers.push_back(customer(i));
}
CustomerRegister::~CustomerRegister() = default;

Response CustomerRegister::answer(const Request& request) {
  if (request.header("X-API-Key") != inner_->key)
    return problem(401, "Der Schlüssel fehlt oder stimmt nicht.");
  const std::string root = "/api/kunden";
  if (!request.path.starts_with(root)) return problem(404, "Unbekannte Adresse.");
  const std::lock_guard lock(inner_->mutex);
  const std::string rest = request.path.substr(root.size());
  if (rest.empty())
    return request.method == "GET" ? inner_->search(request) : problem(405, "Hier geht nur GET.");

  const size_t end = std::min(rest.find('/', 1), rest.size());
  const auto found = std::ranges::find_if(inner_->customers, [&](const ordered_json& each) {
    return rest.substr(0, end) == "/" + each["nummer"].get<std::string>();
  });
  if (found == inner_->customers.end()) return problem(404, "Diesen Kunden gibt es nicht.");
  if (end == rest.size() && request.method == "GET") return json(200, *found);
  if (rest.substr(end) == "/notizen" && request.method == "POST") return Inner::add_note(*found, request);
  return problem(405, "Das geht hier nicht.");
}

}  // namespace server
