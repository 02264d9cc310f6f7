// Deferred calls: short functions that run one after the other, in the order in which they were
// posted, in a deferred routine. Posting works in every context. The functions must not wait.
#pragma once

// Does nothing when called again.
void iproc_init();

// 0; 1 when 100 calls are waiting, 2 for a null function: then nothing will be called.
[[nodiscard]] int iproc_post(void (*function)(void *argument), void *argument);

// What a status of a grab or framestore request means.
const char *fsto_strerror(int status);
