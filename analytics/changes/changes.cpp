/*
 * Gathers changed settings as lines and sends them to viewers between their pictures. take_line
 * adds each line to the text of every viewer there is, and send takes the text of its own viewer
 * out. One lock guards the set and the texts it points to.
 */
#include "analytics/changes/changes.h"

#include "delivery/live/live.h"
#include "runtime/sync/guarded.h"
#include "sysvars/notify/notify.h"
#include "sysvars/registry/sysvars.h"

#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>

namespace {

// What each viewer hasn't got yet.
using waiting_texts = std::set<std::string *>;
os_guarded<waiting_texts> &viewers() {
    static os_guarded<waiting_texts> all("va_changes");
    return all;
}

int take_line(void *, const char *text, std::size_t length) {
    constexpr std::size_t most = 256 * 1024; // whoever doesn't read loses the oldest
    const std::string_view line(text, length);
    if (line.starts_with("notify_keepalive=")) return 0;
    const auto all = viewers().lock();
    for (std::string *const each : *all) {
        each->append(line);
        while (each->size() > most) each->erase(0, each->find('\n') + 1);
    }
    return 0;
}

class changes : public live_companion {
  public:
    // The set holds the address of the text, so it has to be taken out before the text is gone.
    changes() { viewers().lock()->insert(&text_); }
    ~changes() override { viewers().lock()->erase(&text_); }

    int send(picture_stream &stream) override {
        // The text stays, and a later call sends it.
        if (picture_stream_bytes(stream) == 0) return STREAM_SENT; // a picture comes first
        std::string text;
        {
            // Held only while the text is taken out. Sending under it would make take_line and the
            // other viewers wait for a slow connection.
            const auto held = viewers().lock();
            text = std::exchange(text_, {});
        }
        if (text.empty()) return STREAM_SENT;
        return picture_stream_send_svars(
            stream, {reinterpret_cast<const std::uint8_t *>(text.data()), text.size()});
    }

  private:
    std::string text_;
};

} // namespace

// The unit has only few such streams: all viewers share one.
void va_changes_start() {
    // If this fails, the live streams get no companion from here.
    if (sv_notify_attach("VA_CHANGES", nullptr, take_line, SV_ANALYTICS) < 0) return;
    live_calls.analytics = []() -> std::unique_ptr<live_companion> {
        return std::make_unique<changes>();
    };
}
