// "/tool/rem_aud": sound from the network, as if it came from an input.
#include "streams/sounddev/sounddev.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "streams/audio/audio.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace {

constexpr int channels = 10;
constexpr std::size_t most_readers = 16;
constexpr std::uint64_t ring_size = 131072; // samples
constexpr std::size_t sample_size = sizeof(std::int16_t);

// A handle: the channel, a bit for the writer, and the reader's place.
constexpr int writer_bit = 0x100;
constexpr int reader_shift = 16;

struct reader {
    bool is_open = false;
    std::uint64_t position = 0;
};

struct channel {
    std::vector<std::int16_t> ring; // from the first open on
    std::optional<std::uint64_t> written;
    std::array<reader, most_readers> readers;
    std::int32_t hertz = 8000;

    std::uint64_t waiting(reader &who) const {
        if (!written) return 0;
        if (*written - who.position > ring_size) who.position = *written - ring_size;
        return *written - who.position;
    }
    void begin_again() {
        for (reader &each : readers) each.position = written.value_or(0);
    }
};

using guarded_channel = os_guarded<channel>;
std::array<guarded_channel, channels> &all_channels() {
    static auto &made = *new std::array<guarded_channel, channels>{
        guarded_channel("AUDREM0"), guarded_channel("AUDREM1"), guarded_channel("AUDREM2"),
        guarded_channel("AUDREM3"), guarded_channel("AUDREM4"), guarded_channel("AUDREM5"),
        guarded_channel("AUDREM6"), guarded_channel("AUDREM7"), guarded_channel("AUDREM8"),
        guarded_channel("AUDREM9")};
    return made;
}
std::atomic<bool> initialised{false};

int refuse(int error) {
    os_error() = error;
    return -1;
}

int channel_of(int handle) {
    return handle & 0xff;
}
bool is_writer(int handle) {
    return (handle & writer_bit) != 0;
}
reader *find_reader(channel &own, int handle) {
    const std::size_t place = static_cast<std::size_t>(handle) >> reader_shift;
    const bool is_open = !is_writer(handle) && place < most_readers && own.readers[place].is_open;
    return is_open ? &own.readers[place] : nullptr;
}

// "REM_AUD/IN3"
std::optional<int> parse_channel(const std::string &path) {
    const std::string name = str_upper_copy(path.substr(path.find_last_of('/') + 1));
    if (name.size() != 3 || !name.starts_with("IN") || name[2] < '0' || name[2] > '9') return {};
    return name[2] - '0';
}

int open_reader(channel &own) {
    const auto place = std::ranges::find(own.readers, false, &reader::is_open);
    if (place == own.readers.end()) return -1;
    *place = {true, own.written.value_or(0)};
    return static_cast<int>(place - own.readers.begin());
}

// Copies between the ring and a caller's samples, where the ring ends in two pieces.
template <typename Copy> void in_pieces(std::uint64_t position, std::size_t count, Copy &&copy) {
    const std::size_t begin = position % ring_size;
    const std::size_t first = std::min<std::size_t>(count, ring_size - begin);
    copy(begin, std::size_t{0}, first);
    copy(std::size_t{0}, first, count - first);
}

} // namespace

int rem_audio_init() {
    if (hw_config.audio_inputs == 0 && hw_config.audio_outputs == 0) {
        log_printf(LOG_DEBUG, "AUD_REM: No audio required don't bother initialising remote audio "
                              "driver\n");
        return 0;
    }
    return initialised.exchange(true) ? 0 : channels;
}

int rem_audio_open(const char *path, int flags) {
    if (!initialised) {
        log_printf(LOG_DEBUG, "AUD_REM: rem_audio_open, not initialised\n");
        return refuse(OS_ENXIO);
    }
    const auto number = parse_channel(path);
    if (!number) {
        log_printf(LOG_DEBUG, "AUD_REM: rem_audio_open, invalid channel = %s\n", path);
        return refuse(OS_ENOENT);
    }
    const auto own = all_channels().at(static_cast<std::size_t>(*number)).lock();
    if (own->ring.empty()) {
        own->ring.resize(ring_size);
        log_printf(LOG_DEBUG, "AUD_REM: Initialised new channel %d\n", *number);
    }
    const bool reads = (flags & posix::RDWR) == posix::RDONLY;
    log_printf(LOG_DEBUG, "AUD_REM: rem_audio_open (%s), channel %d\n", reads ? "read" : "write",
               *number);
    int place = -1;
    if (reads) {
        place = open_reader(*own);
        if (place < 0) return refuse(OS_EMFILE);
    } else {
        if (own->written) return refuse(OS_EBUSY);
        own->written = 0;
        own->begin_again();
    }
    const int handle = *number | (reads ? place << reader_shift : writer_bit);
    log_printf(LOG_DEBUG, "AUD_REM: rem_audio_open, channel %d stream %d direction %d = 0x%X\n",
               *number, place, reads ? 0 : 1, static_cast<unsigned>(handle));
    return handle;
}

