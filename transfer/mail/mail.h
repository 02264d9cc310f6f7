// Mails of the unit: services hand them over and go on; "MAIL" sends one after the other.
//
// The sender, the server and whoever gets mails that name nobody are settings ("smtp_..."). Any
// thread may call.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

struct sendmail_request {
    std::string dial_profile; // "" or "ETHER...": the Ethernet
    std::string mail_server;
    std::string sender, sender_name;
    std::string recipient; // several with ";" between them
    std::string recipient_name;
    std::string reply_to, reply_to_name;
    std::string message_id; // "": none
    std::string subject;
    std::string body;       // HTML
    std::string attachment; // the path of a JPEG picture, deleted after the attempt; "": none
    // What the file holds; else it is read at the attempt. Then one that has changed stays.
    std::optional<std::string> picture;
    int resolution = 1;          // of the picture, as compress_res_size has it
    bool attach_as_file = false; // else it stands in the text
    bool aspect = false;         // it is shown 4:3
    bool logging = false;
};
// As the settings say, without subject and body.
sendmail_request sendmail_init_request();

// 0, or -1 when ten others wait; the attachment is deleted then, too.
int sendmail_post(sendmail_request request);

// The same in one call. Empty texts leave the settings' in place; `attachment` lies on the data
// drive.
int send_mail(const std::string &recipient, const std::string &subject, const std::string &body,
              const std::string &attachment = "", bool attach_as_file = false, bool aspect = false,
              int resolution = 1);

void mail_create_sysvars();
// Starts "MAIL", and sends what alarms and drives report.
void mail_init();
