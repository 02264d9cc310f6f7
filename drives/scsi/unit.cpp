/*
 * Sends one command to a logical unit and repeats it where that may help. command() runs the loop;
 * try_once() sends and turns the result into a disk_status; when the unit reports a check,
 * ask_why() fetches the sense data and the driver's evaluate() judges it. The status that comes
 * back decides whether the loop goes on, waits or ends. is_evaluating_ marks that evaluate() is at
 * work, since it may send commands through the same path.
 */
#include "drives/scsi/unit.h"

#include "platform/kernel/kernel.h"
#include "platform/scsi/protocol.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "runtime/timers/timers.h"

#include <algorithm>

namespace {

// command() and ask_why() turn it into a real status before they return.
constexpr int transport_error = -1000; // beside disk_status

int status_of_host(int result) {
    switch (result) {
    case -OS_EINVAL: return DSTAT_BAD_COMMAND;
    case -OS_ENXIO: return DSTAT_INVALID;
    case -OS_EIO: return transport_error;
    default: return DSTAT_DEAD;
    }
}

} // namespace

void scsi_unit::go_offline(const char *reason) {
    // Only the first reason is logged; nothing here takes the unit back online.
    if (is_offline_) return;
    is_offline_ = true;
    log_printf(LOG_DEBUG, "%s: %s - disk %s switched offline\n", log_name_, reason, name_.c_str());
}

int scsi_unit::command(scb &wanted) {
    constexpr int most_transport_errors = 3;
    constexpr int most_attentions = 10; // a unit that was always just reset would never end this
    int transport_errors = 0, attentions = 0, deferred = 0;
    wanted.lun = lun_;
    std::uint32_t deadline = timer_deadline(patience_ms());
    for (;;) {
        int status = try_once(wanted);
        bool is_worth_it = false;
        if (status == transport_error) {
            if ((wanted.flags & SCB_FAIL_AT_ONCE) != 0) return DSTAT_ERROR;
            // The third such failure ends it, even with other statuses in between.
            is_worth_it =
                (wanted.flags & SCB_NO_RETRY) == 0 && ++transport_errors < most_transport_errors;
            status = DSTAT_DEAD;
        } else if (status == DSTAT_BUSY) {
            is_worth_it = !timer_deadline_passed(deadline);
            if (is_worth_it) OS_SLEEP(os_ticks_per_second() / 2);
        } else if (status == DSTAT_ATTENTION) {
            is_worth_it = ++attentions < most_attentions;
        } else if (status == DSTAT_DEFERRED) {
            // Deferred sense belongs to an earlier command, so this one gets a second chance, but
            // just one.
            is_worth_it = ++deferred == 1;
        }
        if (status == DSTAT_OK) return status;
        if (!is_worth_it) {
            if (!is_evaluating_)
                log_printf(LOG_DEBUG, "%s: disk_command, %s cmd 0x%X dstat %d\n", log_name_,
                           name_.c_str(), wanted.command[0], status);
            return status;
        }
        // Patience counts from the last failure that wasn't a busy one; busy answers alone don't
        // extend it.
        if (status != DSTAT_BUSY) deadline = timer_deadline(patience_ms());
    }
}

int scsi_unit::try_once(scb &wanted) {
    if (const int result = scsi_host_execute(*device_, wanted); result != 0)
        return status_of_host(result);
    switch (wanted.status) {
    case SCB_GOOD: return DSTAT_OK;
    case SCB_BUSY: return DSTAT_BUSY;
    case SCB_CHECK: return ask_why(wanted);
    case SE_GONE:
    case SE_NODEV: go_offline("Disk drive not responding"); return DSTAT_DEAD;
    case SE_TIMEOUT: go_offline("Timeout on disk drive operation"); return DSTAT_DEAD;
    default:
        log_printf(LOG_DEBUG, "%s: Unexpected status 0x%X from device %s\n", log_name_,
                   static_cast<unsigned>(wanted.status), name_.c_str());
        return DSTAT_FAULT;
    }
}

