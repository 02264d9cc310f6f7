#include "streams/unitlink/unitlink.h"

#include "cmd/daemons/daemons.h"
#include "runtime/threads/threads.h"
#include "streams/unitlink/internal.h"
#include "streams/unitlink/link.h"
#include "streams/unitlink/peer.h"
#include "streams/unitlink/watching.h"
#include "streams/unitlink/wire.h"

using namespace unitlink;

void unitlink_init() {
    create_peer_settings();
    create_command_settings();
    bring_streams();
    begin_to_set_up_cameras();
}

void unitlink_start() {
    daemon_entry service;
    service.name = "streamcmd";
    service.port = command_port;
    service.handler = serve_command;
    daemon_start(service);
    service.name = "tcp_str_wr";
    service.port = data_port;
    service.handler = serve_data;
    daemon_start(service);
    create_task("ip_str_udp_resend_rx", hear_udp_answers, 0, nullptr, 16384, 8);
}
