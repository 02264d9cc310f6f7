/*
 * Creates the settings of file transfer, mail and system logs, then starts mail and uploads in
 * every mode but the archives only outside safe mode.
 */
#include "board/startup/steps/steps.h"

#include "board/hwconfig/hwconfig.h"
#include "net/syslog/syslog.h"
#include "qnc/loader/loader.h"
#include "sysvars/forms/forms.h"
#include "transfer/archive/archive.h"
#include "transfer/ftpserver/ftpserver.h"
#include "transfer/ftpshell/ftpshell.h"
#include "transfer/mail/mail.h"
#include "transfer/syslog/syslog.h"
#include "transfer/tftp/tftp.h"
#include "transfer/uploads/uploads.h"

void create_transfer_settings() {
    tftp_settings_init();
    mail_create_sysvars();
    syslog_client_settings_init();
    syslog_settings_init();
    ftp_server_init();
    ftp_shell_init();
    // Both hooks are told of uploaded files, so that forms and scripts can react to what arrives
    // by FTP.
    ftp_upload_hook_add(sv_file_arrived);
    ftp_upload_hook_add(qnc_file_arrived);
    download_sysvars_init();
}

void start_mails() {
    mail_init();
    uploads_start();
}

void start_archives() {
    if (safe_mode == SAFE_MODE_NONE) download_init();
}
