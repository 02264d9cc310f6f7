#include "drives/aoemon/commands.h"

#include "drives/aoemon/aoemon.h"
#include "runtime/commands/commands.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace {

// ---------------------------------------------------------------- answers

// Empty when nobody answers.
std::string ask() {
    std::array<char, 64> line{};
    return tn_prompt_line("? ", line.data(), line.size()) == 0 ? std::string(str_trim(line.data()))
                                                               : "";
}

std::optional<int> ask_number() {
    const std::string answer = ask();
    int number = 0;
    if (std::from_chars(answer.data(), answer.data() + answer.size(), number).ec != std::errc{})
        return std::nullopt;
    return number;
}

bool is_confirmed() {
    tn_printf("Do you want to continue (Y/N)?\r\n");
    return stricmp(ask().substr(0, 1), "y") == 0;
}

bool is_confirmed_twice() {
    if (!is_confirmed()) return false;
    tn_printf("Abort (A) or Continue(C)?");
    return stricmp(ask().substr(0, 1), "c") == 0;
}

bool is_asked_politely() {
    if (!is_confirmed_twice()) return false;
    tn_printf("Say \"Please\" ");
    return ask().starts_with("Please");
}

bool has_worked(int status) {
    if (status < 0) tn_printf("Action failed (%s)\r\n", aoe_error_text(status).c_str());
    return status >= 0;
}

// ---------------------------------------------------------------- lists

std::string capacity_text(std::uint64_t bytes) {
    constexpr std::array units{"B", "kB", "MB", "GB", "TB"};
    std::size_t unit = 0;
    for (; bytes > 9999 && unit + 1 < units.size(); ++unit) bytes /= 1024;
    return std::to_string(bytes) + " " + units.at(unit);
}

std::string failure(int status) {
    return std::string("FAILED (") + os_error_text(-status) + ")";
}

// What another system wrote there, for people who know it.
std::string foreign_text(const std::string &text, std::size_t most) {
    if (text.empty()) return "(no config string)";
    std::string shown, bytes;
    for (const char each : text.substr(0, most)) {
        shown += each >= ' ' && each <= '~' ? each : '.';
        bytes += str_printf("x%2.2X ", static_cast<unsigned char>(each));
    }
    return "config string = \"" + shown + "\" (" + bytes + ")";
}

std::string disk_line(const aoe_disk &disk) {
    if (disk.status < 0) return failure(disk.status);
    if (!disk.has_medium) return "NO MEDIA";
    if (!disk.text) return "CONFIG UNAVAIL";
    const std::string capacity = str_pad_right(capacity_text(disk.capacity), ' ', 10);
    if (!disk.ownership) return "FOREIGN   " + capacity + foreign_text(*disk.text, 8);
    return "VALID     " + capacity +
           str_printf("%-4d     %-4d      %-4d", disk.ownership->partitions(),
                      disk.own_partitions(), disk.free_partitions());
}

std::vector<std::string> list_disks() {
    tn_printf("AoE physical devices detected on network are:\r\n\r\n");
    auto names = aoe_disk_names();
    if (names.empty())
        tn_printf("No ATA-over-Ethernet disk drives detected\r\n");
    else
        tn_printf("Num  Device                   Status   Capacity NumParts PartsMine "
                  "PartsFree\r\n%s\r\n",
                  std::string(76, '=').c_str());
    int number = 0;
    for (const std::string &each : names)
        tn_printf("%s%s\r\n",
                  str_pad_right(str_printf("%-3d  %s", ++number, each.c_str()), ' ', 30).c_str(),
                  disk_line(aoe_look_at(each)).c_str());
    tn_printf("\r\n");
    return names;
}

std::string hex(const eeprom_mac &unit) {
    std::string text;
    for (const std::uint8_t byte : unit) text += uint_to_hex_str(byte, 2);
    return text;
}