int scsi_unit::ask_why(const scb &failed) {
    std::array<std::uint8_t, 18> answer{};
    scb command{.lun = lun_,
                .command = {scsi::request_sense, 0, 0, 0, answer.size()},
                .command_length = 6,
                .data = answer.data(),
                .length = answer.size()};
    if (const int result = scsi_host_execute(*device_, command); result != 0) {
        log_printf(LOG_DEBUG, "%s: request_disk_sense, %s execute status %d\n", log_name_,
                   name_.c_str(), -result);
        const int status = status_of_host(result);
        // Reported as dead, so that command() doesn't repeat the first command because its sense
        // data got lost.
        return status == transport_error ? int{DSTAT_DEAD} : status;
    }
    if (command.status != SCB_GOOD) {
        log_printf(LOG_DEBUG, "%s: Device %s, error in REQUEST SENSE execution, scb.status 0x%X\n",
                   log_name_, name_.c_str(), static_cast<unsigned>(command.status));
        return DSTAT_FAULT;
    }
    // Bytes that didn't arrive must read as zero: with 8 of 18 moved, code and qualifier are 0 and
    // no place is given.
    const auto filled = static_cast<std::size_t>(std::clamp(command.moved, 0, 18));
    std::fill(answer.begin() + static_cast<std::ptrdiff_t>(filled), answer.end(), std::uint8_t{0});
    constexpr unsigned current = 0x70, deferred = 0x71;
    // The top bit isn't part of the kind: 0xF0 counts as 0x70.
    const unsigned kind = answer[0] & 0x7fU;
    if (kind == deferred) return DSTAT_DEFERRED;
    if (kind != current) {
        log_printf(LOG_DEBUG, "%s: error code = 0x%2.2X\n", log_name_, answer[0]);
        go_offline("Invalid sense data error code received");
        return DSTAT_DEAD;
    }
    const scsi_sense sense{.key = static_cast<std::uint8_t>(answer[2] & 0xf),
                           .code = answer[12],
                           .qualifier = answer[13],
                           .has_place = (answer[15] & 0x80) != 0,
                           .is_in_command = (answer[15] & 0x40) != 0,
                           .place = bytes::load_be16(&answer[16])};
    // This answers a command that evaluate() sent itself. Judging it in full would call evaluate()
    // again from within, so the key alone decides.
    if (is_evaluating_) return sense.key == 0 ? DSTAT_OK : DSTAT_ERROR;
    // The hold spans the time in which the flag is set: were it left set, later sense data would
    // no longer reach evaluate().
    const kernel::cancel_hold finish;
    is_evaluating_ = true;
    const int status = evaluate(failed, sense);
    is_evaluating_ = false;
    return status;
}

int scsi_unit::explain_refusal(const scb &command, const scsi_sense &sense) const {
    log_printf(LOG_DEBUG, "%s: Invalid request to device %s, command code = 0x%X\n", log_name_,
               name_.c_str(), command.command[0]);
    // 0xC0 in sense byte 15 with a place of 4 logs "Command byte 4 is invalid" and gives
    // DSTAT_BAD_COMMAND; 0x80 there blames the parameters.
    if (sense.has_place) {
        log_printf(LOG_DEBUG, "%s: %s byte %d is invalid\n", log_name_,
                   sense.is_in_command ? "Command" : "Parameter", sense.place);
        return sense.is_in_command ? DSTAT_BAD_COMMAND : DSTAT_BAD_PARAM;
    }
    const bool is_parameter = sense.code == 0x24 || sense.code == 0x26;
    log_printf(LOG_DEBUG, "%s: %s block is invalid\n", log_name_,
               is_parameter ? "Parameter" : "Command");
    return is_parameter ? DSTAT_BAD_PARAM : DSTAT_BAD_COMMAND;
}
