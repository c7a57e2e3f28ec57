# find_package(tebosdk) gives the target tebosdk::tebosdk.
get_filename_component(tebosdk_prefix "${CMAKE_CURRENT_LIST_DIR}" REALPATH) # /lib may be a link to /usr/lib
get_filename_component(tebosdk_prefix "${tebosdk_prefix}/../../.." ABSOLUTE)
if(NOT TARGET tebosdk::tebosdk)
  foreach(name tebocore tebosdk)
    add_library(tebosdk::${name} SHARED IMPORTED)
    set_target_properties(tebosdk::${name} PROPERTIES
      IMPORTED_LOCATION "${tebosdk_prefix}/lib/lib${name}.so"
      INTERFACE_INCLUDE_DIRECTORIES "${tebosdk_prefix}/include"
      INTERFACE_COMPILE_DEFINITIONS "_FILE_OFFSET_BITS=64;_TIME_BITS=64")
  endforeach()
  set_property(TARGET tebosdk::tebosdk PROPERTY INTERFACE_LINK_LIBRARIES tebosdk::tebocore)
endif()
