// Brings the unit's objects to the agent library: which one a request means, and which comes next.
#include "net/snmp/agent.h"
#include "net/snmp/library.h"

#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <limits>
#include <optional>

namespace snmp {

namespace {

using number_span = std::span<const number>;

struct place {
    const object *what = nullptr;
    int row = 0;
};

int rows_of(const object &own) {
    return own.rows != nullptr ? own.rows->rows() : 1;
}

// There are three ways to count: a table with `index` compares the whole list, one without it
// numbers its rows from 1, so that row 0 has index 1, and an object without a table has only index
// 0.
bool has_index(const object &own, int row, number_span index) {
    if (own.rows != nullptr && own.rows->index != nullptr)
        return std::ranges::equal(own.rows->index(row), index);
    return index.size() == 1 && index[0] == static_cast<number>(own.rows != nullptr ? row + 1 : 0);
}

// The first row whose index comes after `index`, or is it where the caller takes that, too.
int next_row(const object &own, number_span index, bool inclusive) {
    if (index.empty()) return 0;
    const int rows = rows_of(own);
    if (own.rows != nullptr && own.rows->index != nullptr) {
        // The first match is the nearest one only if the rows stand in ascending order of their
        // indexes. Without a match the number of rows comes back, one past the last.
        for (int row = 0; row < rows; ++row) {
            const auto order = std::lexicographical_compare_three_way(own.rows->index(row).begin(),
                                                                      own.rows->index(row).end(),
                                                                      index.begin(), index.end());
            if (order > 0 || (order == 0 && inclusive)) return row;
        }
        return rows;
    }
    const number first = own.rows != nullptr ? 1 : 0;
    if (index[0] < first) return 0;
    // A longer index such as 3.5 comes after 3, so the row with index 3 no longer fits, even if
    // the caller would take an equal one.
    const bool takes_it = inclusive && index.size() == 1;
    // In a table of 5 rows index 3 leads to 3 - 1 + 1 = 3, the row with index 4; inclusive it's 2,
    // the row with index 3 itself. The limit comes before the cast, for a request may hold numbers
    // that don't fit an int.
    const number next = index[0] - first + (takes_it ? 0 : 1);
    return static_cast<int>(std::min(next, static_cast<number>(rows)));
}

// What stands behind the object's own number; nothing when it is another object's.
std::optional<number_span> behind(const object &own, number_span wanted) {
    const std::size_t depth = own.depth();
    if (wanted.size() < depth ||
        !std::equal(wanted.begin(), wanted.begin() + depth, own.place.begin()))
        return std::nullopt;
    // Empty, but not nullopt, when the name ends with the object's own number. It looks into the
    // caller's name and copies nothing.
    return wanted.subspan(depth);
}

bool comes_after(const object &own, number_span wanted) {
    return std::lexicographical_compare(wanted.begin(), wanted.end(), own.place.begin(),
                                        own.place.begin() + own.depth());
}

// ---------------------------------------------------------------- values

void give(netsnmp_variable_list &variable, kind type, const value &given) {
    const auto id = static_cast<u_char>(type);
    if (const auto *text = std::get_if<std::string>(&given)) {
        snmp_set_var_typed_value(&variable, id, text->data(), text->size());
    } else if (const auto *object_number = std::get_if<numbers>(&given)) {
        snmp_set_var_typed_value(&variable, id, object_number->data(),
                                 object_number->size() * sizeof(number));
    } else if (const auto *figure = std::get_if<std::int64_t>(&given)) {
        using word = std::numeric_limits<std::int32_t>;
        // Counters begin anew, and figures stay at the largest that there is.
        const long fitting = type == kind::integer
                                 ? std::clamp<std::int64_t>(*figure, word::min(), word::max())
                                 : *figure & 0xffffffff;
        // A counter of 4,294,967,301 goes out as 5, an integer of 3,000,000,000 as 2,147,483,647.
        // The library expects a long here.
        snmp_set_var_typed_value(&variable, id, &fitting, sizeof fitting);
    }
}

// Outside the root the result is empty too. For GETNEXT that fits: a name before the group leads
// to its first object.
number_span suffix_of(const netsnmp_variable_list &variable, const numbers &root) {
    const number_span all(variable.name, variable.name_length);
    if (all.size() < root.size() || !std::equal(root.begin(), root.end(), all.begin())) return {};
    return all.subspan(root.size());
}

std::optional<place> find(const group &own, number_span wanted, int *error) {
    *error = SNMP_NOSUCHOBJECT;
    for (const object &each : own.objects) {
        const auto index = behind(each, wanted);
        if (!index) continue;
        *error = SNMP_NOSUCHINSTANCE;
        const int rows = rows_of(each);
        // Rows without indexes of their own are found without a search.
        const bool is_numbered = each.rows == nullptr || each.rows->index == nullptr;
        const int first = is_numbered ? next_row(each, *index, true) : 0;
        // With numbered rows only one can fit: index 3 gives `first` 2. For 3.5 next_row() gives
        // the row after, which has_index() then turns away. Index 9 in a table of 5 rows gives 5,
        // and the loop doesn't run.
        for (int row = first; row < (is_numbered ? std::min(first + 1, rows) : rows); ++row)
            if (has_index(each, row, *index)) return place{&each, row};
    }
    return std::nullopt;
}

void answer(const group &own, netsnmp_request_info &request) {
    int error = 0;
    const auto found = find(own, suffix_of(*request.requestvb, own.root), &error);
    // A row that has no value just now ends like a missing one: find() has left
    // SNMP_NOSUCHINSTANCE in `error`.
    const value given = found ? found->what->get(found->row) : value();
    if (std::holds_alternative<std::monostate>(given))
        netsnmp_set_request_error(request.agent_req_info, &request, error);
    else
        give(*request.requestvb, found->what->type, given);
}

// Leaves the request as it is when nothing comes: the library then asks the next group.
void answer_next(const group &own, netsnmp_request_info &request) {
    const number_span wanted = suffix_of(*request.requestvb, own.root);
    // Relies on the objects standing in ascending order, for the first value found ends the
    // search. If the name lies inside an object, the search starts at the next row; if it lies
    // before the object, at row 0; if it lies behind, the object is skipped.
    for (const object &each : own.objects) {
        int row = 0;
        if (const auto index = behind(each, wanted))
            row = next_row(each, *index, request.inclusive != 0);
        else if (!comes_after(each, wanted))
            continue;
        for (const int rows = rows_of(each); row < rows; ++row) {
            const value given = each.get(row);
            if (std::holds_alternative<std::monostate>(given)) continue;
            numbers name = own.root;
            name.insert(name.end(), each.place.begin(), each.place.begin() + each.depth());
            if (each.rows != nullptr && each.rows->index != nullptr) {
                const numbers &index = each.rows->index(row);
                name.insert(name.end(), index.begin(), index.end());
            } else {
                name.push_back(each.rows != nullptr ? static_cast<number>(row) + 1 : 0);
            }
            // `wanted` looks into the name that is replaced here, so nothing may use it from now
            // on.
            snmp_set_var_objid(request.requestvb, name.data(), name.size());
            give(*request.requestvb, each.type, given);
            return;
        }
    }
}

// ---------------------------------------------------------------- setting

value value_of(const netsnmp_variable_list &variable) {
    // Whatever isn't an integer is taken as bytes, so the type has to be compared before, as
    // check() does.
    if (variable.type == ASN_INTEGER) return std::int64_t{*variable.val.integer};
    return std::string(reinterpret_cast<const char *>(variable.val.string), variable.val_len);
}

int check(const object &own, const netsnmp_variable_list &wanted) {
    if (own.set == nullptr) return SNMP_ERR_NOTWRITABLE;
    if (wanted.type != static_cast<u_char>(own.type)) {
        log_printf(LOG_DEBUG, "%s", own.set->wrong_kind);
        return WRONG_TYPE;
    }
    return own.set->check(value_of(wanted));
}

struct former_value {
    const object *what;
    value was;
};
constexpr const char *former_name = "former";

void set(const group &own, netsnmp_request_info &request, int phase) {
    int error = 0;
    const auto found = find(own, suffix_of(*request.requestvb, own.root), &error);
    if (!found)
        return void(
            netsnmp_set_request_error(request.agent_req_info, &request, SNMP_ERR_NOTWRITABLE));
    const object &what = *found->what;
    // The library takes a SET through these phases in turn: RESERVE1 may only refuse and must
    // change nothing, ACTION changes the value, and then COMMIT follows or, after a failure, UNDO.
    switch (phase) {
    case MODE_SET_RESERVE1:
        if (const int refused = check(what, *request.requestvb); refused != 0)
            netsnmp_set_request_error(request.agent_req_info, &request, refused);
        break;
    case MODE_SET_ACTION:
        // The old value must be kept before apply() replaces it. It hangs on the request, and the
        // library deletes it together with that. It is read from row 0, and apply() is told no
        // row, so this fits objects without a table.
        netsnmp_request_add_list_data(
            &request, netsnmp_create_data_list(
                          former_name, new former_value{&what, what.get(0)},
                          [](void *former) { delete static_cast<former_value *>(former); }));
        what.set->apply(value_of(*request.requestvb));
        break;
    case MODE_SET_UNDO:
        if (const auto *former = static_cast<const former_value *>(
                netsnmp_request_get_list_data(&request, former_name)))
            former->what->set->apply(former->was);
        break;
    // The value has been in force since ACTION; what remains is to have it stored.
    case MODE_SET_COMMIT: state_has_changed(); break;
    default: break;
    }
}

int handle(netsnmp_mib_handler *handler, netsnmp_handler_registration *,
           netsnmp_agent_request_info *info, netsnmp_request_info *requests) {
    const auto &own = *static_cast<const group *>(handler->myvoid);
    // The library knows no exceptions.
    return kernel::leave_later(
        [&] {
            for (netsnmp_request_info *each = requests; each != nullptr; each = each->next) {
                if (each->processed != 0) continue;
                if (info->mode == MODE_GET)
                    answer(own, *each);
                else if (info->mode == MODE_GETNEXT)
                    answer_next(own, *each);
                else
                    set(own, *each, info->mode);
            }
            // What went wrong with single requests is already noted in them.
            return SNMP_ERR_NOERROR;
        },
        SNMP_ERR_GENERR);
}

} // namespace

void register_group(const group &own) {
    netsnmp_mib_handler *const handler = netsnmp_create_handler(own.name, handle);
    if (handler == nullptr) return;
    // Only the address is kept, so the group must live as long as the agent answers; handle() gets
    // it back from here.
    handler->myvoid = const_cast<group *>(&own);
    netsnmp_handler_registration *const registration = netsnmp_handler_registration_create(
        own.name, handler, own.root.data(), own.root.size(), HANDLER_CAN_RWRITE);
    if (registration == nullptr || netsnmp_register_handler(registration) != MIB_REGISTERED_OK)
        log_printf(LOG_ERROR, "SNMP: %s can't be registered\n", own.name);
}

} // namespace snmp
