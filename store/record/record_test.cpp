/*
 * Runs the whole recording service on a simulated unit with four cameras, a disk and a clock that
 * moves only as the tests advance it, and then reads back what reached the disk. The unit is set
 * up once and shared, so a test that changes a setting, a mask or a mount puts it back at its end,
 * or those after it would see it. Most tests go through record(), which returns the headers of the
 * pictures stored meanwhile; others look into the index of a partition, or listen to a queue or
 * the log.
 */
#include "store/record/record.h"

#include "board/systemstate/systemstate.h"
#include "drives/setup/setup.h"
#include "fs/testing/cut_disk.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "store/index/index.h"
#include "store/listeners/listeners.h"
#include "store/profiles/profiles.h"
#include "store/realms/config.h"
#include "store/realms/locks.h"
#include "store/realms/settings.h"
#include "store/testing/recording.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <set>

namespace {

using namespace testing_store;

// The fixture has no state of its own: the unit it starts stays up from one test to the next, with
// its recordings and its clock.
class Record : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        // The second codec's cameras have pictures from before an event.
        static test_home home("[board]\ncodecs = 2\n[cameras]\ncamera1 = scene\ncamera2 = "
                              "scene\ncamera3 = scene\ncamera4 = scene\n");
        // Static like the home, since the record tasks go on using the disk after this function
        // has returned.
        static testing_fat::cut_disk disk(32 << 20);
        set_clock(start);
        ASSERT_TRUE(mount_new_drive());
        ASSERT_TRUE(configure_store(8, 2 << 20));
        start_cameras();
        // The mask 15 makes cameras 1 to 4 live. Live cameras and profiles come before
        // record_init(), whose tasks ask for both. The monitor checks nothing until the unit
        // counts as up, which the test for missing room relies on.
        in_task([] {
            vidfncs_set_live_cameras(15);
            rec_profile_init();
            record_init();
            set_system_up_state(SYSTEM_UP);
        });
        kernel::advance(2000);
    }

    // What is recorded while so much time passes.
    static std::vector<pic_struct> record(
        int milliseconds, void (*meanwhile)() = [] {}) {
        // Times are whole seconds, so a picture written now can't be told from one that follows
        // within the same second. Two seconds pass before `meanwhile` runs, and whatever bears
        // `begin` or less is dropped at the end. The result thus also holds pictures of those two
        // seconds, about 7 seconds' worth for a call with 5000.
        const std::uint32_t begin = fs_last_written_time();
        kernel::advance(2000); // they bear other seconds
        meanwhile();
        kernel::advance(milliseconds);
        std::vector<pic_struct> found;
        fs_read_control *const ctl = fs_open_read();
        std::vector<std::uint8_t> buffer(1 << 20);
        rec_domain domain = REC_DOMAIN_PRIMARY;
        fs_find_pic(ctl, begin, -1, 0, &domain);
        while (fs_read_pic(ctl, buffer, 0, 1) == FS_READ_OK)
            found.push_back(pic_header_load(std::span(buffer).first<pic_header_size>()));
        fs_close_read(ctl);
        // The search may begin with pictures of the second `begin` itself, which were there
        // before.
        std::erase_if(found, [&](const pic_struct &each) {
            return static_cast<std::uint32_t>(each.time) <= begin;
        });
        return found;
    }
    static int count(const std::vector<pic_struct> &all, int camera, std::uint32_t mode) {
        // The kind of request lies in the flags from bit 5 on: a picture for an event has 1 << 5 =
        // 32 there, which the shift turns into 1, as in record_mode.
        return static_cast<int>(std::ranges::count_if(all, [=](const pic_struct &each) {
            return each.camera == camera && (each.flags & PIC_REQUEST_BITS) >> 5 == mode;
        }));
    }
};

// The values have to match the request bits of the flags once they are shifted down.
enum record_mode : std::uint32_t { normal = 0, alarm = 1, before_alarm = 2, async = 3 };

