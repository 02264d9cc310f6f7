/*
 * Checks the update file system from above, through the ordinary file calls, and from below, by
 * looking at the bytes on a volume in memory. One file is "/SAFE_UPD/hdd0/x" to the update layer,
 * "/hdd0/x" without it and "/x" on the volume, with its companion at "/x_upd". A power cut is
 * staged by putting a sealed companion next to a damaged file, a failing drive by limiting how
 * many writes still work.
 */
#include "fs/update/update.h"

#include "fs/testing/memfs.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <functional>
#include <string>

#include <gtest/gtest.h>

namespace {

constexpr int rewrite = posix::RDWR | posix::CREAT | posix::TRUNC;
constexpr char path[] = "/SAFE_UPD/hdd0/x";

// Refers to the volume's own bytes, so a test can change them as well. The file has to exist.
std::string &stored(const char *name) {
    return memfs::find(name)->data;
}

int put(const char *name, const std::string &text, int flags = rewrite) {
    const int file = posix::open(name, flags);
    if (file < 0) return -1;
    // On the update file system a failed write makes close() fail, so the result of that is
    // enough.
    posix::write(file, text.data(), text.size());
    return posix::close(file);
}

std::string get(const char *name) {
    const int file = posix::open(name, posix::RDONLY);
    if (file < 0) return "error " + std::to_string(os_error());
    std::string text(100, '\0');
    text.resize(static_cast<std::size_t>(std::max(posix::read(file, text.data(), text.size()), 0)));
    posix::close(file);
    return text;
}

class Update : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_EQ(memfs::mount("/hdd0"), 0);
        // Static, so that the type is registered once for all tests, while the mounts are made
        // anew for each.
        static const int registered = update_fs_register();
        ASSERT_EQ(registered, 0);
        ASSERT_EQ(fs_mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
    }
    void TearDown() override {
        fs_umount("/SAFE_UPD");
        fs_umount("/hdd0");
    }
};

TEST_F(Update, StoresDataPaddingAndTrailer) {
    ASSERT_EQ(put(path, "abc"), 0);
    // Length 3; the sum 0x6261 + 0x0063; its own sum; sealed.
    const std::string sealed("\x03\0\0\0\xC4\x62\xC8\x03\0\x44\x70\x55", 12);
    EXPECT_EQ(stored("/x"), "abc" + sealed);
    // The first eight bytes, own sum included, are those of the sealed trailer; only the state
    // differs.
    EXPECT_EQ(stored("/x_upd"), "abc" + sealed.substr(0, 8) + "\xFF\xBB\x8F\xAA");
    EXPECT_EQ(get(path), "abc");
    posix::stat_record record;
    ASSERT_EQ(posix::stat(path, &record), 0);
    EXPECT_EQ(record.size, 3U);

    ASSERT_EQ(put(path, ""), 0); // shorter contents keep the room
    // Still 3 + 12 bytes: the trailer stays at 3, now behind zeros.
    EXPECT_EQ(stored("/x").size(), 15U);
    EXPECT_EQ(get(path), "");
}

TEST_F(Update, APlainFileIsAllDataAndChangesOnlyByAWrite) {
    put("/hdd0/x", "plain text");
    EXPECT_EQ(get(path), "plain text");
    EXPECT_EQ(posix::close(posix::open(path, posix::RDWR)), 0);
    EXPECT_EQ(stored("/x"), "plain text");

    const int file = posix::open(path, posix::RDWR);
    // Two behind the end of the ten bytes, hence the two zeros in the result.
    EXPECT_EQ(posix::lseek(file, 12, 0), 12);
    EXPECT_EQ(posix::write(file, "!", 1), 1);
    EXPECT_EQ(stored("/x"), "plain text");
    posix::close(file);
    EXPECT_EQ(get(path), std::string("plain text\0\0!", 13));
}

