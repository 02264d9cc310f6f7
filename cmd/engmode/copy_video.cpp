// COPY_VIDEO: recordings move from a drive to its replacement.
#include "cmd/engmode/copy_video.h"

#include "board/systemstate/systemstate.h"
#include "cmd/engmode/engmode.h"
#include "cmd/filecmd/filecmd.h"
#include "fs/paths/paths.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <array>
#include <string>
#include <vector>

namespace {

// "/HDD0" of "hdd0", "/hdd0/video" or the name of a role.
std::string drive_of(const std::string &name) {
    std::array<char, fs_path_size> path{};
    if (fs_normalise_path(path.data(), name.c_str()) != 0) return {};
    const std::string whole = path.data();
    return whole.substr(0, whole.find('/', 1));
}

// 0 or an error number.
int copy_file(const std::string &from, const std::string &to) {
    tn_printf("Copying file %s to %s\r\n", from.c_str(), to.c_str());
    return fs_copy_file(from, to) == 0 ? 0 : os_error();
}

// Folders first: the control file lies above them and comes last, so that it never speaks of video
// that isn't there yet.
int copy_folder(const std::string &from, const std::string &to) {
    std::vector<std::string> folders;
    std::vector<std::string> files;
    {
        posix::open_directory listing(from);
        if (!listing) return os_error();
        while (const posix::dir_entry *each = listing.next()) {
            const std::string name = each->name;
            if (name == "." || name == "..") continue;
            ((each->mode & posix::MODE_DIR) != 0 ? folders : files).push_back("/" + name);
        }
    }
    for (const std::string &name : folders)
        if (const int error = copy_folder(from + name, to + name); error != 0) return error;
    for (const std::string &name : files) {
        safe_mode_operator_active();
        if (const int error = copy_file(from + name, to + name); error != 0) return error;
    }
    return 0;
}

// What the disk had recorded makes room.
void clear_disk(const std::string &folder) {
    tn_printf("Re-initialising video control files\r\n");
    set_system_up_state(SYSTEM_STOPPING, "Re-initialising video control files");
    OS_SLEEP(os_ticks_per_second());
    tn_printf("Video recording stopped\r\n");
    fs_deltree(folder.c_str());
}

} // namespace

int copy_video(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() < 3) {
        tn_printf("Error: must specify source & destination drives: copy_video <src> <dest> \r\n");
        return 0;
    }
    const std::string source = drive_of(words[1]);
    const std::string target = drive_of(words[2]);
    if (stricmp(source, target) == 0) {
        tn_printf("Error: source & destination drives must be different\r\n");
        return 0;
    }
    const std::string from = source + "/video";
    const std::string to = target + "/video";
    int error = 0;
    if (posix::stat_record record; posix::stat(from.c_str(), &record) != 0) {
        error = os_error(); // and what the other drive holds stays
    } else {
        if (stricmp(target, "/hdd0") == 0) clear_disk(to);
        tn_printf("Copying from <%s> to <%s>\r\n", from.c_str(), to.c_str());
        error = copy_folder(from, to);
    }
    if (error != 0)
        tn_printf("Copy returned error %d\r\n", error);
    else
        tn_printf("Finished\r\n");
    return 0;
}
