#include "net/dhcp/dhcp.h"

#include "net/ipv4/ipv4.h"
#include "platform/kernel/kernel.h"

#include <gtest/gtest.h>

namespace {

using namespace dhcp;

constexpr ip_address office{10, 1, 0, 1};
constexpr std::array<std::uint8_t, 6> hardware = {2, 0, 0, 0, 0, 9};
constexpr std::uint32_t hour = 3600;

// A server that knows one network, or a network without one.
class server : public dhcp_link {
  public:
    ip_address address = office;
    bool is_silent = false;
    bool refuses_strangers = false; // else it keeps silent about leases that it doesn't know
    std::vector<kind> heard;
    std::optional<ip_address> asked_alone; // by the last message that wasn't for everybody

    ip_address client() const { return {address[0], address[1], address[2], 50}; }

    bool send(const message &from, const ip_address *to) override {
        heard.push_back(from.type());
        if (to != nullptr) asked_alone = *to;
        const auto copy = decode(encode(from));
        if (is_silent || !copy) return true;
        const ip_address wanted = copy->options.contains(requested_address)
                                      ? copy->address(requested_address)
                                      : copy->client;
        const bool knows = copy->type() == kind::discover || wanted == client();
        if (!knows && !refuses_strangers) return true;
        message reply = *copy;
        reply.op = 2;
        reply.own = knows ? client() : ip_none;
        reply.options.clear();
        const kind type = copy->type() == kind::discover ? kind::offer
                          : knows                        ? kind::ack
                                                         : kind::nak;
        const std::array<std::uint8_t, 1> type_byte = {static_cast<std::uint8_t>(type)};
        reply.set(message_type, type_byte);
        reply.set(server_id, address);
        reply.set(gateway, address);
        reply.set(domain_name, "site");
        reply.set(lease_time, std::array<std::uint8_t, 4>{0, 0, hour >> 8, hour & 0xff});
        answer_ = reply;
        return true;
    }

    std::optional<message> receive(int patience_ms) override {
        if (!answer_) kernel::advance(patience_ms);
        return std::exchange(answer_, std::nullopt);
    }

  private:
    std::optional<message> answer_;
};

class DhcpClient : public testing::Test {
  protected:
    void SetUp() override { ASSERT_EQ(client.run(there), DHCP_BOUND); }

    server there;
    dhcp_client client{hardware, "unit-E0"};
};

TEST_F(DhcpClient, GetsALeaseAndRenewsItAtHalfTime) {
    EXPECT_EQ(client.lease().address, there.client());
    EXPECT_EQ(client.lease().netmask, (ip_address{255, 0, 0, 0})) << "none was given";
    EXPECT_EQ(client.lease().gateway, office);
    EXPECT_EQ(client.lease().domain_name, "site");
    kernel::advance(hour * 1000 / 2 - 1);
    EXPECT_FALSE(client.needs_attention());
    kernel::advance(1);
    for (int renewal = 0; renewal < 3; ++renewal) {
        EXPECT_TRUE(client.needs_attention());
        EXPECT_EQ(client.run(there), DHCP_BOUND);
        EXPECT_FALSE(client.needs_attention());
        kernel::advance(hour * 1000 / 2);
    }
    EXPECT_EQ(there.asked_alone, office);
}

TEST_F(DhcpClient, KeepsTheLeaseUntilItsTimeIsOverThoughNobodyAnswers) {
    there.is_silent = true;
    int rounds = 0;
    while (client.state() == DHCP_BOUND) {
        kernel::advance(5000);
        if (client.needs_attention()) client.run(there), ++rounds;
    }
    EXPECT_EQ(client.state(), DHCP_UNBOUND);
    EXPECT_GT(rounds, 5);
    EXPECT_LT(rounds, 40) << "it asks all the time";
    EXPECT_EQ(client.run(there), DHCP_FAILED);
    there.is_silent = false;
    EXPECT_EQ(client.run(there), DHCP_BOUND);
}

TEST_F(DhcpClient, AfterTheLinkWasGoneItAsksWhetherTheLeaseHolds) {
    there.heard.clear();
    client.doubt();
    EXPECT_TRUE(client.needs_attention());
    EXPECT_EQ(client.run(there), DHCP_BOUND);
    EXPECT_EQ(there.heard, std::vector{kind::request});

    there.is_silent = true;
    client.doubt();
    EXPECT_EQ(client.run(there), DHCP_BOUND);
    EXPECT_EQ(client.lease().address, there.client()) << "nobody answered";
    EXPECT_FALSE(client.needs_attention());
    kernel::advance(60'000);
    EXPECT_TRUE(client.needs_attention()) << "a switch may have held it all back";

    for (const bool refuses : {false, true}) {
        server elsewhere;
        elsewhere.address = {10, 2, refuses, 1};
        elsewhere.refuses_strangers = refuses;
        client.doubt();
        EXPECT_EQ(client.run(elsewhere), DHCP_BOUND);
        EXPECT_EQ(client.lease().address, elsewhere.client());
    }
}

TEST_F(DhcpClient, TakesNoAddressThatIsntForMachines) {
    for (const std::uint8_t first : {0, 127, 239}) {
        server odd;
        odd.address = {first, 0, 0, 1};
        EXPECT_EQ(dhcp_client(hardware, "").run(odd), DHCP_FAILED) << int{first};
    }
}

TEST(DhcpMessage, OptionsGoOnInTheFieldsForNames) {
    message plain;
    plain.hardware = hardware;
    plain.set(overload, std::array<std::uint8_t, 1>{3});
    plain.set(host_name, "cam");
    std::vector<std::uint8_t> bytes = encode(plain);
    const auto put = [&](std::size_t at, std::initializer_list<std::uint8_t> option) {
        std::copy(option.begin(), option.end(), bytes.begin() + static_cast<std::ptrdiff_t>(at));
    };
    put(108, {12, 3, 'e', 'r', 'a', 255});
    put(44, {1, 4, 255, 255, 0, 0, 255});
    const auto read = decode(bytes);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->text(host_name), "camera") << "one option in two pieces";
    EXPECT_EQ(read->address(subnet_mask), (ip_address{255, 255, 0, 0}));

    bytes.resize(242); // in the middle of an option
    EXPECT_TRUE(decode(bytes));
    bytes.resize(239);
    EXPECT_FALSE(decode(bytes));
}

} // namespace
