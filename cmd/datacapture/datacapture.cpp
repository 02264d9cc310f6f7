#include "cmd/datacapture/datacapture.h"

#include "cmd/datacapture/fields.h"
#include "cmd/datacapture/handlers.h"
#include "fs/posix/descriptor.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"

namespace {

// A client may send as much for each of his connections, and make the unit keep it.
constexpr int longest_packet = 1 << 20;

// Null: the section can work.
const char *fault_in(const daemon_entry &entry) {
    if (entry.total_field_size < 1) return "total_field_size has to be at least 1";
    if (entry.total_field_size > longest_packet) return "total_field_size is too large";
    return nullptr;
}

void keep_fields_within(daemon_entry &entry) {
    const std::size_t count =
        fields_within(entry.fields, static_cast<std::size_t>(entry.total_field_size));
    if (count == entry.fields.size()) return;
    log_printf(LOG_ERROR, "DAEMON: %s: field %s doesn't fit into a packet of %d bytes\n",
               entry.name.c_str(), entry.fields[count].name.c_str(), entry.total_field_size);
    entry.fields.resize(count);
}

} // namespace

void data_capture_prepare(daemon_entry &entry) {
    if (!entry.cscript.empty()) {
        entry.handler = script_server;
        return;
    }
    if (const char *fault = fault_in(entry)) {
        log_printf(LOG_ERROR, "DAEMON: %s isn't started: %s\n", entry.name.c_str(), fault);
        return;
    }
    keep_fields_within(entry);
    entry.handler = entry.input_format == "xml" ? xml_server : path_server;
}

bool capture_write(const std::string &path, std::string_view data, bool knows) {
    posix::descriptor file(path, posix::WRONLY | posix::CREAT | posix::TRUNC);
    if (!file) {
        if (!knows)
            log_printf(LOG_DEBUG, "DAEMON: failed to open path1 (%s, %s)\n", path.c_str(),
                       os_error_text(-file.error()));
        return false;
    }
    const int count = posix::write(file.fd(), data.data(), data.size());
    const bool is_done = count == static_cast<int>(data.size()) && file.close() == 0;
    if (!is_done && !knows)
        log_printf(LOG_DEBUG, "DAEMON: error writing to %s, byte_count=%zu\n", path.c_str(),
                   data.size());
    return is_done;
}
