// Discs to be burnt: an image is a list of files and where each of them shall lie. Nothing is
// copied before the burn, which reads the files themselves.
//
//     iso_image *image = iso_image_start("EVENTS", 700'000, "/tempdrive");
//     iso_image_add_file(image, "/hdd0/a.par", "/events/a.par", ISO_KEEP);
//     iso_image_burn(image, "CD0:"); iso_image_verify(image, "CD0:");
//     iso_image_end(image);
//
// An image belongs to one thread at a time; any other may ask for its progress. Results are
// iso_status.
#pragma once

#include <cstdint>
#include <string>

struct iso_image;

enum iso_status : int {
    ISO_OK = 0,
    ISO_NO_MEMORY = -1,
    ISO_BAD_IMAGE = -2,
    ISO_IMAGE_FULL = -3,
    ISO_BAD_FILE = -4,
    ISO_BAD_PARAMETER = -5,
    ISO_NO_TEMPORARY_SPACE = -6,
    ISO_NO_TEMPORARY_COPY = -7,
    ISO_DRIVE_ERROR = -8,
    ISO_DRIVE_TIMEOUT = -9,
    ISO_WRITE_PROTECTED = -10,
    ISO_NO_DISC = -11,
    ISO_DISC_FAULT = -12,
    ISO_READ_ERROR = -13,
    ISO_WRITE_ERROR = -14,
    ISO_DISC_TOO_SMALL = -15,
    ISO_FILE_SYSTEM_ERROR = -16,
};
const char *iso_strerror(int status);

enum iso_source : int {
    ISO_KEEP = 0,
    ISO_COPY = 1,   // the file may change before the burn: a copy is burnt
    ISO_DELETE = 2, // the file is deleted with the image
};

// `capacity` in KiB. Null when the temporary drive ("/hdd0") has less than 10 MB free.
iso_image *iso_image_start(const std::string &volume, std::uint32_t capacity,
                           const std::string &temporary_drive);
int iso_image_add_file(iso_image *image, const std::string &source, const std::string &destination,
                       iso_source control);
// Everything below the folder. The first failure, after all others were tried.
int iso_image_add_dir(iso_image *image, const std::string &source, const std::string &destination,
                      iso_source control);

struct iso_image_info {
    std::uint32_t used = 0; // KiB
    std::uint32_t free = 0;
    int files = 0;
    int folders = 0;
    std::string volume;
};
int iso_image_get_info(const iso_image *image, iso_image_info *info);

// `drive` is a writer with a blank disc: "CD0:".
int iso_image_burn(iso_image *image, const std::string &drive);
// Compares every byte on the disc with the files.
int iso_image_verify(iso_image *image, const std::string &drive);
// KiB so far; -1 while the disc is laid out, -2 while the drive prepares, -3 while it finishes.
int iso_image_burn_progress(const iso_image *image, std::int32_t *progress);
int iso_image_verify_progress(const iso_image *image, std::int32_t *progress);

int iso_image_end(iso_image *image);
