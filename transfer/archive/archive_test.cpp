// Archives of a recording store, to a server that fails in every way.
#include "transfer/archive/archive.h"

#include "alarms/events/database.h"
#include "alarms/events/events.h"
#include "alarms/services/services.h"
#include "board/eeprom/eeprom.h"
#include "board/systemstate/systemstate.h"
#include "drives/setup/setup.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "fs/tree/tree.h"
#include "fs/update/update.h"
#include "net/interfaces/interfaces.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/protect/internal.h"
#include "store/testing/recording.h"
#include "tests/support/cgi.h"
#include "transfer/archive/copied.h"
#include "transfer/archive/copy.h"
#include "transfer/archive/manager.h"
#include "transfer/archive/selected.h"
#include "transfer/archive/settings.h"
#include "transfer/archive/userevents.h"

#include <deque>
#include <functional>
#include <map>
#include <regex>

#include <gtest/gtest.h>

using namespace archives;

namespace {

using testing_store::start;
// Tests archives with a store and an event database on a small FAT disk, and with a server that is
// played in memory. SetUpTestSuite builds drive, stores and services once; SetUp empties store,
// database and lists and leaves one event that awaits its archive. Many tests let run() copy it
// under some trouble, then look at the result, at the event's mark and at what lies on the server.
// Later ones ask by lists and pages, use sticks, or let the task run by the clock. Settings and
// drive names outlast a test.
constexpr std::uint32_t seconds_each = 60; // of a partition

// A target in memory that does what its fields say. The answers are used up one by one by
// partition files, while whatever goes to a place with /AUTO/ in it, the logs of the database's
// events, gets answer_to_log. The count in sent grows with each partition file that was taken
// whole, also with a repeated one; beside partitions(), the files that lie there, it shows whether
// something was copied twice.
class server : public archive_target {
  public:
    std::map<std::string, std::string> files;
    std::deque<put_result> answers; // to partition files; then all is well
    put_result answer_to_log = put_result::done;
    std::function<void()> in_between;
    int sent = 0;
    bool has_every_name = false;
    bool can_be_read = true;
    bool tells_sizes = true;

    std::string name() const override { return "server"; }
    std::string identity() const override { return "server"; }
    std::string log_header() const override { return ""; }
    put_result put(const std::string &local, const std::string &place) override {
        // Read before in_between runs: a test can change the source in the middle of a copy, and
        // the server still gets the earlier bytes.
        const std::string text = fs_read_file(local.c_str()).value_or("");
        const bool is_partition = place.ends_with(".PAR");
        // Exchanged for an empty one before the call, so it runs at the first partition file and
        // not at the next ones.
        if (is_partition && in_between) std::exchange(in_between, {})();
        put_result answer = put_result::done;
        if (is_partition && !answers.empty()) {
            answer = answers.front();
            answers.pop_front();
        }
        if (place.find("/AUTO/") != place.npos) answer = answer_to_log;
        if (answer == put_result::done) sent += is_partition ? 1 : 0;
        // A refusal leaves the place as it was. A failed or lost transfer leaves the first half of
        // the file there, in place of whatever had that name.
        if (answer != put_result::refused)
            files[place] = answer == put_result::done ? text : text.substr(0, text.size() / 2);
        return answer;
    }
    std::int64_t size_of(const std::string &place) override {
        // The answers differ: -1 is a free name, unknown_size a file of which the server can't say
        // how long it is, and 5 pretends that a file is there, whatever the name.
        if (has_every_name) return 5;
        if (!files.contains(place)) return -1;
        return tells_sizes ? static_cast<std::int64_t>(files[place].size()) : unknown_size;
    }
    // What lies from end_length bytes before the given size on, so that a copy can be recognised
    // by its end. When the size is below end_length, the difference becomes a huge offset; min()
    // brings it back to the file's end and the answer is an empty string. No value at all means
    // that the server doesn't let files be read.
    std::optional<std::string> end_of(const std::string &place, std::int64_t size) override {
        if (!can_be_read) return std::nullopt;
        const std::string &file = files[place];
        return file.substr(std::min(file.size(), static_cast<std::size_t>(size - end_length)));
    }
    void remove(const std::string &place) override { files.erase(place); }

