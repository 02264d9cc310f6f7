// Scripts that answer a connection. When their peer has gone, one that doesn't look for the end of
// its input would run on, and keep a place that the next client needs.
#pragma once

// Around the run of such a script, in its thread, whose standard streams lead to the peer. After
// 100 reads and writes in vain the script ends as with "exit". Reads don't wait for input unless
// the socket does.
class qnc_connection {
  public:
    qnc_connection();
    ~qnc_connection();
    qnc_connection(const qnc_connection &) = delete;
    qnc_connection &operator=(const qnc_connection &) = delete;
};
