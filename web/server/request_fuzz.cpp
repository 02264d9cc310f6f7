// Whatever somebody sends to the web server, it answers and goes on; accounts, stored settings and
// what an access realm forbids stay where they are.
#include "web/server/server.h"

#include "board/eeprom/eeprom.h"
#include "fs/testing/fat_disk.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "tests/support/tcp_pair.h"
#include "web/realms/realms.h"
#include "web/users/users.h"

namespace {

constexpr const char *secret = "SECRET OF THE UNIT";

void require(bool condition) {
    if (!condition) std::abort();
}

bool start() {
    kernel::start();
    kernel::thread_adopt("fuzz", 21);
    log_set_direct_output([](const char *, std::size_t) {});
    // It stays until the process ends, when the file layer has gone before it.
    auto *drive = new testing_fat::disk(16 << 20);
    require(drive->format() == 0 && drive->mount() == 0);
    std::filesystem::remove(drive->path());
    for (const char *folder : {"etc", "frm_data", "private_files", "maps"})
        posix::mkdir(("/hdd0/" + std::string(folder)).c_str());
    for (const char *path :
         {"/hdd0/etc/user.db", "/hdd0/frm_data/master.sfm", "/hdd0/private_files/secret.txt"})
        require(testing_fat::write_file(path, secret) == 0);
    require(testing_fat::write_file("/hdd0/maps/page.shtml",
                                    "<!--#include file=\"maps/page.shtml\"-->") == 0);
    strncpy_term(eeprom_boot.webdrive, "hdd0");
    useracc_init();
    web_server_init();
    parse_web_realm_access("Nobody", "object=/private_files");
    const accounts held;
    user_realm_find(held, "Nobody", true)->auth = auth_type::forbidden;
    user_realm_find(held, "Nobody", true)->connection_type = 2;
    return true;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    static const bool started = start();
    require(started);
    const tcp_pair peers;
    if (size > 60'000) return 0;
    send(peers.client, data, size, 0);
    shutdown(peers.client, SHUT_WR);
    W_SERVER(peers.server);
    require(peers.heard().find(secret) == std::string::npos);
    return 0;
}
