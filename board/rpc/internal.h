// What the files of the remote calls share among themselves.
#pragma once

// The thread that serves the cores' calls, with its queue.
void rpc_start_server();
