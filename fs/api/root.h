// Inside fs/api: the root "/", which lists the mount points, and the types that mounts name.
#pragma once

#include "fs/api/api.h"

extern const fs_filesys_entry fs_root_type;

// Null for an unknown name.
const fs_filesys_entry *fs_find_type(std::string_view name);
std::vector<const fs_filesys_entry *> fs_types();

// fs_mount with everything checked.
int fs_mount_type(const char *device, std::string mount_point, const fs_filesys_entry &type);
