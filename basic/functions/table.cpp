// The built-in functions. Their order is that of FNCS.
#include "basic/commands/commands.h"
#include "basic/errors/errors.h"
#include "basic/events/bus.h"
#include "basic/functions/builtins.h"
#include "basic/printing/printing.h"

namespace {

// In the row of a function whose service isn't there.
bas_value not_yet(bas_arguments) {
    bas_error(BAS_UNKNOWN_COMMAND);
}

constexpr bas_function table[] = {
    {"ABS", '#', fnc_abs},
    {"ASC", '!', fnc_asc},
    {"ATN", '#', fnc_atn},
    {"BASERR$", '$', fnc_baserr},
    {"BASVER$", '$', fnc_basver},
    {"BTEST", '%', not_yet},
    {"CAMFAIL", '!', not_yet},
    {"CHANGED", '!', fnc_changed, true},
    {"CHR$", '#', fnc_chr},
    {"CINT", '!', fnc_cint},
    {"COS", '#', fnc_cos},
    {"CSNG", '!', fnc_csng},
    {"CVD", '#', fnc_cvd},
    {"CVI", '%', fnc_cvi},
    {"CVS", '!', fnc_cvs},
    {"DATE$", '$', not_yet},
    {"DAY", '%', not_yet},
    {"DIFFARRAY", '%', fnc_diffarray},
    {"DRIVEINFO", '%', fnc_driveinfo},
    {"ENVIRON$", '$', fnc_environ},
    {"EOF", '#', not_yet},
    {"ERL", '%', fnc_erl},
    {"ERR", '%', fnc_err},
    {"EXP", '!', fnc_exp},
    {"GMTSTR$", '$', not_yet},
    {"HEX$", '$', fnc_hex},
    {"INARRAY", '%', fnc_inarray},
    {"INSTR", '%', fnc_instr},
    {"INT", '#', fnc_int},
    {"INTEGRITY", '!', fnc_integrity},
    {"IOCTL$", '$', not_yet},
    {"JULIAN", '%', not_yet},
    {"LEFT$", '$', fnc_left},
    {"LEN", '%', fnc_len},
    {"LOC", '%', not_yet},
    {"LOF", '#', not_yet},
    {"LOG", '#', fnc_log},
    {"MCI$", '$', fnc_mci, true},
    {"MEMORY", '%', fnc_memory, true},
    {"MID$", '$', fnc_mid},
    {"MKD$", '$', fnc_mkd},
    {"MKI$", '$', fnc_mki},
    {"MKS$", '$', fnc_mks},
    {"OCT$", '$', fnc_oct},
    {"PING", '%', not_yet, true},
    {"PIXEL", '!', not_yet},
    {"PORTIP$", '$', not_yet},
    {"POS", '%', fnc_pos},
    {"PROCESS", '!', fnc_process},
    {"PSTAT$", '$', not_yet},
    {"RECINDEX", '%', not_yet},
    {"RIGHT$", '$', fnc_right},
    {"RND", '#', fnc_rnd},
    {"RTRIM$", '$', fnc_rtrim},
    {"SENSE", '!', fnc_sense},
    {"SGET", '%', not_yet},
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
    {"TDIFF", '%', not_yet},
    {"TIME$", '$', not_yet},
    {"TIMER", '!', fnc_timer},
    {"TIMESTR$", '$', not_yet},
    {"TOSTRING$", '$', fnc_tostring},
    {"VAL", '%', fnc_val},
    {"VARGET$", '$', not_yet, true},
    {"VMDSENSE", '!', not_yet},
    {"VMDZONE", '!', not_yet},
};
static_assert(std::size(table) == 77);

} // namespace

std::span<const bas_function> bas_function_table() {
    return table;
}
