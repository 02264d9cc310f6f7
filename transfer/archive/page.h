// Inside transfer/archive: "manual_archive.cgi", by which somebody asks for an archive of his own.
#pragma once

namespace archives {

void page_start();
// A request that a power cut interrupted is taken up again.
void resume_request();

} // namespace archives
