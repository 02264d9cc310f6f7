// Who is on the other side of a script's standard streams.
//
// Scripts that answer a connection: when their peer has gone, one that doesn't look for the end of
// its input would run on, and keep a place that the next client needs.
#pragma once

// Around the run of such a script, in its thread, whose standard streams lead to the peer. After
// 100 reads and writes in vain the script ends as with "exit", in a wait without end at once. Reads
// don't wait for input unless the socket does.
class qnc_connection {
  public:
    explicit qnc_connection(int socket);
    ~qnc_connection();
    qnc_connection(const qnc_connection &) = delete;
    qnc_connection &operator=(const qnc_connection &) = delete;
};

// Around the run of a script that somebody started in a console. He sees at once what it prints,
// and each line from the left. Ctrl-C ends the script; when he goes, it runs on.
class qnc_operator {
  public:
    qnc_operator();
    ~qnc_operator();
    qnc_operator(const qnc_operator &) = delete;
    qnc_operator &operator=(const qnc_operator &) = delete;

    static bool is_there();    // of the calling thread
    static bool has_stopped(); // he typed Ctrl-C; false without one. May be asked all the time.
};
