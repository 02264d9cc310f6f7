#include "runtime/commands/commands.h"
#include "board/eeprom/eeprom.h"
#include "fs/posix/posix.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/threads/threads.h"
#include "vout/port/internal.h"

namespace {

// Each field as a raw picture.
int dump_picture(tn_session *) {
    std::FILE *const console = OS_THREAD_STDOUT_GET();
    for (const int field : {0, 1}) {
        const std::vector<std::byte> picture = vo_copy_field(field);
        if (picture.empty()) {
            if (field == 0) std::fputs("NULL int_handler_port_ptr\r\n", console);
            break;
        }
        const std::string path =
            path_join(eeprom_boot.appdrive, "/vodump" + std::to_string(field + 1) + ".dat");
        std::FILE *const file = posix::fopen(path.c_str(), "w");
        if (file != nullptr) std::fprintf(console, "Dumping %s\r\n", path.c_str());
        const bool written =
            file != nullptr && std::fwrite(picture.data(), picture.size(), 1, file) == 1;
        if (file == nullptr || std::fclose(file) != 0 || !written)
            std::fprintf(console, "Failed to %s %s\r\n", file == nullptr ? "open" : "write",
                         path.c_str());
    }
    return 0;
}

} // namespace

void vo_add_commands() {
    tn_cmd_add("VODUMP", dump_picture, "dump last output image\r\n");
}
