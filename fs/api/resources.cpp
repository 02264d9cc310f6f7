/*
 * Prints a text report of devices, filesystem types, mounts and open files. fs_print_resources
 * takes the time once and hands it to the printers that show ages, so those are all measured from
 * the same moment. The device and mount printers hold their table's lock while they print, whereas
 * the file printer holds the single files and lets each go after its row. At the end the
 * registered types add their own sections, when none of the locks taken here is held any more.
 */
#include "fs/api/root.h"
#include "fs/api/tables.h"
#include "fs/devices/table.h"
#include "runtime/format/held_text.h"

#include <ctime>

namespace {

int count_of(std::size_t number) {
    return static_cast<int>(number);
}

void print_title(std::FILE *stream, const char *title, std::size_t used, std::size_t room) {
    std::fprintf(stream, "%s TABLE (%d used %d available):\r\n", title, count_of(used),
                 count_of(room - used));
}

void print_devices(std::FILE *stream, std::time_t now) {
    const auto table = fs_devices().lock();
    print_title(stream, "DEVICE", table->used, fs_most_devices);
    if (table->used == 0) return;
    std::fprintf(stream, "num   devname                       ucount vflags  thread              "
                         "             age   last ref  bytes\r\n");
    for (std::size_t i = 0; i < table->entries.size(); ++i) {
        const device_entry &device = table->entries[i];
        // The number printed is the slot's index, not a running count: with slots 0 and 2 in use
        // the rows are numbered 0 and 2.
        if (device.flags == 0) continue;
        std::fprintf(
            stream, "%-4d  %-32.32s  %-3d  %3.3X  %-32.32s  %-6d  %-6d  %lld\r\n", count_of(i),
            device.name, static_cast<int>(device.users), static_cast<unsigned>(device.flags),
            device.thread, static_cast<int>(now - device.installed),
            static_cast<int>(now - device.last_access), static_cast<long long>(device.bytes));
    }
}

void print_types(std::FILE *stream) {
    const std::vector<const fs_filesys_entry *> types = fs_types();
    print_title(stream, "\r\nFILESYS", types.size(), 32);
    if (!types.empty()) std::fprintf(stream, "num   fsysname          fsystype\r\n");
    for (std::size_t i = 0; i < types.size(); ++i)
        std::fprintf(stream, "%-4d  %-16.16s  %8.8X\r\n", count_of(i), types[i]->name,
                     types[i]->config[0]);
}

void print_mounts(std::FILE *stream, std::time_t now) {
    const auto table = fs_mounts().lock();
    print_title(stream, "\r\nMOUNT", table->size(), fs_most_mounts);
    std::fprintf(stream, "num   mountname                       lock vflags  thread              "
                         "             age   last ref\r\n");
    int number = 0;
    // Numbers follow the order of the map, so a mount's number can change when others come or go.
    // The flags are 7 while the mount takes calls and 5 once it is closed to them.
    for (const auto &[name, mount] : *table)
        std::fprintf(
            stream, "%-4d  %-32.32s  %-3d  %3.3X  %-32.32s  %-6d  %-6d\r\n", number++, name.c_str(),
            static_cast<int>(mount->calls.users()), mount->calls.is_open() ? 7U : 5U, mount->thread,
            static_cast<int>(now - mount->mounted), static_cast<int>(now - mount->last_reference));
}

void print_files(std::FILE *stream, std::time_t now) {
    // Two passes, because the title needs the count before the first row. Entering a file keeps
    // its entry from being freed until its row is out; entries without a valid descriptor refuse
    // and are left out.
    std::vector<file_entry *> open;
    for (file_entry &file : fs_files())
        if (file.users.enter()) open.push_back(&file);
    print_title(stream, "\r\nFILE", open.size(), fs_most_files);
    if (!open.empty())
        std::fprintf(stream, "num   filename                        lock vflags  thread          "
                             "                 age   last ref  bytes\r\n");
    for (file_entry *file : open) {
        // The report's own hold is taken off the count, so a file that nobody else is using shows
        // 0.
        std::fprintf(
            stream, "%-4d  %-32.32s  %-3d  %3.3X  %-32.32s  %-6d  %-6d  %lld\r\n", file->index,
            file->path.c_str(), static_cast<int>(file->users.users() - 1),
            file->invalidated ? 0x83U : 3U, file->thread, static_cast<int>(now - file->opened),
            static_cast<int>(now - file->last_reference), static_cast<long long>(file->bytes));
        // This may be the last one to leave a file that was closed meanwhile, which frees the
        // entry. Nothing of it may be read after this.
        fs_leave_file(*file);
    }
}

} // namespace

void fs_print_resources(std::FILE *console) {
    const held_text text(console);
    std::FILE *const stream = text.stream();
    const std::time_t now = std::time(nullptr);
    std::fprintf(stream, "FILESYS RESOURCES =>\r\n");
    print_devices(stream, now);
    print_types(stream);
    print_mounts(stream, now);
    print_files(stream, now);
    for (const fs_filesys_entry *type : fs_types()) type->ops.print_resources(stream);
}