std::string owner_line(const aoe_owner &owner) {
    if (owner.is_free()) return "no owner";
    if (owner.is_unusable()) return "invalid partition";
    if (owner.is_this_unit()) return "owner this server   \"" + owner.name + "\"";
    return "owner " + hex(owner.unit) +
           (owner.name.empty() ? "  (server name unknown)" : "  \"" + owner.name + "\"");
}

aoe_disk list_partitions(const std::string &name) {
    aoe_disk disk = aoe_look_at(name);
    tn_printf("Partitions present on AoE device are:\r\n\r\n");
    if (disk.status < 0) {
        tn_printf("Unable to access device %s (%s)\r\n", name.c_str(), os_error_text(-disk.status));
        return disk;
    }
    tn_printf("Device %s, total capacity = %s\r\n", name.c_str(),
              disk.has_medium ? capacity_text(disk.capacity).c_str() : "no media");
    if (!disk.text) {
        tn_printf("Unable to read config string from device %s\r\n", name.c_str());
    } else if (!disk.ownership) {
        tn_printf("  Foreign device, no ownership info available\r\n  %s\r\n",
                  foreign_text(*disk.text, 16).c_str());
    } else {
        tn_printf("Device configured with %d partitions\r\n", disk.ownership->partitions());
        for (int i = 0; i < disk.ownership->partitions(); ++i)
            tn_printf("Partition %d => %s\r\n", i + 1,
                      owner_line(disk.ownership->owners.at(static_cast<std::size_t>(i))).c_str());
    }
    tn_printf("\r\n");
    return disk;
}

std::string capacity_of(const aoe_drive &drive) {
    if (!drive.status) return "";
    if (*drive.status < 0) return failure(*drive.status);
    return drive.has_medium ? capacity_text(drive.capacity) : "NO MEDIA";
}

bool list_drives() {
    const auto drives = aoe_drives();
    tn_printf("AoE logical drives defined for this server are:\r\n\r\n");
    if (drives.empty())
        tn_printf("No AoE logical drives defined for this server\r\n");
    else
        tn_printf("LogicalDrive  Status             Capacity  PhysDevice           PartNum\r\n"
                  "%s\r\n",
                  std::string(71, '=').c_str());
    for (const aoe_drive &each : drives)
        tn_printf("%-8s%-25s%-10s%s  %d\r\n", each.name().c_str(), each.state.c_str(),
                  capacity_of(each).c_str(), each.device.c_str(), each.partition + 1);
    tn_printf("\r\n");
    return !drives.empty();
}

// ---------------------------------------------------------------- choices

std::optional<std::string> choose_disk(const char *purpose) {
    const auto names = list_disks();
    if (names.empty()) return std::nullopt;
    tn_printf("Enter number of AoE device to %s\r\n", purpose);
    const auto number = ask_number();
    if (!number) {
        tn_printf("No device specified\r\n");
        return std::nullopt;
    }
    if (*number >= 1 && *number <= static_cast<int>(names.size()))
        return names[static_cast<std::size_t>(*number - 1)];
    tn_printf("Invalid device number %d\r\n", *number);
    return std::nullopt;
}

// From 1.
std::optional<int> choose_partition(int most) {
    const auto number = ask_number();
    if (!number)
        tn_printf("No partition number specified\r\n");
    else if (*number < 1 || *number > most)
        tn_printf("Invalid partition number %d\r\n", *number);
    else
        return number;
    return std::nullopt;
}

bool has_partitions(const aoe_disk &disk, const char *wish) {
    if (disk.ownership && disk.ownership->partitions() > 0) return true;
    tn_printf("Foreign device, unable to %s.\r\n"
              "Device requires either initialising config string for video server use\r\n"
              "=> command AOE INITCONFIG\r\n"
              "Or reinitialising device with fdisk and format of all partitions\r\n"
              "=> command AOE FDISK\r\n",
              wish);
    return false;
}

