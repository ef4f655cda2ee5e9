#include "app/kein_konto.h"

namespace tamrek_app {

using namespace tamrek_core;

namespace {
constexpr const char* kein_postfach = "Es ist kein Postfach verbunden.";
}

Capabilities KeinKonto::capabilities() const {
  return {.mail = true};
}
Result<std::vector<Folder>> KeinKonto::folders(std::stop_token) {
  return {};
}
Result<ChangeBatch> KeinKonto::sync(const CollectionId&, const SyncRequest&) {
  return std::unexpected(Error::unsupported(kein_postfach));
}
Result<std::vector<Item>> KeinKonto::fetch(const std::vector<ItemId>&) {
  return {};
}
Result<std::vector<MutationResult>> KeinKonto::apply(const std::vector<Mutation>& mutations, const Anlauf&) {
  return std::vector<MutationResult>(mutations.size(), {.text = kein_postfach});
}
Result<std::vector<Notification>> KeinKonto::watch(const CollectionId&, std::stop_token) {
  return {};
}

}  // namespace tamrek_app
