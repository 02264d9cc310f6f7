/*
 * Runs the masks, their pages and their files on file systems in memory, and compares covers as
 * text pictures with a character for each pixel. The suite is set up once, so the tests share one
 * drive and its masks: cameras 2 and 4 have theirs from the start, camera 1 gets one from the page
 * and loses it again, camera 3 gets one from an interrupted change. Limiting the volume's writes
 * or unmounting it makes a drive fail. The last two tests leave the cameras alone and try the
 * bitmap page and the PBM functions.
 */
#include "analytics/privmask/privmask.h"

#include "analytics/privmask/internal.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "capture/requests/imgrequest.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "fs/update/update.h"
#include "runtime/encodings/encodings.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"
#include "tests/support/cgi.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace {

using namespace privacy_masks;

// The covered pixels of a picture, a line of text for each row.
std::string covered(int camera, int width, int height) {
    const image_cover_mask mask = cover_of(camera, width, height);
    if (mask.bits == nullptr) return "none";
    std::string picture;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            // Rows begin at whole bytes and the first pixel is bit 7, so pixel 9 is 0x40 in the
            // second byte of its row.
            const std::byte eight = mask.bits[y * mask.stride + x / 8];
            picture += (eight & std::byte{0x80} >> x % 8) != std::byte{0} ? '#' : '.';
        }
        picture += '\n';
    }
    return picture;
}

class PrivacyMasks : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        memfs::mount("/appdrive");
        ASSERT_EQ(update_fs_register() + fs_mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
        hw_config.cameras = 4;
        // A row of four pixels fills one byte: 0x10 is ...# and 0x80 is #... below it. The file
        // must be there before the masks are first read.
        fs_store_text("/appdrive/bin/bg_mask_2.pbm", "P4\n# drawn by hand\n4 2\n\x10\x80");
        start_from_flash();
    }

    // A unit that boots over the network, whose RAM disk takes nothing at first.
    static void start_from_flash() {
        constexpr char mask[] = "P4\n8 1\n\x81";
        hw_config.network_boot = true;
        strncpy_term(eeprom_boot.nvrdrive, "flash");
        fs_set_logname("/flash", "/appdrive/flash");
        fs_store_text("/flash/bin/bg_mask_4.pbm", mask);
        // With no writes left the copy from flash to the application drive fails, so the mask has
        // to be loaded from flash itself.
        memfs::the_volume().writes_left = 0;
        priv_mask_init();
        EXPECT_EQ(covered(4, 8, 1), "#......#\n");
        memfs::the_volume().writes_left = -1;
        imgrequest_assign_codecs(1, 4, 1); // has the masks read again
        // The hook only queues the reading, so the servant needs time to run. The copy is tried
        // again although the camera has a mask by now, because the failure was remembered.
        kernel::advance(100);
        EXPECT_EQ(fs_read_text("/SAFE_UPD/appdrive/bin/bg_mask_4.pbm"), mask);
        hw_config.network_boot = false;
    }
};

TEST_F(PrivacyMasks, CoverEveryPixelThatTouchesAPrivateOne) {
    EXPECT_EQ(covered(2, 4, 2), "...#\n#...\n");
    EXPECT_EQ(covered(2, 8, 4), "......##\n......##\n##......\n##......\n");
    // Three columns over four: the middle one takes in parts of columns 1 and 2, clear in both
    // rows, while the outer ones touch a private pixel each.
    EXPECT_EQ(covered(2, 3, 1), "#.#\n");
    EXPECT_EQ(covered(1, 4, 2), "none");
    EXPECT_EQ(covered(33, 4, 2), "none");
}

