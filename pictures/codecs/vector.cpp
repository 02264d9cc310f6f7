#include "pictures/codecs/codecs.h"

#include "runtime/sync/sync.h"

int vector_drv_call(const vector_call &call) {
    static struct one_at_a_time : os_sem {
        one_at_a_time() { OS_SEM_CREATE(this, "vector_sem", 1); }
    } free_to_run;
    os_sem_guard hold(free_to_run);
    if (call.work != nullptr) call.work(call.work_argument);
    if (call.done != nullptr) call.done(call.done_argument);
    return 0;
}
