#include "board/dspload/dspload.h"

#include "board/rpc/rpc.h"
#include "runtime/logger/logger.h"
#include "tests/support/coprocessor.h"

#include <string>

#include <gtest/gtest.h>

namespace {

std::string logged(log_reader *reader) {
    kernel::settle();
    std::string text;
    char part[512];
    for (int length; (length = logger_try_read(reader, part, sizeof part)) > 0;)
        text.append(part, length);
    return text;
}

} // namespace

TEST(Dspload, OnlyFirmwareOfOurVersionStarts) {
    ASSERT_EQ(log_init("/tool/nil"), 0);
    log_enable_output(1);
    log_reader *const reader = logger_attach(LOG_ERROR | LOG_DEBUG);
    EXPECT_EQ(dsp_started(), 0);
    EXPECT_EQ(start_coprocessor(0x10002), -1);
    EXPECT_NE(logged(reader).find("Bad DSP API version (0x10002)"), std::string::npos);

    EXPECT_EQ(start_coprocessor(), 0);
    EXPECT_EQ(dsp_started(), 1);
    EXPECT_EQ(dsp_interface_version(), 0x10003u);
    kernel::advance(5 * 60'000 + 1000);
    const std::string text = logged(reader);
    EXPECT_NE(text.find("DSP: firmware started"), std::string::npos);
    EXPECT_NE(text.find("ZR_TOOLS: DSP heap used 0MB/62MB"), std::string::npos);
    logger_detach(reader);
}