TEST_F(PrivacyMasks, PagesDrawAndDeleteThem) {
    const auto ask = [](std::vector<std::pair<std::string, std::string>> arguments) {
        return ask_cgi("priv_mask.cgi", arguments);
    };
    const std::string data = web_base64_encode("\xfb\xe0\x01\x20"); // has a "+"
    std::string blank = data;
    // A plus sign that isn't escaped in a form arrives as a blank, which the page has to take for
    // a plus.
    std::ranges::replace(blank, '+', ' ');
    ASSERT_NE(blank, data);
    EXPECT_EQ(ask({{"cam", "1"}, {"width", "12"}, {"height", "2"}, {"data", blank}}),
              "OK, file=bg_mask_1.pbm, cam=1, width=12, height=2, delete=0\r\n");
    EXPECT_EQ(covered(1, 12, 2), "#####.#####.\n.......#..#.\n");

    // With three rows a width of 11 needs six bytes and 20 needs nine, but the data has four. The
    // other widths lie outside 1 to 4096.
    for (const char *size : {"11", "20", "0", "-8", "100000"})
        EXPECT_EQ(ask({{"cam", "1"}, {"width", size}, {"height", "3"}, {"data", data}}).find("OK,"),
                  std::string::npos);
    EXPECT_NE(covered(1, 12, 2), "none");
    // This size fits the four bytes, so it is the storing that fails. That comes before the new
    // mask takes effect, and the old one goes on covering.
    memfs::the_volume().writes_left = 0;
    EXPECT_EQ(ask({{"cam", "1"}, {"width", "8"}, {"height", "4"}, {"data", data}}).find("OK,"),
              std::string::npos);
    memfs::the_volume().writes_left = -1;
    EXPECT_EQ(covered(1, 12, 2), "#####.#####.\n.......#..#.\n");
    EXPECT_TRUE(pbm_read("/appdrive/bin/bg_mask_1.pbm"));

    // Another card gets the masks that it lacks; only a deleted file ends one.
    posix::unlink("/appdrive/bin/bg_mask_1.pbm");
    priv_mask_drive_arrived();
    EXPECT_TRUE(pbm_read("/appdrive/bin/bg_mask_1.pbm"));
    fs_store_text("/appdrive/bin/bg_mask_1.pbm", "damaged");
    // A damaged file isn't a missing one: reading it fails and the mask in memory stays.
    priv_mask_drive_arrived();
    EXPECT_NE(covered(1, 12, 2), "none");
    sv_claim_drive();
    fs_umount("/appdrive"); // nor does a card that is out
    imgrequest_assign_codecs(1, 4, 1);
    kernel::advance(100);
    ask({{"cam", "1"}, {"delete", "1"}});
    EXPECT_NE(covered(1, 12, 2), "none");
    fs_mount("", "/appdrive", "MEM_FS");
    ask({{"cam", "1"}, {"delete", "1"}});
    EXPECT_EQ(covered(1, 12, 2), "none");
    EXPECT_TRUE(fs_is_missing("/appdrive/bin/bg_mask_1.pbm"));
    EXPECT_TRUE(fs_is_missing("/appdrive/bin/bg_mask_1.pbm_upd"));
}

// The new mask was stored and on its way to its place.
TEST_F(PrivacyMasks, CoverAfterAPowerCutWhileTheyChanged) {
    ASSERT_EQ(pbm_write("/SAFE_UPD/appdrive/bin/bg_mask_3.pbm", {8, 1, "\x81"}, "", false), 0);
    const std::string stored = *fs_read_file("/appdrive/bin/bg_mask_3.pbm");
    fs_store_text("/appdrive/bin/bg_mask_3.pbm_upd", stored);
    // The file keeps 12 bytes at most, the copy beside it is whole. Camera 3 had no mask in
    // memory, so its cover can come only from the drive.
    fs_store_text("/appdrive/bin/bg_mask_3.pbm", stored.substr(0, 12));
    priv_mask_drive_arrived();
    EXPECT_EQ(covered(3, 8, 1), "#......#\n");
}

TEST_F(PrivacyMasks, BitmapsHavePlainNames) {
    const auto ask = [](const char *file, const char *is_deleted) {
        return ask_cgi("bitmap.cgi", {{"file", file},
                                      {"width", "8"},
                                      {"height", "1"},
                                      {"data", "gQ=="},
                                      {"delete", is_deleted}})
            .starts_with("OK, file=");
    };
    for (const char *name : {"", ".pbm", "../x.pbm", "a/b.pbm", "a\\b.pbm", "c:x.pbm", "x.ini"})
        EXPECT_FALSE(ask(name, "0")) << name;
    EXPECT_TRUE(ask("door.pbm", "0"));
    EXPECT_EQ(pbm_read("/appdrive/analytics/bitmaps/door.pbm")->rows, "\x81");
    EXPECT_TRUE(ask("door.pbm", "1"));
    EXPECT_FALSE(ask("door.pbm", "1")) << "gone already";
}

TEST_F(PrivacyMasks, BitmapsKeepTheirLastRows) {
    pbm_bitmap bitmap{9, 200, {}};
    // A long run and then changing bytes, so that coding meets both. Nine pixels take two bytes a
    // row, 400 in all.
    for (std::size_t i = 0; i < bitmap.size(); ++i)
        bitmap.rows += static_cast<char>(i < 170 ? 0xff : i * i % 251);
    for (const bool coded : {false, true}) {
        ASSERT_EQ(pbm_write("/appdrive/x.pbm", bitmap, "any", coded), 0);
        EXPECT_EQ(pbm_read("/appdrive/x.pbm")->rows, bitmap.rows) << coded;
    }
    using namespace std::string_literals;
    // The suffix makes strings that keep their zero bytes; a plain literal would end at the first
    // one.
    for (const std::string &text :
         {"P5\n8 1\nx"s, "P4\n"s, "P4\n8 x"s, "P4\n0 1\nx"s, "P4\n99999 99999\nx"s, "P4\n8 2\nx"s,
          "P4\n#RLE \n8 2\n\x83x"s, "P4\n#RLE \n8 2\n\0\0"s, "P4\n#"s, ""s}) {
        fs_store_text("/appdrive/x.pbm", text);
        EXPECT_FALSE(pbm_read("/appdrive/x.pbm")) << text;
    }
}

} // namespace
