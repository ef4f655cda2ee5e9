#include "app/dto/mail.h"
#include "shell/mit_postfach.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

// No mailbox is connected until the keychain is open, and whoever asks for one waits.
TEST_F(MitPostfach, AMessageThatLiesHereIsFoundBeforeItsMailboxIsConnected) {
  box.deliver("carla@kunde.example", "Angebot", "Text");
  OK(sync_now(api, jetzt));
  const std::string id = OK(tamrek_app::messages(api.store(), {}, {}, 1)).at(0).id;
  state.postfaecher = std::make_shared<tamrek_app::Postfaecher>(daten.pfad);
  EXPECT_EQ(nachricht_suchen(state, {}, id), id);
}

}  // namespace
}  // namespace tamrek
