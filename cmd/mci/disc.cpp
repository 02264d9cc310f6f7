// TESTCD: one small file goes onto a disc and is found there.
#include "cmd/mci/commands.h"

#include "fs/cdrw/cdrw.h"
#include "fs/isoimage/isoimage.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"

namespace mci {

namespace {

constexpr const char *drive = "CD0:";

} // namespace

int burn_file(const std::string &file, const std::string &name) {
    constexpr std::uint32_t capacity = 650 * 1024; // KiB
    iso_image *const image = iso_image_start("TEST", capacity, "/appdrive");
    if (image == nullptr) return ISO_NO_TEMPORARY_SPACE;
    int status = iso_image_add_file(image, file, name, ISO_KEEP);
    if (status == ISO_OK) status = iso_image_burn(image, drive);
    if (status == ISO_OK) status = iso_image_verify(image, drive);
    iso_image_end(image);
    return status;
}

namespace {

bool list_disc() {
    const int mounted = iso_mount(drive);
    if (mounted < 0) return false;
    long files = 0;
    std::uint64_t bytes = 0;
    {
        posix::open_directory listing("/CD0");
        while (const posix::dir_entry *each = listing ? listing.next() : nullptr) {
            const bool is_folder = (each->mode & posix::MODE_DIR) != 0;
            tn_printf("%-32.32s %s %7llu %s\r\n", each->name, is_folder ? "<DIR>" : "     ",
                      static_cast<unsigned long long>(each->size),
                      time_text(each->modify_time, "%d/%m/%Y %H:%M").c_str());
            if (is_folder) continue;
            ++files;
            bytes += each->size;
        }
    }
    tn_printf("\t%ld file(s)\t%s bytes\r\n", files, u64_to_dec_grouped(bytes, ',').c_str());
    if (mounted == 0) iso_umount(drive);
    return files > 0;
}

} // namespace

int test_disc(const std::string &) {
    const std::string file = "/appdrive/test.txt";
    if (cdrw_drives().empty()) {
        tn_printf("Invalid CD drive %s\n", drive);
        return mci_refuse(0, "TEST FAILED");
    }
    tn_printf("CREATING TEST FILE <%s> FOR ISO IMAGE\r\n", file.c_str());
    if (fs_store_text(file, "This file tests the disc writer.\r\n") != 0)
        return mci_refuse(0, "TEST FAILED (FILE CREATION)");
    tn_printf("CREATING ISO IMAGE\r\n");
    const int status = burn_file(file, "test.txt");
    posix::unlink(file.c_str());
    if (status != ISO_OK || !list_disc()) return mci_refuse(0, "TEST FAILED (CD or MEDIA ERROR)");
    return mci_ok();
}

} // namespace mci
