// Stored messages and tones, one at a time: the task "aud_file" plays each.
#include "streams/audio/internal.h"
#include "streams/audio/wavfile.h"

#include "alarms/services/services.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/sync/guarded.h"
#include "runtime/sync/task_queue.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/turn/turn.h"
#include "vout/statusline/statusline.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <string>
#include <vector>

using namespace audio;

namespace {

constexpr int panels_own = 3; // the message style with folders of its own

// A heavier sound takes the place of a lighter one: tones and what programs play, a test by hand,
// the unit's own messages.
enum class weight : char { background, test, message };

// Shared by the task that plays it, by the_player while it is the present one, and by a successor
// that waits for it. Others set is_cancelled and the task polls it; the task sets has_ended and
// the successor polls that.
struct message {
    std::string path;
    std::string title; // for people; empty: they aren't told
    int volume = 0;    // 0: that of the setting
    int output = 0;
    int session = 0;
    weight own_weight = weight::message;
    std::shared_ptr<const message> before; // that gives way to it
    std::atomic<bool> is_cancelled{false}, has_ended{false};
};
using message_ref = std::shared_ptr<message>;

// An empty reference means that nothing plays. A cancelled message stays here until its task ends
// or a heavier one takes its place.
struct player_state {
    message_ref playing;
    int last_session = 0;
};
os_guarded<player_state> the_player{"aud_file"};

// ---------------------------------------------------------------- playing

class output_stream {
  public:
    // The stream belongs to this object from here to the destructor. Copying is forbidden, since
    // two owners would close the same handle twice.
    explicit output_stream(int channel) : handle_(aci_open_stream(channel, ACI_OUTPUT)) {}
    ~output_stream() { aci_close_stream(handle_); }
    output_stream(const output_stream &) = delete;
    output_stream &operator=(const output_stream &) = delete;

    bool is_open() const { return handle_ >= 0; }
    int control(int request, int value = 0) const {
        return aci_stream_control(handle_, request, value);
    }
    // Of this stream alone: others may talk on the same output.
    bool set_rate(int hertz) const { return aci_control(handle_, ACI_SET_OWN_RATE, hertz) == 0; }
    int write(std::span<const std::int16_t> samples) const {
        return aci_write_stream(handle_, samples.data(), static_cast<int>(samples.size()));
    }

