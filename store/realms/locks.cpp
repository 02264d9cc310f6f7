/*
 * Mutexes that remember the source line and the time at which they were taken, and a check that
 * logs whoever holds them. Each domain has one for its writer and one for each realm's control
 * file, while a single one for the lists serves both domains. They are made on first use and last
 * as long as the program.
 */
#include "store/realms/locks.h"

#include "runtime/logger/logger.h"

#include <array>
#include <string>

void store_mutex::lock(int line) {
    // Line and time are set only once the mutex is held, so a waiting thread doesn't overwrite the
    // holder's.
    os_mutex_lock(&lock_);
    line_ = line;
    since_ = kernel::now_ms();
}

bool store_mutex::report(const char *prefix) {
    // Trying never waits, so a stuck store can still be reported.
    if (os_mutex_trylock(&lock_) == 0) {
        os_mutex_unlock(&lock_);
        return false;
    }
    std::array<char, os_name_size> owner{};
    OS_MUTEX_OWNER_NAME(&lock_, owner.data(), owner.size());
    log_printf(LOG_DEBUG, "FSIMAGE: %s%s mutex locked by %s:%d (%dms)\n", prefix, what_,
               owner[0] != '\0' ? owner.data() : "Unknown", line_.load(),
               static_cast<int>(kernel::now_ms() - since_));
    return true;
}

namespace {

struct control_mutex : store_mutex {
    control_mutex() : store_mutex("cf_mutx", "control file") {}
};

struct domain_locks {
    store_mutex writer{"fs_mutx", "FS"};
    std::array<control_mutex, fs_most_realms> control;
};
domain_locks &locks_of(rec_domain domain) {
    static std::array<domain_locks, rec_domains> locks;
    return locks[domain == REC_DOMAIN_SECONDARY ? 1 : 0];
}

} // namespace

store_mutex &lock_fsimage(rec_domain domain) {
    return locks_of(domain).writer;
}
store_mutex &lock_control(rec_domain domain, int realm) {
    return locks_of(domain).control.at(static_cast<std::size_t>(realm));
}
store_mutex &lock_tslist() {
    static store_mutex lock("sl_mutx", "TSLIST");
    return lock;
}

bool fsimage_test_locks(rec_domain domain) {
    const std::string prefix = "Dom " + std::to_string(rec_domain_number(domain)) + " ";
    bool control = false;
    for (store_mutex &each : locks_of(domain).control) control |= each.report(prefix.c_str());
    const bool writer = lock_fsimage(domain).report(prefix.c_str());
    // The list lock comes first because `||` would skip its report once another was found held.
    return lock_tslist().report("") || control || writer;
}
