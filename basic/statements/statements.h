// Statements and functions that reach the rest of the unit: its clock and settings, cameras, motion
// detection, the network and files.
#pragma once

#include "basic/functions/functions.h"
#include "basic/processes/statements.h"

// clock.cpp
bas_flow bas_dset(bas_statement_run &run);
bas_flow bas_setzone(bas_statement_run &run);
bas_flow bas_tset(bas_statement_run &run);
bas_value fnc_date(bas_arguments arguments);
bas_value fnc_day(bas_arguments arguments);
bas_value fnc_gmtstr(bas_arguments arguments);
bas_value fnc_julian(bas_arguments arguments);
bas_value fnc_tdiff(bas_arguments arguments);
bas_value fnc_time(bas_arguments arguments);
bas_value fnc_timestr(bas_arguments arguments);

// settings.cpp
bas_flow bas_logging(bas_statement_run &run);
bas_flow bas_sset(bas_statement_run &run);
bas_flow bas_svars(bas_statement_run &run);
bas_flow bas_varset(bas_statement_run &run);
bas_value fnc_sget(bas_arguments arguments);
bas_value fnc_varget(bas_arguments arguments);

// cameras.cpp
bas_flow bas_alarmpic(bas_statement_run &run);
bas_flow bas_alarmrec(bas_statement_run &run);
bas_flow bas_cammode(bas_statement_run &run);
bas_flow bas_ctitle(bas_statement_run &run);
bas_flow bas_evaluates_one(bas_statement_run &run); // AUDIOFMT and AUTOCAL
bas_flow bas_protect(bas_statement_run &run);
bas_flow bas_recmode(bas_statement_run &run);
bas_flow bas_telmcmd(bas_statement_run &run);
bas_flow bas_telmfmt(bas_statement_run &run);
bas_flow bas_telmspeed(bas_statement_run &run);
bas_flow bas_vrate(bas_statement_run &run);
bas_flow bas_vsize(bas_statement_run &run);
bas_value fnc_camfail(bas_arguments arguments);
bas_value fnc_recindex(bas_arguments arguments);

// motion.cpp
bas_flow bas_vapause(bas_statement_run &run);
bas_flow bas_vmddisable(bas_statement_run &run);
bas_flow bas_vmdenable(bas_statement_run &run);
bas_flow bas_vmdevent(bas_statement_run &run);
bas_flow bas_vmdreset(bas_statement_run &run);
bas_flow bas_vmdset(bas_statement_run &run);
bas_flow bas_vmdwait(bas_statement_run &run);
bas_value fnc_pixel(bas_arguments arguments);
bas_value fnc_vmdsense(bas_arguments arguments);
bas_value fnc_vmdzone(bas_arguments arguments);

// network.cpp
bas_flow bas_hangup(bas_statement_run &run);
bas_flow bas_modem(bas_statement_run &run);
bas_value fnc_ping(bas_arguments arguments);
bas_value fnc_portip(bas_arguments arguments);
bas_value fnc_pstat(bas_arguments arguments);

// files.cpp
bas_flow bas_cbusfile(bas_statement_run &run);
bas_flow bas_chdir(bas_statement_run &run);
bas_flow bas_dfile(bas_statement_run &run);
bas_flow bas_engfile(bas_statement_run &run);
bas_flow bas_files(bas_statement_run &run);
bas_flow bas_kill(bas_statement_run &run);
bas_flow bas_mkdir(bas_statement_run &run);
bas_flow bas_name(bas_statement_run &run);
bas_flow bas_rmdir(bas_statement_run &run);
