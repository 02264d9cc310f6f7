// Processor time to read pictures through the HTTP client, against plain recv.
#include "net/url/url.h"

#include "platform/kernel/kernel.h"
#include "tests/support/bench.h"
#include "tests/support/web_peer.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>

namespace {

// One run moves 10,000 pictures of 40,000 bytes, 400 MB besides the part headers.
constexpr std::size_t picture_size = 40'000;
constexpr int pictures = 10'000;

double thread_seconds() {
    // Counts the calling thread's processor time only: waiting for the socket costs nothing here,
    // nor does work in other threads.
    timespec spent{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &spent);
    return static_cast<double>(spent.tv_sec) + static_cast<double>(spent.tv_nsec) / 1e9;
}

template <typename Work> double processor_seconds(Work work) {
    const double before = thread_seconds();
    work();
    return thread_seconds() - before;
}

void read_plainly(const std::string &host) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port =
        htons(static_cast<std::uint16_t>(std::stoi(host.substr(host.find(':') + 1))));
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    const int window = 64512; // as the client's
    // Set before connecting, since the window scale offered in the handshake depends on the buffer
    // size.
    setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &window, sizeof window);
    if (connect(socket, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0) std::abort();
    const std::string request = "GET /x HTTP/1.0\r\n\r\n";
    send(socket, request.data(), request.size(), 0);
    static char picture[picture_size];
    // Reads until the server closes; each piece overwrites the last, as only the cost of receiving
    // matters.
    while (recv(socket, picture, sizeof picture, 0) > 0) {
    }
    close(socket);
}

void read_by_client(const std::string &host) {
    const int url = url_new();
    if (open_url_plain(url, host, "x") != 0) std::abort();
    // The open took the status line and the answer has no headers, so this passes the blank line
    // alone.
    url_skip_until_chars(url, '\r', '\n');
    static char picture[picture_size];
    int count = 0;
    // Each round reads a part's first line, its headers up to the line that starts with '\r', then
    // the picture. After the last one the call gives -1 and ends the loop.
    for (; url_recv_until(url, picture, '\n', sizeof picture) > 0; ++count) {
        while (picture[0] != '\r') url_recv_until(url, picture, '\n', sizeof picture);
        if (url_read(url, picture, sizeof picture) != sizeof picture) break;
    }
    // A short read also ends up here, so a broken transfer can't pass as a fast one.
    if (count != pictures) std::abort();
    close_url(url);
}

} // namespace

int main() {
    kernel::start();
    url_init();
    const std::string part =
        "--pic\r\nContent-Type: image/jpeg\r\nContent-Length: " + std::to_string(picture_size) +
        "\r\n\r\n" + std::string(picture_size, 'x');
    std::string all = "HTTP/1.0 200 OK\r\n\r\n";
    for (int i = 0; i < pictures; ++i) all += part;
    const web_peer server([&](const std::string &) { return all; });
    double plain = 1e9;
    double client = 1e9;
    // The smallest of five runs counts, which leaves out most disturbance by other load.
    for (int run = 0; run < 5; ++run) {
        plain = std::min(plain, processor_seconds([&] { read_plainly(server.host); }));
        client = std::min(client, processor_seconds([&] { read_by_client(server.host); }));
    }
    std::printf("%d pictures: plainly %.0f ms, by the client %.0f ms\n", pictures, plain * 1e3,
                client * 1e3);
    // A ratio is compared, so the machine's own speed largely cancels out.
    bench::at_most("http_client_processor_time", client / plain, 1.6);
    // _Exit runs no destructors and flushes no streams, so the output has to be written out before
    // it.
    std::fflush(nullptr);
    std::_Exit(0);
}
