// Inside alarms/reporting: the reports that nobody has confirmed yet, and who takes them.
#pragma once

#include "alarms/reporting/reporting.h"

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

namespace reporting {

// "ADIAL" looks again at settings and lists.
void wake();
// What waits is tried at once, but for centres that are telephoned.
void network_has_returned();
// This unit's, made of letters and digits; no other one has it.
std::string own_name();

// ---------------------------------------------------------------- texts

// `device`: the interface through which the centre is reached.
std::string header_text(const std::string &device);
std::string zone_text(const zone_report &report);
std::string exception_text(const std::string &line);

// ---------------------------------------------------------------- what waits

struct waiting_report {
    std::uint64_t number = 0;
    std::uint64_t held_until = 0; // by the kernel's clock
    bool is_new = true;           // nobody has tried to deliver it
    bool is_leaving = false;      // whoever is reported, if at all: a power cut forgets him
    std::string text;
};
// Survives restarts. "ADIAL_SAVE" saves the lists; both are false when they have to try again.
bool lists_load(); // in front of what has come since; once
bool lists_save();
void lists_store_anew(); // on another drive
void lists_add(std::string text, std::uint32_t hold_seconds = 0, bool is_leaving = false);
void lists_release();      // what was held until now
void lists_forget_entry(); // whoever came in was expected
void lists_clear();
// A batch of those that may go now, oldest first, in which new ones have their place however many
// wait; none without a new one, unless it's time to `repeat` the others. `next` is when further
// ones may go.
std::vector<waiting_report> lists_due(std::uint64_t *next, bool repeat = true);
void lists_confirm(const std::vector<waiting_report> &reports);

// ---------------------------------------------------------------- failed cameras

void create_camera_settings();
void report_exception(const std::string &line);
void report_camera(int camera, bool has_failed); // from 1
// Of those that have calmed down; returns when the next one may.
std::uint64_t resume_camera_reports();

// ---------------------------------------------------------------- a centre

// Whether the centre has all of it: it closed the connection after the end, or acknowledged every
// byte and stays silent. That is UNCERTAIN where it has closed others: it may hang.
enum class delivery { FAILED, UNCERTAIN, DONE };
// It puts the report's header before it. Without `may_call`, centres that are telephoned don't get
// it.
delivery deliver(int centre, const std::string &report, bool may_call);
// The second one where the first one's telephone line is taken, as by a mail.
int first_centre();
// From now on silence is an answer, until a centre closes a connection again.
void expect_silence();
// A centre that is silent for longer has stopped closing its connections. A day; tests have less.
extern std::atomic<std::uint32_t> longest_hang_ms;

// ---------------------------------------------------------------- the receiver

// Listens as soon as it is switched on.
void receiver_look_at_settings();

} // namespace reporting
