// What has to hear that homes are on or off, and the older name of the service.
#include "common/common.h"

#include <tebosdk/daemon.h>
#include <tebosdk/home.h>
#include <tebosdk/service.h>
#include <tebosdk/share.h>
#include <tebosdk/user.h>
#include <tebosdk/volume.h>

#include "home/home_internal.h"

namespace {

using Share = Owned<TEBOSHARE, TEBOShareFree>;
using Volumes = Owned<MOUNT_VOL_INFO, TEBOMountVolInfoFree>;

constexpr char kSites[] = "supportweblocaluser";

// Pages and photos in homes go off the network, too. Whether some were there, or -1.
int StopSites() {
  const bool hasSites = KeyValue(kSettings, kSites) == "yes";
  if (hasSites && SetSetting(kSites, "no") < 0) return FAILED_BY("Failed to disable Personal Site Port");
  const bool hasPhotos = access("/var/packages/PictoPort/enabled", F_OK) == 0 &&
                         KeyValue("/var/packages/PictoPort/etc/settings.conf", "runpersonalpictoport") == "yes";
  // The setting for pages is already off by now, so a failure here leaves the sites half stopped,
  // and the reload ends without touching any service.
  if (hasPhotos && TEBOPPhotoService(0) < 0) return FAILED_BY("Failed to disable Personal Picto Port");
  return hasSites || hasPhotos;
}

// A volume for the first homes.
std::string ChooseVolume() {
  // Each kind of place is a bit. Disks on USB only count where the model supports volumes on them.
  const int locations = (TLIBCIsJackBrick() ? 0 : VOLUME_LOC_INTERNAL | VOLUME_LOC_EUNIT) |
                        (TLIBCSupportGet("support_usb_volume") ? VOLUME_LOC_USB : 0);
  const Volumes volumes(TEBOMountVolAllEnum(0, locations, 0));
  // The first writable volume in the order of the list is taken; an empty path means that there is
  // none.
  for (const MOUNT_VOL_INFO *volume = volumes.get(); volume; volume = volume->next)
    if (volume->type != VOLUME_X && volume->writable) return volume->path;
  return {};
}

}  // namespace

// Call it after the settings have changed, since services read them when they start again. When
// homes go off, the sites are stopped first, and if that fails no service is touched.
int TLIBServiceHomeReload(int enabling) {
  const AsRoot root;
  const int hadSites = enabling ? 0 : StopSites();
  StringList services;
  if (hadSites < 0 || !services || TLIBServiceListByType(SERVICE_TYPE_FILE_PROTOCOL, &services.get) < 0 ||
      !services.Push("nmbd") || !services.Push("winbindd"))
    return -1;
  int result = 0;
  // One service that fails doesn't keep the others from being told; the failure only shows in the
  // result.
  for (const std::string_view service : services) {
    // These three are restarted, for the rest a reload is enough.
    const bool restarts = service == "samba" || service == "nmbd" || service == "winbindd";
    if ((restarts ? TLIBServiceRestart : TLIBServiceReload)(service.data()) < 0)
      result = FAILED_BY("Failed to reload '%s'", service.data());
  }
  // Only a clear 0 chooses the older server; an error from the query counts as "siteport".
  const char *server = TLIBServiceIsEnabled("siteport") == 0 ? "httpd-user" : "siteport";
  if (hadSites && TLIBServiceRestart(server) < 0)  // whatever the others gave: the pages would stay
    return FAILED_BY("TLIBServiceRestart(%s) failed", server);
  return result;
}

// Gives what TEBOVolIDParse makes of the share's path, or 0 when there is no such share. After a
// success the caller has the share to free.
int TEBOHomesGet(TEBOSHARE **share) {
  if (INVALID(!share)) return -1;
  if (TEBOShareGet("homes", share) == 0) return TEBOVolIDParse((*share)->szPath);
  return TLIBCErrGet() == kErrNoSuchShare ? 0 : int{FAILED_BY("TEBOShareGet failed.")};
}

int TEBOServiceUserHome(const TEBO_SERVICE_INFO *service, int action) {
  const AsRoot asRoot;
  if (INVALID(!service || action < LEGACY_START || action > LEGACY_RESTART)) return -1;
  if (action == LEGACY_RESTART) return TEBOServiceSTDAction(service, action);
  if (action == LEGACY_STOP) {
    if (TEBOUserHomeDisable() < 0) return FAILED("Disable Home Failed!");
    // The homes are off by now, so trouble with the other services doesn't make the stop a
    // failure.
    TLIBServiceHomeReload(0);
    return 0;
  }
  // A move that was cut off is settled first, so that the share's path below is the final one.
  FinishMoveOfHomes();
  Share share;
  VOLUME_PATH_INFO volume;
  std::string path;
  if (TEBOShareGet("homes", Out(share)) == 0) {
    if (VolumePathParseEx(share->szPath, &volume) < 0)
      return FAILED("Fail to parse volume path of [%s]", share->szPath);
    // Homes that exist stay on their volume. One is chosen only when there is no share yet, while
    // any other error ends the call, as the share may exist after all.
    path = volume.root;
  } else if (TLIBCErrGet() != kErrNoSuchShare) {
    return FAILED_BY("TEBOShareGet failed.");
  } else if ((path = ChooseVolume()).empty()) {
    return FAIL(kErrNoVolume, "can't find an avaliable volume for setting userhome");
  }
  // Services are told only once the homes are on; otherwise they would read the old state.
  return TLIBServiceHomeEnablePure(path.c_str(), AUTH_LOCAL, 0, 0) < 0 ? -1 : TLIBServiceHomeReload(1);
}
