// Whatever people put into the text files that the unit reads while it starts, it starts.
#include "board/eeprom/eeprom.h"
#include "cmd/daemons/daemons.h"
#include "drives/setup/vidcfg.h"
#include "fs/testing/memfs.h"
#include "runtime/logger/logger.h"
#include "web/realms/realms.h"
#include "web/users/state.h"
#include "web/users/users.h"

#include <cstdint>
#include <cstring>
#include <string>

namespace {

bool begin() {
    kernel::start();
    kernel::thread_adopt("fuzz", 21);
    log_set_direct_output([](const char *, std::size_t) {});
    std::strcpy(eeprom_boot.appdrive, "hdd0");
    return memfs::mount("/hdd0") == 0;
}

void put(const char *path, const std::string &text) {
    memfs::the_volume().nodes[path] = std::make_shared<memfs::node>(memfs::node{text, false, 0});
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    static const bool begun = begin();
    if (!begun) return 0;
    const std::string text(reinterpret_cast<const char *>(data), size);
    daemon_parse_ini(text, 50);
    for (const char *path : {"/ETC/USER.DB", "/ETC/USERS.INI", "/ETC/USERS", "/etc/web.ini"})
        put(path, text);
    {
        const accounts held;
        account_data(held) = {};
    }
    useracc_init();
    realm_read_file("/hdd0/etc/web");
    realm_find({10, 0, 0, 1}, text.c_str(), text.c_str());
    ftp_check_path_access("a", "/hdd0/x", ftp_access::read);
    vidcfg_read("/hdd0/etc/web.ini");
    return 0;
}
