// The two files of allocations on the application drive: USB drives have their own.
#include "drives/alloc/alloc.h"
#include "drives/alloc/internal.h"

#include "board/eeprom/eeprom.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <cstdlib>

namespace {

struct allocation_file {
    const char *name;
    bool is_usb;
};
constexpr allocation_file files[] = {{"drv_allocation.dat", false}, {"usb_allocation.dat", true}};
constexpr const char *both = "allocations"; // the one after the other
constexpr std::size_t most_lines = 512;     // large drives have several partitions

struct keyword {
    const char *word;
    unsigned type;
};
constexpr keyword keywords[] = {
    {"VIDEO", ALLOC_VIDEO}, {"APPDRIVE", ALLOC_APPLICATION}, {"NAME", ALLOC_NAME}};

std::string path_of(const allocation_file &file) {
    const sv_guard others_set_it;
    return "/SAFE_UPD" + path_join("/" + std::string(eeprom_boot.appdrive), "etc/") + file.name;
}

unsigned read_types(const std::string &text) {
    unsigned types = 0;
    for (const std::string &word : str_split(text, ','))
        for (const keyword &each : keywords)
            if (stricmp(word, each.word) == 0) types |= each.type;
    return types;
}

void read_line(const allocation_file &file, const std::string &line, allocation_table &table) {
    std::vector<std::string> fields;
    for (const std::string &each : str_split(str_trim(line), ' '))
        if (!each.empty()) fields.push_back(each);
    if (fields.empty()) return;
    const unsigned types = fields.size() > 1 ? read_types(fields[1]) : 0;
    const bool is_right_kind = is_drive_name(fields[0]) && is_usb_name(fields[0]) == file.is_usb;
    if (!is_right_kind || types == 0) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: Invalid line in %s => %s\n", file.name,
                   line.substr(0, 39).c_str());
        return;
    }
    const int domain = fields.size() > 2 ? std::atoi(fields[2].c_str()) : 1;
    if (table.find(fields[0]) != nullptr) return;
    table.all.push_back({str_lower_copy(fields[0]), types, domain == 2 ? 2 : 1,
                         fields.size() > 3 ? fields[3] : ""});
}

} // namespace

int read_allocations(allocation_table *table) {
    table->is_read = false;
    allocation_table found;
    std::string whole;
    for (const allocation_file &file : files) {
        const std::string path = path_of(file);
        const auto text = fs_read_text(path.c_str());
        if (!text && !fs_is_missing(path.c_str())) {
            log_printf(LOG_ERROR, "DRV_ALLOC: %s can't be read\n", path.c_str());
            return -OS_EIO;
        }
        whole += text.value_or("");
        std::size_t lines = 0;
        for (const std::string &line : str_split(text.value_or(""), '\n'))
            if (lines++ < most_lines) read_line(file, line, found);
    }
    sv_note_text(both, whole);
    found.is_read = true;
    *table = std::move(found);
    return 0;
}

bool lacks_allocations() {
    std::string whole;
    bool is_blank = true;
    for (const allocation_file &file : files) {
        const std::string path = path_of(file);
        const auto text = fs_read_text(path.c_str());
        if (!text && !fs_is_missing(path.c_str())) return false;
        is_blank = is_blank && !text;
        whole += text.value_or("");
    }
    return is_blank || sv_is_older_text(both, whole);
}

int store_allocations(const allocation_table &table) {
    if (!table.is_read) return -OS_EIO;
    if (!sv_owns_drive()) {
        log_printf(LOG_ERROR, "DRV_ALLOC: the application drive is away, or another unit's\n");
        return -OS_ENOSPC;
    }
    std::string whole;
    for (const allocation_file &file : files) {
        std::string text;
        for (const allocation &each : table.all) {
            if (each.types == 0 || is_usb_name(each.mount) != file.is_usb) continue;
            std::string types;
            for (const keyword &word : keywords)
                if ((each.types & word.type) != 0)
                    types += (types.empty() ? "" : ",") + std::string(word.word);
            text += each.mount + " " + types;
            if ((each.types & ALLOC_VIDEO) != 0 || !each.number.empty())
                text += " " + std::to_string(each.domain);
            if (!each.number.empty()) text += " " + each.number;
            text += "\n";
        }
        whole += text;
        const std::string path = path_of(file);
        if (fs_read_text(path.c_str()).value_or("") == text) continue;
        fs_mkdir_parents(path.c_str());
        if (fs_store_text(path, text) == 0) continue;
        log_printf(LOG_ERROR, "DRV_ALLOC: %s can't be written, %s\n", path.c_str(),
                   os_error_text(os_error()));
        return -OS_ENOSPC;
    }
    sv_note_text(both, whole);
    return 0;
}

void drv_delete_alloc_files() {
    const auto table = allocations().lock();
    for (const allocation_file &file : files) {
        const std::string path = path_of(file);
        if (!fs_is_missing(path.c_str()) && posix::unlink(path.c_str()) != 0)
            log_printf(LOG_DEBUG, "DRIVES: failed to delete %s\n", path.c_str());
    }
    read_allocations(&*table);
}
