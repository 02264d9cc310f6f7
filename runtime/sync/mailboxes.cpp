#include "runtime/sync/sync.h"

#include "runtime/threads/names.h"

namespace {

bool send(os_mailbox &mailbox, const os_message &message, std::int64_t timeout_ms) {
    if (!mailbox.empty.wait(timeout_ms)) return false;
    mailbox.message = message;
    mailbox.full.post();
    return true;
}

bool receive(os_mailbox &mailbox, os_message &message, std::int64_t timeout_ms) {
    if (!mailbox.full.wait(timeout_ms)) return false;
    message = mailbox.message;
    mailbox.empty.post();
    return true;
}

} // namespace

int os_mailbox_create(os_mailbox *mailbox, const char *name) {
    os_set_name(mailbox->name, name,
                "OS_SEM_CREATE: Mailbox name (%s) longer than %d characters.. truncating\n");
    mailbox->full.reset(0);
    mailbox->empty.reset(1);
    return 0;
}

int os_mailbox_send(os_mailbox *mailbox, const os_message &message) {
    os_check_may_wait();
    return send(*mailbox, message, kernel::forever) ? 0 : -1;
}

int os_mailbox_send_timed(os_mailbox *mailbox, const os_message &message, std::int64_t ticks) {
    os_check_may_wait();
    return send(*mailbox, message, os_ticks_to_ms(ticks)) ? 0 : -2;
}

int os_mailbox_send_try(os_mailbox *mailbox, const os_message &message) {
    os_check_may_wake();
    return send(*mailbox, message, 0) ? 0 : -1;
}

int os_mailbox_receive(os_mailbox *mailbox, os_message *message) {
    os_check_may_wait();
    return receive(*mailbox, *message, kernel::forever) ? 0 : -1;
}

int os_mailbox_receive_timed(os_mailbox *mailbox, os_message *message, std::int64_t ticks) {
    os_check_may_wait();
    return receive(*mailbox, *message, os_ticks_to_ms(ticks)) ? 0 : -2;
}

int os_mailbox_receive_try(os_mailbox *mailbox, os_message *message) {
    os_check_may_wake();
    return receive(*mailbox, *message, 0) ? 0 : -1;
}

int os_mailbox_delete(os_mailbox *) {
    return 0;
}
