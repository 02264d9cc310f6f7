// The disc writer for services: what lies in it, its door, and reading a disc.
//
// A writer goes by its name, "CD0:". Results are cd_status, which cdrw_strerror puts into words.
// For threads.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct dte;

enum cd_status : int {
    CD_OK = 0,
    CD_BUSY = -1,
    CD_HARDWARE = -2,
    CD_FAULT = -4,
    CD_BAD_PARAMETER = -5,
    CD_ERROR = -6,
    CD_BAD_COMMAND = -7,
    CD_GETTING_READY = -10,
    CD_NOW_LOADED = -12,
    CD_NO_DISC = -13,
};
const char *cdrw_strerror(int status);

dte *cdrw_open(const std::string &drive); // null when there is no such writer
int cdrw_close(dte *writer);
int cdrw_lock(dte *writer, bool locked);
int cdrw_eject(dte *writer);
int cdrw_erase(dte *writer);

struct cd_media_info {
    bool loaded = false;
    bool writable = false;
    bool blank = false;
    bool erasable = false;
    bool is_dvd = false;
    std::uint32_t block_size = 0;
    std::uint32_t blocks = 0; // that are free, of a blank disc
};
int cdrw_get_media_info(dte *writer, cd_media_info *media);
// Whether there is a disc to read.
bool cdrw_check_media(const std::string &drive);

// The disc's files lie under "/CD0" then. 0, 1 when it was mounted already, or -1.
int iso_mount(const std::string &drive);
int iso_umount(const std::string &drive);

std::vector<std::string> cdrw_drives(); // "CD0:"
