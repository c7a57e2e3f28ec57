#include "common/common.h"

#include <dlfcn.h>
#include <endian.h>
#include <setjmp.h>
#include <tebosdk/index.h>

// Its records, which differ between its versions.
#include <jpeglib.h>

namespace {

struct Size {
  int width, height;
};
enum class Outcome { kFound, kUnknown, kFailed };

uint32_t Number(const uint8_t *at, int bytes, bool bigEndian) {
  uint32_t number = 0;
  for (int i = 0; i < bytes; i++) number = number << 8 | at[bigEndian ? i : bytes - 1 - i];
  return number;
}

bool Read(FILE *file, uint8_t *head, size_t size) { return fread(head, 1, size, file) == size; }

// The library is loaded with the first picture, and stays.
struct JpegLibrary {
  decltype(&jpeg_std_error) stdError;
  decltype(&jpeg_CreateDecompress) create;
  decltype(&jpeg_stdio_src) source;
  decltype(&jpeg_read_header) readHeader;
  decltype(&jpeg_destroy_decompress) destroy;
};

const JpegLibrary *LoadJpegLibrary() {
  static const JpegLibrary library = [] {
    JpegLibrary loaded = {};
    void *handle = dlopen("libjpeg.so.62", RTLD_NOW | RTLD_LOCAL);
    if (!handle) return LOG(LOG_ERR, "dlopen libjpeg.so failed. error = (%s)", dlerror()), loaded;
    const auto find = [&](auto *function, const char *name) {
      *function = reinterpret_cast<std::remove_pointer_t<decltype(function)>>(dlsym(handle, name));
      if (!*function) LOG(LOG_ERR, "dlsym failed. error=(%s)", dlerror());
      return *function != nullptr;
    };
    if (!find(&loaded.stdError, "jpeg_std_error") || !find(&loaded.create, "jpeg_CreateDecompress") ||
        !find(&loaded.source, "jpeg_stdio_src") || !find(&loaded.readHeader, "jpeg_read_header") ||
        !find(&loaded.destroy, "jpeg_destroy_decompress"))
      return JpegLibrary{};
    return loaded;
  }();
  return library.destroy ? &library : nullptr;
}

constexpr off_t kLargestHead = 64 << 20;  // of a real picture; a prepared one may have a head that never ends

struct JpegReading {
  jpeg_error_mgr errors;
  jmp_buf back;
  FILE *file;
  boolean (*readOn)(j_decompress_ptr image);
};

Outcome ReadJpeg(FILE *file, Size *size) {
  const JpegLibrary *library = LoadJpegLibrary();
  if (!library) return Outcome::kFailed;
  jpeg_decompress_struct image = {};
  JpegReading reading = {};
  reading.file = file;
  image.err = library->stdError(&reading.errors);
  reading.errors.error_exit = [](j_common_ptr common) {
    longjmp(reinterpret_cast<JpegReading *>(common->err)->back, 1);
  };
  reading.errors.output_message = [](j_common_ptr) {};  // descriptor 2 may be a file of the caller's
  volatile Outcome outcome = Outcome::kFailed;
  if (setjmp(reading.back) == 0) {
    library->create(&image, JPEG_LIB_VERSION, sizeof image);
    library->source(&image, file);
    reading.readOn = std::exchange(image.src->fill_input_buffer, [](j_decompress_ptr read) -> boolean {
      auto *own = reinterpret_cast<JpegReading *>(read->err);
      if (ftello(own->file) >= kLargestHead) longjmp(own->back, 1);
      return own->readOn(read);
    });
    if (library->readHeader(&image, TRUE) == JPEG_HEADER_OK) {
      *size = {static_cast<int>(image.image_width), static_cast<int>(image.image_height)};
      outcome = Outcome::kFound;
    }
  }
  library->destroy(&image);
  return outcome;
}

Outcome ReadBitmap(FILE *file, Size *size) {
  uint8_t head[26];
  if (!Read(file, head, sizeof head) || memcmp(head, "BM", 2) != 0) return Outcome::kFailed;
  const int bytes = Number(head + 14, 4, false) == 12 ? 2 : 4;
  // Rows from the top down have a negative height.
  const auto height = static_cast<int>(Number(head + 18 + bytes, bytes, false));
  *size = {static_cast<int>(Number(head + 18, bytes, false)), height < 0 && height != INT32_MIN ? -height : height};
  return Outcome::kFound;
}

Outcome ReadPng(FILE *file, Size *size) {
  uint8_t head[24];
  if (!Read(file, head, sizeof head) || memcmp(head + 1, "PNG", 3) != 0) return Outcome::kFailed;
  if (memcmp(head + 12, "IHDR", 4) != 0) return Outcome::kUnknown;
  *size = {static_cast<int>(Number(head + 16, 4, true)), static_cast<int>(Number(head + 20, 4, true))};
  return Outcome::kFound;
}

Outcome ReadGif(FILE *file, Size *size) {
  uint8_t head[10];
  if (!Read(file, head, sizeof head) || memcmp(head, "GIF", 3) != 0) return Outcome::kFailed;
  *size = {static_cast<int>(Number(head + 6, 2, false)), static_cast<int>(Number(head + 8, 2, false))};
  return Outcome::kFound;
}

Outcome ReadPhotoshop(FILE *file, Size *size) {
  uint8_t head[22];
  if (!Read(file, head, sizeof head) || memcmp(head, "8BPS", 4) != 0) return Outcome::kFailed;
  *size = {static_cast<int>(Number(head + 18, 4, true)), static_cast<int>(Number(head + 14, 4, true))};
  return Outcome::kFound;
}

Outcome ReadIcon(FILE *file, Size *size) {
  uint8_t head[22];
  if (!Read(file, head, sizeof head)) return Outcome::kFailed;
  *size = {head[6], head[7]};
  return Outcome::kFound;
}

Outcome ReadTiff(FILE *file, Size *size) {
  uint8_t head[8], entry[12];
  if (!Read(file, head, sizeof head)) return Outcome::kFailed;
  const bool big = memcmp(head, "MM", 2) == 0;
  if (!big && memcmp(head, "II", 2) != 0) return Outcome::kFailed;
  if (fseeko(file, static_cast<off_t>(Number(head + 4, 4, big)), SEEK_SET) != 0 || !Read(file, head, 2))
    return Outcome::kFailed;
  for (uint32_t left = Number(head, 2, big); left > 0; left--) {
    if (!Read(file, entry, sizeof entry)) return Outcome::kFailed;
    const uint32_t tag = Number(entry, 2, big), type = Number(entry + 2, 2, big);
    const int bytes = type == 1 || type == 6 ? 1 : type == 3 || type == 8 ? 2 : type == 4 || type == 9 ? 4 : 0;
    if (bytes == 0) continue;
    const auto value = static_cast<int>(Number(entry + 8, bytes, big));
    if (tag == 256) size->width = value;
    if (tag == 257) size->height = value;
  }
  return Outcome::kFound;
}

constexpr struct {
  const char *ending;
  Outcome (*read)(FILE *file, Size *size);
} kFormats[] = {{"jpg", ReadJpeg}, {"jpeg", ReadJpeg},     {"jpe", ReadJpeg}, {"bmp", ReadBitmap}, {"png", ReadPng},
                {"gif", ReadGif},  {"psd", ReadPhotoshop}, {"ico", ReadIcon}, {"tif", ReadTiff},   {"tiff", ReadTiff}};

}  // namespace

int TEBOIndexImgResGet(const char *path, int *width, int *height) {
  if (!path || !width || !height) return FAIL(kErrBadParameter, "Bad parameter!");
  const char *dot = strrchr(path, '.');
  if (!dot || !dot[1]) return RECORD(kErrBadParameter);
  Fd fd = Open(path, O_RDONLY | O_NONBLOCK);  // a FIFO of a user's holds nobody up
  const File file(fd ? fdopen(fd.Get(), "rb") : nullptr);
  if (file) fd.Release();
  if (!file) return FAIL(kErrOpen, "Cannot open the file: %s!", path);
  for (const auto &format : kFormats) {
    if (strcasecmp(dot + 1, format.ending) != 0) continue;
    Size size = {*width, *height};
    const Outcome outcome = format.read(file.get(), &size);
    if (outcome == Outcome::kFailed) return RECORD(kErrMalformed);
    *width = size.width;
    *height = size.height;
    break;
  }
  return 0;
}
