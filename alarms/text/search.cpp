// Captured lines of a time, from recordings and from what isn't stored with one yet.
#include "alarms/text/internal.h"

#include "runtime/text/text.h"
#include "store/partition/partition.h"

#include <algorithm>
#include <set>

#include <cwctype>
#include <locale.h>

// An empty path, a partition that can't be opened and one without a text block all give no lines.
// The caller doesn't tell them apart, and reads such a partition again in its next round.
std::vector<captured_line> load_partition_text(fs_partition_id partition) {
    const std::string path = fs_partition_path(partition);
    int status = 0;
    const auto file = path.empty() ? nullptr : partition_file::open(path, posix::RDONLY, &status);
    if (file == nullptr) return {};
    const auto block = partition_read_block(*file, PAR_TEXT);
    return block.empty() ? std::vector<captured_line>() : text_block::load(block);
}

// Decodes, lowers and encodes one character at a time, so the result can differ from the input in
// length. Without the locale it is empty, which text_behind takes as no match.
static std::string without_case(std::string_view text) {
    static const locale_t letters = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    std::string result;
    while (!text.empty() && letters != nullptr)
        utf8_append(result, towlower_l(static_cast<wint_t>(utf8_next(text)), letters));
    return result;
}

std::optional<std::string> text_capture::text_behind(std::string_view line, std::string_view word) {
    // The bytes first, since many tills have an alphabet of their own.
    if (const char *const at = stristr(line, word))
        return std::string(line.substr(static_cast<std::size_t>(at - line.data()) + word.size()));
    // A plain ASCII word is settled by the comparison of bytes, so lines that lack it cost no
    // conversion.
    if (std::ranges::all_of(word, [](char each) { return (each & 0x80) == 0; }))
        return std::nullopt;
    const std::string wanted = without_case(word);
    // Bytes that aren't UTF-8 turn into U+FFFD, and two different ones would then look equal:
    // "CAF\xC9" would contain "caf\xE9".
    if (wanted.empty() || wanted.find("\uFFFD") != wanted.npos) return std::nullopt;
    const std::string all = without_case(line);
    const std::size_t at = all.find(wanted);
    // The position holds for the lowered copy alone, so what follows the word is cut from that
    // copy and comes back in lower case.
    return at != all.npos ? std::optional(all.substr(at + wanted.size())) : std::nullopt;
}

namespace {

class search {
  public:
    search(const text_query &query, text_visitor &visitor) : query_(query), visitor_(visitor) {}

    // What leaves the cache meanwhile is found in the partition that it went to.
    void run(rec_domain domain) {
        text_cache &cache = text_capture::cache_of(domain);
        std::optional<std::vector<captured_line>> rest;
        while (goes_on_ && !rest) {
            // Read before the partitions are. If lines leave the cache during the search,
            // lines_since gives nothing for this count and the loop looks for them in the
            // partitions again. Read afterwards, the count would hide such a move and the lines
            // would be missed.
            const std::uint32_t departures = cache.departures();
            search_partitions(domain);
            rest = cache.lines_since(departures);
        }
        if (goes_on_) visit(*rest);
    }
    int partitions() const { return static_cast<int>(searched_.size()); }

  private:
    using partition_key = std::tuple<int, int, std::uint32_t>;

    void search_partitions(rec_domain domain) {
        for (const fs_partition_record &each :
             fs_find_partitions_around(domain, query_.from, query_.to)) {
            // The start time is part of the key, so a partition file that was filled anew in the
            // meantime counts as another one.
            const partition_key key{each.id.realm, each.id.file, each.entry.start_time};
            if (searched_.contains(key)) continue;
            goes_on_ = goes_on_ && visitor_.go_on();
            if (!goes_on_) return;
            const auto lines = load_partition_text(each.id);
            // One without text isn't remembered, because it may get its text when it is closed
            // during this search. One with text is, so a further round doesn't show its lines
            // twice.
            if (!lines.empty()) searched_.insert(key);
            visit(lines);
        }
    }

    void visit(const std::vector<captured_line> &lines) {
        for (const captured_line &each : lines) {
            if (!goes_on_) return;
            // Channel 1 is bit 0, so a mask of 6 stands for channels 2 and 3. The words come last,
            // as the costliest test.
            if (each.time >= query_.from && each.time <= query_.to &&
                mask64_test_bit(query_.channels, static_cast<unsigned>(each.channel - 1)) &&
                text_capture::text_behind(each.text, query_.words))
                goes_on_ = visitor_.found(each);
        }
    }

    const text_query &query_;
    text_visitor &visitor_;
    std::set<partition_key> searched_; // those with text
    bool goes_on_ = true;
};

} // namespace

// One object serves both domains: a visitor that stops in the first isn't asked again in the
// second, and the result counts the partitions of both that held text.
int text_search(const text_query &query, text_visitor &visitor) {
    search run(query, visitor);
    run.run(REC_DOMAIN_PRIMARY);
    run.run(REC_DOMAIN_SECONDARY);
    return run.partitions();
}
