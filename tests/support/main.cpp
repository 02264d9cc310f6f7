// Every test program's entry: the tests run in a thread of the kernel, with a clock that stands
// still until a test moves it (kernel::advance). KARTO_REAL_CLOCK=1 lets it run by itself.
//
// It passes 2^32 ms after 1.3 seconds, as units do that run for weeks; KARTO_UPTIME_MS=0 starts it
// with 0.
#include "platform/kernel/kernel.h"

#include <cstdlib>
#include <filesystem>
#include <string>

#include <gtest/gtest.h>

int main(int argc, char **argv) {
    testing::InitGoogleTest(&argc, argv);
    setenv("KARTO_UPTIME_MS", "4294966000", 0);
    kernel::start(std::getenv("KARTO_REAL_CLOCK") == nullptr);
    kernel::thread_adopt("test", 21);
    // Debian's users lack the folder of the disk tools.
    const char *const path = std::getenv("PATH");
    setenv("PATH", (std::string(path != nullptr ? path : "/usr/bin") + ":/usr/sbin").c_str(), 1);
    // Whatever the tests make lies in this folder and goes with it.
    std::string folder = (std::filesystem::temp_directory_path() / "karto-test-XXXXXX").string();
    if (mkdtemp(folder.data()) != nullptr) setenv("TMPDIR", folder.c_str(), 1);
    const int result = RUN_ALL_TESTS();
    // Threads of the unit never end: leave without destroying what they use, and without waiting
    // for the streams from which they read.
    std::fflush(stdout);
    std::error_code ignored;
    std::filesystem::remove_all(folder, ignored);
    std::_Exit(result);
}
