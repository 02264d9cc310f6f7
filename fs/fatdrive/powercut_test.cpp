// Cuts the power behind every single write of everything that changes a volume, in every order in
// which a disk may have stored what wasn't flushed, and looks at what is left.

#include "fs/api/api.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "fs/testing/fat_reader.h"
#include "fs/update/update.h"
#include "runtime/logger/logger.h"

#include <map>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

using namespace testing_fat;

// Every file with its contents; a directory ends in '/'.
using tree = std::map<std::string, std::string>;

// For failure messages: the size and the first 8 bytes tell one pattern from another without
// printing thousands of characters.
std::string describe(const tree &files) {
    std::string text = "\n ";
    for (const auto &[name, contents] : files)
        text +=
            " " + name + "(" + std::to_string(contents.size()) + " " + contents.substr(0, 8) + ")";
    return text;
}

// Names are kept without `root`, so a tree compares equal whether it was read through "/hdd0" or
// "/SAFE_UPD/hdd0". An open that fails marks the test as failed and ends this level only.
void read_tree(const std::string &root, const std::string &directory, tree &found) {
    fs_dir *const listing = fs_opendir((root + directory).c_str());
    ASSERT_NE(listing, nullptr) << directory;
    while (const fs_dir_entry *entry = fs_readdir(listing)) {
        const std::string name = directory + "/" + entry->name;
        // A listed "." or ".." would otherwise send the recursion round in circles.
        if (entry->name[0] == '.') continue;
        if ((entry->mode & posix::MODE_DIR) != 0) {
            // Naming the key is enough to insert it with empty contents, so a directory without
            // files counts in the comparison as well.
            found[name + "/"];
            read_tree(root, name, found);
        } else {
            found[name] = read_file(root + name);
        }
    }
    fs_closedir(listing);
}

// Changes a volume step by step and knows what may be found after a cut during each.
class changes {
  public:
    changes(cut_disk &disk, const char *root) : disk_(disk), root_(root) {}

    // A cut is judged by the first step whose `end` lies above the number of the write. With ends
    // 5 and 12, writes 0 to 4 belong to the first step and 5 to 11 to the second.
    struct step {
        std::size_t end = 0; // writes
        std::vector<tree> allowed;
    };
    const std::vector<step> &steps() const { return steps_; }

    // The name may exist already. Then the old contents, an empty file and the new contents are
    // all allowed, as `done` adds the states before and after.
    void create(const std::string &name, const std::string &text) {
        tree empty = now_;
        empty[name].clear(); // from open to close, unless somebody replaces it as a whole
        tree after = now_;
        after[name] = text;
        EXPECT_EQ(write_file(root_ + name, text), 0) << name;
        done(after, {empty});
    }
    // A file that is replaced as a whole, never seen empty.
    void replace(const std::string &name, const std::string &text) {
        tree after = now_;
        after[name] = text;
        EXPECT_EQ(write_file(root_ + name, text), 0) << name;
        done(after);
    }
    // Just the old length or the full new one may be found; a file that has grown by a part of
    // `text` fails the test.
    void append(const std::string &name, const std::string &text) {
        tree after = now_;
        after[name] += text;
        EXPECT_EQ(write_file(root_ + name, text, posix::APPEND), 0) << name;
        done(after);
    }
    void shorten(const std::string &name, std::size_t length) {
        tree after = now_;
        after[name].resize(length);
        const int file = fs_open((root_ + name).c_str(), posix::RDWR, 0);
        // `done` has to wait for the close below, so that writes made by closing still belong to
        // this step.
        EXPECT_EQ(fs_set_length(file, static_cast<std::int64_t>(length)), 0) << name;
        fs_close(file);
        done(after);
    }
    void remove(const std::string &name) {
        tree after = now_;
        after.erase(name);
        EXPECT_EQ(fs_unlink((root_ + name).c_str()), 0) << name;
        done(after);
    }
    void make_directory(const std::string &name) {
        tree after = now_;
        after[name + "/"];
        EXPECT_EQ(fs_mkdir((root_ + name).c_str(), 0), 0) << name;
        done(after);
    }
    void rename(const std::string &from, const std::string &to) {
        tree after;
        for (const auto &[name, text] : now_) {
            // The slash keeps "/D" from catching a name such as "/Disk". Moving "/D" to "/E" takes
            // "/D/" to "/E/" and "/D/C" to "/E/C".
            const bool moves = name == from || name.starts_with(from + "/");
            after[moves ? to + name.substr(from.size()) : name] = text;
        }
        EXPECT_EQ(fs_rename((root_ + from).c_str(), (root_ + to).c_str()), 0) << from;
        done(after);
    }