    int partitions() const { return count(".PAR"); }
    int count(std::string_view part) const {
        return static_cast<int>(std::ranges::count_if(
            files, [&](const auto &each) { return each.first.find(part) != each.first.npos; }));
    }
};

// Three partitions of a minute each lie on the drive, and an event that reaches into two of them.
class Archives : public testing::Test {
  protected:
    // The order matters. Clock and drive come first, then the stores on that drive, then the names
    // under which logs, lists and database find it, and the archives last. The primary store has
    // five partitions of 1 MiB and the second one two, so recordings take 7 of the disk's 10 MiB
    // and the rest is left for database, lists and logs.
    static void SetUpTestSuite() {
        log_set_direct_output([](const char *, std::size_t) {});
        static_cast<void>(disk());
        testing_store::set_clock(start);
        ASSERT_TRUE(testing_store::mount_new_drive());
        ASSERT_EQ(testing_fat::write_file("/hdd0/vidcfg.ini", R"(
            [partition 0]
            path=/hdd0/video
            max_blocks=5
            file_size=1048576
            disk_offset=0
            [partition 1]
            path=/hdd0/second
            max_blocks=2
            file_size=1048576
            disk_offset=0
            record_domain=2)"),
                  0);
        check_required_record_domains({1, 2});
        ASSERT_EQ(fs_init_realms("/hdd0/vidcfg.ini", false), 2);
        kernel::settle();
        for (const char *role : {"/logdrive", "/datadrive", "/dbase_drive"})
            ASSERT_EQ(fs_set_logname(role, "/hdd0"), 0);
        ASSERT_EQ(update_fs_register() + fs_mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
        posix::mkdir("/hdd0/logs");
        std::strcpy(eeprom_boot.dbasedrive, "hdd0");
        dbase_start();
        download_sysvars_init();
        // No timed runs unless a test sets them; otherwise the task could take events that a test
        // wants to copy by itself.
        settings.timed = 0;
        download_init();
    }
    // The database lets go of its files before the drive beneath them is unmounted and unplugged.
    static void TearDownTestSuite() {
        the_database().lock()->close();
        the_database().lock()->use("");
        fs_umount("/SAFE_UPD");
        fs_umount("/HDD0");
        disk().unplug();
    }
    // Made at the first call and kept for the whole program. Tests also come here to stop the
    // disk's writes.
    static testing_fat::cut_disk &disk() {
        static testing_fat::cut_disk the_disk(10 << 20);
        return the_disk;
    }

    // Tests with several cases call this again for each. It doesn't touch there_, so they put a
    // new server there themselves. The two files that are removed hold what archives remember:
    // partition.txt the copies that were made, user.dbf the events of lists. If they stayed, a
    // case would begin with the knowledge of the one before it.
    void SetUp() override {
        fs_reinitialise_realms();
        kernel::settle(); // that also forgets the events, a little later
        dbase_reset_all();
        posix::unlink("/hdd0/logs/partition.txt");
        posix::unlink("/hdd0/dbase/user.dbf");
        for (std::uint32_t i = 0; i < 3; ++i) record_partition(start + i * seconds_each);
        timer_set_wall_seconds(start + 3 * seconds_each + 10);
        db_event event;
        // The event lasts from 55 to 65 seconds after start. The first partition ends at 60, so
        // two files belong to it.
        event.time = start + seconds_each - 5;
        event.post_seconds = 10;
        event.name = "Door";
        event.archive = EVENT_AWAITS_ARCHIVE;
        event_ = dbase_add_event(event);
        ASSERT_EQ(waiting_events(false).size(), 1U);
    }
    static std::string sound_of(std::uint32_t number, int camera) {
        return str_printf("sound %u of camera %d", number, camera);
    }
    // Of cameras 1 and 2, or of one.
    static void record_partition(std::uint32_t from, rec_domain domain = REC_DOMAIN_PRIMARY,
                                 int only = 0) {
        timer_set_wall_seconds(from);
        fs_write_control *const wc = fs_open_write(true, domain);
        // This move gives the recording a partition of its own, and the one after the loop ends
        // it, so that a later recording doesn't go on in it.
        fs_move_to_next_write_partition(wc);
        for (std::uint32_t i = 0; i < seconds_each; ++i) {
            // Even seconds are camera 1's and odd ones camera 2's: picture 55 is of camera 2.
            const int camera = only != 0 ? only : 1 + static_cast<int>(i % 2);
            EXPECT_EQ(fs_write_pic(wc, testing_store::make_picture(i, from + i, camera, 1000)),
                      FS_WRITTEN);
            write_sound(wc, sound_of(i, camera), camera, from + i);
        }
        fs_move_to_next_write_partition(wc);
        fs_close_write(wc);
    }
    static void write_video(fs_write_control *wc, std::uint32_t number, std::uint32_t seconds,
                            pic_format format, int camera = 1) {
        // The made-up picture stays as it is, and its header is loaded, changed and stored in
        // place. The format there tells whether a picture is whole or needs those before it.
        auto picture = testing_store::make_picture(number, seconds, camera, 1000);
        const auto head = std::span(picture).first<pic_header_size>();
        pic_struct header = pic_header_load(head);
        header.vid_format = format;
        pic_header_store(head, header);
        EXPECT_EQ(fs_write_pic(wc, picture), FS_WRITTEN);
    }
    static void write_sound(fs_write_control *wc, const std::string &sound, int camera,
                            std::uint32_t seconds) {
        // Header and sound go to the store in one piece. The vector begins with the header's size,
        // so that aud_header_store has room to write; the sound is appended behind it.
        std::vector<std::uint8_t> audio(aud_header_size);
        aud_header_store({.type = 100,
                          .channel = static_cast<std::uint32_t>(camera),
                          .length = static_cast<std::uint32_t>(sound.size()),
                          .seconds = seconds},
                         audio.data());
        audio.insert(audio.end(), sound.begin(), sound.end());
        EXPECT_EQ(fs_write_audio(wc, audio), FS_WRITTEN);
    }

    bool is_marked() const {
        stored_event found;
        dbase_read_event(event_, &found);
        return found.event.archive > EVENT_AWAITS_ARCHIVE;
    }
    // Asks the database anew at each call, so a second run works with what the first one left: an
    // event that has been marked isn't among them any more.
    result run() { return download_files(there_, waiting_events(false), 0); }

    server there_;
    std::uint64_t event_ = 0;
};

// In the first case the second file arrives by half; the next run writes it again under the same
// name, so two files lie there. In the last case the server refuses that name in the next run. The
// copy then takes another one, and three files lie there: a whole one, the half, and the whole
// second one. In both, two whole files were sent.
TEST_F(Archives, CountOnceEverythingIsThere) {
    using enum put_result;
    const struct {
        const char *what;
        std::deque<put_result> first, second; // of two runs
        int sent, files;
        bool tells_sizes = true;
    } cases[] = {
        {"it is full at the second file", {done, failed}, {}, 2, 2},
        {"it goes away", {lost}, {}, 2, 2},
        {"it goes away, and tells no sizes", {done, lost}, {}, 2, 2, false},
        {"it keeps the half file", {done, failed}, {refused}, 2, 3},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.what);
        SetUp();
        there_ = server();
        there_.tells_sizes = each.tells_sizes;
        there_.answers = each.first;
        EXPECT_EQ(run(), RUN_INCOMPLETE);
        EXPECT_FALSE(is_marked());
        there_.answers = each.second;
        EXPECT_EQ(run(), RUN_DONE);
        EXPECT_TRUE(is_marked());
        // Counted over both runs: a partition that arrived whole in the first isn't sent again in
        // the second.
        EXPECT_EQ(there_.sent, each.sent);
        EXPECT_EQ(there_.partitions(), each.files);
        EXPECT_EQ(waiting_events(false).size(), 0U);
    }
}

// Only the log tells where its files lie, and their watermarks.
TEST_F(Archives, DontCountWithoutTheEventsLog) {
    for (const put_result trouble : {put_result::lost, put_result::refused}) {
        SCOPED_TRACE(static_cast<int>(trouble));
        SetUp();
        there_ = server();
        there_.answer_to_log = trouble;
        EXPECT_EQ(run(), RUN_INCOMPLETE);
        EXPECT_FALSE(is_marked());
        there_.answer_to_log = put_result::done;
        EXPECT_EQ(run(), RUN_DONE);
        EXPECT_TRUE(is_marked());
        // Both partitions arrived in the first run, when the log didn't. The second run brings the
        // log alone.
        EXPECT_EQ(there_.sent, 2);
    }
}

TEST_F(Archives, BringTheEventsLogFromADriveThatTakesNone) {
    // There is no drive of that name, so the log can be written neither in its usual folder nor,
    // until /tempdrive leads to the disk, in the other one. Without a log the event may not count.
    ASSERT_EQ(fs_set_logname("/logdrive", "/away"), 0);
    ASSERT_EQ(fs_set_logname("/tempdrive", "/away"), 0);
    EXPECT_EQ(run(), RUN_INCOMPLETE);
    EXPECT_FALSE(is_marked());
    ASSERT_EQ(fs_set_logname("/tempdrive", "/hdd0"), 0);
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_TRUE(is_marked());
    EXPECT_EQ(there_.count("/AUTO/"), 1);
    // The name belongs to the whole program, and later tests need their logs on the disk.
    ASSERT_EQ(fs_set_logname("/logdrive", "/hdd0"), 0);
}

TEST_F(Archives, LeaveWhatLiesThere) {
    const auto events = waiting_events(false);
    // A partition's place on the server: the event's folder, the store's name, and the path that
    // the file has below the store's root.
    const std::string place =
        events[0].folder + "/Primary" + events[0].files[0].path.substr(std::strlen("/hdd0/video"));
    there_.files[place] = "another one of that name";
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_EQ(there_.files[place], "another one of that name");
    std::string other = place;
    // The copy takes a name beside the one that is in use: for a.PAR it is a_2.PAR.
    other.insert(other.rfind('.'), "_2");
    EXPECT_EQ(there_.files[other], fs_read_file(events[0].files[0].path.c_str()));
}

// A bus leaves its depot in the middle of a file. The next one's server has the same address, and a
// recording of that name from this morning.
TEST_F(Archives, ReplaceNothingAtTheNextDepot) {
    const auto events = waiting_events(false);
    const auto &files = events[0].files;
    const auto place_of = [&](const archives::partition_file &file) {
        return events[0].folder + "/Primary" + file.path.substr(std::strlen("/hdd0/video"));
    };
    // The first file arrives and the second one by half. Both are noted for this server's
    // identity, which the new server below has as well.
    there_.answers = {put_result::done, put_result::failed};
    EXPECT_EQ(run(), RUN_INCOMPLETE);
    there_ = server();
    // As long as a partition of the primary store, 1048576 bytes, so the size doesn't show that
    // these files are others.
    const std::string whole(1 << 20, 'x');
    for (const auto &each : files) there_.files[place_of(each)] = whole;
    EXPECT_EQ(run(), RUN_DONE);
    // The two that lay there before, and beside them a copy of each partition under another name.
    EXPECT_EQ(there_.partitions(), 4);
    for (const auto &each : files) EXPECT_TRUE(there_.files[place_of(each)] == whole);

    // What was begun at the first one can't be completed any more.
    copied_files(there_.identity()).begin(files[1], place_of(files[1]));
    fs_erase_partition(files[1].id, true);
    run();
    // Still four. The list says that a copy was begun at that place and its source has gone, but
    // the file there is the foreign one and may not be cleared away for that.
    EXPECT_EQ(there_.partitions(), 4);
}

// It was pulled out in the middle of a file, and the next one holds another file of that name.
TEST_F(Archives, ReplaceNothingOnTheNextStick) {
    std::strcpy(settings.drive_root, "/udd0/arch");
    const auto events = waiting_events(false);
    const archives::partition_file &file = events[0].files[0];
    const std::string place =
        events[0].folder + "/Primary" + file.path.substr(std::strlen("/hdd0/video"));
    const std::string there = "/udd0/arch/dload/events/" + own_folder() + "/" + place;
    const std::string whole(1 << 20, 'x');
    result why = RUN_DONE;
    // The first round notes a copy as begun and takes the stick away. In the second, another stick
    // is mounted under the same name and has a foreign file at the same place. The note belongs to
    // the first stick's identity, so it must not lead to that file being written over.
    for (const bool is_next : {false, true}) {
        testing_fat::disk stick(8 << 20);
        ASSERT_GE(stick.format(), 0);
        ASSERT_GE(fs_mount("DI0", "/UDD0", "FAT"), 0);
        const auto target = open_drive(&why);
        ASSERT_NE(target, nullptr);
        if (is_next) {
            fs_mkdir_parents(there.c_str());
            ASSERT_EQ(fs_store_text(there, whole), 0);
            EXPECT_EQ(download_files(*target, events, 0), RUN_DONE);
            EXPECT_TRUE(fs_read_file(there.c_str()) == whole);
        } else {
            copied_files(target->identity()).begin(file, place);
        }
        fs_umount("/UDD0");
    }
}

// What two events share would lie on the first stick, and its log on the second.
TEST_F(Archives, EndWithTheirStickAndInOneFolder) {
    std::strcpy(settings.drive_root, "/udd0/arch");
    result why = RUN_DONE;
    std::unique_ptr<archive_target> target;
    for (const put_result expected : {put_result::done, put_result::lost}) {
        testing_fat::disk stick(8 << 20);
        ASSERT_GE(stick.format(), 0);
        ASSERT_GE(fs_mount("DI0", "/UDD0", "FAT"), 0);
        // Opened once, on the first stick. In the second round the same object meets another stick
        // under the same name and has to answer that its own is lost, although the path could be
        // written there.
        if (target == nullptr) target = open_drive(&why);
        EXPECT_EQ(target->put("/hdd0/vidcfg.ini", "a.txt"), expected);
        // The unit gets another name while the archive is open. The file is still found, so the
        // folder was settled when the target was opened.
        net_system_name_set("renamed");
        EXPECT_EQ(target->size_of("a.txt") >= 0, expected == put_result::done);
        net_system_name_set("");
        fs_umount("/UDD0");
    }
}

TEST_F(Archives, DontCountWhatWasOverwrittenMeanwhile) {
    archive_event wanted = waiting_events(false)[0];
    // Runs when the server has already read the first partition. The copy arrives without an
    // error, but its source is gone before the run can be sure that it stayed the same.
    there_.in_between = [&] { fs_erase_partition(wanted.files[0].id, true); };
    EXPECT_EQ(run(), RUN_INCOMPLETE);
    EXPECT_FALSE(is_marked());
    EXPECT_EQ(there_.partitions(), 1) << "a mixture is left there, or the rest is missing";
    EXPECT_EQ(there_.count("/AUTO/"), 0);
    there_ = server();
    // The list of files is still the one from before the partition was erased. The database's
    // event stays and is tried again, so it got no log above; a request gets one with what is
    // left, although its result is incomplete.
    wanted.source = event_source::request;
    EXPECT_EQ(download_files(there_, {wanted}, 0), RUN_INCOMPLETE);
    EXPECT_EQ(there_.partitions(), 1);
    EXPECT_EQ(there_.count("/USER/"), 1) << "nobody asks again";
}

TEST_F(Archives, WaitForTheRestOnADriveThatIsAway) {
    db_event event;
    event.time = start + 3 * seconds_each - 1; // where the last recording ends
    event.post_seconds = 5;
    event.archive = EVENT_AWAITS_ARCHIVE;
    dbase_add_event(event);
    // A store whose drive isn't there: recordings of the primary kind might lie on it.
    ASSERT_TRUE(fs_add_realm("/udd0/video", REC_DOMAIN_PRIMARY));
    bool is_whole = true;
    const std::string list = "[a]\nduration=5\nstart_time=" + std::to_string(event.time);
    ASSERT_EQ(fs_store_text("/hdd0/list.ini", list), 0);
    EXPECT_EQ(requested_events("/hdd0/list.ini", &is_whole).size(), 1U);
    EXPECT_FALSE(is_whole);
    archive_event request = waiting_events(false)[0];
    request.source = event_source::request;
    // The first event lies amid recordings that are here, so it counts. The second lasts until
    // start + 184, while the last picture is from start + 179; its end might be on the missing
    // drive. Its partition is copied all the same, which makes three files, but its log and its
    // mark have to wait.
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_TRUE(is_marked()) << "nothing of it can lie there";
    EXPECT_EQ(there_.partitions(), 3);
    EXPECT_EQ(waiting_events(false).size(), 1U);
    EXPECT_EQ(there_.count("/AUTO/"), 1);
    // A request doesn't wait for the missing drive, in contrast to the database's event with the
    // same recordings.
    EXPECT_EQ(download_files(there_, {request}, 0), RUN_DONE);
    fs_blank_realm("/udd0/video");
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_EQ(waiting_events(false).size(), 0U);
    EXPECT_EQ(there_.count("/AUTO/"), 2);
    // Three runs and a request have sent each partition once. The later ones found the files on
    // the server and had little more than logs to bring.
    EXPECT_EQ(there_.sent, 3);
}

// A door that stays open: its end comes while its beginning is copied.
TEST_F(Archives, TakeTheRestOfAnEventThatHasBecomeLonger) {
    // The event now lasts until start + 175 and reaches into the third partition, which isn't in
    // the list that the run began with. The run ends well with what it knew, but a mark would
    // leave that partition behind, so the event has to wait for the next run.
    there_.in_between = [&] {
        db_event longer;
        longer.post_seconds = 2 * seconds_each;
        dbase_update_event(event_, longer);
    };
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_FALSE(is_marked());
    EXPECT_EQ(there_.partitions(), 2);
    there_.in_between = nullptr;
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_TRUE(is_marked());
    EXPECT_EQ(there_.partitions(), 3);
    EXPECT_EQ(there_.sent, 3);
}

// A bus records only events and is switched off at night: the next day goes on in the partition
// that the server has.
TEST_F(Archives, TakeWhatARestartAddedToAPartition) {
    for (std::uint32_t day = 0; day < 2; ++day) {
        const std::uint32_t time = start + 3 * seconds_each + day;
        timer_set_wall_seconds(time);
        fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
        // Pictures 200 and 201 differ, so the search below shows which of them the server has.
        const auto picture = testing_store::make_picture(200 + day, time, 1, 1000);
        EXPECT_EQ(fs_write_pic(wc, picture), FS_WRITTEN);
        // Closed without a move to the next partition, so the picture of the second round goes
        // into the same one. The server then has a file of that name that lacks the new picture;
        // the run has to see that the partition has grown, not just that it was copied.
        fs_close_write(wc);
        timer_set_wall_seconds(time + 30);
        db_event event;
        event.time = time;
        event.archive = EVENT_AWAITS_ARCHIVE;
        dbase_add_event(event);
        EXPECT_EQ(run(), RUN_DONE);
        const std::string data(picture.begin() + pic_header_size, picture.end());
        EXPECT_TRUE(std::ranges::any_of(there_.files, [&](const auto &each) {
            return each.second.find(data) != data.npos;
        })) << day;
    }
}

// An older unit's list doesn't tell how much there was to copy, and since its upgrade recording may
// have gone on in the last file.
TEST_F(Archives, CopyNothingTwiceAfterAnUpgrade) {
    for (const bool can_be_read : {true, false}) {
        SetUp();
        there_ = server();
        there_.can_be_read = can_be_read;
        EXPECT_EQ(run(), RUN_DONE);
        const std::string list = fs_read_text("/hdd0/logs/partition.txt").value_or("");
        // Takes the last of five numbers out of each entry: 1,2,3,4,5, becomes 1,2,3,4, as in the
        // older list.
        const std::regex numbers("(\\d+,\\d+,\\d+,\\d+,)\\d+,");
        ASSERT_TRUE(std::regex_search(list, numbers));
        fs_store_text("/hdd0/logs/partition.txt", std::regex_replace(list, numbers, "$1"));
        // The same ten seconds as the first event, so the same two partitions are wanted again.
        db_event event;
        event.time = start + seconds_each - 5;
        event.post_seconds = 10;
        event.archive = EVENT_AWAITS_ARCHIVE;
        dbase_add_event(event);
        EXPECT_EQ(run(), RUN_DONE);
        // Where the server lets the ends of its files be read, the two copies are recognised and
        // nothing more is sent. Where it doesn't, nothing shows that they are complete, and both
        // are sent once more: 2 + 2 = 4.
        EXPECT_EQ(there_.sent, can_be_read ? 2 : 4);
    }
}

// The drive of events and logs takes nothing any more: an event waits for ever, and each run would
// copy its files anew.
TEST_F(Archives, FillNoServerWhenNothingCanBeNoted) {
    // From here on the disk takes no writes; -1 lifts that limit again.
    disk().writes_left = 0;
    for (int i = 0; i < 3; ++i) EXPECT_EQ(run(), RUN_INCOMPLETE);
    disk().writes_left = -1;
    // After three runs there is still one copy of each of the two partitions, and the run that can
    // write again below adds none.
    EXPECT_EQ(there_.partitions(), 2);
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_EQ(there_.partitions(), 2);
}

TEST_F(Archives, TakeWhatIsLeftOfAnEvent) {
    // Erased before the run looks for the event's files, unlike in
    // DontCountWhatWasOverwrittenMeanwhile. The list has a single file from the beginning and that
    // one arrives, so the event counts: waiting would not bring the other back.
    fs_erase_partition(waiting_events(false)[0].files[0].id, true);
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_TRUE(is_marked());
    EXPECT_EQ(there_.partitions(), 1);
}

TEST_F(Archives, DontWaitForAClockThatWasSetBack) {
    // A day before the recordings, so the event and its end seem to lie in the future.
    timer_set_wall_seconds(start - 86400);
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_TRUE(is_marked());
}

TEST_F(Archives, TakeTheRecordingThatHasTheCamera) {
    record_partition(start - seconds_each, REC_DOMAIN_PRIMARY, 3); // until the settings changed
    record_partition(start, REC_DOMAIN_SECONDARY, 3);
    timer_set_wall_seconds(start + 3 * seconds_each + 10);
    db_event event;
    // At this time the primary store has a partition as well, but with cameras 1 and 2. Camera 3
    // was recorded there until start and in the second store from then on. So the choice can't go
    // by the store that once had the camera; it has to go by what was recorded at the event's
    // time.
    event.time = start + 5;
    event.name = "Gate";
    event.camera = 3;
    event.archive = EVENT_AWAITS_ARCHIVE;
    dbase_add_event(event);
    const auto events = waiting_events(false);
    ASSERT_EQ(events.size(), 2U);
    ASSERT_EQ(events[1].files.size(), 1U);
    EXPECT_EQ(events[1].files[0].domain, REC_DOMAIN_SECONDARY);
}

TEST_F(Archives, EndWhenAServerHasEveryName) {
    // Whatever other name the archive tries is in use as well, so the search for a free one has to
    // give up at some point instead of holding the task for ever.
    there_.has_every_name = true;
    EXPECT_EQ(run(), RUN_INCOMPLETE);
    EXPECT_FALSE(is_marked());
}

// ---------------------------------------------------------------- lists

std::string names_of_waiting() {
    // Holds name and folder of the events that lists asked for. Those of the database, such as the
    // one from SetUp, are left out.
    std::string names;
    for (const archive_event &each : waiting_events(false))
        if (each.source == event_source::user_list) names += each.name + ":" + each.folder + " ";
    return names;
}

TEST_F(Archives, FollowListsOfTheServer) {
    const std::string time = "start_time=" + std::to_string(start + 3) + "\r\nduration=5\r\n";
    const std::string list =
        "[Front]\r\n" + time + "event_title_directory=1\r\n[Front door]\r\n" + time +
        "[../../etc]\r\n" + time +
        "event_title_directory=1\r\n[No "
        "end]\nstart_time=1700000003\n[Backwards]\nstart_time=1700000003\nduration=-1\n[Long "
        "ago]\nstart_time=5\nduration=5\n";
    // Front, Front door and ../../etc are taken. The others have no end, a negative duration, or a
    // time long before the recordings.
    EXPECT_EQ(parse_user_list(list), 3);
    // Leaves a piece of an entry at the end of the file, as a loss of power in the middle of
    // writing would. The three entries before it have to stay known, and a new one has to find its
    // place: of the same list with Gate added, one is new.
    const int half = posix::open("/hdd0/dbase/user.dbf", posix::WRONLY | posix::APPEND);
    posix::write(half, "a power cut", 11);
    posix::close(half);
    EXPECT_EQ(parse_user_list(list + "[Gate]\n" + time), 1);
    // With event_title_directory an event's folder has its title, without it the date. The slashes
    // in ../../etc become underscores, so that a title can't lead out of the archive's folder.
    EXPECT_EQ(names_of_waiting(), "Front:Front Front door:14Nov2023 ../../etc:.._.._etc "
                                  "Gate:14Nov2023 ");
    // The others don't wait for room that nobody keeps free.
    EXPECT_EQ(parse_user_list("[Chosen]\n" + time + "cameras=0,1\n"), 1);
    parse_cancel_list("event = Front door\r\n");
    EXPECT_EQ(parse_user_list(list), 0) << "a cancelled event comes back";
    // Front door is cancelled and its entry is still known, so the list above didn't add it anew.
    // Chosen was accepted but isn't among these, as no partition is kept free for the pictures of
    // its cameras.
    EXPECT_EQ(names_of_waiting(), "Front:Front ../../etc:.._.._etc Gate:14Nov2023 ");
    EXPECT_EQ(run(), RUN_DONE);
    EXPECT_EQ(names_of_waiting(), "");
    EXPECT_EQ(parse_user_list("[Yard]\n" + time), 1);
    // An empty server lacks the partition that was copied for the events before, so it is put
    // again and in_between gets its turn.
    there_ = server();
    there_.in_between = [&] { // another card is put in
        // The run began with Yard in the old file, and now six others lie in a new one. If the run
        // noted its success at the place where Yard was, one of these would be lost; so all six
        // have to be waiting afterwards. Front door is among them again, because its cancellation
        // went with the old file.
        posix::unlink("/hdd0/dbase/user.dbf");
        EXPECT_EQ(
            parse_user_list(list + "[Hall]\n" + time + "[Roof]\n" + time + "[Attic]\n" + time), 6);
    };
    const std::string waiting = "Front:Front Front door:14Nov2023 ../../etc:.._.._etc "
                                "Hall:14Nov2023 Roof:14Nov2023 Attic:14Nov2023 ";
    run();
    EXPECT_EQ(names_of_waiting(), waiting);
}

// ---------------------------------------------------------------- requests

TEST_F(Archives, HoldOnlyTheChosenCameras) {
    archive_event wanted = waiting_events(false)[0];
    // The cameras are bits, with camera 1 as the lowest: 2 is camera 2, and 8 further below is
    // camera 4.
    wanted.cameras = 2;
    EXPECT_EQ(download_files(there_, {wanted}, 0), RUN_INCOMPLETE) << "nothing is kept free";
    // Lets the store keep a partition free, into which the chosen pictures are put before they are
    // copied. Without that the same request has just failed.
    fs_reserve_for_archives(true);
    for (std::uint32_t i = 0; i < 3; ++i) record_partition(start + i * seconds_each);
    record_partition(start, REC_DOMAIN_SECONDARY, 3);
    ASSERT_TRUE(can_select_pictures());
    // Each has its own pictures, whatever the last archive has put into the same partitions.
    for (const int camera : {2, 1, 3}) {
        there_ = server();
        wanted.cameras = mask64{1} << (camera - 1);
        EXPECT_EQ(download_files(there_, {wanted}, 0), RUN_DONE);
        // One file, though the event touches two partitions: what was chosen from both goes into
        // one.
        ASSERT_EQ(there_.partitions(), 1);
        const auto file = std::ranges::find_if(
            there_.files, [](const auto &each) { return each.first.ends_with(".PAR"); });
        // These seconds lie in the first partition, around the event's beginning at 55. For camera
        // 2 the file must have 55, 57 and 59, but not 53, which is too early, nor 56, which is
        // camera 1's. Camera 3 has a picture in each second of its own partition, so there 55 to
        // 59 are expected. The sounds follow the same rule.
        for (std::uint32_t number = 53; number < 60; ++number) {
            const int taken_by = camera == 3 ? 3 : 1 + static_cast<int>(number % 2);
            const auto picture =
                testing_store::make_picture(number, start + number, taken_by, 1000);
            const std::string data(picture.begin() + pic_header_size, picture.end());
            EXPECT_EQ(file->second.find(data) != data.npos, taken_by == camera && number >= 55)
                << "camera " << camera << ", picture " << number;
            EXPECT_EQ(file->second.find(sound_of(number, taken_by)) != data.npos,
                      taken_by == camera && number >= 55);
        }
    }
    wanted.cameras = 8;
    EXPECT_EQ(download_files(there_, {wanted}, 0), RUN_INCOMPLETE) << "nothing was recorded";
    wanted.start = start + 4 * seconds_each; // then there was only sound
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_SECONDARY);
    write_sound(wc, "steps", 4, wanted.start + 5);
    // The camera's one picture is 25 seconds behind the sound and outside the wanted time. Sound
    // without a picture doesn't make an archive, so nothing may be left on the server.
    EXPECT_EQ(fs_write_pic(wc, testing_store::make_picture(0, wanted.start + 30, 4, 1000)),
              FS_WRITTEN);
    fs_close_write(wc);
    there_ = server();
    EXPECT_EQ(download_files(there_, {wanted}, 0), RUN_INCOMPLETE);
    EXPECT_EQ(there_.partitions(), 0) << "each try leaves one there";