TEST_F(Update, AnInterruptedCopyIsFinishedByWhoeverLooksNext) {
    ASSERT_EQ(put(path, "new contents"), 0);
    // The stored file itself ends in a sealed trailer, so its bytes can serve as the companion of
    // an interrupted copy.
    const std::string sealed = stored("/x");
    const std::function<void()> looks[] = {
        [] { EXPECT_EQ(get(path), "new contents"); },
        [] {
            posix::stat_record record;
            EXPECT_EQ(posix::stat(path, &record), 0);
        },
        [] { posix::close(posix::open(path, posix::WRONLY)); },
        [] { EXPECT_EQ(posix::rename(path, "/SAFE_UPD/hdd0/y"), 0); },
    };
    // The rename has to come last, because the other rounds expect "/x" to be in place.
    for (const auto &look : looks) {
        stored("/x") = "new half of old text";
        stored("/x_upd") = sealed;
        look();
        const char *now = memfs::find("/x") != nullptr ? "/x" : "/y";
        EXPECT_EQ(stored(now).substr(0, 12), "new contents");
    }
    EXPECT_EQ(get(path), "error 2");
    EXPECT_EQ(get("/SAFE_UPD/hdd0/y"), "new contents");
}

// Every write of a replacement fails in its turn: alone, or with all that follow.
TEST_F(Update, AFailingDriveLeavesTheOldOrTheNewContents) {
    bool was_stored = false;
    // Rounds go in pairs with the same number of good writes: 4 and 5 both allow two, then in 4
    // one write fails and in 5 all that follow. The loop ends only when an odd round was stored,
    // so both kinds get that far.
    for (int round = 0; !was_stored || round % 2 != 0; ++round) {
        SCOPED_TRACE(round);
        ASSERT_LT(round, 40);
        ASSERT_EQ(put(path, "the old text"), 0);
        memfs::the_volume().fails_once = round % 2 == 0;
        memfs::the_volume().writes_left = round / 2;
        const int file = posix::open(path, rewrite);
        const bool first = posix::write(file, "new ", 4) == 4;
        const bool second = posix::write(file, "text", 4) == 4;
        was_stored = posix::close(file) == 0;
        // Read while the drive may still be failing. The same read has to give the same contents
        // once it works again.
        const std::string seen = get(path);
        memfs::the_volume().writes_left = -1;
        if (!first || !second) {
            EXPECT_FALSE(was_stored);
            EXPECT_EQ(seen, "the old text");
        }
        EXPECT_TRUE(seen == "the old text" || seen == "new text") << seen;
        EXPECT_EQ(get(path), seen);
        EXPECT_TRUE(!was_stored || seen == "new text") << seen;
    }
    memfs::the_volume().fails_once = false;
}

TEST_F(Update, OneWriterAtATime) {
    const int file = posix::open(path, rewrite);
    posix::write(file, "first", 5);
    // Static because the task's function can't capture anything; 1 means that the task hasn't
    // finished.
    static int second = 1;
    create_task(
        "second",
        [](std::intptr_t, void *) { second = put("/safe_upd/HDD0:x", "2nd", posix::RDWR); }, 0,
        nullptr, 0, 10);
    kernel::advance(59'000);
    EXPECT_EQ(second, 1);
    EXPECT_EQ(get(path), "error 2"); // readers don't wait, and see what is stored
    EXPECT_EQ(posix::close(file), 0);
    ASSERT_TRUE(kernel::settle());
    EXPECT_EQ(second, 0);
    // Without TRUNC, "2nd" replaces only the start of "first". So the second writer began with
    // what the first one had stored.
    EXPECT_EQ(get(path), "2ndst");
}

TEST_F(Update, ListingsAndDeletingTakeCompanionsIntoAccount) {
    put(path, "abc");
    put("/SAFE_UPD/hdd0/dir/y", "abc");
    posix::dir *listing = posix::opendir("/SAFE_UPD/hdd0");
    std::string names;
    while (const posix::dir_entry *entry = posix::readdir(listing))
        names += std::string(entry->name) + " ";
    posix::closedir(listing);
    EXPECT_EQ(names, "dir x ");
    EXPECT_EQ(posix::unlink(path), 0);
    EXPECT_EQ(memfs::find("/x_upd"), nullptr);
    // Deleting ignores a missing companion but reports a missing file.
    EXPECT_EQ(posix::unlink(path), -1);
    EXPECT_EQ(os_error(), OS_ENOENT);
}

} // namespace