    // Two new files that grow in turns; the first one is closed while the second still grows.
    void create_together(const std::string &first, const std::string &second,
                         const std::string &text) {
        const int flags = posix::WRONLY | posix::CREAT;
        const int one = fs_open((root_ + first).c_str(), flags, 0);
        const int other = fs_open((root_ + second).c_str(), flags, 0);
        // No multiple of the 512-byte clusters, so pieces end in the middle of one. 3000 bytes
        // make four pieces of 700 and one of 200 for each file.
        constexpr std::size_t part = 700;
        for (std::size_t at = 0; at < text.size(); at += part)
            for (const int file : {one, other})
                fs_write(file, text.data() + at, std::min(part, text.size() - at));
        EXPECT_EQ(fs_close(one), 0);
        // Neither file was flushed before the first close, so their entries may have been stored
        // in either order: one of them, both or none may be there, and the first may be complete
        // without the second.
        tree none_or_one = now_;
        none_or_one[first].clear();
        tree the_other = now_;
        the_other[second].clear();
        tree both = none_or_one;
        both[second].clear();
        tree after = both;
        after[first] = text;
        tree alone = now_;
        alone[first] = text;
        done(after, {none_or_one, the_other, both, alone});
        // From here on the first file must be found complete. Only the second may still be empty.
        EXPECT_EQ(fs_close(other), 0);
        after[second] = text;
        done(after);
    }

    // What a service makes while it has the volume marked; nobody but itself asks for it.
    void begin_service() {
        const std::vector<std::string> folders{"DIR00000", "DIR00001"};
        fs_control("/hdd0", FS_VOL_MARK_DIRTY, nullptr); // FAT32 only
        EXPECT_EQ(fs_control("/hdd0", FS_VOL_CREATE_FOLDERS,
                             const_cast<void *>(static_cast<const void *>(&folders))),
                  0);
    }
    // No step is recorded here: these writes fall into the next change's step, and `look` drops
    // the service's folders from what it finds. `served_` runs on between calls, so no name comes
    // twice.
    void serve(int count) {
        for (; count > 0; --count, ++served_) {
            const std::string name = "/DIR0000" + std::to_string(served_ % 2) + "/VID" +
                                     std::to_string(served_) + ".PAR";
            fs_contig_request room{3000, 0, 0};
            EXPECT_EQ(fs_control(("/hdd0" + name).c_str(), FS_VOL_CREATE_CONTIG, &room), 0);
        }
    }
    static void end_service() { fs_control("/hdd0", FS_VOL_MARK_CLEAN, nullptr); }

    // A file of two clusters, the second one with this number.
    void create_at(const std::string &name, std::uint32_t cluster, const std::string &text) {
        fs_volume_info volume;
        EXPECT_EQ(fs_control("/hdd0", FS_VOL_INFO, &volume), 0);
        // Cluster 2 is the first one in the data area, so number n starts (n - 2) * 512 bytes into
        // it. The file begins one cluster before the wanted one, hence the 3: for 341 it starts at
        // cluster 340, 338 * 512 = 173056 bytes in.
        fs_contig_request room{2 * 512, volume.data_start + (cluster - 3) * 512, 0};
        EXPECT_EQ(fs_control(("/hdd0" + name).c_str(), FS_VOL_CREATE_CONTIG, &room), 0);
        // At any other place the link wouldn't lie on the edge of a sector, and the scenarios
        // would miss what they are for.
        EXPECT_EQ(room.address, room.wanted_address);
        EXPECT_EQ(write_file("/hdd0" + name, text, 0), 0);
        // Set without a step, because the file is made before the recording starts and no cut
        // falls into it.
        now_[name] = text;
    }

  private:
    // To be called when the change is complete, since the number of writes so far becomes the
    // step's end. The states before and after are allowed in every step; `between` adds those a
    // change may pass through.
    void done(const tree &after, std::vector<tree> between = {}) {
        between.push_back(now_);
        between.push_back(after);
        steps_.push_back({disk_.written(), between});
        now_ = after;
    }

    cut_disk &disk_;
    std::string root_;
    tree now_;
    int served_ = 0;
    std::vector<step> steps_;
};

// "/EDGE" is there already: its last cluster's link is the last one in a sector of the table, and
// on FAT12 half of it lies in the next one.
struct scenario {
    const char *name;
    const char *root;
    // A plain function pointer, so the lambdas below can't capture anything and get all they need
    // from `volume`.
    void (*run)(changes &volume);
};

