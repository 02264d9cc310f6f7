/*
 * Keeps a mounted volume's directories and open entries in memory. Directories are loaded when
 * first asked for, under their start cluster, and path searches go through the same store. Open
 * entries are kept by directory and slot rather than by pointer, so they outlive the directories,
 * which may be dropped between operations. After the medium has changed, `forget` empties the
 * caches and looks each open entry up again.
 */
#include "fs/fat/volume.h"

#include <algorithm>

namespace fat {

namespace {

// Two of the largest fit in.
constexpr std::size_t most_directory_memory = 12 << 20;

} // namespace

// ---------------------------------------------------------------- directories

directory *volume::open_directory(cluster start, int &status) {
    status = 0;
    // Both names of the root must lead to one key, or it could be held twice with different
    // contents.
    if (start == 0) start = where.root_cluster;
    held_directory &held = directories_[start];
    if (held.contents == nullptr) {
        held.contents = directory::load(disk, table, where, start, status);
        if (held.contents == nullptr) {
            directories_.erase(start);
            return nullptr;
        }
    }
    const std::size_t memory = held.contents->memory();
    // Adds only the growth since the last opening: 4096 bytes counted before and 6000 now add
    // 1904.
    directory_memory_ += memory - held.memory;
    held.memory = memory;
    return held.contents.get();
}

directory *volume::find_directory(std::string_view path, int &status) {
    directory *here = open_directory(0, status);
    while (here != nullptr && !path.empty()) {
        const std::size_t begin = std::min(path.find_first_not_of('/'), path.size());
        const std::size_t end = std::min(path.find('/', begin), path.size());
        const std::string_view name = path.substr(begin, end - begin);
        path.remove_prefix(end);
        if (significant(name).empty() && name.size() < 2) continue; // nothing, or "."
        if (name == "..") {
            here = open_directory(here->parent(), status);
            continue;
        }
        const auto next = here->find(name);
        if (!next || !here->at(next->last).is_directory()) {
            status = next ? -OS_ENOTDIR : -OS_ENOENT;
            return nullptr;
        }
        const cluster start = here->at(next->last).start();
        // A start of 0 must not get through, since `open_directory` would take it for the root.
        here = where.holds(start) ? open_directory(start, status) : nullptr;
        if (here == nullptr && status == 0) status = -OS_EBADFORMAT;
    }
    return here;
}

void volume::drop_directories() {
    directories_.clear();
    directory_memory_ = 0;
    distrusted_ = false;
}

void volume::drop_directory(cluster start) {
    const auto found = directories_.find(start);
    if (found == directories_.end()) return;
    directory_memory_ -= found->second.memory;
    directories_.erase(found);
}

void volume::tidy() {
    if (distrusted_ || directory_memory_ > most_directory_memory) drop_directories();
}

void volume::drop_unchanged() {
    drop_directories();
    table.drop_unchanged();
    space.open(where, boot);
}

// ---------------------------------------------------------------- entries in use

node *volume::in_use(cluster parent, std::uint32_t slot) {
    const auto found = nodes_.find(key(parent, slot));
    return found != nodes_.end() ? &found->second : nullptr;
}

void volume::set_up(node &used, slot own) const {
    used.size = own.size();
    const std::uint32_t length = clusters_for(used.size);
    used.clusters = length > 0 ? chain(own.start(), length) : chain();
}

node &volume::use(directory &parent, const entry &named) {
    node &used = nodes_[key(parent.start(), named.last)];
    // A later user shares the node as it is. Setting it up again would undo a size or chain that
    // isn't stored yet.
    if (used.users++ > 0) return used;
    used.parent = parent.start();
    used.slot = named.last;
    set_up(used, parent.at(named.last));
    return used;
}

void volume::release(node &used) {
    if (--used.users == 0) nodes_.erase(key(used.parent, used.slot));
}

void volume::moved(cluster parent, std::uint32_t slot, cluster new_parent, std::uint32_t new_slot) {
    // Extracting changes the key without moving the node, so references to it stay good. Its own
    // `parent` and `slot` must follow, because `release` builds the key from them. The new place
    // must not be in use already.
    auto held = nodes_.extract(key(parent, slot));
    if (held.empty()) return;
    held.key() = key(new_parent, new_slot);
    held.mapped().parent = new_parent;
    held.mapped().slot = new_slot;
    nodes_.insert(std::move(held));
}

bool volume::look_up_again(node &used) {
    int status = 0;
    directory *const parent = open_directory(used.parent, status);
    if (parent == nullptr || used.slot >= parent->slots()) return false;
    const slot own = parent->at(used.slot);
    if (own.is_end() || own.is_deleted() || own.is_directory() || own.is_label()) return false;
    set_up(used, own);
    return true;
}

void volume::forget() {
    drop_directories();
    table.open(disk, where);
    space.open(where, boot);
    // Comes last, because the lookup loads directories through the newly opened table. A node once
    // lost stays lost.
    for (auto &[place, used] : nodes_) used.lost = used.lost || !look_up_again(used);
}

} // namespace fat
