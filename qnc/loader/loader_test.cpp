#include "qnc/loader/internal.h"
#include "qnc/loader/loader.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/testing/memfs.h"
#include "qnc/errors/errors.h"
#include "qnc/source/source.h"
#include "runtime/bytes/bytes.h"
#include "runtime/commands/commands.h"
#include "runtime/threads/threads.h"
#include "runtime/times/times.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/in_task.h"
#include "tests/support/printed.h"

#include <algorithm>
#include <cstring>

#include <gtest/gtest.h>

namespace {

void put(const std::string &path, const std::string &text, std::uint32_t time = 0) {
    memfs::the_volume().nodes[path] = std::make_shared<memfs::node>(memfs::node{text, false, time});
}
void put_printing(const std::string &path, const std::string &text, std::uint32_t time = 0) {
    put(path, "main() { printf(\"" + text + "\"); return 0; }\n", time);
}

class Loader : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        std::strcpy(eeprom_boot.appdrive, "hdd0");
        std::strcpy(eeprom_boot.webdrive, "nvd0");
        memfs::mount("/hdd0");
        qnc_startup_init();
    }
    void SetUp() override {
        memfs::the_volume().nodes.clear();
        memfs::the_volume().nodes["/qnc"] = std::make_shared<memfs::node>(memfs::node{"", true, 0});
    }

    // What the console shows.
    static std::string typed(const std::string &line) {
        return printed([&](std::FILE *output) {
            in_task([&] {
                OS_THREAD_STDOUT_SET(output);
                tn_cmd_run_line(line.c_str());
            });
        });
    }
};

TEST_F(Loader, RunsScriptsOfTheConsole) {
    put_printing("/hello.c", "Hello\\n");
    put("/words.c", "main(int argc, char **argv) {\n"
                    "    int i;\n"
                    "    for (i = 0; i < argc; ++i) printf(\"%s.\", argv[i]);\n"
                    "    return 0;\n}\n");
    put("/wrong.c", "main() {\n    int i;\n    i = 1\n    return i;\n}\n");
    put("/cut.c", "main() {\n}");
    put("/asks.c", "\n#include \"asked.h\"\nmain() { return 0; }\n");
    put("/asked.h", "\n\n$\n");
    const std::string longest(1000, 'x');
    const std::pair<std::string, std::string> cases[] = {
        {"QNC /hdd0/hello.c", "Hello\r\n"}, // as terminals want it
        {"qnc hello", "Hello\r\n"},
        {"QNC words.c a " + longest + " b c", "a." + longest + ".b."},
        {"QNC words", ""},
        {"QNC wrong.c", "missing ';' /hdd0/wrong.c Line 4: \r\n"},
        {"QNC cut.c", "Press Enter behind the last line: line too long /hdd0/cut.c Line 2: \r\n"},
        {"QNC asks.c", "lexical error /hdd0/asked.h Line 3: \r\n"},
        {"QNC", "Insufficient parameters\r\n"},
        {"QNC none", "Failed to run none \r\n"},
        {"QNCEXEC none", "Failed to run none as a background task\r\n"},
        {"QNCEXEC hello", ""},
    };
    for (const auto &[line, shown] : cases) EXPECT_EQ(typed(line), shown) << line;
}

// As docs/formats/scripts.md has it.
std::string image_of(const std::string &source) {
    qnc_program program;
    qnc_scan_script(program, "a.c", source);
    std::string image;
    const auto put_word = [&](std::uint32_t value) {
        image.resize(image.size() + 4);
        bytes::store_le32(&image[image.size() - 4], value);
    };
    const auto put_record =
        [&](std::initializer_list<std::pair<std::size_t, std::uint32_t>> words) {
            const std::size_t begin = image.size();
            image.resize(begin + 84);
            for (const auto &[offset, value] : words)
                bytes::store_le32(&image[begin + offset], value);
        };
    put_word(static_cast<std::uint32_t>(program.code.size()));
    image.append(program.code.begin(), program.code.end());
    put_word(0);
    put_word(static_cast<std::uint32_t>(program.functions.size() * 84));
    for (const qnc_function &each : program.functions)
        put_record({{0, each.symbol}, {8, each.is_main}, {12, each.code}});
    put_word(static_cast<std::uint32_t>(program.labels.size() * 84));
    for (const qnc_label &each : program.labels)
        put_record({{0, each.symbol}, {8, 8}, {48, each.code}, {68, each.function}});
    put_word(program.names.size());
    for (std::uint32_t i = program.names.size(); i > 0; --i) {
        put_word(i);
        image += program.names.name(i) + '\0';
    }
    return image;
}

