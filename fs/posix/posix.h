// The program's file calls. They look like the C library's and reach every file system of the unit:
// the mounted drives ("/HDD0/...", "hdd0:..."), the flash ("/nvd0/...") and the devices
// ("/tool/com1").
//
// For threads. -1 or null with the reason in os_error(). Sockets are Linux's own and use the C
// library's calls; posix::read, write and close accept them too.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

namespace posix {

// Open flags, with the unit's own values, which scripts and stored files know.
enum : int {
    RDONLY = 1,
    WRONLY = 2,
    RDWR = 3,
    CREAT = 0x08,
    EXCL = 0x10,
    NOCTTY = 0x20,
    TRUNC = 0x40,
    APPEND = 0x80,
    NONBLOCK = 0x200,
};

enum : int { F_DUP = 1, F_GETFLAGS = 8, F_SETFLAGS = 16 };

// Mode words: the type, and the permissions from bit 16 on.
enum : std::uint32_t { MODE_DIR = 0x01, MODE_CHR = 0x02, MODE_REG = 0x08, MODE_ALL = 0x1FF0000 };

struct stat_record {
    std::uint32_t mode = 0;
    std::uint32_t inode = 0;
    std::uint16_t device = 0;
    std::uint16_t links = 0;
    std::uint64_t size = 0;
    std::uint32_t access_time = 0; // seconds since 1970
    std::uint32_t modify_time = 0;
    std::uint32_t change_time = 0;
};

struct dir_entry {
    char name[64] = {};
    std::uint32_t mode = 0;
    std::uint64_t size = 0;
    std::uint32_t modify_time = 0;
};
struct dir;

struct io_vector {
    const void *data;
    std::size_t length;
};

// With CREAT the missing directories on the way are made too.
int open(const char *path, int flags, std::uint32_t mode = MODE_ALL);
int close(int fd);
int read(int fd, void *buffer, std::size_t length);
int write(int fd, const void *buffer, std::size_t length);
int writev(int fd, const io_vector *vectors, int count);
std::int64_t lseek(int fd, std::int64_t offset, int whence); // 0 start, 1 here, 2 end
int fstat(int fd, stat_record *record);
int fsync(int fd);
int ftruncate(int fd, std::int64_t length);
int fcntl(int fd, int command, std::intptr_t argument = 0);
int ioctl(int fd, std::uint32_t code, void *argument);
int isatty(int fd);

int stat(const char *path, stat_record *record);
int access(const char *path, int mode);
int unlink(const char *path);
int mkdir(const char *path, std::uint32_t mode = MODE_ALL);
int rmdir(const char *path);
int rename(const char *from, const char *to);
int chmod(const char *path, std::uint32_t mode);
int fsctl(const char *path, std::uint32_t code, void *argument);
int chdir(const char *path);
char *getcwd(char *buffer, std::size_t size);

dir *opendir(const char *path);
const dir_entry *readdir(dir *directory); // valid until the next call on the same directory
void rewinddir(dir *directory);
int closedir(dir *directory);

// An ordinary stream over any of these files, so that fprintf reaches a serial line or a telnet
// peer. `mode` as for the C library. Closed by std::fclose.
std::FILE *fopen(const char *path, const char *mode);
std::FILE *fdopen(int fd, const char *mode);

// Everything that is kept in memory goes to the drives.
void sync_all();

} // namespace posix
