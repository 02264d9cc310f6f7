/*
 * Builds an image in memory as a tree of nodes that refer to source files; their data is read only
 * for a temporary copy or at the burn. Running totals in the image, of sectors, path table bytes,
 * files and folders, let each addition be refused before the disc's capacity is exceeded, so every
 * change to the tree must change them as well. iso_image_add_file checks the source, copies it if
 * asked, finds or makes the folders and enters the file, and undoes its work on failure. The image
 * lives from iso_image_start to iso_image_end, which also deletes the sources that the image owns.
 */
#include "fs/isoimage/image.h"

#include "fs/api/api.h"
#include "fs/isoimage/names.h"
#include "fs/paths/paths.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <limits>
#include <set>

namespace {

constexpr std::uint64_t mib = 1024 * 1024;
constexpr const char *copies_folder = "/TEMP/ISO_BURN";

std::uint64_t free_bytes(const std::string &drive) {
    std::uint64_t free = 0;
    // A drive that can't be asked counts as full, so the checks for space refuse it.
    return posix::fsctl(drive.c_str(), FS_VOL_FREE_BYTES, &free) == 0 ? free : 0;
}

// "/HDD0" of "/hdd0/x", "hdd0:" or "C"; empty when it can't be one.
std::string drive_of(std::string path) {
    if (path.size() == 1) path += ':';
    std::array<char, fs_path_size> normalised{};
    if (fs_normalise_path(normalised.data(), path.c_str()) < 0) return {};
    const std::string whole = normalised.data();
    // The search starts behind the leading slash. Without a second slash the whole path is the
    // drive.
    return whole.substr(0, whole.find('/', 1));
}

// A power cut leaves copies that nobody deletes.
void delete_old_copies(const std::string &drive) {
    static os_guarded<std::set<std::string>> clean("ISO_TEMP");
    // The lock is held during the deletion, so a second image on the same drive can't put copies
    // there until it is over.
    const auto drives = clean.lock();
    const std::string folder = drive + copies_folder;
    // Done once for each drive while the program runs. Later on the folder may hold copies of an
    // image that is still in use.
    if (drives->insert(drive).second && !fs_is_missing(folder.c_str())) fs_deltree(folder.c_str());
}

// ---------------------------------------------------------------- folders

// Whoever adds a name with another version adds another file.
iso_node *find(const iso_node &folder, std::string_view name) {
    // An exact match comes first, then what else would clash with the name: a folder without the
    // version, or a file with any version. Null means that the name is free.
    if (const auto same = folder.entries.find(name); same != folder.entries.end())
        return same->second.get();
    const std::size_t mark = name.find(';');
    if (mark != name.npos) { // a folder of the name is in the way
        const auto found = folder.entries.find(name.substr(0, mark));
        return found != folder.entries.end() ? found->second.get() : nullptr;
    }
    // "README" looks for "README;" and so gets to "README;1". lower_bound may also stop at an
    // unrelated later name, hence the check of the beginning.
    const std::string any_version = std::string(name) + ";";
    const auto found = folder.entries.lower_bound(any_version);
    return found != folder.entries.end() && found->first.starts_with(any_version)
               ? found->second.get()
               : nullptr;
}

// At most: a record doesn't cross the border of a sector, and may leave its length there.
std::uint64_t folder_sectors(const iso_node &folder) {
    constexpr std::uint32_t longest_record = 94;
    constexpr std::uint32_t own_records = 2 * 34;
    const std::uint64_t bytes = own_records + folder.record_bytes;
    // Every sector but the last holds more than 2048 - 94 = 1954 bytes, since otherwise another
    // record would have fitted. So 4000 bytes count as 4000 / 1954 + 1 = 3 sectors, even if tight
    // packing would need 2.
    return bytes <= iso_sector ? 1 : bytes / (iso_sector - longest_record) + 1;
}

iso_node &insert(iso_image &image, iso_node &folder, const std::string &name) {
    auto made = std::make_unique<iso_node>();
    made->name = name;
    made->parent = &folder;
    // The folder's share is taken out with its old size and put back with the new one, because it
    // grows in whole sectors and not with each record.
    image.data_sectors -= folder_sectors(folder);
    folder.record_bytes += iso_record_length(name);
    image.data_sectors += folder_sectors(folder);
    // The name must not be in the folder yet, or its node would be replaced. The folder owns the
    // node through a pointer, so the node's address stays valid for its children's `parent` when
    // more entries come.
    return *(folder.entries[name] = std::move(made));
}

void make_folder(iso_image &image, iso_node &folder) {
    folder.is_folder = true;
    folder.time = static_cast<std::uint32_t>(timer_wall_seconds() + sys_utc_offset());
    ++image.folders;
    // A folder without entries holds just its own two records and takes one sector, the same as
    // folder_sectors gives. `insert` counts any growth later.
    ++image.data_sectors;
    // Uses the name, which therefore has to be set before.
    image.path_table_bytes += iso_table_record_length(folder.name);
}

// A folder that was made for a file which then had no room, and those in it.
void remove_folder(iso_image &image, iso_node &made) {
    for (const iso_node *each = &made; each != nullptr;
         each = each->entries.empty() ? nullptr : each->entries.begin()->second.get()) {
        --image.folders;
        image.data_sectors -= folder_sectors(*each);
        image.path_table_bytes -= iso_table_record_length(each->name);
    }
    iso_node &parent = *made.parent;
    // The reverse of what `insert` did to the parent's share.
    image.data_sectors -= folder_sectors(parent);
    parent.record_bytes -= iso_record_length(made.name);
    image.data_sectors += folder_sectors(parent);
    // This destroys `made` and everything below it, so it comes last, and pointers into that part
    // of the tree are dead afterwards.
    parent.entries.erase(parent.entries.find(made.name));
}

// The folder of a destination. Of those that were missing `made` is the first.
int find_or_make_folder(iso_image &image, const std::vector<std::string> &names, iso_node *&here,
                        iso_node *&made) {
    // Counted below the root: the seventh nested folder is made at level 6, and an eighth is
    // refused at level 7.
    constexpr int most_levels = 7;
    // The path table has 16 bits for a folder's number. The root is counted too.
    constexpr int most_folders = std::numeric_limits<std::uint16_t>::max();
    // The most sectors a new folder can cost: one of its own, one more for its parent and one more
    // for each of the two path tables.
    constexpr std::uint32_t room = 4;
    int level = 0;
    here = &image.root;
    for (const std::string &name : names) {
        // At the root this stays where it is, as the root is its own parent and the level stops at
        // 0.
        if (name == "..") {
            level = std::max(0, level - 1);
            here = here->parent;
            continue;
        }
        // Folders that exist are shared, and only missing ones are made. On an error `made` keeps
        // its value, so that the caller can remove what was begun.
        iso_node *next = find(*here, name);
        if (next != nullptr && !next->is_folder) {
            log_printf(LOG_DEBUG, "ISO_BURN: node <%s> is file not subdir\n", name.c_str());
            return ISO_BAD_FILE;
        }
        if (next == nullptr) {
            if (level == most_levels) {
                log_printf(LOG_DEBUG, "ISO_BURN: nesting level too deep\n");
                return ISO_BAD_FILE;
            }
            if (image.used_sectors() + room > image.capacity || image.folders == most_folders) {
                log_printf(LOG_DEBUG, "ISO_BURN: no free blocks for creating subdir <%s>\n",
                           name.c_str());
                return ISO_IMAGE_FULL;
            }
            next = &insert(image, *here, name);
            make_folder(image, *next);
            if (made == nullptr) made = next;
        }
        here = next;
        ++level;
    }
    return ISO_OK;
}

// ---------------------------------------------------------------- files

struct source_file {
    std::string path;
    // Whether the image has to delete the file, when it is replaced or when the image ends.
    bool is_ours = false;
    std::uint32_t size = 0;
    std::uint32_t time = 0;
};

// In place of the file itself, which may change before the burn.
int copy_source(const iso_image &image, source_file &source) {
    const std::string &drive = image.temporary_drive;
    // One MiB must remain beyond the file itself. The sum is in 64 bits, so a size near 4 GiB
    // doesn't wrap.
    if (free_bytes(drive) < source.size + mib) {
        log_printf(LOG_DEBUG, "ISO_BURN: insufficient free space on temp drive\n");
        return ISO_NO_TEMPORARY_SPACE;
    }
    std::string copy;
    // Random names are drawn until one is unused, so copies of other files are never overwritten.
    do {
        copy = drive + copies_folder + "/" + uint_to_hex_str(fs_random32(), 8) + ".TMP";
    } while (!fs_is_missing(copy.c_str()));
    if (fs_copy_file(source.path, copy) != 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: copy operation failed\n");
        return ISO_NO_TEMPORARY_COPY;
    }
    // Changed only after success; until then the path is still the user's own file.
    source.path = copy;
    return ISO_OK;
}

int add(iso_image &image, iso_node &folder, const std::string &name, const source_file &source) {
    iso_node *file = find(folder, name);
    if (file != nullptr && file->is_folder) return ISO_BAD_FILE;
    const std::uint32_t needed = iso_sectors(source.size);
    // A file of the same name is replaced, so its sectors become free and only the difference
    // matters.
    const std::uint32_t old = file != nullptr ? iso_sectors(file->size) : 0;
    // A new record may lengthen the folder by one sector.
    const std::uint32_t record_room = file != nullptr ? 0 : 1;
    // A file that needs no more than the old one is accepted even in a full image. Otherwise, with
    // 1000 sectors used and a capacity of 1001, replacing 10 sectors by 12 gives 1002 and is
    // refused.
    if (needed + record_room > old &&
        image.used_sectors() - old + needed + record_room > image.capacity) {
        log_printf(LOG_DEBUG, "ISO_BURN: remaining image capacity insufficient\n");
        return ISO_IMAGE_FULL;
    }
    if (file == nullptr) {
        file = &insert(image, folder, name);
        ++image.files;
    } else if (file->is_source_ours && stricmp(file->source, source.path) != 0) {
        // The old source is deleted unless the new one has the same path, in whatever case it is
        // spelt. Otherwise adding a file again would delete the very data to be burnt.
        posix::unlink(file->source.c_str());
    }
    image.data_sectors += needed;
    image.data_sectors -= old;
    file->source = source.path;
    file->is_source_ours = source.is_ours;
    file->size = source.size;
    file->time = source.time;
    return ISO_OK;
}

} // namespace

