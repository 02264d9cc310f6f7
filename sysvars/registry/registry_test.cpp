/*
 * Checks the registry from outside: variables are created over static storage, set from text or
 * binary data, and read back as text, by callback or straight from the storage. Registrations last
 * for the whole process and are shared by the tests, so each test uses names of its own. The table
 * of set cases is the exception: its cases work on one common set of variables and build on each
 * other's results. Callback tests record what the owner was told, and the last test watches the
 * event flag that asks for a save.
 */
#include "sysvars/registry/internal.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/printed.h"

#include <cstring>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

// A failed read gives "?", so a test can tell an unknown name from a variable whose text happens
// to be "undefined".
std::string value(const std::string &name, bool masked = false) {
    char text[256];
    return find_sysvar_value(name.c_str(), text, sizeof text, masked) == 0 ? text : "?";
}

// Reads with the name in front and secrets masked. Returning c_str() ends the result at the first
// zero, so the unused rest of the buffer doesn't take part in comparisons.
std::string full_value(const char *name, std::size_t size = 256) {
    std::string text(size, '\0');
    sv_full_value(name, text.data(), size, true, false, true);
    return text.c_str();
}

TEST(Registry, FindsEveryNameWhateverItsCase) {
    static std::int32_t numbers[3000];
    for (int i = 0; i < 3000; ++i) {
        const std::string name = "Reg_Number_" + std::to_string(i);
        numbers[i] = i;
        ASSERT_NE(sv_create_sysvar(name.c_str(), SV_SIGNED, &numbers[i], 4, 1, nullptr, nullptr),
                  nullptr);
    }
    // Registered as "Reg_Number_5", asked for as "rEG_nUMBER_5": the lookup has to ignore case in
    // both directions.
    for (int i = 0; i < 3000; ++i)
        ASSERT_EQ(value("rEG_nUMBER_" + std::to_string(i)), std::to_string(i));
    EXPECT_EQ(value("reg_number_3000"), "?");

    static std::int32_t other = -1;
    // This differs from "Reg_Number_7" in case alone, so it is a duplicate: an entry comes back,
    // but a lookup must still give 7 and not the -1 stored here.
    EXPECT_NE(sv_create_sysvar("REG_NUMBER_7", SV_SIGNED, &other, 4, 1, nullptr, nullptr), nullptr);
    EXPECT_EQ(value("reg_number_7"), "7") << "the first one keeps the name";
}

TEST(Registry, TellsTheNameAsItWasRegistered) {
    static std::int32_t numbers[3] = {7, 8, 9};
    sv_create_sysvar("Told_Each", SV_SIGNED | SV_INDEXED, numbers, 4, 3, nullptr, nullptr);
    sv_create_sysvar("Told_One", SV_SIGNED, numbers, 4, 1, nullptr, nullptr);
    char text[8];
    std::string name;
    // The caller's spelling is replaced by the registered one. The index is added for the array,
    // while the plain variable below gets its bare name.
    EXPECT_EQ(find_sysvar_value("TOLD_EACH[2]", text, sizeof text, false, &name), 0);
    EXPECT_EQ(name + " " + text, "Told_Each[2] 9");
    EXPECT_EQ(find_sysvar_value("told_one", text, sizeof text, false, &name), 0);
    EXPECT_EQ(name, "Told_One");
}

TEST(Registry, LongNamesAreCutAndStillFound) {
    static std::int32_t number = 5;
    const char *name = "a_name_of_more_than_thirty_characters";
    sysvar_entry *variable = sv_create_sysvar(name, SV_SIGNED, &number, 4, 1, nullptr, nullptr);
    ASSERT_NE(variable, nullptr);
    // The name field has 30 bytes, so 29 characters and the terminator fit. The uncut name must
    // still lead to this entry, as callers don't know about the cut.
    EXPECT_STREQ(variable->name, "a_name_of_more_than_thirty_ch");
    EXPECT_EQ(value(name), "5");
}

