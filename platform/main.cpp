/*
 * Starts the video unit and ends it. The options choose the machine, which is opened before the
 * kernel starts and the devices are attached; unit_main then brings up the unit on top of them.
 * After that the main thread only waits for the signal to end, shuts the unit down and passes the
 * signal on. With --list-settings it writes the page in place of waiting.
 */
#include "board/hwconfig/hwconfig.h"
#include "board/startup/startup.h"
#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "platform/dsp/dsp.h"
#include "platform/imagers/imagers.h"
#include "platform/kernel/kernel.h"
#include "platform/kernel/process.h"
#include "platform/machine/machine.h"
#include "platform/net/net.h"
#include "platform/soundchip/soundchip.h"
#include "platform/transmitter/transmitter.h"
#include "platform/videoin/videoin.h"
#include "platform/videoout/videoout.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string>

#include <getopt.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

// Also the status when the machine can't be opened or the settings page can't be written.
constexpr int exit_usage = 2;

// The defaults in this text are those of machine::options, and the limit is that of
// parse_port_offset; they have to be changed together.
constexpr const char *usage = R"(Usage: karto [options]
Runs the video unit. It ends with Ctrl-C.

  --home DIR         where its flash, battery memory, cards and disks live (default: unit)
  --machine FILE     what is plugged in (default: machine.ini in the home folder, written with
                     comments on the first start)
  --port-offset N    added to every port that the unit listens on, 0 to 60000 (default: 8000, so
                     that telnet is on 8023 and the web on 8080)
  --list-settings FILE
                     starts, writes a page about every setting (docs/settings.md), and ends
  --version          shows the version
  --help             shows this text
)";

// The whole text has to be a number, so "80x" is refused. A refused number may already stand in
// `offset`: after "70000" it does, so the caller must not go on with it.
bool parse_port_offset(const char *text, int &offset) {
    const char *const end = text + std::strlen(text);
    const auto [rest, error] = std::from_chars(text, end, offset);
    if (error == std::errc() && rest == end && offset >= 0 && offset <= 60000) return true;
    std::fprintf(stderr, "karto: --port-offset takes a number from 0 to 60000, not \"%s\"\n", text);
    return false;
}

// `done` means that the question was answered and the program ends with status 0; `refused` ends
// it with exit_usage.
enum class outcome { run, done, refused };

outcome read_options(int argc, char **argv, machine::options &chosen, std::string &settings_page) {
    // The letters are only labels for the switch below, as the list of short options is empty. The
    // empty last entry ends the table for getopt_long.
    constexpr option known[] = {
        {"home", required_argument, nullptr, 'd'},
        {"machine", required_argument, nullptr, 'm'},
        {"port-offset", required_argument, nullptr, 'p'},
        {"list-settings", required_argument, nullptr, 's'},
        {"version", no_argument, nullptr, 'v'},
        {"help", no_argument, nullptr, 'h'},
        {},
    };
    // Options take effect in their order: the last --home counts, and --version ends the program
    // before later options are looked at.
    for (int each; (each = getopt_long(argc, argv, "", known, nullptr)) != -1;) {
        switch (each) {
        case 'd': chosen.home = optarg; break;
        case 'm': chosen.file = optarg; break;
        case 'p':
            if (!parse_port_offset(optarg, chosen.port_offset)) return outcome::refused;
            break;
        case 's': settings_page = optarg; break;
        case 'v':
            std::printf("%s %s\n", hw_config.display_name.c_str(), hw_config.version.c_str());
            return outcome::done;
        case 'h': std::fputs(usage, stdout); return outcome::done;
        // getopt_long has already said what is wrong, so a hint is enough.
        default: std::fputs("Try \"karto --help\".\n", stderr); return outcome::refused;
        }
    }
    if (optind == argc) return outcome::run;
    std::fprintf(stderr, "karto: unexpected \"%s\"\nTry \"karto --help\".\n", argv[optind]);
    return outcome::refused;
}

// The services register their settings while they start, so they have to.
[[noreturn]] void write_settings_page(const std::string &path) {
    unit_wait_until_started();
    std::FILE *page = std::fopen(path.c_str(), "w");
    if (page == nullptr) {
        std::fprintf(stderr, "karto: %s: %s\n", path.c_str(), std::strerror(errno));
        // Leaves at once, without static destructors, while the unit's threads may still be
        // running.
        _exit(exit_usage);
    }
    sv_write_reference(page);
    // _exit writes out no buffers, so the page has to be closed first.
    std::fclose(page);
    _exit(0);
}

// Shells allow 1024 files, which a few hundred viewers and players use up, and then nothing can be
// recorded any more.
void allow_many_sockets() {
    constexpr rlim_t enough = 65536;
    rlimit files{};
    if (getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur >= enough) return;
    // A process may raise its limit up to the hard one without special rights: with a hard limit
    // of 4096 it gets 4096. If the call fails, the unit runs with the old limit.
    files.rlim_cur = std::min(files.rlim_max, enough);
    setrlimit(RLIMIT_NOFILE, &files);
}

} // namespace

int main(int argc, char **argv) {
    kernel::process_remember(argc, argv);
    allow_many_sockets();
    machine::options chosen;
    std::string settings_page;
    switch (read_options(argc, argv, chosen, settings_page)) {
    case outcome::done: return 0;
    case outcome::refused: return exit_usage;
    case outcome::run: break;
    }
    // Nothing has been powered on yet, so a refusal leaves nothing to shut down.
    if (!machine::open(chosen)) return exit_usage;
    kernel::process_guard(nullptr);
    kernel::process_hold_ending();
    kernel::process_need_threads(true);
    kernel::start();
    chip::power_on();
    lan::power_on();
    dsp::attach();
    dma::attach();
    videoin::attach();
    imagers::attach();
    videoout::attach();
    videoout::serve();
    transmitter::attach();
    soundchip::attach();
    unit_main();
    // Doesn't return when a page was asked for. It has to come after unit_main, since it waits for
    // the unit to have started.
    if (!settings_page.empty()) write_settings_page(settings_page);
    const int signal = kernel::process_wait_for_end();
    unit_shut_down();
    kernel::process_end(signal);
}
