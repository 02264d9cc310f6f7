// Sounds, mails and other machines.
#include "qnc/library/families.h"

#include "net/interfaces/interfaces.h"
#include "net/ping/ping.h"
#include "runtime/pathnames/pathnames.h"
#include "streams/audio/audio.h"
#include "transfer/mail/mail.h"

#include <algorithm>
#include <string>

namespace qnc {

namespace {

int play(const std::string &file, int volume, int output) {
    return audio_play_file(file.c_str(), path_get_filename(file).c_str(), volume, output);
}

int mail(const std::string &recipient, const std::string &subject, const std::string &body,
         const std::string &attachment, bool attach_as_file) {
    return send_mail(recipient, subject, body, attachment, attach_as_file);
}

// Questions are as long as this unit's always are. Older scripts give the time in ticks: 100 is to
// be a second, in which a host behind a slow line can answer.
int ask(const std::string &host, int count, int /*size*/, int timeout_ms) {
    constexpr int most_questions = 100, shortest_ms = 1000, longest_ms = 10'000;
    ping_settings settings;
    settings.count = std::clamp(count, 1, most_questions);
    if (timeout_ms > 0) settings.timeout_ms = std::clamp(timeout_ms, shortest_ms, longest_ms);
    return ping_host(host.c_str(), settings);
}

bool is_ready(const std::string &interface) {
    return net_device_ready(interface.c_str()) > 0;
}

constexpr qnc_builtin rows[] = {
    {"playaudfile", 54, "pii", pass<play>, true},
    {"cancel_audio_message", 259, "", pass<cancel_audio_message>, true},
    {"send_mail", 183, "ppppi", pass<mail>, true},
    {"ping", 185, "piii", pass<ask>, true},
    {"device_ready", 184, "p", pass<is_ready>, true},
};

} // namespace

constinit const functions network_functions = rows;

} // namespace qnc
