#include "net/url/url.h"

// No connection can be had until the client stands.
int url_init() {
    return 1;
}
int url_new() {
    return -1;
}
int open_url_keepalive(int, std::string_view, std::string_view) {
    return -1;
}
int open_url_plain(int, std::string_view, std::string_view) {
    return -1;
}
int url_read(int, void *, std::size_t) {
    return -1;
}
int url_read_raw(int, void *, std::size_t) {
    return -1;
}
int url_recv_until(int, void *, char, std::size_t) {
    return -1;
}
int url_recv_header(int, void *, std::size_t, char, char) {
    return -1;
}
int url_skip_until_chars(int, char, char) {
    return -1;
}
int url_recv_until_string(int, void *, std::size_t, std::string_view) {
    return -1;
}
int url_send(int, const void *, std::size_t) {
    return -1;
}
int url_ioctl(int, url_control, int *) {
    return -1;
}
int close_url(int) {
    return -1;
}
int url_set_auth_profile(std::string_view, std::string_view, std::string_view, std::string_view) {
    return 0;
}
