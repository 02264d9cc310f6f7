// Folders as pages.
#include "web/server/files.h"

#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/times/times.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace {

constexpr std::array open_folders{"gui/",   "qnc/",      "logs/", "maps/",
                                  "media/", "messages/", "files/"};

std::string line_of(const std::string &folder, const posix::dir_entry &entry) {
    const bool is_folder = (entry.mode & posix::MODE_DIR) != 0;
    std::array<char, 80> details{};
    std::snprintf(details.data(), details.size(), " %7llu %9s %s \r\n",
                  static_cast<unsigned long long>(entry.size), is_folder ? "Directory" : "",
                  str_upper_copy(time_text(entry.modify_time, "%d-%b-%Y  %H:%M")).c_str());
    const std::string name = html_escape(entry.name);
    const std::size_t width = std::string_view(entry.name).size();
    return "<A HREF=\"/" + http_url_encode(path_append(folder, entry.name)) + "\">" + name +
           "</A>" + std::string(width < 32 ? 32 - width : 0, ' ') + details.data();
}

} // namespace

bool may_list(std::string_view path) {
    if (web_settings.enable_dir_listings != 0) return true;
    const std::string folder = std::string(path) + "/";
    return std::ranges::any_of(open_folders, [&](std::string_view each) {
        return strnicmp(folder, each, each.size()) == 0;
    });
}

int http_list_dir(int socket, const std::string &path) {
    posix::open_directory folder(drive_path(path));
    if (!folder)
        log_printf(LOG_DEBUG, "WEBFILE: gfirst on passed=%s converted=%s returned %d\n",
                   path.c_str(), drive_path(path).c_str(), os_error());
    std::string page = "<HTML><BODY><H2>File list of " + html_escape(path) +
                       " directory</H2>\r\n\r\n<PRE><B>" + str_pad_right("Name", ' ', 32) + " " +
                       str_pad_right("Size", ' ', 18) + " Date</B>\r\n<hr>\r\n\r\n";
    while (const posix::dir_entry *entry = folder ? folder.next() : nullptr) {
        const std::string_view name = entry->name;
        if (name != "." && name != "..") page += line_of(path, *entry);
    }
    page += "</PRE><P><I>Powered by Karto Connected</A></I></BODY></HTML>";
    return http_respond(socket, http_text_type("text/html"), page);
}
