// The board comes up in numbered phases, each at its place in the start-up sequence:
// 0 pins, buses and the clock chip, before the system's services are used; 1 queued bus transfers
// and the decision on safe mode; 2 the coprocessor.
#pragma once

// 0, also for a phase without work.
int hdwr_init_phase(int phase);
