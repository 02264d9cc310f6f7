// Questions to other machines' agents.
#include "net/snmp/agent.h"
#include "net/snmp/library.h"
#include "net/snmp/snmp.h"

#include "net/hosts/hosts.h"
#include "net/ipv4/ipv4.h"
#include "net/ping/ping.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <charconv>
#include <iterator>
#include <memory>
#include <optional>
#include <sstream>

namespace snmp {

namespace {

char own_community[64] = "tormek";

constexpr int snmp_port = 161;

// "udp:192.168.0.9:161": the library would also take files and programs for a peer.
std::optional<std::string> transport_to(const std::string &peer) {
    const std::size_t colon = peer.find(':');
    const std::string name = peer.substr(0, colon);
    const auto address = net_look_up("SNMP_GET", name);
    if (!address) return std::nullopt;
    int port = sock_port_at(*address, snmp_port);
    if (colon != peer.npos) {
        const char *const end = peer.data() + peer.size();
        const auto [behind, error] = std::from_chars(peer.data() + colon + 1, end, port);
        if (error != std::errc() || behind != end || port < 1 || port > 65535) return std::nullopt;
    }
    if (ping_host(name.c_str(), {.timeout_ms = 10'000}) == 0) return std::nullopt;
    return "udp:" + ip_text(*address) + ":" + std::to_string(port);
}

struct pdu_end {
    void operator()(netsnmp_pdu *pdu) const { snmp_free_pdu(pdu); }
};
using pdu_owner = std::unique_ptr<netsnmp_pdu, pdu_end>;

class session {
  public:
    session(const std::string &place, const std::string &version, std::string community) {
        const os_mutex_guard alone(library_lock);
        netsnmp_session settings;
        snmp_sess_init(&settings);
        std::string peer = place;
        settings.version = version == "2" ? SNMP_VERSION_2c : SNMP_VERSION_1;
        settings.peername = peer.data();
        settings.community = reinterpret_cast<u_char *>(community.data());
        settings.community_len = community.size();
        handle_ = snmp_sess_open(&settings);
    }
    ~session() {
        const os_mutex_guard alone(library_lock);
        if (handle_ != nullptr) snmp_sess_close(handle_);
    }
    session(const session &) = delete;
    session &operator=(const session &) = delete;
    explicit operator bool() const { return handle_ != nullptr; }

    // Null when nobody answers.
    pdu_owner ask(int command, const numbers &object) const {
        const kernel::cancel_hold hold; // the library knows where the answer goes
        reply own;
        {
            const os_mutex_guard alone(library_lock);
            pdu_owner question(snmp_pdu_create(command));
            if (question == nullptr) return nullptr;
            snmp_add_null_var(question.get(), object.data(), object.size());
            if (snmp_sess_async_send(handle_, question.get(), take, &own) == 0) return nullptr;
            static_cast<void>(question.release()); // it is the library's now
        }
        while (!own.is_over) wait();
        return std::move(own.answer);
    }

  private:
    struct reply {
        pdu_owner answer;
        bool is_over = false;
    };

    static int take(int event, netsnmp_session *, int, netsnmp_pdu *pdu, void *waiting) {
        auto &own = *static_cast<reply *>(waiting);
        if (event == NETSNMP_CALLBACK_OP_CONNECT || event == NETSNMP_CALLBACK_OP_RESEND) return 1;
        if (event == NETSNMP_CALLBACK_OP_RECEIVED_MESSAGE && pdu->command == SNMP_MSG_RESPONSE)
            own.answer.reset(snmp_clone_pdu(pdu));
        own.is_over = true;
        return 1;
    }

    // For an answer, or until it's time to ask again.
    void wait() const {
        int files = 0;
        netsnmp_large_fd_set wanted;
        netsnmp_large_fd_set_init(&wanted, FD_SETSIZE);
        timeval patience{1, 0};
        int waits_for_ever = 0;
        {
            const os_mutex_guard alone(library_lock);
            snmp_sess_select_info2(handle_, &files, &wanted, &patience, &waits_for_ever);
        }
        int count = 0;
        {
            const kernel::outside_kernel waiting;
            count = netsnmp_large_fd_set_select(files, &wanted, nullptr, nullptr, &patience);
        }
        const os_mutex_guard alone(library_lock);
        if (count > 0)
            snmp_sess_read2(handle_, &wanted);
        else
            snmp_sess_timeout(handle_);
        netsnmp_large_fd_set_cleanup(&wanted);
    }

    void *handle_ = nullptr;
};

std::optional<numbers> parse(const std::string &text) {
    const os_mutex_guard alone(library_lock);
    numbers object(MAX_OID_LEN);
    std::size_t length = object.size();
    if (read_objid(text.c_str(), object.data(), &length) == 0) return std::nullopt;
    object.resize(length);
    return object;
}

std::string text_of(const netsnmp_variable_list &variable) {
    u_char *text = nullptr;
    std::size_t size = 0;
    std::size_t length = 0;
    std::string result;
    const os_mutex_guard alone(library_lock);
    if (sprint_realloc_variable(&text, &size, &length, 1, variable.name, variable.name_length,
                                &variable) != 0)
        result.assign(reinterpret_cast<const char *>(text), length);
    std::free(text);
    return result;
}

bool is_exception(const netsnmp_variable_list &variable) {
    return variable.type == SNMP_NOSUCHOBJECT || variable.type == SNMP_NOSUCHINSTANCE ||
           variable.type == SNMP_ENDOFMIBVIEW;
}

numbers name_of(const netsnmp_variable_list &variable) {
    return {variable.name, variable.name + variable.name_length};
}

snmp_outcome get(const session &peer, const numbers &object, const snmp_reader &reader) {
    const pdu_owner answer = peer.ask(SNMP_MSG_GET, object);
    if (answer == nullptr) return snmp_outcome::unreachable;
    if (answer->errstat != SNMP_ERR_NOERROR) {
        log_printf(LOG_DEBUG, "SNMP_GET: error getting response, error %ld\n", answer->errstat);
        return snmp_outcome::refused;
    }
    for (const auto *each = answer->variables; each != nullptr; each = each->next_variable)
        if (!reader(text_of(*each))) break;
    return snmp_outcome::answered;
}

class walker {
  public:
    walker(const session &peer, numbers end, const snmp_reader &reader)
        : peer_(peer), end_(std::move(end)), reader_(reader) {}

    snmp_outcome run(const numbers &begin) {
        at_ = begin;
        for (;;) {
            const pdu_owner answer = peer_.ask(SNMP_MSG_GETNEXT, at_);
            if (answer == nullptr) {
                log_printf(LOG_DEBUG, "SNMP_GET timeout in walk\n");
                return lines_ > 0 ? snmp_outcome::answered : snmp_outcome::unreachable;
            }
            if (answer->errstat != SNMP_ERR_NOERROR) {
                log_printf(LOG_DEBUG, "SNMP_GET: WALK error %ld, stopping\n", answer->errstat);
                break;
            }
            if (!take(answer->variables)) break;
        }
        // A single value is nobody's subtree.
        return lines_ > 0 ? snmp_outcome::answered : get(peer_, begin, reader_);
    }

  private:
    bool take(const netsnmp_variable_list *variable) {
        if (variable == nullptr) return false;
        for (; variable != nullptr; variable = variable->next_variable) {
            const numbers name = name_of(*variable);
            if (is_exception(*variable) || name >= end_) return false;
            if (name <= at_) {
                log_printf(LOG_DEBUG, "SNMP_GET: Error OID not increasing\n");
                return false;
            }
            ++lines_;
            if (!reader_(text_of(*variable))) return false;
            at_ = name;
        }
        return true;
    }

    const session &peer_;
    const numbers end_;
    const snmp_reader &reader_;
    numbers at_;
    int lines_ = 0;
};

std::string text_of(const numbers &object) {
    std::string text;
    for (const number each : object) text += "." + std::to_string(each);
    return text;
}

template <typename Work>
snmp_outcome with_session(const char *what, const snmp_question &question, Work work) {
    if (!is_ready()) return snmp_outcome::not_ready;
    if (question.version == "3")
        log_printf(LOG_DEBUG, "SNMP_GET: snmpv3 client not supported yet\n");
    const auto object = parse(question.oid);
    if (!object) return snmp_outcome::refused;
    const auto place = transport_to(question.peer);
    if (!place) {
        log_printf(LOG_DEBUG, "SNMP_GET: cannot reach peer\n");
        return snmp_outcome::unreachable;
    }
    log_printf(LOG_DEBUG, "SNMP_GET: %s oid %s, peer %s\n", what, text_of(*object).c_str(),
               place->c_str());
    std::string community = question.community;
    if (community.empty()) {
        const sv_guard texts;
        community = own_community;
    }
    const session peer(*place, question.version, community);
    if (!peer) {
        log_printf(LOG_DEBUG, "SNMP_GET: failed to obtain session handle\n");
        return snmp_outcome::not_ready;
    }
    return work(peer, *object);
}

// ---------------------------------------------------------------- the console

int get_command(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    std::istringstream typed(session->line);
    const std::vector<std::string> words{std::istream_iterator<std::string>(typed), {}};
    if (words.size() < 4) {
        std::fprintf(out, "Usage: snmp-get <peer> <oid> <SNMP version> <community string>\r\n");
        return 0;
    }
    const snmp_question question{words[1], words[2], words[3],
                                 words.size() > 4 ? words[4] : "public"};
    if (question.version == "3")
        std::fprintf(out, "SNMPv3 client not supported, default to SNMPv1\r\n");
    const snmp_outcome outcome = snmp_get(question, [&](const std::string &line) {
        return std::fprintf(out, "%s\r\n", line.c_str()) >= 0;
    });
    constexpr const char *reasons[] = {"", "There is no such value", "Nobody answers",
                                       "SNMP hasn't started yet"};
    if (outcome != snmp_outcome::answered)
        std::fprintf(out, "%s\r\n", reasons[static_cast<int>(outcome)]);
    return 0;
}

int profile_command(tn_session *) {
    for (int i = 0; i < snmp_processors(); ++i) {
        const snmp_load load = snmp_processor_load(i);
        std::fprintf(OS_THREAD_STDOUT_GET(), "CPU%d: Master %2d.%1d, Slave %2d.%1d\r\n", i,
                     load.first / 10, load.first % 10, load.second / 10, load.second % 10);
    }
    return 0;
}

} // namespace

} // namespace snmp

using namespace snmp;

snmp_outcome snmp_get(const snmp_question &question, const snmp_reader &reader) {
    return with_session("GET", question, [&](const session &peer, const numbers &object) {
        return get(peer, object, reader);
    });
}

snmp_outcome snmp_walk(const snmp_question &question, const std::string &end,
                       const snmp_reader &reader) {
    return with_session("WALK", question, [&](const session &peer, const numbers &object) {
        std::optional<numbers> last = end == "auto" ? object : parse(end);
        if (!last) return snmp_outcome::refused;
        if (end == "auto") ++last->back();
        return walker(peer, std::move(*last), reader).run(object);
    });
}

void snmp_settings_init() {
    static const sv_definition table[] = {
        {"snmp_community", SV_STRING | SV_NO_ECHO, own_community, sizeof own_community, 1, nullptr,
         "Community with which the unit's pages ask other machines by SNMP"},
    };
    sv_register(SV_NETWORK, table);
    tn_cmd_add("SNMP-GET", get_command,
               "<peer> <oid> <SNMP version> <community string> execute SNMP GET command\r\n");
    tn_cmd_takes_secrets("SNMP-GET");
    tn_cmd_add("CPUPROF", profile_command, "CPU Profile\r\n");
}
