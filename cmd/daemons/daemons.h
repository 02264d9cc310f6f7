// The unit's TCP services: one listener a service, and a task for every connection.
//
// The built-in services and those of "etc/daemons.ini" start together; other services start theirs
// with daemon_start. Ports are the services' own; the machine's port offset is added when
// listening.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

struct daemon_entry;

// Serves one connection and returns when it is over; the socket is closed afterwards.
using daemon_handler = void (*)(int socket, const daemon_entry &entry);

// A field of the packets that a data-capture service receives.
struct daemon_field {
    std::string name;
    int size = 0;
    std::string type;
};

struct daemon_entry {
    std::string name;
    int port = 0;
    daemon_handler handler = nullptr; // null: the service isn't there, nobody listens
    int backlog = 10;
    std::size_t stack_size = 128 * 1024;
    // A connection leaves nothing behind on its thread, which may serve the next one.
    bool reuses_threads = false;

    // For the data-capture services of daemons.ini.
    std::string input_format = "binary";
    std::string output_format = "binary";
    std::string path1 = "srvpath";
    std::string path2;
    std::string reply_path = "default_path";
    std::string filter_text;
    std::string cscript;
    int n_fields = 0;
    std::vector<daemon_field> fields;
    int total_field_size = 0;
    bool little_endian = false;
    int channel = -1;
    bool timestamp = false;
    bool picevent = false;
    bool persistent = false;
    int delim = -1; // the byte that ends a packet; 256 and above: none does; -1: what is usual
    bool blocking = false;
    int timeout = 0;
};

// Starts every service. An empty path, in safe mode, leaves the built-in ones. Returns how many
// records there are.
int daemon_manager_init(const char *ini_path);

// Starts one listener: 0, or 2 when its task can't be had.
int daemon_start(const daemon_entry &entry);
// Whether a service was started on the port.
bool daemon_has_port(int port);
// Whether "blocked_net_services" named it at the start; services that listen by themselves ask.
bool daemon_port_is_blocked(int port);

// While memory is low, new connections are refused.
void daemon_refuse_connections(bool refuse);

// The sections of a daemons.ini; the built-in services can't be changed by it.
std::vector<daemon_entry> daemon_parse_ini(const std::string &text, std::size_t most);