TEST(Registry, RefusesWhatHasNoStorage) {
    static std::int32_t number;
    EXPECT_EQ(sv_create_sysvar("no_size", SV_SIGNED, &number, 0, 1, nullptr, nullptr), nullptr);
    EXPECT_EQ(sv_create_sysvar("no_count", SV_SIGNED, &number, 4, 0, nullptr, nullptr), nullptr);
    // The storage would be provided here, so the refusal comes from the group, which doesn't
    // exist; in the next line it comes from the missing name.
    EXPECT_EQ(sv_create_numeric(9999, "no_group", 1, 0), nullptr);
    EXPECT_EQ(sv_create_string(SV_TEXT, nullptr, 10, 0), nullptr);
    EXPECT_EQ(value("no_size"), "?");
}

TEST(Registry, GroupsAreFoundByAnyPartOfTheirName) {
    EXPECT_EQ(find_sysvar_group("TELE"), SV_TELEM);
    EXPECT_EQ(create_sysvar_group("SV_ALARMS"), SV_ALARMS);
    // The first group created beyond the built-in ones gets the index SV_BUILT_IN_GROUPS, so no
    // test that runs earlier in the same process may create a group.
    EXPECT_EQ(create_sysvar_group("SV_SCRIPT"), SV_BUILT_IN_GROUPS);
    sv_create_numeric(SV_BUILT_IN_GROUPS, "script_b", 1, 0);
    sv_create_numeric(SV_BUILT_IN_GROUPS, "Script_A", 1, 0);
    const std::vector<sysvar_entry *> members = build_group_svar_list(SV_BUILT_IN_GROUPS);
    ASSERT_EQ(members.size(), 2U);
    // It was created second and is listed first, so the list doesn't follow the order of
    // registration.
    EXPECT_STREQ(members[0]->name, "Script_A");
}

// ---------------------------------------------------------------- every type's text

struct all_types {
    std::int32_t number = -5;
    std::uint32_t word[3] = {1, 2, 4000000000};
    std::int16_t half = 0;
    char letter[4] = {'a', 0, 'c', 'd'};
    std::uint8_t byte = 7;
    char text[8] = "";
    std::uint8_t address[4] = {192, 168, 0, 1};
    std::uint8_t addresses[2][4] = {{10, 0, 0, 1}, {10, 0, 0, 2}};
    std::uint8_t hex[2][4] = {};
};

// Registered by address and not taken out again, so it has to outlive the tests that use it.
all_types storage;

void create_all_types() {
    // Each parameterized case calls this. A second registration would only make duplicates that no
    // lookup finds, so the table goes in once.
    static bool done = false;
    if (done) return;
    done = true;
    static const sv_definition table[] = {
        {"t_number", SV_SIGNED, &storage.number, 4},
        {"t_word", SV_UNSIGNED | SV_INDEXED, storage.word, 4, 3},
        {"t_half", SV_SHORT, &storage.half, 2},
        {"t_letter", SV_CHAR | SV_INDEXED, storage.letter, 1, 4},
        {"t_byte", SV_UINT8, &storage.byte, 1},
        {"t_text", SV_STRING, storage.text, 8},
        {"t_address", SV_IP, storage.address, 4},
        {"t_addresses", SV_IP_STRING | SV_INDEXED, storage.addresses, 4, 2},
        {"t_hex", SV_HEX_STRING | SV_INDEXED, storage.hex, 4, 2},
    };
    ASSERT_EQ(sv_register(SV_SYSTEM, table), 0);
    // Arrays of strings are reached through an array of pointers, so this one gets its storage
    // from the registry instead of a member of all_types.
    sv_create_string_array(SV_SYSTEM, "t_texts", 3, 8, 0, nullptr, nullptr);
}

// A case names one element or the whole variable. The text expected afterwards covers all elements
// and is checked after a refusal too, since valid pieces are stored even when another piece is
// refused.
struct set_case {
    const char *name;
    const char *text;
    int result;
    const char *full_value_after;
};

