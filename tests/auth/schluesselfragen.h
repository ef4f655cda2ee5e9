#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <memory>

namespace tamrek_auth {

// How often the user was asked for the keychain's password, and one more: each question has a number.
inline int fragen() {
  const std::unique_ptr<FILE, decltype(&pclose)> antwort(
      popen("gdbus call --session --dest org.freedesktop.secrets --object-path /org/freedesktop/secrets "
            "--method org.freedesktop.Secret.Service.Unlock "
            "\"['/org/freedesktop/secrets/collection/login']\" | grep -o '[0-9]*' | tail -1",
            "r"),
      &pclose);
  int nummer = 0;
  EXPECT_EQ(fscanf(antwort.get(), "%d", &nummer), 1);
  return nummer;
}

}  // namespace tamrek_auth
