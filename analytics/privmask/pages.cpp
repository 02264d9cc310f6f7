// "priv_mask.cgi" and "bitmap.cgi": private areas, and the bitmaps that analytics work with, as
// pages draw them.
#include "analytics/privmask/internal.h"

#include "fs/tree/tree.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"
#include "web/http/http.h"
#include "web/realms/realms.h"
#include "web/server/target.h"

#include <algorithm>

namespace privacy_masks {

namespace {

constexpr cgi_argument arguments[] = {
    {"cam"}, {"file"}, {"width"}, {"height"}, {"data"}, {"delete", "0"},
};

constexpr const char *bitmap_folder = "/SAFE_UPD/appdrive/analytics/bitmaps/";

// The name is appended to a folder, so it must not hold a separator or a drive's colon, nor start
// with a dot. The size is checked first, as substr() would throw on a name shorter than the
// ending. "A.PBM" passes, ".pbm" alone doesn't. Characters are compared unsigned, or those from
// 128 on would be taken for control characters.
bool is_plain_name(std::string_view name) {
    constexpr std::string_view ending = ".pbm";
    constexpr std::size_t longest = 63;
    return name.size() > ending.size() && name.size() <= longest &&
           stricmp(name.substr(name.size() - ending.size()), ending) == 0 &&
           name.find_first_of("/\\:*?\"<>|") == name.npos && name[0] != '.' &&
           std::ranges::none_of(name, [](unsigned char each) { return each < ' '; });
}

void refuse_file(const http_request &request, const char *function) {
    log_printf(LOG_DEBUG, "PRIV_MASK: %s invalid file parameter '%s'\n", function,
               loggable(request.value("file")).c_str());
    http_send_response_code(request.socket, HTTP_BAD_REQUEST);
}

// The bitmap of the request: none, and an answer, when its size or its data are wrong.
std::optional<pbm_bitmap> sent_bitmap(const http_request &request, const char *function) {
    // The size is checked before anything is decoded, and the data must then have exactly the
    // bytes that size needs: one too few or too many is refused. Callers must not answer again
    // when they get none.
    pbm_bitmap bitmap{request.number("width"), request.number("height"), {}};
    if (pbm_is_size(bitmap.width, bitmap.height)) {
        std::string text = request.value("data");
        std::ranges::replace(text, ' ', '+'); // as "+" arrives from those who don't encode it
        bitmap.rows = web_base64_decode(text);
        if (bitmap.rows.size() == bitmap.size()) return bitmap;
    }
    // Data of the wrong length end here too, so the size in the log may be a valid one.
    log_printf(LOG_DEBUG, "PRIV_MASK: %s invalid dimensions %dx%d\n", function, bitmap.width,
               bitmap.height);
    http_send_response_code(request.socket, HTTP_BAD_REQUEST);
    return std::nullopt;
}

// Repeats the numbers as they were understood, leaving out empty arguments: deleting the mask of
// camera 1 gives "OK, file=bg_mask_1.pbm, cam=1, delete=1".
void answer(const http_request &request, int status, const std::string &file) {
    if (status != 0) {
        http_send_response_code(request.socket, HTTP_UNAVAILABLE);
        return;
    }
    std::string text = "OK, file=" + file;
    for (const char *name : {"cam", "width", "height", "delete"})
        if (!request.value(name).empty()) text += str_printf(", %s=%d", name, request.number(name));
    http_respond(request.socket, http_text_type("text/plain"), text + "\r\n");
}

void log_failure(const char *what, const std::string &path) {
    // Fetched before anything else, as later calls may overwrite the error. For the same reason
    // callers come here straight after the failure.
    const int reason = os_error();
    log_printf(LOG_DEBUG, "PRIV_MASK: error %s %s (%d, %s)\n", what, path.c_str(), reason,
               os_error_text(reason));
}

// Who may not see a camera changes nothing that others see of it.
bool may_see(const http_request &request, int camera) {
    const realm_visit visit(request.realm, request.user);
    // Camera 1 is bit 0, so the caller has to rule out numbers below 1 first.
    return mask64_test_bit(visit.cameras(camera_kind::live), static_cast<unsigned>(camera - 1));
}

void priv_mask_page(const http_request &request) {
    const int camera = request.number("cam");
    const std::string &file = request.value("file"); // may be left out
    // A file name is accepted only if it is the one that belongs to the camera; it can't select
    // another mask. The range is checked first because file_name() and may_see() work with the
    // number.
    if (camera < 1 || camera > sys_camera_count() || (!file.empty() && file != file_name(camera)))
        return refuse_file(request, "priv_mask");
    if (!may_see(request, camera)) {
        http_send_response_code(request.socket, HTTP_FORBIDDEN);
        return;
    }
    // Stands before sent_bitmap(), so that deleting needs neither size nor data.
    if (request.number("delete") != 0) {
        const int status = remove(camera);
        if (status != 0) log_failure("deleting", file_name(camera));
        return answer(request, status, file_name(camera));
    }
    // Without a bitmap the refusal has already been sent, and nothing more may follow.
    if (const std::optional<pbm_bitmap> mask = sent_bitmap(request, "priv_mask"))
        answer(request, change(camera, *mask), file_name(camera));
}

int delete_bitmap(const std::string &path) {
    // Asked beforehand only to log the right reason; a missing file and a failed deletion both
    // give -1, which answer() turns into HTTP_UNAVAILABLE.
    const bool is_missing = fs_is_missing(path.c_str());
    if (!is_missing && posix::unlink(path.c_str()) == 0) return 0;
    log_failure(is_missing ? "finding" : "deleting", path);
    return -1;
}

void bitmap_page(const http_request &request) {
    const std::string &file = request.value("file");
    if (!is_plain_name(file)) return refuse_file(request, "bitmap");
    const std::string path = bitmap_folder + file;
    if (request.number("delete") != 0) return answer(request, delete_bitmap(path), file);
    // Written with plain rows, not run-length coded. An existing bitmap isn't asked about.
    if (const std::optional<pbm_bitmap> bitmap = sent_bitmap(request, "bitmap"))
        answer(request, pbm_write(path, *bitmap, "Bitmap", false), file);
}

} // namespace

void add_pages() {
    // Both pages share one list of arguments. bitmap.cgi does nothing with "cam" except repeat it
    // in its answer.
    cgi_add("priv_mask.cgi", camera_kind::neither, priv_mask_page, arguments);
    cgi_add("bitmap.cgi", camera_kind::neither, bitmap_page, arguments);
}

} // namespace privacy_masks
