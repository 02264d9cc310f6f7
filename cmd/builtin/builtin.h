// The console commands that every unit has, whatever services it runs.
#pragma once

void builtin_commands_init();
