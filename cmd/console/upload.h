// A file that is typed into a console, as terminal programs send one: after APP_LOAD every byte
// goes into the file until three seconds bring none.
#pragma once

#include "runtime/commands/commands.h"

// The command APP_LOAD.
int app_load(tn_session *session);

// Whether what this session receives belongs to an upload.
bool upload_is_active(const tn_session &session);
void upload_take(int byte);
// Called while nothing arrives, and after each byte; ends the upload when it is over.
void upload_check();
// The session ends, whatever state its upload is in.
void upload_abandon(const tn_session &session);
