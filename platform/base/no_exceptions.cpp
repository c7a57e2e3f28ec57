// The libraries bring their C++ run-time along. Nothing throws but memory that has run out, and no exception leaves a
// library: so one ends the process where it is thrown, and the run-time's store of memory for exceptions, which each load
// and unload would lose, stays out.
#include <stddef.h>
#include <stdlib.h>

#include <new>

#pragma GCC diagnostic ignored "-Wmissing-declarations"

extern "C" {
void *__cxa_allocate_exception(size_t) noexcept { abort(); }
void __cxa_free_exception(void *) noexcept {}
void *__cxa_allocate_dependent_exception() noexcept { abort(); }
void __cxa_free_dependent_exception(void *) noexcept {}
}
