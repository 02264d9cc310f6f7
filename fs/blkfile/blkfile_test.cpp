/*
 * Tests the block file on a FAT filesystem whose disk can record its writes, replay them with
 * cuts, and stop taking them. The fixture formats and mounts that disk, and its open helper
 * expects success and notes whether the file was new. One test tries cuts throughout a long series
 * of changes. The others cover a foreign file beside an old journal, a damaged first block, and
 * errors that must be reported.
 */
#include "fs/blkfile/blkfile.h"

#include "fs/api/api.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "runtime/logger/logger.h"

#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

using testing_fat::cut_disk;

constexpr const char *path = "/hdd0/data.dbf";

class BlockFile : public testing::Test {
  protected:
    BlockFile() {
        testing_fat::register_fat();
        log_set_direct_output([](const char *, std::size_t) {});
        EXPECT_EQ(fs_format("DC0", "FAT", ""), 0);
        EXPECT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    }
    ~BlockFile() override { fs_umount("/HDD0"); }

    std::unique_ptr<blkfile> open(std::uint32_t blocks = 64) {
        int status = 0;
        auto file = blkfile::open(path, blocks, &is_new_, &status);
        EXPECT_EQ(status, 0);
        return file;
    }

    // Built before the constructor's body formats it, and destroyed after the destructor has
    // unmounted it.
    cut_disk disk_{2 << 20};
    bool is_new_ = false;
};

// Each change writes its number into some blocks; whatever a cut leaves, all of them tell the same.
TEST_F(BlockFile, ChangesSurviveAPowerCutTogether) {
    // The first block, three neighbours and one apart, so a flush puts them in place with three
    // separate writes.
    constexpr std::uint32_t blocks[] = {0, 7, 8, 9, 40};
    auto file = open();
    ASSERT_NE(file, nullptr);
    EXPECT_TRUE(is_new_);
    std::vector<std::size_t> written; // after each change
    // Starts after the opening, so the cuts fall into the changes and not into the making of the
    // file.
    disk_.record();
    for (std::uint8_t number = 1; number <= 120; ++number) {
        for (const std::uint32_t each : blocks) (*file->change(each))[100] = number;
        if (number == 50) {
            EXPECT_EQ(file->grow(3000), 0);
        }
        ASSERT_EQ(file->flush(), 0);
        written.push_back(disk_.written());
        // Closing and opening both restart the journal, so cuts fall into that as well.
        if (number == 70) file.reset();
        if (number == 70) file = open();
    }
    file.reset();
    fs_umount("/HDD0");
    disk_.rewind();

    std::size_t cuts = 0;
    for (std::size_t at = 0; at < disk_.written() && !HasFailure(); ++at)
        disk_.cut_behind_next([&] {
            if (HasFailure() || ++cuts % 3 != 0) return;
            SCOPED_TRACE("write " + std::to_string(at));
            ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
            const auto found = open();
            ASSERT_NE(found, nullptr);
            EXPECT_FALSE(is_new_);
            const int number = (*found->read(0))[100];
            for (const std::uint32_t each : blocks) EXPECT_EQ((*found->read(each))[100], number);
            // Counts the flushes that had returned by this write: with ends at 10 and 20, write 12
            // gives 1. Change 1 must then be there, and change 2 may be.
            const auto done = std::ranges::upper_bound(written, at) - written.begin();
            EXPECT_GE(number, done);
            EXPECT_LE(number, done + 1);
            fs_umount("/HDD0");
        });
    // Fails if the loop ended early or hardly cut anything, which would make the checks above
    // worthless.
    EXPECT_GT(cuts, 1000U);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
}

TEST_F(BlockFile, AJournalDoesntTouchAnotherFileOfItsName) {
    auto file = open();
    (*file->change(0))[0] = 1;
    ASSERT_EQ(file->flush(), 0);
    // The destructor can't restart the journal now, so the change still lies in it at the next
    // opening.
    disk_.writes_left = 0; // as if the power went: nothing is tidied up
    file.reset();
    disk_.writes_left = -1;

    const std::string other = testing_fat::pattern(64 * 512, 5);
    ASSERT_EQ(testing_fat::write_file(path, other), 0);
    EXPECT_NE(open(), nullptr);
    EXPECT_EQ(testing_fat::read_file(path), other);

    // Now the file is missing: the journal's changes must not get into the new one, which would
    // show 1 here.
    fs_unlink(path);
    EXPECT_EQ((*open()->read(0))[0], 0);
    EXPECT_TRUE(is_new_);
}

TEST_F(BlockFile, AJournalMendsADamagedFirstBlock) {
    auto file = open();
    for (const std::uint8_t number : {1, 2}) {
        for (const std::uint32_t each : {0U, 5U}) (*file->change(each))[number] = number;
        ASSERT_EQ(file->flush(), 0);
    }
    const file_block first = *file->read(0);
    disk_.writes_left = 0; // as if the power went
    file.reset();
    disk_.writes_left = -1;
    std::string damaged = testing_fat::read_file(path);
    // Block 0 now fits neither the checksum nor the journal, but block 5 still stands as
    // journalled, which proves that the journal belongs to this file.
    damaged.replace(0, 512, testing_fat::pattern(512, 5));
    ASSERT_EQ(testing_fat::write_file(path, damaged), 0);
    EXPECT_EQ(*open()->read(0), first);
}

TEST_F(BlockFile, TellsWhatWasntStored) {
    auto file = open();
    (*file->change(3))[0] = 1;
    ASSERT_EQ(file->flush(), 0);
    (*file->change(3))[0] = 2;
    disk_.writes_left = 0;
    EXPECT_LT(file->flush(), 0);
    // The first failure comes from the disk, this one from the object, which refuses after a
    // failed flush.
    EXPECT_LT(file->flush(), 0);
    file.reset();
    disk_.writes_left = -1;
    file = open();
    EXPECT_EQ((*file->read(3))[0], 1);
    EXPECT_LT(file->grow(1 << 20), 0); // no room
    (*file->change(3))[0] = 3;
    // A failed grow doesn't end the use of the file, unlike a failed flush. This one overwrites
    // space that the journal and the file already have.
    EXPECT_EQ(file->flush(), 0);
    EXPECT_EQ(file->read(1 << 20), nullptr);
}

} // namespace