TEST_F(Loader, ChoosesBetweenSourceAndImage) {
    const std::string image =
        image_of("main() {\ngoto end;\nprintf(\"not \");\nend: printf(\"image\");\nreturn 0;\n}\n");
    const struct {
        std::uint32_t source, image;
        const char *shown;
    } cases[] = {{5, 5, "source"}, {5, 6, "image"}, {6, 5, "source"}};
    int number = 0;
    for (const auto &each : cases) {
        const std::string name = "/both" + std::to_string(++number);
        put_printing(name + ".c", "source", each.source);
        put(name + ".t", image, each.image);
        EXPECT_EQ(typed("QNC " + name), each.shown);
    }
    put("/qnc/folder.t.c", "");
    put_printing("/a.b.c", "c");
    EXPECT_EQ(typed("QNC a.b.c"), "c") << "the last dot counts";
}

TEST_F(Loader, RefusesDamagedImages) {
    const std::string good = image_of("main() { return 0; }\n");
    std::string enciphered = good;
    bytes::store_le32(enciphered.data(), 0xff000001);
    for (std::size_t length = 0; length < good.size(); ++length) {
        qnc_program program;
        program.files = {"a.t"};
        EXPECT_THROW(qnc::read_image(program, good.substr(0, length)), qnc_fault) << length;
    }
    put("/cut.t", good.substr(0, 30));
    put("/secret.t", enciphered);
    EXPECT_EQ(typed("QNC cut.t"), "file error /hdd0/cut.t Line 0: \r\n");
    EXPECT_EQ(typed("QNC secret.t"), "file error /hdd0/secret.t Line 0: \r\n");
}