    SetUp(); // another card, on which nothing is kept free
    for (std::uint32_t i = 3; i < 5; ++i) record_partition(start + i * seconds_each);
    // Remembered for the comparison at the end. With nothing kept free, the chosen pictures would
    // need the room of a recording; the request has to fail before anything is written over.
    const std::vector<int> recorded = testing_store::read_all();
    fs_reserve_for_archives(false);
    wanted.cameras = 1;
    EXPECT_EQ(download_files(there_, {wanted}, 0), RUN_INCOMPLETE);
    EXPECT_EQ(testing_store::read_all(), recorded);
}

// A network camera's last whole picture lies in the partition before. An alarm begins with one of
// its own.
TEST_F(Archives, BeginWithAWholePicture) {
    const std::uint32_t begin = start + 3 * seconds_each;
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    // The first partition gets camera 1's whole picture and a JPEG of camera 2. The second gets
    // two pictures of camera 1 that can't be shown without the whole one in the partition before.
    for (std::uint32_t i = 0; i < 4; ++i) {
        if (i == 1)
            write_video(wc, i, begin + i, PIC_MODE_JPEG_411, 2);
        else
            write_video(wc, i, begin + i, i == 0 ? PIC_MODE_H264_I : PIC_MODE_H264_P);
        if (i % 2 == 1) fs_move_to_next_write_partition(wc);
    }
    fs_close_write(wc);
    timer_set_wall_seconds(begin + 60);
    std::string time;
    for (const std::uint32_t second : {1U, 3U}) { // once it is the first of two that are asked for
        time = str_printf("[Asked]\nstart_time=%u\nduration=%u\n", begin + second, 3 - second);
        ASSERT_EQ(fs_store_text("/hdd0/list.ini", time), 0);
        bool is_whole = false;
        // From second 1 on, the time itself reaches into both partitions. From second 3 on, it
        // lies in the second one alone, and the first comes along for the whole picture that it
        // has.
        EXPECT_EQ(requested_events("/hdd0/list.ini", &is_whole).at(0).files.size(), 2U);
        EXPECT_TRUE(is_whole);
    }
    // The text is still the one of the loop's last round, which asks for second 3.
    EXPECT_EQ(parse_user_list(time), 1);
    db_event event;
    event.time = begin + 3;
    event.archive = EVENT_AWAITS_ARCHIVE;
    dbase_add_event(event);
    const auto events = waiting_events(false);
    ASSERT_EQ(events.size(), 3U);
    // The database's alarm comes before the list's event here. Both are about second 3, but the
    // alarm takes its own partition alone, while the list's event also takes the one before.
    EXPECT_EQ(events[1].files.size(), 1U);
    EXPECT_EQ(events[2].files.size(), 2U);
}

