#include "drives/aoe/initiator.h"

#include "drives/aoe/aoe.h"
#include "fs/devices/devices.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <atomic>
#include <cstdlib>
#include <map>
#include <vector>

namespace aoe {

namespace {

struct known_disk {
    std::shared_ptr<disk> own;
    ide_handle drive; // the recognition's, once it is installed
};
constexpr std::size_t most_disks = 256;
os_guarded<std::map<place, known_disk>> disks("AOE_CRIT");

// What the recognition has to look at: disks that answered and aren't known, or whose string is
// another one, and those that have been away for too long.
constexpr std::size_t most_strangers = 512;
struct {
    os_guarded<std::map<place, port *>> strangers{"AOE_RECOG"};
    os_guarded<std::map<place, port *>> known{"AOE_NEWS"};
    os_sem waiting;
} news;

std::atomic<aoe_string_watcher> watcher{nullptr};

std::shared_ptr<disk> find(const place &where) {
    const auto table = disks.lock();
    const auto found = table->find(where);
    return found != table->end() ? found->second.own : nullptr;
}

void tell(os_guarded<std::map<place, port *>> &queue, const place &where, port &via) {
    {
        const auto waiting = queue.lock();
        if (waiting->size() >= most_strangers || !waiting->emplace(where, &via).second) return;
    }
    os_sem_post(&news.waiting);
}

void take_introduction(port &from, const place &where, const answer &found) {
    const auto config = parse_config(found);
    if (!config) return;
    const std::shared_ptr<disk> known = find(where);
    if (known == nullptr) {
        tell(news.strangers, where, from);
        return;
    }
    if (&known->via() == &from && known->is_news(*config)) tell(news.known, where, from);
}

// ---------------------------------------------------------------- recognition

void forget(const place &where) {
    known_disk old;
    {
        const auto table = disks.lock();
        const auto found = table->find(where);
        if (found == table->end()) return;
        old = std::move(found->second);
        table->erase(found);
    }
    old.own->abort();
    if (old.drive != nullptr) ide_device_remove(old.drive);
}

bool ask_about(disk &own) {
    const std::string mac = mac_text(own.where());
    const auto told = own.get_to_know();
    if (!told) {
        log_printf(LOG_DEBUG, "AOE_DRV: Failed to get config info for device %s\n", mac.c_str());
        return false;
    }
    const disk_config &config = told->config;
    log_printf(LOG_DEBUG, "AOE_DRV: query config info success for device %d/%d\n",
               own.where().shelf, own.where().slot);
    log_printf(LOG_DEBUG, "AOE_DRV: %s\n", mac.c_str());
    log_printf(LOG_DEBUG, "AOE_DRV: Buffer Count = %u\n", config.buffers);
    log_printf(LOG_DEBUG, "AOE_DRV: Firmware Version = %u\n", config.firmware);
    log_printf(LOG_DEBUG, "AOE_DRV: Sector Count = %u\n", config.sectors);
    log_printf(LOG_DEBUG, "AOE_DRV: AoE Protocol Ver = %u\n", config.version);
    log_printf(LOG_DEBUG, "AOE_DRV: Config String Len = %zu\n", config.text.size());
    return true;
}

// A drive that isn't a disk refuses, which is an answer, too.
bool read_block_zero(disk &own) {
    std::array<std::uint8_t, sector> block;
    icb command;
    command.request = {.command = ATA_READ, .count = 1, .device = 0x40};
    command.data = block.data();
    command.length = block.size();
    const int status = own.execute(command);
    if (status == 0 && (command.status == ICB_GOOD || command.status == ICB_DEVICE_ERROR))
        return true;
    log_printf(LOG_DEBUG, "AOE_DRV: Failed to get block zero for device %s\n",
               mac_text(own.where()).c_str());
    return false;
}

int control(disk &own, std::uint32_t code, void *argument) {
    switch (code) {
    case FS_DEV_READ_CONFIG: return own.read_string(static_cast<std::string *>(argument));
    case FS_DEV_WRITE_CONFIG: return own.write_string(*static_cast<const std::string *>(argument));
    default: return -OS_ENOTSUP;
    }
}

ide_handle install(const std::shared_ptr<disk> &own) {
    ide_bus_record bus;
    bus.device_name = device_name(own->where());
    bus.attachment = aoe_attachment;
    bus.bus = own->via().number();
    bus.id = own->number();
    bus.execute = [own](icb &command) { return own->execute(command); };
    bus.control = [own](std::uint32_t code, void *argument) {
        return control(*own, code, argument);
    };
    ide_handle drive;
    const int status = ide_device_install(bus, &drive);
    log_printf(LOG_DEBUG, "AOE_DRV: IDE device install %s for device %s\n",
               status == 0 ? "worked" : "failed", mac_text(own->where()).c_str());
    return drive;
}

void get_to_know(const place &where, port &via) {
    static int count = 0;
    const auto own = std::make_shared<disk>(via, where, count++);
    {
        const auto table = disks.lock();
        if (table->size() >= most_disks) return;
        table->emplace(where, known_disk{own, nullptr}); // for its answers
    }
    ide_handle drive;
    if (ask_about(*own) && read_block_zero(*own)) drive = install(own);
    if (drive == nullptr) {
        forget(where);
        return;
    }
    own->begin_watch();
    disks.lock()->at(where).drive = std::move(drive);
}

// It came back, or its string changed. The shelf may have got another disk meanwhile.
void look_again(disk &own, const ide_handle &drive) {
    if (own.is_lost()) {
        forget(own.where());
        return;
    }
    const auto told = own.get_to_know();
    if (!told) return;
    if (!ide_device_is_same(*drive)) {
        forget(own.where()); // and found again by the next question to everybody
        return;
    }
    own.come_back();
    const auto tell_about = watcher.load();
    if (told->has_new_string && tell_about != nullptr) tell_about(device_name(own.where()));
}

void look_at(const place &where, port &via) {
    known_disk known;
    {
        const auto table = disks.lock();
        if (const auto found = table->find(where); found != table->end()) known = found->second;
    }
    if (known.own != nullptr)
        look_again(*known.own, known.drive);
    else
        get_to_know(where, via);
}

// One after the other, so that nobody can keep the unit from a disk by pretending to be many.
bool take_news(os_guarded<std::map<place, port *>> &queue, place &last) {
    port *via = nullptr;
    {
        const auto waiting = queue.lock();
        if (waiting->empty()) return false;
        auto next = waiting->upper_bound(last);
        if (next == waiting->end()) next = waiting->begin();
        last = next->first;
        via = next->second;
        waiting->erase(next);
    }
    look_at(last, *via);
    return true;
}

void recognition_task(std::intptr_t, void *) {
    place last_known;
    place last_stranger;
    for (;;) {
        OS_SEM_WAIT(&news.waiting);
        // Every unit hears a shelf at the same moment.
        OS_SLEEP(1 + std::rand() % 8);
        if (!take_news(news.known, last_known)) take_news(news.strangers, last_stranger);
    }
}

} // namespace

void take_frame(port &from, std::span<const std::uint8_t> received, const lan::mac &sender) {
    const auto found = parse_answer(received);
    constexpr std::uint8_t to_many = 0x01;
    if (!found || (sender[0] & to_many) != 0 || sender == lan::mac{}) return;
    const place where{sender, found->head.shelf, found->head.slot};
    if (found->head.tag == 0) {
        take_introduction(from, where, *found);
        return;
    }
    const std::shared_ptr<disk> known = find(where);
    if (known != nullptr && &known->via() == &from) known->take_answer(*found);
}

bool ask_everybody(port &own) {
    constexpr lan::mac everybody = {0xff, 0xff, 0xff, 0xff, 0xff, 0xff};
    return own.send(config_frame({}, string_command::read), everybody);
}

void look_after_disks(port &own) {
    std::vector<std::shared_ptr<disk>> own_disks;
    {
        const auto table = disks.lock();
        for (const auto &[where, each] : *table)
            if (&each.own->via() == &own) own_disks.push_back(each.own);
    }
    for (const auto &each : own_disks) {
        each->look_after();
        if (each->is_lost()) tell(news.known, each->where(), own);
    }
}

void start_recognition() {
    OS_SEM_CREATE(&news.waiting, "AOE_RECOG", 0);
    create_task("AOE_RECOG", recognition_task, 0, nullptr, 8192, 9);
}

} // namespace aoe

void aoe_watch_strings(aoe_string_watcher told) {
    aoe::watcher = told;
}
