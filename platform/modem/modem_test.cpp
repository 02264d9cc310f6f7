#include "platform/modem/modem.h"

#include "platform/modem/commands.h"
#include "tests/support/driven_port.h"
#include "tests/support/tcp_pair.h"

#include <gtest/gtest.h>

namespace {

TEST(Modem, UnderstandsItsCommands) {
    modem::settings settings;
    const struct {
        const char *line;
        int what;
        int number;
        int answers_after;
    } cases[] = {
        {"AT&C1\\Q3E0&D2S0=1S60=64S70=0", modem::order::done, 0, 1},
        {"ATZ0&C1&H3&D2E0M1L1S0=2S118.3=1S87.2=0", modem::order::done, 0, 2},
        {"x~at dt 30-02", modem::order::dial, 3002, 2},
        {"ATD", modem::order::refuse, 0, 2},
        {"ATD70000", modem::order::refuse, 0, 2},
        {"AT+CMGF=1", modem::order::refuse, 0, 2},
        {"\xff}#", modem::order::nothing, 0, 2},
        {"ATH", modem::order::hang_up, 0, 2},
        {"AT&F", modem::order::done, 0, 0},
    };
    for (const auto &each : cases) {
        const modem::order found = modem::understand(each.line, settings);
        EXPECT_EQ(found.what, each.what) << each.line;
        EXPECT_EQ(found.number, each.number) << each.line;
        EXPECT_EQ(settings.answers_after, each.answers_after) << each.line;
    }
}

// Until the port has said it.
void await(driven_port &port, std::string_view text) {
    for (std::string all; all.find(text) == all.npos;) all += port.receive(1);
}

void drop_ready(driven_port &port) {
    port.model.write(0x10, 2, 4);
    port.model.write(0x10, 3, 4);
}

TEST(Modem, TwoPhoneEachOther) {
    static driven_port office(40);
    static driven_port site(41);
    const int office_number = free_port();
    const int site_number = free_port();
    modem::connect(office.model, office_number, "com1");
    modem::connect(site.model, site_number, "com2");
    const std::string dials_site = "ATD" + std::to_string(site_number) + "\r";
    site.write("ATE0S0=1\r");
    await(site, "OK");
    for (int call = 0; call < 2; ++call) {
        office.write(dials_site);
        await(office, "CONNECT");
        await(site, "RING");
        await(site, "CONNECT\r\n");
        EXPECT_NE(site.model.read(0x18, 4) & chip::uart::carrier, 0u);
        EXPECT_EQ(connect_locally(site_number) < 0, false) << "the line is there, and busy";
        office.write("AT is data now\r");
        await(site, "AT is data now\r");
        site.write("so is this");
        await(office, "so is this");
        drop_ready(call == 0 ? office : site);
        await(office, "NO CARRIER");
        await(site, "NO CARRIER");
        EXPECT_EQ(site.model.read(0x18, 4) & chip::uart::carrier, 0u);
    }
    site.model.write(0x10, 2, 4); // it isn't ready
    office.write(dials_site);
    await(office, "BUSY");
    office.detach();
    site.detach();
}

} // namespace