// The recording ends its partition for them, and in a full store it goes on over the oldest one.
TEST_F(Archives, SayWhenTheirOwnBeginningCostARecording) {
    // With the three from SetUp these fill the five partitions of the primary store, so the
    // picture that is written next goes over the oldest one.
    for (std::uint32_t i = 3; i < 5; ++i) record_partition(start + i * seconds_each);
    // Static because the log's callback below captures nothing and couldn't use a local variable.
    static fs_write_control *wc;
    wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    const std::uint32_t last = start + 5 * seconds_each;
    timer_set_wall_seconds(last);
    ASSERT_EQ(fs_write_pic(wc, testing_store::make_picture(0, last, 1, 1000)), FS_WRITTEN);
    kernel::advance(500); // until it is on the drive
    timer_set_wall_seconds(last + 20);
    log_set_direct_output([](const char *text, std::size_t length) {
        if (std::string_view(text, length).find("Forcing move") == std::string_view::npos) return;
        // The callback takes itself out before it acts, so that whatever the move logs doesn't
        // bring it here again: the recording moves on once.
        log_set_direct_output([](const char *, std::size_t) {});
        // Does what a recorder does when it is told to end its partition. The next place in the
        // full store is the partition of start + 60, the first one that the list below asks for.
        fs_move_to_next_write_partition(wc);
        fs_write_pic(wc, testing_store::make_picture(1, timer_wall_seconds(), 1, 1000));
    });
    const std::string list =
        str_printf("[a]\nstart_time=%u\nduration=%u", start + seconds_each, 4 * seconds_each + 1);
    ASSERT_EQ(fs_store_text("/hdd0/list.ini", list), 0);
    bool is_whole = true;
    const auto found = requested_events("/hdd0/list.ini", &is_whole);
    fs_close_write(wc);
    ASSERT_EQ(found.size(), 1U);
    // The time that is asked for ends at start + 301 and touches the recordings of start + 60,
    // 120, 180, 240 and 300. The first of them was lost to the move, so four are left and the
    // answer must not claim to be whole.
    EXPECT_EQ(found[0].files.size(), 4U);
    EXPECT_FALSE(is_whole);
}