class SetFromText : public testing::TestWithParam<set_case> {};

TEST_P(SetFromText, StoresOrRefuses) {
    create_all_types();
    const set_case &each = GetParam();
    EXPECT_EQ(set_sysvar_changed(each.name, each.text), each.result);
    // "t_word[1]" is cut to "t_word" at the bracket, so the neighbours of the element that was set
    // are compared as well.
    EXPECT_EQ(full_value(std::string(each.name).substr(0, std::strcspn(each.name, "[")).c_str()),
              each.full_value_after);
}

// In order: a case sees what the ones before it left.
INSTANTIATE_TEST_SUITE_P(
    Types, SetFromText,
    testing::Values(
        set_case{"t_number", " 12 apples", 0, "t_number=12"},
        set_case{"t_number", "apples", -1, "t_number=12"},
        set_case{"t_number", "99999999999", -1, "t_number=12"},
        set_case{"t_word[1]", "7,8,9,10", 0, "t_word[0]=1,7,8"},
        set_case{"t_word[]", "5", 0, "t_word[0]=5,7,8"},
        set_case{"t_word", ",x,-1", -1, "t_word[0]=5,7,4294967295"},
        set_case{"t_word[1]", "0xFFFFFFFE,0x,0x1F", 0, "t_word[0]=5,4294967294,0"},
        set_case{"t_word[1]", "7,-1", 0, "t_word[0]=5,7,4294967295"},
        set_case{"t_word[3]", "1", -1, "t_word[0]=5,7,4294967295"},
        set_case{"t_word[4294967297]", "1", -1, "t_word[0]=5,7,4294967295"},
        set_case{"t_half", "70000", -1, "t_half=0"}, set_case{"t_half", "-3", 0, "t_half=-3"},
        set_case{"t_letter[1]", "x,,z", 0, "t_letter[0]=a,x,,z"},
        set_case{"t_byte", "200", 0, "t_byte=200"},
        set_case{"t_text", "grün,\"x\"", 0, "t_text=grün,\""},
        set_case{"t_text", "abcdefü", 0, "t_text=abcdef"},
        set_case{"t_address", "3232235522", 0, "t_address=3232235522"},
        set_case{"t_addresses", "\"1.2.3.4\",\"5.6.7.8\"", 0,
                 "t_addresses[0]=\"1.2.3.4\",\"5.6.7.8\""},
        set_case{"t_addresses", "1.2.3.400", -1, "t_addresses[0]=\"1.2.3.4\",\"5.6.7.8\""},
        set_case{"t_hex", "\"0A0B\",\"FF\"", 0, "t_hex[0]=0A0B0000,FF000000"},
        set_case{"t_texts[1]", "\"one\",\"two\",\"beyond\"", 0, "t_texts[0]=\"\",\"one\",\"two\""},
        set_case{"t_texts", "\"\",\"5\" pipe\",\"\"", 0, "t_texts[0]=\"\",\"5\" pipe\",\"\""},
        set_case{"t_texts[2]", "plain", 0, "t_texts[0]=\"\",\"5\" pipe\",\"plain\""}));

TEST(Registry, AddressesAreStoredInNetworkOrder) {
    create_all_types();
    ASSERT_EQ(set_sysvar_changed("t_address", "3232235521"), 0);
    // 3232235521 is 0xC0A80001, so the bytes must be c0 a8 00 01 whatever the processor's byte
    // order. memcmp is needed because the third byte is zero and would end a string comparison.
    EXPECT_EQ(std::memcmp(storage.address, "\xc0\xa8\x00\x01", 4), 0);
    EXPECT_EQ(value("t_address"), "3232235521");
}