int rem_audio_close(int handle) {
    log_printf(LOG_DEBUG, "AUD_REM: rem_audio_close, handle 0x%X\n", static_cast<unsigned>(handle));
    const int number = channel_of(handle);
    if (number >= channels) return refuse(OS_EBADF);
    const auto own = all_channels()[static_cast<std::size_t>(number)].lock();
    reader *const who = find_reader(*own, handle);
    if (who != nullptr) {
        who->is_open = false;
        return 0;
    }
    if (is_writer(handle) && own->written) {
        own->written.reset();
        return 0;
    }
    log_printf(LOG_DEBUG, "AUD_REM: rem_audio_close, %s stream %d not open for channel %d\n",
               is_writer(handle) ? "write" : "read", handle >> reader_shift, number);
    return refuse(OS_EBADF);
}

int rem_audio_read(int handle, void *buffer, std::size_t length) {
    if (length < sample_size) return 0;
    const int number = channel_of(handle);
    if (number >= channels) return refuse(OS_EBADF);
    const auto own = all_channels()[static_cast<std::size_t>(number)].lock();
    reader *const who = find_reader(*own, handle);
    if (who == nullptr) return refuse(OS_EBADF);
    const auto count =
        static_cast<std::size_t>(std::min<std::uint64_t>(length / sample_size, own->waiting(*who)));
    auto *const samples = static_cast<std::int16_t *>(buffer);
    in_pieces(who->position, count, [&](std::size_t place, std::size_t first, std::size_t size) {
        std::copy_n(own->ring.begin() + static_cast<std::ptrdiff_t>(place), size, samples + first);
    });
    who->position += count;
    return static_cast<int>(count * sample_size);
}

int rem_audio_write(int handle, const void *buffer, std::size_t length) {
    const int number = channel_of(handle);
    if (number >= channels || !is_writer(handle)) return refuse(OS_EBADF);
    const auto own = all_channels()[static_cast<std::size_t>(number)].lock();
    if (!own->written) return refuse(OS_EBADF);
    // Of more than the ring holds, the end is what readers get.
    const std::size_t count = length / sample_size;
    const std::size_t left_out = count - std::min<std::size_t>(count, ring_size);
    const auto *const samples = static_cast<const std::int16_t *>(buffer) + left_out;
    in_pieces(*own->written + left_out, count - left_out,
              [&](std::size_t place, std::size_t first, std::size_t size) {
                  std::copy_n(samples + first, size,
                              own->ring.begin() + static_cast<std::ptrdiff_t>(place));
              });
    *own->written += count;
    return static_cast<int>(count * sample_size);
}

int rem_audio_ioctl(int handle, std::uint32_t request, void *argument) {
    const int number = channel_of(handle);
    if (number >= channels) return refuse(OS_EBADF);
    const auto own = all_channels()[static_cast<std::size_t>(number)].lock();
    reader *const who = find_reader(*own, handle);
    if (who == nullptr && !(is_writer(handle) && own->written)) return refuse(OS_EBADF);
    auto *const value = static_cast<std::int32_t *>(argument);
    switch (request) {
    case AUDIO_PURGE:
        if (who != nullptr)
            who->position = own->written.value_or(0);
        else
            own->begin_again();
        return 0;
    case AUDIO_COUNT: return who != nullptr ? static_cast<int>(own->waiting(*who)) : 0;
    case AUDIO_SET_LEVEL:
    case AUDIO_SET_IN_MODE: return 0;
    case AUDIO_SET_RATE:
        if (value != nullptr) own->hertz = *value;
        return 0;
    case AUDIO_GET_RATE:
        if (value != nullptr) *value = own->hertz;
        return 0;
    default: return refuse(OS_ENOTSUP);
    }
}
