#include "web/vfile/pages.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/encodings/encodings.h"
#include "runtime/numbers/numbers.h"
#include "sysvars/core/core.h"

namespace {

constexpr const char *style = R"(<style>
html, body { height: 100%; margin: 0; }
body { display: flex; flex-direction: column; background: #15181b; color: #e8ecef;
       font: 16px/1.5 system-ui, sans-serif; }
header { display: flex; flex-wrap: wrap; align-items: baseline; gap: 0 1.5em; padding: .5em 1em; }
h1 { font-size: 1.25em; margin: 0; }
a { color: #8ec5ff; }
a[aria-current] { color: inherit; text-decoration: none; }
p { margin: 0; padding: .5em 1em; }
#notice:not(:empty) { background: #a3271f; color: #fff; }
img { flex: 1; min-height: 0; max-width: 100%; object-fit: contain; }
img.old { opacity: .25; }
</style>)";

// The page reads the stream itself: browsers that show it as an image draw each picture only when
// the next one has begun, and keep the last one for ever when the unit is gone.
constexpr const char *script = R"(<script>
const image = document.querySelector('img'), notice = document.getElementById('notice');
const links = [...document.querySelectorAll('a')];
const camera = new URLSearchParams(location.search).get('cam') ?? links[0].dataset.camera;
const pause = ms => new Promise(done => setTimeout(done, ms));
let latest = null; // when the last picture came

for (const link of links) {
  link.href = '?cam=' + link.dataset.camera;
  if (link.dataset.camera === camera) link.setAttribute('aria-current', 'page');
}

async function show(picture) {
  const before = image.src;
  image.src = URL.createObjectURL(new Blob([picture], {type: 'image/jpeg'}));
  await new Promise(done => image.onload = image.onerror = done);
  URL.revokeObjectURL(before);
  image.hidden = false;
  image.className = notice.textContent = '';
  latest = new Date();
}

// Each part of the answer tells its length. Returns what is left behind the last whole picture.
async function showWhole(data) {
  for (;;) {
    const text = new TextDecoder('latin1').decode(data.subarray(0, 1024));
    const begin = text.indexOf('\r\n\r\n') + 4;
    const end = begin + parseInt(/\ncontent-length: *(\d+)/i.exec(text)?.[1], 10);
    if (begin < 4 || !(end <= data.length)) return data;
    await show(data.subarray(begin, end));
    data = data.subarray(end);
  }
}

// Returns when the stream has ended, with the reason if asking again is of no use.
async function watch() {
  const patience = 6000; // also a camera that has failed sends a picture every 2 seconds
  const stop = new AbortController();
  let timer; // not before the answer has begun: somebody may be typing his password
  try {
    const url = `${location.origin}/display_pic.cgi?res=hi&repcamfail=2&cam=${camera}`;
    const answer = await fetch(url, {signal: stop.signal});
    if (answer.status >= 400 && answer.status < 500)
      return answer.status === 404 ? 'This camera is switched off.' : 'You may not see this camera.';
    if (answer.ok && !answer.headers.get('content-type').startsWith('multipart'))
      return 'Pictures are enciphered: browsers can\'t show them.';
    if (!answer.ok) return;
    const reader = answer.body.getReader();
    for (let rest = new Uint8Array();;) {
      timer = setTimeout(() => stop.abort(), patience);
      const {done, value} = await reader.read();
      clearTimeout(timer);
      if (done) return;
      const data = new Uint8Array(rest.length + value.length);
      data.set(rest);
      data.set(value, rest.length);
      rest = await showWhole(data);
    }
  } catch {
    // the unit is gone, or has been silent for too long
  } finally {
    clearTimeout(timer);
    stop.abort();
  }
}

(async () => {
  for (;;) {
    const reason = await watch();
    image.className = 'old';
    notice.textContent = reason ??
      `No pictures${latest ? ' since ' + latest.toLocaleTimeString() : ''}. Trying again …`;
    if (reason) return;
    await pause(2000);
  }
})();
</script>)";

std::string camera_url(int camera) {
    return "/display_pic.cgi?res=hi&amp;cam=" + std::to_string(camera + 1);
}

} // namespace

// The cameras share one video input: one moves more smoothly than all of them side by side.
std::string first_page() {
    const sv_guard texts;
    const bool is_named = *sys_unit_name() != '\0';
    const std::string unit = html_escape(is_named ? sys_unit_name() : hw_config.display_name);
    const mask64 cameras = sys_cam_mask();
    std::string links;
    std::string picture = "<p>This unit has no camera.</p>";
    for (int camera = most_cameras - 1; camera >= 0; --camera) {
        if (!mask64_test_bit(cameras, static_cast<unsigned>(camera))) continue;
        std::string title = html_escape(sys_camera_title(camera));
        if (title.empty()) title = "Camera " + std::to_string(camera + 1);
        const std::string url = camera_url(camera);
        links.insert(0, "<a data-camera=\"" + std::to_string(camera + 1) + "\" href=\"" + url +
                            "\">" + title + "</a>\n");
        picture = "<noscript><img src=\"" + url + "\" alt=\"" + title + ", live\"></noscript>\n";
    }
    if (!links.empty())
        picture += "<p id=\"notice\" role=\"status\"></p>\n"
                   "<img hidden alt=\"Live picture\">\n" +
                   std::string(script);
    return "<!DOCTYPE html>\n<html lang=\"en\"><head><meta charset=\"utf-8\">\n"
           "<meta name=\"viewport\" content=\"width=device-width\">\n"
           "<link rel=\"icon\" href=\"data:,\">\n<title>" +
           unit + "</title>\n" + style + "</head><body>\n<header><h1>" + unit + "</h1>\n" + links +
           "</header>\n" + picture + "\n</body></html>\n";
}
