// "/tool/aud": the sound interface as files.
#include "streams/sounddev/sounddev.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "streams/audio/audio.h"
#include "vout/aci/aci.h"

#include <charconv>
#include <optional>
#include <string>
#include <vector>

namespace {

constexpr std::size_t sample_size = sizeof(std::int16_t);

int refuse(int error) {
    os_error() = error;
    return -1;
}

std::optional<int> number_behind(std::string_view name, std::string_view word) {
    if (!name.starts_with(word)) return {};
    name.remove_prefix(word.size());
    int number = 0;
    const char *const end = name.data() + name.size();
    const auto [rest, error] = std::from_chars(name.data(), end, number);
    if (error != std::errc() || rest != end || number < 0) return {};
    return number;
}

bool is_there(std::uint64_t channels, int number) {
    return number < 64 && (channels >> number & 1) != 0;
}

int store(int result, void *argument) {
    if (result >= 0 && argument != nullptr) *static_cast<std::int32_t *>(argument) = result;
    return result < 0 ? -1 : 0;
}

} // namespace

int aud_open(const char *path, int flags) {
    const std::string whole = path;
    const std::size_t separator = whole.find_last_of("/\\");
    if (separator == std::string::npos) {
        log_printf(LOG_DEBUG, "AUD_DRV_ACI: Could not parse filename %s\n", path);
        return refuse(OS_ENOENT);
    }
    const std::string name = str_upper_copy(whole.substr(separator + 1));
    const auto input = number_behind(name, "IN");
    const auto output = number_behind(name, "OUT");
    if (!(input && is_there(hw_config.audio_inputs, *input)) &&
        !(output && is_there(hw_config.audio_outputs, *output))) {
        log_printf(LOG_DEBUG, "AUD_DRV_ACI: Bad audio channel name (%s)\n", name.c_str());
        return refuse(OS_ENOENT);
    }
    if (input && (flags & posix::RDWR) != posix::RDONLY)
        log_printf(LOG_DEBUG, "AUD_DRV_ACI: Warning, %s opened for writing\n", name.c_str());
    if (output && (flags & posix::RDWR) != posix::WRONLY)
        log_printf(LOG_DEBUG, "AUD_DRV_ACI: Warning, %s opened for reading\n", name.c_str());
    const int handle = aci_open_stream(input ? *input : *output, input ? ACI_INPUT : ACI_OUTPUT);
    return handle >= 0 ? handle : refuse(OS_EBUSY);
}

int aud_close(int handle) {
    if (aci_close_stream(handle) == 0) return 0;
    log_printf(LOG_DEBUG, "AUD_DRV: Error closing ACI stream\r\n");
    return refuse(OS_EBADF);
}

int aud_read(int handle, void *buffer, std::size_t length) {
    if (length < sample_size) return 0;
    const int count = aci_read_stream(handle, static_cast<std::int16_t *>(buffer),
                                      static_cast<int>(length / sample_size));
    if (count >= 0) return count * static_cast<int>(sample_size);
    log_printf(LOG_DEBUG, "AUD_DRV: Error reading from ACI stream (%d)\r\n", count);
    return refuse(OS_EBADF);
}

int aud_write(int handle, const void *buffer, std::size_t length) {
    if (length % sample_size != 0) log_printf(LOG_DEBUG, "ACI_DRV: Badly aligned write\n");
    if (length < sample_size) return 0;
    const int count = aci_write_stream(handle, static_cast<const std::int16_t *>(buffer),
                                       static_cast<int>(length / sample_size));
    if (count >= 0) return count * static_cast<int>(sample_size);
    log_printf(LOG_DEBUG, "AUD_DRV: Error writing to ACI stream (%d)\r\n", count);
    return refuse(OS_EBADF);
}

int aud_ioctl(int handle, std::uint32_t request, void *argument) {
    const auto control = [=](int code) {
        if (argument == nullptr) return refuse(OS_EINVAL);
        return aci_stream_control(handle, code, *static_cast<const std::int32_t *>(argument));
    };
    const auto set_rate = [=](int code) {
        if (argument == nullptr) return refuse(OS_EINVAL);
        return aci_control(handle, code, *static_cast<const std::int32_t *>(argument));
    };
    switch (request) {
    case AUDIO_PURGE:
    case AUDIO_PURGE_ALT: return aci_stream_control(handle, ACI_PURGE, 0);
    case AUDIO_COUNT: return store(aci_stream_control(handle, ACI_COUNT, 0), argument);
    case AUDIO_SET_OUT_LEVEL: return control(ACI_OUT_LEVEL);
    case AUDIO_SET_OUT_DAMPING: return control(ACI_OUT_DAMPING);
    case AUDIO_SET_LEVEL: return control(ACI_LEVEL);
    case AUDIO_SET_IN_MODE: return control(ACI_BOOST);
    case AUDIO_CTRL_265: return control(ACI_AUTOMATIC_LEVEL);
    case AUDIO_CTRL_264: return control(ACI_BIAS);
    case AUDIO_CTRL_262: return control(ACI_SOURCE);
    case AUDIO_CTRL_266: return control(ACI_ADC_MODE);
    case AUDIO_CTRL_263: return control(ACI_HIGH_PASS);
    case AUDIO_SET_RATE: return set_rate(ACI_SET_RATE);
    case AUDIO_SET_TEST_RATE: return set_rate(ACI_SET_OWN_RATE);
    case AUDIO_GET_RATE: return store(aci_control(handle, ACI_GET_RATE, 0), argument);
    default: return refuse(OS_ENOTSUP);
    }
}
