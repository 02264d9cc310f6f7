/*
 * Tests loading, saving, restoring and the change of drives on a file system in memory, with a
 * clock that the tests move. Most put files in place, call sv_load_master as the start of the
 * unit, set a variable, advance the clock by milliseconds and look at the files. The fixture
 * clears the volume and part of the master state before each test, but variables stay registered,
 * and so do switches such as the one for writing, which a test has to put back itself.
 */
#include "board/hwconfig/hwconfig.h"
#include "fs/posix/posix.h"
#include "fs/testing/memfs.h"
#include "runtime/commands/commands.h"
#include "runtime/servant/servant.h"
#include "runtime/timers/timers.h"
#include "sysvars/forms/files.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/internal.h"
#include "tests/support/in_task.h"
#include "tests/support/printed.h"

#include <string>
#include <utility>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

// The drive holds what the update file system leads to under its full path.
constexpr char safevars[] = "/appdrive/frm_data/safevars.sfm";
constexpr char master[] = "/frm_data/master.sfm";
constexpr char defaults[] = "/frm_data/default.sfm";

// Cuts the text at the first zero byte, because build_master pads the form with them; otherwise no
// check for the end of a form could match. A missing file gives "none".
std::string file(const char *path) {
    const auto found = memfs::the_volume().nodes.find(path);
    if (found == memfs::the_volume().nodes.end()) return "none";
    const std::string &data = found->second->data;
    return data.substr(0, data.find('\0'));
}

// Goes past the file calls straight into the volume, so it works while writes are made to fail,
// and the modification time can be chosen.
void put_file(const char *path, const std::string &text, std::uint32_t modify_time = 0) {
    memfs::the_volume().nodes[path] =
        std::make_shared<memfs::node>(memfs::node{text, false, modify_time});
}

// Registered by the first test that runs and used by all the others, since a name is registered
// once per process.
std::int32_t *number = nullptr;