TEST_F(Archives, AreAskedForByPages) {
    const auto ask = [](const char *request, const std::string &ranges) {
        return ask_cgi("manual_archive.cgi", {{"request", request}, {"ranges", ranges}});
    };
    // Begins in the first partition and ends in the second. Two partitions of 1 MiB are the 2 MB
    // in the answer to a check.
    const std::string range = std::to_string(start + 3) + "-" + std::to_string(start + 65) + "-";
    EXPECT_EQ(ask("check", ""), "MANARCH:8:0:0:0:Archiving system not initialised\n");
    settings.is_ready = 1;
    EXPECT_EQ(ask("check", range + "0x0-0x0"), "MANARCH:0:1:2:0:USED 2 MB\r\n");
    EXPECT_EQ(ask("archive", ""), "MANARCH:5:0:0:0:Invalid request archive\r\n");
    // The end, 8, lies before the beginning, 9.
    EXPECT_EQ(ask("archive", "9-8-0x0-0x0"), "MANARCH:5:0:0:0:Invalid request archive\r\n");
    EXPECT_EQ(ask("abort", ""), "MANARCH:6:0:0:0: No current archive to abort.\r\n");
    // The first of the two dashes parts the fields and the second is the number's sign, so the
    // offset is -3600, as the stored list shows below.
    EXPECT_EQ(ask("archive", range + "0x0-0x0--3600"), "MANARCH:0:0:0:0:OK\r\n");
    // The clock hasn't moved since the request before, so the task has not carried it out and a
    // second one is turned away.
    EXPECT_EQ(ask("archive", range + "0x0-0x0"), "MANARCH:4:0:0:0:Busy(0)\r\n");
    bool is_whole = false;
    // An accepted request is stored as a list, so the function that reads other lists can read it
    // back.
    const auto events = requested_events("/datadrive/dload/events/download.ini", &is_whole);
    EXPECT_TRUE(is_whole);
    ASSERT_EQ(events.size(), 1U);
    EXPECT_EQ(events[0].files.size(), 2U);
    EXPECT_EQ(events[0].utc_offset, -3600);
}

