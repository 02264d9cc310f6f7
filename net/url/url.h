// The unit's HTTP client: a hundred numbered connections to web servers, through which pictures and
// answers of cameras and other units come in.
//
//     const int url = url_new();
//     if (open_url_plain(url, "10.0.0.7:8080", "picture.jpg") == 0)
//         ... url_recv_until(url, line, '\n', sizeof line), url_read(url, data, length) ...
//     close_url(url);
//
// An open takes the answer's status line and logs in where the server asks for it. Everything
// behind that line is for the reader: the headers, then the body.
//
// A connection belongs to one thread at a time. Any other may end its waits (URL_ABORT) or close
// it: the reader's call then returns -1. Calls that get a handle which isn't in use return -1.
#pragma once

#include <cstddef>
#include <string_view>

// Reads the stored logins, once the network is up. 1, or 0 on a failure.
int url_init();

// A free handle; -1 when all are taken.
int url_new();

// `host` is a name or an address, with ":PORT" behind it unless that is 80; `path` has no "/" in
// front. 0 when the server answered 200 or 204, else -1, and the handle may be opened again.
// With keep-alive the server is told which host is meant and may leave the connection open.
int open_url_keepalive(int handle, std::string_view host, std::string_view path);
int open_url_plain(int handle, std::string_view host, std::string_view path);

// Waits for all of them. The count; fewer when the answer ended or nothing came for as long as the
// time-out says, -1 when there was none at all.
int url_read(int handle, void *buffer, std::size_t count);
// The same without waiting for more than comes first.
int url_read_raw(int handle, void *buffer, std::size_t count);

// Copies up to the terminator, which is copied too, or `maximum` bytes. The count, without an end
// mark; -1 when the answer ended before.
int url_recv_until(int handle, void *buffer, char terminator, std::size_t maximum);
// The same up to two characters in a row, of which the first may have ended the call before.
int url_recv_header(int handle, void *buffer, std::size_t maximum, char first, char second);
// Passes over everything up to the two characters and over these.
int url_skip_until_chars(int handle, char first, char second);
// Up to a text. -2 when it doesn't end within `maximum` bytes: nothing is consumed then.
int url_recv_until_string(int handle, void *buffer, std::size_t maximum, std::string_view text);

// Sends bytes behind the request. The count, or -1.
int url_send(int handle, const void *data, std::size_t length);

// For this connection alone, and before what its server has (url_set_auth_profile): another service
// may know it by another login. 0 or -1; nothing happens where something is empty.
int url_set_login(int handle, std::string_view user, std::string_view password);

enum url_control {
    URL_SET_TIMEOUT = 1, // OS ticks that one call may wait; 2000 for a new handle
    URL_GET_SOCKET = 2,
    URL_PROBE = 3, // sends a byte of 0: 1 when it could be sent, else 0
    URL_ABORT = 4, // from any thread: the reader's waits end until somebody clears this
    URL_CLEAR_ABORT = 5,
    URL_IS_ALIVE = 6,        // 1 while the server is connected or something is left to read, else 0
    URL_SET_NONBLOCKING = 7, // reads no longer heed the time-out: with 0 they wait until something
                             // comes, otherwise not at all
    URL_GET_ABORT = 8,
    URL_GET_TIMEOUT = 9,
};
// 0 unless said otherwise.
int url_ioctl(int handle, url_control what, int *value = nullptr);

// Any thread may close, whatever another one does with the handle. 0 or -1.
int close_url(int handle);

// The login for a server that asks for one. `address` is written as in an open, with or without
// the port. 1 when it was stored, 0 when something is empty.
int url_set_auth_profile(std::string_view name, std::string_view address, std::string_view user,
                         std::string_view password);
