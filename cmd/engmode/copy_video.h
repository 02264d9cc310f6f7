// Inside the engineering mode.
#pragma once

#include "runtime/commands/commands.h"

int copy_video(tn_session *session);
