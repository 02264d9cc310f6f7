// For tests of parts of BASIC without its interpreter: nobody else wants its lock, and what a
// program prints is dropped.
#pragma once

#include "basic/console/console.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/statements.h"

#if !__has_include("basic/processes/processes.h")
__attribute__((weak)) bas_pause::bas_pause() {}
__attribute__((weak)) bas_pause::~bas_pause() {}
__attribute__((weak)) std::FILE *bas_output() {
    static std::FILE *const nowhere = std::fopen("/dev/null", "w");
    return nowhere;
}
__attribute__((weak)) int bas_integer_argument(bas_statement_run &run) {
    return bas_integer(bas_exp(run.text, run.position));
}
__attribute__((weak)) bool bas_has_more(const bas_statement_run &run) {
    std::size_t position = run.position;
    skip_blanks(run.text, position);
    return !bas_ends_statement(bas_at(run.text, position));
}
__attribute__((weak)) bool bas_comma(bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    return bas_at(run.text, run.position) == ',' && ++run.position != 0;
}
__attribute__((weak)) void bas_comma_or_fail(bas_statement_run &run) {
    bas_comma(run);
}
__attribute__((weak)) void bas_console_ask(bas_process &,
                                           std::function<void(std::string_view line)> take) {
    take("1,2");
}
#endif