TEST(Registry, LongHexStringsDontOverlap) {
    // The size asked for is 40, but the texts below are 64 digits, that is 32 bytes, for each
    // element. Were the elements less than 32 bytes apart, storing the second would overwrite the
    // end of the first.
    sysvar_entry *variable = sv_create_hexstr(SV_SYSTEM, "keys", 2, 40, 0, nullptr, nullptr);
    ASSERT_NE(variable, nullptr);
    const std::string first(64, 'A');
    const std::string second(64, 'B');
    ASSERT_EQ(set_sysvar_changed("keys", (first + "," + second).c_str()), 0);
    EXPECT_EQ(value("keys[0]"), first);
    EXPECT_EQ(value("keys[1]"), second);
}

TEST(Registry, ASecretIsMaskedForReadersOnly) {
    static char password[20] = "wolf";
    sv_create_sysvar("the_password", SV_STRING | SV_NO_ECHO, password, sizeof password, 1, nullptr,
                     nullptr);
    EXPECT_EQ(value("the_password", true), "********");
    EXPECT_EQ(full_value("the_password"), "the_password=********");
    EXPECT_EQ(value("the_password"), "wolf");

    const std::string listing = printed([](std::FILE *stream) { sv_list(stream); });
    // The listing holds the variables of other tests too, so it is searched rather than compared
    // as a whole; no other variable may contain this word.
    EXPECT_EQ(listing.find("wolf"), std::string::npos);
    EXPECT_NE(listing.find("the_password, SIGNED CHAR PTR (No echo): ********\r\n"),
              std::string::npos);
}

TEST(Registry, OnlyTheOwnerSetsAReadOnlyVariable) {
    static std::uint32_t level = 3;
    sysvar_entry *variable =
        sv_create_sysvar("level", SV_UNSIGNED | SV_READ_ONLY, &level, 4, 1, nullptr, nullptr);
    EXPECT_EQ(set_sysvar_changed("level", "4"), -1);
    // Holding the entry doesn't help: setting from text is refused by pointer as it is by name,
    // and only the binary write gets through.
    EXPECT_EQ(write_sysvar_value(variable, 0, "4"), -1);
    EXPECT_EQ(level, 3U);
    const std::uint32_t four = 4;
    EXPECT_EQ(write_sysvar_binary(variable, 0, 1, &four), 0);
    EXPECT_EQ(level, 4U);
    // Built on the spot and never registered, its magic is 0 and not sysvar_magic.
    sysvar_entry stranger;
    EXPECT_EQ(write_sysvar_binary(&stranger, 0, 1, &four), -1);
}

// ---------------------------------------------------------------- callbacks

std::vector<std::pair<int, std::int64_t>> reported;

// `reported` is shared by the calls in a test, so it is cleared after each comparison; otherwise
// the next one would see old calls as well.
void report(const sv_change &change) {
    reported.emplace_back(change.index, change.number);
}

TEST(Callbacks, RunForEachElementOnceForAllOrWithTheNumber) {
    static std::int32_t each[3], whole[3], plain;
    sysvar_entry *variable =
        sv_create_sysvar("each", SV_SIGNED | SV_INDEXED, each, 4, 3, report, nullptr);
    sv_create_sysvar("whole", SV_SIGNED | SV_INDEXED_WHOLE, whole, 4, 3, report, nullptr);
    sv_create_sysvar("plain", SV_SIGNED, &plain, 4, 1, report, nullptr);
    using calls = std::vector<std::pair<int, std::int64_t>>;

    set_sysvar_changed("each[1]", "8,9");
    EXPECT_EQ(reported, (calls{{1, 8}, {2, 9}}));
    reported.clear();
    set_sysvar_changed("whole", "1,2,3");
    // Three elements were set, yet there is one call, and it carries index 0 and number 0 instead
    // of an element's value.
    EXPECT_EQ(reported, (calls{{0, 0}}));
    reported.clear();
    set_sysvar_changed("plain", "-6");
    EXPECT_EQ(reported, (calls{{0, -6}}));
    reported.clear();

    const std::int32_t data[] = {0, 8, 10};
    // The storage holds 0, 8, 9 from the set above, so only element 2 differs. Five elements are
    // asked for while the variable and `data` have three, so the count must be cut before `data`
    // is read.
    update_sysvar_binary(variable, 0, 5, data);
    EXPECT_EQ(reported, (calls{{2, 10}})) << "only what differs";
    reported.clear();
}