  private:
    const int handle_;
};

void pause() {
    OS_SLEEP(os_ticks_per_second() / 16);
}

// Keeps half a second ahead of what is heard, so that a busy unit doesn't stutter.
void play_samples(const message &own, wav_file &file, const output_stream &output) {
    // A block is a sixteenth of a second: 500 samples at 8000 hertz. The rate is known here
    // because play calls find_samples first.
    std::vector<std::int16_t> block(static_cast<std::size_t>(file.hertz() / 16));
    // Cancelling is checked before the file is read, so a cancelled message touches the drive no
    // more. A count of 0 is the end of the sound.
    for (std::size_t count; !own.is_cancelled && (count = file.read(block)) != 0;) {
        const int written = output.write(std::span(block).first(count));
        // A short write counts as a failure and ends the message; the rest of the block isn't
        // tried again.
        if (written != static_cast<int>(count)) {
            log_printf(LOG_DEBUG, "AUDIO: (audio_file_task) audio write error, n=%d expected %zu\n",
                       written, count);
            return;
        }
        while (!own.is_cancelled && output.control(ACI_COUNT) > file.hertz() / 2) pause();
    }
    output.write({});
    while (!own.is_cancelled && output.control(ACI_COUNT) > 0) pause();
    // The wait above ends when all has been heard or when the message is cancelled. Only the
    // latter goes on to purge, so that the samples still queued don't delay the successor.
    if (!own.is_cancelled) return;
    log_printf(LOG_DEBUG, "AUDIO: audio terminate\n");
    output.control(ACI_PURGE);
}

// Each failure is logged and ends the playing quietly. The caller marks the message as ended in
// those cases as well, so a waiting successor gets its turn.
void play(const message &own) {
    const int channel = audio_channel_map(0, own.output, 0);
    log_printf(LOG_DEBUG, "AUDIO: play message %s, chan:%d, vol:%d\r\n", own.path.c_str(), channel,
               own.volume);
    if (channel < 0) {
        log_printf(LOG_ERROR, "AUDIO: file task no physical chan for logical server %d\n",
                   own.output);
        return;
    }
    // The file is opened before the output, so a missing one doesn't occupy a stream.
    wav_file file(("/appdrive/" + own.path).c_str());
    if (!file.is_open()) {
        log_printf(LOG_ERROR, "AUDIO: file task failed opening %s (%d/%s)\n", own.path.c_str(),
                   os_error(), os_error_text(os_error()));
        return;
    }
    const output_stream output(channel);
    if (!output.is_open()) {
        log_printf(LOG_ERROR, "AUDIO: file task failed opening output device %d\n", channel);
        return;
    }
    // The order matters: find_samples reads the rate that set_rate then uses.
    if (!file.find_samples() || !output.set_rate(file.hertz())) {
        log_printf(LOG_ERROR, "AUDIO: %s can't be played\n", own.path.c_str());
        return;
    }
    if (own.volume > 0) output.control(ACI_LEVEL, own.volume);
    play_samples(own, file, output);
    // Goes back to the setting as it is now, not as it was at the start, so a change made during
    // the message takes hold. A message without a volume of its own left the level alone.
    if (own.volume > 0) output.control(ACI_LEVEL, play_volume());
}

void run_message(std::intptr_t, void *argument) {
    // The task owns this reference, which start_sound made on the heap. It keeps the message alive
    // after the_player has moved on to another.
    const std::unique_ptr<message_ref> own(static_cast<message_ref *>(argument));
    message &playing = **own;
    // Also when the task is ended from outside.
    struct ending {
        const message_ref ended;
        ~ending() {
            ended->has_ended = true;
            // A successor may already stand in the_player. Only the task's own message is cleared,
            // or the successor would seem not to play and a third sound could start beside it.
            const auto player = the_player.lock();
            if (player->playing == ended) player->playing.reset();
        }
    };
    // Declared after the reference that keeps the message alive, and therefore destroyed before
    // it. It exists before the wait below, so a task that ends while waiting is marked as well.
    const ending at_last{*own};
    while (playing.before != nullptr && !playing.before->has_ended) pause();
    // Lets go of the predecessor; otherwise a message would keep it in memory for as long as it
    // plays itself.
    playing.before.reset();
    if (playing.title.empty()) {
        play(playing);
    } else {
        // This line stays until it is removed after play returns, which also happens when the file
        // couldn't be played. The one about the end is given 5 seconds.
        const int line =
            status_line_add_message(str_printf("Message %s started", playing.title.c_str()), -1);
        play(playing);
        status_line_remove_message(line);
        constexpr int seconds = 5;
        status_line_add_message(str_printf("Message %s ended", playing.title.c_str()), seconds);
    }
    log_printf(LOG_DEBUG, "AUDIO: finished playing audio file\n");
}

// The number passes through here because the servant's function captures nothing. -1 means that no
// wish is waiting.
std::atomic<int> wanted_by_radio{-1};

} // namespace

void audio::play_soon(int number) {
    wanted_by_radio = number;
    const auto play_it = [] {
        // Takes the wish and clears it in one step. If 3 and then 5 are wished before the servant
        // comes, its first call plays 5 and the second finds -1 and does nothing.
        const int wanted = wanted_by_radio.exchange(-1);
        if (wanted < 0) return;
        if (hw_config.message_style == panels_own)
            audio_play_style_message(wanted, message_volume());
        else
            audio_play_message(wanted);
    };
    if (servant_request({.kind = servant_kind::call, .function = play_it}, false) != 0)
        log_printf(LOG_ERROR, "AUDIO: message %d can't be played now\n", number);
}

// Returns a session number from 1 upwards, or -1 when the sound is refused or its task can't be
// made. It doesn't wait for the file, so a missing one shows only in the log.
static int start_sound(const std::string &path, const char *display_name, int volume, int output,
                       weight own_weight = weight::message) {
    if (hw_config.audio_outputs == 0) {
        log_printf(LOG_DEBUG, "AUDIO: error no audio configured\n");
        return -1;
    }
    // Held until the return. The new task needs this lock to sign off, so it can't end before it
    // is entered below; otherwise a finished message would be entered and block later ones of its
    // weight.
    const auto player = the_player.lock();
    const message_ref before = player->playing;
    // Whatever the caller asked for, a program gets the lowest weight and can't interrupt
    // anything.
    if (turn_is_program()) own_weight = weight::background;
    // Equal weights don't replace each other: a second message is refused while one plays, but a
    // test takes the place of a tone.
    if (before != nullptr && before->own_weight >= own_weight) {
        log_printf(LOG_DEBUG, "AUDIO: error message already being played\n");
        return -1;
    }
    const auto made = std::make_shared<message>();
    made->own_weight = own_weight;
    made->before = before;
    made->path = path;
    made->title = display_name != nullptr ? display_name : "";
    made->volume = std::clamp(volume, 0, 255);
    made->output = output;
    made->session = ++player->last_session;
    auto given = std::make_unique<message_ref>(made);
    constexpr std::size_t stack = 16384;
    // When no task can be made, the reference is freed here and the present sound plays on, for it
    // is cancelled only further down.
    if (create_task("aud_file", run_message, 0, given.get(), stack, 8) == nullptr) return -1;
    static_cast<void>(given.release()); // the task's now
    // The old sound is only told to stop. Its successor waits for has_ended, so the two don't
    // sound together.
    if (before != nullptr) before->is_cancelled = true;
    player->playing = made;
    return made->session;
}

