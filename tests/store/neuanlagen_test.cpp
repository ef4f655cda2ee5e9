#include "store/neuanlagen.h"
#include "hilfen.h"

namespace tamrek_store {
namespace {

// Its appointment may be there, with its guests invited.
TEST(Neuanlagen, AFormWhoseOutcomeNobodyKnowsStaysTheSameHoweverManyFollow) {
  Store store = ok(Store::open_in_memory());
  const auto beginnen = [&](const std::string& formular) {
    return ok(neuanlage_beginnen(store, "konto", "Inhalt", formular));
  };
  const auto unklar = beginnen("unklar");
  for (int i = 0; i < 200; ++i) ok(neuanlage_geklaert(store, beginnen(std::to_string(i)).marke, "Inhalt"));
  EXPECT_EQ(beginnen("unklar").marke, unklar.marke);
  EXPECT_TRUE(beginnen("199").wiederholt);
  EXPECT_FALSE(beginnen("0").wiederholt) << "the settled ones are kept for ever";
}

}  // namespace
}  // namespace tamrek_store