std::uint64_t iso_image::used_sectors() const {
    // The first table's sector number is also the count of sectors before it. The path table is
    // there twice, once for each byte order, and data_sectors covers files and folders.
    return iso_first_table + 2 * iso_sectors(path_table_bytes) + data_sectors + iso_tail_sectors;
}

const char *iso_strerror(int status) {
    constexpr std::array texts{
        "no error",
        "memory allocation error",
        "invalid ISO9660 image pointer",
        "insufficient capacity remaining in image",
        "file invalid or not found",
        "invalid parameter passed",
        "insufficient free space on temp drive",
        "unable to make temporary copy of file",
        "general error with CDRW drive",
        "timeout error with CDRW drive",
        "write protect error with CDRW drive",
        "no media loaded in CDRW drive",
        "CDRW drive media fault",
        "CDRW drive read error",
        "CDRW drive write error",
        "CDRW media capacity insufficient",
        "General error with ISO9660 file system",
    };
    // Statuses are zero or negative: -3 gives the text at index 3, so the texts must keep the
    // order of the codes. Widening first lets even the lowest int be negated, and a positive
    // status turns into a huge index, which is unknown.
    const auto number = static_cast<std::size_t>(-std::int64_t{status});
    return number < texts.size() ? texts[number] : "unknown error";
}

