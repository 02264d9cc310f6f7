// What a program sees of the unit in variables, and what it shows of itself: CAMERA, ACTIVE_ALM,
// STATUS$ and the like. They follow the unit, and it them, while the program runs.
//
// The interpreter's lock guards it (basic/processes/interpreter.h).
#pragma once

// The variables of a program that begins.
void outside_begin();
// Once in 10 ms while a program runs.
void outside_look();
