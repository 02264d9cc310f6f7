#include "cameras/resolution/resolution.h"

#include "board/hwconfig/hwconfig.h"
#include "sysvars/registry/sysvars.h"

#include <tuple>

#include <gtest/gtest.h>

namespace {

std::tuple<int, int, int> size_of(int code) {
    int width = 0;
    int height = 0;
    const int result = compress_res_size(code, &width, &height);
    return {result, width, height};
}

class Resolution : public testing::Test {
  protected:
    static void SetUpTestSuite() { compress_res_init(); }
    void TearDown() override {
        hw_config = {};
        set_sysvar("use_fixed_res_options", "0");
        set_sysvar("sys_hres", "704,704");
        set_sysvar("sys_vres", "512,480");
    }
};

TEST_F(Resolution, SizesFollowTheFullPicture) {
    EXPECT_EQ(size_of(RES_4CIF), std::tuple(0, 704, 512));
    EXPECT_EQ(size_of(RES_QCIF), std::tuple(3, 176, 128));
    EXPECT_EQ(size_of(RES_MOTION), std::tuple(20, 80, 64));
    EXPECT_EQ(size_of(RES_NONE), std::tuple(17, -1, -1));
    EXPECT_EQ(size_of(RES_CODES), std::tuple(21, -1, -1));
    hw_config.ntsc = true;
    set_sysvar("sys_hres[1]", "636");
    EXPECT_EQ(size_of(RES_CIF), std::tuple(2, 312, 240));
    for (const char *const senseless : {"1920", "0"}) {
        set_sysvar("sys_hres[1]", senseless);
        EXPECT_EQ(size_of(RES_2CIF), std::tuple(1, 704, 256));
    }
    hw_config.ntsc = false;
    set_sysvar("sys_vres[0]", "0");
    EXPECT_EQ(size_of(RES_4CIF), std::tuple(0, 704, 512));
}

TEST_F(Resolution, FindsTheCodeThatSuitsASize) {
    constexpr struct {
        int width, height;
        bool interlaced;
        int code;
    } cases[] = {
        {1920, 1080, false, 16}, {1920, 1072, false, 16}, {720, 576, false, 0},
        {352, 288, false, 2},    {176, 144, false, 3},    {512, 288, false, 13},
        {512, 288, true, 2},     {640, 480, false, 4},    {640, 480, true, 0},
        {704, 240, false, 1},    {100, 75, false, 8},     {2560, 1440, false, 16},
        {2000, 1000, false, 19}, {1500, 1100, false, 6},  {1278, 718, false, 15},
    };
    for (const auto &[width, height, interlaced, code] : cases)
        EXPECT_EQ(compress_res_from_size(width, height, interlaced), code)
            << width << "x" << height;
}

TEST_F(Resolution, OtherUnitsUnderstandTheCodes) {
    for (int code = -1; code < 40; ++code)
        EXPECT_EQ(compress_res_code_swap(compress_res_code_swap(code)), code);
    EXPECT_EQ(compress_res_class(RES_HD_1080), 2);
    EXPECT_EQ(compress_res_class(32), 0);
    EXPECT_TRUE(compress_res_accepted(25));
    EXPECT_FALSE(compress_res_accepted(23));
}

TEST_F(Resolution, TheUserChoosesAmongFixedSizes) {
    set_sysvar("current_sys_res[0]", "3");
    EXPECT_EQ(sys_vres(false), 512U) << "sizes are free";
    set_sysvar("use_fixed_res_options", "1");
    set_sysvar("current_sys_res[0]", "2");
    EXPECT_EQ(size_of(RES_4CIF), std::tuple(0, 640, 576));
    set_sysvar("current_sys_res[1]", "2"); // one more than there are
    EXPECT_EQ(sys_hres(true), 704U);
    char text[20];
    find_sysvar_value("current_sys_res[1]", text, sizeof text, false);
    EXPECT_STREQ(text, "1");
    set_sysvar("sys_hres", "704,640"); // as a start loads them
    set_sysvar("sys_vres", "576,480");
    for (const auto &[name, wanted] :
         {std::pair("current_sys_res[0]", "3"), {"current_sys_res[1]", "0"}}) {
        find_sysvar_value(name, text, sizeof text, false);
        EXPECT_STREQ(text, wanted);
    }
    find_sysvar_value("pal_name[3]", text, sizeof text, false);
    EXPECT_STREQ(text, "704 x 576");
}

} // namespace