iso_image *iso_image_start(const std::string &volume, std::uint32_t capacity,
                           const std::string &temporary_drive) {
    constexpr std::size_t volume_length = 32;
    log_printf(LOG_DEBUG, "ISO_BURN: image start, vol id <%s>, capacity %u kB, temp drive %s\n",
               volume.c_str(), capacity, temporary_drive.c_str());
    const std::string drive = drive_of(temporary_drive);
    // The capacity is in kB. The space on the drive is required even if no file will be copied
    // later.
    if (capacity < 1024 || free_bytes(drive) < 10 * mib) {
        log_printf(LOG_DEBUG, "ISO_BURN: bad capacity or temp storage drive invalid\n");
        return nullptr;
    }
    delete_old_copies(drive);
    auto image = std::make_unique<iso_image>();
    image->volume =
        str_pad_right(str_upper_copy(volume.substr(0, volume_length)), ' ', volume_length);
    // Two kB make a sector, so 1024 kB become 512.
    image->capacity = capacity / 2;
    image->temporary_drive = drive;
    // Name and parent come before make_folder, which counts the name's length for the path table.
    // Being its own parent lets the root go through the same code as other folders.
    image->root.name = std::string(1, '\0');
    image->root.parent = &image->root;
    make_folder(*image, image->root);
    return image.release(); // the caller's until iso_image_end
}

