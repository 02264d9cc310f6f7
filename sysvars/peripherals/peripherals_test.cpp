/*
 * Runs one scenario with a group of dome variables against a fake unit and an in-memory file
 * system. Each step relies on what the earlier ones left behind: the registered table, the form
 * files and the selected unit.
 */
#include "fs/testing/memfs.h"
#include "sysvars/peripherals/peripherals.h"
#include "sysvars/registry/sysvars.h"

#include <string>

#include <gtest/gtest.h>

namespace {

std::string file(const std::string &path) {
    const auto found = memfs::the_volume().nodes.find("/appdrive/frm_data/peripheral/" + path);
    return found != memfs::the_volume().nodes.end() ? found->second->data : "none";
}

int temperature = 20;

// The version carries the unit number, so the test can tell who was asked: unit 1 answers
// "dome_version[0]=101,7". A name it doesn't know still counts as answered, with "undefined" and
// 0.
int ask_dome(int unit, const char *name, char *reply, std::size_t size) {
    const std::string asked = name;
    if (asked == "dome_version[]")
        std::snprintf(reply, size, "dome_version[0]=%d,7\r\n", unit + 100);
    else if (asked == "dome_heat")
        std::snprintf(reply, size, "dome_heat=%d\r\n", temperature);
    else
        std::snprintf(reply, size, "%s=undefined\r\n", name);
    return 0;
}

TEST(Peripherals, EachUnitHasItsOwnSettings) {
    ASSERT_EQ(memfs::mount("/SAFE_UPD") + memfs::mount("/appdrive"), 0);
    static std::int32_t speed, version[2], heat, unknown;
    constexpr int ours = SV_SIGNED | SV_PERIPHERAL;
    static const sv_definition table[] = {
        {"dome_speed", ours, &speed, 4},
        {"dome_version", ours | SV_READ_ONLY | SV_INDEXED, version, 4, 2},
        {"dome_heat", ours | SV_NO_STORE | SV_VOLATILE, &heat, 4},
        {"dome_unknown", ours | SV_NO_STORE, &unknown, 4},
    };
    ASSERT_EQ(sv_register(SV_DOME, table), 0);
    ASSERT_EQ(sv_install_peripheral(SV_DOME, "DOME", ask_dome), 0);
    // Gives 5 to a unit that has no stored speed; both units start from it below.
    memfs::the_volume().nodes["/frm_data/peripheral/DOME_def.sfm"] =
        std::make_shared<memfs::node>(memfs::node{"dome_speed=5\r\n"});

    char text[20];
    EXPECT_EQ(sv_sysvar_value("dome_heat", text, sizeof text), -1) << "no unit is selected";
    ASSERT_EQ(sv_select_peripheral(SV_DOME, 0), 0);
    EXPECT_EQ(speed, 5);
    EXPECT_EQ(version[0], 100);
    EXPECT_EQ(version[1], 7);
    // Changed after the selection, so 35 can only come from asking the unit again while reading.
    temperature = 35;
    EXPECT_EQ(sv_sysvar_value("dome_heat", text, sizeof text), 0);
    EXPECT_STREQ(text, "35");

    set_sysvar_changed("dome_speed", "8");
    kernel::advance(1'000);
    // Unit 0 has the file numbered 1.
    EXPECT_EQ(file("DOME_1.sfm"), "dome_speed=8\r\n");

    set_sysvar_changed("dome_speed", "9"); // not written yet when the next unit is selected
    ASSERT_EQ(sv_select_peripheral(SV_DOME, 1), 0);
    EXPECT_EQ(speed, 5);
    EXPECT_EQ(version[0], 101);
    EXPECT_EQ(file("DOME_1.sfm"), "dome_speed=9\r\n");
    ASSERT_EQ(sv_select_peripheral(SV_DOME, 0), 0);
    EXPECT_EQ(speed, 9);
    // The stored 9 gives way to the default form's 5.
    EXPECT_EQ(sv_restore_peripheral_defaults(SV_DOME, 0), 0);
    EXPECT_EQ(speed, 5);
    // The first number past the built-in groups is refused.
    EXPECT_EQ(sv_select_peripheral(SV_BUILT_IN_GROUPS, 0), -1);
}

} // namespace
