/*
 * Splits a console line into words, looks the first one up in a constant table without regard to
 * case and runs the handler found there with the remaining words. The help text comes from the
 * same table, so one new row makes a command both runnable and listed. Handlers return nothing:
 * they report trouble as text on the console, and the dispatcher's 0 tells only that the command
 * was known. The handlers defined here need no file arguments; they pass straight on to a service
 * or answer that the board lacks what the command is for.
 */
#include "cmd/filecmd/filecmd.h"

#include "cmd/filecmd/commands.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/forms/forms.h"

namespace {

// Declared ahead because the table names it and its body in turn walks the table.
void show_help(const file_words &);

void synchronise(const file_words &) {
    log_printf(LOG_DEBUG,
               "Synching file system, flushing changed directory info for all drives\r\n");
    posix::sync_all();
}

void debug_info(const file_words &) {
    // The stream is the calling thread's own, so the report appears at the console where the
    // command was typed.
    fs_print_resources(OS_THREAD_STDOUT_GET());
}
void write_variables(const file_words &) {
    if (sv_save_now() != 0) tn_printf("The system variables couldn't be written\r\n");
}

// A command that can't work here keeps its row, so the dispatcher returns 0 and the operator gets
// a reason rather than an unknown command.
void tell_no_managed_nand(const file_words &) {
    tn_printf("This board has no managed NAND flash\r\n");
}
void tell_no_interface(const file_words &) {
    tn_printf("No disk interface of this board has firmware of its own\r\n");
}
void tell_no_archiver(const file_words &) {
    tn_printf("This unit has no Info-ZIP archiver\r\n");
}

// `run` gets the words after the command's name. `help` is a whole line with the name in it,
// padded by hand so that the colons line up.
struct file_command {
    const char *name;
    void (*run)(const file_words &words);
    const char *help;
};

// The help shows the rows in this order. The search compares whole names from the top, so DEL and
// DELTREE don't get in each other's way, but of two equal names the second would never run.
constexpr file_command commands[] = {
    {"?", show_help, "?                            : Show this help page"},
    {"CD", file_change_directory, "CD PATH or CD to display PWD : Change directory"},
    {"COPY", file_copy, "COPY PATH PATH               : Copy a file"},
    {"DEL", file_delete, "DEL PATH                     : Delete a file"},
    {"DELTREE", file_delete_tree, "DELTREE PATH                 : Delete a subdirectory tree"},
    {"DEVLIST", file_list_devices, "DEVLIST                      : List file sytem devices"},
    {"DEV_QUIRKS", file_try_quirks, "DEV_QUIRKS devname           : Test quirks of a device"},
    {"DIFF", file_diff, "DIFF PATH PATH               : Compare two files"},
    {"DIR", file_directory, "DIR PATH                     : Show contents of a directory"},
    {"DISK_QOS", file_disk_rates,
     "DISK_QOS drivename           : Get disk drive quality-of-service info"},
    {"DISK_TEST", file_test_disks,
     "DISK_TEST devtype            : Start or stop write/readback testing for disk drives"},
    {"DUMPDISK", file_dump_disk,
     "DUMPDISK drive start nblocks : Hex dump blocks from a disk drive"},
    {"FDISK", file_format_disk, "FDISK                        : Format a disk"},
    {"FILESYS_DEBUG", debug_info,
     "FILESYS_DEBUG                : Get debugging info about file systems"},
    {"FSPACE", file_free_space,
     "FSPACE PATH                  : Calculates free space on the specified drive"},
    {"FS_DIAG", file_diagnose,
     "FS_DIAG path testnum opt-params : General purpose file-system/device diagnostics command"},
    {"GETATTR", file_get_attributes, "GETATTR FILE                 : Show file attributes"},
    {"IFACE_UPGR", tell_no_interface,
     "IFACE_UPGR devname fw_file   : Upgrade firmware for device interface, optionally specify fw "
     "file"},
    {"LIST", file_list, "LIST PATH                    : List the contents of a file"},
    {"MKDIR", file_make_directory, "MKDIR PATH                   : Make a subdirectory"},
    {"MKTREE", file_make_tree, "MKTREE PATH                  : Make a subdirectory tree"},
    {"MOUNT", file_mount, "MOUNT DEVNAME DIRNAME FSTYPE : Mount device media"},
    {"NFDISK", file_partition_nand, "NFDISK                       : Format a NAND flash drive"},
    {"NFLUSH", file_flush_nand,
     "NFLUSH                       : For NAND RAMDRIVE, flushes updates to physical media"},
    {"NLBA_INIT", tell_no_managed_nand,
     "NLBA_INIT                    : Low level initialise of a NAND flash drive"},
    {"REGCHECK", file_check_registry,
     "REGCHECK REGFILE             : Check all files present from registry"},
    {"RENAME", file_rename, "RENAME PATH NEWNAME          : Rename a file"},
    {"RMDIR", file_remove_directory, "RMDIR PATH                   : Delete a subdirectory"},
    {"SETATTR", file_set_attributes, "SETATTR PATH R|H|S|-R|-H|-S  : Set file attributes"},
    {"SYNC", synchronise, "SYNC                         : Flush all file system changes to drives"},
    {"TESTCD", file_test_disc, "TESTCD size                  : Write test CD of size MB"},
    {"UMOUNT", file_unmount, "UMOUNT DIRNAME               : Unmount device media"},
    {"UNZIP", file_unpack, "UNZIP ZIPFILE TOPATH         : Unzip a file to a destination path"},
    {"WRITE_SVARS", write_variables, "WRITE_SVARS                  : Write out system variables"},
    {"ZIPLI", tell_no_archiver, "ZIPLI                        : Print the Info-ZIP license"},
};

void show_help(const file_words &) {
    for (const file_command &each : commands) tn_printf("%s\r\n", each.help);
}

} // namespace

// For `copy "a b" c` the words are copy, a b and c; the row COPY matches and file_copy gets the
// two words a b and c.
int file_cmd_dispatch(const char *line) {
    file_words words = split_words(line);
    // A blank line has no first word to compare, so it must leave before the loop and counts as no
    // file command.
    if (words.empty()) return -1;
    for (const file_command &each : commands) {
        if (stricmp(words[0], each.name) != 0) continue;
        // Handlers count from their own first argument, words[0]. The name isn't needed any more,
        // as the row is already found.
        words.erase(words.begin());
        each.run(words);
        return 0;
    }
    return -1;
}
