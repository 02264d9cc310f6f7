// A dome that can tell how much of a file it holds gets only the rest of it after interruptions.
// It is asked by its answer to a transfer request, which names the file, a length, and the sum of
// the bytes up to there.
#include "telemetry/download/download.h"

#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/download/internal.h"
#include "telemetry/lines/lines.h"
#include "telemetry/manager/manager.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <numeric>
#include <optional>
#include <span>
#include <vector>

namespace {

constexpr std::size_t name_size = 129;
constexpr std::size_t largest_file = 64U << 20;
constexpr std::size_t block_size = 255;
constexpr std::size_t check_every = 10240;
constexpr std::int64_t second_ms = 1000;
constexpr int wrong_sum = 3; // the dome's answer when it holds something else

// ---------------------------------------------------------------- what others see

struct {
    sv_int state, size, progress, dome;
    char source[name_size], target[name_size];
} shown;
std::atomic<std::int64_t> resume_ms{0};
os_mutex control{"DOME_DLOAD"}; // whoever starts or ends a download
std::atomic<bool> has_task{false};

// Only from the one state to the other: an abort isn't overruled.
bool change_state(dome_download_state from, dome_download_state to) {
    std::int32_t expected = from;
    return shown.state.compare_exchange_strong(expected, to);
}
bool runs() {
    return shown.state == DOME_RUNS;
}
void wait_for(std::int64_t ms) {
    resume_ms = kernel::now_ms() + ms;
    change_state(DOME_RUNS, DOME_WAITS);
}

// ---------------------------------------------------------------- one download

class download {
  public:
    download(const tlm_camera &dome, std::string image, std::string target, std::size_t start,
             bool search)
        : dome_(dome), image_(std::move(image)), target_(std::move(target)), start_(start),
          search_(search) {}
    void run();

  private:
    int say(tlm_download_step step, std::span<const std::uint8_t> data) const {
        return tlm_protocol_table[dome_.protocol].ops->download(dome_, step, data);
    }
    int ask(const std::string &name, std::size_t length) const;
    bool find_start();
    bool go_on();
    bool send_block();
    void check();
    void finish();

