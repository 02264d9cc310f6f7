// Pictures as files. A bare name lies on the data drive, where mails find their attachments.
#include "qnc/library/families.h"

#include "board/eeprom/eeprom.h"
#include "fs/posix/posix.h"
#include "store/snapshots/snapshots.h"

#include <string>

namespace qnc {

namespace {

std::string path_of(const std::string &name) {
    const bool is_path = name.find_first_of("/\\:") != std::string::npos;
    return is_path ? name : "/" + std::string(eeprom_boot.datadrive) + "/" + name;
}

int take(int camera, const std::string &name, const std::string &text) {
    return record_alarm_pic_capture(camera, path_of(name), "MED", text);
}

int take_sized(int camera, const std::string &resolution, const std::string &name) {
    return record_alarm_pic_capture(camera, path_of(name), resolution, "");
}

bool record_file(int camera, const std::string &name, const std::string &text) {
    return record_stored_pic(camera, path_of(name), text) == 0;
}

bool remove_file(const std::string &name) {
    return posix::unlink(path_of(name).c_str()) == 0;
}

constexpr qnc_builtin rows[] = {
    {"record_pic", 180, "ipp", pass<take>, true},
    {"record_alarm_pic", 179, "ipp", pass<take_sized>, true},
    {"record_stored_pic", 181, "ipp", pass<record_file>, true},
    {"delete_stored_pic", 182, "p", pass<remove_file>, true},
    // Monitors play recordings, scripts don't.
    {"playbackmask", 30, "*", missing<-1>},
    {"playbackfile", 31, "*", missing<-1>},
};

} // namespace

constinit const functions picture_functions = rows;

} // namespace qnc
