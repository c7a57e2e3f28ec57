/* What every public header begins and ends with: C names, visible outside the library. */
#ifdef __cplusplus
#define TEBO_API_BEGIN \
  extern "C" {         \
  _Pragma("GCC visibility push(default)")
#define TEBO_API_END            \
  _Pragma("GCC visibility pop") \
  }
#else
#define TEBO_API_BEGIN
#define TEBO_API_END
#endif
