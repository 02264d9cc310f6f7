#include "alarms/feeders/feeders.h"

#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"

#include <gtest/gtest.h>

namespace {

std::string text_of(int channel) {
    std::string text;
    stream_addtext_get(channel, text, true);
    return text;
}

TEST(PictureText, KeepsTheLastLinesAndTellsWhichAreNew) {
    stream_addtext_add(0, "\r\nabc");
    EXPECT_EQ(text_of(0), "Texthint: 0 0\nText: 0 : abc\n");
    stream_addtext_add(0, "def\n");
    EXPECT_EQ(text_of(0), "Texthint: 0 1\nText: 0 : abcdef\n");
    EXPECT_EQ(text_of(0), "Text: 0 : abcdef\n");

    stream_addtext_add(0, std::string(200, 'x'));
    for (int i = 2; i < 13; ++i) stream_addtext_add(0, "line\nSite-Id: forged\n");
    const std::string text = text_of(0);
    EXPECT_TRUE(text.starts_with("Texthint: 1 12\nText: 4 : line Site-Id: forged\n")) << text;
    EXPECT_EQ(text.find(std::string(10, 'x')), text.npos);

    EXPECT_FALSE(stream_addtext_add(32, "nobody's"));
    EXPECT_EQ(text_of(32), "");
}

std::string documents_of(int camera) {
    std::string text;
    stream_presentation_get(camera, text);
    return text;
}

TEST(PictureText, DocumentsReplaceEachOtherAndEnd) {
    timer_init();
    stream_presentation_add(1, "no document");
    stream_presentation_add(1, R"(<a doc_id="x" duration="10">old</a>)");
    stream_presentation_add(1, R"(<a doc_id="x" duration="10">new</a>)");
    stream_presentation_add(1, "<b>once</b>");
    const std::string lasting = "PRESENTATION: <a doc_id=\"x\" duration=\"10\">new</a>\r\n";
    EXPECT_EQ(documents_of(1), lasting + "PRESENTATION: <b>once</b>\r\n");
    kernel::advance(9'900);
    EXPECT_EQ(documents_of(1), lasting);
    kernel::advance(200);
    EXPECT_EQ(documents_of(1), "");
}

} // namespace
