// A queue by which threads and deferred routines hand records over: whoever receives one has it
// alone. It has a place for every record there is, so that sending never fails.
#pragma once

#include "runtime/pipes/pipes.h"

#include <cstddef>
#include <vector>

template <typename record> class record_queue {
  public:
    // Before anybody uses it. 0 or -1.
    int create(const char *name, std::size_t records) {
        places_.resize(records);
        return OS_QUEUE_CREATE(&queue_, name, places_.data(), records, sizeof(record *));
    }

    void send(record *one) { OS_QUEUE_SEND_TRYWAIT(&queue_, &one, sizeof one); }

    // Threads only.
    record *receive() {
        record *one = nullptr;
        OS_QUEUE_RECV_WAIT(&queue_, &one, sizeof one);
        return one;
    }
    // Null when there is none.
    record *try_receive() {
        record *one = nullptr;
        return os_queue_recv_trywait(&queue_, &one, sizeof one) >= 0 ? one : nullptr;
    }

  private:
    os_queue queue_;
    std::vector<record *> places_;
};
