#include "cmd/autotest/autotest.h"

#include "tests/support/printed.h"

#include <gtest/gtest.h>

namespace {

int well() {
    return 0;
}
int badly() {
    return 1;
}

TEST(Autotest, RunsEveryUnitAndNamesWhatFailed) {
    EXPECT_EQ(printed(autotest_run_all), "AUTOTEST: Module not initialised\n");
    autotest_unit *const broken = autotest_add_unit("broken", badly, well);
    EXPECT_EQ(autotest_add_function(broken, "never", [] { ADD_FAILURE(); }), 0);
    autotest_unit *const gps = autotest_add_unit("gps", well, well);
    autotest_add_function(gps, "sentence", [] {
        autotest_fail("no fix");
        autotest_fail("no time");
    });
    autotest_add_function(gps, "port", [] {});
    autotest_fail("nobody runs"); // counts for nobody
    for (int run = 0; run < 2; ++run) {
        const std::string report = printed(autotest_run_all);
        const std::string summary = "AUTOTEST: Unit broken 1 tests failed\n"
                                    "AUTOTEST: Unit gps 2 tests failed\n"
                                    "AUTOTEST: Unit gps test sentence failed\n";
        EXPECT_TRUE(report.ends_with(summary)) << report;
    }
}

} // namespace
