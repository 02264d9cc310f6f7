/*
 * Keeps the logins in a locked table, filled from a profile file and by url_set_auth_profile.
 * Addresses are lowered both when stored and when searched, so their case doesn't matter, and a
 * lookup returns a copy that outlives the lock.
 */
#include "net/url/logins.h"

#include "fs/tree/tree.h"
#include "net/url/url.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"

#include <map>
#include <sstream>

namespace url {

namespace {

using login_table = std::map<std::string, login>; // by address, in lower case
os_guarded<login_table> logins("URLPROF");

} // namespace

void load_logins() {
    // The first file that can be read is the only one used.
    for (const char *path : {"/appdrive/etc/URLPROFILES", "/appdrive/etc/URLPROFILES.INI"}) {
        const auto text = fs_read_text(path);
        if (!text) continue;
        log_printf(LOG_DEBUG, "URL: found URL profile file (%s) on disk\n", path);
        for (const std::string &line : text_lines(*text)) {
            std::istringstream fields(line);
            std::string name, address, user, password;
            // A line with fewer than four fields is skipped; words after the fourth are ignored.
            if (line.front() != '#' && fields >> name >> address >> user >> password)
                url_set_auth_profile(name, address, user, password);
        }
        return;
    }
}

std::optional<login> find_login(std::string_view address) {
    const auto known = logins.lock();
    // For "cam:8080" this tries "cam:8080", then "cam"; without a colon both are the same.
    for (const std::string_view each : {address, address.substr(0, address.find(':'))})
        if (const auto found = known->find(str_lower_copy(each)); found != known->end())
            return found->second;
    return std::nullopt;
}

} // namespace url

int url_set_auth_profile(std::string_view, std::string_view address, std::string_view user,
                         std::string_view password) {
    if (address.empty() || user.empty() || password.empty()) return 0;
    const auto known = url::logins.lock();
    // A later entry for the same address replaces the earlier one.
    known->insert_or_assign(str_lower_copy(address),
                            url::login{std::string(user), std::string(password)});
    return 1;
}
