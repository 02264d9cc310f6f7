/*
 * Cuts the commands for a network disk into frames, keeps a limited number of them on their way
 * and wakes the caller when the last is settled. execute() and ask_config() put the wish into a
 * job on their own stack, and run() queues it and sleeps. begin_frames() gives its pieces to free
 * exchanges, take_answer() finds the exchange for an answer by its tag, and look_after() repeats
 * or gives up what is overdue. A disk that stays silent is away and refuses commands at once,
 * except those of the watching thread, until come_back().
 */
#include "drives/aoe/disk.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <atomic>
#include <random>
#include <utility>

namespace aoe {

sv_int rdwr_timeout{2000};
sv_int max_retries{3};

// Lives on the stack of the caller, who sleeps until is_over is posted. From begun on, the fields
// change under the disk's lock_. The job is over when every piece has begun and none is running.
struct job {
    icb *ata = nullptr; // or one for the shelf:
    string_command command{};
    std::string_view text;
    disk_config *config = nullptr;

    std::uint32_t patience_ms = 2000; // for each frame
    std::size_t piece_size = 0;       // bytes
    std::size_t pieces = 1;
    std::size_t begun = 0;
    std::size_t running = 0;
    int status = ICB_GOOD; // the first piece's that failed
    kernel::semaphore is_over;
};

namespace {

// Counts on through all disks, so that a late answer finds nobody, after a restart neither.
std::uint32_t next_tag() {
    static std::atomic<std::uint32_t> last{std::random_device()()};
    const std::uint32_t tag = ++last;
    // When the counter wraps to 0, it is moved on once more and the tag is 1.
    return tag != 0 ? tag : ++last; // 0 is for questions to everybody
}

std::size_t data_size(const icb &command) {
    return static_cast<std::size_t>(std::abs(command.length));
}

// Only these can be cut into pieces, because each piece needs an address and a count of its own.
// Any other command has to fit into one frame.
bool moves_sectors(const icb &command) {
    switch (command.request.command) {
    case ATA_READ:
    case ATA_READ_48:
    case ATA_WRITE:
    case ATA_WRITE_48: return true;
    default: return false;
    }
}

std::uint32_t patience_for(const icb &command) {
    constexpr std::uint32_t least = 500;
    constexpr std::uint32_t most_without_data = 5000;
    const std::uint32_t most = command.length != 0
                                   ? static_cast<std::uint32_t>(std::max(rdwr_timeout.load(), 0))
                                   : most_without_data;
    // With the default setting, 10000 ms become 2000 for a command with data and 5000 for one
    // without, and 100 become 500. The inner max() keeps the upper bound from falling below the
    // lower one, for which std::clamp() is undefined.
    return std::clamp(command.timeout_ms, least, std::max(most, least));
}

int status_of_refusal(int refusal) {
    switch (refusal) {
    case 3: return ICB_ABORTED;
    case 1:
    case 2:
    case 5: return ICB_REJECTED;
    // A refusal without a reason doesn't come here as 0, since parse_answer() makes it 1.
    default: return ICB_DEVICE_ERROR;
    }
}

} // namespace

std::string device_name(const place &where) {
    std::string name = "AOE";
    for (const std::uint8_t each : where.shelf_address) name += uint_to_hex_str(each, 2);
    return name + uint_to_hex_str(where.shelf, 4) + int_to_dec_str(where.slot, 3);
}

std::string mac_text(const place &where) {
    const lan::mac &mac = where.shelf_address;
    return str_printf("%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3], mac[4],
                      mac[5]);
}

disk::disk(port &via, const place &where, int number)
    : port_(via), where_(where), number_(number) {}

// ---------------------------------------------------------------- commands

int disk::run(job &wanted) {
    {
        const os_mutex_guard hold(lock_);
        // The watcher still gets through to a disk that is away, as it has to question the disk
        // before it can call come_back().
        if (is_gone_ || (is_away_ && watcher_ != kernel::thread_self())) return -OS_ENXIO;
        waiting_.push_back(&wanted);
        begin_frames();
    }
    wanted.is_over.wait_uncancelled(); // frames use the caller's data until then
    // finish() and fail_all() post while they hold this lock. Without taking it here, the job
    // could be destroyed while post() is still at work on its semaphore.
    const os_mutex_guard hold(lock_);  // whoever ended it is done with it
    return 0;
}

int disk::execute(icb &command) {
    job wanted;
    wanted.ata = &command;
    wanted.patience_ms = patience_for(command);
    const std::size_t size = data_size(command);
    {
        const os_mutex_guard hold(lock_);
        // The job keeps its own copy, because get_to_know() may change frame_data_ meanwhile, and
        // all pieces must be cut by the same size.
        wanted.piece_size = std::min(size, frame_data_);
    }
    // A command without data has size 0 and piece size 0. It skips this division and keeps its
    // single piece.
    if (size > wanted.piece_size) {
        if (!moves_sectors(command)) return -OS_EINVAL;
        // Rounds up: 2560 bytes in pieces of 1024 make three.
        wanted.pieces = (size + wanted.piece_size - 1) / wanted.piece_size;
    }
    const int result = run(wanted);
    if (result != 0) return result;
    command.status = wanted.status;
    if (command.status != ICB_GOOD)
        log_printf(LOG_DEBUG,
                   "AOE_DRV: Bus %d device %d command failed, status = 0x%X\n"
                   "AOE_DRV:        command reg = 0x%X, status reg = 0x%X, error reg = 0x%X\n",
                   port_.number(), number_, static_cast<unsigned>(command.status),
                   command.request.command, command.answer.command, command.answer.features);
    return 0;
}

// Leaving ata null is what makes send() build a config frame and take_data() parse one. The text
// is only a view, which is enough since the caller waits here.
int disk::ask_config(string_command command, std::string_view text, disk_config *found) {
    job wanted;
    wanted.command = command;
    wanted.text = text;
    wanted.config = found;
    const int result = run(wanted);
    if (result != 0) return result;
    return wanted.status == ICB_GOOD ? 0 : -OS_EIO;
}

// ---------------------------------------------------------------- frames

void disk::begin_frames() {
    // Only the first window_ places get new frames. If the window has shrunk, the frames in the
    // places behind it are still answered and repeated, since the other loops go through all of
    // them.
    for (exchange &each : std::span(exchanges_).first(window_)) {
        if (waiting_.empty()) return;
        if (each.owner != nullptr) continue;
        job &next = *waiting_.front();
        // The assignment also sets the tries back to 0. The new tag keeps a late answer to the
        // former frame in this place from being taken for this one's.
        each = {.owner = &next, .tag = next_tag(), .piece = next.begun++};
        ++next.running;
        // A job leaves the queue when its last piece begins, so the places still free go to the
        // next job.
        if (next.begun == next.pieces) waiting_.pop_front();
        send(each);
    }
}

// One that can't be sent now counts as lost on its way.
void disk::send(exchange &each) {
    const job &owner = *each.owner;
    // A repeated frame keeps its tag, so a late answer to an earlier try settles it, too.
    ++each.tries;
    each.sent_at = kernel::now_ms();
    frame_head head{where_.shelf, where_.slot, frame_kind::config, each.tag};
    if (owner.ata == nullptr) {
        port_.send(config_frame(head, owner.command, owner.text), where_.shelf_address);
        return;
    }
    head.kind = frame_kind::ata;
    icb piece = *owner.ata;
    const std::size_t offset = each.piece * owner.piece_size;
    // The last piece may be shorter: of 2560 bytes in pieces of 1024, piece 2 starts at 2048 and
    // has 512.
    const std::size_t length = std::min(owner.piece_size, data_size(piece) - offset);
    if (moves_sectors(piece)) {
        // Each piece becomes a command of its own on a copy. Piece 2 of 1024 bytes each starts
        // four sectors further on.
        piece.request.address += offset / sector;
        piece.request.count = static_cast<std::uint16_t>(length / sector);
    }
    port_.send(ata_frame(head, piece, offset, length), where_.shelf_address);
}

void disk::finish(exchange &each, int status) {
    job &owner = *each.owner;
    each.owner = nullptr;
    // Only the first failure counts. Pieces already on their way are still waited for, because
    // their answers may write into the caller's data.
    if (status != ICB_GOOD && owner.status == ICB_GOOD) {
        owner.status = status;
        // What hasn't begun won't.
        if (owner.begun != owner.pieces) std::erase(waiting_, &owner);
        owner.begun = owner.pieces;
    }
    // Nothing may touch the job after this function lets go of the lock, since post() lets its
    // owner return.
    if (--owner.running == 0 && owner.begun == owner.pieces) owner.is_over.post();
}

void disk::fail_all(int status) {
    for (exchange &each : exchanges_)
        if (each.owner != nullptr) finish(each, status);
    // finish() has already taken partly begun jobs out of the queue, so those left have no frame
    // on the way and none is posted twice.
    for (job *each : std::exchange(waiting_, {})) {
        each->status = status;
        each->is_over.post();
    }
}

// ---------------------------------------------------------------- answers

int disk::take_data(const exchange &each, const answer &found) {
    job &owner = *each.owner;
    if (found.refusal != 0) return status_of_refusal(found.refusal);
    if (owner.ata == nullptr) {
        auto config = parse_config(found);
        if (!config) return ICB_BROKEN;
        if (owner.config != nullptr) *owner.config = *std::move(config);
        return ICB_GOOD;
    }
    constexpr std::uint8_t failed = 0x21; // an error, or a fault of the drive
    icb &command = *owner.ata;
    const auto answered = parse_ata(found, (command.flags & ICB_48_BIT) != 0);
    if (!answered) return ICB_BROKEN;
    // After a failure the registers stay as they are, so the caller sees those of the piece that
    // failed first. finish() sets the status only after this.
    if (owner.status == ICB_GOOD) command.answer = answered->registers;
    if ((answered->registers.command & failed) != 0) return ICB_DEVICE_ERROR;
    const std::size_t offset = each.piece * owner.piece_size;
    std::size_t length = std::min(owner.piece_size, data_size(command) - offset);
    if (command.length > 0) {
        const bool may_be_short = (command.flags & ICB_PACKET) != 0;
        // Only packet commands may bring less than was asked for. For the others a short answer is
        // broken, and its data isn't copied.
        if (answered->data.size() < length && !may_be_short) return ICB_BROKEN;
        // An answer with more data than the piece is cut, so it can't run into the next piece or
        // past the caller's buffer.
        length = std::min(length, answered->data.size());
        if (command.data != nullptr)
            std::copy_n(answered->data.begin(), length,
                        static_cast<std::uint8_t *>(command.data) + offset);
    }
    command.moved += static_cast<std::int64_t>(length);
    return ICB_GOOD;
}

void disk::take_answer(const answer &found) {
    const os_mutex_guard hold(lock_);
    // A free place still holds its old tag, so the owner has to be checked as well. The kind must
    // match because take_data() chooses the parser by the job.
    const auto each = std::ranges::find_if(exchanges_, [&](const exchange &sent) {
        return sent.owner != nullptr && sent.tag == found.head.tag &&
               (sent.owner->ata != nullptr) == (found.head.kind == frame_kind::ata);
    });
    if (each == exchanges_.end()) return; // late, or never asked for
    heard_at_ = kernel::now_ms();
    // take_data() needs the owner, which finish() clears, so it runs first.
    finish(*each, take_data(*each, found));
    begin_frames();
}

bool disk::is_news(const disk_config &config) {
    const os_mutex_guard hold(lock_);
    // For a disk that is away any word is news, even with the same string, as that is how its
    // return is noticed.
    return is_away_ || config.text != known_string_;
}

// ---------------------------------------------------------------- time

void disk::retry(exchange &each) {
    const bool is_ata = each.owner->ata != nullptr;
    // With a setting of 3, a frame is repeated after its first and second try and given up after
    // the third.
    if (each.tries < std::max(1, max_retries.load())) {
        log_printf(LOG_DEBUG,
                   "AOE_DRV: %s command retry for AoE device %d (try %d, cmd_tag 0x%8.8X)\n",
                   is_ata ? "IDE" : "AoE Config", number_, each.tries, each.tag);
        send(each);
        return;
    }
    log_printf(LOG_DEBUG, "AOE_DRV: Command timeout for AoE device %d (try %d, cmd_tag 0x%8.8X)\n",
               number_, each.tries, each.tag);
    // If the disk has answered anything since this frame was last sent, it is there, and only this
    // command fails.
    const bool answers_others = heard_at_ > each.sent_at;
    if (watcher_ == nullptr || is_away_ || answers_others) {
        finish(each, ICB_TIMEOUT);
        return;
    }
    log_printf(LOG_DEBUG, "AOE_DRV: set_device_timeout TRUE, device %s\n",
               mac_text(where_).c_str());
    is_away_ = true;
    away_since_ = kernel::now_ms();
    // This settles the overdue exchange along with all others, so it needs no finish() of its own.
    fail_all(ICB_TIMEOUT); // nobody shall wait for the same again
}

void disk::look_after() {
    const os_mutex_guard hold(lock_);
    if (is_away_)
        port_.send(config_frame({where_.shelf, where_.slot}, string_command::read),
                   where_.shelf_address);
    const std::int64_t now = kernel::now_ms();
    // When retry() declares the disk away, it frees every exchange, and the rest of this loop
    // finds nothing to do.
    for (exchange &each : exchanges_)
        if (each.owner != nullptr && now - each.sent_at > each.owner->patience_ms) retry(each);
    // Exchanges given up above have left free places, and no answer may come to fill them.
    begin_frames();
}

// ---------------------------------------------------------------- its string

int disk::read_string(std::string *text) {
    disk_config found;
    const int status = ask_config(string_command::read, {}, &found);
    if (status == 0) *text = std::move(found.text);
    return status;
}

int disk::write_string(const std::string &text) {
    if (text.size() > longest_string) return -OS_EINVAL;
    // Held from the question until known_string_ is set. Otherwise get_to_know() could read the
    // new string in between and report it as somebody else's.
    const os_mutex_guard alone(string_lock_);
    const int status = ask_config(string_command::set, text, nullptr);
    // Taken only now, because run() takes this lock itself, and the answer can't be accepted while
    // it is held.
    const os_mutex_guard hold(lock_);
    if (status == 0) known_string_ = text;
    return status;
}

// ---------------------------------------------------------------- coming and going

std::optional<disk::introduction> disk::get_to_know() {
    const os_mutex_guard alone(string_lock_);
    introduction told{};
    disk_config &config = told.config;
    if (ask_config(string_command::read, {}, &config) != 0) return std::nullopt;
    const std::size_t room = (port_.longest_frame() - ata_header) / sector;
    const std::size_t sectors = config.sectors != 0 ? config.sectors : 2;
    const os_mutex_guard hold(lock_);
    // Half of the shelf's buffers, at least one: 16 give a window of 8, and 0 or 1 give 1.
    window_ = std::clamp<std::size_t>(config.buffers / 2, 1, widest_window);
    // The smaller of what the shelf takes and what fits the port counts, but at least one sector.
    // With 1500 bytes and sectors of 512, two fit.
    frame_data_ = std::clamp<std::size_t>(sectors, 1, std::max<std::size_t>(room, 1)) * sector;
    // Compared before the next line makes the found string the known one.
    told.has_new_string = config.text != known_string_;
    known_string_ = config.text;
    return told;
}

void disk::begin_watch() {
    const os_mutex_guard hold(lock_);
    watcher_ = kernel::thread_self();
}

void disk::come_back() {
    const os_mutex_guard hold(lock_);
    if (std::exchange(is_away_, false))
        log_printf(LOG_DEBUG, "AOE_DRV: set_device_timeout FALSE, device %s\n",
                   mac_text(where_).c_str());
}

bool disk::is_lost() {
    constexpr std::int64_t patience = 300'000;
    const os_mutex_guard hold(lock_);
    return is_away_ && kernel::now_ms() - away_since_ >= patience;
}

void disk::abort() {
    const os_mutex_guard hold(lock_);
    // Set under the same lock as the clearing, so no job can join the queue behind fail_all() and
    // wait forever.
    is_gone_ = true;
    fail_all(ICB_ABORTED);
}

} // namespace aoe
