// Files that survive a power cut: "/SAFE_UPD/appdrive/etc/x" is the file "/appdrive/etc/x", but
// what is written takes its place only when the file is closed, and then as a whole. Whoever opens
// it next finds the old or the new contents, never a mixture.
//
// One writer at a time has a file open; the next one waits. After a write that failed, closing
// fails too and the file stays as it was. docs/formats/update-companion.md tells what is stored.
#pragma once

// Makes the file-system type "UPDATE_FS" known; it is mounted at "/SAFE_UPD". 0 or minus an error
// number.
int update_fs_register();