int iso_image_add_file(iso_image *image, const std::string &source, const std::string &destination,
                       iso_source control) {
    log_printf(LOG_DEBUG, "ISO_BURN: image add file, source <%s> dest <%s> control = %d\n",
               source.c_str(), destination.c_str(), control);
    if (image == nullptr) return ISO_BAD_IMAGE;
    posix::stat_record found;
    if (posix::stat(source.c_str(), &found) != 0 || (found.mode & posix::MODE_DIR) != 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: source file not found\n");
        return ISO_BAD_FILE;
    }
    const auto parsed = iso_parse_destination(destination);
    // A record has 32 bits for the size, so a file of 4 GiB or more can't be entered.
    if (!parsed || found.size > std::numeric_limits<std::uint32_t>::max()) {
        log_printf(LOG_DEBUG, "ISO_BURN: invalid destination file (%s)\n", destination.c_str());
        return ISO_BAD_FILE;
    }
    // With anything but ISO_KEEP the file passes to the image, which deletes it in the end.
    source_file file{source, control != ISO_KEEP, static_cast<std::uint32_t>(found.size),
                     found.modify_time};
    // Copied before the tree is touched, so a failure here has nothing to undo.
    if (control == ISO_COPY)
        if (const int status = copy_source(*image, file); status != ISO_OK) return status;
    iso_node *folder = nullptr;
    iso_node *made = nullptr;
    int status = find_or_make_folder(*image, parsed->folders, folder, made);
    if (status == ISO_OK) status = add(*image, *folder, parsed->name, file);
    // `add` fails before it enters the file, so only folders made for it have to go.
    if (status != ISO_OK && made != nullptr) remove_folder(*image, *made);
    // With ISO_COPY the path is that of the copy by now, so the user's file isn't touched. A
    // source handed over without a copy stays where it is after a failure.
    if (status != ISO_OK && control == ISO_COPY) posix::unlink(file.path.c_str());
    return status;
}

int iso_image_add_dir(iso_image *image, const std::string &source, const std::string &destination,
                      iso_source control) {
    if (image == nullptr) return ISO_BAD_IMAGE;
    posix::open_directory listing(source);
    if (!listing) return ISO_BAD_FILE;
    int first_error = ISO_OK;
    while (const posix::dir_entry *each = listing.next()) {
        const std::string name = std::string("/") + each->name;
        if (name == "/." || name == "/..") continue;
        // Folders of the image come into being only through the files in them, so an empty
        // directory leaves no trace.
        const auto add_it =
            (each->mode & posix::MODE_DIR) != 0 ? iso_image_add_dir : iso_image_add_file;
        // An error doesn't stop the rest: what can be added is added, and the first error is
        // returned.
        const int status = add_it(image, source + name, destination + name, control);
        if (first_error == ISO_OK) first_error = status;
    }
    return first_error;
}

int iso_image_get_info(const iso_image *image, iso_image_info *info) {
    if (image == nullptr) return ISO_BAD_IMAGE;
    if (info == nullptr) return ISO_BAD_PARAMETER;
    // Counted in sectors and reported in kB, hence the factor 2. `min` keeps the free space at 0
    // where the unsigned difference would wrap.
    const auto used = static_cast<std::uint32_t>(image->used_sectors());
    *info = {.used = 2 * used,
             .free = 2 * (image->capacity - std::min(used, image->capacity)),
             .files = image->files,
             .folders = image->folders,
             .volume = image->volume};
    return ISO_OK;
}

int iso_image_burn_progress(const iso_image *image, std::int32_t *progress) {
    // Takes no lock, so it doesn't wait for a burn that is going on.
    if (image == nullptr) return ISO_BAD_IMAGE;
    *progress = image->burn_progress;
    return ISO_OK;
}

int iso_image_verify_progress(const iso_image *image, std::int32_t *progress) {
    if (image == nullptr) return ISO_BAD_IMAGE;
    *progress = image->verify_progress;
    return ISO_OK;
}

int iso_image_end(iso_image *image) {
    if (image == nullptr) return ISO_BAD_IMAGE;
    log_printf(LOG_DEBUG, "ISO_BURN: image end\n");
    // Takes the image over, so the tree is freed on return, after the walk has used it. The
    // caller's pointer is invalid from then on.
    const std::unique_ptr<iso_image> ended(image);
    return iso_for_each_file(ended->root, [](const iso_node &file) {
        // Sources added with ISO_KEEP belong to the user and stay.
        if (!file.is_source_ours) return 0;
        log_printf(LOG_DEBUG, "ISO_BURN: removing file <%s>\n", file.source.c_str());
        // The result isn't looked at, so a file that can't be deleted doesn't keep the others from
        // being removed.
        posix::unlink(file.source.c_str());
        return 0;
    });
}