int choose_drive(const char *purpose) {
    tn_printf("Enter name of AoE drive to be %s\r\n", purpose);
    const std::string name = str_upper_copy(ask());
    const int number = aoe_drive_number(name);
    if (name.empty()) {
        tn_printf("No drive specified\r\n");
    } else if (number < 0) {
        tn_printf("Invalid drive name %s\r\n", name.c_str());
    } else {
        const auto drives = aoe_drives();
        if (std::ranges::find(drives, number, &aoe_drive::number) != drives.end()) return number;
        tn_printf("Aoe drive %s is not defined\r\n", name.c_str());
    }
    return -1;
}

// ---------------------------------------------------------------- commands

void devices() {
    list_disks();
}

void drives() {
    list_drives();
}

void partitions() {
    if (const auto disk = choose_disk("show partition information for")) list_partitions(*disk);
}

void claim_partition(const std::string &device, int partition, bool force) {
    tn_printf("DEx logical drive number to use for installing drive? (0 to 63, -1 for "
              "auto-select)\r\n");
    const auto drive = ask_number();
    if (!drive) return void(tn_printf("No drive number specified\r\n"));
    if (*drive < -1 || *drive >= aoe_most_drives)
        return void(tn_printf("Invalid drive number %d\r\n", *drive));
    tn_printf("Device %s partition %d is to be claimed for use by this server\r\n", device.c_str(),
              partition);
    if (!is_confirmed()) return;
    const int number = aoe_claim(device, partition - 1, *drive, force);
    if (!has_worked(number)) return;
    tn_printf("AoE partition claimed successfully, using logical drive DE%d\r\n", number);
    list_drives();
}

void claim() {
    list_drives();
    const auto name = choose_disk("claim a free partition");
    if (!name) return;
    const aoe_disk disk = list_partitions(*name);
    if (!has_partitions(disk, "claim any partitions")) return;
    tn_printf("Select partition to be claimed for use by this server\r\n");
    const auto partition = choose_partition(disk.ownership->partitions());
    if (!partition) return;
    const aoe_owner &owner = disk.ownership->owners.at(static_cast<std::size_t>(*partition - 1));
    if (owner.is_free() || owner.is_this_unit()) return claim_partition(*name, *partition, false);
    tn_printf("Cannot claim partition %d, already owned by server %s %s\r\n", *partition,
              hex(owner.unit).c_str(), owner.name.c_str());
}

void force_claim() {
    list_drives();
    list_disks();
    tn_printf("Enter name of AoE device to claim partition from, format is \r\n"
              "AOEaabbccddeeffmmmmnnn, where aabbccddeeff is the device MAC address\r\n"
              "in hex, mmmm is major address in hex, nnn is minor address in decimal\r\n"
              "AoE device name?\r\n");
    const std::string name = str_upper_copy(ask());
    if (name.empty()) return void(tn_printf("No AoE device specified\r\n"));
    if (!aoe_is_disk_name(name))
        return void(tn_printf("Invalid AoE device name %s\r\n", name.c_str()));
    list_partitions(name);
    tn_printf("Partition number to be claimed for use by this server? (1 to %d)\r\n",
              aoe_most_partitions);
    if (const auto partition = choose_partition(aoe_most_partitions))
        claim_partition(name, *partition, true);
}

template <bool force> void release() {
    if (!list_drives())
        return void(tn_printf("Server has no AoE logical drives, cannot release a drive\r\n\r\n"));
    const int number = choose_drive("released");
    if (number < 0) return;
    tn_printf("Logical drive DE%d is to be released from this server.\r\n"
              "The drive will no longer be accessible for reading or writing.\r\n"
              "Other servers may take ownership of this AoE partition.\r\n",
              number);
    if (!is_confirmed_twice() || !has_worked(aoe_release(number, force))) return;
    tn_printf("AoE partition released successfully\r\n");
    list_drives();
}

void format() {
    if (!list_drives()) return;
    const int number = choose_drive("formatted");
    if (number < 0) return;
    tn_printf("Logical drive DE%d is to be formatted. This will delete\r\n"
              "all files and data currently on the drive.\r\n",
              number);
    if (is_confirmed_twice() && has_worked(aoe_format(number)))
        tn_printf("AoE partition formatted successfully.\r\n");
}

