// What the files of this module share.
#pragma once

#include "cmd/upgrade/upgrade.h"

#include <functional>
#include <string>
#include <vector>

namespace upgrades {

inline constexpr const char *archive_pattern = "*upgrade*.zip";

// Files below the folder whose name matches, with their whole paths.
std::vector<std::string> find_files(const std::string &folder, const char *pattern);

// The drive that an archive's name stands for: "/nvd0" for "nvd0_upgrade.zip", the application
// drive for "upgrade.zip".
std::string target_of(const std::string &archive);
// Whether a loader may replace the one that runs; `say` gets a line for the operator.
using answer = std::function<void(const char *line)>;
bool loader_version_check(const std::string &archive, const answer &say);

enum class result { installed, damaged, refused, incomplete };
// Tests, unpacks and deletes it.
result install(const std::string &archive, const answer &say);

void add_page();

} // namespace upgrades