class FormFiles : public testing::Test {
  protected:
    void SetUp() override {
        // Both mounts last for the whole process and lead to the same volume; only its files are
        // cleared for each test.
        static const int mounted = memfs::mount("/SAFE_UPD") + memfs::mount("/appdrive");
        ASSERT_EQ(mounted, 0);
        memfs::the_volume().nodes.clear();
        if (number == nullptr) number = sv_create_numeric(SV_SYSTEM, "number", 1, 0);
        *number = 0;
        forms::master().lock()->times_compared = false;
        forms::master().lock()->kept.clear();
        forms::master().lock()->kept_for_restart.reset();
    }
    void TearDown() override {
        // The drive has to work again before the clock moves. Otherwise a save that is still due
        // would fail and be tried again in the middle of the next test.
        memfs::the_volume().writes_left = -1;
        memfs::the_volume().unreadable.clear();
        kernel::advance(1'000); // nothing is left to save
        sysvars::master_form_read = false;
    }
};

// The delay runs from the first change and isn't started again by later ones. Value i is set at (i
// - 1) * 100 ms, so the save after about 500 ms finds 5, and the changes from 6 on lead to the
// second save.
TEST_F(FormFiles, AChangeIsSavedWithinASecondHoweverSteadilyOthersCome) {
    sv_load_master();
    kernel::advance(1'000);
    for (int i = 1; i <= 8; ++i) {
        set_sysvar_changed("number", std::to_string(i).c_str());
        kernel::advance(100);
    }
    EXPECT_NE(file(safevars).find("number=5\r\n"), std::string::npos);
    kernel::advance(500);
    EXPECT_NE(file(safevars).find("number=8\r\n"), std::string::npos);
    EXPECT_EQ(file(master), file(safevars));
}

// While the form's text is built the variables in front may change already.
TEST_F(FormFiles, WhatChangesDuringASaveIsSavedNext) {
    // The probe's function runs when its value is read for the form. Its name sorts behind
    // "number", so number=11 is already in the text when the function sets 12. That change has to
    // cause another save.
    static bool changes = false;
    static const sv_definition probe{"zz_probe", SV_F_UINT, sv_function(+[]() -> std::uint32_t {
                                         // Only one read sets the variable; otherwise each save
                                         // would bring about the next one.
                                         if (std::exchange(changes, false))
                                             set_sysvar_changed("number", "12");
                                         return 0;
                                     }),
                                     4};
    sv_register(SV_SYSTEM, {&probe, 1});
    sv_load_master();
    kernel::advance(1'000);
    changes = true;
    set_sysvar_changed("number", "11");
    kernel::advance(600);
    EXPECT_NE(file(safevars).find("number=11\r\n"), std::string::npos);
    kernel::advance(600);
    EXPECT_NE(file(safevars).find("number=12\r\n"), std::string::npos);
}

TEST_F(FormFiles, TheServerGetsAChangeOnceItAnswersAgain) {
    static int attempts = 0;
    // Fails twice and then succeeds, so three attempts are needed for the first change and no
    // fourth may follow in the next 130 seconds.
    sv_set_form_upload([](const char *) { return ++attempts < 3 ? -1 : 0; });
    hw_config.saves_forms_by_ftp = true;
    sv_load_master();
    set_sysvar_changed("number", "13");
    kernel::advance(130'000);
    EXPECT_EQ(attempts, 3);
    kernel::advance(130'000);
    EXPECT_EQ(attempts, 3);

    // A restart doesn't wait for the pause after an upload.
    for (const char *value : {"14", "15"}) {
        set_sysvar_changed("number", value);
        kernel::advance(1'000);
    }
    // The change to 14 went there, and the one to 15 still waits for the pause after that upload.
    EXPECT_EQ(attempts, 4);
    // The first call takes 15 there without waiting. The second finds nothing new and must not
    // upload again.
    for (int i = 0; i < 2; ++i) in_task(sv_upload_the_rest);
    EXPECT_EQ(attempts, 5);

    // Nor does a form lose its way that came for the restart.
    put_file(master, "frm_write_time=5\r\nnumber=8\r\n");
    sv_file_arrived("/appdrive/frm_data", "master.sfm");
    in_task(sv_upload_the_rest);
    EXPECT_EQ(attempts, 6);
    set_sysvar_changed("number", "16");
    kernel::advance(1'000);
    shutdown_hooks_run(0);
    in_task(sv_upload_the_rest);
    EXPECT_EQ(attempts, 7) << "what goes there beside the forms";
    EXPECT_EQ(sv_restore_form("/appdrive/frm_data/master.sfm", sv_restored::from_next_start), 0);
    in_task(sv_upload_the_rest);
    EXPECT_EQ(attempts, 8);
    // A restore for the next start stops all saving. The tests after this one share the process,
    // so the switch, the upload function and the board setting are put back.
    enable_disable_master_formfile_writing(true);
    sv_set_form_upload(nullptr);
    hw_config.saves_forms_by_ftp = false;
}

// The clock doesn't move between the change and the hooks, so the save that is found can only come
// from the hooks.
TEST_F(FormFiles, NothingIsLostByARestartRightAfterAChange) {
    sv_load_master();
    kernel::advance(1'000);
    set_sysvar_changed("number", "9");
    EXPECT_EQ(shutdown_hooks_run(5), 5);
    EXPECT_NE(file(safevars).find("number=9\r\n"), std::string::npos);
}

TEST_F(FormFiles, AFailedSaveIsTriedAgainAndCopiesNothing) {
    sv_load_master();
    kernel::advance(1'000);
    const std::string before = file(master);
    // No write succeeds from here on. The copy must keep its old text, since it is made only from
    // a form that was stored.
    memfs::the_volume().writes_left = 0;
    set_sysvar_changed("number", "3");
    kernel::advance(2'000);
    EXPECT_EQ(file(master), before);
    memfs::the_volume().writes_left = -1;
    kernel::advance(5'000);
    EXPECT_NE(file(master).find("number=3\r\n"), std::string::npos);

    // The call returns the previous setting: true here, and false when writing is turned on again
    // below. The change to 4 made in between isn't dropped but waits for that.
    EXPECT_TRUE(enable_disable_master_formfile_writing(false));
    set_sysvar_changed("number", "4");
    kernel::advance(2'000);
    EXPECT_EQ(file(master).find("number=4\r\n"), std::string::npos);
    EXPECT_FALSE(enable_disable_master_formfile_writing(true));
    kernel::advance(1'000);
    EXPECT_NE(file(master).find("number=4\r\n"), std::string::npos);
}

// One state of the drive before a start, and the value of `number` that the start must come to.
struct load_case {
    const char *safevars; // null: no such file
    const char *master;
    std::uint32_t master_time;
    int expected;
};

// The form in safevars normally wins over the copy. The copy's file time is compared with the
// write time in safevars: 1000001 is one second later and means nothing, while 1086401 is 86401
// seconds later, just over a day, and lets the copy win if it is whole. A text is taken as cut
// short when its last line has no line end, or when safevars lacks its write time.
TEST_F(FormFiles, TheBestFormIsLoaded) {
    constexpr const char *working = "frm_write_time=1000000\r\nnumber=1\r\n";
    constexpr const char *copy = "frm_write_time=999999\r\nnumber=2\r\n";
    constexpr load_case cases[] = {
        {working, copy, 1000001, 1},
        {working, nullptr, 0, 1},
        {working, copy, 1086401, 2}, // a day newer: somebody brought it
        {working, "", 1086401, 1},   // an upload that broke off
        {working, "frm_write_time=999999\r\nnumber=2", 1086401, 1},
        {"", copy, 1000001, 2}, // cut short
        {"number=1\r\n", copy, 1000001, 2},
        {nullptr, "number=2\r\n", 5, 2},
        {nullptr, nullptr, 0, 3},
    };
    // The last resort, which only the case without either form reaches.
    put_file(defaults, "number=3\r\n");
    for (const load_case &each : cases) {
        memfs::the_volume().nodes.erase(safevars);
        memfs::the_volume().nodes.erase(master);
        if (each.safevars != nullptr) put_file(safevars, each.safevars);
        if (each.master != nullptr) put_file(master, each.master, each.master_time);
        // The file times are compared once per start, so each case has to look like a new start.
        forms::master().lock()->times_compared = false;
        *number = 0;
        // The name is given in capitals and with an index, and must still find the variable.
        EXPECT_EQ(sv_load_specific(0, "NUMBER[0]"), 0);
        EXPECT_EQ(*number, each.expected) << "case " << &each - cases;
    }
}

// Setting number_of_all to 7 sets `number` to 7 as well. Taken simply line by line, the first form
// would end with 7, but it names `number` itself, so 5 has to stay. The second form doesn't name
// it and gets 7.
TEST_F(FormFiles, ASettingThatSetsOthersLeavesThoseThatTheFormNames) {
    static sv_int all{0};
    static const sv_definition row{
        "number_of_all", SV_SIGNED | SV_SETS_OTHERS, &all, 4, 1, [](const sv_change &change) {
            set_sysvar("number", std::to_string(change.number).c_str());
        }};
    sv_register(SV_SYSTEM, {&row, 1});
    forms::apply("number=5\r\nnumber_of_all=7\r\n", "test", {}, nullptr);
    EXPECT_EQ(*number, 5);
    forms::apply("number_of_all=7\r\n", "test", {}, nullptr);
    EXPECT_EQ(*number, 7);
}

// Firmware without alarms stored settings that nobody had chosen.
TEST_F(FormFiles, AUnitThatHadNoAlarmsYetHasThemAfterItsUpgrade) {
    static std::int32_t *const enabled = sv_create_numeric(SV_SYSTEM, "alm_enable", 1, 0);
    static std::int32_t *const address = sv_create_numeric(SV_SYSTEM, "alm_address", 3, 0);
    // Each case starts from the addresses 1, 2, 3 with alarms off. A form with a write time but
    // without alm_enable changes no address. With alm_enable=0 a first element of 0 is passed over
    // while the others are taken, and a first element of 04 is taken as 4. With alm_enable=2 all
    // zeros count. Without a write time the form is taken as it stands, and the elements it
    // doesn't name keep 2 and 3.
    const struct {
        const char *form;
        std::array<int, 3> address;
    } cases[] = {
        {"frm_write_time=1\r\nalm_address[0]=0,0,0\r\n", {1, 2, 3}},
        {"frm_write_time=1\r\nalm_address[0]=0,0,0\r\nalm_enable=0\r\n", {1, 0, 0}},
        {"frm_write_time=1\r\nalm_address[0]=0,0,0\r\nalm_enable=2\r\n", {0, 0, 0}},
        {"frm_write_time=1\r\nalm_address[0]=04,0,0\r\nalm_enable=0\r\n", {4, 0, 0}},
        {"alm_address[0]=0\r\n", {0, 2, 3}}, // what somebody wrote down
    };
    for (const auto &each : cases) {
        *enabled = 0;
        // The case before has changed the addresses, so they are set again to show which ones a
        // form leaves alone.
        for (int i = 0; i < 3; ++i) address[i] = i + 1;
        put_file("/frm_data/mine.sfm", each.form);
        EXPECT_EQ(dfile("/appdrive/frm_data/mine.sfm"), 0);
        EXPECT_THAT(std::span(address, 3), testing::ElementsAreArray(each.address)) << each.form;
    }
}

// However old it is.
TEST_F(FormFiles, ABackupHoldsAtOnceOrFromTheNextStartOn) {
    constexpr char backup[] = "/appdrive/frm_data/backup.sfm";
    // The clock stands at 400 days and the backup was written at second 1000, so its age would
    // tell against it if it were compared.
    timer_set_wall_seconds(400 * 86400);
    sv_load_master();
    kernel::advance(1'000);
    put_file("/frm_data/backup.sfm", "frm_write_time=1000\r\nnumber=31\r\n");
    set_sysvar_changed("number", "30");
    EXPECT_EQ(sv_restore_form(backup, sv_restored::at_once), 0);
    // Restored at once, the values hold without a restart, and later changes such as 32 are saved
    // as usual.
    EXPECT_EQ(*number, 31);
    set_sysvar_changed("number", "32");
    kernel::advance(1'000);
    EXPECT_NE(file(safevars).find("number=32\r\n"), std::string::npos);

    // From here on nothing is saved, so 33 reaches neither file and both hold the same form until
    // the restart.
    EXPECT_EQ(sv_restore_form(backup, sv_restored::from_next_start), 0);
    set_sysvar_changed("number", "33");
    kernel::advance(1'000);
    EXPECT_EQ(file(safevars), file(master));
    // The broken copy has the newest file time of all, but it isn't whole, so the backup in
    // safevars is loaded.
    put_file(master, "frm_write", timer_wall_seconds()); // the power failed while it was written
    forms::master().lock()->times_compared = false;
    EXPECT_EQ(sv_load_specific(0, "number"), 0);
    EXPECT_EQ(*number, 31);
    enable_disable_master_formfile_writing(true);

    // Neither a text that isn't a form nor a missing file may be taken over, whichever way of
    // restoring is asked for.
    put_file("/frm_data/backup.sfm", "a picture");
    EXPECT_EQ(sv_restore_form(backup, sv_restored::from_next_start), -1);
    EXPECT_EQ(sv_restore_form("/appdrive/frm_data/none.sfm", sv_restored::at_once), -1);
}

TEST_F(FormFiles, AnUploadedFormWaitsTenMinutesForItsRestart) {
    const std::string uploaded = "frm_write_time=5\r\nnumber=8\r\n";
    sv_load_master();
    kernel::advance(1'000);
    // The file is stored as master.sfm but announced in capitals, so the name has to be recognised
    // in either case.
    const auto upload = [&] {
        put_file(master, uploaded);
        sv_file_arrived("/appdrive/frm_data", "MASTER.SFM");
    };
    upload();
    set_sysvar_changed("number", "41");
    // Nine of the ten minutes have passed. The uploaded form is already in safevars, and the
    // change to 41 may not replace it, not even through the shutdown hooks.
    kernel::advance(9 * 60'000);
    EXPECT_EQ(file(safevars), uploaded);
    shutdown_hooks_run(0);
    EXPECT_EQ(file(safevars), uploaded);
    // That makes eleven minutes without a restart, so the wait is over and the change that was
    // held back is saved.
    kernel::advance(2 * 60'000); // there is no restart
    EXPECT_NE(file(safevars).find("number=41\r\n"), std::string::npos);
    upload();
    // After the ten minutes the uploaded form still stays until something is set; 42 is then saved
    // without a further wait.
    kernel::advance(20 * 60'000); // nothing was set
    EXPECT_EQ(file(safevars), uploaded);
    set_sysvar_changed("number", "42");
    kernel::advance(1'000);
    EXPECT_NE(file(master).find("number=42\r\n"), std::string::npos);
    // An upload that broke off must not get into safevars, which still holds 42. The first part is
    // empty; the second has a write time but ends inside a line.
    for (const char *const part : {"", "frm_write_time=1000000\r\nnum"}) { // it broke off
        put_file(master, part);
        sv_file_arrived("/appdrive/frm_data", "master.sfm");
        EXPECT_NE(file(safevars).find("number=42\r\n"), std::string::npos) << part;
    }
}

// Nobody has registered `service` when the form is loaded, so its line is kept and written again
// with the next save. Once the variable exists, sv_load_late gives it 4 and 5 from that line.
TEST_F(FormFiles, SettingsOfServicesThatDidNotStartSurviveASave) {
    put_file(safevars, "frm_write_time=1\r\nnumber=1\r\nservice[0]=4,5\r\n");
    sv_load_master();
    set_sysvar_changed("number", "2");
    kernel::advance(1'000);
    EXPECT_NE(file(safevars).find("service[0]=4,5\r\n"), std::string::npos);
    const std::int32_t *service = sv_create_numeric(SV_SYSTEM, "service", 2, 0);
    sv_load_late();
    EXPECT_EQ(service[1], 5);
}

// A unit with fewer cameras stands in for another one.
TEST_F(FormFiles, SettingsOfCamerasThatAUnitLacksStayInTheForm) {
    static const std::int32_t *const modes = sv_create_numeric(SV_SYSTEM, "modes", 2, 0);
    static char **const titles = sv_create_string_array_ns(SV_SYSTEM, "titles", 2, 8, 0);
    // What is left when two elements are taken from each list: the line "modes[0]=1,2,3,4" leaves
    // 3,4 from index 2 on. The comma inside "c," belongs to the string and must not divide it.
    constexpr char of_others[] = "\r\nmodes[2]=3,4\r\nmodes[4]=5\r\ntitles[2]=\"c,\",\"d\"\r\n";
    put_file(safevars, "frm_write_time=1\r\nmodes[0]=1,2,3,4\r\nmodes[4]=5\r\n"
                       "titles[0]=\"a\",\"b\",\"c,\",\"d\"\r\n");
    // The second round loads the form that the first has written, so lines that were already
    // divided must survive as well. The value differs so that each round causes a save.
    for (const char *const value : {"1", "2"}) { // it starts twice
        sv_load_master();
        set_sysvar_changed("number", value);
        kernel::advance(1'000);
        EXPECT_NE(file(safevars).find("\r\nmodes[0]=1,2\r\n"), std::string::npos);
        EXPECT_TRUE(file(safevars).ends_with(of_others)) << file(safevars);
    }
    EXPECT_EQ(modes[1], 2);
    EXPECT_STREQ(titles[1], "b");
    // As a service that starts late has it.
    put_file(safevars, "frm_write_time=1\r\nm_modes[0]=1,2,3\r\n");
    sv_load_master();
    // The whole line was kept while the name was unknown. Now two of its elements belong to the
    // variable, and only the third stays behind as m_modes[2]=3.
    sv_create_numeric(SV_SYSTEM, "m_modes", 2, 0);
    sv_load_late();
    set_sysvar_changed("number", "3");
    kernel::advance(1'000);
    EXPECT_NE(file(safevars).find("\r\nm_modes[2]=3\r\n"), std::string::npos);
}

// The start finds an empty drive, and the settings show up before the first save. They have to be
// loaded, with the unknown service_b kept, rather than replaced by the unit's zero.
TEST_F(FormFiles, ADriveThatComesLateKeepsItsSettings) {
    sv_load_master();
    put_file(safevars, "frm_write_time=1\r\nnumber=6\r\nservice_b=7\r\n");
    kernel::advance(1'000);
    EXPECT_EQ(*number, 6);
    EXPECT_NE(file(safevars).find("number=6\r\n"), std::string::npos);
    EXPECT_NE(file(safevars).find("service_b=7\r\n"), std::string::npos);
}

TEST_F(FormFiles, SettingsThatCantBeReadAtTheStartAreLoadedOnceTheyCan) {
    constexpr char stored[] = "frm_write_time=1\r\nnumber=6\r\n";
    put_file(safevars, stored);
    put_file(defaults, "number=3\r\n");
    // The file is there but can't be read. That differs from a missing one: the defaults are
    // loaded, yet nothing may be written in its place.
    memfs::the_volume().unreadable = safevars;
    sv_load_master();
    EXPECT_EQ(*number, 3);
    set_sysvar_changed("number", "4");
    kernel::advance(10'000);
    EXPECT_EQ(file(safevars), stored);
    EXPECT_EQ(*number, 4);
    memfs::the_volume().unreadable.clear();
    kernel::advance(5'000);
    // The stored 6 wins over the 4 that was set while the file couldn't be read.
    EXPECT_EQ(*number, 6);
}

TEST_F(FormFiles, ADriveWithoutSettingsGetsThoseOfTheUnit) {
    sv_load_master();
    set_sysvar_changed("number", "7");
    kernel::advance(1'000);
    // The card is empty, so the unit's settings are written to it without any variable being
    // changed.
    memfs::the_volume().nodes.clear(); // a new card
    sv_drive_arrived();
    kernel::advance(1'000);
    EXPECT_NE(file(safevars).find("number=7\r\n"), std::string::npos);

    fs_umount("/appdrive");
    memfs::the_volume().nodes.clear();
    fs_mount("", "/appdrive", "MEM_FS");
    // This card brings a form that the unit has never read or written, so it stays as it is
    // although the unit has settings.
    put_file(safevars, "frm_write_time=1\r\nnumber=5\r\n"); // another unit's
    sv_drive_arrived();
    kernel::advance(1'000);
    EXPECT_NE(file(safevars).find("number=5\r\n"), std::string::npos);
}

using card = decltype(memfs::the_volume().nodes);

// Changes the card while the unit runs: unmount, other files, mount, report. The second that
// follows is enough for a save that the arrival causes, so callers can look at the files straight
// away.
void put_in(const card &files) {
    fs_umount("/appdrive");
    EXPECT_FALSE(sv_owns_drive()) << "there is none";
    memfs::the_volume().nodes = files;
    fs_mount("", "/appdrive", "MEM_FS");
    sv_drive_arrived();
    kernel::advance(1'000);
}

// Takes the card by value and gives it a new node. Copies of a card share their nodes, so changing
// the text in place would change the other cards too.
card with(card files, const char *path, const std::string &text) {
    files[path] = std::make_shared<memfs::node>(memfs::node{text});
    return files;
}

// "Is it the card or the slot?"
TEST_F(FormFiles, AnotherUnitsCardKeepsItsSettingsUntilTheNextStart) {
    sv_load_master();
    set_sysvar_changed("number", "7");
    kernel::advance(1'000);
    const auto own = memfs::the_volume().nodes;

    const std::string settings = "frm_write_time=1\r\nnumber=5\r\n";
    // The visitor differs from the unit's own card in its settings and in the owner file.
    const card visitor =
        with(with(own, safevars, settings), "/appdrive/frm_data/owner.txt", "K1\r\n");
    put_in(visitor);
    EXPECT_FALSE(sv_owns_drive());
    // The unit takes the change to 8 for itself, but even after ten seconds it may not be written
    // on the other unit's card. A restore would write there too, and is refused.
    set_sysvar_changed("number", "8");
    kernel::advance(10'000);
    EXPECT_EQ(file(safevars), settings);
    EXPECT_EQ(sv_restore_form("/appdrive/frm_data/master.sfm", sv_restored::from_next_start), -1);
    EXPECT_EQ(*number, 8);
    // Back on its own card, the unit saves the 8 that had to wait.
    put_in(own);
    EXPECT_NE(file(safevars).find("number=8\r\n"), std::string::npos);

    const auto with_eight = memfs::the_volume().nodes;
    put_in({}); // a new one gets all, and what is set now
    set_sysvar_changed("number", "9");
    kernel::advance(1'000);
    // This card brings 8, which the unit itself wrote before 9 was set. It is known to be older
    // and gets the 9.
    put_in(with_eight);
    EXPECT_NE(file(safevars).find("number=9\r\n"), std::string::npos);

    put_in(visitor);
    // Loading stands for a restart, which makes the visitor the unit's drive: 5 is loaded, and
    // changes are saved there from now on.
    sv_load_master(); // the next start
    EXPECT_EQ(*number, 5);
    set_sysvar_changed("number", "6");
    kernel::advance(1'000);
    EXPECT_NE(file(safevars).find("number=6\r\n"), std::string::npos);
    // The visitor comes back with the 5 that was read at the start. By now that is the unit's own
    // earlier text, so the drive counts as its own.
    put_in(visitor);
    EXPECT_TRUE(sv_owns_drive());
}

// A second one of the unit's own, from a drawer or from the repairs.
TEST_F(FormFiles, ACardThatWasOutSinceTheStartIsNeitherForgottenNorBelieved) {
    const auto set = [](const char *value) {
        set_sysvar_changed("number", value);
        kernel::advance(1'000);
    };
    const auto holds = [](const char *path, const char *value) {
        return file(path).find(std::string("number=") + value + "\r\n") != std::string::npos;
    };
    constexpr char old_form[] = "/frm_data/master.old";
    sv_load_master();
    set("7");
    // A copy of the card with 7 on it, a text that the unit wrote itself. That is why this card is
    // known whenever it comes back.
    const card first = memfs::the_volume().nodes;
    put_in(first);
    EXPECT_FALSE(sv_drive_is_unknown());

    // No form with 4 was read or written since the start, so it can't be told whether 4 or 7 is
    // newer, and the 4 stays.
    put_in(with(first, safevars, "frm_write_time=1\r\nnumber=4\r\n"));
    EXPECT_TRUE(sv_drive_is_unknown());
    EXPECT_TRUE(holds(safevars, "4")) << "from the next start on";
    const card second = memfs::the_volume().nodes;
    put_in(first);
    EXPECT_FALSE(sv_drive_is_unknown());

    put_in(second);
    EXPECT_TRUE(sv_drive_is_unknown());
    // Putting the card in alone makes no copy; only the change to 8 moves the 4 to the old form.
    EXPECT_EQ(file(old_form), "none");
    set("8");
    EXPECT_TRUE(holds(safevars, "8") && holds(old_form, "4"));
    // Now the card holds 8 beside the old 4. Although the unit wrote that 8 itself, the card still
    // counts as unknown when it comes back.
    const card changed = memfs::the_volume().nodes;
    put_in(changed);
    EXPECT_TRUE(sv_drive_is_unknown()) << "its contacts are loose";
    put_in(first);
    set("9");
    put_in(changed);
    EXPECT_TRUE(sv_drive_is_unknown());
    // The 8 is the unit's own older value and gives way to 9. It must not take the place of the 4,
    // which exists nowhere else.
    EXPECT_TRUE(holds(safevars, "9") && holds(old_form, "4"));

    const char *const third = "frm_write_time=1\r\nnumber=3\r\n";
    // Both forms on this card say 3. Even with a failing write the 6 has to be stored and the 3
    // has to be found in the old form.
    put_in(with(with(first, safevars, third), master, third));
    memfs::the_volume().writes_left = 0; // it is full
    memfs::the_volume().fails_once = true;
    set("6");
    memfs::the_volume().fails_once = false;
    EXPECT_TRUE(holds(safevars, "6") && holds(old_form, "3"));

    // Here master.sfm is the only form on the card. While nothing can be written it has to stay in
    // its place with the 2, and once writes succeed the next try stores 5 and leaves 2 in the old
    // form.
    card older = with(first, master, "frm_write_time=1\r\nnumber=2\r\n");
    older.erase(safevars);
    put_in(older);
    memfs::the_volume().writes_left = 0;
    set("5");
    EXPECT_TRUE(holds(master, "2")) << "the unit would start without settings";
    memfs::the_volume().writes_left = -1;
    kernel::advance(5'000);
    EXPECT_TRUE(holds(safevars, "5") && holds(old_form, "2"));
}

TEST_F(FormFiles, WhatIsSubmittedForLaterServicesIsKept) {
    // Runs a line as the console would, in a task of its own, and returns what it printed.
    const auto command = [](const char *line) {
        return printed([line](std::FILE *console) {
            in_task([=] {
                OS_THREAD_STDOUT_SET(console);
                tn_cmd_run_line(line);
            });
        });
    };
    posix::mkdir("/appdrive/frm_data");
    put_file("/frm_data/sfm1",
             "number=1\r\nother_a=2\r\nother_b=3\r\nother_c[0]=1,2,3\r\n"); // of old firmware
    sv_load_master();
    // `number` has a single element, so number[7] is the one line that is refused. The other_
    // names are merely unknown, and their lines are kept.
    put_file("/frm_data/mine.sfm", "number=4\r\nother_b=5\r\nother_c[1]=5\r\nnumber[7]=1\r\n");
    const std::string said = command("parseform mine.sfm");
    EXPECT_NE(said.find("unknown variable other_b,"), std::string::npos) << said;
    EXPECT_NE(said.find("1 lines refused"), std::string::npos) << said;
    EXPECT_EQ(command("writeform"), "");
    // The new other_b=5 replaces the line with 3 and goes to the end. other_c[1]=5 covers only one
    // of three elements, so the older line stays in front of it.
    EXPECT_TRUE(file(safevars).ends_with(
        "\r\nother_a=2\r\nother_c[0]=1,2,3\r\nother_b=5\r\nother_c[1]=5\r\n"))
        << file(safevars);
    const std::int32_t *later = sv_create_numeric(SV_SYSTEM, "other_b", 1, 0);
    EXPECT_EQ(sv_load_specific(0, "other_b"), 0);
    EXPECT_EQ(*later, 5);
    const std::int32_t *list = sv_create_numeric(SV_SYSTEM, "other_c", 3, 0);
    sv_load_late();
    // The kept lines are applied in their order: 1,2,3 first, then 5 at index 1, which gives
    // 1,5,3.
    EXPECT_THAT(std::span(list, 3), testing::ElementsAre(1, 5, 3));

    // With a working drive the command printed nothing; a failed save has to be reported.
    memfs::the_volume().writes_left = 0;
    EXPECT_NE(command("writeform").find("error writing"), std::string::npos);
}

TEST_F(FormFiles, FactorySettingsAndFormsFromOutside) {
    sv_load_master();
    kernel::advance(1'000);
    put_file("/frm_data/mine.sfm", "number=9\r\n");
    EXPECT_EQ(dfile("/appdrive/frm_data/mine.sfm"), 0);
    EXPECT_EQ(*number, 9);
    EXPECT_EQ(dfile("/appdrive/frm_data/nothing.sfm"), 253);

    // sfm2 is put there first, but the files are taken by name, so 22 is set last and stays.
    put_file("/frm_data/sfm2", "number=22\r\n");
    put_file("/frm_data/sfm1", "number=11\r\n");
    system_find_sfm_files();
    EXPECT_EQ(*number, 22);

    factory_restore_hooks_run();
    set_sysvar_changed("number", "10");
    kernel::advance(1'000);
    // Both forms are gone, and the change to 10 brings neither back: "none" twice. Writing is then
    // turned on again for the tests that follow.
    EXPECT_EQ(file(safevars) + file(master), "nonenone");
    enable_disable_master_formfile_writing(true);
}

} // namespace
