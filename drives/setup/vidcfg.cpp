// The video configurations, "etc/vidcfg/*.ini" on the application drive: how many record tasks run,
// and for which record domains.
#include "drives/setup/vidcfg.h"

#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <cstdlib>

namespace {

// Takes a line only when its number is 1 to 32 and not seen before, so the task count equals the
// number of bits set. "record_domain = 3" sets bit 2, mask 4. Text without a number gives 0 from
// atoi and is ignored.
void take_domain(const std::string &line, record_plan &plan) {
    const std::size_t equals = line.find("record_domain") != line.npos ? line.find('=') : line.npos;
    const int domain = equals != line.npos ? std::atoi(&line[equals + 1]) : 0;
    if (domain < 1 || domain > 32) return;
    const std::uint32_t bit = std::uint32_t{1} << (domain - 1);
    if ((plan.domains & bit) != 0) return;
    plan.domains |= bit;
    ++plan.tasks;
}

} // namespace

vidcfg vidcfg_read(const std::string &path) {
    const std::string file_name = path.substr(path.rfind('/') + 1);
    vidcfg found;
    // Cut at the first dot: "a.b.ini" is named "a".
    found.name = file_name.substr(0, file_name.find('.'));
    const auto text = fs_read_text(path.c_str());
    if (!text) {
        log_printf(LOG_DEBUG, "DRIVES: error reading %s\n", path.c_str());
        return found;
    }
    found.plan = {0, 0};
    for (const ini_section &section : ini_sections(*text)) {
        if (strnicmp(section.name.c_str(), "desc", 4) == 0 && !section.lines.empty()) {
            found.description = section.lines.front(); // the others are for people
            // A line of blanks becomes empty here, and the made-up description below replaces it.
            found.description.erase(0, found.description.find_first_not_of(" \t"));
        } else if (strnicmp(section.name.c_str(), "partition", 9) == 0) {
            // The partition sections share one plan, so a domain repeated in another section
            // counts once. Domains 2 and 3 alone give mask 6, which lacks bit 0, and are dropped
            // below for {1, 1}.
            for (const std::string &line : section.lines) take_domain(line, found.plan);
        }
    }
    if (found.description.empty())
        found.description = "[" + found.name + ".ini] video drive description";
    // Recording needs the first domain.
    if ((found.plan.domains & 1) == 0) found.plan = {1, 1};
    log_printf(LOG_DEBUG, "DRIVES: rec_process = %d, rec_domain_mask = %u\n", found.plan.tasks,
               found.plan.domains);
    return found;
}
