#include "transfer/ftpserver/internal.h"

#include "fs/posix/descriptor.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"

#include <algorithm>
#include <vector>

namespace ftpserver {

std::string resolve(std::string_view folder, std::string_view name) {
    std::string whole(name);
    std::ranges::replace(whole, '\\', '/');
    if (const std::size_t colon = whole.find(':'); colon < whole.find('/'))
        whole = "/" + whole.replace(colon, 1, ""); // "hdd0:/a", as drives are also called
    if (!whole.starts_with('/')) whole = std::string(folder) + "/" + whole;
    std::vector<std::string> parts;
    for (std::string &each : str_split(whole, '/')) {
        if (each.empty() || each == ".") continue;
        if (each != "..")
            parts.push_back(std::move(each));
        else if (!parts.empty())
            parts.pop_back();
    }
    std::string path;
    for (const std::string &each : parts) path += "/" + each;
    return path.empty() ? "/" : path;
}

bool list_folder(const std::string &folder, bool names_only, std::string *text) {
    posix::open_directory directory(folder);
    if (!directory) return false;
    while (const posix::dir_entry *const each = directory.next()) {
        const std::string_view name = each->name;
        if (name == "." || name == "..") continue;
        if (!names_only) {
            const bool is_folder = (each->mode & posix::MODE_DIR) != 0;
            *text += str_printf("%s---------   1 root     root           %8llu %12.12s ",
                                is_folder ? "d" : "-",
                                static_cast<unsigned long long>(is_folder ? 0 : each->size),
                                time_text(each->modify_time, "%b %d  %Y").c_str());
        }
        text->append(name).append("\r\n");
    }
    return true;
}

} // namespace ftpserver