    const tlm_camera dome_;
    const std::string image_, target_;
    const std::size_t start_;
    const bool search_;
    bool can_tell_ = false; // how much it holds
    std::size_t sent_ = 0, checked_ = 0;
    std::size_t furthest_ = 0; // that was ever confirmed
    int refused_ = 0;          // checks since then
};

// Whether the dome holds the file up to there, which is also where it takes the next block.
int download::ask(const std::string &name, std::size_t length) const {
    std::string full = name;
    if (length > 0) {
        const auto sum = std::accumulate(
            image_.begin(), image_.begin() + std::ptrdiff_t(length), 0U,
            [](unsigned all, char byte) { return all + static_cast<unsigned char>(byte); });
        full += str_printf("____%08X__%04X", unsigned(length), sum & 0xffff);
    }
    std::vector<std::uint8_t> data(4);
    bytes::store_le32(data.data(), std::uint32_t(image_.size()));
    data.insert(data.end(), full.begin(), full.end());
    data.push_back(0);
    const int status = say(TLM_DOWNLOAD_TRANSFER, data);
    if (tlm_verbose())
        log_printf(LOG_DEBUG, "TLM_DLOAD: transfer request at %zu, status %d\n", length, status);
    return status;
}

// The largest part that the dome holds, as exactly as it is worth. False when it can't be found.
bool download::find_start() {
    std::size_t held = 0;
    std::size_t not_held = image_.size() + 1;
    const auto try_length = [&](std::size_t length) {
        const int status = ask(target_, length);
        if (status == 0) held = length;
        if (status == wrong_sum) not_held = length;
        return status == 0 || status == wrong_sum;
    };
    if (image_.empty() || !try_length(std::min(image_.size(), check_every))) return image_.empty();
    if (held == check_every && !try_length(image_.size())) return false;
    while (held != 0 && held != image_.size() && not_held - held > check_every)
        if (!runs() || !try_length(held + (not_held - held) / 2)) return false;
    sent_ = checked_ = held;
    return ask(target_, held) == 0;
}

// After a wait. A dome that can't tell goes on where it was.
bool download::go_on() {
    if (!can_tell_) return true;
    log_printf(LOG_DEBUG, "TLM_DLOAD: Attempting download recovery at %zu\n", checked_);
    if (checked_ > 0 && ask(target_, checked_) == 0) {
        sent_ = checked_;
        return true;
    }
    return find_start();
}

// The last block is marked, unless it is as long as all others.
bool download::send_block() {
    constexpr int passes = 3;
    constexpr std::uint8_t is_full = 1, is_last = 2;
    const std::size_t count = std::min(block_size, image_.size() - sent_);
    std::vector<std::uint8_t> data = {count == block_size ? is_full : is_last, std::uint8_t(count)};
    data.insert(data.end(), image_.begin() + std::ptrdiff_t(sent_),
                image_.begin() + std::ptrdiff_t(sent_ + count));
    for (int pass = 1; pass <= passes; ++pass) {
        if (say(TLM_DOWNLOAD_BLOCK, data) == 0) {
            sent_ += count;
            return true;
        }
        if (!runs()) return false;
        log_printf(LOG_DEBUG, "TLM_DLOAD: block at %zu refused, attempt %d\n", sent_, pass);
        kernel::thread_sleep(second_ms);
    }
    return false;
}

// Its flash isn't written for ever when it can't keep what it gets.
void download::check() {
    constexpr int patience = 10;
    const int status = ask(target_, sent_);
    if (status == 0) {
        checked_ = sent_;
        if (sent_ > furthest_) refused_ = 0;
        furthest_ = std::max(furthest_, sent_);
    } else if (status > 0 && ++refused_ >= patience) {
        log_printf(LOG_DEBUG, "TLM_DLOAD: the dome doesn't keep what it gets behind %zu\n",
                   furthest_);
        change_state(DOME_RUNS, DOME_FAILED);
    } else {
        wait_for(0);
    }
}

void download::finish() {
    const bool is_whole = !can_tell_ || ask(target_, image_.size()) == 0;
    change_state(DOME_RUNS, is_whole ? DOME_IDLE : DOME_FAILED);
    log_printf(LOG_DEBUG, "TLM_DLOAD: Got total of %zu bytes%s\n", sent_,
               is_whole ? "" : ", which the dome doesn't confirm");
}

void download::run() {
    constexpr std::int64_t retry_ms = 30'000;
    can_tell_ = ask("", 0) == 0;
    if (can_tell_)
        log_printf(LOG_DEBUG, "TLM_DLOAD: target dome has enhanced download capability\n");
    // Others may refuse the request, and take the blocks all the same.
    bool is_ready = !can_tell_;
    if (can_tell_ && start_ > 0 && start_ <= image_.size() && ask(target_, start_) == 0) {
        sent_ = checked_ = start_;
        is_ready = true;
    } else if (can_tell_) {
        is_ready = search_ || start_ > 0 ? find_start() : ask(target_, 0) == 0;
    } else {
        ask(target_, 0);
    }
    if (!is_ready && runs()) wait_for(retry_ms);

    while (runs() || shown.state == DOME_WAITS) {
        shown.progress = std::int32_t(sent_);
        if (shown.state == DOME_WAITS) {
            if (const std::int64_t left = resume_ms - kernel::now_ms(); left > 0)
                kernel::thread_sleep(std::min(left, second_ms));
            else if (change_state(DOME_WAITS, DOME_RUNS) && !go_on() && runs())
                wait_for(retry_ms);
        } else if (can_tell_ && sent_ >= checked_ + check_every) {
            check();
        } else if (sent_ == image_.size()) {
            finish();
        } else if (!send_block()) {
            if (can_tell_)
                wait_for(0);
            else
                change_state(DOME_RUNS, DOME_FAILED);
        }
    }
    shown.progress = std::int32_t(sent_);
}

// ---------------------------------------------------------------- control

int find_dome(int dome, tlm_camera &found) {
    if (const int result = tlm_get_camera(dome - 1, &found); result != TLM_SUCCESS) return result;
    const tlm_ops *const ops = tlm_protocol_table[found.protocol].ops;
    return ops != nullptr && ops->download != nullptr ? TLM_SUCCESS : +TLM_UNSUPPORTED;
}

int start(int dome, std::size_t from, bool search) {
    constexpr std::size_t stack_size = 8192;
    constexpr int priority = 10;
    tlm_camera found;
    if (const int result = find_dome(dome, found); result != TLM_SUCCESS) return result;
    posix::stat_record about{};
    std::optional<std::string> image;
    if (posix::stat(shown.source, &about) == 0 && about.size <= largest_file)
        image = fs_read_file(shown.source);
    shown.progress = 0;
    shown.dome = dome;
    if (!image) {
        log_printf(LOG_DEBUG, "TLM_DLOAD: Could not open file %s\n", shown.source);
        shown.state = DOME_FAILED;
        return TLM_BAD_PARAMETER;
    }
    shown.size = std::int32_t(image->size());
    shown.state = DOME_RUNS;
    has_task = true;
    auto *const job = new download(found, std::move(*image), shown.target, from, search);
    const auto work = [](std::intptr_t, void *argument) {
        const std::unique_ptr<download> own(static_cast<download *>(argument));
        own->run();
        has_task = false;
    };
    if (create_task("DOME_DLOAD", work, 0, job, stack_size, priority) != nullptr)
        return TLM_SUCCESS;
    delete job;
    has_task = false;
    shown.state = DOME_FAILED;
    return TLM_INIT_FAIL;
}

int tell(int dome, tlm_download_step step, const std::string &name) {
    tlm_camera found;
    if (const int result = find_dome(dome, found); result != TLM_SUCCESS) return result;
    std::vector<std::uint8_t> data(name.begin(), name.end());
    if (!name.empty()) data.push_back(0);
    const int status = tlm_protocol_table[found.protocol].ops->download(found, step, data);
    log_printf(LOG_DEBUG, "TLM_DLOAD: %s request returned %d\n",
               step == TLM_DOWNLOAD_ABORT ? "abort transfer" : "upgrade", status);
    return status > 0 ? +TLM_MISC_ERROR : status;
}

} // namespace

