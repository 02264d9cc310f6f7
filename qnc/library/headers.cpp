/*
 * Keeps the text of the headers that scripts can include inside the program, so that no drive is
 * needed for them. A lookup by exact name gives the text, which is script source and not C++ for
 * this program. The structs in it describe records that builtins fill by fixed offsets, so both
 * sides have to change together.
 */
#include "qnc/library/headers.h"

#include <algorithm>
#include <iterator>

namespace {

struct header {
    std::string_view name;
    const char *text;
};

// Most texts guard themselves, so including one twice defines nothing again. NULL has a guard of
// its own because several headers define it and a script may include them in any order. "ctype.h"
// defines nothing but must be listed, or its name would be unknown.
constexpr header headers[] = {
    {"stdio.h", R"(#ifndef _STDIO_H
#define _STDIO_H
#define FILE void
#define stdin 0
#define stdout 1
#define stderr 2
#ifndef NULL
#define NULL 0
#endif
#define EOF (-1)
#define BUFSIZ 1024
#define SEEK_SET 0
#define SEEK_CUR 1
#define SEEK_END 2
#define _IOFBF 0
#define _IOLBF 1
#define _IONBF 2
#endif
)"},
    {"stdlib.h", R"(#ifndef _STDLIB_H
#define _STDLIB_H
#ifndef NULL
#define NULL 0
#endif
#define RAND_MAX 0x7fffffff
#define EXIT_SUCCESS 0
#define EXIT_FAILURE 1
#endif
)"},
    {"string.h", R"(#ifndef _STRING_H
#define _STRING_H
#ifndef NULL
#define NULL 0
#endif
#endif
)"},
    {"ctype.h", "\n"},
    {"math.h", R"(#ifndef _MATH_H
#define _MATH_H
#define M_PI 3.14159265358979323846
#endif
)"},
    {"time.h", R"(#ifndef _TIME_H
#define _TIME_H
#define time_t long
struct tm {
int tm_sec;
int tm_min;
int tm_hour;
int tm_mday;
int tm_mon;
int tm_year;
int tm_wday;
int tm_yday;
int tm_isdst;
};
#endif
)"},
    {"setjmp.h", R"(#ifndef _SETJMP_H
#define _SETJMP_H
typedef int jmp_buf[37];
#endif
)"},
    {"fcntl.h", R"(#ifndef _FCNTL_H
#define _FCNTL_H
#define O_RDONLY 1
#define O_WRONLY 2
#define O_RDWR 3
#define O_CREAT 0x08
#define O_EXCL 0x10
#define O_NOCTTY 0x20
#define O_TRUNC 0x40
#define O_APPEND 0x80
#define O_NONBLOCK 0x200
struct stat {
int st_mode;
int st_ino;
int st_dev;
int st_nlink;
int st_uid;
int st_gid;
int st_size;
int st_atime;
int st_mtime;
int st_ctime;
};
#endif
)"},
    {"unit.h", R"(#ifndef _UNIT_H
#define _UNIT_H
struct ffblk {
char ff_name[64];
int ff_attrib;
int ff_fsize;
int ff_time;
int ff_search;
};
#define FA_RDONLY 1
#define FA_HIDDEN 2
#define FA_SYSTEM 4
#define FA_DIREC 0x10
struct drive_space {
double size;
double free;
};
struct modbus_mapping {
int nb_coil_status;
int nb_input_status;
int nb_holding_registers;
int nb_input_registers;
char *tab_coil_status;
char *tab_input_status;
unsigned short *tab_holding_registers;
unsigned short *tab_input_registers;
};
#define FOREVER (-1)
#define NO_WAIT 0
#endif
)"},
};

} // namespace

const char *qnc_header(std::string_view name) {
    // The names are compared in full, case included. The text found is a literal and lives as long
    // as the program, so callers needn't copy or free it.
    const auto *const found = std::ranges::find(headers, name, &header::name);
    return found != std::end(headers) ? found->text : nullptr;
}
