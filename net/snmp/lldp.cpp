// What the switch at the other end of the cable says, as every station expects to read it.
#include "net/snmp/mib.h"

#include "net/lldp/lldp.h"

namespace snmp {

namespace {

// ---------------------------------------------------------------- rows

// A neighbour's index begins with the time of its last change, so that stations may ask for news.
struct neighbour_row {
    numbers index;
    int port;
    const lldp_neighbour *neighbour;
};
struct address_row {
    numbers index;
    const lldp_neighbour::address *address;
};

struct view {
    std::vector<lldp_port> ports;
    lldp_totals totals;
    std::vector<neighbour_row> neighbours;
    std::vector<address_row> addresses;
    std::vector<numbers> own_addresses; // by the ports that have one
    std::vector<const lldp_port *> ports_of_addresses;
};

void add_address(numbers &index, int subtype, std::string_view address) {
    index.push_back(static_cast<number>(subtype));
    index.push_back(address.size());
    for (const char each : address) index.push_back(static_cast<unsigned char>(each));
}

std::string text_of(const ip_address &address) {
    return {address.begin(), address.end()};
}

view look() {
    view now{.ports = lldp_ports(),
             .totals = lldp_get_totals(),
             .neighbours = {},
             .addresses = {},
             .own_addresses = {},
             .ports_of_addresses = {}};
    std::ranges::sort(now.ports, std::less{}, &lldp_port::number);
    for (const lldp_port &port : now.ports) {
        if (port.address != ip_address{}) {
            add_address(now.own_addresses.emplace_back(), 1, text_of(port.address));
            now.ports_of_addresses.push_back(&port);
        }
        for (const lldp_neighbour &each : port.neighbours) {
            const numbers index{each.changed, static_cast<number>(port.number),
                                static_cast<number>(each.index)};
            now.neighbours.push_back({index, port.number, &each});
            for (const lldp_neighbour::address &address : each.addresses) {
                now.addresses.push_back({index, &address});
                add_address(now.addresses.back().index, address.subtype, address.value);
            }
        }
    }
    std::ranges::sort(now.neighbours, std::less{}, &neighbour_row::index);
    std::ranges::sort(now.addresses, std::less{}, &address_row::index);
    return now;
}
recent<view> latest{look};

constexpr table port_rows{[] { return static_cast<int>(latest.get().ports.size()); }};

template <auto rows> int count() {
    return static_cast<int>((latest.get().*rows).size());
}
template <auto rows> const numbers &index_in(int row) {
    static const numbers none;
    const auto *const own = row_of(latest.get().*rows, row);
    return own != nullptr ? own->index : none;
}
constexpr table neighbour_rows{count<&view::neighbours>, index_in<&view::neighbours>};
constexpr table address_rows{count<&view::addresses>, index_in<&view::addresses>};
constexpr table own_address_rows{count<&view::own_addresses>, [](int row) -> const numbers & {
                                     static const numbers none;
                                     const numbers *const own =
                                         row_of(latest.get().own_addresses, row);
                                     return own != nullptr ? *own : none;
                                 }};

// ---------------------------------------------------------------- values

value whole(std::int64_t figure) {
    return figure;
}

template <auto figure> value of_port(int row) {
    const lldp_port *const port = row_of(latest.get().ports, row);
    return port != nullptr ? value(figure(*port)) : value();
}
template <auto member> value port_count(int row) {
    return of_port<[](const lldp_port &port) { return std::int64_t{port.*member}; }>(row);
}
template <auto member> value total(int) {
    return whole(latest.get().totals.*member);
}
template <auto figure> value of_neighbour(int row) {
    const neighbour_row *const own = row_of(latest.get().neighbours, row);
    return own != nullptr ? value(figure(*own->neighbour)) : value();
}
template <auto member> value neighbour_text(int row) {
    return of_neighbour<[](const lldp_neighbour &each) { return each.*member; }>(row);
}
template <auto member> value neighbour_number(int row) {
    return of_neighbour<[](const lldp_neighbour &each) { return std::int64_t{each.*member}; }>(row);
}
template <auto figure> value of_address(int row) {
    const address_row *const own = row_of(latest.get().addresses, row);
    return own != nullptr ? value(figure(*own->address)) : value();
}

// The first capability is the lowest bit on the cable, and the highest one here.
std::string bits(unsigned capabilities) {
    std::string text(1, '\0');
    for (unsigned bit = 0; bit < 8; ++bit)
        if ((capabilities >> bit & 1) != 0)
            text[0] = static_cast<char>(static_cast<unsigned char>(text[0]) | 0x80U >> bit);
    return text;
}
template <auto member> value neighbour_bits(int row) {
    return of_neighbour<[](const lldp_neighbour &each) { return bits(each.*member); }>(row);
}

std::int64_t admin_status(const lldp_port &port) {
    constexpr std::int64_t by_ways[] = {4, 1, 2, 3}; // none, sends, receives, both
    return by_ways[(port.sends ? 1 : 0) + (port.receives ? 2 : 0)];
}

value nothing_to_say(int) {
    return std::string();
}
value no_object(int) {
    return numbers{0, 0};
}

// ---------------------------------------------------------------- what may be set

// Stations write these, and the unit keeps to its own ways.
constexpr int accept(const value &) {
    return 0;
}
constexpr void ignore(const value &) {}
constexpr setter ignored_number{accept, ignore, "SNMP: LLDP: write of no ASN_INTEGER\n"};
constexpr setter ignored_status{accept, ignore,
                                "write to lldpPortConfigAdminStatus not ASN_INTEGER\n"};
constexpr setter ignored_notification{
    accept, ignore, "write to lldpPortConfigNotificationEnable not ASN_INTEGER\n"};
constexpr setter ignored_pieces{accept, ignore, "SNMP: LLDP: write of no ASN_OCTET_STR\n"};
constexpr setter ignored_ports{
    [](const value &wanted) {
        constexpr std::size_t most = 2560;
        return std::get<std::string>(wanted).size() > most ? +WRONG_LENGTH : 0;
    },
    ignore, "write to lldpConfigManAddrPortsTxEnable not ASN_OCTET_STR\n"};
constexpr setter interval{[](const value &wanted) {
                              const std::int64_t seconds = std::get<std::int64_t>(wanted);
                              return seconds < 5 || seconds > 32768 ? +WRONG_VALUE : 0;
                          },
                          [](const value &wanted) {
                              lldp_set_interval(static_cast<int>(std::get<std::int64_t>(wanted)));
                          },
                          "write to lldpMessageTxInterval not integer\n"};

// ---------------------------------------------------------------- objects

constexpr auto port_number = port_count<&lldp_port::number>;
constexpr auto ports_name = of_port<[](const lldp_port &port) { return port.name; }>;

constexpr object configuration[] = {
    {{1}, kind::integer, [](int) { return whole(lldp_interval()); }, nullptr, &interval},
    {{2}, kind::integer, [](int) { return whole(4); }, nullptr, &ignored_number},
    {{3}, kind::integer, [](int) { return whole(2); }, nullptr, &ignored_number},
    {{4}, kind::integer, [](int) { return whole(2); }, nullptr, &ignored_number},
    {{5}, kind::integer, [](int) { return whole(0); }, nullptr, &ignored_number},
    {{6, 1, 1}, kind::integer, port_number, &port_rows},
    {{6, 1, 2}, kind::integer, of_port<admin_status>, &port_rows, &ignored_status},
    {{6, 1, 3}, kind::integer, [](int) { return whole(0); }, &port_rows, &ignored_notification},
    {{6, 1, 4}, kind::text, [](int) -> value { return "\xF0"; }, &port_rows, &ignored_pieces},
    {{7, 1, 1}, kind::text, nothing_to_say, &own_address_rows, &ignored_ports},
};

constexpr object statistics[] = {
    {{1}, kind::ticks, total<&lldp_totals::changed>},
    {{2}, kind::gauge, total<&lldp_totals::inserts>},
    {{3}, kind::gauge, total<&lldp_totals::deletes>},
    {{4}, kind::gauge, total<&lldp_totals::drops>},
    {{5}, kind::gauge, total<&lldp_totals::ageouts>},
    {{6, 1, 2}, kind::counter, port_count<&lldp_port::frames_sent>, &port_rows},
    {{7, 1, 2}, kind::counter, port_count<&lldp_port::frames_discarded>, &port_rows},
    {{7, 1, 3}, kind::counter, port_count<&lldp_port::frames_bad>, &port_rows},
    {{7, 1, 4}, kind::counter, port_count<&lldp_port::frames_received>, &port_rows},
    {{7, 1, 5}, kind::counter, port_count<&lldp_port::tlvs_discarded>, &port_rows},
    {{7, 1, 6}, kind::counter, port_count<&lldp_port::tlvs_unknown>, &port_rows},
    {{7, 1, 7}, kind::gauge, port_count<&lldp_port::aged_out>, &port_rows},
};

constexpr object own_system[] = {
    {{1}, kind::integer, [](int) { return whole(lldp_own_chassis_subtype); }},
    {{2},
     kind::text,
     [](int) {
         return of_port<[](const lldp_port &port) {
             return std::string(port.mac.begin(), port.mac.end());
         }>(0);
     }},
    {{3}, kind::text, [](int) -> value { return lldp_system_name(); }},
    {{4}, kind::text, [](int) -> value { return lldp_system_description(); }},
    {{5}, kind::text, [](int) -> value { return bits(lldp_own_capabilities); }},
    {{6}, kind::text, [](int) -> value { return bits(lldp_own_capabilities); }},
    {{7, 1, 2}, kind::integer, [](int) { return whole(lldp_own_port_subtype); }, &port_rows},
    {{7, 1, 3}, kind::text, ports_name, &port_rows},
    {{7, 1, 4}, kind::text, ports_name, &port_rows},
    {{8, 1, 1}, kind::integer, [](int) { return whole(1); }, &own_address_rows},
    {{8, 1, 2},
     kind::text,
     [](int row) -> value {
         const auto *const port = row_of(latest.get().ports_of_addresses, row);
         return port != nullptr ? value(text_of((*port)->address)) : value();
     },
     &own_address_rows},
    {{8, 1, 3}, kind::integer, [](int) { return whole(5); }, &own_address_rows}, // with its kind
    {{8, 1, 4}, kind::integer, [](int) { return whole(3); }, &own_address_rows},
    {{8, 1, 5},
     kind::integer,
     [](int row) -> value {
         const auto *const port = row_of(latest.get().ports_of_addresses, row);
         return port != nullptr ? whole((*port)->number) : value();
     },
     &own_address_rows},
    {{8, 1, 6}, kind::object, no_object, &own_address_rows},
};

constexpr object neighbours[] = {
    {{1, 1, 1}, kind::ticks, neighbour_number<&lldp_neighbour::changed>, &neighbour_rows},
    {{1, 1, 2},
     kind::integer,
     [](int row) -> value {
         const neighbour_row *const own = row_of(latest.get().neighbours, row);
         return own != nullptr ? whole(own->port) : value();
     },
     &neighbour_rows},
    {{1, 1, 3}, kind::integer, neighbour_number<&lldp_neighbour::index>, &neighbour_rows},
    {{1, 1, 4}, kind::integer, neighbour_number<&lldp_neighbour::chassis_subtype>, &neighbour_rows},
    {{1, 1, 5}, kind::text, neighbour_text<&lldp_neighbour::chassis>, &neighbour_rows},
    {{1, 1, 6}, kind::integer, neighbour_number<&lldp_neighbour::port_subtype>, &neighbour_rows},
    {{1, 1, 7}, kind::text, neighbour_text<&lldp_neighbour::port>, &neighbour_rows},
    {{1, 1, 8}, kind::text, neighbour_text<&lldp_neighbour::port_description>, &neighbour_rows},
    {{1, 1, 9}, kind::text, neighbour_text<&lldp_neighbour::system_name>, &neighbour_rows},
    {{1, 1, 10}, kind::text, neighbour_text<&lldp_neighbour::system_description>, &neighbour_rows},
    {{1, 1, 11}, kind::text, neighbour_bits<&lldp_neighbour::capabilities>, &neighbour_rows},
    {{1, 1, 12},
     kind::text,
     neighbour_bits<&lldp_neighbour::enabled_capabilities>,
     &neighbour_rows},
    {{2, 1, 1},
     kind::integer,
     of_address<[](const lldp_neighbour::address &each) { return std::int64_t{each.subtype}; }>,
     &address_rows},
    {{2, 1, 2},
     kind::text,
     of_address<[](const lldp_neighbour::address &each) { return each.value; }>,
     &address_rows},
    {{2, 1, 3},
     kind::integer,
     of_address<[](const lldp_neighbour::address &each) {
         return std::int64_t{each.interface_subtype};
     }>,
     &address_rows},
    {{2, 1, 4},
     kind::integer,
     of_address<[](const lldp_neighbour::address &each) { return std::int64_t{each.interface}; }>,
     &address_rows},
    {{2, 1, 5}, kind::object, no_object, &address_rows},
};
static_assert(in_order(configuration) && in_order(statistics) && in_order(own_system) &&
              in_order(neighbours));

numbers lldp_root(number part) {
    return {1, 0, 8802, 1, 1, 2, 1, part};
}

} // namespace

std::span<const group> lldp_groups() {
    static const group groups[] = {
        {"lldpConfiguration", lldp_root(1), configuration},
        {"lldpExtensions", lldp_root(5), {}},
        {"lldpLocalSystemData", lldp_root(3), own_system},
        {"lldpRemoteSystemsData", lldp_root(4), neighbours},
        {"lldpStatistics", lldp_root(2), statistics},
    };
    return groups;
}

} // namespace snmp
