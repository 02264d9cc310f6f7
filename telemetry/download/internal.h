#pragma once

void dome_download_add_command();
