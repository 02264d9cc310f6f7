#include "board/eeprom/eeprom.h"

#include "board/eeprom/internal.h"
#include "tests/support/home.h"

#include <cstring>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::HasSubstr;

constexpr int boot_in_image = 2056;

struct test_unit : test_home {
    using test_home::test_home;
    ~test_unit() { eeprom_forget(); }
};

void damage(const char *partition) {
    const std::uint8_t wrong = 0x5a;
    ASSERT_EQ(machine::flash_write(partition, 300, &wrong, 1), 1);
}

// Both records as a unit has them that was changed `stores` times.
void store_sites(std::initializer_list<const char *> names) {
    eeprom_boot_data boot;
    eeprom_default_boot(&boot);
    for (const char *name : names) {
        std::strcpy(boot.site_name, name);
        ASSERT_EQ(eeprom_write_boot(boot), 0);
    }
}

std::string stored_site() {
    eeprom_boot_data boot;
    return eeprom_load() < 0 || eeprom_read_boot(&boot) < 0 ? "none" : boot.site_name;
}

TEST(Eeprom, BlankFlashGivesDefaultsAndStaysBlank) {
    const test_unit home("[board]\nlogin_password = letmein\n[flash]\ncalibration = 16K\n"
                         "calibration2 = 16K\n");
    eeprom_boot_data boot;
    eeprom_cal_data cal;
    EXPECT_EQ(eeprom_read_boot(&boot), -1);
    EXPECT_EQ(eeprom_read_cal(&cal), -1);
    EXPECT_STREQ(boot.password, "letmein");
    EXPECT_STREQ(boot.appdrive, "mdd0");
    const test_unit other;
    eeprom_cal_data others;
    eeprom_read_cal(&others);
    EXPECT_STRNE(cal.machine_serial, others.machine_serial);
    EXPECT_NE(cal.eth0_mac, others.eth0_mac);
    EXPECT_NE(cal.eth0_mac, cal.eth1_mac);
    EXPECT_EQ(eeprom_flush_changes(), 1);
    EXPECT_EQ(eeprom_load(), -1);
    EXPECT_THAT(eeprom_report_text(), HasSubstr("no valid calibration data read"));
}

TEST(Eeprom, WhoLooksAtTheImageSeesNoPassword) {
    const test_unit home("[board]\nlogin_password = letmein\n[flash]\ncalibration = 16K\n"
                         "calibration2 = 16K\n");
    store_sites({"Depot"});
    const std::vector<std::uint8_t> image = eeprom_contents();
    const std::string text(image.begin(), image.end());
    EXPECT_THAT(text, HasSubstr("Depot"));
    EXPECT_THAT(text, Not(HasSubstr("letmein")));
}

// Peers and older versions of the unit read the same bytes.
TEST(Eeprom, FieldsLieWhereTheyAlwaysWere) {
    const test_unit home;
    eeprom_boot_data boot;
    eeprom_default_boot(&boot);
    boot.eth0_ip = {192, 168, 0, 9};
    ASSERT_EQ(eeprom_write_boot(boot), 0);
    std::array<std::uint8_t, boot_record_size> bytes;
    const char *const newest = eeprom_load() == 0 ? "calibration" : "calibration2";
    machine::flash_read(newest, boot_in_image, bytes.data(), bytes.size());
    const struct {
        int offset;
        std::string_view text;
    } fields[] = {
        {45, "quintile"},   {60, "\xc0\xa8"},     {181, {"\xc2\x01\0\x08", 4}},
        {192, "even"},      {200, "none"},        {393, "\x05\x01\x05"},
        {425, "XXX000"},    {465, {"mdd0\0", 5}}, {493, "DEBUG"},
        {536, {"OK\0", 3}}, {576, "mdd0"},
    };
    for (const auto &field : fields)
        EXPECT_EQ(
            std::string_view(reinterpret_cast<char *>(&bytes[field.offset]), field.text.size()),
            field.text)
            << field.offset;
}