// A partition begins in the second in which the one before it ended. Where a camera of the network
// goes on there, its last whole picture lies in that one.
TEST_F(Archives, FitOnTheStickThatTheyShallFill) {
    settings.is_ready = 1;
    std::strcpy(settings.drive_root, "/udd0/arch");
    const struct {
        std::size_t size; // in KiB; partitions have 1024
        pic_format format;
        std::size_t copied;
    } cases[] = {
        {3000, PIC_MODE_H264_I, 1}, {3000, PIC_MODE_H264_P, 0}, {4000, PIC_MODE_H264_P, 2}};
    for (const auto &each : cases) {
        SCOPED_TRACE(str_printf("%zu KiB, %zu partitions", each.size, each.copied));
        SetUp();
        // The second of the last picture from SetUp. So this recording, too, begins in the second
        // in which the partition before it ended.
        const std::uint32_t begin = start + 3 * seconds_each - 1;
        fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
        write_video(wc, 0, begin, PIC_MODE_H264_I);
        write_video(wc, 1, begin + 20, PIC_MODE_H264_P);
        fs_move_to_next_write_partition(wc);
        // Has the same second as the last picture of the partition before. A range from begin + 20
        // on would therefore touch both partitions; to need just the later one it has to begin
        // after that.
        write_video(wc, 2, begin + 20, PIC_MODE_H264_P);
        write_video(wc, 3, begin + 21, each.format);
        fs_close_write(wc);
        timer_set_wall_seconds(begin + 60);

        testing_fat::disk stick(each.size << 10);
        ASSERT_GE(stick.format(), 0);
        ASSERT_GE(fs_mount("DI0", "/UDD0", "FAT"), 0);
        std::uint32_t from = 0, to = 0;
        const std::string answer =
            ask_cgi("manual_archive.cgi",
                    {{"request", "fill_drive_media"}, {"endtime", std::to_string(begin + 50)}});
        ASSERT_EQ(std::sscanf(answer.c_str(), "MANARCH:0:%u:%u:", &from, &to), 2);
        // When the last picture is a whole one, the range can begin with it and needs one
        // partition, which goes on 3000 KiB. Otherwise the partition before is needed too. Two
        // don't go on 3000 KiB, so the page offers an empty range; on 4000 KiB they do.
        EXPECT_EQ(from < to, each.copied != 0);
        if (from < to) {
            const std::string list = str_printf("[a]\nstart_time=%u\nduration=%u", from, to - from);
            ASSERT_EQ(fs_store_text("/hdd0/list.ini", list), 0);
            bool is_whole = false;
            const auto events = requested_events("/hdd0/list.ini", &is_whole);
            ASSERT_EQ(events.size(), 1U);
            EXPECT_EQ(events[0].files.size(), each.copied);
            result why = RUN_DONE;
            // The offer has to hold: what the page said would fit is copied without the stick
            // getting full.
            EXPECT_EQ(download_files(*open_drive(&why), events, 0), RUN_DONE);
        }
        fs_umount("/UDD0");
    }
}

