// Streams: packets on their way from one thread to another, by names below "/stream". What is
// written at once is read at once, in order.
//
//     /stream/local/image    of this unit's own cameras
//     /stream/ip/NAME        another unit's, by TCP; "udp" by UDP, "rtsp" of a network camera
//
// Used by the ordinary file calls. A stream takes packets once it has a writer and a reader. For
// threads.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <vector>

enum stream_kind : int {
    STREAM_LOCAL,
    STREAM_EHOST, // of boards with a second codec processor
    STREAM_TCP,
    STREAM_UDP,
    STREAM_VMUX, // of boards with a video multiplexer
    STREAM_RTSP,
    STREAM_KINDS,
};

// The mount, the console's command and the settings. Once; 0 or an error.
int streams_init();

// ---------------------------------------------------------------- requests to an open stream

enum stream_request_code : std::uint32_t {
    STREAM_IOCTL_REQUEST = 2,    // what the stream's source shall send; the source's own record
    STREAM_IOCTL_GET_OBJECT = 3, // stream_ref
    STREAM_IOCTL_PEEK = 4,       // stream_peek: the next packet, which stays
    STREAM_IOCTL_PURGE = 0x4004000E,
    STREAM_IOCTL_SET_SIZE = 0x400C000A,
    STREAM_IOCTL_GET_SIZE = 0xC00C000B,
    STREAM_IOCTL_GET_LEVEL = 0xC00C000C, // the length of the next packet; for writers, what waits
    STREAM_IOCTL_GET_SPACE = 0xC00C000D, // the largest packet that fits now
};
enum stream_attachment : std::uint32_t { STREAM_HAS_WRITER = 1, STREAM_HAS_READER = 2 };
struct stream_status {
    std::uint32_t is_writer = 0;
    std::uint32_t value = 0; // bytes
    std::uint32_t attached = 0;
};
struct stream_peek {
    void *buffer = nullptr;
    std::size_t length = 0;
};

// Errors beside the usual ones.
enum stream_error : int {
    STREAM_NO_MODULE = 300,
    STREAM_WRONG_MODE = 301,
    STREAM_NOT_CONNECTED = 304,
    STREAM_TOO_LARGE = 322,
};

// ---------------------------------------------------------------- for those who fill streams

class stream_object;
using stream_ref = std::shared_ptr<stream_object>;

stream_kind stream_kind_of(const stream_object &stream);
const std::string &stream_name_of(const stream_object &stream);

// What brings the packets of one kind. It starts when somebody reads a stream that nobody writes.
struct stream_source {
    // Attaches itself with stream_attach, and writes until the stream is closed. 0 or an error.
    int (*start)(const stream_ref &stream) = [](const stream_ref &) { return 19; };
    int (*request)(const stream_ref &stream, void *record) = [](const stream_ref &, void *) {
        return 95;
    };
};
void stream_set_source(stream_kind kind, const stream_source &source);

// Null when nobody has it open.
stream_ref stream_find(stream_kind kind, int slot, const std::string &name);
void stream_attach(const stream_ref &stream, stream_attachment side);
// False once nobody has it open any more.
bool stream_is_open(const stream_object &stream);
// How far its reader is behind: the milliseconds that the next packet has waited.
std::int64_t stream_lag(const stream_object &stream);
// The count, or minus an error: OS_EAGAIN when there is no room now.
int stream_write(const stream_ref &stream, std::span<const std::uint8_t> packet);

// For those who pass whole packets on, without a copy. Both wait for as long as they are told: for
// room, and for a packet. What was given is the stream's; a refused packet stays the caller's.
int stream_give(const stream_ref &stream, std::vector<std::uint8_t> &packet, int patience_ms);
using stream_bytes = std::shared_ptr<const std::vector<std::uint8_t>>;
stream_bytes stream_take(const stream_ref &stream, int patience_ms); // null when none came

// Called after each packet, by its writer: a reader of many streams sleeps until then.
void streams_set_listener(void (*written)());

void streams_list(std::FILE *output);
