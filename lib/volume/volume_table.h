// The table of volumes: a line for each, "/dev/md2 /volume1 normal not-building loc-internal cnr-internal".
#pragma once

#include <tebosdk/volume.h>

#include <optional>
#include <string_view>

inline constexpr char kVolumeTable[] = "/run/tebostorage/volumetab";

struct VolumeWord {
  int code;
  const char *word;
};
inline constexpr VolumeWord kVolumeLocations[] = {{VOLUME_LOC_INTERNAL, "loc-internal"},
                                                  {VOLUME_LOC_EUNIT, "loc-eunit"},
                                                  {VOLUME_LOC_USB, "loc-usb"},
                                                  {VOLUME_LOC_ESATA, "loc-esata"}};
inline constexpr VolumeWord kVolumeContainers[] = {
    {VOLUME_CNR_CROSS, "cnr-cross"}, {VOLUME_CNR_INTERNAL, "cnr-internal"}, {VOLUME_CNR_EUNIT, "cnr-eunit"}};

// Nothing, logged at the debug level, when a line is no row.
std::optional<VOLUME_TABLE_ROW> ParseVolumeRow(std::string_view line);
