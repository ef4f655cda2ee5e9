#include "core/auftrag.h"

#include <algorithm>

#include "base/number.h"
#include "base/result.h"
#include "base/unicode.h"
#include "core/zusammenfuehren.h"

namespace tamrek_core {

namespace {

constexpr auto namen = enum_texts(Auftragsart{});
static_assert(std::size(namen) == std::variant_size_v<Mutation>);

// Payloads written with another spelling ("AllenGeantwortet") still have to load.
base::Json mit_heutiger_antwort(base::Json felder) {
  const auto einfach = [](std::string_view text) {
    std::string ergebnis = base::lower_ascii(text);
    std::erase(ergebnis, '_');
    return ergebnis;
  };
  if (const std::string* antwort = felder["antwort"].text())
    for (const auto& [wert, text] : enum_texts(Antwort{}))
      if (einfach(*antwort) == einfach(text)) {
        felder.set("antwort", text);
        break;
      }
  return felder;
}

template <size_t I = 0>
base::Result<Mutation> lesen(std::string_view name, const base::Json& felder) {
  if constexpr (I == std::size(namen)) {
    return std::unexpected("unknown variant `" + std::string(name) + "`");
  } else if (name != namen[I].second) {
    return lesen<I + 1>(name, felder);
  } else {
    using Art = std::variant_alternative_t<I, Mutation>;
    auto gelesen = [&] {
      if constexpr (std::same_as<Art, MarkAnswered>)
        return base::read_json<Art>(mit_heutiger_antwort(felder));
      else
        return base::read_json<Art>(felder);
    }();
    if (!gelesen) return std::unexpected(gelesen.error().text());
    return std::move(*gelesen);
  }
}

}  // namespace

std::vector<std::string> SetCategories::auf(std::vector<std::string> jetzige) const {
  return vorher ? zusammengefuehrt(*vorher, kategorien, std::move(jetzige)) : kategorien;
}

const ItemId* betrifft(const Mutation& mutation) {
  return std::visit(
      [](const auto& felder) -> const ItemId* {
        if constexpr (requires { felder.id; })
          return &felder.id;
        else
          return nullptr;
      },
      mutation);
}

void umadressieren(Mutation& mutation, const ItemId& id) {
  std::visit(
      [&](auto& felder) {
        if constexpr (requires { felder.id; }) felder.id = id;
      },
      mutation);
}

std::string mutation_json(const Mutation& mutation) {
  std::string text = "{";
  base::write_json_text(text, base::text_of(art(mutation)));
  text += ':';
  std::visit([&](const auto& felder) { base::write_json(text, felder); }, mutation);
  text += '}';
  return text;
}

base::Result<Mutation> mutation_from_json(std::string_view text) {
  const base::Json json = TRY(base::Json::parse(text));
  if (!json.is_object() || json.size() != 1)
    return std::unexpected("expected an object with one member, the kind of the job");
  const auto& [name, felder] = json.members().front();
  return lesen(name, felder);
}

std::string auftragsinhalt(Mutation mutation) {
  return std::visit(
      [&](auto& felder) {
        if constexpr (requires { felder.raw_mime; })
          return std::move(felder.raw_mime);
        else
          return mutation_json(mutation);
      },
      mutation);
}

base::Result<Mutation> auftrag_lesen(Auftragsart art, std::string client_token, const ItemId& nachricht,
                                     const FolderId& ziel, std::string inhalt) {
  if (art == Auftragsart::Send) return Send{std::move(client_token), std::move(inhalt)};
  if (art == Auftragsart::SaveDraft) return SaveDraft{std::move(client_token), std::move(inhalt)};
  if (art == Auftragsart::TakeBack) return TakeBack{std::move(client_token), std::move(inhalt)};
  Mutation mutation = TRY(mutation_from_json(inhalt));
  umadressieren(mutation, nachricht);
  if (auto* move = std::get_if<Move>(&mutation)) move->to = ziel;
  return mutation;
}

std::optional<ItemId> item_id(const Item& item) {
  if (auto* message = std::get_if<Message>(&item)) return message->id;
  if (auto* event = std::get_if<CalendarEvent>(&item)) return event->id;
  return std::nullopt;
}

std::string internet_id_der_post(std::string_view client_token) {
  return "<" + std::string(client_token) + "@tamrek>";
}

int64_t auftragszeit(std::string_view client_token) {
  for (const std::string_view teil : base::split(client_token, '-'))
    if (const auto zeit = base::parse_number<int64_t>(teil)) return *zeit;
  return 0;
}

}  // namespace tamrek_core
