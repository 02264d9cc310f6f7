// The console's commands. "TEST_AUDIO 0 1 1" plays a tone on the second output and listens at the
// second input, to which a cable leads.
#include "streams/audio/internal.h"

#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdio>
#include <numbers>
#include <vector>

namespace {

constexpr int hertz = 8000;
constexpr int tone = 1000;

// A period takes 8000 / 1000 = 8 samples. Sample 2 is a quarter turn, where the sine peaks at
// about 8192, a quarter of the full 16-bit range.
std::vector<std::int16_t> make_tone(std::size_t count) {
    std::vector<std::int16_t> samples(count);
    for (std::size_t i = 0; i < count; ++i)
        samples[i] = static_cast<std::int16_t>(
            8192 * std::sin(2 * std::numbers::pi * tone * static_cast<double>(i) / hertz));
    return samples;
}

// The part of the sound's power that is the tone's, 0 to 1; 0 for silence.
double share_of_tone(const std::vector<std::int16_t> &samples) {
    std::complex<double> sum = 0;
    double power = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double turn = 2 * std::numbers::pi * tone * static_cast<double>(i) / hertz;
        sum += std::polar<double>(samples[i], turn);
        power += std::pow(samples[i], 2);
    }
    // For a pure tone of height A over N samples in whole periods, the sum has the length A * N /
    // 2 and the power is A * A * N / 2, so the quotient comes to 1. Silence is caught first, as it
    // would divide by 0.
    return power == 0 ? 0 : 2 * std::norm(sum) / (power * static_cast<double>(samples.size()));
}

// Kind 0 asks for any sound, the others for the tone.
bool test_step(int card, int channel, int kind) {
    if (card != 0) return false;
    const int output = aci_open_stream(channel, ACI_OUTPUT);
    const int input = aci_open_stream(channel, ACI_INPUT);
    bool passes = false;
    // Both streams must run at the rate for which the tone is computed, or its frequency would be
    // off and the share would drop.
    if (aci_control(output, ACI_SET_OWN_RATE, hertz) == 0 &&
        aci_control(input, ACI_SET_OWN_RATE, hertz) == 0) {
        // One second of tone outlasts the waits below, which take three quarters of a second
        // together.
        const std::vector<std::int16_t> sound = make_tone(hertz);
        aci_write_stream(output, sound.data(), hertz);
        OS_SLEEP(os_ticks_per_second() / 2); // it has begun
        // Drops what was captured before the tone was under way, so that only sound from now on is
        // judged.
        aci_stream_control(input, ACI_PURGE, 0);
        OS_SLEEP(os_ticks_per_second() / 4);
        // The quarter second of waiting brings about 2000 samples, of which 1600 are taken. These
        // are 200 whole periods of the tone.
        std::vector<std::int16_t> heard(hertz / 5);
        const int count = aci_read_stream(input, heard.data(), static_cast<int>(heard.size()));
        // A failed read gives a negative count, which becomes an empty block. Its share is 0, and
        // the test fails for either kind.
        heard.resize(static_cast<std::size_t>(std::max(count, 0)));
        const double share = share_of_tone(heard);
        passes = kind == 0 ? share > 0 : share > 0.9;
    }
    aci_close_stream(input);
    aci_close_stream(output);
    return passes;
}

int run_test(tn_session *session) {
    int card = 0, channel = 0, kind = 0;
    // The first field is the command's own name and is skipped. Without all three numbers nothing
    // is printed, neither PASS nor FAIL.
    if (std::sscanf(session->line, "%*12s %d %d %d", &card, &channel, &kind) == 3)
        std::fputs(test_step(card, channel, kind) ? "PASS\r\n" : "FAIL\r\n",
                   OS_THREAD_STDOUT_GET());
    return 0;
}

int play_message(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    int number = 0;
    // Here, too, the line begins with the command's name, which is read over.
    if (std::sscanf(session->line, "%*s %d", &number) != 1)
        std::fputs("Usage: alm_audio <message number>\r\n", out);
    else
        std::fputs(audio::play_test_message(number) >= 0 ? "OK\r\n" : "It can't be played now\r\n",
                   out);
    return 0;
}

} // namespace

void audio::add_commands() {
    tn_cmd_add("TEST_AUDIO", run_test, "Test Audio Loopback \r\n");
    tn_cmd_add("ZONE_MESSAGE", play_message, "<n> play message number n\r\n");
}