// ---------------------------------------------------------------- the task

TEST_F(Archives, GoWhereAndWhenTheyShall) {
    set_system_up_state(SYSTEM_UP);
    // Lets the task work for so many seconds, one at a time, and returns how the latest run ended.
    const auto result_after = [](int seconds) {
        for (; seconds > 0; --seconds) kernel::advance(1000);
        return state_of_run(std::nullopt).result;
    };
    result_after(5); // of what was asked for before
    std::strcpy(settings.drive_root, "/hdd0/arch");
    std::strcpy(settings.server, "10.0.0.1");
    settings.disable_auto_events = 1;
    EXPECT_TRUE(alarm_calls.archives_events()) << "they never go, also when it is 0 again";
    settings.disable_auto_events = 0;
    ask_for_run(place_kind::drive);
    EXPECT_EQ(result_after(30), RUN_DONE);
    EXPECT_FALSE(is_marked()) << "an inspector's copy keeps it from the server";
    // A blank in quotes counts as no server. While one was set, the copy on a drive left the event
    // waiting for it; now the same kind of run marks the event.
    std::strcpy(settings.server, "' '"); // none
    ask_for_run(place_kind::drive);
    EXPECT_EQ(result_after(30), RUN_DONE);
    EXPECT_TRUE(is_marked());

    settings.timed = RUNS_DAILY | RUNS_POLL;
    settings.destination = 1;
    // Still the result of the run before. Had a poll tried the disc, it would be RUN_NO_DRIVE, as
    // it is below when polls are set without daily runs.
    EXPECT_EQ(result_after(2000), RUN_DONE) << "a poll takes a blank disc";
    settings.timed = RUNS_POLL;
    EXPECT_EQ(result_after(100), RUN_NO_DRIVE);
    // The settings outlast the test, and the task would go on polling in the next ones.
    settings.timed = 0;
}

