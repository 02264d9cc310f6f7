// The built-in functions of this folder.
#pragma once

#include "basic/functions/functions.h"

// text.cpp
bas_value fnc_asc(bas_arguments arguments);
bas_value fnc_instr(bas_arguments arguments);
bas_value fnc_left(bas_arguments arguments);
bas_value fnc_len(bas_arguments arguments);
bas_value fnc_mid(bas_arguments arguments);
bas_value fnc_right(bas_arguments arguments);
bas_value fnc_rtrim(bas_arguments arguments);
bas_value fnc_string(bas_arguments arguments);

// convert.cpp
bas_value fnc_chr(bas_arguments arguments);
bas_value fnc_cvd(bas_arguments arguments);
bas_value fnc_cvi(bas_arguments arguments);
bas_value fnc_cvs(bas_arguments arguments);
bas_value fnc_hex(bas_arguments arguments);
bas_value fnc_mkd(bas_arguments arguments);
bas_value fnc_mki(bas_arguments arguments);
bas_value fnc_mks(bas_arguments arguments);
bas_value fnc_oct(bas_arguments arguments);
bas_value fnc_str(bas_arguments arguments);
bas_value fnc_val(bas_arguments arguments);

// arrays.cpp
bas_value fnc_diffarray(bas_arguments arguments);
bas_value fnc_inarray(bas_arguments arguments);
bas_value fnc_tostring(bas_arguments arguments);

// numeric.cpp
bas_value fnc_abs(bas_arguments arguments);
bas_value fnc_atn(bas_arguments arguments);
bas_value fnc_cint(bas_arguments arguments);
bas_value fnc_cos(bas_arguments arguments);
bas_value fnc_csng(bas_arguments arguments);
bas_value fnc_exp(bas_arguments arguments);
bas_value fnc_int(bas_arguments arguments);
bas_value fnc_log(bas_arguments arguments);
bas_value fnc_rnd(bas_arguments arguments);
bas_value fnc_sgn(bas_arguments arguments);
bas_value fnc_sin(bas_arguments arguments);
bas_value fnc_sqr(bas_arguments arguments);
bas_value fnc_tan(bas_arguments arguments);

// unit.cpp
bas_value fnc_baserr(bas_arguments arguments);
bas_value fnc_basver(bas_arguments arguments);
bas_value fnc_driveinfo(bas_arguments arguments);
bas_value fnc_environ(bas_arguments arguments);
bas_value fnc_mci(bas_arguments arguments);
bas_value fnc_memory(bas_arguments arguments);
bas_value fnc_syserr(bas_arguments arguments);
bas_value fnc_sysver(bas_arguments arguments);
bas_value fnc_timer(bas_arguments arguments);
