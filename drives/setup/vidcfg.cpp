// The video configurations, "etc/vidcfg/*.ini" on the application drive: how many record tasks run,
// and for which record domains.
#include "drives/setup/vidcfg.h"

#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <array>
#include <cstdlib>
#include <cstring>

namespace {

constexpr const char *blanks = " \t\f\v\r\n";

enum class section { other, description, partition };

section section_of(const char *name) {
    if (strnicmp(name, "desc", 4) == 0) return section::description;
    return strnicmp(name, "partition", 9) == 0 ? section::partition : section::other;
}

void take_domain(const char *line, vidcfg &found) {
    const char *equals =
        std::strstr(line, "record_domain") != nullptr ? std::strchr(line, '=') : nullptr;
    const int domain = equals != nullptr ? std::atoi(equals + 1) : 0;
    if (domain < 1 || domain > 32) return;
    const std::uint32_t bit = std::uint32_t{1} << (domain - 1);
    if ((found.plan.domains & bit) != 0) return;
    found.plan.domains |= bit;
    ++found.plan.tasks;
}

} // namespace

vidcfg vidcfg_read(const std::string &path) {
    const std::string file_name = path.substr(path.rfind('/') + 1);
    vidcfg found;
    found.name = file_name.substr(0, file_name.find('.'));
    std::FILE *file = posix::fopen(path.c_str(), "r");
    if (file == nullptr) {
        log_printf(LOG_DEBUG, "DRIVES: error reading %s\n", path.c_str());
        return found;
    }
    found.plan = {0, 0};
    section now = section::other;
    std::array<char, 132> line{};
    while (std::fgets(line.data(), line.size(), file) != nullptr) {
        if (line[0] == '#') continue;
        const char *open = std::strchr(line.data(), '[');
        if (open != nullptr && std::strchr(open, ']') != nullptr) {
            now = section_of(open + 1);
        } else if (now == section::description) {
            const char *text = line.data() + std::strspn(line.data(), blanks);
            found.description.assign(text, std::strcspn(text, "\r\n"));
            now = section::other; // only its first line counts
        } else if (now == section::partition) {
            take_domain(line.data(), found);
        }
    }
    std::fclose(file);
    if (found.description.empty())
        found.description = "[" + found.name + ".ini] video drive description";
    // Recording needs the first domain.
    if ((found.plan.domains & 1) == 0) found.plan = {1, 1};
    log_printf(LOG_DEBUG, "DRIVES: rec_process = %d, rec_domain_mask = %u\n", found.plan.tasks,
               found.plan.domains);
    return found;
}