const scenario scenarios[]{
    {"create and grow", "/hdd0",
     [](changes &volume) {
         // In clusters of 512 bytes "/A" grows from 1 cluster to 2 with 700 bytes and to 14 with
         // 6700.
         volume.create("/A", pattern(100, 1));
         volume.create("/A long name.text", pattern(3000, 2));
         volume.append("/A", pattern(600, 3));
         volume.append("/A", pattern(6000, 4));
         volume.create_together("/ONE.TXT", "/The other one.txt", pattern(3000, 5));
         // 3000 bytes already take 6 clusters, which have room for 3072. One more byte changes the
         // size and needs no new link.
         volume.append("/A long name.text", pattern(1, 6));
     }},
    {"shrink and reuse", "/hdd0",
     [](changes &volume) {
         volume.create("/A", pattern(9000, 1));
         volume.create("/B", pattern(3000, 2));
         // Going from 9000 to 4000 bytes frees 10 of 18 clusters, just as many as "/C" needs next.
         // If they are used again too early, a cut leaves them with two owners.
         volume.shorten("/A", 4000);
         volume.create("/C", pattern(5000, 3));
         volume.create("/A", pattern(2000, 4));
         // An empty file has no cluster at all, so the append that follows has to start a new
         // chain.
         volume.shorten("/B", 0);
         volume.append("/B", pattern(3000, 5));
     }},
    {"delete and reuse", "/hdd0",
     [](changes &volume) {
         volume.create("/A file.text", pattern(5000, 1));
         volume.create("/B", pattern(2000, 2));
         volume.remove("/A file.text");
         volume.create("/C", pattern(7000, 3));
         volume.remove("/B");
         volume.append("/C", pattern(3000, 4));
     }},
    {"across the table's sectors", "/hdd0",
     [](changes &volume) {
         // "/EDGE" fills its two clusters exactly. Both appends therefore write the link at the
         // sector's edge, and shortening to 1000 or 1024 bytes turns it back into the end of the
         // chain.
         volume.append("/EDGE", pattern(2000, 1));
         volume.shorten("/EDGE", 1000);
         volume.create("/B", pattern(2000, 2));
         volume.append("/EDGE", pattern(500, 3));
         volume.shorten("/EDGE", 1024);
         volume.remove("/EDGE");
     }},
    {"rename", "/hdd0",
     [](changes &volume) {
         volume.make_directory("/D");
         volume.make_directory("/Another directory");
         volume.create("/A", pattern(3000, 1));
         volume.rename("/A", "/A considerably longer name.text");
         volume.rename("/A considerably longer name.text", "/D/B");
         volume.rename("/D/B", "/D/C");
         // A directory that changes its parent also has a ".." entry that must follow. The name
         // "/D" is then free for a file.
         volume.rename("/D", "/Another directory/E");
         volume.create("/D", pattern(100, 2));
     }},
    {"fill a directory", "/hdd0",
     [](changes &volume) {
         volume.make_directory("/D");
         // Each name takes two long entries and a short one. With "." and ".." a cluster's 16
         // entries are used up in the middle of the fifth file, so the directory has to grow.
         for (char name = 'a'; name < 'i'; ++name)
             volume.create(std::string("/D/A long name of file ") + name, pattern(600, name));
         // 31 characters need three long entries and a short one, which is one more than the old
         // name leaves behind.
         volume.rename("/D/A long name of file a", "/D/Quite another name, much longer");
         volume.remove("/D/A long name of file c");
     }},
    {"beside a service", "/hdd0",
     [](changes &volume) {
         volume.create("/A", pattern(4000, 1));
         volume.begin_service();
         volume.serve(3);
         volume.create("/B", pattern(3000, 2));
         volume.serve(2);
         volume.remove("/A");
         volume.serve(3);
         volume.append("/B", pattern(3000, 3));
         volume.make_directory("/D");
         volume.serve(2);
         volume.create("/D/C", pattern(3000, 4));
         volume.end_service();
     }},
    {"replace as a whole", "/SAFE_UPD/hdd0",
     [](changes &volume) {
         volume.replace("/A.SFM", pattern(3000, 1));
         volume.replace("/A.SFM", pattern(1000, 2));
         volume.replace("/A.SFM", pattern(5000, 3));
         volume.rename("/A.SFM", "/B.SFM");
         // The rename has freed this name, so the file is new this time. Even so it may be found
         // missing or complete, but not empty.
         volume.replace("/A.SFM", pattern(700, 4));
         volume.remove("/B.SFM");
     }},
};