static int start_message(int number, int volume, int output, weight own_weight = weight::message) {
    // Number 7 gives message07.wav. The name also serves as the title on the status line.
    const std::string name = str_printf("message%02d.wav", number);
    return start_sound("messages/" + name, name.c_str(), volume, output, own_weight);
}

int audio_play_file(const char *path, const char *display_name, int volume, int output) {
    return start_sound(path, display_name, volume, output);
}

int audio_play_message(int number) {
    return start_message(number, 0, 0);
}

// Takes the place of tones and of what programs play, but is refused while a message or another
// test is playing.
int audio::play_test_message(int number) {
    return start_message(number, 0, 0, weight::test);
}

// Tones go to the second network output and have no title. With the lowest weight they are refused
// while anything plays. A volume of 0 stands for that of the setting.
int audio_play_tone(int number, bool loud) {
    const int volume = loud ? message_volume() : 0;
    log_printf(LOG_DEBUG, "AUDIO: play dravom tone:%d vol:%d\r\n", number, volume);
    return start_sound(str_printf("dravom/tone%02d.wav", number), nullptr, volume, 1,
                       weight::background);
}

// Has no title, so the status line stays silent about it, but the weight is that of a full
// message.
int audio_play_style_message(int number, int volume) {
    log_printf(LOG_DEBUG, "AUDIO: play dravom msg:%d vol:%d\r\n", number, volume);
    return audio_play_file(str_printf("dravom/dravom%02d.wav", number).c_str(), nullptr, volume, 0);
}

void cancel_audio_message() {
    const auto player = the_player.lock();
    if (player->playing == nullptr) {
        log_printf(LOG_DEBUG, "AUDIO: cancel_audio_message, no audio message to cancel\n");
        return;
    }
    log_printf(LOG_DEBUG, "AUDIO: cancel_audio_message, cancelling audio message\n");
    // Only sets the flag. The task sees it at its next check, purges the output and signs off
    // itself; until then a new sound of the same weight is still refused.
    player->playing->is_cancelled = true;
}

namespace {

struct named_sound {
    std::string name;
    int number, output, volume;
};
// A full queue refuses further sounds, and play_file then returns -1.
constexpr std::size_t most_named = 64;
task_queue<named_sound> named_sounds("aud_find", most_named);

// The drive may hang: only this task waits for it. A sound that isn't there takes no other one its
// turn.
void find_sounds(std::intptr_t, void *) {
    for (;;) {
        const auto [name, number, output, volume] = named_sounds.take();
        const std::string path = "messages/" + name;
        posix::stat_record file;
        // Stays 0 when the file is missing and no positive number is given to fall back on, so
        // this case isn't logged as an error. A refused sound gives -1.
        int session = 0;
        if (posix::stat(("/appdrive/" + path).c_str(), &file) == 0)
            session = start_sound(path, name.c_str(), volume, output);
        else if (number > 0)
            session = start_message(number, volume, output);
        if (session < 0) log_printf(LOG_ERROR, "AUDIO: %s can't be played now\n", name.c_str());
    }
}

} // namespace

void audio::serve_alarms() {
    constexpr std::size_t stack = 16384;
    create_task("aud_find", find_sounds, 0, nullptr, stack, 8);
    // 0 means only that the sound is queued. Whether it plays is decided later by the task, while
    // play_message below returns its session at once.
    alarm_calls.play_file = [](const std::string &name, int number, int output, int volume) {
        return named_sounds.add({name, number, output, volume}) ? 0 : -1;
    };
    alarm_calls.play_message = [](int message, int output, int volume) {
        return start_message(message, volume, output);
    };
    alarm_calls.play_tone = [](int tone, int level) {
        // A tone number of 0 or less asks for no tone and counts as success.
        return tone > 0 ? audio_play_tone(tone, level > 0) : 0;
    };
    // Remains true for a cancelled message until its task has signed off.
    alarm_calls.is_playing = [] { return the_player.lock()->playing != nullptr; };
}
