// Commands that measure how quickly files and the network answer.
#include "cmd/builtin/commands.h"

#include "board/hwconfig/hwconfig.h"
#include "cmd/filecmd/filecmd.h"
#include "fs/posix/descriptor.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/terminal/terminal.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

namespace {

// Serves as the size of one transfer step and also as the amount used when the operator names
// none.
constexpr std::size_t block_size = 32 * 1024;
// The limit handed to each single socket read or write, not to a whole measurement: a long
// transfer may take far more than these 10 seconds.
constexpr int patience_ms = 10'000;

// Gives the milliseconds since it was asked last.
class stop_watch {
  public:
    // Exchange stores the new start and returns the old one, so successive laps join without a
    // gap. With a start of 1,000,000 ns and a clock at 3,500,000 ns the lap is 2.5 ms.
    double lap() {
        const std::int64_t now = kernel::now_ns();
        return static_cast<double>(now - std::exchange(begin_, now)) / 1e6;
    }

  private:
    // The watch runs from its construction, so what is to be timed first must come right after it.
    std::int64_t begin_ = kernel::now_ns();
};

// Digits that mean nothing, or far too much, give the nearest number that does.
std::size_t size_in(const std::vector<std::string> &words, std::size_t place, std::size_t usual,
                    std::size_t most) {
    // A missing word gives the usual size. "0", "-5" and "abc" all give 1, so a buffer made from
    // the result is never empty; for the file buffer, "9999999" gives 4194304.
    if (words.size() <= place) return usual;
    const long long size = std::atoll(words[place].c_str());
    return static_cast<std::size_t>(std::clamp<long long>(size, 1, static_cast<long long>(most)));
}

// A connection to a program at the other end.
class far_program {
  public:
    // The path has to be declared before the connection, because members are initialised in the
    // order of declaration and the connection is opened with it.
    far_program(const std::string &host, int port)
        : path_("/tool/telnet/" + host + "/ETHER/" + std::to_string(port)),
          connection_(path_, posix::RDWR) {
        // The socket number is asked for only when the opening succeeded. The failure is reported
        // here, so callers simply return when the object tests false.
        if (!connection_ || posix::ioctl(connection_.fd(), 1, &socket_) != 0)
            tn_printf("Failed to connect to %s\r\n", path_.c_str());
    }
    explicit operator bool() const { return socket_ >= 0; }

    // True means that sock_write reported 0 for the whole block; there is no partial count to work
    // with.
    bool send(const void *data, std::size_t length) const {
        const sock_block block(data, length);
        return sock_write(socket_, {&block, 1}, patience_ms) == 0;
    }
    // What has come: 0 at the end, -1 when nothing came.
    int receive(void *data, std::size_t length) const {
        return sock_read(socket_, data, length, patience_ms);
    }
    // Lets a caller close at a chosen moment, which measure_web needs to time the closing.
    void close() { connection_.close(); }

  private:
    std::string path_;
    posix::descriptor connection_;
    int socket_ = -1;
};

} // namespace

int measure_file(tn_session *session) {
    constexpr std::size_t largest_buffer = 4 << 20;
    const auto words = split_words(session->line);
    if (words.size() > 3) {
        tn_printf("Usage: fsread file <buffer size>\r\n");
        return 0;
    }
    const std::string path = words.size() > 1 ? words[1] : "/hdd0/favicon.ico";
    std::vector<char> buffer(size_in(words, 2, block_size, largest_buffer));
    stop_watch watch;
    posix::descriptor file(path, posix::RDONLY);
    const double opened = watch.lap();
    posix::stat_record record;
    // A failed opening, a failed fstat and anything that isn't a regular file, such as a
    // directory, share one message, which still shows how long the opening took.
    if (!file || posix::fstat(file.fd(), &record) != 0 || (record.mode & posix::MODE_REG) == 0) {
        tn_printf("Failed to open %s, %d mS\r\n", path.c_str(), static_cast<int>(opened));
        return 0;
    }
    // This lap is thrown away, so that the checks above don't count as reading time.
    watch.lap();
    std::size_t size = 0;
    int count = 0;
    // The count outlives the loop: below, a negative one chooses the error text, while the end of
    // the file or an interruption gives the size counted so far.
    while ((count = posix::read(file.fd(), buffer.data(), buffer.size())) > 0 && !tn_interrupted())
        size += static_cast<std::size_t>(count);
    const double read = watch.lap();
    file.close();
    const double closed = watch.lap();
    tn_printf("Read file %s\r\nOpen %.2f mS, read %.2f mS, close %.2fms\r\n", path.c_str(), opened,
              read, closed);
    tn_printf(count < 0 ? "Error after %zu bytes\r\n" : "File size %zu bytes\r\n", size);
    return 0;
}

