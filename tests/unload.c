/* A program loads the library, uses it, unloads it and goes on. */
#include <dlfcn.h>
#include <malloc.h>
#include <sqlite3.h>
#include <stdio.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

/* Returns 1 from the function that uses it, so it works in UseOnce as well as in main. */
#define CHECK(condition) \
  if (!(condition)) return fprintf(stderr, "unload.c:%d: %s\n", __LINE__, #condition), 1

static int UseOnce(const char *path) {
  void *library = dlopen("libtebosdk.so", RTLD_NOW);
  CHECK(library);
  /* The functions are looked up by name because a program linked to the library could not unload
     it. */
  void *(*openDatabase)(const char *, int, int) = (void *(*)(const char *, int, int))dlsym(library, "TLIBCBdbOpen");
  int (*closeDatabase)(void *) = (int (*)(void *))dlsym(library, "TLIBCBdbClose");
  int (*lock)(unsigned, int) = (int (*)(unsigned, int))dlsym(library, "TLIBCFileLock");
  int (*run)(const char *, ...) = (int (*)(const char *, ...))dlsym(library, "TLIBCExec");
  void *database = openDatabase(path, 0x42, 0);
  CHECK(database && closeDatabase(database) == 0);
  CHECK(lock(0x46, 0) == 0);
  CHECK(run("/bin/true", NULL) == 0);
  CHECK(dlclose(library) == 0);
  return 0;
}

int main(void) {
  /* The first round is not measured, as it may allocate things that stay for good. The 20 rounds
     after it may leave less than 100000 bytes together. */
  if (UseOnce("/tmp/database")) return 1;
  const size_t before = mallinfo2().uordblks;
  for (int i = 0; i < 20; i++)
    if (UseOnce("/tmp/database")) return 1;
  CHECK(mallinfo2().uordblks < before + 100000);

  char line[4096];
  /* A dlclose that succeeds may still leave the library mapped, so the process's own map decides. */
  FILE *maps = fopen("/proc/self/maps", "r");
  while (fgets(line, sizeof line, maps)) CHECK(!strstr(line, "libtebo"));
  fclose(maps);
  sqlite3 *database = NULL;
  CHECK(sqlite3_open("/tmp/other", &database) == SQLITE_OK);
  CHECK(sqlite3_exec(database, "CREATE TABLE t (a)", NULL, NULL, NULL) == SQLITE_OK);
  /* An entry left behind in SQLite's list would point into unloaded code. */
  CHECK(!sqlite3_vfs_find("single-file"));
  /* fork runs the registered fork handlers; one left by the library would crash here. */
  const pid_t child = fork();
  if (child == 0) _exit(0);
  int status = -1;
  CHECK(waitpid(child, &status, 0) == child && status == 0);
  return 0;
}
