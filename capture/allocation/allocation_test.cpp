/*
 * Checks make_plan() on short texts, without a board or a file system. read() gives equal
 * capacities to a few codecs, and codecs() shrinks the resulting plan to one character per camera,
 * so that a whole allocation can be compared with a string such as "01201201".
 */
#include "capture/allocation/internal.h"

#include <gtest/gtest.h>

namespace {

using namespace allocation;

// The routing mask covers cameras 1 to 8, so with the default eight cameras no route is ever
// refused.
plan read(const char *text, int cameras = 8, std::size_t codecs = 3, int inputs = 8) {
    return make_plan(text, cameras, {codecs, capacity{inputs, 0b1111'1111}});
}

std::string codecs(const plan &made) {
    std::string list;
    // The comparison by position works only while codec numbers have a single digit.
    for (const int codec : made.codecs) list += codec < 0 ? "-" : std::to_string(codec);
    return list;
}

TEST(Allocation, FollowsTheFileAndDealsOutTheRest) {
    EXPECT_EQ(codecs(read("")), "01201201");
    const plan made =
        read("# how it is wired\r\n[CODEC 2]\r\nusage=object,tripwire\r\ninputs=1-2\r\n"
             "[Codec 1]\nUsage = ANPR\nInputs = 3\n[desc]\ninputs=8\n");
    // Cameras 1 and 2 go to codec 2 and camera 3 to codec 1, which ANPR then fills. Cameras 4 to 8
    // take turns on codecs 0 and 2, giving 0, 2, 0, 2, 0. The "inputs" under [desc] has no effect.
    EXPECT_EQ(codecs(made), "22102020") << "no unnamed camera beside number plates";
    EXPECT_EQ(made.features[0], FEATURE_OBJECT | FEATURE_TRIPWIRE);
    EXPECT_EQ(made.features[2], FEATURE_ANPR);
    EXPECT_EQ(made.by_codec[2], FEATURE_OBJECT | FEATURE_TRIPWIRE);
    EXPECT_EQ(made.last_fault, fault::none);
}

TEST(Allocation, TellsWhatIsWrongAndGoesOn) {
    const struct {
        const char *text;
        const char *codecs;
        fault last;
        const char *report;
    } cases[] = {
        {"[CODEC 5]\nusage=anpr\ninputs=1", "01201201", fault::none, "Invalid codec (5)"},
        {"[CODEC]\nusage=anpr\ninputs=1", "01201201", fault::none,
         "Invalid section name ([CODEC])"},
        {"[CODEC 2]\ninputs=1", "20120120", fault::order, "specify usage before inputs"},
        {"[CODEC 2]\nusage=encoder\ninputs=1,40", "20120120", fault::none,
         "Illegal camera number (40), valid range 1 - 8"},
        {"[CODEC 2]\nusage=anpr\ninputs=1\n[CODEC 0]\nusage=fire\ninputs=1", "20101010",
         fault::feature_mix, "feature mix not enabled (camera 1)"},
        {"[CODEC 0]\nusage=encoder\ninputs=1-4", "00001201", fault::inputs_used,
         "all inputs on logical codec 0 allocated (camera 4)"},
    };
    for (const auto &each : cases) {
        // Three inputs per codec make the last case run out at camera 4. That camera is then the
        // first to be dealt out and lands on codec 0 after all.
        const plan made = read(each.text, 8, 3, 3);
        EXPECT_EQ(codecs(made), each.codecs) << each.text;
        EXPECT_EQ(made.last_fault, each.last) << each.text;
        EXPECT_NE(made.report.find(each.report), std::string::npos) << made.report;
    }
}

TEST(Allocation, MixesOnlyFeaturesThatGoTogether) {
    const auto mask = [](const char *usage) {
        return read((std::string("[CODEC 0]\nusage=") + usage + "\ninputs=1").c_str()).features[0];
    };
    // An exclusive feature wins in either order: it blocks the words after it and replaces those
    // before it.
    EXPECT_EQ(mask("anpr,object"), FEATURE_ANPR);
    EXPECT_EQ(mask("object,anpr"), FEATURE_ANPR);
    EXPECT_EQ(mask("zrk_anpr"), FEATURE_OWN_ANPR);
    // "encoder" adds no bit, and external ANPR isn't exclusive, so 0x08 and 0x02 add up.
    EXPECT_EQ(mask("ext_anpr,encoder,object"), FEATURE_EXTERNAL_ANPR | FEATURE_OBJECT);
}

} // namespace
