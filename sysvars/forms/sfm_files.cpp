#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "sysvars/forms/files.h"
#include "sysvars/forms/forms.h"

#include <algorithm>

void system_find_sfm_files() {
    constexpr std::size_t most_files = 255;
    log_printf(LOG_DEBUG, "SYSTEM: looking for first SFM entry\n");
    std::vector<std::string> names;
    fs_find_record found;
    const std::string pattern = std::string(forms::folder) + "/sfm*";
    if (fs_findfirst(&found, pattern.c_str()) == 0) {
        do names.emplace_back(found.name);
        while (names.size() < most_files && fs_findnext(&found) == 0);
        fs_findclose(&found);
    }
    log_printf(LOG_DEBUG, "SYSTEM: found %d SFM files\n", static_cast<int>(names.size()));
    std::sort(names.begin(), names.end());
    for (const std::string &name : names) dfile((std::string(forms::folder) + "/" + name).c_str());
}
