// Inside drives/aoemon: the console commands "AOE ...".
#pragma once

void aoe_add_commands();
