#include "board/startup/steps/steps.h"

#include "sysvars/forms/forms.h"
#include "transfer/ftpserver/ftpserver.h"
#include "transfer/ftpshell/ftpshell.h"
#include "transfer/tftp/tftp.h"

void create_transfer_settings() {
    tftp_settings_init();
    ftp_shell_init();
    ftp_upload_hook_add(sv_file_arrived);
}
