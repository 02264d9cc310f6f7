#include "web/arptable/arptable.h"

#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/text/text.h"
#include "web/http/http.h"

void arp_table_cgi_add() {
    cgi_add("arp_table.cgi", camera_kind::neither, [](const http_request &request) {
        std::string text;
        for (const net_arp_entry &each : net_arp_list()) {
            text += ip_text(each.address) + " ";
            for (const std::uint8_t byte : each.mac) text += str_printf("%02X:", byte);
            text += "\r\n";
        }
        http_respond(request.socket, "text/plain", text);
    });
}