TEST_F(Record, AllCamerasWithoutASetting) {
    const auto all = record(5000);
    // At a picture every 450 ms, 7 seconds give about 15 for each camera; 7 is a low bound that
    // bears a slow start.
    for (int camera = 1; camera <= 4; ++camera) EXPECT_GE(count(all, camera, normal), 7) << camera;
    EXPECT_EQ(record_cameras(), 15U);
    EXPECT_EQ(record_enabled_mask(), 1U);
}

TEST_F(Record, NothingWhilePaused) {
    record_set_paused(true);
    // Pictures already on their way may still be stored, so a second passes before the recording
    // has to be empty.
    kernel::advance(1000);
    EXPECT_TRUE(record(5000).empty());
    EXPECT_EQ(record_cameras(), 0U);
    record_set_paused(false);
    EXPECT_FALSE(record(5000).empty());
}

TEST_F(Record, TellsHowMuchItStoredInTheLastMinute) {
    // One second more than the ring of the counter is long, so that every copy in it comes from a
    // time of steady recording.
    kernel::advance(61'000);
    const record_minute minute = record_last_minute(0);
    // Index 1 is camera 2. 60'000 / 450 gives 133 pictures, and 5 more or fewer are allowed for
    // the edges of the minute.
    EXPECT_NEAR(minute.cameras[1], 60'000 / 450, 5);
    EXPECT_EQ(minute.pictures,
              std::accumulate(minute.cameras.begin(), minute.cameras.end(), std::uint32_t{0}));
    EXPECT_EQ(minute.jpeg, minute.pictures);
    record_set_paused(true);
    // After 61 seconds without a picture the oldest copy equals the total, and the difference is
    // 0.
    kernel::advance(61'000);
    EXPECT_EQ(record_last_minute(0).pictures, 0U);
    record_set_paused(false);
}

TEST_F(Record, AnEventRecordsMoreOften) {
    // 3 leaves cameras 1 and 2 to normal recording. The event mask 6 is cameras 2 and 3, so the
    // union is 7: camera 2 changes its profile, and camera 3 is recorded only because of the
    // event.
    set_sysvar("rec_prof_unset_rec_mask[0]", "3");
    as_alarm_mask_changed(6, ALARM_MASK_INPUTS);
    kernel::advance(1000);
    const auto all = record(5000);
    EXPECT_EQ(record_cameras(), 7U) << "the third one for its event only";
    EXPECT_GT(count(all, 2, alarm), count(all, 1, normal));
    EXPECT_GT(count(all, 3, alarm), 7);
    // The event ends before the normal mask is put back, and a second later no picture may bear
    // the event any more.
    as_alarm_mask_changed(0, ALARM_MASK_INPUTS);
    set_sysvar("rec_prof_unset_rec_mask[0]", "15");
    kernel::advance(1000);
    EXPECT_EQ(count(record(3000), 2, alarm), 0);
}

TEST_F(Record, AnEventShowsWhatWasBeforeIt) {
    set_sysvar("rec_prof_unset_rec_mask[0]", "1");
    // The index counts from 0, so this is camera 2, which isn't in the mask 1. It captures without
    // being recorded, and the three seconds let it gather its five pictures.
    set_sysvar("rec_prof_pretrig_pictures[1]", "5");
    kernel::advance(3000);
    EXPECT_EQ(record_cameras(), 1U);
    // The event has to fall inside the recorded time, therefore it is raised in `meanwhile`, and
    // no further time is needed after it.
    const auto all = record(0, [] {
        as_alarm_mask_changed(2, ALARM_MASK_INPUTS);
        kernel::advance(3000);
    });
    // Exactly the number that was set: older ones have been given up, and those after the start
    // count as pictures of the event.
    EXPECT_EQ(count(all, 2, before_alarm), 5);
    EXPECT_GT(count(all, 2, alarm), 10);
    as_alarm_mask_changed(0, ALARM_MASK_INPUTS);
    set_sysvar("rec_prof_pretrig_pictures[1]", "0");
    set_sysvar("rec_prof_unset_rec_mask[0]", "15");
}

TEST_F(Record, APictureAtOnce) {
    // Index 2 is camera 3. Its event profile decides here, because "rec" is compared without
    // regard to case and stands for the profile's own resolution.
    set_sysvar("global_event_unset_res[2]", "2"); // CIF
    const auto all = record(3000, [] {
        async_record(3, "rec", "Door forced");
        // Camera 9 isn't among the live ones, so the request is dropped before anything is asked
        // of a camera.
        async_record(9, "CIF", "no such camera");
    });
    ASSERT_EQ(count(all, 3, async), 1);
    const auto asked = std::ranges::find(all, std::string_view("Door forced"),
                                         [](const pic_struct &each) { return each.alarm_text; });
    ASSERT_NE(asked, all.end());
    // The width of CIF, which shows that the resolution came from the event profile.
    EXPECT_EQ(asked->width, 352);
    // Neither request may be left waiting, the refused one included.
    EXPECT_EQ(imgrequest_async_count(), 0);
}

TEST_F(Record, TheProfileMayWantAStream) {
    set_sysvar("global_normal_unset_comp[0]", "4");
    set_sysvar("global_normal_unset_gop_ratio[0]", "5");
    kernel::advance(1000);
    // The reader passes over the pictures between, so camera 1 shows up with its key pictures
    // alone: with one in five, about 15 pictures leave 3. Camera 2 keeps its setting and is read
    // in full.
    const auto all = record(6000); // reads key pictures only
    const auto keys = std::count_if(all.begin(), all.end(), [](const pic_struct &each) {
        return each.camera == 1 && each.vid_format == PIC_MODE_H264_I;
    });
    EXPECT_NEAR(static_cast<double>(keys), 3, 1) << "every fifth of 15";
    EXPECT_GE(count(all, 2, normal), 14);
    set_sysvar("global_normal_unset_comp[0]", "0");
}

// An alarm's archive has only the partitions of its time.
TEST_F(Record, EachPartitionBeginsWithAVideosKeyPicture) {
    set_sysvar("global_normal_unset_comp[0]", "4");
    kernel::advance(4000);
    // The partition that is looked at has to begin while the stream is already running, or its
    // first picture would be a key picture anyway.
    in_task([] { record_move_to_next_write_partition(1); });
    const fs_partition_id id = fs_domain_write_partition(REC_DOMAIN_PRIMARY);
    kernel::advance(3000);
    std::string kinds;
    const auto records = fs_list_records(id.realm, id.file);
    // The index counts cameras from 0. The string becomes one letter for each picture in the order
    // of storing, such as "pIpppp".
    for (const fs_record_info &each : records.value())
        if (each.camera == 0) kinds += (each.flags & IDX_I_FRAME) != 0 ? 'I' : 'p';
    // One picture from before the request may still come first, so the key picture is at 0 or 1.
    // Without any, find() gives npos, which is greater and fails too.
    EXPECT_LE(kinds.find('I'), 1U) << kinds;
    EXPECT_GT(kinds.size(), 5U);

    // A jump of ten minutes forward makes the clock look set, upon which all cameras are asked for
    // key pictures. Records from before the jump are left out by their time.
    const std::uint32_t later = timer_wall_seconds() + 600;
    set_clock(later);
    kernel::advance(4000);
    kinds.clear();
    const auto more = fs_list_records(id.realm, id.file);
    for (const fs_record_info &each : more.value())
        if (each.camera == 0 && each.seconds >= later)
            kinds += (each.flags & IDX_I_FRAME) != 0 ? 'I' : 'p';
    EXPECT_NE(kinds.find('I'), kinds.npos) << kinds;
    set_sysvar("global_normal_unset_comp[0]", "0");
}

// As IP cameras send them: with padding, or cut off.
void add_picture(std::size_t end_mark, int format = PIC_MODE_JPEG_422, int camera = 4) {
    // The image is shared and constant for its readers; it may be filled here because nobody else
    // has it yet.
    const img_ref held(imgrequest_alloc_image_structure());
    auto *const img = const_cast<img_struct *>(held.get());
    const auto data = img_make_room(img, "text", 3000);
    std::ranges::fill(data, std::uint8_t{0});
    // FF D9 ends a JPEG. An `end_mark` of 998 puts it into bytes 998 and 999, followed by 2000
    // bytes of padding; 0 means a picture that was cut off before its end.
    if (end_mark != 0) data[end_mark] = 0xFF, data[end_mark + 1] = 0xD9;
    img_header(img)->vid_format = format;
    img_header(img)->camera = camera;
    // The tag tells these pictures from those that the cameras deliver at the same time.
    img_header(img)->request_tag = 77;
    img_header(img)->time = static_cast<std::int32_t>(timer_wall_seconds());
    // 0 means just that a domain took it. A picture that is cut off is taken as well, and is left
    // out later.
    EXPECT_EQ(record_add(REC_DOMAIN_ALL, img), 0);
}

TEST_F(Record, TakesPicturesFromElsewhere) {
    auto all = record(1000, [] {
        add_picture(998);
        add_picture(0);
    });
    std::erase_if(all, [](const pic_struct &each) { return each.request_tag != 77; });
    // The one without an end mark is missing. The other has lost its padding: 998 + 2 bytes remain
    // of 3000.
    ASSERT_EQ(all.size(), 1U);
    EXPECT_EQ(all[0].size, 1000);
}

TEST_F(Record, TellsServicesOfStoredText) {
    int queue = -1;
    ASSERT_EQ(fs_text_listener_add(&queue), 0);
    // The picture goes first, so that it would be the first thing heard if listeners were told of
    // pictures.
    add_picture(998);
    add_picture(0, PIC_MODE_XML);
    kernel::advance(2000);
    img_ref heard;
    EXPECT_GT(buffqueue_read(queue, &heard, nullptr), 0);
    EXPECT_EQ(heard->picture->vid_format, PIC_MODE_XML);
    EXPECT_LT(buffqueue_read(queue, &heard, nullptr), 0) << "pictures are none of their business";
    EXPECT_EQ(fs_text_listener_remove(queue), 0);
}

void add_sound(std::uint32_t channel) {
    const img_ref held(imgrequest_alloc_image_structure());
    const auto room =
        img_make_generic(const_cast<img_struct *>(held.get()), aud_header_size + 100, 0);
    // The header goes in front of the 100 bytes of sound, within the same room.
    aud_header_store({.channel = channel, .length = 100, .seconds = timer_wall_seconds()},
                     room.data());
    EXPECT_EQ(record_add(REC_DOMAIN_ALL, held.get()), 0);
}

void set_domains(std::uint32_t cameras, std::uint32_t sounds) {
    check_required_record_domains({1, 2});
    // Bit 0 is camera 1, or channel 1. The masks are set before parse_domain_file() applies them,
    // and the time that passes lets the tasks take them up.
    store_set.cam_mask[0] = cameras;
    store_set.aud_mask[0] = sounds;
    parse_domain_file();
    kernel::advance(3000);
}

// Variables are of the whole unit, and bear camera 1.
TEST_F(Record, ADomainHasItsOwnCamerasAndSounds) {
    // Leaves cameras 3 and 4 and sound channel 2 to the primary domain.
    set_domains(0b1100, 0b0010);
    const std::uint32_t begin = timer_wall_seconds();
    // Camera 1 isn't in the mask, yet the variables have to be stored.
    add_picture(0, PIC_MODE_SVARS, 1);
    for (const std::uint32_t channel : {1, 2}) add_sound(channel);
    kernel::advance(2000);
    const fs_partition_id present = fs_domain_write_partition(REC_DOMAIN_PRIMARY);
    const auto records = fs_list_records(present.realm, present.file);
    ASSERT_TRUE(records);
    std::set<std::string> found;
    for (const fs_record_info &each : *records) {
        const char *const kind = (each.flags & IDX_AUDIO) != 0   ? "sound "
                                 : (each.flags & IDX_SVARS) != 0 ? "variables "
                                                                 : "camera ";
        // The partition may hold older records of the other cameras, hence the test of the time.
        // The index counts from 0, and 1 is added to name them as above.
        if (each.seconds >= begin) found.insert(kind + std::to_string(each.camera + 1));
    }
    EXPECT_EQ(found, (std::set<std::string>{"camera 3", "camera 4", "sound 2", "variables 1"}));
    set_domains(~0U, ~0U);
    check_required_record_domains({1});
}

TEST_F(Record, SaysWhenThereIsNoRoomLeft) {
    struct loss {
        const char *what;
        int minutes;
        void (*happen)();
        void (*mend)();
    };
    // The monitor looks once a minute. With the drive gone, the loss of all room is told at the
    // first look and the drive is named at the fifth, so 6 minutes cover both. The folder leaves
    // the drive mounted; that warning may take five looks in a row, and 7 minutes allow for it.
    constexpr loss losses[]{
        {"the drive", 6, [] { fs_umount("/HDD0"); }, [] { fs_mount("DC0", "/HDD0", "FAT"); }},
        {"the folder", 7, [] { posix::rename("/hdd0/video", "/hdd0/old"); },
         [] { posix::rename("/hdd0/old", "/hdd0/video"); }},
    };
    log_init("/tool/nil");
    log_enable_output(1);
    for (const loss &each : losses) {
        SCOPED_TRACE(each.what);
        log_reader *const errors = logger_attach(LOG_ERROR);
        kernel::settle();
        std::string told(4096, '\0');
        // Empties the reader, so that a warning from an earlier round isn't taken for one of this.
        logger_try_read(errors, told.data(), told.size()); // from before
        in_task(each.happen);
        in_task([] { record_move_to_next_write_partition(1); });
        kernel::advance(each.minutes * 60'000 + 5'000);
        told.resize(static_cast<std::size_t>(logger_try_read(errors, told.data(), told.size())));
        logger_detach(errors);
        const std::size_t warning = told.find("Nothing is recorded");
        EXPECT_NE(warning, told.npos);
        // The first and the last find are the same place, so the warning wasn't repeated at the
        // later looks.
        EXPECT_EQ(warning, told.rfind("Nothing is recorded")) << "once";
        const std::size_t named = told.find("/hdd0 is missing");
        if (each.minutes == 6)
            EXPECT_LT(warning, named) << "the loss of all comes at once";
        else
            EXPECT_EQ(named, told.npos);
        // Mended within the loop, as the next loss and the tests after it need a disk that works.
        in_task(each.mend);
        kernel::advance(5000);
        EXPECT_FALSE(record(3000).empty());
    }
}

TEST_F(Record, MovesOnForThoseWhoCopy) {
    const fs_partition_id before = fs_domain_write_partition(REC_DOMAIN_PRIMARY);
    int status = -1;
    // The move is asked for in a task and may take a while, so the answer is read after two more
    // seconds. It stays -1 if none came.
    in_task([&] { status = record_move_to_next_write_partition(1); });
    kernel::advance(2000);
    EXPECT_EQ(status, 0);
    EXPECT_FALSE(before == fs_domain_write_partition(REC_DOMAIN_PRIMARY));
}

// The other record domain, whose own disk is well, shares the cameras' requesters.
TEST_F(Record, ADomainWithASlowDiskHoldsUpNobody) {
    // Room for far more than the 108 pictures expected, so the queue itself can't be what limits
    // them.
    const int queue = buffqueue_create(1000);
    const int requester = profile_record_requester(1);
    auto *const other = imgrequest_attach_to_requester(requester, {.queue = queue});
    // Another task holds the lock of the primary domain's store for 50 seconds, as a disk would
    // that doesn't answer.
    in_task([] {
        const store_guard disk(lock_fsimage(REC_DOMAIN_PRIMARY));
        OS_SLEEP(50 * os_ticks_per_second());
    });
    kernel::advance(49'000);
    // Counted while the lock is still held: 49'000 / 450 gives 108, the full rate of camera 1,
    // though its recording can't go on.
    EXPECT_NEAR(buffqueue_entries(queue), 49'000 / 450, 5);
    // Passes the 50 seconds, so that the lock is free again.
    kernel::advance(2000);
    // Detached before the queue is deleted, so that no picture is sent to a queue that is gone.
    EXPECT_EQ(imgrequest_detach_from_requester(requester, other), 0);
    EXPECT_EQ(buffqueue_delete(queue), 0);
    // Recording has to recover by itself once the disk answers.
    EXPECT_GE(count(record(5000), 1, normal), 7);
}

} // namespace
