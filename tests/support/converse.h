// What a console command answers to an operator who types `keys`. It has to end by itself within 20
// seconds.
#pragma once

#include "tests/support/in_task.h"
#include "tests/support/printed.h"

#include <cstdio>
#include <string>

#include <gtest/gtest.h>

template <typename Command> std::string converse(std::string keys, Command command) {
    return printed([&](std::FILE *output) {
        std::FILE *const input = fmemopen(keys.data(), keys.size(), "r");
        bool is_over = false;
        in_task([&] {
            OS_THREAD_STDIN_SET(input);
            OS_THREAD_STDOUT_SET(output);
            command();
            OS_THREAD_STDIN_SET(nullptr);
            OS_THREAD_STDOUT_SET(nullptr);
            is_over = true;
        });
        for (int waited = 0; !is_over && waited < 200; ++waited) kernel::advance(100);
        EXPECT_TRUE(is_over) << "the command goes on";
        std::fclose(input);
    });
}
