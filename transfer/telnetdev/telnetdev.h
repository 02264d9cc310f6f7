// The device "/tool/telnet": a TCP connection as a file.
//
// "/tool/telnet/7" is the connected socket 7, which stays its owner's;
// "/tool/telnet/HOST/ETHER/PORT" connects to another machine, and the last close ends that
// connection. In place of ETHER a profile of etc/profiles may stand, which is then dialled.
// "/tool/telnet/arc/HOST/ETHER" takes the alarm centre's port of the boot record. The operations
// are those of board/tooldev.
#pragma once

#include "board/tooldev/tooldev.h"

int tn_drv_open(const char *path, int flags);
int tn_drv_close(int socket);
int tn_drv_read(int socket, void *buffer, std::size_t length);
int tn_drv_write(int socket, const void *buffer, std::size_t length);
// Request 1 gives the socket's number.
int tn_drv_ioctl(int socket, std::uint32_t request, void *argument);
