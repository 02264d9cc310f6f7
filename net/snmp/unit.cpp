// How the unit itself is: memory, recording, threads, version, processors.
#include "net/snmp/mib.h"
#include "net/snmp/snmp.h"

#include "board/hwconfig/hwconfig.h"
#include "board/monitor/monitor.h"
#include "drives/setup/setup.h"
#include "platform/kernel/process.h"
#include "runtime/commands/commands.h"
#include "runtime/heap/heap.h"
#include "runtime/pools/pools.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "store/record/record.h"
#include "sysvars/core/core.h"

#include <bit>
#include <thread>

namespace snmp {

namespace {

value zero(int) {
    return std::int64_t{0};
}

// ---------------------------------------------------------------- memory

template <auto figure> value pool_kib(int) {
    return static_cast<std::int64_t>(pool_mallinfo().*figure >> 10);
}

template <bool is_size> value picture_heap(int) {
    std::uint32_t size = 0;
    std::uint32_t available = 0;
    heap_img_usage(&size, &available);
    return std::int64_t{is_size ? size : available};
}

constexpr object memory[] = {
    {{1}, kind::integer, zero},
    {{2}, kind::text, [](int) -> value { return "heap"; }},
    {{3}, kind::integer, pool_kib<&pool_figures::total>},
    {{4}, kind::integer, pool_kib<&pool_figures::free>},
    {{5}, kind::integer, pool_kib<&pool_figures::largest_free>},
    {{6}, kind::integer, picture_heap<false>},
    {{7}, kind::integer, picture_heap<true>},
    {{8},
     kind::integer,
     [](int) -> value {
         std::uint32_t total = 0;
         heap_pool_total_get(&total);
         return std::int64_t{total};
     }},
};

// ---------------------------------------------------------------- recording

int domain_count() {
    return std::popcount(drv_record_plan().domains);
}
constexpr table domain_rows{domain_count};

template <auto figure, bool a_second = false> value of_domain(int row) {
    const std::int64_t stored = record_last_minute(row == 0 ? 0 : 1).*figure;
    return a_second ? (stored + 30) / 60 : stored;
}

constexpr object domain_number[] = {
    {{}, kind::integer, [](int) -> value { return std::int64_t{domain_count()}; }},
};
constexpr object domains[] = {
    {{1, 1}, kind::integer, index_of, &domain_rows},
    {{1, 2}, kind::integer, of_domain<&record_minute::pictures>, &domain_rows},
    {{1, 3}, kind::integer, of_domain<&record_minute::pictures, true>, &domain_rows},
    {{1, 4}, kind::integer, of_domain<&record_minute::jpeg>, &domain_rows},
    {{1, 5}, kind::integer, of_domain<&record_minute::jpeg, true>, &domain_rows},
    {{1, 6}, kind::integer, of_domain<&record_minute::key>, &domain_rows},
    {{1, 7}, kind::integer, of_domain<&record_minute::key, true>, &domain_rows},
    {{1, 8}, kind::integer, of_domain<&record_minute::between>, &domain_rows},
    {{1, 9}, kind::integer, of_domain<&record_minute::between, true>, &domain_rows},
};

constexpr table camera_rows{sys_camera_count};

template <int domain, bool a_second = false> value of_camera(int row) {
    const std::int64_t stored =
        record_last_minute(domain).cameras.at(static_cast<std::size_t>(row));
    return a_second ? (stored + 30) / 60 : stored;
}

constexpr object camera_number[] = {
    {{}, kind::integer, [](int) -> value { return std::int64_t{sys_camera_count()}; }},
};
constexpr object cameras[] = {
    {{1, 1}, kind::integer, index_of, &camera_rows},
    {{1, 2}, kind::integer, of_camera<0>, &camera_rows},
    {{1, 3}, kind::integer, of_camera<1>, &camera_rows},
    {{1, 4}, kind::integer, of_camera<0, true>, &camera_rows},
    {{1, 5}, kind::integer, of_camera<1, true>, &camera_rows},
};

// ---------------------------------------------------------------- threads

recent<std::vector<kernel::thread_info>> threads{kernel::thread_list};
constexpr table thread_rows{[] { return static_cast<int>(threads.get().size()); }};

template <auto figure> value of_thread(int row) {
    const kernel::thread_info *const own = row_of(threads.get(), row);
    return own != nullptr ? value(figure(*own)) : value();
}
using thread = kernel::thread_info;

constexpr object thread_objects[] = {
    {{1}, kind::integer, [](int) -> value { return std::int64_t{thread_rows.rows()}; }},
    {{2, 1, 1},
     kind::integer,
     of_thread<[](const thread &own) { return std::int64_t{own.id}; }>,
     &thread_rows},
    {{2, 1, 2}, kind::text, of_thread<[](const thread &own) { return own.name; }>, &thread_rows},
    {{2, 1, 3},
     kind::integer,
     of_thread<[](const thread &own) { return static_cast<std::int64_t>(own.stack_size >> 10); }>,
     &thread_rows},
    {{2, 1, 4},
     kind::integer,
     of_thread<[](const thread &own) {
         return static_cast<std::int64_t>(
             kernel::process_stack_used(own.stack_base, own.stack_size) >> 10);
     }>,
     &thread_rows},
};

// ---------------------------------------------------------------- version

constexpr setter debugging_switch{
    [](const value &) { return 0; },
    [](const value &wanted) { set_debugging(std::get<std::int64_t>(wanted) != 0); },
    "write to versionDoDebugging not ASN_INTEGER\n",
};

constexpr object version[] = {
    {{1}, kind::integer, zero},
    {{2}, kind::text, [](int) -> value { return __DATE__ " " __TIME__; }},
    {{3},
     kind::text,
     [](int) -> value { return hw_config.display_name + ": " + hw_config.version; }},
    {{4},
     kind::integer,
     [](int) -> value { return std::int64_t{debugging()}; },
     nullptr,
     &debugging_switch},
};

// ---------------------------------------------------------------- processors

std::string percent(int tenths) {
    return str_printf("%2d.%1d", tenths / 10, tenths % 10);
}

constexpr table processor_rows{snmp_processors};

constexpr object processors[] = {
    {{1}, kind::integer, [](int) -> value { return std::int64_t{snmp_processors()}; }},
    {{2, 1, 1}, kind::integer, index_of, &processor_rows},
    {{2, 1, 2}, kind::text, [](int) -> value { return hw_config.display_name; }, &processor_rows},
    {{2, 1, 3},
     kind::text,
     [](int) -> value { return str_printf("%u cores", std::thread::hardware_concurrency()); },
     &processor_rows},
    {{2, 1, 4},
     kind::text,
     [](int row) -> value { return percent(snmp_processor_load(row).first); },
     &processor_rows},
    {{2, 1, 5},
     kind::text,
     [](int row) -> value { return percent(snmp_processor_load(row).second); },
     &processor_rows},
    {{3}, kind::integer, [](int) -> value { return std::int64_t{snmp_processors()}; }},
    {{4, 1, 1}, kind::integer, index_of, &processor_rows},
    {{4, 1, 2}, kind::integer, zero, &processor_rows}, // other boards have more to tell
    {{4, 1, 3}, kind::integer, zero, &processor_rows},
    {{4, 1, 4}, kind::integer, zero, &processor_rows},
    {{4, 1, 5}, kind::integer, zero, &processor_rows},
    {{4, 1, 6}, kind::integer, zero, &processor_rows},
    {{4, 1, 7}, kind::integer, zero, &processor_rows},
};

// This board has no replay devices of its own, and so no rows of them.
constexpr object replay_devices[] = {
    {{1}, kind::integer, zero}, {{3}, kind::integer, zero}, {{4}, kind::integer, zero},
    {{5}, kind::integer, zero}, {{6}, kind::integer, zero},
};

static_assert(in_order(memory) && in_order(domains) && in_order(cameras) &&
              in_order(thread_objects) && in_order(version) && in_order(processors));

} // namespace

std::span<const group> unit_groups() {
    static const group groups[] = {
        {"zrMemory", own_root({1, 1}), memory},
        {"zrRecordDomains", own_root({1, 2}), domain_number},
        {"domainTable", own_root({1, 3}), domains},
        {"zrCameras", own_root({1, 4}), camera_number},
        {"ppsTable", own_root({1, 5}), cameras},
        {"zrThreads", own_root({2}), thread_objects},
        {"zrVersion", own_root({2, 100}), version},
        {"zrCPU", own_root({5}), processors},
        {"zrLocalHost", own_root({6}), replay_devices},
    };
    return groups;
}

} // namespace snmp

int snmp_processors() {
    return 1;
}

snmp_load snmp_processor_load(int processor) {
    return processor == 0 ? snmp_load{.first = system_load()} : snmp_load{};
}
