// TESTCD: burns a disc full of numbers and compares it.
#include "cmd/filecmd/commands.h"

#include "fs/cdrw/cdrw.h"
#include "fs/devices/devices.h"
#include "fs/isoimage/isoimage.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"

#include <array>
#include <cstdlib>
#include <memory>

namespace {

constexpr const char *drive = "CD0:";
constexpr const char *volume = "Test_Burn";
constexpr const char *test_file = "/appdrive/CDtest.TMP";
constexpr int file_size = 1 << 20;

// A disc that was just put in takes a while.
int wait_for_disc(dte *writer, cd_media_info &media) {
    constexpr int patience = 30; // seconds
    int status = cdrw_get_media_info(writer, &media);
    for (int i = 0; i < patience && (status == CD_GETTING_READY || status == CD_NOW_LOADED); ++i) {
        if (i == 0) tn_printf("Drive busy, please wait\r\n");
        OS_SLEEP(os_ticks_per_second());
        status = cdrw_get_media_info(writer, &media);
    }
    return status;
}

bool erase(dte *writer) {
    tn_printf("\r\nErasing media\r");
    const int status = cdrw_erase(writer);
    tn_printf("CD erase - %s\r\n", cdrw_strerror(status));
    tn_printf(status == CD_OK ? "Media is now blank\r\n" : "Error whilst erasing CD\r\n");
    return status == CD_OK;
}

bool has_blank_disc(dte *writer) {
    cd_media_info media;
    const int status = wait_for_disc(writer, media);
    if (status != CD_OK || !media.loaded) {
        tn_printf("No media loaded in CD drive\r\n");
        return false;
    }
    tn_printf("Media loaded\r\n");
    if (!media.blank) {
        tn_printf(media.erasable ? "Media is not blank\r\n"
                                 : "Media is not blank and is not erasable\r\n");
        return media.erasable && erase(writer);
    }
    tn_printf("Media is blank\r\n");
    tn_printf(media.writable ? "Media is writable\r\n"
                             : "Media loaded is blank but not writable\r\n");
    return media.writable;
}

bool make_test_file() {
    std::string text;
    text.reserve(file_size + 10);
    for (int number = 0; text.size() < file_size; ++number) text += str_printf("%09d\n", number);
    text.resize(file_size);
    return fs_store_text(test_file, text) == 0;
}

struct image_end {
    void operator()(iso_image *image) const { iso_image_end(image); }
};
using open_image = std::unique_ptr<iso_image, image_end>;

open_image make_image(int files) {
    constexpr std::uint32_t room_for_names = 2048; // KiB
    const std::uint32_t capacity = static_cast<std::uint32_t>(files) * 1024 + room_for_names;
    tn_printf("Creating ISO image <%s> \r\n", volume);
    open_image image(iso_image_start(volume, capacity, "/appdrive"));
    if (image == nullptr) return nullptr;
    tn_printf("ISO image created\r\n");
    tn_printf("Creating test file <%s> for ISO image <%s> \r\n", test_file, volume);
    if (!make_test_file()) {
        tn_printf("Error - Test file not created\r\n");
        return nullptr;
    }
    tn_printf("Adding test files to ISO image destination <%s>\r\n", drive);
    for (int i = 0; i < files; ++i)
        if (iso_image_add_file(image.get(), test_file, str_printf("CDtest%03d.tmp", i), ISO_KEEP) !=
            ISO_OK)
            return nullptr;
    return image;
}

bool tell(int status, const char *good, const char *bad) {
    tn_printf("%s", status == ISO_OK ? good : bad);
    if (status != ISO_OK) tn_printf("error code - %d\r\n%s\r\n", status, iso_strerror(status));
    return status == ISO_OK;
}

bool burn_and_compare(iso_image *image) {
    tn_printf("Burning CD from ISO image\r\n");
    if (!tell(iso_image_burn(image, drive), "\r\nImage burn successful\r\n",
              "Error in CD burn process\r\n"))
        return false;
    tn_printf("Verifying CD against ISO image\r\n");
    return tell(iso_image_verify(image, drive), "\r\nImage verify successful\r\n",
                "Image verify failed\r\n");
}

void eject(dte *writer) {
    tn_printf("Ejecting CD...\r");
    const int status = cdrw_eject(writer);
    if (status == CD_OK)
        tn_printf("Ejected\r\n");
    else
        tn_printf("Error ejecting CD - %s\r\n", cdrw_strerror(status));
}

bool test_disc(dte *writer, int files) {
    if (!has_blank_disc(writer)) return false;
    const open_image image = make_image(files);
    if (image == nullptr) {
        tn_printf("Found problem with created ISO image whilst preparing for CD burn\r\n");
        return false;
    }
    const bool is_good = burn_and_compare(image.get());
    eject(writer);
    return is_good;
}

} // namespace

void file_test_disc(const file_words &words) {
    const int files = words.empty() ? 0 : std::atoi(words[0].c_str());
    constexpr int most_files = 100'000;
    if (files <= 0 || files > most_files) {
        tn_printf("Usage: testcd <megabytes to burn>\r\n");
        return;
    }
    const fs_open_device writer(cdrw_open(drive));
    if (writer == nullptr) {
        tn_printf("Unable to open drive CD0:\r\n");
        return;
    }
    if (cdrw_lock(writer.get(), true) == CD_OK) tn_printf("Drive locked for duration of test\r\n");
    const bool is_good = test_disc(writer.get(), files);
    posix::unlink(test_file);
    if (cdrw_lock(writer.get(), false) == CD_OK) tn_printf("Drive unlocked\r\n");
    tn_printf("CD TEST STATUS => %s\r\n", is_good ? "test completed successfully" : "Test failed");
}
