// In place of the decoder, for tests of those who use it: notes what it is asked for. Included by
// one file of a test program.
#pragma once

#include "runtime/text/text.h"
#include "vout/decoder/decoder.h"

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

// The functions after the class stand in for the decoder's own and write into the one instance
// that only() makes at its first use. They aren't inline, so a second file with this header would
// define them twice.
class decoder_log {
  public:
    static decoder_log &only() {
        static decoder_log log;
        return log;
    }

    // "live 2: camera 3", in their order, since the last call.
    std::vector<std::string> take() {
        const std::lock_guard hold(lock_);
        return std::exchange(lines_, {});
    }
    void add(std::string line) {
        const std::lock_guard hold(lock_);
        lines_.push_back(std::move(line));
    }

    // The type of the segment's lens, where it has changed.
    std::string lens(int segment, int type) {
        const std::lock_guard hold(lock_);
        // A segment that isn't in the map yet starts as 0, so the types 0, 2, 2 give "", ", lens
        // 2" and "".
        return std::exchange(lenses_[segment], type) != type ? str_printf(", lens %d", type) : "";
    }

    // Read when a picture's callback runs, so a value set before finish() also holds for the
    // pictures kept until then.
    int status = 0;          // with which pictures are done
    bool keeps_them = false; // until finish()
    void later(std::function<void()> done) {
        // Runs in the caller before the lock is taken, so that the callback may ask for more and
        // add lines itself.
        if (!keeps_them) return done();
        const std::lock_guard hold(lock_);
        kept_.push_back(std::move(done));
    }
    void finish() {
        // Goes first, so that pictures asked for by the callbacks below are done at once and not
        // kept again.
        keeps_them = false;
        for (const auto &done : std::exchange(kept_, {})) done();
    }

    void (*camfail)(int channel, int segment, int camera) = nullptr;

  private:
    std::mutex lock_;
    std::vector<std::string> lines_;
    std::map<int, int> lenses_;
    std::vector<std::function<void()>> kept_;
};

int init_decoder(int) {
    return 0;
}
void decoder_set_layout(int, int layout) {
    decoder_log::only().add(str_printf("layout %d", layout));
}
int live_image_fstore(int, int segment, int camera) {
    decoder_log::only().add(str_printf("live %d: camera %d", segment, camera));
    return 0;
}
int decode_image_fstore(int channel, int segment, const decoder_picture &picture, decoder_done done,
                        void *argument) {
    const int camera = picture.header->camera;
    const bool is_file = (picture.header->flags & PIC_FROM_FILE) != 0;
    std::string line =
        str_printf("%s %d: camera %d", is_file ? "file" : "picture", segment, camera);
    // A file's picture leaves the remembered lens as it is; the next one that isn't from a file is
    // compared with the type before it.
    if (!is_file) line += decoder_log::only().lens(segment, picture.lens.type);
    decoder_log::only().add(line);
    // The line is already noted, so what the callback causes comes after it. The copied numbers
    // outlive the picture, which a kept callback doesn't touch.
    decoder_log::only().later(
        [=] { done(channel, segment, camera, argument, decoder_log::only().status); });
    return 0;
}
int decoder_clear_segment(int, int segment, bool) {
    decoder_log::only().add(str_printf("clear %d", segment));
    return 0;
}
int decoder_set_lens(int, int segment, const fsto_lens &lens) {
    // Shares its memory with decode_image_fstore(): a type that came with a picture isn't noted
    // again here.
    const std::string change = decoder_log::only().lens(segment, lens.type);
    if (!change.empty()) decoder_log::only().add(str_printf("segment %d", segment) + change);
    return 0;
}
void decoder_set_camfail_hook(void (*hook)(int channel, int segment, int camera)) {
    decoder_log::only().camfail = hook;
}
