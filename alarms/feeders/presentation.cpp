// The documents that are shown with each camera's pictures.
#include "alarms/feeders/feeders.h"

#include "alarms/feeders/internal.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <mutex>
#include <vector>

namespace feeders {

namespace {

constexpr std::size_t most_documents = 64; // of a camera

struct document {
    std::string id;
    std::string text;
    std::uint64_t end = 0; // 0: with the next picture
};

std::mutex lock;
std::array<std::vector<document>, most_channels> documents;

// `<item name="value">`: quoted, behind the name, in the first tag.
std::string attribute(std::string_view tag, std::string_view name, std::size_t longest) {
    const std::size_t at = tag.find(name);
    const std::size_t begin = at == tag.npos ? tag.npos : tag.find('"', at + name.size());
    const std::size_t end = begin == tag.npos ? tag.npos : tag.find('"', begin + 1);
    if (end == tag.npos) return {};
    return std::string(tag.substr(begin + 1, std::min(end - begin - 1, longest)));
}

} // namespace

void show_documents_with_pictures() {
    vidfncs_add_comment_func([](int camera, std::string &text, std::uint32_t *) {
        stream_presentation_get(camera - 1, text);
    });
}

} // namespace feeders

using namespace feeders;

void stream_presentation_add(int camera, std::string_view text) {
    if (camera < 0 || camera >= most_channels) return;
    const std::size_t tag_end = text.find('>');
    if (tag_end == text.npos) return;
    const std::string_view tag = text.substr(0, tag_end);
    document added{attribute(tag, "doc_id", 32), "PRESENTATION: " + one_line(text)};
    const int seconds = std::atoi(attribute(tag, "duration", 8).c_str());
    if (seconds > 0) added.end = timer_get_ticks64() + std::uint64_t(seconds) * 1000;

    const std::lock_guard hold(lock);
    std::vector<document> &own = documents[static_cast<std::size_t>(camera)];
    const auto same =
        added.id.empty() ? own.end() : std::ranges::find(own, added.id, &document::id);
    if (same != own.end()) {
        *same = std::move(added);
        return;
    }
    if (own.size() == most_documents) own.erase(own.begin());
    own.push_back(std::move(added));
}

void stream_presentation_get(int camera, std::string &text) {
    if (camera < 0 || camera >= most_channels) return;
    const std::lock_guard hold(lock);
    std::vector<document> &own = documents[static_cast<std::size_t>(camera)];
    if (own.empty()) return;
    const std::uint64_t now = timer_get_ticks64();
    for (const document &each : own)
        if (each.end == 0 || now < each.end) text += each.text + "\r\n";
    std::erase_if(own, [now](const document &each) { return each.end <= now; });
}