TEST_F(Loader, KeepsTheFourScriptsThatRanLast) {
    for (const char *each : {"/a", "/b", "/c", "/d", "/e"})
        put_printing(std::string(each) + ".c", "old");
    for (const char *each : {"a", "b", "c", "d", "a", "e"}) typed(std::string("QNC ") + each);
    for (const char *each : {"/a", "/b", "/c", "/d", "/e"})
        put_printing(std::string(each) + ".c", "new");
    for (const char *each : {"a", "c", "d", "e"})
        EXPECT_EQ(typed(std::string("QNC ") + each), "old");
    EXPECT_EQ(typed("QNC b"), "new") << "its place was needed";
    qnc_file_arrived("/hdd0", "words.txt");
    EXPECT_EQ(typed("QNC e"), "old");
    qnc_file_arrived("/hdd0", "e.c");
    EXPECT_EQ(typed("QNC e"), "new");
    EXPECT_EQ(typed("QNC d.c"), "new") << "with the extension the file is read";
    EXPECT_EQ(typed("QNC d"), "new");
    put_printing("/next.c", "brought by a script");
    put("/bring.c",
        "main() { file_copy(\"/hdd0/next.c\", \"/hdd0/e.c\", 0);\n"
        "remove(\"/hdd0/c.c\"); rename(\"/hdd0/next.c\", \"/hdd0/c.c\"); return 0; }\n");
    typed("QNC c");
    typed("QNC bring.c");
    EXPECT_EQ(typed("QNC e") + typed("QNC c"), "brought by a scriptbrought by a script");
    for (const char *way :
         {R"(int f = fopen("/hdd0/c.c", "w"); fputs(text, f); fclose(f);)",
          R"(int f = open("/hdd0/c.c", 74, 0); write(f, text, strlen(text)); close(f);)"}) {
        put_printing("/c.c", "old");
        qnc_file_arrived("", "c.c");
        EXPECT_EQ(typed("QNC c"), "old");
        put("/write.c", R"(char text[] = "main() { printf(\"new\"); return 0; }\n"; main() { )" +
                            std::string(way) + " return 0; }\n");
        typed("QNC write.c");
        EXPECT_EQ(typed("QNC c"), "new") << way;
    }
    put_printing("/d.c", "mended elsewhere");
    fs_umount("/HDD0");
    ASSERT_EQ(fs_mount("", "/HDD0", "MEM_FS"), 0);
    EXPECT_EQ(typed("QNC d"), "mended elsewhere");

    std::string large = "main() { printf(\"large\"); return 0; }\nint numbers[] = {0";
    for (int i = 0; i < 0x4000; ++i) large += ",1";
    put("/large.c", large + "};\n");
    EXPECT_EQ(typed("QNC large"), "large");
    put_printing("/large.c", "small");
    EXPECT_EQ(typed("QNC large"), "small");
}

int runs_of(const char *name) {
    return memfs::the_volume().nodes.contains(name)
               ? static_cast<int>(memfs::the_volume().nodes[name]->data.size())
               : 0;
}

// Adds a byte to a file whenever it runs.
std::string counting(const std::string &file) {
    return "main() { FILE *f; f = fopen(\"/hdd0" + file +
           "\", \"a\"); fputc('x', f); fclose(f); return 0; }\n";
}

TEST_F(Loader, TheSettingCscriptRunsItsScript) {
    put("/qnc/count.c", "#include <stdio.h>\n" + counting("/count"));
    put("/outside.c", "#include <stdio.h>\n" + counting("/outside"));
    const auto set = [](const char *name) {
        set_sysvar_changed("cscript", name);
        kernel::settle();
    };
    set("count.c"); // a stored setting
    set_sysvar_changed("script_disable", "1");
    EXPECT_FALSE(qnc_is_enabled());
    qnc_start();
    kernel::settle();
    EXPECT_EQ(runs_of("/count"), 0);
    set_sysvar_changed("script_disable", "0");
    for (const char *name : {"", "count.c", "count.c", "../outside.c", "", "count.c"}) set(name);
    EXPECT_EQ(runs_of("/count"), 2);
    EXPECT_EQ(runs_of("/outside"), 0);
}

// They take neither all places nor the unit's memory.
TEST_F(Loader, AScriptThatStartsItselfLeavesPlacesForOthers) {
    put("/qnc/bomb.c", "main() {\n"
                       "    exec(\"/hdd0/qnc/bomb.c\", 0, 0, 4096);\n"
                       "    exec(\"/hdd0/qnc/bomb.c\", 0, 0, 4096);\n"
                       "    sleep(1000);\n"
                       "    return 0;\n}\n");
    put("/qnc/count.c", "#include <stdio.h>\n" + counting("/count"));
    ASSERT_EQ(qnc_exec_file("/hdd0/qnc/bomb.c", {}, 4096), 0);
    kernel::settle();
    const auto scripts = std::ranges::count_if(
        kernel::thread_list(), [](const auto &each) { return each.name == "QNC:bomb"; });
    EXPECT_EQ(scripts, 32);
    EXPECT_EQ(qnc_exec_file("/hdd0/qnc/count.c", {}, 4096), 0);
    kernel::settle();
    EXPECT_EQ(runs_of("/count"), 1);
}

// A zone's contact goes on closing while its script waits for a server that is away.
TEST_F(Loader, AScriptThatHangsLeavesPlacesForThoseOfOtherAlarms) {
    put("/qnc/upload.c", "main() {\n    sleep(1000);\n    return 0;\n}\n");
    put("/qnc/gate.c", "#include <stdio.h>\n" + counting("/gate"));
    for (int n = 0; n < 100; ++n)
        static_cast<void>(qnc_exec_file("/hdd0/qnc/upload.c", {"1"}, 4096));
    kernel::settle();
    const auto scripts = std::ranges::count_if(
        kernel::thread_list(), [](const auto &each) { return each.name.starts_with("QNC:"); });
    EXPECT_EQ(scripts, 64);
    EXPECT_EQ(qnc_exec_file("/hdd0/qnc/upload.c", {"2"}, 4096), 0); // another zone's
    EXPECT_EQ(qnc_exec_file("/hdd0/qnc/gate.c", {"3"}, 4096), 0);
    kernel::settle();
    EXPECT_EQ(runs_of("/gate"), 1);
}

} // namespace