int measure_web(tn_session *session) {
    const auto words = split_words(session->line);
    // Without a word this asks for "/". Under HTTP/1.0 the server normally closes the connection
    // after its reply, and that is what ends the receive loop below.
    const std::string request =
        "GET /" + (words.size() > 1 ? words[1] : std::string()) + " HTTP/1.0\r\n\r\n";
    stop_watch watch;
    far_program server("127.0.0.1", 80 + hw_port_offset());
    if (!server) return 0;
    const double opened = watch.lap();
    std::vector<char> buffer(block_size);
    std::size_t size = 0;
    server.send(request.data(), request.size());
    for (int count = 0; (count = server.receive(buffer.data(), buffer.size())) > 0;) {
        size += static_cast<std::size_t>(count);
        if (tn_interrupted()) break;
    }
    const double read = watch.lap();
    server.close();
    // The lap taken among these arguments began just before the closing, so it gives the closing
    // time.
    tn_printf("Open %.2f mS, read %.2f mS, close %.2fms\r\nFile size %zu bytes\r\n", opened, read,
              watch.lap(), size);
    return 0;
}

namespace {

// Words 1 and 2: the host, and how many bytes.
struct transfer_test {
    // The words must be declared before the size, which is worked out from them. The line needs at
    // least the command's own name, because the usage text prints word 0. The amount is limited to
    // 1 GiB.
    explicit transfer_test(const char *line)
        : words(split_words(line)), size(size_in(words, 2, block_size, std::size_t{1} << 30)) {
        if (words.size() < 2) tn_printf("Usage: %s <host> <bytes>\r\n", words[0].c_str());
    }
    explicit operator bool() const { return words.size() > 1; }

    std::vector<std::string> words;
    std::size_t size;
};

// Moves all of it, a block at a time. False when the other end fails, or the operator has enough.
template <typename Move> bool move_all(std::size_t size, Move move) {
    // The mover returns how many bytes it dealt with, and 0 or less ends the run as a failure. It
    // may take less than it was offered: the loop subtracts what really moved. Sending 70,000
    // bytes takes steps of 32,768, 32,768 and 4,464.
    std::vector<char> block(block_size);
    while (size > 0) {
        const int count = move(block.data(), std::min(size, block.size()));
        if (count <= 0 || tn_interrupted()) return false;
        size -= static_cast<std::size_t>(count);
    }
    return true;
}

// The block is never filled, so zeros go out. A send is all or nothing, which is why success is
// turned into the full count and failure into -1.
bool send_all(const far_program &program, std::size_t size) {
    return move_all(size, [&](const char *data, std::size_t count) {
        return program.send(data, count) ? static_cast<int>(count) : -1;
    });
}
// The end of the connection gives 0, so a far end that closes before the full amount has come
// counts as an error.
bool receive_all(const far_program &program, std::size_t size) {
    return move_all(size,
                    [&](char *data, std::size_t count) { return program.receive(data, count); });
}

// Drops the fraction and doesn't round: 2.9 ms is shown as 2.
int whole(double ms) {
    return static_cast<int>(ms);
}

} // namespace

int measure_echo(tn_session *session) {
    constexpr int port = 888;
    constexpr std::size_t size = 1024;
    const transfer_test test(session->line);
    if (!test) return 0;
    stop_watch watch;
    const far_program program(test.words[1], port);
    if (!program) return 0;
    const double opened = watch.lap();
    // The 1024 bytes are all sent before any are read back, so that the two directions are timed
    // apart.
    if (!send_all(program, size)) {
        tn_printf("Error during write\r\n");
        return 0;
    }
    const double written = watch.lap();
    if (receive_all(program, size))
        tn_printf("Open %d mS, write %d mS, read %d mS\r\n", whole(opened), whole(written),
                  whole(watch.lap()));
    else
        tn_printf("Error during read\r\n");
    return 0;
}

namespace {

// One way only: "write" or "read".
void measure_one_way(const char *line, int port, const char *way,
                     bool (*move)(const far_program &program, std::size_t size)) {
    // Prints its own usage text when the host is missing, so there is nothing left to report here.
    const transfer_test test(line);
    if (!test) return;
    stop_watch watch;
    const far_program program(test.words[1], port);
    if (!program) return;
    const double opened = watch.lap();
    // The move and its name must match, since the name goes into both messages. When sending, the
    // time ends as the last send returns, not when the far end has read the data.
    if (move(program, test.size))
        tn_printf("Open %d mS, %s %d mS [%zu bytes]\r\n", whole(opened), way, whole(watch.lap()),
                  test.size);
    else
        tn_printf("Error during %s\r\n", way);
}

} // namespace

int measure_sending(tn_session *session) {
    measure_one_way(session->line, 889, "write", send_all);
    return 0;
}

int measure_receiving(tn_session *session) {
    measure_one_way(session->line, 890, "read", receive_all);
    return 0;
}
