/*
 * Turns a script's path into its text, or into a program that the cache still has. A path on a
 * mounted drive is taken as it is; others are tried on the application drive and then on the web
 * drive. Without an extension, the cache is asked first, then the files ending in ".c" and ".t"
 * are compared. Nothing is put into the cache here.
 */
#include "qnc/loader/internal.h"

#include "board/eeprom/eeprom.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"

namespace qnc {

namespace {

// Where the "." of the extension stands in the path; npos without one.
std::size_t extension_at(const std::string &path) {
    const std::size_t name = path.find_last_of("/\\:") + 1; // 0 without a folder
    // A dot in a folder's name doesn't count: in "a.b/run" it stands at 1, before the name at 4.
    const std::size_t dot = path.rfind('.');
    return dot != std::string::npos && dot >= name ? dot : std::string::npos;
}

bool is_image_name(const std::string &path) {
    const std::size_t dot = extension_at(path);
    return dot != std::string::npos && stricmp(std::string_view(path).substr(dot + 1), "t") == 0;
}

// Source and image may both be there: the later one, and the source when they are equally old.
std::optional<std::string> choose_file(const std::string &name) {
    const std::string source = name + ".c", image = name + ".t";
    posix::stat_record of_source, of_image;
    const bool has_source = posix::stat(source.c_str(), &of_source) == 0;
    const bool has_image = posix::stat(image.c_str(), &of_image) == 0;
    if (!has_source && !has_image) {
        log_printf(LOG_DEBUG, "QNCSTUB: qnc_load_src, %s and %s not found\n", source.c_str(),
                   image.c_str());
        return {};
    }
    const bool takes_image =
        has_image && (!has_source || of_source.modify_time < of_image.modify_time);
    const std::string &chosen = takes_image ? image : source;
    log_printf(LOG_DEBUG, "QNCSTUB: qnc_load_src, using %s\n", chosen.c_str());
    return chosen;
}

std::optional<script> load(const std::string &path) {
    std::string file = path;
    if (extension_at(path) == std::string::npos) {
        log_printf(LOG_DEBUG,
                   "QNCSTUB: qnc_load_src, file name has no extension, look in cache first\r\n");
        // A hit doesn't look at the files, so a newer one goes unnoticed while the entry lasts.
        // The script then has a program but no text, and the caller has to check for the program
        // first.
        if (auto program = cache_search(path)) return script{path, "", false, std::move(program)};
        const std::optional<std::string> chosen = choose_file(path);
        if (!chosen) return {};
        file = *chosen;
    }
    const bool is_image = is_image_name(file);
    std::optional<std::string> text =
        is_image ? fs_read_file(file.c_str()) : fs_read_text(file.c_str());
    if (!text) {
        log_printf(LOG_DEBUG, "Failed to open source file %s\r\n", file.c_str());
        return {};
    }
    return script{file, std::move(*text), is_image, nullptr};
}

} // namespace

// "run.c", "run.t" and "run" all give "run", the form in which load searches. Folders and drive
// stay part of the name.
std::string cache_name(const std::string &path) {
    return path.substr(0, extension_at(path));
}

std::optional<script> find_script(const std::string &path) {
    const std::string drive = path_get_drive(path);
    if (!drive.empty() && fs_is_mount_point(drive.c_str())) {
        log_printf(LOG_DEBUG, "QNCSTUB: drive %s mounted, run %s\n", drive.c_str(), path.c_str());
        // No other drive is tried when the script isn't found on this one.
        return load(path);
    }
    for (const char *each : {eeprom_boot.appdrive, eeprom_boot.webdrive}) {
        const std::string own = "/" + std::string(each);
        if (!fs_is_mount_point(own.c_str())) continue;
        log_printf(LOG_DEBUG, "QNCSTUB: try to load from %s\n", own.c_str());
        // One leading slash is dropped, so "/x/run" is looked for as "x/run" below the drive.
        if (auto found = load(path_append(own, path.substr(path.starts_with('/') ? 1 : 0))))
            return found;
    }
    return {};
}

} // namespace qnc