int dome_download_start(int dome, const std::string &source, const std::string &target,
                        std::size_t from) {
    if (source.empty() || target.empty() || source.size() >= name_size ||
        target.size() >= name_size)
        return TLM_BAD_PARAMETER;
    const os_mutex_guard hold(control);
    if (has_task) return TLM_CAMERA_BUSY;
    {
        const sv_guard settings;
        strncpy_term(shown.source, source);
        strncpy_term(shown.target, target);
    }
    return start(dome, from, false);
}

int dome_download_resume(int dome) {
    const os_mutex_guard hold(control);
    if (has_task) return TLM_CAMERA_BUSY;
    return shown.source[0] != '\0' ? start(dome, 0, true) : +TLM_BAD_CONTEXT;
}

int dome_download_abort(int dome) {
    const os_mutex_guard hold(control);
    shown.state = DOME_FAILED; // the task ends with its request
    return tell(has_task ? shown.dome.load() : dome, TLM_DOWNLOAD_ABORT, "");
}

int dome_upgrade(int dome, const std::string &target) {
    if (target.empty() || target.size() >= name_size) return TLM_BAD_PARAMETER;
    const os_mutex_guard hold(control);
    if (has_task) return TLM_CAMERA_BUSY;
    const int result = tell(dome, TLM_DOWNLOAD_UPGRADE, target);
    shown.state = result == TLM_SUCCESS ? DOME_UPGRADES : DOME_FAILED;
    return result;
}

dome_download_progress dome_download_look() {
    return {dome_download_state(shown.state.load()), std::size_t(shown.progress.load()),
            std::size_t(shown.size.load())};
}

bool dome_download_make_way() {
    constexpr std::int64_t operators_ms = 10'000;
    if (!has_task) return false;
    wait_for(operators_ms);
    return true;
}

void dome_download_register() {
    constexpr int number = SV_SIGNED | SV_READ_ONLY | SV_NO_STORE;
    constexpr int text = SV_STRING | SV_READ_ONLY | SV_NO_STORE;
    static const sv_definition table[] = {
        {"dome_dload_status", number, &shown.state, 4, 1, nullptr,
         "A dome's firmware: 0 idle, 1 it gets a file, 2 it takes it over, 3 waits, 4 failed"},
        {"dome_dload_size", number, &shown.size, 4, 1, nullptr, "Bytes of the file"},
        {"dome_dload_progress", number, &shown.progress, 4, 1, nullptr, "Those that the dome has"},
        {"dome_dload_dome_id", number, &shown.dome, 4, 1, nullptr, "The dome's camera"},
        {"dome_dload_src_file", text, shown.source, name_size, 1, nullptr, "The file's path"},
        {"dome_dload_dest_file", text, shown.target, name_size, 1, nullptr,
         "The file's name in the dome"},
    };
    sv_register(SV_TELEM, table);
    dome_download_add_command();
}