struct volume_size {
    const char *type;
    std::uint64_t size;
    std::uint32_t edge; // cluster
};
// The edge is the last entry that starts in the table's first sector of 512 bytes: 341 * 1.5 gives
// byte 511 with the rest in the next sector, 255 * 2 gives 510 and 127 * 4 gives 508.
constexpr volume_size sizes[]{
    {"FAT12", 1 << 20, 341}, {"FAT16", 4 << 20, 255}, {"FAT32", 36 << 20, 127}};

class PowerCut : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        register_fat();
        update_fs_register();
        fs_mount("", "/SAFE_UPD", "UPDATE_FS");
        // Thousands of mounts have nothing to say that anybody reads.
        log_set_direct_output([](const char *, std::size_t) {});
    }
    static void TearDownTestSuite() {
        fs_umount("/SAFE_UPD");
        std::printf("%zu power cuts\n", cuts_);
    }

    // Takes its sectors from the disk and not through the mounted volume, so it judges the
    // driver's work independently. It keeps a reference to `disk` and must not outlive it.
    static fat_reader reader(const cut_disk &disk) {
        return fat_reader([&](std::uint64_t sector) { return disk.sector(sector); });
    }

    // What a cut left, after the unit has come up again.
    static void look(const cut_disk &disk, const scenario &played, const changes::step &step) {
        ++cuts_;
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        tree found;
        read_tree(played.root, "", found);
        // The service's folders appear in no step's trees, so they have to go before the
        // comparison.
        std::erase_if(found, [](const auto &file) { return file.first.starts_with("/DIR"); });
        fat_reader other = reader(disk);
        EXPECT_EQ(other.find_fault(), "");
        if (cuts_ % 50 == 0) { // it takes as long as everything else
            std::uint64_t free = 0;
            // After a cut the driver's idea of the free space must agree with what the other
            // reader gets from the disk.
            EXPECT_EQ(fs_control("/hdd0", FS_VOL_FREE_BYTES, &free), 0);
            EXPECT_EQ(free, other.free_bytes());
        }
        // Whole trees are compared: a missing, additional or altered file is a failure even if
        // everything else is right.
        if (std::ranges::find(step.allowed, found) == step.allowed.end()) {
            std::string allowed;
            for (const tree &each : step.allowed) allowed += describe(each);
            ADD_FAILURE() << "found" << describe(found) << "\ninstead of" << allowed;
        }
        fs_umount("/HDD0");
    }

    static std::size_t cuts_;
};
std::size_t PowerCut::cuts_ = 0;

// A format replaces everything: there is the old volume, none, or the new, empty one.
TEST_F(PowerCut, DuringAFormatLeavesNoHalfVolume) {
    for (const volume_size &size : sizes) {
        SCOPED_TRACE(size.type);
        cut_disk disk(size.size);
        ASSERT_EQ(fs_format("DC0", "FAT", "OLD"), 0);
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        const tree old{{"/A", pattern(3000, 1)}};
        ASSERT_EQ(write_file("/hdd0/A", old.at("/A")), 0);
        fs_umount("/HDD0");
        // The old volume is complete and unmounted by now, so the cuts fall into the second format
        // alone.
        disk.record();
        ASSERT_EQ(fs_format("DC0", "FAT", "NEW"), 0);
        disk.rewind();
        for (std::size_t written = 0; written < disk.written() && !HasFailure(); ++written) {
            SCOPED_TRACE("write " + std::to_string(written));
            disk.cut_behind_next([&] {
                ++cuts_;
                const int status = fs_mount("DC0", "/HDD0", "FAT");
                // Between the two volumes there may be none, but then the mount has to say so with
                // this very error. The return leaves only this cut.
                if (status < 0) {
                    EXPECT_EQ(status, -OS_EBADFORMAT);
                    return;
                }
                tree found;
                read_tree("/hdd0", "", found);
                EXPECT_TRUE(found.empty() || found == old) << describe(found);
                EXPECT_EQ(reader(disk).find_fault(), "");
                fs_umount("/HDD0");
            });
        }
    }
}