// The drive is away at the daily time. Alarms of a quiet place lie in a partition that lasts for
// weeks; the next archive ends it, too, and those behind it leave theirs until the next day.
TEST_F(Archives, MakeUpForADailyOneThatFailed) {
    set_system_up_state(SYSTEM_UP);
    settings.destination = 2;
    settings.timed = RUNS_DAILY | RUNS_POLL;
    std::strcpy(settings.drive_root, "/udd0/arch");
    static int moves;
    static fs_write_control *wc;
    // Set here and not where they are declared, since static variables keep their values when the
    // test is repeated.
    moves = 0;
    wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    log_set_direct_output([](const char *text, std::size_t length) {
        if (std::string_view(text, length).find("Forcing move") == std::string_view::npos) return;
        // Ends the partition as the recorder would do when told to, and counts how often archives
        // cause that.
        fs_move_to_next_write_partition(wc);
        ++moves;
    });
    const auto moves_after_event = [&](std::uint32_t time) {
        timer_set_wall_seconds(time);
        fs_write_pic(wc, testing_store::make_picture(0, time, 1, 1000));
        db_event event;
        event.time = time;
        event.archive = EVENT_AWAITS_ARCHIVE;
        dbase_add_event(event);
        // More than half an hour after each event, so that the daily run and the polls get their
        // turn.
        for (int second = 0; second < 2000; ++second) kernel::advance(1000);
        return moves;
    };
    const std::uint32_t next_day = start + 50'000; // in the middle of it
    // The drive is away, so the daily run fails, and it must not cost the recording a partition.
    EXPECT_EQ(moves_after_event(next_day), 0);
    std::strcpy(settings.drive_root, "/hdd0/arch");
    // The drive is there now. The failed run is made up for on the same day, and its archive ends
    // the partition once.
    EXPECT_EQ(moves_after_event(next_day + 3000), 1);
    // The day's archive has been made by now. The third event waits for the next daily run, so the
    // count stays at 1.
    EXPECT_EQ(moves_after_event(next_day + 6000), 1) << "each archive costs a partition";
    // Comes before the write control is closed, because the callback uses it whenever archives log
    // their wish for a move.
    log_set_direct_output([](const char *, std::size_t) {});
    settings.timed = 0;
    fs_close_write(wc);
}

} // namespace