std::uint32_t function_value = 17;
std::string function_text;

TEST(Callbacks, FunctionsStandForStorage) {
    sv_create_sysvar(
        "f_uint", SV_F_UINT, sv_function(+[] { return function_value; }), 0, 1,
        [](const sv_change &change) {
            // Doubling makes the owner's value differ from the one that was set: after "4" the
            // read must give 8, which shows that it comes from the function and not from the text.
            function_value = static_cast<std::uint32_t>(change.number) * 2;
        },
        nullptr);
    sv_create_sysvar("f_text", SV_FUNCTION,
                     sv_function(+[](const char *text) { function_text = text; }), 0, 1, nullptr,
                     nullptr);
    EXPECT_EQ(value("f_uint"), "17");
    EXPECT_EQ(set_sysvar_changed("f_uint", "4"), 0);
    EXPECT_EQ(value("f_uint"), "8");
    EXPECT_EQ(set_sysvar_changed("f_text", "one,\"two\""), 0);
    // Commas and quotes arrive untouched, as the text isn't split for this type.
    EXPECT_EQ(function_text, "one,\"two\"");
    // The helper would give "?" for a failed read, so this "undefined" came with result 0: the
    // name is known but has no value.
    EXPECT_EQ(value("f_text"), "undefined");
}

std::uint32_t function_words[3] = {1, 2, 3};

TEST(Callbacks, OneElementBehindAFunctionLeavesTheOthers) {
    sv_create_sysvar(
        "f_array", SV_F_ARRAY | SV_INDEXED, sv_function(+[](std::uint32_t *words, int size) {
            // `size` is in bytes, 12 for three words, which is exactly what function_words holds.
            std::memcpy(words, function_words, static_cast<std::size_t>(size));
        }),
        0, 3,
        [](const sv_change &change) {
            std::memcpy(function_words, change.data, sizeof function_words);
        },
        nullptr);
    // The set fetches 1, 2, 3 through the function, replaces the middle word and hands 1, 7, 3 to
    // the callback, which copies all three back.
    EXPECT_EQ(set_sysvar_changed("f_array[1]", "7"), 0);
    EXPECT_EQ(full_value("f_array"), "f_array[0]=1,7,3");
}

// ---------------------------------------------------------------- what is saved

TEST(Saving, IsAskedForOnlyWhenAStoredVariableDiffers) {
    static std::int32_t stored, passing;
    sv_create_sysvar("stored", SV_SIGNED, &stored, 4, 1, nullptr, nullptr);
    sv_create_sysvar("passing", SV_SIGNED | SV_NO_STORE, &passing, 4, 1, nullptr, nullptr);
    // Looking consumes the flag, so each call tells only of what was asked for since the call
    // before.
    const auto save_wanted = [] {
        const bool wanted = OS_EVENT_FLAG_TRYWAIT(&sysvars::save_events, sysvars::save_master,
                                                  OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr) != 0;
        return wanted;
    };
    // Drops a request that earlier tests may have left behind.
    save_wanted();
    set_sysvar("stored", "1"); // as the form's reader does
    // The value is 1 already, so nothing differs and no save is due; the next line does change a
    // value, but of a variable that isn't stored.
    set_sysvar_changed("stored", "1");
    set_sysvar_changed("passing", "1");
    EXPECT_FALSE(save_wanted());
    set_sysvar_changed("stored", "2");
    EXPECT_TRUE(save_wanted());
    // The value stays 2. The post itself counts as a change, without any comparison, and it is
    // handled later, hence the settling before the flag is looked at.
    sv_post_change("stored");
    kernel::settle();
    EXPECT_TRUE(save_wanted());
}

} // namespace
