// Discs burnt from files on a drive, read by the unit and by other systems' tools.
#include "fs/isoimage/isoimage.h"

#include "fs/iso9660/iso9660.h"
#include "fs/testing/disc_drive.h"
#include "fs/testing/fat_disk.h"
#include "fs/tree/tree.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <memory>

#include <gtest/gtest.h>

namespace {

using testing_fat::pattern;
using testing_fat::write_file;

// 734,003,200 bytes, which still fits the int in which the shift is done.
constexpr std::uint64_t cd = 700 << 20;

// Each test has a fresh FAT drive of 64 MiB at /hdd0, a simulated writer with a blank disc in it,
// and an empty image. What was burnt is in writer.bytes, where tests may look at it or change it.
class IsoImage : public testing::Test {
  protected:
    void SetUp() override {
        // SetUp runs for each test, but the static initializer registers the file systems once per
        // process.
        static const bool registered = (testing_fat::register_fat(), iso9660_register(), true);
        ASSERT_TRUE(registered && hdd.format() == 0 && hdd.mount() == 0);
        writer.insert_blank(cd, 16);
        image = iso_image_start("Evidence", 600'000, "/hdd0");
        ASSERT_NE(image, nullptr);
    }
    void TearDown() override {
        // Null when SetUp failed early or a test has ended the image itself.
        if (image != nullptr) iso_image_end(image);
    }
    // The source stays on the drive under `name`. With ISO_KEEP the burn reads it there, so a
    // second add of the same name also changes what earlier entries burn.
    int add(const std::string &name, const std::string &text, const std::string &destination,
            iso_source control = ISO_KEEP) {
        write_file("/hdd0/" + name, text);
        return iso_image_add_file(image, "/hdd0/" + name, destination, control);
    }
    // What a tool says of the burnt disc, with "IMAGE" in the command for its path.
    std::string ask(std::string command) {
        const std::string path = writer.folder() + "/burnt.iso";
        // The stream is a temporary: it is closed at the end of this statement, before a tool
        // opens the file.
        std::ofstream(path, std::ios::binary) << writer.bytes;
        // The command must contain "IMAGE", otherwise replace throws. Just the first one is
        // replaced.
        command.replace(command.find("IMAGE"), 5, path);
        return hdd.run(command);
    }
    iso_image_info info() {
        iso_image_info found;
        iso_image_get_info(image, &found);
        return found;
    }

    testing_fat::disk hdd{64 << 20};
    testing_disc::drive writer;
    iso_image *image = nullptr;
};

TEST_F(IsoImage, OthersReadWhatWasBurnt) {
    // 97 whole sectors and 1,345 bytes: the last sector is filled up, and the filling must not
    // show up in the file.
    const std::string long_text = pattern(200'001, 1);
    ASSERT_EQ(add("b", long_text, "/events/2027/pictures of the garage door at night/clip.par"), 0);
    ASSERT_EQ(add("a", "old words", "readme.txt"), 0);
    // Both destinations become "README.TXT;1", so this is one entry and counts once.
    ASSERT_EQ(add("a2", "hello", "README.TXT;1"), 0); // in its place
    ASSERT_EQ(add("empty", "", "/empty"), 0);
    for (int i = 0; i < 100; ++i) // more than one sector of names
        ASSERT_EQ(add("c", "x", "/many/" + std::string(40, 'n') + std::to_string(i)), 0);
    // The 100 small files, the clip, the readme and the empty one. The folders are EVENTS, 2027,
    // the one with the pictures, MANY and the root, which counts as well.
    EXPECT_EQ(info().files, 103);
    EXPECT_EQ(info().folders, 5);
    ASSERT_EQ(iso_image_burn(image, "CD0:"), ISO_OK);
    // What the image reports as used must be no less than what the burn really writes, or a full
    // image might not fit its disc.
    EXPECT_LE(writer.bytes.size() / 1024, info().used);
    EXPECT_EQ(iso_image_verify(image, "CD0:"), ISO_OK);

    EXPECT_NE(ask("isoinfo -d -i IMAGE").find("Volume id: EVIDENCE"), std::string::npos);
    EXPECT_EQ(ask("isoinfo -x '/README.TXT;1' -i IMAGE"), "hello");
    EXPECT_EQ(ask("xorriso -no_rc -indev IMAGE -find / -type f 2>/dev/null | wc -l"), "103\n");
    const std::string taken = writer.folder() + "/taken";
    ask("xorriso -no_rc -osirrox on -indev IMAGE -extract /EVENTS/2027 " + taken + " 2>/dev/null");
    // The two stars stand for the folder with the long name and the clip in it, the single file
    // below 2027.
    EXPECT_EQ(hdd.run("cat " + taken + "/*/*"), long_text);
}

TEST_F(IsoImage, OneWrongByteFailsTheVerification) {
    // More than the 64 KiB that the verification compares at once: the first and middle byte are
    // in the first piece, the last one in the second.
    const std::string text = pattern(70'001, 1);
    ASSERT_EQ(add("a", text, "a.dat"), 0);
    ASSERT_EQ(add("b", pattern(5, 2), "b/b.dat"), 0);
    for (const std::uint16_t disc_class : {16, 17}) {
        // The disc of the round before is no longer blank, and a burn would refuse it.
        writer.insert_blank(cd, disc_class);
        ASSERT_EQ(iso_image_burn(image, "CD0:"), ISO_OK);
        ASSERT_EQ(iso_image_verify(image, "CD0:"), ISO_OK);
        const std::size_t start = writer.bytes.find(text);
        for (const std::size_t place : {std::size_t{0}, text.size() / 2, text.size() - 1}) {
            writer.bytes[start + place] ^= 1;
            EXPECT_EQ(iso_image_verify(image, "CD0:"), ISO_BAD_FILE) << place;
            // Flipping the same bit again restores the byte, so there is one wrong byte at a time.
            writer.bytes[start + place] ^= 1;
        }
    }
    // The first pieces are still equal; the second ones have 4,465 and 4,466 bytes.
    write_file("/hdd0/a", "x", posix::CREAT | posix::APPEND);
    EXPECT_EQ(iso_image_verify(image, "CD0:"), ISO_BAD_FILE); // the file grew
}

// The version counts towards the 59 characters of a name: 57 and ";1" just fit, 58 don't. Seven
// folders may lie inside one another, an eighth is refused. ".." in the root stays in the root, so
// "../../x" is the file X there.
TEST_F(IsoImage, NamesThatADiscCantHave) {
    const std::string long_name(57, 'n');
    const struct {
        std::string destination;
        int status;
    } cases[] = {
        {"a;32767", ISO_OK},        {"a;0", ISO_BAD_FILE},
        {"a;32768", ISO_BAD_FILE},  {"a;123456", ISO_BAD_FILE},
        {"a;1x", ISO_BAD_FILE},     {long_name, ISO_OK},
        {"/1/2/3/4/5/6/7/x", 0},    {long_name + "n", ISO_BAD_FILE},
        {"/1/2/3/4/5/6/7/8/x", -4}, {"folder/", ISO_BAD_FILE},
        {"../../x", ISO_OK},        {"1/..", ISO_BAD_FILE},
        {"x/y", ISO_BAD_FILE}, // x is a file
        {"1", ISO_BAD_FILE},   // and 1 a folder
        {"\xC3\xA4", ISO_BAD_FILE},
    };
    // The order matters: "x/y" and "1" fail because of the file X and the folder 1 that earlier
    // cases have made.
    for (const auto &each : cases)
        EXPECT_EQ(add("a", "text", each.destination), each.status) << each.destination;
    // One file for each case that succeeds. The folders are 1 to 7 and the root, so the refused
    // path with eight folders has left none behind.
    EXPECT_EQ(info().files, 4);
    EXPECT_EQ(info().folders, 8);
    ASSERT_EQ(iso_image_burn(image, "CD0:"), ISO_OK);
    EXPECT_EQ(iso_image_verify(image, "CD0:"), ISO_OK);
}

TEST_F(IsoImage, AFullDiscStaysAsItWas) {
    // The image of the fixture has 600,000 KiB, too much to fill here. It is ended before its
    // pointer is replaced.
    iso_image_end(image);
    image = iso_image_start("small", 1024, "hdd0:");
    const std::uint32_t before = info().used;
    // The file alone needs all 512 sectors of the image, and the system sectors and tables take
    // some of them.
    EXPECT_EQ(add("a", pattern(1024 * 1024, 1), "/new/folder/a"), ISO_IMAGE_FULL);
    EXPECT_EQ(info().used, before);
    // Just the root: the folders made on the way to the refused file are gone again.
    EXPECT_EQ(info().folders, 1);
    // Each keeps a sector free for the names.
    EXPECT_EQ(add("a", pattern(info().free * 1024, 1), "a"), ISO_IMAGE_FULL);
    // Two KiB less is one sector less, which leaves room for the names. The free space is asked
    // for again, so the refused files must not have used any.
    EXPECT_EQ(add("a", pattern((info().free - 2) * 1024, 1), "a"), ISO_OK);
    // 1,024 KiB was accepted above, so this is just below the smallest capacity. The next one
    // names a drive that isn't there.
    EXPECT_EQ(iso_image_start("none", 1023, "/hdd0"), nullptr);
    EXPECT_EQ(iso_image_start("none", 2000, "/hdd9"), nullptr);
}

TEST_F(IsoImage, CopiesAreBurntAndGo) {
    ASSERT_EQ(add("log", "as it was", "log", ISO_COPY), ISO_OK);
    // The source changes after it was added. Burn and verification must both go by the copy, or
    // the old words would be missing on the disc or the comparison would fail.
    write_file("/hdd0/log", "as it is now");
    ASSERT_EQ(iso_image_burn(image, "CD0:"), ISO_OK);
    EXPECT_EQ(iso_image_verify(image, "CD0:"), ISO_OK);
    EXPECT_NE(writer.bytes.find("as it was"), std::string::npos);
    // The exchange leaves null behind, so TearDown doesn't end the image a second time.
    iso_image_end(std::exchange(image, nullptr));
    fs_find_record copies;
    EXPECT_EQ(fs_findfirst(&copies, "/hdd0/TEMP/ISO_BURN/*.TMP"), -1);
}

TEST_F(IsoImage, DiscsThatCantBeBurnt) {
    ASSERT_EQ(add("a", pattern(300'000, 1), "a"), ISO_OK);
    writer.eject();
    EXPECT_EQ(iso_image_burn(image, "CD0:"), ISO_NO_DISC);
    EXPECT_EQ(iso_image_verify(image, "CD0:"), ISO_NO_DISC);
    // 300,000 bytes hold 146 whole sectors, but the file alone needs 147.
    writer.insert_blank(300'000, 16);
    EXPECT_EQ(iso_image_burn(image, "CD0:"), ISO_DISC_TOO_SMALL);
    EXPECT_EQ(iso_image_burn(image, "CD1:"), ISO_DRIVE_ERROR);
    writer.insert_blank(cd, 17);
    // The file is longer than this, so the drive refuses in the middle of the burn, after the disc
    // has been written to.
    writer.full_at = 128 * 1024;
    EXPECT_EQ(iso_image_burn(image, "CD0:"), ISO_DRIVE_ERROR);
    EXPECT_EQ(iso_image_burn(image, "CD0:"), ISO_WRITE_PROTECTED); // it isn't blank any more
}

TEST_F(IsoImage, AWholeFolder) {
    fs_mkdir("/hdd0/events", 0);
    fs_mkdir("/hdd0/events/1", 0);
    write_file("/hdd0/events/noext", "1");
    write_file("/hdd0/events/1/clip.par", "2");
    // '#' is not among the characters a name may have. This file makes the call fail, yet the
    // other two must still be added.
    write_file("/hdd0/events/1/#.par", "3");
    EXPECT_EQ(iso_image_add_dir(image, "/hdd0/events", "/all", ISO_KEEP), ISO_BAD_FILE);
    EXPECT_EQ(info().files, 2);
    ASSERT_EQ(iso_image_burn(image, "CD0:"), ISO_OK);
    // Names come out in upper case, and files get a version where folders don't.
    EXPECT_EQ(ask("isoinfo -f -i IMAGE"), "/ALL\n/ALL/1\n/ALL/NOEXT;1\n/ALL/1/CLIP.PAR;1\n");
}

} // namespace
