/*
 * Makes pictures with ImageMagick and compares the size that TEBOIndexImgResGet gives with what
 * identify prints, then hands it cut, broken and endless files and names of other kinds to see how
 * it fails.
 */
#include <tebosdk/index.h>

#include "tests/test.h"

TEST("the size of an image is that which ImageMagick tells") {
  for (const char *name : {"a.jpg", "a.JPEG", "a.png", "a.gif", "a.bmp", "BMP2:a.bmp", "a.psd", "a.ico", "a.tif"}) {
    // BMP2: tells convert which format to write and isn't part of the name, so BMP2:a.bmp is
    // looked for at /tmp/a.bmp.
    const std::string file = std::string("/tmp/") + (strchr(name, ':') ? strchr(name, ':') + 1 : name);
    Shell(Format("cd /tmp && convert -size 117x45 xc:red %s", name));
    int width = 0, height = 0;
    EQUAL(TEBOIndexImgResGet(file.c_str(), &width, &height), 0);
    EQUAL(Format("%dx%d\n", width, height), Shell("identify -format '%wx%h\\n' '" + file + "[0]'"));
    Shell("truncate -s 9 " + file);
    EQUAL(TEBOIndexImgResGet(file.c_str(), &width, &height), -1);
  }

  // Nothing is said of a broken one: what a daemon has open as 2 may be a file of its data.
  Put("/tmp/data", "");
  const Fd data = Open("/tmp/data", O_WRONLY), errors(fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 3));
  dup2(data.Get(), STDERR_FILENO);
  for (const char *bytes : {"xx", "\xFF\xD8\xFF\xC0", "\xFF\xD8 garbage \xFF\xD9"}) {
    Put("/tmp/broken.jpg", bytes);
    int size;
    TEBOIndexImgResGet("/tmp/broken.jpg", &size, &size);
  }
  dup2(errors.Get(), STDERR_FILENO);
  EQUAL(Text("/tmp/data"), "");

  int width = 1, height = 2;
  Shell("touch /tmp/notes.txt /tmp/README; mkfifo /tmp/pipe.png");
  EQUAL(TEBOIndexImgResGet("/tmp/pipe.png", &width, &height), -1);
  EQUAL(TEBOIndexImgResGet("/tmp/notes.txt", &width, &height), 0);
  // The call for notes.txt succeeds but leaves both numbers as they were, so the sum is still 1 +
  // 2.
  EQUAL(width + height, 3);
  EQUAL(TEBOIndexImgResGet("/tmp/README", &width, &height), -1);
}

TEST("a picture whose head never ends is read no longer than any other") {
  Shell(
      "printf '\\377\\330\\377\\340\\0\\20JFIF\\0\\1\\1\\0\\0\\1\\0\\1\\0\\0' > /tmp/a.jpg && truncate -s 1T "
      "/tmp/a.jpg");
  // SIGALRM ends a process that doesn't handle it, so reading through the terabyte of zeros fails
  // here instead of hanging.
  alarm(20);
  int width, height;
  EQUAL(TEBOIndexImgResGet("/tmp/a.jpg", &width, &height), -1);
}
