// A monitor for the tests of this folder. connections_test.cpp plays its decoder, which notes what
// it is asked for.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

class Monitors : public testing::Test {
  protected:
    static void SetUpTestSuite();
    void TearDown() override;

    static void connect(int segment, const std::string &source);
    // "live 2: camera 3", in their order, since the last call.
    static std::vector<std::string> changes(int milliseconds = 500);
};