TEST(Eeprom, WritesInTurnsAndOnlyChanges) {
    const test_unit home;
    store_sites({"one", "two"});
    const int newest = eeprom_load();
    EXPECT_EQ(stored_site(), "two");
    eeprom_boot_data boot;
    ASSERT_EQ(eeprom_read_boot(&boot), 0);
    EXPECT_EQ(eeprom_write_boot(boot), 1);
    std::strcpy(boot.site_name, "three");
    EXPECT_EQ(eeprom_write_boot(boot), 0);
    EXPECT_EQ(eeprom_load(), 1 - newest);
}

TEST(Eeprom, ADamagedCopyIsNamedAndRepaired) {
    const test_unit home;
    store_sites({"one", "two"});
    const int newest = eeprom_load();
    const char *const partition = newest == 0 ? "calibration" : "calibration2";
    damage(partition);
    EXPECT_EQ(stored_site(), "one");
    EXPECT_THAT(eeprom_report_text(), HasSubstr(std::string(partition) + " is damaged"));

    // The same record again: nothing changed, but only one copy is left.
    eeprom_boot_data boot;
    ASSERT_EQ(eeprom_read_boot(&boot), 0);
    EXPECT_EQ(eeprom_write_boot(boot), 0);
    EXPECT_EQ(eeprom_load(), newest);
    EXPECT_EQ(stored_site(), "one");
}

TEST(Eeprom, ARecordThatWasNeverFilledInIsBuiltAndStoredWithTheNext) {
    const test_unit home;
    store_sites({"one"}); // the calibration record is all zeros
    ASSERT_GE(eeprom_load(), 0);
    eeprom_cal_data cal;
    EXPECT_EQ(eeprom_read_cal(&cal), -1);
    EXPECT_EQ(eeprom_flush_changes(), 0);
    ASSERT_GE(eeprom_load(), 0);
    EXPECT_EQ(eeprom_read_cal(&cal), 0);
    EXPECT_EQ(cal.setting_316, 160);
    EXPECT_EQ(stored_site(), "one");
}

TEST(Eeprom, AFailedStoreIsTriedAgain) {
    test_unit home("[flash]\ncalibration = 16K\ncalibration2 = 8K\n"); // too small
    eeprom_boot_data boot;
    eeprom_default_boot(&boot);
    std::strcpy(boot.site_name, "kept");
    EXPECT_EQ(eeprom_write_boot(boot), -1);
    std::ofstream(home.path() + "/machine.ini") << "[flash]\ncalibration2 = 16K\n";
    ASSERT_TRUE(home.reopen());
    EXPECT_EQ(eeprom_write_boot(boot), 0);
    EXPECT_EQ(stored_site(), "kept");
}

TEST(Eeprom, DecoderTablesKeepToTheirRows) {
    const test_unit home;
    store_sites({"one"});
    eeprom_cal_entry entry{0x01020301, 5, 6}; // asks to be stored
    EXPECT_EQ(eeprom_set_cal_entry(23, 1, &entry), 0);
    EXPECT_EQ(entry[0] & 0xff, 0U);
    eeprom_cal_entry other{2, 7, 8};
    EXPECT_EQ(eeprom_set_cal_entry(22, 1, &other), -1); // only in memory
    EXPECT_EQ(eeprom_set_cal_entry(24, 0, &other), -1);
    EXPECT_EQ(eeprom_set_cal_entry(~0U, 0, &other), -1);
    EXPECT_EQ(eeprom_get_cal_entry(0, 2, &other), -1);

    eeprom_cal_entry read{1, 0, 0}; // asks to read flash first
    EXPECT_EQ(eeprom_get_cal_entry(23, 1, &read), 0);
    EXPECT_EQ(read, (eeprom_cal_entry{0x01020301, 5, 6}));
    EXPECT_EQ(eeprom_get_cal_entry(22, 1, &read), 0);
    EXPECT_EQ(read, (eeprom_cal_entry{}));
}

} // namespace
