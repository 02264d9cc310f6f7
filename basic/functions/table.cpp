// The built-in functions. Their order is that of FNCS.
#include "basic/commands/commands.h"
#include "basic/devices/devices.h"
#include "basic/errors/errors.h"
#include "basic/events/bus.h"
#include "basic/functions/builtins.h"
#include "basic/printing/printing.h"
#include "basic/statements/statements.h"

namespace {

// The rows are in alphabetical order, and a new function belongs in its place there. The listed
// type is for show and need not be that of the result: VAL is listed with % but its handler
// returns a double, and ABS with # though it returns a single. A row without the last value leaves
// acts false, which opens the function to expressions of others, so a handler that switches, sends
// or reads something once only needs true. Two names may share a handler, as SPACE$ and SPC do.
constexpr bas_function table[] = {
    {"ABS", '#', fnc_abs},
    {"ASC", '!', fnc_asc},
    {"ATN", '#', fnc_atn},
    {"BASERR$", '$', fnc_baserr},
    {"BASVER$", '$', fnc_basver},
    {"BTEST", '%', fnc_btest},
    {"CAMFAIL", '!', fnc_camfail},
    {"CHANGED", '!', fnc_changed, true},
    {"CHR$", '#', fnc_chr},
    {"CINT", '!', fnc_cint},
    {"COS", '#', fnc_cos},
    {"CSNG", '!', fnc_csng},
    {"CVD", '#', fnc_cvd},
    {"CVI", '%', fnc_cvi},
    {"CVS", '!', fnc_cvs},
    {"DATE$", '$', fnc_date},
    {"DAY", '%', fnc_day},
    {"DIFFARRAY", '%', fnc_diffarray},
    {"DRIVEINFO", '%', fnc_driveinfo},
    {"ENVIRON$", '$', fnc_environ},
    {"EOF", '#', fnc_eof},
    {"ERL", '%', fnc_erl},
    {"ERR", '%', fnc_err},
    {"EXP", '!', fnc_exp},
    {"GMTSTR$", '$', fnc_gmtstr},
    {"HEX$", '$', fnc_hex},
    {"INARRAY", '%', fnc_inarray},
    {"INSTR", '%', fnc_instr},
    {"INT", '#', fnc_int},
    {"INTEGRITY", '!', fnc_integrity},
    {"IOCTL$", '$', fnc_ioctl},
    {"JULIAN", '%', fnc_julian},
    {"LEFT$", '$', fnc_left},
    {"LEN", '%', fnc_len},
    {"LOC", '%', fnc_loc},
    {"LOF", '#', fnc_lof},
    {"LOG", '#', fnc_log},
    {"MCI$", '$', fnc_mci, true},
    {"MEMORY", '%', fnc_memory, true},
    {"MID$", '$', fnc_mid},
    {"MKD$", '$', fnc_mkd},
    {"MKI$", '$', fnc_mki},
    {"MKS$", '$', fnc_mks},
    {"OCT$", '$', fnc_oct},
    {"PING", '%', fnc_ping, true},
    {"PIXEL", '!', fnc_pixel},
    {"PORTIP$", '$', fnc_portip},
    {"POS", '%', fnc_pos},
    {"PROCESS", '!', fnc_process},
    {"PSTAT$", '$', fnc_pstat},
    {"RECINDEX", '%', fnc_recindex},
    {"RIGHT$", '$', fnc_right},
    {"RND", '#', fnc_rnd},
    {"RTRIM$", '$', fnc_rtrim},
    {"SENSE", '!', fnc_sense},
    {"SGET", '%', fnc_sget},
    {"SGN", '#', fnc_sgn},
    {"SIN", '#', fnc_sin},
    {"SPACE$", '$', fnc_space},
    {"SPC", '$', fnc_space},
    {"SQR", '#', fnc_sqr},
    {"STATE", '!', fnc_state},
    {"STR$", '$', fnc_str},
    {"STRING$", '$', fnc_string},
    {"SYSERR$", '$', fnc_syserr},
    {"SYSVER$", '$', fnc_sysver},
    {"TAB", '$', fnc_tab},
    {"TAN", '#', fnc_tan},
    {"TDIFF", '%', fnc_tdiff},
    {"TIME$", '$', fnc_time},
    {"TIMER", '!', fnc_timer},
    {"TIMESTR$", '$', fnc_timestr},
    {"TOSTRING$", '$', fnc_tostring},
    {"VAL", '%', fnc_val},
    {"VARGET$", '$', fnc_varget, true},
    {"VMDSENSE", '!', fnc_vmdsense, true},
    {"VMDZONE", '!', fnc_vmdzone, true},
};
// Stops the build when a row is added or lost by accident. Whoever changes the table on purpose
// changes this number and the one told in functions.h.
static_assert(std::size(table) == 77);

} // namespace

std::span<const bas_function> bas_function_table() {
    // The span looks at the constant table itself and copies nothing, so it stays valid as long as
    // the program runs.
    return table;
}