TEST_F(PowerCut, LeavesTheOldOrTheNew) {
    for (const volume_size &size : sizes) {
        for (const scenario &played : scenarios) {
            SCOPED_TRACE(std::string(size.type) + ", " + played.name);
            cut_disk disk(size.size);
            ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
            ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
            changes volume(disk, played.root);
            volume.create_at("/EDGE", size.edge, pattern(1024, 9));
            disk.record();
            played.run(volume);
            fs_umount("/HDD0");

            disk.rewind();
            // Runs on through all steps, in time with the disk, which moves one write ahead with
            // each call.
            std::size_t written = 0;
            for (const changes::step &step : volume.steps()) {
                for (; written < step.end; ++written) {
                    SCOPED_TRACE("write " + std::to_string(written));
                    disk.cut_behind_next([&] { look(disk, played, step); });
                    // The first bad cut ends the whole test; the trace names the type, the
                    // scenario and the write.
                    if (HasFailure()) return;
                }
            }
        }
    }
}

// A service makes thousands of files, and all are safe when it has ended its work.
TEST_F(PowerCut, NobodyWaitsForEachOfAServicesFiles) {
    cut_disk disk(sizes[2].size);
    ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    changes volume(disk, "/hdd0");
    disk.record();
    volume.begin_service();
    volume.serve(28);
    volume.end_service();
    fs_umount("/HDD0");
    // One flush for each file would make 28.
    EXPECT_LE(disk.flushed(), 8U);
    disk.rewind();
    // Starts at 1 to leave a single write over. The cut then comes behind the last one, when the
    // service has ended and the volume is unmounted.
    for (std::size_t written = 1; written < disk.written(); ++written) disk.pass_next();
    disk.cut_behind_next([&] {
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        tree found;
        read_tree("/hdd0", "", found);
        // The 3000 bytes asked for are rounded up to 6 clusters of 512.
        EXPECT_EQ(std::ranges::count_if(
                      found, [](const auto &file) { return file.second.size() == 3072; }),
                  28);
        fs_umount("/HDD0");
    });
}

// While large files are written, preallocated, shortened and deleted their clusters are nobody's
// for a while. The next mount finds them again.
TEST_F(PowerCut, CostsNoRoom) {
    for (const std::uint64_t size : {16U << 20, 36U << 20}) { // FAT16, FAT32
        cut_disk disk(size);
        ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        std::uint64_t room = 0;
        ASSERT_EQ(fs_control("/hdd0", FS_VOL_FREE_BYTES, &room), 0);
        disk.record();
        const std::string part = pattern(256 << 10, 1);
        const int file = fs_open("/hdd0/BIG", posix::RDWR | posix::CREAT, 0);
        for (int i = 0; i < 10; ++i)
            ASSERT_EQ(fs_write(file, part.data(), part.size()), std::int64_t(part.size()));
        ASSERT_EQ(fs_fsync(file), 0);
        // The file shrinks from 2.5 MiB to 1.25 MiB, and the next line reserves up to 3 MiB for
        // it, so many clusters change hands.
        ASSERT_EQ(fs_set_length(file, 5 << 18), 0);
        ASSERT_EQ(fs_preallocate(file, 3 << 20), 0);
        ASSERT_EQ(fs_close(file), 0);
        fs_contig_request whole{3 << 20, 0, 0};
        ASSERT_EQ(fs_control("/hdd0/WHOLE", FS_VOL_CREATE_CONTIG, &whole), 0);
        ASSERT_EQ(fs_unlink("/hdd0/BIG"), 0);
        fs_umount("/HDD0");
        disk.rewind();
        std::uint64_t most_lost = 0;
        for (std::size_t written = 0; written < disk.written(); ++written) {
            if (written % 61 != 0) { // there are thousands, and they are much alike
                disk.pass_next();
                continue;
            }
            disk.cut_behind_next([&] {
                ++cuts_;
                ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
                std::uint64_t used = 0;
                for (const char *name : {"/hdd0/BIG", "/hdd0/WHOLE"}) {
                    posix::stat_record found;
                    // Early cuts come before a file exists and late ones after "BIG" is deleted; a
                    // missing file simply uses nothing.
                    if (fs_stat(name, &found) == 0) used += found.size;
                }
                std::uint64_t free = 0;
                ASSERT_EQ(fs_control("/hdd0", FS_VOL_FREE_BYTES, &free), 0);
                // What is neither free nor within a file's size is lost. The numbers are unsigned,
                // so free space counted too high wraps round to a huge loss and fails the limit as
                // well.
                most_lost = std::max(most_lost, room - free - used);
                fs_umount("/HDD0");
            });
        }
        EXPECT_LE(most_lost, 1U << 20);
    }
}

} // namespace
