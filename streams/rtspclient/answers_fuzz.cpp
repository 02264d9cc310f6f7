#include "streams/rtspclient/answers.h"
#include "streams/rtspclient/reports.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    using namespace rtsp_client;
    const std::string text(reinterpret_cast<const char *>(data), size);
    const description found = parse_description(text);
    control_url("rtsp://10.0.0.7/", found.control);
    parse_transport(field(text, "transport"));
    parse_transport(text);
    rtp_receiver receiver({.codec = found.codec, .begin = found.begin}, [](const auto &) {});
    rtcp_reporter reporter;
    reporter.hear({data, size}, 0);
    reporter.report(receiver, true);
    return 0;
}
