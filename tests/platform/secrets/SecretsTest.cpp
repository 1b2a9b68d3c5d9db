/*
 * Checks that secrets last for the running program when there is no store, where write returns
 * false but read still finds the value, and that a store keeps them between programs.
 */
#include "platform/secrets/Secrets.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

TEST(Secrets, HoldUntilTheProgramEndsWithoutAStore) {
    EXPECT_FALSE(secrets::write("a", "1"));
    EXPECT_EQ(secrets::read("a"), "1");
    secrets::remove("a");
    EXPECT_EQ(secrets::read("a"), std::nullopt);
}

// Each runs in a process of its own, in a session with a secret store.
TEST(SecretStore, DISABLED_Writes) { EXPECT_TRUE(secrets::write("a", "geheim ä")); }
TEST(SecretStore, DISABLED_Reads) {
    EXPECT_EQ(secrets::read("a"), "geheim ä");
    secrets::remove("a");
    EXPECT_EQ(secrets::read("a"), std::nullopt);
}

TEST(Secrets, OutliveTheProgramInTheDesktopsStore) {
    const std::string self = std::filesystem::read_symlink("/proc/self/exe").string() + " --gtest_also_run_disabled_tests --gtest_filter=SecretStore.DISABLED_";
    // A fresh bus with an unlocked keyring stands in for the desktop. Reading runs in a second
    // process, and just if writing succeeded.
    const std::string session = "env -u DBUS_SESSION_BUS_ADDRESS dbus-run-session -- sh -c 'printf pw | gnome-keyring-daemon --unlock --components=secrets && " +
                                self + "Writes && " + self + "Reads' > /dev/null 2>&1";
    EXPECT_EQ(std::system(session.c_str()), 0);
}
