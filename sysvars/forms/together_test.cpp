// Setters, readers, followers of changes and the form writer at once.
#include "sysvars/forms/files.h"
#include "sysvars/notify/notify.h"
#include "sysvars/registry/internal.h"

#include <atomic>
#include <string>

#include <gtest/gtest.h>

namespace {

std::atomic<bool> running{true};
std::atomic<int> torn{0};

// "eight[0]=3,3,3,3,3,3,3,3"
bool are_equal(std::string_view line) {
    std::string_view values = line.substr(line.find('=') + 1);
    const std::string_view first = values.substr(0, values.find(','));
    int count = 0;
    for (; values.starts_with(first); ++count) {
        values.remove_prefix(first.size());
        if (!values.starts_with(',')) break;
        values.remove_prefix(1);
    }
    return count == 7 && (values.empty() || values.front() == '\r');
}

void set_together(void *) {
    for (int i = 0; running; ++i) {
        std::string text = std::to_string(i);
        for (int j = 0; j < 3; ++j) text += "," + text;
        set_sysvar_changed("eight", text.c_str());
        set_sysvar_changed("eight_text", text.c_str());
    }
}

void read_together(void *) {
    char text[200];
    while (running) {
        sv_full_value("eight", text, sizeof text, true, false, false);
        if (!are_equal(text)) ++torn;
        sv_full_value("eight_text", text, sizeof text, true, false, false);
        if (!are_equal(text)) ++torn;
        sv_sysvar_value("eight[7]", text, sizeof text);
    }
}

TEST(Together, AnArrayIsNeverSeenHalfSet) {
    sv_create_numeric(SV_SYSTEM, "eight", 8, 0);
    sv_create_string(SV_SYSTEM, "eight_text", 100, 0);
    for (const char *name : {"eight", "eight_text"}) set_sysvar_changed(name, "0,0,0,0,0,0,0,0");
    const int stream =
        sv_notify_attach("follower", nullptr, [](void *, const char *text, std::size_t length) {
            if (!are_equal({text, length})) ++torn;
            return 0;
        });
    std::vector<kernel::thread *> threads;
    for (auto *work : {set_together, set_together, read_together, read_together})
        threads.push_back(kernel::thread_create("worker", work, nullptr, 0, 10));
    std::vector<forms::kept_line> kept;
    for (int i = 0; i < 100; ++i) {
        const std::string text = forms::build_master(0, kept);
        for (const char *name : {"\neight[0]=", "\neight_text="}) {
            const std::size_t begin = text.find(name);
            ASSERT_NE(begin, text.npos);
            if (!are_equal(
                    std::string_view(text).substr(begin, text.find('\n', begin + 1) - begin)))
                ++torn;
        }
    }
    running = false;
    for (kernel::thread *each : threads) kernel::thread_join(each);
    sv_notify_detach(stream);
    EXPECT_EQ(torn, 0);
}

// Two people load whole forms.
TEST(Together, OfTwoFormsOneHoldsAfterwards) {
    constexpr int settings = 200;
    std::array<std::int32_t *, settings> values{};
    static std::array<std::string, 2> texts;
    for (int i = 0; i < settings; ++i) {
        const std::string name = "many_" + std::to_string(i);
        values.at(static_cast<std::size_t>(i)) = sv_create_numeric(SV_SYSTEM, name.c_str(), 1, 0);
        for (int n = 0; n < 2; ++n)
            texts.at(static_cast<std::size_t>(n)) += name + "=" + std::to_string(n) + "\r\n";
    }
    for (int round = 0; round < 50; ++round) {
        std::vector<kernel::thread *> people;
        for (std::string &each : texts)
            people.push_back(kernel::thread_create(
                "person",
                [](void *text) { forms::submit(*static_cast<std::string *>(text), "a form"); },
                &each, 0, 10));
        for (kernel::thread *each : people) kernel::thread_join(each);
        for (const std::int32_t *each : values) ASSERT_EQ(*each, *values[0]) << round;
    }
}

} // namespace
