// A machine of its own for a test: a fresh home folder with the default machine, or with one that
// the test describes. The folder goes with the object.
#pragma once

#include "platform/machine/machine.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

class test_home {
  public:
    explicit test_home(const std::string &machine_file = "") {
        path_ = (std::filesystem::temp_directory_path() / "karto-XXXXXX").string();
        if (mkdtemp(path_.data()) == nullptr) std::abort();
        if (!machine_file.empty()) std::ofstream(path_ + "/machine.ini") << machine_file;
        if (!reopen()) std::abort();
    }
    ~test_home() { std::filesystem::remove_all(path_); }
    test_home(const test_home &) = delete;
    test_home &operator=(const test_home &) = delete;

    // The unit starts again on the same machine.
    bool reopen() { return machine::open({path_, "", 0}); }
    const std::string &path() const { return path_; }

  private:
    std::string path_;
};
