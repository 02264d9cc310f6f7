// The handlers behind the table of file commands. They get the words after the command's name.
#pragma once

#include <string>
#include <vector>

using file_words = std::vector<std::string>;

// files.cpp
void file_copy(const file_words &words);
void file_delete(const file_words &words);
void file_diff(const file_words &words);
void file_rename(const file_words &words);
void file_get_attributes(const file_words &words);
void file_set_attributes(const file_words &words);
void file_unpack(const file_words &words);
void file_check_registry(const file_words &words);

// list.cpp
void file_list(const file_words &words);

// directories.cpp
void file_change_directory(const file_words &words);
void file_delete_tree(const file_words &words);
void file_directory(const file_words &words);
void file_make_directory(const file_words &words);
void file_make_tree(const file_words &words);
void file_remove_directory(const file_words &words);
void file_free_space(const file_words &words);

// disks.cpp
void file_list_devices(const file_words &words);
void file_disk_rates(const file_words &words);
void file_test_disks(const file_words &words);
void file_dump_disk(const file_words &words);
void file_format_disk(const file_words &words);
void file_mount(const file_words &words);
void file_unmount(const file_words &words);
void file_try_quirks(const file_words &words);

// nand.cpp
void file_partition_nand(const file_words &words);
void file_flush_nand(const file_words &words);
void file_diagnose(const file_words &words);

// testcd.cpp
void file_test_disc(const file_words &words);

// What more than one of them needs.
struct found_file {
    std::string name;
    std::string path;
    bool is_directory;
    unsigned long long size;
    unsigned mode;
    unsigned time; // seconds since 1970
};
// The files that a pattern like "/hdd0/logs/*.txt" names, without "." and "..".
std::vector<found_file> find_files(const std::string &pattern);

// A size for reading: whole units and their letter ("K", "M", "G"; a blank for bytes).
struct readable_size {
    int number;
    char unit;
};
readable_size scale_size(unsigned long long bytes);

// "  Drive capacity ..." of the volume that holds a path; false when it can't be asked.
struct volume_space {
    unsigned long long capacity;
    unsigned long long free;
};
bool get_volume_space(const std::string &path, volume_space *space);
