// A library to be preloaded: each call of the libraries comes from a program that is unlike the tests, and after it the
// program is itself again. For x86-64.
//
// CALLER names what is unlike: "user" (effective user 1000, root in reserve), "umask" (077), "language" (German),
// "environment" (without PATH and HOME), and "children" (nobody is told how they end: cases that wait for
// their own ones fail then). The file CALLS has a line for each function: CALL(NAME).
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <locale.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

static __thread void *back;  // where the outermost call returns to; NULL outside of one
static char caller[99];      // how it was made
static mode_t mask;
static struct sigaction children;
static char **environment;

static int Is(const char *what) { return strstr(caller, what) != NULL; }

static void Leave(const char *what) {
  if (Is(what)) *strstr(caller, what) = '-';
}

// Held once, it needs no descriptors when a call takes it. The address sanitizer would take it for a leak.
__attribute__((weak)) void __lsan_disable(void), __lsan_enable(void);
__attribute__((constructor)) static void HoldLanguage(void) {
  if (__lsan_disable) __lsan_disable();
  newlocale(LC_ALL_MASK, "de_DE.UTF-8", 0);
  if (__lsan_enable) __lsan_enable();
}

// The sanitizer also wants to be loaded first, though nothing here takes the place of its functions, and sees that newlocale()
// frees no LOCPATH.
const char *__asan_default_options(void) { return "verify_asan_link_order=0"; }
const char *__lsan_default_suppressions(void) { return "leak:argz_add_sep\n"; }

static void Become(void) {
  const char *const wanted = getenv("CALLER"), *const asItself = getenv("CALLER_IS_ITSELF");  // as tests/caller.h says
  strncpy(caller, wanted ? wanted : "", sizeof caller - 1);
  if (asItself) Leave("umask");
  if (asItself || geteuid() != 0) Leave("user");  // one that has given up root is such a caller already
  if (Is("umask")) mask = umask(077);
  if (Is("children")) {
    const struct sigaction ignored = {.sa_handler = SIG_IGN};
    sigaction(SIGCHLD, &ignored, &children);
  }
  static char *own[1000];
  int count = 0;
  if (Is("language")) {
    if (!setlocale(LC_ALL, "de_DE.UTF-8")) abort();
    own[count++] = "LC_ALL=de_DE.UTF-8";
    own[count++] = "LANGUAGE=de";
  }
  for (char **each = environ; *each && count < 999; each++)
    if (!Is("environment") || (strncmp(*each, "PATH=", 5) != 0 && strncmp(*each, "HOME=", 5) != 0)) own[count++] = *each;
  own[count] = NULL;
  environment = environ;
  environ = own;
  if (Is("user") && seteuid(1000) != 0) abort();
}

static void ComeBack(void) {
  if (Is("user") && seteuid(0) != 0) abort();
  environ = environment;
  if (Is("language")) setlocale(LC_ALL, "C");
  if (Is("children")) sigaction(SIGCHLD, &children, NULL);
  if (Is("umask")) umask(mask);
}

void ReturnToCaller(void);

// The function of that name. The outermost call returns by way of ReturnToCaller.
__attribute__((used)) void *BeginCall(const char *name, void **returnsTo) {
  const int error = errno;
  void *const function = dlsym(RTLD_NEXT, name);
  if (!back) {
    back = *returnsTo;
    *returnsTo = (void *)ReturnToCaller;
    Become();
  }
  errno = error;
  return function;
}
__attribute__((used)) void *EndCall(void) {
  const int error = errno;
  void *const to = back;
  ComeBack();
  back = NULL;
  errno = error;
  return to;
}

// Each function goes to AnyCall with its name in r11. All arguments go on as they came.
#define EACH_XMM(MOVE) MOVE(0) MOVE(1) MOVE(2) MOVE(3) MOVE(4) MOVE(5) MOVE(6) MOVE(7)
#define SAVE(n) "movups %xmm" #n ", 16*" #n "(%rsp)\n"
#define LOAD(n) "movups 16*" #n "(%rsp), %xmm" #n "\n"
__asm__(
    "AnyCall:\n"
    "push %rax\n push %rdi\n push %rsi\n push %rdx\n push %rcx\n push %r8\n push %r9\n"
    "sub $144, %rsp\n" EACH_XMM(SAVE)
    "mov %r11, %rdi\n lea 200(%rsp), %rsi\n call BeginCall\n mov %rax, %r11\n" EACH_XMM(LOAD)
    "add $144, %rsp\n"
    "pop %r9\n pop %r8\n pop %rcx\n pop %rdx\n pop %rsi\n pop %rdi\n pop %rax\n"
    "jmp *%r11\n"
    "ReturnToCaller:\n"
    "push %rax\n push %rax\n push %rdx\n sub $24, %rsp\n movups %xmm0, (%rsp)\n"
    "call EndCall\n"
    "movups (%rsp), %xmm0\n add $24, %rsp\n mov %rax, 16(%rsp)\n pop %rdx\n pop %rax\n"
    "ret\n");

#define CALL(name)                                \
  __asm__(".globl " #name "\n"                    \
          ".type " #name ", @function\n" #name ": \n" \
          "lea 1f(%rip), %r11\n jmp AnyCall\n"    \
          "1: .asciz \"" #name "\"\n");
#include CALLS