void fdisk() {
    const auto name = choose_disk("fdisk");
    if (!name) return;
    list_partitions(*name);
    tn_printf("This will destroy all partitions and delete all data on the device\r\n"
              "Any existing users of the device (which may include other video servers\r\n"
              "and computer systems on the network) will be affected.\r\n"
              "How many partitions do you want to split the device into (1 to %d)\r\n",
              aoe_most_partitions);
    const auto count = ask_number();
    if (!count) return void(tn_printf("No partition count specified\r\n"));
    if (*count < 1 || *count > aoe_most_partitions)
        return void(tn_printf("Invalid partition count %d\r\n", *count));
    tn_printf("\r\nDrive will be formatted with %d partitions\r\n", *count);
    if (is_asked_politely() && has_worked(aoe_fdisk(*name, *count)))
        tn_printf("AoE device partitioned and formatted successfully\r\n");
}

void init_config() {
    const auto name = choose_disk("initialise configuration");
    if (!name) return;
    list_partitions(*name);
    tn_printf("This will clear the configuration & ownership data for the device.\r\n"
              "No data on the logical partitions of the device will be lost,\r\n"
              "but any existing owners of partitions will be denied access.\r\n"
              "Any FOREIGN device will be made ready for video server usage.\r\n"
              "All existing users of the device (which may include other video\r\n"
              "servers and computer systems on the network) will be affected.\r\n");
    if (!is_asked_politely() || !has_worked(aoe_init_config(*name))) return;
    tn_printf("AoE device configuration initialised okay\r\n");
    list_disks();
}

void clear_partition() {
    const auto name = choose_disk("clear config entry for a partition");
    if (!name) return;
    const aoe_disk disk = list_partitions(*name);
    if (!has_partitions(disk, "clear any config string entry")) return;
    tn_printf("Select partition to clear config entry for\r\n");
    const auto partition = choose_partition(disk.ownership->partitions());
    if (!partition) return;
    tn_printf("This will clear the configuration & ownership data for partition %d\r\n"
              "of AoE device %s\r\n"
              "No data on the logical partition of the device will be lost,\r\n"
              "but any existing owner of the partition will be denied access.\r\n",
              *partition, name->c_str());
    if (!is_confirmed_twice() || !has_worked(aoe_clear_partition(*name, *partition - 1))) return;
    tn_printf("AoE partition configuration entry cleared okay\r\n");
    list_disks();
}

template <void (*run)()> int command(tn_session *) {
    run();
    return 0;
}

} // namespace

void aoe_add_commands() {
    const struct {
        const char *name;
        tn_handler handler;
        const char *help;
    } commands[] = {
        {"AOE DEVS", command<devices>, "Show list of detected AoE devices\r\n"},
        {"AOE PARTS", command<partitions>, "Show partition ownership for an AoE device\r\n"},
        {"AOE FDISK", command<fdisk>, "Partition and format an AoE device\r\n"},
        {"AOE LIST", command<drives>, "Show list of AoE partitions belonging to this server\r\n"},
        {"AOE CLAIM", command<claim>, "Claim free AoE partition for use by this server\r\n"},
        {"AOE FORCE CLAIM", command<force_claim>,
         "Force claim an AoE partition for use by this server\r\n"},
        {"AOE RELEASE", command<release<false>>,
         "Release AoE partition previously used by this server\r\n"},
        {"AOE FORCE RELEASE", command<release<true>>,
         "Force release of AoE partition used by this server\r\n"},
        {"AOE FORMAT", command<format>, "Format AoE partition belonging to this server\r\n"},
        {"AOE INITCONFIG", command<init_config>,
         "Initialise configuration of an AoE device.\r\n"
         "\t\t\t\t\tAny existing ownership of partitions is cancelled\r\n"
         "\t\t\t\t\tbut existing data on the disk is preserved.\r\n"},
        {"AOE CLRPARTCONFIG", command<clear_partition>,
         "Clear configuration for single partition of an AoE device\r\n"},
    };
    for (const auto &each : commands) tn_cmd_add(each.name, each.handler, each.help);
}
