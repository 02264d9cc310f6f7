#include "platform/kernel/kernel.h"
#include "sysvars/notify/notify.h"
#include "sysvars/registry/sysvars.h"

#include <string>

#include <gtest/gtest.h>

namespace {

struct peer {
    std::string received;
    bool gone = false;
};

int receive(void *handle, const char *text, std::size_t length) {
    auto &each = *static_cast<peer *>(handle);
    each.received.append(text, length);
    return each.gone ? -1 : static_cast<int>(length);
}

TEST(Notify, SendsEachChangedVariableToWhoFollowsItsGroup) {
    std::int32_t *numbers = sv_create_numeric(SV_ZONES, "n_zones", 2, 0);
    static char password[20];
    sv_create_sysvar("n_password", SV_STRING | SV_NO_ECHO, password, 20, 1, nullptr, nullptr);
    peer all, zones;
    const int all_stream = sv_notify_attach("all", &all, receive);
    const int zone_stream = sv_notify_attach("zones", &zones, receive, SV_ZONES);
    ASSERT_GE(zone_stream, 0);

    set_sysvar_changed("n_zones", "1,2");
    set_sysvar_changed("n_password", "wolf");
    kernel::settle();
    EXPECT_EQ(all.received, "n_zones[0]=1,2\r\nn_password=********\r\n");
    EXPECT_EQ(zones.received, "n_zones[0]=1,2\r\n");

    zones.received.clear();
    numbers[0] = 7;
    sv_post_change("n_zones");
    kernel::advance(30'000);
    EXPECT_EQ(zones.received, "n_zones[0]=7,2\r\nnotify_keepalive=1\r\n");

    zones.gone = true;
    set_sysvar_changed("n_zones", "3");
    kernel::settle();
    zones.received.clear();
    set_sysvar_changed("n_zones", "4");
    kernel::settle();
    EXPECT_EQ(zones.received, "") << "its writer has ended the stream";
    EXPECT_EQ(sv_notify_detach(zone_stream), 0);
    EXPECT_EQ(sv_notify_detach(all_stream), 0);
    EXPECT_EQ(sv_notify_detach(all_stream), -1);
}

TEST(Notify, TheDeviceGivesLinesInPiecesOfAnySize) {
    sv_create_numeric(SV_SYSTEM, "d_number", 1, 0);
    const int device = sv_notify_open("svars", 0);
    set_sysvar_changed("d_number", "1");
    set_sysvar_changed("d_number", "12345");
    char buffer[64];
    std::string text;
    for (int count = 0; text.size() < 16; text.append(buffer, static_cast<std::size_t>(count)))
        ASSERT_GT(count = sv_notify_read(device, buffer, 5), 0);
    EXPECT_EQ(text, "d_number=12345\r\n");
    EXPECT_EQ(sv_notify_close(device), 0);
    EXPECT_EQ(sv_notify_read(device, buffer, 5), -1);
}

} // namespace
